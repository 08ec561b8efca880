// The system's clock, set past the framework: unlike SetLocalTimeEx, this doesn't make the clock a
// trusted one that is handed on to devices. While a test holds the clock, only that one moves.
#pragma once

#include <ctime>

bool SetSystemClock(std::time_t seconds);  // false for a time that isn't after 1970
