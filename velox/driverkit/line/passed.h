// The end of a wait.
#pragma once

namespace kit {

// True when `span` seconds have passed since `start`, by TimeEx2().
inline bool Passed(double now, double start, double span) { return now - start >= span; }

}  // namespace kit
