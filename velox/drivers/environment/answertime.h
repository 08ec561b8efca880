// For instruments whose replies name no request. One that comes too late would count for the next
// request, and each one behind it, too. So behind a time-out the next request leaves only when
// nothing has come for one more answer time, and what comes until then is dropped:
//
//     if (port.answerTime.holds(now)) return;          // before SendNext
//     port.answerTime.asked(commid, now, command);     // while a request is wrapped
//     if (port.answerTime.over(now)) return;           // when bytes come: drop them
//     port.answerTime.answered(now);                   // a reply came
//
// One may come later still, and pass for the next one. So behind the first reply after a silence
// nothing leaves for an answer time either: what comes then is the true one, and the next request
// has its own again. When nothing comes, replies aren't doubted for a minute.
#pragma once

#include <utility>

#include "driverkit/devices/watch.h"
#include "driverkit/line/sender.h"
#include "records/state.h"

namespace environment {

class AnswerTime {
 public:
  void asked(int commid, double now, kit::Command& command) {
    if (std::exchange(doubted_, false)) trusted_ = now;
    owed_ = awaited_ && !late_;
    seconds_ = SioParam[commid].m_psVelox->RetryTime;
    asked_ = now;
    awaited_ = true;
    late_ = false;
    command.waits = 2;
  }
  void answered(double now) {
    awaited_ = false;
    if (!std::exchange(owed_, false) || !kit::Passed(now, trusted_, kTrusted)) return;
    doubted_ = late_ = true;
    lastLate_ = now;
  }

  bool over(double now) {
    if (awaited_ ? !kit::Passed(now, asked_, seconds_) : !holds(now)) return false;
    doubted_ = false;
    late_ = true;
    lastLate_ = now;
    return true;
  }
  bool holds(double now) const { return late_ && !kit::Passed(now, lastLate_, seconds_); }

 private:
  static constexpr double kTrusted = 60;

  double seconds_ = 0;
  double asked_ = 0, lastLate_ = 0;
  double trusted_ = -kTrusted;
  bool awaited_ = false, late_ = false;
  bool owed_ = false;     // the request before the present one stayed without an answer
  bool doubted_ = false;  // the last reply may have been that one's
};

}  // namespace environment
