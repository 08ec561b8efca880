// Generic data into the point image: measurands, counters, states and their events.
#include <cmath>
#include <optional>

#include "base/log.h"
#include "driverkit/points/brought.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "drivers/protection/net103/port.h"
#include "point/known.h"
#include "point/pointimage.h"

namespace net103 {
namespace {

using iec103::DataSet;
using iec103::SetWalk;
using iec103::Value;

// The relay's i-th value of a kind. Beyond its share there are its neighbour's points.
int PointOf(const Reply& reply, const kit::Share& share, int i) {
  const int point = share.at(i);
  if (point < 0 && i >= share.count() && !share.empty() &&
      !std::exchange(reply.device.tellsBeyond, true))
    VLOG("port %d: relay %d has more values than points before the next relay's\n",
         reply.port.commid + 1, reply.device.bStartProtectAddr);
  return point;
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
  if (value.error) return kit::MarkInvalid(reply.port.commid, kind, point, 1);
  const auto raw = RawOf(value);
  if (!raw || !kit::WriteRaw(reply.port.commid, kind, point, *raw)) return;
  if (kind == PNT_PI && reply.port.si) kit::WriteCounter(reply.port.commid, point, *raw);
}

void WriteMeasurand(const Reply& reply, int point, const Value& value) {
  if (value.iDataType != Value::kFloat)
    WriteRaw(reply, PNT_AI, point, value);
  else
    kit::WriteValue(reply.port.commid, PNT_AI, point, value.fValue);
}

// `event`: a state that has a time is a change, and no mere answer. `isList`: of what has happened.
void WriteState(const Reply& reply, int point, const Value& value, bool event, bool isList) {
  const int commid = reply.port.commid;
  const bool timed = value.iDataType == Value::kEvent;
  const int shown = kit::StateOf(commid, point);
  if ((!timed && value.iDataType != Value::kState) || shown < 0) return;
  // A breaker that is neither on nor off keeps its state, and isn't valid.
  const bool valid = value.known();
  const BYTE status = valid ? value.on() : ShownStatus(commid, point, static_cast<BYTE>(shown));

  const bool change = timed && event;
  if (valid && (!value.on() || (!change && !isList))) NoteEnd(commid, point);
  if (change)
    kit::WriteEvent(commid, point, status, {value.systime, value.dated},
                    reply.spontaneous() ? kit::kByItself : kit::kWhenAsked,
                    {.valid = valid, .ends = !valid, .ring = reply.port.si});
  if (valid)
    kit::WriteState(commid, point, status, timed ? value.systime : reply.now);
  else
    kit::MarkInvalid(commid, PNT_DI, point, 1);
}

void WriteStates(const Reply& reply, const DataSet& set, int point, bool event,
                 bool isList = false) {
  for (const Value& value : reply.values(set)) WriteState(reply, point, value, event, isList);
}

// Faults and alarms: an interrogation may leave out what hasn't happened.
void WriteEvents(const Reply& reply, const DataSet& set, int point, bool event) {
  const auto storing = kit::BroughtBy(reply.port.commid, reply.device.index).changes();
  WriteStates(reply, set, point, event, true);
}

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

void WriteMappedRaws(const Reply& reply, const DataSet& set, PNT_KIND kind, const ENTRYMAP& map) {
  for (const Value& value : reply.values(set))
    WriteRaw(reply, kind, map.pointOf(set.entry, value.index), value);
}

// Counters of a whole group go by their order, whatever their entries are. One that is reported
// alone has the place that its entry had there.
void WriteCounters(const Reply& reply, const DataSet& set, bool alone) {
  DEVICEDEF& device = reply.device;
  std::vector<BYTE>& order = device.counterEntries;
  for (const Value& value : reply.values(set)) {
    if (!value.number()) continue;
    const auto entry = static_cast<BYTE>(set.entry + value.index);
    int place = entry - 1;
    if (!alone) {
      place = device.iNextCounter++;
      if (std::ssize(order) <= place) order.resize(place + 1);
      order[place] = entry;
    } else if (!order.empty()) {
      place = static_cast<int>(std::ranges::find(order, entry) - order.begin());
      if (place == std::ssize(order)) continue;
    }
    WriteRaw(reply, PNT_PI, PointOf(reply, device.counters, place), value);
  }
}

void WriteProtectionBinaries(const Reply& reply, const DataSet& set) {
  for (const Value& value : reply.values(set)) {
    if (value.iDataType == Value::kState || value.iDataType == Value::kEvent)
      WriteState(reply, PointOf(reply, reply.device.protectionBinaries, set.entry - 1), value, true,
                 false);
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
      return WriteEvents(reply, set, device.iFaultInf.pointOf(set.entry),
                         !port.si || !port.bInterrogating || reply.spontaneous());
    case GROUP_ALARMS:
      return WriteEvents(reply, set, device.iAlarmInf.pointOf(set.entry), true);
    case GROUP_DI:
      return WriteStates(reply, set, device.iDiInf.pointOf(set.entry), reply.spontaneous());
    case GROUP_PROTECT_DI:
      return WriteProtectionBinaries(reply, set);
    case GROUP_SOFT_STRAPS:
      return WriteStates(reply, set, device.iPdiInf.pointOf(set.entry), reply.spontaneous());
    case GROUP_WIRELESS:
      return WriteStates(reply, set, device.iWldiInf.pointOf(set.entry), reply.spontaneous());
    case GROUP_AI:
      if (port.si) return WriteMappedRaws(reply, set, PNT_AI, device.iAiInf);
      for (const Value& value : reply.values(set))
        WriteMeasurand(reply, PointOf(reply, device.measurands, set.entry - 1), value);
      return;
    case GROUP_PI:
      if (reply.asdu.cot() == iec103::kInterrogated) return;
      return port.si ? WriteMappedRaws(reply, set, PNT_PI, device.iPiInf)
                     : WriteCounters(reply, set, true);
    case GROUP_PROTECT_AI:
      for (const Value& value : reply.values(set))
        WriteMeasurand(reply, PointOf(reply, device.protectionAnalogs, set.entry - 1 + value.index),
                       value);
      return;
    default:
      return;
  }
}

void Net103PiDataProcess(const Reply& reply) {
  if (!AnswersRead(reply)) return;
  const bool alone = reply.asdu.inf() == iec103::kReadEntry;
  ForActualValues(reply, "电度处理", [&](const DataSet& set) { WriteCounters(reply, set, alone); });
  int& next = reply.device.iNextCounter;
  if (!alone) next = reply.continues() ? std::min(next, 0xFFFF) : 0;
}

void SiNet103PiDataProcess(const Reply& reply) {
  if (!AnswersRead(reply)) return;
  ForActualValues(reply, "电度处理", [&](const DataSet& set) {
    WriteMappedRaws(reply, set, PNT_PI, reply.device.iPiInf);
  });
}

void SiNet103AiDataProcess(const Reply& reply) {
  if (reply.asdu.address() != reply.device.address())
    return PrintStranger(reply.port, reply.asdu.address());
  if (!AnswersRead(reply)) return;
  ForActualValues(reply, nullptr, [&](const DataSet& set) {
    WriteMappedRaws(reply, set, PNT_AI, reply.device.iAiInf);
  });
}

void SiNet103MappedDiProcess(const Reply& reply, const ENTRYMAP& map) {
  if (reply.asdu.inf() != iec103::kReadGroup && reply.asdu.inf() != iec103::kReadAllGroups) return;
  ForActualValues(reply, nullptr, [&](const DataSet& set) {
    WriteStates(reply, set, map.pointOf(set.entry), reply.spontaneous());
  });
}

void Net103PDiDataProcess(const Reply& reply) {
  SetWalk walk = reply.walk();
  for (DataSet set; walk.next(set);) {
    if (FindGroupType(reply.device, set.group) == GROUP_PROTECT_DI)
      WriteStates(reply, set, PointOf(reply, reply.device.protectionBinaries, set.entry - 1), true);
    else
      ProcessItem(reply, set);
  }
}

}  // namespace net103
