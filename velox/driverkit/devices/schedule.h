// Which device is asked next, and for what.
//
// PollCycle is the whole turn of a master that asks its devices one after the other and reads a
// control's effect before all else, as Modbus masters do. Most others call the roll (rollcall.h)
// and choose by themselves. The driver says what it has and how to ask:
//
//     struct Meters {
//       int devices();                       // how many
//       kit::DeviceWatch& watch(int i);
//       bool poll(int i);                    // queue the next request; false: nothing to ask
//       void silent(int i);                  // just went offline: mark its points, close its link
//       bool reread(kit::ReadBack& back);    // queue a request that shows the control's effect
//     };
//     cycle.tick(commid, now, meters);       // on every tick, before SendNext
//
// Inside poll(), a send sequence picks the group and the list its next request:
//
//     char letter = sequence.next(device.letter, [&](char c) { return !device.list(c).empty(); });
//     int request = kit::NextRequest(device.list(letter), device.cursor(letter));
//
// A master that asks by periods counts them on every tick and picks with NextDue:
//
//     int request = kit::NextDue(device.requests, device.last);
#pragma once

#include <iterator>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/types.h"
#include "driverkit/devices/rollcall.h"
#include "driverkit/line/sender.h"
#include "driverkit/setup/template.h"

namespace kit {

inline constexpr double kTick = 0.030;  // seconds between two calls of a driver's timer

// Letters that say in which mix a device is asked: "adedeeepw" asks four times as often for
// events as for energy. Each device walks through them with a position of its own.
class SendSequence {
 public:
  static constexpr std::size_t kMost = 126;

  void set(std::string_view letters) { letters_ = letters.substr(0, kMost); }
  const std::string& letters() const { return letters_; }

  // The next letter that `has` accepts, or 0 when there is none. The position moves behind it.
  template <class Has>
  char next(int& position, Has&& has) const {
    const int size = static_cast<int>(letters_.size());
    for (int i = 0; i < size; ++i) {
      const int at = (position + i) % size;
      if (!has(letters_[at])) continue;
      position = (at + 1) % size;
      return letters_[at];
    }
    return 0;
  }

 private:
  std::string letters_;
};

// The list's request to send now, and the cursor moved to the one after it; behind the last
// one it starts again. -1 for an empty list.
int NextRequest(const RequestList& list, int& cursor);

// Devices take turns. The one behind the last that was looked at comes first the next time.
class Rotation {
 public:
  // Calls serve(i) until it returns true: that device had its turn.
  template <class Serve>
  bool turn(int devices, Serve&& serve) {
    for (int i = 0; i < devices; ++i) {
      const int device = next_ >= 0 && next_ < devices ? next_ : 0;
      next_ = (device + 1) % devices;
      if (serve(device)) return true;
    }
    return false;
  }
  int next() const { return next_; }
  void hold(int device) { next_ = device; }  // this one comes first the next time

 private:
  int next_ = 0;
};

// A request that comes due every so many ticks.
struct Period {
  DWORD ticks = 0;  // 0: never
  DWORD passed = 0;

  static DWORD TicksOf(double seconds) { return SaturatedTo<DWORD>(seconds / kTick); }
  void count() {
    if (ticks != 0) ++passed;
  }
  bool due() const { return ticks != 0 && passed >= ticks; }
  void restart() { passed = 0; }
};

// The first request behind the last one that is due, and the last one from now on; -1 when none
// is. Requests have due() as a period has.
template <class Requests>
int NextDue(const Requests& requests, int& last) {
  const int size = static_cast<int>(std::size(requests));
  for (int i = 1; i <= size; ++i) {
    const int at = (last + i) % size;
    if (requests[at].due()) return last = at;
  }
  return -1;
}

// After a control was carried out, the device's states are read before anything else until the
// controlled point changes, at most for three seconds.
class ReadBack {
 public:
  enum What { kOver, kEvents, kStates };

  // `point` is the digital point that shows the control, from 0; -1: none, nothing is read.
  void arm(double now, int device, int point, int operation);
  // What to read now. With both to offer, events and states take turns.
  What next(int commid, double now, bool events, bool states);
  void clear() { active_ = false; }

  bool active() const { return active_; }
  int device() const { return device_; }
  int point() const { return point_; }

 private:
  bool active_ = false;
  bool statesNext_ = false;
  BYTE before_ = 0;
  int device_ = 0;
  int point_ = -1;
  double since_ = 0;
};

// Commands leave before all requests. But some PLCs write their outputs in each cycle, which may be
// more than the line takes. So when there has always been a command for a while, every other turn
// is a request's (see Command::yieldsAfter), until the line is the commands' again for as long.
class CommandsFirst {
 public:
  bool letRequestIn(int commid, double now);  // on each tick; true: the next one may be queued
  bool areEndless(double now) const { return since_ && Passed(now, *since_, kOrdersYield); }

 private:
  std::optional<double> since_;  // there has always been a command
  double turn_ = 0;              // when the line was theirs alone again
};

class PollCycle {
 public:
  RollCall roll;
  double busyRest = -1;  // as roll.rest, while commands wait in the buffers; below 0: the same
  // Asks again in the tick after an answer. For sockets: on a shared serial line the tick
  // that passes otherwise is the silence that devices need between two frames.
  bool atOnce = false;
  ReadBack readBack;
  Rotation turns;

  template <class Driver>
  void tick(int commid, double now, Driver&& driver) {
    const int devices = driver.devices();
    DropWaiting(commid);
    if (atOnce) Settle(commid, now);
    if (!roll.call(commid, now, driver)) {
      // Whose request was cut off comes first when the line is back. But not twice in a row: some
      // gateways hang up on whoever asks for a dead device.
      if (asked_ >= 0 && asked_ < devices && driver.watch(asked_).owes) {
        first_ = asked_ == first_ ? -1 : asked_;
        if (first_ >= 0) turns.hold(first_);
      }
      asked_ = -1;
      return;
    }
    if (!commands_.letRequestIn(commid, now)) {
      for (int i = 0; i < devices; ++i)
        driver.watch(i).retry(now, busyRest < 0 ? roll.rest : busyRest);
      return;
    }
    asked_ = -1;
    // The controlled state is read in every other turn, so that the others go on.
    const bool others = std::exchange(readsBack_, false);
    if (!others && readEffect(now, driver)) return;
    const bool served = turns.turn(devices, [&](int i) {
      DeviceWatch& watch = driver.watch(i);
      if (!roll.mayAsk(now, i, watch)) return false;
      if (!driver.poll(i)) return false;
      roll.asked(now, i, watch);
      asked_ = i;
      return true;
    });
    if (served) return;
    roll.nobodyWaits();
    if (others) readEffect(now, driver);
  }
  // A good reply of device i.
  void answered(double now, int i, DeviceWatch& watch) { roll.answered(now, i, watch); }

 private:
  // Commands must not follow when the line is back, nor the rest of one that had begun.
  static void DropWaiting(int commid);

  template <class Driver>
  bool readEffect(double now, Driver&& driver) {
    const int i = readBack.device();
    if (!readBack.active() || i >= driver.devices() || !roll.mayAsk(now, i, driver.watch(i)))
      return false;
    readsBack_ = driver.reread(readBack);
    readsBack_ ? roll.asked(now, i, driver.watch(i)) : readBack.clear();
    return readsBack_;
  }

  CommandsFirst commands_;
  bool readsBack_ = false;
  int asked_ = -1;  // whose request is under way
  int first_ = -1;  // who came first when the line was back
};

}  // namespace kit
