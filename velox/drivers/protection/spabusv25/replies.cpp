// What a relay's reply means: values, events, and its yes or no.
#include <algorithm>
#include <utility>

#include "base/time/xtime.h"
#include "driverkit/points/brought.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "drivers/protection/spabusv25/port.h"

namespace spabus {
namespace {

constexpr auto npos = std::string_view::npos;
constexpr char kEvent = 'E';

// The position is the code that a refusal carries, so the order must stay: N:6 picks the line
// about data that the relay doesn't have.
constexpr const char* kErrors[] = {
    "校验和或奇偶校验错误(error in checksum or parity)！",
    "忙(slave busy)！",
    "输入缓存溢出(overflow of slave input buffer)！",
    "(message from master too complicated for the slave)！",
    "(reserved for use in higher levels of the communication network)！",
    "语法错误(syntax error)！",
    "没有被请求的数据(slave does not contain all data requested in the message)！",
    "(addressed data is impossible to write or read)！",
    "写入无效数据(data in write message not validated)！",
    "(undefined negative acknowledgment)！",
};

// Callers hand over text that goes on behind the number, such as "1E5" for channel 1, and count on
// the rest being left out.
int Whole(std::string_view text) { return kit::Item{text, true}.digits(); }
double Real(std::string_view text) { return kit::Item{text, true}.decimal(); }

// The port's point, or -1. An entry without a kind takes any value, but no event.
int PointOf(const DBORIENTATION& points, char kind, int channel, int number) {
  // The place in the list is the offset from the first point: with a start of 100, the third entry
  // is point 102. If two entries fit, the first one wins.
  const auto found = std::ranges::find_if(points.m_psDataInfo, [&](const DBINFO& info) {
    return info.channel == channel && info.number == number &&
           (info.kind == kind || (info.kind == 0 && kind != kEvent));
  });
  if (found == points.m_psDataInfo.end()) return -1;
  return points.m_iStartPntNo + static_cast<int>(found - points.m_psDataInfo.begin());
}

// Values carry no numbers of their own, so their places tell them. If 1I10/12 was asked,
// "1.5/2/3.25" belongs to the numbers 10, 11 and 12. The range is looked up again by the errand's
// kind and item, so the command list must not change while a request is out.
void StoreValues(int commid, Device& device, const Errand& asked, std::string_view values) {
  const Range& range = device.command(static_cast<Kind>(asked.kind))->ranges[asked.item];
  const bool states = asked.kind == kStates;
  const DBORIENTATION& points = states                   ? device.sDiDBOrientation
                                : asked.kind == kAnalogs ? device.sAiDBOrientation
                                                         : device.sPiDBOrientation;
  const std::vector<std::string_view> all = Split(values);
  // Too long a list is dropped whole. A shorter one is stored from the first number on.
  if (std::ssize(all) > range.count) return;  // a list of settings that comes late
  int number = range.first;
  for (const std::string_view value : all) {
    // The number moves on before anything is skipped, so in "1//3" the last value still lands on
    // the third number.
    const int point = PointOf(points, range.kind, range.channel, number++);
    if (point < 0 || value.empty()) continue;
    if (states)
      kit::WriteState(commid, point, static_cast<BYTE>(Whole(value)));
    else
      kit::WriteValue(commid, asked.kind == kAnalogs ? PNT_AI : PNT_PI, point,
                      static_cast<float>(Real(value)));
  }
}

// An event has only the second of its minute. The relay's clock may be a little ahead; what lies
// further ahead was in the minute before.
bool AdjSpaBusV25SoeTime(double seconds, DAY_TIME& time) {
  // Written as a negation so that a NaN fails as well.
  if (!(seconds >= 0 && seconds < 60)) return false;
  constexpr std::int64_t kMinute = 60000, kAhead = 2000;
  // The minute is taken from this limit and not from now, or an event just past the turn of the
  // minute would come out a minute early.
  const std::int64_t latest = TimeMillisconds() + kAhead;
  // 1.001 is a little less.
  std::int64_t then = latest - latest % kMinute + static_cast<int>(seconds * 1000 + 1e-6);
  // At 10:15:01 the limit is 10:15:03. An event of second 2.5 stays at 10:15:02.5, while one of
  // 59.5 would lie ahead and becomes 10:14:59.5.
  if (then > latest) then -= kMinute;
  return LocalTimeOf(then / 1000, static_cast<int>(then % 1000), &time) != FALSE;
}

// "12.345 1E5": seconds, channel, event.
bool HoldsEvents(std::string_view data) {
  // Blanks at the start are passed over, so the blank found is the one behind the seconds. The E
  // has to follow it: a lone "1.5E3" is a number, not an event.
  const std::size_t blank = data.find(' ', data.find_first_not_of(' '));
  return blank != npos && data.find(kEvent, blank) != npos;
}

// A relay forgets what it has told. Where it is listed twice, perhaps the other one shows it.
void SpaBusSoeDataProcess(Port& port, const Device& teller, std::string_view records) {
  bool clear = false;
  for (const std::string_view record : Split(records)) {
    const std::size_t blank = record.find(' ', record.find_first_not_of(' '));
    const std::size_t letter = record.find(kEvent, blank);
    // Without its letter a record can't be read, and those behind it are left as well. A clear
    // that was already found necessary is still sent.
    if (letter == npos) break;
    const int channel = Whole(record.substr(blank + 1));
    const int number = Whole(record.substr(letter + 1));
    // Noted before the time is checked, so 0E50 asks for the clear even if its seconds are
    // useless.
    clear |= channel == 0 && (number == 50 || number == 51);  // a restart, or events were lost
    DAY_TIME time{};
    if (!AdjSpaBusV25SoeTime(Real(record.substr(0, blank)), time)) continue;
    time.WeekDay = 0;  // not known to its masters
    // Each entry with the teller's address gets the event, provided that it has a command for
    // events and a point of that name.
    for (Device& device : port.psDevices) {
      if (device.iDevAddr != teller.iDevAddr || device.command(kEvents) == nullptr) continue;
      const int point = PointOf(device.sDiDBOrientation, kEvent, channel, number);
      if (point < 0) continue;
      // It has a name so that it lasts until both writes below are done.
      const auto storing = kit::BroughtBy(port.commid, device.index).changes();
      kit::WriteEvent(port.commid, point, 1, time, kit::kWhenAsked, {.ends = false});
      kit::WriteState(port.commid, point, 1);
    }
  }
  // Queued once, after the last record, however many of them called for it.
  if (clear) MakeSpaBusV25Command(port, teller, kClear, 0, kit::kCommand);
}

// The errand decides how the data is read, since the reply doesn't say. Data that comes while a
// clock, a clear, a control or a change is asked has no use here and is dropped.
void TakeData(Port& port, Device& device, const Errand& asked, std::string_view values) {
  if (asked.kind <= kCounters)
    StoreValues(port.commid, device, asked, values);
  else if (asked.kind == kEvents)
    SpaBusSoeDataProcess(port, device, values);
  else if (asked.kind == kSettings)
    SpaBusFixDataProcess(port, device, asked.item, values);
}

void SpaBusV25DisplayErrorInf(int commid, int address, int error) {
  if (error >= 0 && error < std::ssize(kErrors))
    ConsolePrint("端口%d,地址为%d的装置%s\n", commid + 1, address, kErrors[error]);
}

// Each "&" goes together with the two characters behind it, so a value that was cut there is whole
// again. The search resumes at the same place, which finds a second "&" right behind.
std::string Joined(std::string_view text) {
  std::string joined{text};
  for (std::size_t at = 0; (at = joined.find('&', at)) != npos;) joined.erase(at, 3);
  return joined;
}

}  // namespace

// The parts are views into the caller's text and last no longer than it does. An empty text gives
// no parts, and "1//3" gives three with an empty one in the middle.
std::vector<std::string_view> Split(std::string_view values) {
  std::vector<std::string_view> all;
  while (!values.empty()) {
    all.push_back(values.substr(0, values.find('/')));
    values.remove_prefix(std::min(all.back().size() + 1, values.size()));
  }
  return all;
}

namespace {

// A refusal may be for anything.
kit::Shown ShownBy(char instruction, std::string_view data) {
  if (instruction != 'D') return {instruction == 'N' ? kit::Shown::kAny : instruction};
  // Otherwise the count of slashes plus one would claim a value where there is none.
  if (data.empty()) return {'D'};
  return Data(HoldsEvents(data) ? kEventValues
                                : static_cast<int>(std::ranges::count(data, '/')) + 1);
}

void UseReply(Port& port, std::string_view frame) {
  const Errand asked = port.asked;
  Device& device = port.psDevices[asked.device];

  const std::size_t colon = frame.find(':');
  const char instruction = frame[colon - 1];
  const double now = TimeEx2();
  const bool answersReading = asked.kind < kClear && instruction != 'A';
  if (answersReading) port.missed.erase(device.iDevAddr);  // a relay answers in turn
  // Both a choice sent ahead of its execution and a selection of its own are remembered here, for
  // FrameAhead to find when the execution is due.
  if (instruction == 'A' && (port.ahead || asked.control.phase() == kit::Control::kSelect))
    port.chosen[device.iDevAddr].taken(asked.control, now);
  // The control itself is next.
  const bool next = port.ahead && (answersReading || instruction == 'A');
  // If only the frame ahead has been answered, the control still has to leave, so its request
  // isn't closed. Even a refused reading of events will do for that, but a refused choice won't.
  next ? kit::AskAgain(port.commid, now, 0) : kit::Answered(port.commid);

  // This has to outlive the view of it below.
  const std::string rest = Joined(frame.substr(colon + 1));
  const std::size_t end = rest.find(':');
  const std::string_view data = std::string_view(rest).substr(0, end);
  // Data counts only if a second colon closes it and something stands before that.
  if (instruction == 'D' && end != npos && end > 0) {
    TakeData(port, device, asked, data);
  } else if (instruction == 'N' && end == npos) {
    ConsolePrint("端口%d,装置地址%dN类型报文不合法！！！\n", port.commid + 1, device.iDevAddr);
  } else if (instruction == 'N' || instruction == 'A') {
    if (instruction == 'N') SpaBusV25DisplayErrorInf(port.commid, device.iDevAddr, Whole(data));
    // Neither a yes nor a no brings the settings, so whoever waits for them is told now.
    if (asked.kind == kSettings) SettingsUnread(port);
    // A control is ended by the answer to itself, with "A" as success. After the frame ahead it is
    // still under way.
    if (!next) port.controls.end(asked.mark, instruction == 'A');
  }
}

}  // namespace

void SpaBusV25PortDataProcess(Port& port, std::string_view frame) {
  const std::size_t start = frame.find('<');
  if (start == npos || frame.find(':', start) == npos) return;
  const int address = Whole(frame.substr(start + 1));
  // After a clock no relay is asked and the device is -1, so that is tested before it serves as an
  // index.
  const bool wasAsked =
      port.asked.device >= 0 && port.psDevices[port.asked.device].iDevAddr == address;
  // Two entries may share an address. The asked one goes first, as a search would find the earlier
  // of them whichever was meant.
  const auto device = wasAsked ? port.psDevices.begin() + port.asked.device
                               : std::ranges::find(port.psDevices, address, &Device::iDevAddr);
  if (device == port.psDevices.end()) return;
  const double now = TimeEx2();
  // Any reply from a known address shows that the relay is there, even one that nobody asked for.
  port.cycle.answered(now, device->index, device->watch);
  frame.remove_prefix(start);
  const std::size_t colon = frame.find(':');
  std::string data = Joined(frame.substr(colon + 1));
  // What follows the second colon is cut off; without one, all of it stays.
  data.resize(std::min(data.find(':'), data.size()));
  // Events say what they are, and the relay has forgotten those that it has told, however late.
  bool told = HoldsEvents(data);
  port.agrees |= wasAsked && frame[colon - 1] == 'A';
  kit::Shown shown = ShownBy(frame[colon - 1], data);
  // Some relays have fewer settings than their template counts.
  if (wasAsked && port.asked.kind == kSettings && shown.kind == 'D' &&
      shown.detail != device->sFixDef[port.asked.item].count)
    shown = {'D'};
  // Events that arrive while something else is asked must not pass for its answer. They go
  // straight to the last line of this function.
  if (wasAsked && (!told || port.asked.kind == kEvents))
    port.exchange.hears(port.commid, shown, now, [&] {
      // Cleared only if the exchange accepts the reply. UseReply then stores the events itself,
      // and they aren't stored twice.
      told = false;
      UseReply(port, frame);
    });
  if (told) SpaBusSoeDataProcess(port, *device, data);
}

}  // namespace spabus
