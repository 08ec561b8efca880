// Documents about points. Each has its own words for the same three things: a point's state, its
// raw value and its value.
#include <algorithm>

#include "base/bytes.h"
#include "link/management/documents.h"
#include "point/pointimage.h"
#include "records/state.h"

namespace {
struct Reading {
  std::string name;
  BYTE state = 0;
  DWORD raw = 0;
  float value = 0;  // of a digital point its status
};

Reading ReadingOf(const AI_DEF& p) {
  return {std::string(TextOf(p.name)), p.AiState, p.RawValue, p.EuValue};
}
Reading ReadingOf(const PI_DEF& p) {
  return {std::string(TextOf(p.name)), p.PiState, p.RawValue, p.EuValue};
}
Reading ReadingOf(const DI_DEF& p) {
  return {std::string(TextOf(p.name)), p.DiState, 0, static_cast<float>(p.Status)};
}

// A point that doesn't exist is invalid and reads 0.
template <class Record, PNT_KIND kind>
Reading Read(int commid, int point) {
  Record record{};
  GetPntMsg(commid, point, &record, kind, PNT_ALL);
  return ReadingOf(record);
}

template <class Record, class Served, PNT_KIND kind>
Reading ReadSource(const void* table, int point) {
  const Served& served = static_cast<const Served*>(table)[point];
  return served.Enable ? Read<Record, kind>(served.PortNo, served.PntNo) : Reading{};
}

struct Table {
  const void* records;
  int count;
};

struct Kind {
  char letter;
  const char* list;
  const char* label;
  const char* state;
  bool isDigital;
  Table (*table)(const SIO_PARAM_VELOX_DEF&);
  Reading (*read)(int commid, int point);
  Reading (*readSource)(const void* table, int point);
};

constexpr Kind kKinds[] = {
    {'A', "ai_list", "a", "AiState", false,
     [](const SIO_PARAM_VELOX_DEF& v) {
       return Table{v.AiPtr, v.AiNum};
     },
     Read<AI_DEF, PNT_AI>, ReadSource<AI_DEF, PROV_AI_PNT, PNT_AI>},
    {'D', "di_list", "d", "DiState", true,
     [](const SIO_PARAM_VELOX_DEF& v) {
       return Table{v.DiPtr, v.DiNum};
     },
     Read<DI_DEF, PNT_DI>, ReadSource<DI_DEF, PROV_DI_PNT, PNT_DI>},
    {'P', "pi_list", "p", "PiState", false,
     [](const SIO_PARAM_VELOX_DEF& v) {
       return Table{v.PiPtr, v.PiNum};
     },
     Read<PI_DEF, PNT_PI>, ReadSource<PI_DEF, PROV_PI_PNT, PNT_PI>},
};

const Kind* KindOf(char letter) {
  const Kind* kind = std::ranges::find(kKinds, letter, &Kind::letter);
  return kind == std::end(kKinds) ? nullptr : kind;
}

Json WithValues(Json point, const Kind& kind, const Reading& reading) {
  point.add(kind.state, reading.state);
  if (kind.isDigital) return std::move(point).add("Status", reading.value);
  return std::move(point).add("RawValue", reading.raw).add("EuValue", reading.value);
}

Json EntryOf(int commid, const Kind& kind, int index) {
  const Reading reading = kind.read(commid, index);
  const std::string label = std::to_string(commid + 1) + kind.label + std::to_string(index + 1);
  Json point = Json::Object()
                   .add("Name", reading.name.empty() ? label : reading.name)
                   .add("Prov_Pnt", label)
                   .add("CurStatus", reading.state);
  if (!kind.isDigital) point.add("RawVal", reading.raw);
  return std::move(point).add("CurVal", reading.value);
}

// The result is "endPnt": where serving stopped, and one more when the table ended first.
int ServeRange(int commid, const Kind& kind, int startPnt, int endPnt, Json& values) {
  if (startPnt < 1) return std::max(startPnt, INT32_MIN + 1) - 1;
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[commid].m_psVelox;
  const bool collects = tables.PortType == PORT_COLLECTING;
  const Table table = kind.table(tables);
  int index = startPnt - 1;
  for (; index < endPnt; ++index) {
    if (index >= table.count || (!collects && table.records == nullptr)) return index + 1;
    values.push(
        WithValues(Json::Object(), kind,
                   collects ? kind.read(commid, index) : kind.readSource(table.records, index)));
  }
  return index;
}
}  // namespace

bool build_singleport_data(int commid, PortData& data, int& room) {
  if (!IsVeloxPtr(commid) || SioParam[commid].m_psVelox->PortType != PORT_COLLECTING) return true;
  for (; data.kind < std::size(kKinds); ++data.kind, data.point = 0) {
    if (room <= 0) return false;
    const Kind& kind = kKinds[data.kind];
    if (data.point == 0)
      data.text.append(data.kind == 0 ? "{\"" : ",\"").append(kind.list) += "\":[";
    for (; data.point < kind.table(*SioParam[commid].m_psVelox).count; ++data.point, --room) {
      if (room <= 0) return false;
      if (data.point > 0) data.text += ',';
      data.text += EntryOf(commid, kind, data.point).compact();
    }
    data.text += ']';
  }
  data.text += '}';
  return true;
}

Json build_port_custom_data(int commid, char pntType, int startPnt, int endPnt) {
  if (!IsVeloxPtr(commid)) return {};
  const Kind* kind = KindOf(pntType);
  Json values = Json::Array();
  const int end = kind != nullptr ? ServeRange(commid, *kind, startPnt, endPnt, values) : 0;
  Json document = DocumentOfGateway()
                      .add("port", commid + 1)
                      .add("msgType", +MSG_RANGE)
                      .add("startPnt", startPnt)
                      .add("pntValues", std::move(values));
  if (kind != nullptr) document.add("pntType", std::string(1, pntType)).add("endPnt", end);
  return document;
}

Json build_listed_point(int commid, char pntType, int point) {
  Json entry = Json::Object().add("port", commid + 1).add("pnt", point + 1);
  const Kind* kind = KindOf(pntType);
  if (kind == nullptr) return entry;
  return WithValues(std::move(entry).add("pntType", std::string(1, pntType)), *kind,
                    kind->read(commid, point));
}

Json build_changedata_package(int port, int point, const void* pntmsg, int pnttype) {
  if (pntmsg == nullptr || (pnttype != PNT_AI && pnttype != PNT_DI && pnttype != PNT_PI)) return {};
  Json document =
      DocumentOfGateway().add("port", port + 1).add("point", point + 1).add("msgType", +MSG_CHANGE);
  if (pnttype == PNT_DI) {
    const auto& digital = *static_cast<const DI_DEF*>(pntmsg);
    return std::move(document)
        .add("pnttype", "D")
        .add("Status", digital.Status)
        .add("state", digital.DiState);
  }
  const Reading reading = pnttype == PNT_AI ? ReadingOf(*static_cast<const AI_DEF*>(pntmsg))
                                            : ReadingOf(*static_cast<const PI_DEF*>(pntmsg));
  return std::move(document)
      .add("pnttype", pnttype == PNT_AI ? "A" : "P")
      .add("state", reading.state)
      .add("RawValue", reading.raw)
      .add("EuValue", reading.value);
}
