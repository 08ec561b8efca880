// Records are read where they lie: a copy through GetPntMsg would move a kilobyte a point.
#include "driverkit/points/source.h"

#include "base/bytes.h"
#include "point/pointimage_kinds.h"
#include "point/tables.h"
#include "records/state.h"

namespace kit {
namespace {

const SIO_PARAM_VELOX_DEF* TablesOf(int commid) {
  if (!IsForwarding(commid)) return nullptr;
  const int master = SioParam[commid].MasterPort;
  return SioParam[IsForwarding(master) ? master : commid].m_psVelox;
}

int CountIn(const SIO_PARAM_VELOX_DEF& tables, PNT_KIND type) {
  const POINT_KIND* kind = KindOf(type);
  if (kind == nullptr || tables.PortType != PORT_FORWARDING) return 0;
  return LoadAt<void*>(&tables, kind->tableAt) ? LoadAt<WORD>(&tables, kind->countAt) : 0;
}

void TakeSetting(Source& source, BYTE type, tagFixDatavalue value) {
  source.valid = true;
  source.dataType = type;
  if (IsStatusSetting(type))
    source.status = value.bStatus;
  else
    source.value = value.fValue;
}

// Collecting and forwarding records call the same things by the same names.
template <class Record>
void Take(Source& source, const Record& from) {
  source.exists = true;
  source.sourceName = TextOf(from.name);
  if constexpr (requires { from.AiState; }) source.valid = from.AiState != 0;
  if constexpr (requires { from.DiState; }) source.valid = from.DiState != 0;
  if constexpr (requires { from.PiState; }) source.valid = from.PiState != 0;
  if constexpr (requires { from.SamState; }) source.valid = from.SamState != 0;
  if constexpr (requires { from.ainflag; }) source.computed = from.ainflag != 0;
  if constexpr (requires { from.dinflag; }) source.computed = from.dinflag != 0;
  if constexpr (requires { from.EuValue; }) source.value = from.EuValue;
  if constexpr (requires { from.RawValue; }) source.raw = from.RawValue;
  if constexpr (requires { from.actVal; }) source.count = from.actVal;
  if constexpr (requires { from.Status; }) source.status = from.Status;
  if constexpr (requires { from.DataValueTime; }) source.time = from.DataValueTime;
  if constexpr (requires { from.SoaTime; }) source.eventTime = from.SoaTime;
  if constexpr (requires { from.SoeTime; }) source.eventTime = from.SoeTime[from.Status != 0];
  if constexpr (requires { from.fixdatatype; })
    TakeSetting(source, from.fixdatatype, from.fixdatavalue);
  if constexpr (requires { from.FixDataType; })
    TakeSetting(source, from.FixDataType, from.provfixdatavalue);
}

template <class Collected, class Served>
Source Follow(const Served& served, PNT_KIND kind, int group = 0) {
  Source source{.name = TextOf(served.name)};
  if (served.Enable == 0) return source;
  if constexpr (requires { served.fFactor; }) source.factor = served.fFactor;
  source.port = served.PortNo;
  source.point = served.PntNo;
  if (!IsVeloxPtr(source.port)) return source;
  const bool forwarding = IsForwarding(source.port);
  const int owner = forwarding ? source.port : SioParam[source.port].MasterPort;
  if (!forwarding && !IsCollecting(owner)) return source;
  const BYTE* record = StoredPoint(*KindOf(kind), owner, source.point, group);
  if (record == nullptr) return source;
  if (forwarding)
    Take(source, *reinterpret_cast<const Served*>(record));
  else
    Take(source, *reinterpret_cast<const Collected*>(record));
  return source;
}

}  // namespace

int ServedCount(int commid, PNT_KIND kind) {
  const SIO_PARAM_VELOX_DEF* tables = TablesOf(commid);
  return tables != nullptr ? CountIn(*tables, kind) : 0;
}

Source SourceOf(int commid, PNT_KIND kind, int point, int group) {
  const SIO_PARAM_VELOX_DEF* tables = TablesOf(commid);
  return tables != nullptr ? SourceOf(*tables, kind, point, group) : Source{};
}

Source SourceOf(const SIO_PARAM_VELOX_DEF& tables, PNT_KIND kind, int point, int group) {
  if (point < 0 || point >= CountIn(tables, kind)) return {};
  switch (kind) {
    case PNT_AI:
      return Follow<AI_DEF>(ProvAiTable(tables)[point], kind);
    case PNT_DI:
      return Follow<DI_DEF>(ProvDiTable(tables)[point], kind);
    case PNT_PI:
      return Follow<PI_DEF>(ProvPiTable(tables)[point], kind);
    case PNT_SAM:
      return Follow<SAM_DEF>(ProvSamTable(tables)[point], kind);
    default:
      if (group < 0 || group > tables.FixGroupNum) return {};
      return Follow<FIX_DEF>(
          ProvFixTable(tables)[static_cast<std::size_t>(group) * tables.FixNum + point], kind,
          group);
  }
}

}  // namespace kit
