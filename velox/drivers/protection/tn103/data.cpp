// Generic data: each set goes to the handler of its group. Those that only write points are here.
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "drivers/protection/brought103.h"
#include "drivers/protection/tn103/tn103port.h"
#include "point/known.h"
#include "point/pointimage.h"
#include "process/drivercalls.h"
#include "records/state.h"

namespace tn103 {
namespace {

// Whole numbers are raw values that the point scales; reals come scaled.
void WriteNumbers(const Item& item, PNT_KIND kind) {
  const int commid = item.port.commid;
  for (const Value& value : item.values) {
    const int point = item.pointOf(value);
    if (value.iDataType == Value::kUnsigned) kit::WriteRaw(commid, kind, point, value.uValue);
    if (value.iDataType == Value::kSigned)
      kit::WriteRaw(commid, kind, point, static_cast<DWORD>(value.iValue));
    if (value.iDataType == Value::kFloat) kit::WriteValue(commid, kind, point, value.fValue);
  }
}

void Tn103PiDataProcess(const Item& item) {
  if (item.read() && item.set.kod == iec103::kActualValue) WriteNumbers(item, PNT_PI);
}

void WriteStates(const Item& item) {
  if (item.spontaneous()) Tn103PEventDataProcessSingle(item);
  for (const Value& value : item.values) {
    if (value.iDataType != Value::kState && value.iDataType != Value::kEvent) continue;
    const int point = item.pointOf(value);
    if (value.iDataType == Value::kEvent) WriteSoe(item, point, value);
    WriteState(item, point, value);
  }
}

void Tn103SoeDataProcess(const Item& item) {
  if (!item.read() || item.set.kod != iec103::kActualValue) return;
  const bool spontaneous = item.spontaneous();
  for (const Value& value : item.values) {
    const bool hasState =
        value.iDataType == Value::kEvent ||
        (!spontaneous && (value.iDataType == Value::kState || value.iDataType == Value::kUnsigned));
    if (!hasState) continue;
    const int point = item.pointOf(value);
    if (spontaneous) WriteSoe(item, point, value);
    if (!spontaneous || item.port.bSoeStatusEqualChangeDi) WriteState(item, point, value);
  }
  ReportChanges(item.port);
}

void TimedStates(const Item& item) {
  const int flag = item.port.SoeFaultflag;
  ConsolePrint("pPortParam->SoeFaultflag = %d\n", flag);
  if (flag == 1 || flag == 3) Tn103SoeDataProcess(item);
  if (flag == 2 || flag == 3) Tn103PEventDataProcessSingle(item);
}

void Use(const Item& item) {
  switch (item.set.group) {
    case kSystem:
    case kSystem2:
      return Tn103SystemDataProcess(item);
    case kSettings:
    case kSettings2:
      return Tn103FixDataProcess(item);
    case kFaults:
    case kAlarms:
      return Tn103PEventDataProcessSingle(item);
    case kProtectionAnalogs:
      return Tn103PAiDataProcess(item);
    case kMeasurands:
      return WriteNumbers(item, PNT_AI);
    case kStates:
    case kStates2:
      return WriteStates(item);
    case kCounters:
      return Tn103PiDataProcess(item);
    case kControls:
      return Tn103YkYtAck(item);
    case kProtectionBinaries:
      return Tn103PDiDataProcess(item);
    case kTimedStates:
      return TimedStates(item);
    default:
      return;
  }
}

// The last relay that answers ends a reading that the host sees as one device's.
void EndOfReading(Port& port, const Device& device, const Asdu& asdu, int lastGroup) {
  const bool read = (asdu.inf() == iec103::kReadGroup || asdu.inf() == iec103::kReadEntry) &&
                    (asdu.cot() == iec103::kRead || asdu.cot() == iec103::kInterrogated);
  const auto others = std::span(port.sDeviceCfg).subspan(device.index + 1);
  if (!read || (!port.CpuSingleDisp && std::ranges::any_of(others, &Device::answers))) return;
  if (lastGroup == kProtectionAnalogs) port.iPAiPntNo = 1;
  if (lastGroup == kProtectionBinaries) port.iPDiPntNo = 1;
}

}  // namespace

void Tn103ProcessAllItemFormOneByOne(Port& port, Device& device, const Asdu& asdu) {
  const auto storing = protection::Brings(port.commid, device.index, asdu);
  if (asdu.cot() == iec103::kInterrogated) device.broughtAt = TimeEx2();
  device.brought |= protection::TellsStates(asdu);
  const DAY_TIME now = LocalNow();
  iec103::SetWalk walk{asdu, kDialect};
  DataSet set;
  int sets = 0;
  int lastGroup = -1;
  for (; walk.end() + iec103::SetWalk::kSetHead < asdu.size() && walk.next(set); ++sets) {
    lastGroup = set.group;
    const auto news = asdu.cot() == iec103::kSpontaneous
                          ? std::optional(device.watch.lastSilence(TimeEx2()))
                          : std::nullopt;
    if (set.entry != 0) Use({port, device, asdu, set, iec103::Values(set, kDialect, now, news)});
  }
  const bool more = sets < walk.sets() && walk.end() < asdu.size();
  if (!more && sets >= (asdu.ngd() & 0x3F)) return EndOfReading(port, device, asdu, lastGroup);
  ConsolePrint("调试信息(综合数据处理): 端口%d 保护地址%d 数据帧错误,帧长=%zu, 数据数量=%d",
               port.commid + 1, asdu.address(), asdu.size(), asdu.ngd());
  walk.cut() == iec103::SetWalk::kInData ? ConsolePrint(",ItemNum=%zu\n", set.length)
                                         : DebugPrint("");
}

int Item::placed(int offset) const {
  const kit::Share& share = device.points[set.group];
  if (offset >= share.count() && !share.empty() && !std::exchange(device.tellsBeyond, true))
    VLOG("port %d: relay %d has more values than points of its own\n", port.commid + 1,
         device.address);
  return share.at(offset);
}

namespace {

// Faults and alarms are a list of what has happened, also when they are asked for.
void NoteEndOf(const Item& item, int point, const Value& value) {
  const bool isList = item.set.group == kFaults || item.set.group == kAlarms;
  if (point >= 0 && value.known() && (!value.on() || (!item.spontaneous() && !isList)))
    NoteEnd(item.port.commid, point);
}

}  // namespace

// A double point that is neither on nor off keeps its state, and isn't valid.
void WriteState(const Item& item, int point, const Value& value) {
  NoteEndOf(item, point, value);
  if (value.known() || value.iDataType == Value::kUnsigned)
    kit::WriteState(item.port.commid, point, value.on());
  else
    kit::MarkInvalid(item.port.commid, PNT_DI, point, 1);
}

void WriteSoe(const Item& item, int point, const Value& event) {
  const int commid = item.port.commid;
  const int shown = kit::StateOf(commid, point);
  if (shown < 0) return;
  const BYTE status =
      event.known() ? event.on() : ShownStatus(commid, point, static_cast<BYTE>(shown));
  NoteEndOf(item, point, event);
  kit::WriteEvent(commid, point, status, {event.systime, event.dated},
                  item.spontaneous() ? kit::kByItself : kit::kWhenAsked,
                  {.valid = event.known(), .ends = !event.known(), .ring = true});
}

void ReportChanges(const Port& port) {
  if (SioParam[port.commid].m_psVelox->DiChange != 0 && GetIec61850servercommid() >= 0)
    sendreport_now(port.commid);
}

}  // namespace tn103
