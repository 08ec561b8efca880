// A relay was cut off by itself, behind a link that stays up, and for less than it takes to be
// offline. What it has told meanwhile nobody has heard, so it is to be asked for everything.
//
//     device.outage.misses(now, group);                                  // repeats included
//     if (device.outage.ends(now, asdu, group)) device.extraPolls = kEveryPoll;  // it talks
//
// `group`: that of the request on the line; -1 when it was for somebody else. Those that a relay
// never answers are no outage, nor is a slow answer.
#pragma once

#include <set>

#include "driverkit/line/passed.h"
#include "stacks/iec103/asdu.h"

namespace protection {

class Outage {
 public:
  void misses(double now, int group) {
    if (missed_++ == 0) since_ = now;
    begun_ |= unanswered_.insert(group).second;
  }
  bool ends(double now, const iec103::Asdu& said, int group) {
    constexpr int kMissed = 2;
    constexpr double kShortest = 4;  // seconds, behind the first wait in vain
    const bool over = begun_ && missed_ >= kMissed && kit::Passed(now, since_, kShortest);
    unanswered_.erase(AnsweredBy(said, group));
    missed_ = 0;
    begun_ = false;
    return over;
  }

 private:
  // A late answer is for an earlier request, and news are for none.
  static int AnsweredBy(const iec103::Asdu& said, int asked) {
    if (said.cot() == iec103::kSpontaneous || said.cot() == iec103::kCyclic) return -1;
    const bool read = said.type() == iec103::kGenericData && said.cot() == iec103::kRead;
    return read && said.firstGroup() != 0 ? said.firstGroup() : asked;
  }

  std::set<int> unanswered_;  // the last time
  int missed_ = 0;            // in a row
  double since_ = 0;          // the first of them
  bool begun_ = false;        // with a group that it had answered
};

}  // namespace protection
