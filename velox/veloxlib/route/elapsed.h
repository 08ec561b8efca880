// How long a pending command has waited.
#pragma once

#include <cstdint>

#include "base/time/daytime.h"

// Whole seconds of local time since `start`; milliseconds don't count.
std::int64_t SecondsSince(DAY_TIME start);
// Also true for a start that lies more than the time-out ahead: the clock was set back,
// and a command must not stay pending until it has caught up.
bool WaitedTooLong(std::int64_t elapsed, int timeOut);
