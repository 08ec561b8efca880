// A relay was cut off by itself, behind a link that stays up, and for less than it takes to be
// offline. What it has told meanwhile nobody has heard, so it is to be asked for everything.
//
//     device.outage.misses(group);                                   // no answer, repeats included
//     if (device.outage.ends(now, group)) device.owed = kEveryPoll;  // it says something
//
// `group`: that of the request on the line; -1 when it was for somebody else. Those that a relay
// never answers are no outage.
#pragma once

#include <set>

#include "driverkit/line/passed.h"

namespace protection {

class Outage {
 public:
  void misses(int group) {
    ++missed_;
    begun_ |= unanswered_.insert(group).second;
  }
  bool ends(double now, int group) {
    constexpr int kMissed = 2;
    constexpr double kShortest = 5;  // seconds
    const bool over = begun_ && missed_ >= kMissed && kit::Passed(now, heard_, kShortest);
    unanswered_.erase(group);
    missed_ = 0;
    begun_ = false;
    heard_ = now;
    return over;
  }

 private:
  std::set<int> unanswered_;  // the last time
  int missed_ = 0;            // in a row
  bool begun_ = false;        // with a group that it had answered
  double heard_ = 0;
};

}  // namespace protection
