// The end of a wait.
#pragma once

namespace kit {

// True when `span` seconds have passed since `start`, and when the clock went back: a clock
// step ends every wait instead of stretching it.
inline bool Passed(double now, double start, double span) {
  const double elapsed = now - start;
  return elapsed < 0 || elapsed >= span;
}

}  // namespace kit
