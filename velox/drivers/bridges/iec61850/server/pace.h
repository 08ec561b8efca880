// When the server looks at its points: in each pass on a small site. Thousands of points take their
// time, and the main loop waits for the lock meanwhile, so a look is followed by a rest.
//
//     if (pace.due(now, news)) {
//       ...
//       pace.looked(now, took);  // seconds of work
//     }
#pragma once

#include <algorithm>

#include "stacks/mms/data.h"

namespace iec61850 {

class Pace {
 public:
  // `news`: a collecting driver says that it has new values.
  bool due(double now, bool news) const {
    return mms::HasPassed(std::max(std::min(kRests * usual_, kLongest), news ? 0 : kLeast), at_,
                          now);
  }

  // One look that finds many changes takes a hundred times as long as the others, and the next
  // change mustn't wait for that: only what several looks in a row have taken is usual.
  void looked(double now, double took) {
    at_ = now;
    usual_ = std::min(took, 1.25 * usual_ + 0.00005);
  }

 private:
  static constexpr double kRests = 20;                     // times as long as a look usually takes
  static constexpr double kLeast = 0.005, kLongest = 0.5;  // seconds

  double at_ = 0, usual_ = 0;
};

}  // namespace iec61850
