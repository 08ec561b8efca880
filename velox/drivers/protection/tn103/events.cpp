// What the protection host hears of beside the points: the protection analogs and binaries of an
// interrogation, and events as texts.
#include "driverkit/points/events.h"

#include <map>
#include <tuple>
#include <utility>

#include "base/text/format.h"
#include "driverkit/points/brought.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/protection/hosttext.h"
#include "drivers/protection/tn103/tn103port.h"

namespace tn103 {
namespace {

using protection::HostQueue;
using protection::HostText;
using protection::QueuedMessage;

constexpr std::size_t kLongestName = 127;

// The host is told that a list is over when the set is the last one that has `room` bytes.
void SendList(const Item& item, QueuedMessage& list, std::size_t room) {
  if (item.asdu.cot() != iec103::kInterrogated) return;
  list.send();
  if (item.asdu.size() <= item.set.offset + room) list.done();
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
      HostText(Format("%04d-%02d-%02d_%02d:%02d:%02d.%03d@@厂站%d@@", t.Year, t.Month, t.Day,
                      t.Hour, t.Min, t.Sec, t.mSec, SioParam[item.port.commid].MasterPort + 1));
  text += point.name.empty()
              ? HostText(Format("%s--条目号%d", Category(group).c_str(), point.offset + 1))
              : HostText(point.name, kLongestName);
  text += HostText(Action(group, event.uValue));
  return event.szValue.empty() ? text : text + "@" + HostText(event.szValue);
}

void SendEvent(const Item& item, const std::string& text) {
  QueuedMessage message(item.port.toHost, item.port.commid, HeadFor(item, PROTECT_EVENT_TEXT, 1),
                        HostQueue::kUrgent);
  message.head.cCPUNo = 0xFF;
  message.body().u16le(static_cast<WORD>(text.size())).bytes(text.data(), text.size());
  message.send();
  message.done();
}

// What a reply brings again, on the next day too, the host has heard already.
struct ToldEvents {
  std::map<std::tuple<int, int, DWORD>, DAY_TIME> last;  // by group, entry and state

  bool isNew(const Item& item, const Value& event) {
    const auto date = [](const DAY_TIME& t) { return std::tuple(+t.Year, +t.Month, +t.Day); };
    const auto time = [](const DAY_TIME& t) {
      return std::tuple(+t.Hour, +t.Min, +t.Sec, +t.mSec);
    };
    const auto [at, first] = last.try_emplace(
        {item.set.group, item.set.entry + event.index, event.uValue & 3}, event.systime);
    const DAY_TIME told = std::exchange(at->second, event.systime);
    if (!event.dated && !item.spontaneous() &&
        kit::MayBeOld(item.port.commid, event.systime, !first))
      return false;
    return first || time(told) != time(event.systime) ||
           ((event.dated || item.spontaneous()) && date(told) != date(event.systime));
  }
};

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
  QueuedMessage list(port.toHost, port.commid, HeadFor(item, PROTECT_ANALOGS, 1));
  list.values(item.asdu.firstKod(), port.iPAiPntNo);
  for (const Value& value : item.values) {
    const int offset = item.point(value).offset;
    if (offset < 0) continue;
    const std::optional<float> number = value.number();
    if (item.asdu.cot() == iec103::kInterrogated) list.number(port.iPAiPntNo++, number.value_or(0));
    if (!number) continue;
    const int point = item.placed(offset);
    kit::WriteValue(port.commid, PNT_AI, point, *number);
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
  QueuedMessage list(port.toHost, port.commid, HeadFor(item, PROTECT_DIGITALS, 1));
  list.values(asdu.firstKod(), port.iPDiPntNo);
  for (const Value& value : item.values) {
    const int offset = item.point(value).offset;
    if (offset < 0) continue;
    if (asdu.cot() == iec103::kInterrogated) ++port.iPDiPntNo;
    const Value::Kind kind = value.iDataType;
    if (kind != Value::kState && kind != Value::kEvent && kind != Value::kSigned) continue;
    const bool on = kind == Value::kSigned ? value.iValue != 0 : value.on();
    list.state(port.iPDiPntNo, on);
    const int point = item.placed(offset);
    if (kind == Value::kEvent) WriteSoe(item, point, value);
    if (kind != Value::kSigned)
      WriteState(item, point, value);
    else
      kit::WriteState(port.commid, point, on);
  }
  ReportChanges(port);
  SendList(item, list, 15);
}

void Tn103PEventDataProcessSingle(const Item& item) {
  if (item.set.kod != iec103::kActualValue) return;
  // An interrogation may leave out what hasn't happened.
  const auto storing = kit::BroughtBy(item.port.commid, item.device.index).changes();
  const int group = item.set.group;
  // With both uses of group 24, the other one has written what comes by itself.
  const bool written = item.port.SoeFaultflag == 3 && item.spontaneous() && item.read();
  const bool ownPoints =
      group == kFaults || group == kAlarms || (group == kTimedStates && !written);
  auto& told = kit::OfPair<ToldEvents>(item.port.commid, item.device.index);
  for (const Value& value : item.values) {
    const MappedPoint point = item.point(value);
    if (point.offset < 0) continue;
    if (point.name.empty() && item.port.iMaskNoMatchString) return;
    const bool event = value.iDataType == Value::kEvent;
    if (event && told.isNew(item, value)) SendEvent(item, EventText(item, point, value));
    if (!ownPoints) continue;
    const int place = item.placed(point.offset);
    if (event) WriteSoe(item, place, value);
    if (event ? EventSetsState(item.port, group) : value.iDataType == Value::kState)
      WriteState(item, place, value);
  }
}

}  // namespace tn103
