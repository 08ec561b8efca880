/*
 * Measures a command's wait in whole seconds and holds it against the time-out in both directions.
 */
#include "route/elapsed.h"

#include "base/time/xtime.h"

std::int64_t SecondsSince(DAY_TIME start) {
  DAY_TIME now = LocalNow();
  start.mSec = now.mSec = 0;
  return (SystemTimeToMillseconds(&now, 0) - SystemTimeToMillseconds(&start, 0)) / 1000;
}

bool WaitedTooLong(std::int64_t elapsed, int timeOut) {
  // With a time-out of 10, 10 still waits; 11 and -11 are over.
  return elapsed > timeOut || -elapsed > timeOut;
}
