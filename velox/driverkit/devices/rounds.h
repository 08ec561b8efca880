// Meters and stations whose requests go round all of a port's devices. Rounds may lie seconds or
// hours apart, so no time tells that one is silent: it is when it has missed three in a row. Its
// line, when closed, has the time of the roll call; and so has a pair, whose other line takes over.
//
//     if (int i = port.round.next(port.roll, now, meters); i >= 0) {   // nothing is on the line
//       Queue(...);
//       device.missed.asked(port.roll, now, i, watch);
//     } else if (...a command falls due...) {
//       port.round.start(meters.devices());
//     }
//     device.missed.count(commid, port.roll, now, i, watch);   // none came, repeats included
//     device.missed.answered(port.roll, now, i, watch);
#pragma once

#include <limits>
#include <numeric>
#include <utility>
#include <vector>

#include "driverkit/devices/rollcall.h"
#include "driverkit/line/sender.h"
#include "records/state.h"

namespace kit {

class MissedRounds {
 public:
  int most = 3;

  MissedRounds() = default;
  explicit MissedRounds(int before) : most(before) {}

  bool silent() const { return missed_ >= most; }

  void asked(RollCall& roll, double now, int i, DeviceWatch& watch,
             int request = RollCall::kUnnamed) {
    roll.asked(now, i, watch, request);
    watch.owes = false;  // seconds don't count
  }
  void answered(RollCall& roll, double now, int i, DeviceWatch& watch) {
    missed_ = 0;
    roll.answered(now, i, watch);
  }
  // The next call of the roll takes a silent one offline. One that was never heard is shown, too.
  void count(int commid, const RollCall& roll, double now, int i, DeviceWatch& watch) {
    if (missed_ < most) ++missed_;
    const bool pair = SioParam[commid].MasterPort != SioParam[commid].SlavePort;
    if (!silent() || (pair && !Passed(now, watch.heard, roll.offline))) return;
    watch.silence = std::numeric_limits<double>::infinity();
    watch.tried(now);
    if (!watch.believed && IsInCharge(commid)) roll.status.show(i, false);
  }

 private:
  int missed_ = 0;
};

// One request to each device, in their order. Those that may not be asked now are left until they
// may, or until the next round begins.
class Round {
 public:
  void start(int devices) {
    left_.resize(devices);
    std::iota(left_.begin(), left_.end(), 0);
  }
  void start(std::vector<int> devices) { left_ = std::move(devices); }
  void drop() { left_.clear(); }
  bool over() const { return left_.empty(); }

  // Who is asked now, or -1.
  template <class Devices>
  int next(RollCall& roll, double now, Devices&& devices) {
    for (auto one = left_.begin(); one != left_.end(); ++one) {
      const int i = *one;
      if (!roll.mayAsk(now, i, devices.watch(i))) continue;
      left_.erase(one);
      return i;
    }
    return -1;
  }

 private:
  std::vector<int> left_;
};

}  // namespace kit
