// The main loop's sense of time.
#pragma once

#include <algorithm>

#include "base/types.h"

// Fires once a turn at most: a long turn isn't caught up.
class Every {
 public:
  explicit Every(double seconds) : period_(seconds) {}
  bool due(double now, double early = 0) {
    if (now - last_ < period_ - early) return false;
    last_ = now;
    return true;
  }
  // Seconds until it is due.
  double left(double now) const { return std::max(0.0, last_ + period_ - now); }

 private:
  double period_;
  double last_ = 0;
};

// After five minutes of running, a start counts as one that lasted.
class StartCounterReset {
 public:
  explicit StartCounterReset(double start) : start_(start) {}
  // Once in the life of the process: true when the counter is to be looked at.
  bool due(double now) {
    if (done_ || now - start_ <= 300) return false;
    done_ = true;
    return true;
  }
  double start() const { return start_; }

 private:
  double start_;
  bool done_ = false;
};

// Notices turns of the main loop that take too long.
class TurnTime {
 public:
  struct Verdict {
    int ms = 0;  // 0: nothing to say
    bool longest = false;
  };
  // Until the clock is trusted the log's lines have no true times, so nothing is said.
  Verdict check(double now, bool trusted) {
    Verdict verdict;
    if (trusted && armed_) {
      const double turn = now - previous_;
      if (turn > longest_) {
        longest_ = turn;
        verdict = {Milliseconds(turn), true};
      } else if (turn > 1) {
        verdict = {Milliseconds(turn), false};
      }
      if (verdict.ms != 0 && turn > 3) ++long_turns_;
    }
    armed_ = trusted;
    previous_ = now;
    return verdict;
  }
  int long_turns() const { return long_turns_; }

 private:
  static int Milliseconds(double seconds) {
    return seconds < 2e6 ? static_cast<int>(seconds * 1000) : 2000000000;
  }

  double previous_ = 0;
  double longest_ = 0.02;
  int long_turns_ = 0;
  bool armed_ = false;
};
