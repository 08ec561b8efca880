// The port's tick. Relays take turns, and each walks through the letters of the send sequence.
#include <algorithm>
#include <functional>

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/line/frame.h"
#include "drivers/protection/spabusv25/port.h"
#include "drivers/protection/spabusv25/spabusv25.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

namespace spabus {
namespace {

constexpr std::string_view kLetters = "adpte";  // in the order of their kinds
constexpr WORD kUnansweredPause = 200;
constexpr WORD kDatePause = 100;

SPABUSV25CODE* CommandOf(Device& device, char letter) {
  const std::size_t kind = kLetters.find(letter);
  SPABUSV25CODE* command =
      kind != kLetters.npos ? device.command(static_cast<Kind>(kind)) : nullptr;
  return command && (kind >= kTime || command->ranges[0].channel != -1) ? command : nullptr;
}

// The range that brings a relay's digital point, or -1.
int RangeHolding(const SPABUSV25CODE* command, int point) {
  if (command == nullptr || point < 0) return -1;
  for (int i = 0; i < std::ssize(command->ranges) && command->ranges[i].channel != -1; ++i)
    if ((point -= command->ranges[i].count) < 0) return i;
  return -1;
}

const Range& RangeOf(Port& port, const Errand& errand) {
  Device& device = port.psDevices[errand.device];
  return errand.kind == kSettings
             ? device.sFixDef[errand.item]
             : device.command(static_cast<Kind>(errand.kind))->ranges[errand.item];
}

bool ReadsPoints(int kind) { return kind <= kCounters; }

kit::Shown ShownTo(Port& port, const Errand& errand) {
  if (ReadsPoints(errand.kind) || errand.kind == kSettings)
    return Data(RangeOf(port, errand).count);
  return errand.kind == kEvents ? Data(kEventValues) : kit::Shown{'A'};
}

// An acknowledgement doesn't name what it is for. The same order, given anew, is another one.
std::uint64_t NumberOf(const Errand& errand, kit::Bytes frame) {
  const std::string_view text(reinterpret_cast<const char*>(frame.data()), frame.size());
  return std::hash<std::string_view>{}(text) ^ errand.mark;
}

// The same reading for so many values, from its first one on.
kit::Shown Probe(kit::Bytes request, int values, ByteWriter& frame) {
  const std::string_view text(reinterpret_cast<const char*>(request.data()), request.size());
  std::string asked(text.substr(0, text.find_first_of("/:")));
  const std::size_t number = asked.find_last_not_of("0123456789") + 1;
  const int last = kit::Item{std::string_view(asked).substr(number), true}.digits() + values - 1;
  if (values > 1) asked += "/" + std::to_string(last);
  asked += ":";
  frame.bytes(kit::BytesOf(asked + SpaBusV25CheckSum(asked) + "\r"));
  return Data(values);
}

// The relays as kit::PollCycle wants them.
struct Relays {
  Port& port;
  double now;

  int devices() const { return static_cast<int>(port.psDevices.size()); }
  kit::DeviceWatch& watch(int i) { return port.psDevices[i].watch; }

  bool poll(int i) {
    Device& device = port.psDevices[i];
    const char letter = port.achSendQuence.next(device.iSendQuenceIdx, [&](char c) {
      // Nobody answers a time, so it finds no relay that is back.
      return CommandOf(device, c) != nullptr && (c != 't' || device.watch.online());
    });
    SPABUSV25CODE* command = CommandOf(device, letter);
    if (command == nullptr) return false;
    int& next = command->bCurAddrIdx;
    MakeSpaBusV25Command(port, device, command->kind, next,
                         device.watch.online() ? kit::kPoll : kit::kCommand);
    if (++next == std::ssize(command->ranges) || command->ranges[next].channel == -1) next = 0;
    return true;
  }

