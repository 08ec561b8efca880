// What a relay may refuse while it is busy, or answer with nothing, as an interrogation. That leaves
// again, ever more seldom: some say no to it, or have nothing to tell, for good.
//
//     device.states.hears(false, now);                       // at its "no", or its end
//     if (device.states.leavesAgain(now)) Queue(...);        // on every tick
#pragma once

#include <algorithm>
#include <optional>

#include "driverkit/line/passed.h"

namespace protection {

class Refused {
 public:
  void hears(bool yes, double now) {
    rest_ = yes ? 0 : std::max(2 * rest_, kFirstRest);
    since_ = yes ? std::nullopt : std::optional(now);
  }
  bool leavesAgain(double now) {
    const bool rested = since_ && kit::Passed(now, *since_, rest_);
    if (rested) since_.reset();
    return rested;
  }

 private:
  static constexpr double kFirstRest = 5;  // seconds
  std::optional<double> since_;
  double rest_ = 0;
};

}  // namespace protection
