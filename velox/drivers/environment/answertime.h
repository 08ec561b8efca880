// For instruments whose replies name no request. One that comes too late would count for the next
// request, and each one behind it, too. So behind a time-out the next request leaves only when
// nothing has come for one more answer time, and what comes until then is dropped:
//
//     if (port.answerTime.holds(now)) return;          // before SendNext
//     port.answerTime.asked(commid, now, command);     // while a request is wrapped
//     if (port.answerTime.over(now)) return;           // when bytes come: drop them
//     port.answerTime.answered();                      // a reply came
#pragma once

#include "driverkit/sender.h"
#include "driverkit/watch.h"
#include "records/state.h"

namespace environment {

class AnswerTime {
 public:
  void asked(int commid, double now, kit::Command& command) {
    seconds_ = SioParam[commid].m_psVelox->RetryTime;
    asked_ = now;
    awaited_ = true;
    late_ = false;
    command.waits = 2;
  }
  void answered() { awaited_ = false; }

  bool over(double now) {
    if (!awaited_ || !kit::Passed(now, asked_, seconds_)) return false;
    late_ = true;
    lastLate_ = now;
    return true;
  }
  bool holds(double now) const { return late_ && !kit::Passed(now, lastLate_, seconds_); }

 private:
  double seconds_ = 0;
  double asked_ = 0, lastLate_ = 0;
  bool awaited_ = false, late_ = false;
};

}  // namespace environment
