// Calendar time without the C library's zones and locks: the logger stamps its lines
// with it from any thread. Log times are UTC+8 whatever the system's zone says.
#pragma once

#include <sys/time.h>

#include <cstdint>

struct tm_t {
  std::uint16_t year;
  std::uint16_t month;  // 1 to 12
  std::uint16_t day;
  std::uint16_t hour;
  std::uint16_t minute;
  std::uint16_t second;
  std::uint16_t yday;  // 1 = 1 January
  std::uint16_t wday;  // 0 = Sunday
  std::uint32_t usec;
};

timeval ClockNow();  // the clock of base/time/xtime.h, as the system gives it
void tv_2_tm(const timeval* tv, tm_t* tm);
void tm_locale(tm_t* tm);                     // now, at UTC+8
char* tm_string(const tm_t* tm, char* tstr);  // 26 characters and the terminator
