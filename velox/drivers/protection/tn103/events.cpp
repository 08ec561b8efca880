// What the protection host hears of beside the points: the protection analogs and binaries of an
// interrogation, and events as texts.
#include "driverkit/format.h"
#include "driverkit/image.h"
#include "drivers/protection/hosttext.h"
#include "drivers/protection/tn103/tn103port.h"

namespace tn103 {
namespace {

using protection::HostMessage;
using protection::HostQueue;
using protection::HostText;

constexpr DWORD kEventText = 20;
constexpr std::size_t kLongestName = 127;

// The host is told that a list is over when the set is the last one that has `room` bytes.
void SendList(const Item& item, HostMessage& list, std::size_t room) {
  if (item.asdu.cot() != iec103::kInterrogated) return;
  item.port.toHost.send(list);
  if (item.asdu.size() <= item.set.offset + room) item.port.toHost.done(list);
}

std::string Category(int group) {
  if (group == kFaults) return "FaultReport";
  if (group == kAlarms) return "AlarmReport";
  return group == kTimedStates ? "TeleSignalWithTimeStamp" : std::to_string(group);
}

const char* Action(int group, DWORD state) {
  if ((state & 3) == 1) return group == kTimedStates ? "--退出" : "--复归";
  if ((state & 3) == 2) return group == kTimedStates ? "--投入" : "--动作";
  return "--未知动作类型";
}

// Time, station, device, point and remark. Nothing gives a device a name.
std::string EventText(const Item& item, const MappedPoint& point, const Value& event) {
  const DAY_TIME& t = event.systime;
  const int group = item.set.group;
  std::string text =
      HostText(kit::Format("%04d-%02d-%02d_%02d:%02d:%02d.%03d@@厂站%d@@", t.Year, t.Month, t.Day,
                           t.Hour, t.Min, t.Sec, t.mSec, item.port.commid + 1));
  text += point.name.empty()
              ? HostText(kit::Format("%s--条目号%d", Category(group).c_str(), point.offset + 1))
              : HostText(point.name, kLongestName);
  text += HostText(Action(group, event.uValue));
  return event.szValue.empty() ? text : text + "@" + HostText(event.szValue);
}

void SendEvent(const Item& item, const std::string& text) {
  HostMessage message(item.port.commid, HeadFor(item, kEventText, 1));
  message.head.cCPUNo = 0xFF;
  message.body().u16le(static_cast<WORD>(text.size())).bytes(text.data(), text.size());
  item.port.toHost.send(message, HostQueue::kUrgent);
  item.port.toHost.done(message, HostQueue::kUrgent);
}

// Whether an event moves the state of its point, too.
bool EventSetsState(const Port& port, int group) {
  if (group == kFaults) return port.bFaultStatusEqualChangeDi;
  return group == kAlarms ? port.bAlarmStatusEqualChangeDi : port.bSoeStatusEqualChangeDi;
}

}  // namespace

PROTECTCONTENTHEAD HeadFor(const Item& item, DWORD function, int cpu) {
  const DWORD relay = item.port.iProAddrOffset + item.device.address;
  const bool own = item.port.CpuSingleDisp;
  return {
      kNoProtectCommand, own ? relay : 1, 0xFF, static_cast<BYTE>(own ? cpu : relay), function, 0};
}

void Tn103PAiDataProcess(const Item& item) {
  if (!item.read()) return;
  Port& port = item.port;
  HostMessage list(port.commid, HeadFor(item, PROTECT_ANALOGS, 1));
  list.values(item.asdu.firstKod(), port.iPAiPntNo);
  for (const Value& value : item.values) {
    const int offset = item.point(value).offset;
    if (offset < 0) continue;
    const std::optional<float> number = value.number();
    if (item.asdu.cot() == iec103::kInterrogated) list.number(port.iPAiPntNo++, number.value_or(0));
    if (number) kit::WriteValue(port.commid, PNT_AI, item.first() + offset, *number);
  }
  SendList(item, list, 18);
}

void Tn103PDiDataProcess(const Item& item) {
  Port& port = item.port;
  const Asdu& asdu = item.asdu;
  if (asdu.inf() == iec103::kReadHeadings || asdu.inf() == iec103::kWriteAbort ||
      asdu.cot() == iec103::kWriteRefused)
    return;
  if (asdu.inf() == iec103::kWritePrepare) {
    if (item.set.offset == 0) QueueOrder(port, kit::kPoll, iec103::Execution(asdu, 1));
    return;
  }
  HostMessage list(port.commid, HeadFor(item, PROTECT_DIGITALS, 1));
  list.values(asdu.firstKod(), port.iPDiPntNo);
  for (const Value& value : item.values) {
    const int offset = item.point(value).offset;
    if (offset < 0) continue;
    if (asdu.cot() == iec103::kInterrogated) ++port.iPDiPntNo;
    const Value::Kind kind = value.iDataType;
    if (kind != Value::kState && kind != Value::kEvent && kind != Value::kSigned) continue;
    const bool on = kind == Value::kSigned ? value.iValue != 0 : value.on();
    list.state(port.iPDiPntNo, on);
    if (kind == Value::kEvent) WriteSoe(port, item.first() + offset, value);
    kit::WriteState(port.commid, item.first() + offset, on);
  }
  ReportChanges(port);
  SendList(item, list, 15);
}

void Tn103PEventDataProcessSingle(const Item& item) {
  if (item.set.kod != iec103::kActualValue) return;
  const int group = item.set.group;
  const bool ownPoints = group == kFaults || group == kAlarms || group == kTimedStates;
  for (const Value& value : item.values) {
    const MappedPoint point = item.point(value);
    if (point.offset < 0) continue;
    if (point.name.empty() && item.port.iMaskNoMatchString) return;
    const bool event = value.iDataType == Value::kEvent;
    if (event) SendEvent(item, EventText(item, point, value));
    if (!ownPoints) continue;
    if (event) WriteSoe(item.port, item.first() + point.offset, value);
    if (event ? EventSetsState(item.port, group) : value.iDataType == Value::kState)
      kit::WriteState(item.port.commid, item.first() + point.offset, value.on());
  }
}

}  // namespace tn103
