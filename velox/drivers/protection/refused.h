// What a busy relay refuses, or answers with nothing, leaves again, ever more seldom: some say no
// to it, or have nothing to tell, for good.
//
//     device.clock.hears(false, now);                        // it has said no
//     if (device.clock.leavesAgain(now)) Queue(...);         // on every tick
#pragma once

#include <algorithm>
#include <optional>

#include "driverkit/line/passed.h"
#include "driverkit/line/sender.h"

namespace protection {

template <int kGrowth>
class AskedAgain {
 public:
  // What leaves meanwhile for another reason changes nothing.
  void hears(bool yes, double now) {
    if (yes) *this = {};
    if (yes || since_) return;
    rest_ = std::max(kGrowth * rest_, kFirstRest);
    since_ = now;
  }
  bool inVain() const { return rest_ > 0; }  // the last time
  // For what holds up the others each time. Whoever is back is asked within ten minutes.
  bool rests(double now) const {
    return since_ && !kit::Passed(now, *since_, std::min(rest_, kLongestRest));
  }
  void leaves() { since_.reset(); }  // for another reason, which will do
  bool leavesAgain(double now) {
    const bool rested = since_ && kit::Passed(now, *since_, rest_);
    if (rested) since_.reset();
    return rested;
  }

 private:
  static constexpr double kFirstRest = 5, kLongestRest = 600;  // seconds
  std::optional<double> since_;
  double rest_ = 0;
};

// It leaves again anyway, and some never answer it.
inline void AskOnce(kit::Command& command) { command.once = command.brief = command.reads = true; }

using Refused = AskedAgain<2>;
// Of an interrogation. A relay that needs a minute to begin with it begins anew each time.
using NoStates = AskedAgain<4>;

}  // namespace protection