  // A fifth command without ranges says that events don't show a control's effect.
  bool reread(kit::ReadBack& back) {
    Device& device = port.psDevices[back.device()];
    const auto& list = device.sCommandConfig;
    const bool events =
        device.command(kEvents) != nullptr && (list.size() <= 4 || list[4].ranges[0].channel != -1);
    const int range =
        RangeHolding(device.command(kStates), back.point() - device.sDiDBOrientation.m_iStartPntNo);
    const kit::ReadBack::What what = back.next(port.commid, now, events, range >= 0);
    if (what == kit::ReadBack::kOver) return false;
    return MakeSpaBusV25Command(port, device, what == kit::ReadBack::kEvents ? kEvents : kStates,
                                range, kit::kPoll);
  }
};

enum Clock { kSeconds, kDate };

std::string ClockOfNow(int clock) {
  const DAY_TIME now = LocalNow();
  if (clock == kSeconds) return Format("WT:%02d.%03d", now.Sec, now.mSec);
  return Format("WD:%02d-%02d-%02d %02d.%02d;%02d.%03d", now.Year % 100, now.Month, now.Day,
                now.Hour, now.Min, now.Sec, now.mSec);
}

bool SendClock(const Port& port, Clock clock, WORD pause) {
  return Send(port, kEveryRelay, ClockOfNow(clock), {.kind = kTime, .item = clock}, kit::kAtOnce,
              pause);
}

// False for a control whose turn comes too late: its asker has given it up.
bool IsAwaited(Port& port, const Errand& errand, double now) {
  if (port.controls.isAwaited(errand.mark, now)) return true;
  port.controls.end(errand.mark);
  return false;
}

void SendSpaBusV25CmdFormPollCmdBuf(Port& port, double now) {
  // What left last may still be answered.
  const auto missed = [&] {
    if (port.asked.kind >= kClear) port.missed[port.psDevices[port.asked.device].iDevAddr] = now;
  };
  if (!kit::IsInCharge(port.commid)) {
    SettingsUnread(port);
    port.exchange.drop();
    port.chosen.clear();  // the twin may command them now
    missed();
  }
  const auto unanswered = [&] {
    port.cycle.roll.missed(port.asked.device);
    missed();
  };
  const auto leaves = [&](const Errand& errand, kit::Command& command) {
    if (errand.kind == kChange) {
      // One that has begun goes on: its last step is the one that closes the settings again.
      if (errand.item != port.changeBegun && errand.stale(now)) return false;
      port.changeBegun = errand.item;
    }
    const bool control = errand.kind == kControl;
    // What leaves ahead of a control does so once, so the next repeat isn't a copy.
    const bool begins = control && (port.ahead || !command.repeat);
    if (control && !IsAwaited(port, errand, now)) {
      if (!begins) unanswered();  // nor do its copies hold up the others any longer
      return false;
    }
    if (begins) command.waits = kit::kControlWaits;
    port.asked = errand;
    port.made.clear();
    if (errand.kind == kTime) port.made = Framed(kEveryRelay, ClockOfNow(errand.item));
    if (control) port.made = FrameAhead(port, port.asked, now);
    port.ahead = control && !port.made.empty();
    command.once |= port.ahead;
    if (!port.made.empty()) command.frame = kit::BytesOf(port.made);
    if (port.asked.kind >= kClear) port.chosen.erase(port.psDevices[errand.device].iDevAddr);
    port.held.clear();
    port.before = 0;
    port.agrees = false;
    port.exchange.leaves(port.commid, command,
                         {.device = errand.device,
                          .request = errand.kind << 8 | errand.item,
                          .reads = ReadsPoints(errand.kind),
                          .control = errand.kind > kEvents,  // somebody waits for its end
                          .shows = errand.device < 0 ? kit::Shown{} : ShownTo(port, port.asked),
                          .frame = NumberOf(errand, command.frame),
                          .probe = Probe},
                         now, port.cycle.roll.offline);
    return true;
  };
  protection::SendErrands(port.commid, now, port.controls, leaves, [&](bool last) {
    if (!last || port.asked.device < 0) return;
    unanswered();
    // An "A" that might have been for a copy of an earlier command. Its own would have followed.
    if (port.agrees && !port.ahead && port.asked.control.phase() == kit::Control::kExecute)
      port.controls.end(port.asked.mark, true);
    if (port.asked.kind == kSettings) SettingsUnread(port);
  });
}

}  // namespace

bool MakeSpaBusV25Command(Port& port, const Device& device, Kind kind, int item,
                          kit::Buffer buffer) {
  const Errand errand{device.index, kind, item};
  if (kind == kEvents) return Send(port, device.iDevAddr, "RL", errand, buffer);
  if (kind == kClear) return Send(port, device.iDevAddr, "WC:0", errand, buffer);
  if (kind == kTime) return SendClock(port, kSeconds, kUnansweredPause);
  const Range& range = RangeOf(port, errand);
  return range.count > 0 && range.channel != -1 &&
         Send(port, device.iDevAddr, "R" + Address(range), errand, buffer);
}

}  // namespace spabus

void SpaBusV25Timer(int commid) {
  auto* port = protection::BlockOf<spabus::Port>(commid);
  if (port == nullptr || port->psDevices.empty()) return;
  const double now = TimeEx2();
  if (port->changer >= 0 && CheckPollCmdBufEmpty(commid)) {
    const PORTSTATUS idle;
    SetProtectPortIdleEx(commid, std::exchange(port->changer, -1), &idle);
  }
  if (port->m_psVelox->PortType != PORT_FORWARDING)
    port->cycle.tick(commid, now, spabus::Relays{*port, now});
  spabus::SendSpaBusV25CmdFormPollCmdBuf(*port, now);
}

void SpaBusV25SendSystemTime(int commid) {
  const auto* port = protection::BlockOf<spabus::Port>(commid);
  if (port && !port->psDevices.empty() && protection::SetsClocks(commid))
    spabus::SendClock(*port, spabus::kDate, spabus::kDatePause);
}

extern constinit const FUNCTION_CALL SpaBusV25Driver = {
    .Account = "SPABUSV25 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrSpaBusV25ConfigInfo,
    .ReadProtocolConfig = SpaBusV25ReadProtocolConfig,
    .ReadConfig = SpaBusV25ReadConfig,
    .RecvData = SpaBusV25RecvData,
    .Timer = SpaBusV25Timer,
    .YkYtProcess = SpaBusV25YkYtProcess,
    .SendSystemTime = SpaBusV25SendSystemTime,
    .ProtocolExit = SpaBusV25Exit,
    .VeloxCmdProcess = SpaBusV25VeloxCmdProcess,
};
