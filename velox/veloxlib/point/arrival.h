// Every write of a point stamps its port with the time. The points of one block of bytes came
// together, so the clock is read once for them all:
//
//     const Arrival arrival;
//     driver.RecvData(commid, bytes, count);
#pragma once

#include "base/time/xtime.h"

class Arrival {
 public:
  Arrival() { time_ = TimeEx2(); }
  ~Arrival() { time_ = 0; }
  Arrival(const Arrival&) = delete;
  Arrival& operator=(const Arrival&) = delete;

  // Of the block that this thread works on; the present time when there is none.
  static double Time() { return time_ != 0 ? time_ : TimeEx2(); }

 private:
  static inline thread_local double time_ = 0;
};
