// Which device is asked next, and for what.
//
// PollCycle is the whole turn of a master that asks its devices one after the other, as most
// do. The driver says what it has and how to ask:
//
//     struct Meters {
//       int devices();                       // how many
//       kit::DeviceWatch& watch(int i);
//       bool poll(int i);                    // queue the next request; false: nothing to ask
//       void silent(int i);                  // just went offline: mark its points, close its link
//       bool reread(kit::ReadBack& back);    // queue a request that shows the control's effect
//       bool askedAll(int i);                // optional: each request has left once; see FirstPass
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
#include <set>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/types.h"
#include "driverkit/sender.h"
#include "driverkit/template.h"
#include "driverkit/watch.h"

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

// Sets m_pGetDataFinishedFlag, on the port that holds the points too: publishers wait for it
// before they describe the port's devices. A driver that asks for nothing calls it when its line
// is open, and so does a standby front end, whose twin collects.
void FinishFirstPass(int commid);

// The first pass is over when each device was asked for everything once or has failed to answer.
// PollCycle keeps its own; without askedAll(), one turn asks a device for everything.
class FirstPass {
 public:
  // Called while no answer is awaited. What through(i) has said once holds.
  template <class Through>
  void check(int commid, int devices, Through&& through) {
    if (over_) return;
    for (int i = 0; i < devices; ++i)
      if (through(i)) pass(i);
    over_ = static_cast<int>(passed_.size()) >= devices;
    if (over_) FinishFirstPass(commid);
  }
  void pass(int device) {
    if (!over_) passed_.insert(device);
  }

 private:
  std::set<int> passed_;
  bool over_ = false;
};

struct PollRules {
  double offline = 30;            // seconds of silence that take a device offline
  double rest = 180;              // seconds before an offline device is tried again
  double busyRest = -1;           // the same while commands wait in the buffers; below 0: as rest
  bool forgetWhenClosed = false;  // a closed port makes its devices untried
  // Asks again in the tick after an answer. For sockets: on a shared serial line the tick
  // that passes otherwise is the silence that devices need between two frames.
  bool atOnce = false;
};

class PollCycle {
 public:
  PollRules rules;
  StatusPoints status;
  ReadBack readBack;

  template <class Driver>
  void tick(int commid, double now, Driver&& driver) {
    const int devices = driver.devices();
    DropWaiting(commid);
    if (rules.atOnce) Settle(commid, now);
    const Line line = LineOf(commid);
    if (line == Line::kReserve) {
      const double heard = PairHeard(commid);
      for (int i = 0; i < devices; ++i) {
        DeviceWatch& watch = driver.watch(i);
        watch.forget(now);
        if (heard > 0) watch.hears(heard);
      }
      return;
    }
    if (line == Line::kClosed && !rules.forgetWhenClosed) return;
    for (int i = 0; i < devices; ++i) {
      DeviceWatch& watch = driver.watch(i);
      if (line == Line::kClosed || line == Line::kStandby) watch.forget(now);
      if (line == Line::kStandby) watch.heard = now;  // the twin hears it
      if (!watch.expired(now, rules.offline)) continue;
      status.show(i, false);
      driver.silent(i);
    }
    if (line == Line::kStandby) FinishFirstPass(commid);
    if (line == Line::kClosed || line == Line::kStandby) return;
    if (line == Line::kBusy) {
      const double rest = rules.busyRest < 0 ? rules.rest : rules.busyRest;
      for (int i = 0; i < devices; ++i) driver.watch(i).retry(now, rest);
      return;
    }
    constexpr bool kTellsItsPass = requires { driver.askedAll(0); };
    firstPass_.check(commid, devices, [&](int i) {
      if constexpr (kTellsItsPass) {
        if (driver.askedAll(i)) return true;
      }
      return driver.watch(i).state == DeviceWatch::kSilent;
    });
    if (readBack.active()) {
      if (driver.reread(readBack)) return;
      readBack.clear();
    }
    const bool served = turns.turn(devices, [&](int i) {
      DeviceWatch& watch = driver.watch(i);
      if (watch.state == DeviceWatch::kSilent && !watch.retry(now, rules.rest)) return false;
      if (watch.gone && owed_ > 0) return false;
      if (!kTellsItsPass) firstPass_.pass(i);
      if (!driver.poll(i)) return false;
      if (owed_ > 0) --owed_;
      if (watch.gone)
        for (int other = 0; other < devices; ++other) owed_ += driver.watch(other).online();
      if (watch.state == DeviceWatch::kUntried) watch.tried(now);
      return true;
    });
    if (!served) owed_ = 0;
  }
  // A good reply of device i.
  void answered(double now, int i, DeviceWatch& watch) {
    watch.answered(now);
    status.show(i, true);
  }

  Rotation turns;

 private:
  // Of a pair of lines to the same devices, the one that isn't in use is the reserve: it asks
  // nothing and judges nobody, for the points are the other one's too.
  enum class Line { kReserve, kClosed, kStandby, kBusy, kFree };
  static Line LineOf(int commid);
  // Commands must not follow when the line is back, nor the rest of one that had begun.
  static void DropWaiting(int commid);
  // When either line of the pair received something last. A pair whose devices are dead changes
  // over before one line alone has been silent long enough.
  static double PairHeard(int commid);

  // A try of a device that is gone takes the line for as long as an answer may. So that many of
  // them don't keep it from the others, each of those has a turn before the next try.
  int owed_ = 0;
  FirstPass firstPass_;
};

}  // namespace kit
