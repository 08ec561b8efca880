// Generic data into the point image: measurands, counters, states and their events.
#include <cmath>
#include <optional>

#include "base/log.h"
#include "driverkit/image.h"
#include "drivers/protection/net103/port.h"
#include "point/pointimage.h"

namespace net103 {
namespace {

using iec103::DataSet;
using iec103::SetWalk;
using iec103::Value;

// The items tell where a relay's measurands begin and not where they end, so what is to become
// invalid with the relay is learnt from its replies.
void Remember(const Reply& reply, PNT_KIND kind, int point) {
  std::vector<bool>& written = reply.device.written[kind];
  if (written.size() <= static_cast<std::size_t>(point)) written.resize(point + 1);
  written[point] = true;
}

// A real loses its fraction.
std::optional<DWORD> RawOf(const Value& value) {
  if (value.iDataType == Value::kUnsigned) return value.uValue;
  if (value.iDataType == Value::kSigned) return static_cast<DWORD>(value.iValue);
  if (value.iDataType != Value::kFloat || std::isnan(value.fValue)) return std::nullopt;
  return value.fValue < 0 ? static_cast<DWORD>(SaturatedTo<int>(value.fValue))
                          : SaturatedTo<DWORD>(value.fValue);
}

void WriteRaw(const Reply& reply, PNT_KIND kind, int point, const Value& value) {
  const auto raw = RawOf(value);
  if (!raw || !kit::WriteRaw(reply.port.commid, kind, point, *raw)) return;
  Remember(reply, kind, point);
  if (kind == PNT_PI && reply.port.si) kit::WriteCounter(reply.port.commid, point, *raw);
}

void WriteMeasurand(const Reply& reply, int point, const Value& value) {
  if (value.iDataType != Value::kFloat)
    WriteRaw(reply, PNT_AI, point, value);
  else if (kit::WriteValue(reply.port.commid, PNT_AI, point, value.fValue))
    Remember(reply, PNT_AI, point);
}

// `event`: a state that has a time is a change, and no mere answer.
void WriteState(const Reply& reply, int point, const Value& value, bool event) {
  const int commid = reply.port.commid;
  const bool timed = value.iDataType == Value::kEvent;
  const int shown = kit::StateOf(commid, point);
  if ((!timed && value.iDataType != Value::kState) || shown < 0) return;
  // To SIPROTECT4NET103 a breaker that is neither on nor off keeps its state, and isn't valid.
  const bool valid =
      !reply.port.si || value.iBinaryNum == 1 || value.uValue == 1 || value.uValue == 2;
  const BYTE status =
      valid ? value.on() : kit::ShownStatus(commid, point, static_cast<BYTE>(shown));

  static thread_local DI_DEF record;
  record.DiState = valid ? 1 : 0;
  if (timed && event) {
    record.Status = kit::ShownStatus(commid, point, status);
    record.SoeTime[record.Status != 0] = value.systime;
    SetPntMsg(commid, point, &record, PNT_DI, PNT_SOE_TIME);
    SOE_DEF soe{
        .iPntNo = point, .bStatus = status, .bState = record.DiState, .SoeTime = value.systime};
    if (reply.port.si) SetPntMsg(commid, point, &soe, PNT_DI, PNT_SOE_RING);
  }
  record.Status = status;
  record.DataValueTime = timed ? value.systime : reply.now;
  SetPntMsg(commid, point, &record, PNT_DI, PNT_STATUS);
  if (reply.port.si) SetPntMsg(commid, point, &record, PNT_DI, PNT_STATE);
  Remember(reply, PNT_DI, point);
}

void WriteStates(const Reply& reply, const DataSet& set, int point, bool event) {
  for (const Value& value : reply.values(set)) WriteState(reply, point, value, event);
}

// Of points that are their group's entries from 1 on.
int PointInRow(int start, const DataSet& set) {
  return start < 0 || set.entry == 0 ? -1 : start + set.entry - 1;
}

bool IsSpontaneous(const Reply& reply) { return reply.asdu.cot() == iec103::kSpontaneous; }

bool AnswersRead(const Reply& reply) {
  return reply.asdu.inf() == iec103::kReadGroup || reply.asdu.inf() == iec103::kReadEntry;
}

// `who` tells the console of a reply that is cut; null: nobody.
template <class Use>
void ForActualValues(const Reply& reply, const char* who, Use&& use) {
  SetWalk walk = reply.walk();
  DataSet set;
  while (walk.next(set))
    if (set.kod == iec103::kActualValue && set.entry != 0) use(set);
  if (who != nullptr) reply.cut(who, walk, set);
}

void WriteMappedRaws(const Reply& reply, PNT_KIND kind, const ENTRYMAP& map, const char* who) {
  if (!AnswersRead(reply) || map.iStartNo < 0) return;
  ForActualValues(reply, who, [&](const DataSet& set) {
    const int point = map.pointOf(set.entry);
    if (point < 0) return;
    for (const Value& value : reply.values(set)) WriteRaw(reply, kind, point + value.index, value);
  });
}

void WriteProtectionBinaries(const Reply& reply, const DataSet& set) {
  for (const Value& value : reply.values(set)) {
    int& count = reply.device.sProtectGroup.iCurPDiPntNo;
    count = (count + 1) & 0xFFFFFF;
    if (value.iDataType == Value::kState)
      WriteState(reply, PointInRow(reply.device.iPdiInf.iStartNo, set), value, false);
    else
      DebugPrint("0e组数据类型错误,4312行");
  }
}

}  // namespace

void WriteItem(const Reply& reply, const DataSet& set, BYTE type) {
  const NET103PORTPARAM& port = reply.port;
  const DEVICEDEF& device = reply.device;
  switch (type) {
    case GROUP_FAULTS:
      return WriteStates(reply, set, device.iFaultInf.pointOf(set.entry),
                         !port.si || !port.bInterrogating || IsSpontaneous(reply));
    case GROUP_ALARMS:
      return WriteStates(reply, set, device.iAlarmInf.pointOf(set.entry), true);
    case GROUP_DI:
      return WriteStates(reply, set, device.iDiInf.pointOf(set.entry), IsSpontaneous(reply));
    case GROUP_PROTECT_DI:
      return WriteProtectionBinaries(reply, set);
    case GROUP_AI: {
      const int point =
          port.si ? device.iAiInf.pointOf(set.entry) : PointInRow(device.iAiInf.iStartNo, set);
      for (const Value& value : reply.values(set)) WriteMeasurand(reply, point, value);
      return;
    }
    case GROUP_PROTECT_AI: {
      const int point = PointInRow(port.CmdTime[POLL_AI].iDBStartPnt[device.index], set);
      if (point < 0) return;
      for (const Value& value : reply.values(set))
        WriteMeasurand(reply, point + value.index, value);
      return;
    }
    default:
      return;
  }
}

// Counters go by their order, whatever their entries are.
void Net103PiDataProcess(const Reply& reply) {
  const NET103PORTPARAM& port = reply.port;
  int first = port.CmdTime[POLL_PI].iDBStartPnt[reply.device.index];
  if (port.bDeviceNum() == 1) first = std::max(first, 0);  // all of them are its own
  if (!AnswersRead(reply) || first < 0) return;
  int& next = reply.device.iNextCounter;
  ForActualValues(reply, "电度处理", [&](const DataSet& set) {
    for (const Value& value : reply.values(set))
      if (value.number()) WriteRaw(reply, PNT_PI, first + next++, value);
  });
  const bool continues = (reply.asdu.ngd() & ~port.dialect.setsMask & 0x80) != 0;
  next = continues ? std::min(next, 0xFFFF) : 0;
}

void SiNet103PiDataProcess(const Reply& reply) {
  WriteMappedRaws(reply, PNT_PI, reply.device.iPiInf, "电度处理");
}

void SiNet103AiDataProcess(const Reply& reply) {
  if (reply.asdu.address() != reply.device.address())
    return TellStranger(reply.port, reply.asdu.address());
  WriteMappedRaws(reply, PNT_AI, reply.device.iAiInf, nullptr);
}

void SiNet103MappedDiProcess(const Reply& reply, const ENTRYMAP& map) {
  if (reply.asdu.inf() != iec103::kReadGroup && reply.asdu.inf() != iec103::kReadAllGroups) return;
  ForActualValues(reply, nullptr, [&](const DataSet& set) {
    WriteStates(reply, set, map.pointOf(set.entry), IsSpontaneous(reply));
  });
}

void Net103PDiDataProcess(const Reply& reply) {
  SetWalk walk = reply.walk();
  for (DataSet set; walk.next(set);) {
    if (FindGroupType(reply.device, set.group) == GROUP_PROTECT_DI)
      WriteStates(reply, set, PointInRow(reply.device.iPdiInf.iStartNo, set), true);
    else
      ProcessItem(reply, set);
  }
}

void MarkOffline(const NET103PORTPARAM& port, DEVICEDEF& device) {
  device.bResetOk = false;
  for (const PNT_KIND kind : {PNT_AI, PNT_DI, PNT_PI})
    for (std::size_t point = 0; point < device.written[kind].size(); ++point)
      if (device.written[kind][point])
        kit::MarkInvalid(port.commid, kind, static_cast<int>(point), 1);
}

}  // namespace net103
