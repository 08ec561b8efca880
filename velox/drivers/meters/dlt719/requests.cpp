// What the master asks for, and when. The periods are the port's: a command that falls due goes to
// the device that has the turn.
#include <algorithm>
#include <chrono>
#include <utility>

#include "base/time/xtime.h"
#include "driverkit/line/frame.h"
#include "driverkit/points/image.h"
#include "drivers/meters/dlt719/dlt719.h"
#include "drivers/meters/dlt719/port.h"
#include "port/portqueue.h"

namespace dlt719 {
namespace {

constexpr BYTE kFirstPeriodRecord = 11;
// Seconds for which a device may say "nothing yet". One that answers a clock setting with nothing
// else would be asked for ever.
constexpr double kLongestReading = 30;

void Time5_Convert(ByteWriter& out, const DAY_TIME& time) {
  out.u8(time.Min).u8(time.Hour).u8(time.Day).u8(time.Month).u8(time.Year % 100);
}

void Time7_Convert(ByteWriter& out, const DAY_TIME& time) {
  out.u16le(static_cast<WORD>(time.mSec | time.Sec << 10)).u8(time.Min).u8(time.Hour);
  out.u8(static_cast<BYTE>(time.Day | (time.WeekDay & 7) << 5)).u8(time.Month).u8(time.Year % 100);
}

class Request {
 public:
  Request(WORD address, Type type, BYTE objects, Cause cause, BYTE record) : address_(address) {
    out.u8(type).u8(objects).u8(cause).u16le(address).u8(record);
  }
  void queue(int commid) const {
    MakeDlt719LinkCommand(commid, address_, kUserData, {out.data(), out.size()});
  }

 private:
  WORD address_;
  BYTE room_[18] = {};

 public:
  ByteWriter out{room_};
};

void BeginReading(DLT719_DEV_DEF& device, bool totals, double now) {
  device.isReadingFlag = true;
  device.readingTotals = totals;
  device.readingSince = now;
}

void EndStaleReadings(DLT719PORTDEF& port, double now) {
  for (int i = 0; i < port.count(); ++i) {
    DLT719_DEV_DEF& device = port.dev[i];
    if (!device.isReadingFlag || !kit::Passed(now, device.readingSince, kLongestReading)) continue;
    device.isReadingFlag = false;
    if (device.readingTotals) PassTurn(port, i);
  }
}

// Totals and tariffs share the turn, so either could come back to the same devices for ever: with
// equal periods, to every second one. It goes on to the one that has been without it longest.
void PassToLongestWaiting(DLT719PORTDEF& port, Scheduled command) {
  if (command == kClockDue || port.dev[port.dev_idx].isReadingFlag) return;
  const auto had = [command](const DLT719_DEV_DEF& device) { return device.had[command]; };
  const std::uint64_t oldest = had(*std::ranges::min_element(port.dev, {}, had));
  while (had(port.dev[port.dev_idx]) != oldest) PassTurn(port, port.dev_idx);
}

void Ask(int commid, DLT719PORTDEF& port, Scheduled command, double now) {
  DLT719_DEV_DEF& device = port.dev[port.dev_idx];
  DAY_TIME local{};
  if (device.isReadingFlag || !GetLocalTimeEx(&local)) return;
  device.missed.asked(port.roll, now, port.dev_idx, device.watch);
  BeginReading(device, command != kClockDue, now);
  device.had[command] = ++port.turns;
  if (port.atOnce[command] > 0) --port.atOnce[command];
  if (command == kClockDue)
    return Request(port.addressOf(port.dev_idx), kAskClock, 0, kRequested, 0).queue(commid);
  const Type totals = port.cmd_flag ? kAskIncrements : kAskTotals;
  MakeSelTime_SelAddr_CAsdu(commid, port, port.dev_idx,
                            command == kTariffsDue ? kAskTariffs : totals, true,
                            GetSystemTimeFromDecMin(local, device.dataTime), local);
}

// Nothing is known any more.
void MakeDue(DLT719PORTDEF& port) {
  port.atOnce[kTotalsDue] = port.atOnce[kTariffsDue] = port.count();
}

// The devices as the roll call wants them.
struct Terminals {
  int commid;
  DLT719PORTDEF& port;

  int devices() const { return port.count(); }
  kit::DeviceWatch& watch(int i) const { return port.dev[i].watch; }
  void silent(int) const {
    if (!kit::IsOpen(commid)) MakeDue(port);
  }
};

bool IsDue(const DLT719PORTDEF& port, int command, double now) {
  const double period = port.iCmdTimeConst[command];
  return period > 0 &&
         (port.atOnce[command] > 0 || kit::Passed(now, port.iCmdTimeCount[command], period));
}

// A silent device has its try behind the turns of the others, or when they need none.
void ResetLink(int commid, DLT719PORTDEF& port, double now) {
  DLT719_DEV_DEF& device = port.dev[port.dev_idx];
  if (!device.missed.silent() || port.roll.mayAsk(now, port.dev_idx, device.watch)) {
    MakeDlt719LinkCommand(commid, port.addressOf(port.dev_idx), kReset);
    return device.missed.asked(port.roll, now, port.dev_idx, device.watch);
  }
  if (port.waits < 0) port.waits = port.dev_idx;
  for (const Scheduled command : {kTotalsDue, kClockDue, kTariffsDue})
    if (IsDue(port, command, now)) return PassOver(port, port.dev_idx);
  port.roll.nobodyWaits();
  port.dev_idx = std::exchange(port.waits, -1);
}

// Another line or front end is in charge, and counts its own frames.
void ForgetLinks(DLT719PORTDEF& port) {
  for (DLT719_DEV_DEF& device : port.dev) device.RstLinkOkFlag = device.isReadingFlag = false;
}

}  // namespace

DAY_TIME GetSystemTimeFromDecMin(DAY_TIME stime, int min) {
  return meters::Shifted(stime, -std::chrono::minutes{min});
}

void MakeSelTime_SelAddr_CAsdu(int commid, const DLT719PORTDEF& port, int device, Type type,
                               bool activate, const DAY_TIME& from, const DAY_TIME& to) {
  Request request(port.addressOf(device), type, 1, activate ? kActivate : kDeactivate,
                  kFirstPeriodRecord);
  if (type != kAskEvents)
    request.out.u8(port.dev[device].InfBeginAddr).u8(port.dev[device].InfEndAddr);
  Time5_Convert(request.out, from);
  Time5_Convert(request.out, to);
  request.queue(commid);
}

void StampClock(std::span<BYTE> asdu) {
  constexpr std::size_t kTimeAt = 6;
  ByteWriter time(asdu.subspan(kTimeAt));
  Time7_Convert(time, LocalNow());
}

void PassTurn(DLT719PORTDEF& port, int device) {
  if (device != port.dev_idx) return;
  port.dev_idx = (device + 1) % port.count();
}

void PassOver(DLT719PORTDEF& port, int device) {
  port.dev[device].had.fill(++port.turns);
  PassTurn(port, device);
}

void FindNextDlt719Command(int commid, DLT719PORTDEF& port, double now) {
  const bool asks = port.roll.call(commid, now, Terminals{commid, port});
  if (port.roll.standsBy()) MakeDue(port);
  if (!asks && kit::IsOpen(commid)) ForgetLinks(port);
  EndStaleReadings(port, now);
  if (!asks || !CheckPollCmdBufEmpty(commid)) return;
  if (port.dev.empty()) return;
  if (!port.dev[port.dev_idx].RstLinkOkFlag) return ResetLink(commid, port, now);
  for (const Scheduled command : {kClockDue, kTariffsDue, kTotalsDue}) {
    if (IsDue(port, command, now)) {
      PassToLongestWaiting(port, command);
      if (!port.dev[port.dev_idx].RstLinkOkFlag) return;  // the command stays due
      port.iCmdTimeCount[command] = now;
      return Ask(commid, port, command, now);
    }
  }
}

}  // namespace dlt719

void Dlt719SendSystemTime(int commid) {
  using namespace dlt719;
  DLT719PORTDEF* port = PortOf(commid);
  if (port == nullptr || !meters::GivesTime(commid)) return;
  for (int i = 0; i < port->count(); ++i) {
    if (!port->dev[i].RstLinkOkFlag || port->dev[i].isReadingFlag) continue;
    Request request(port->addressOf(i), kClock, 1, kRequested, 0);
    Time7_Convert(request.out, LocalNow());
    request.queue(commid);
    BeginReading(port->dev[i], false, TimeEx2());
  }
}
