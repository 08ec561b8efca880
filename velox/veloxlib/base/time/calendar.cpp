/*
 * Splits a count of seconds into calendar fields and writes them as text of fixed width.
 * cur_tm_string runs the whole chain: tm_locale takes ClockNow and shifts it, tv_2_tm splits it,
 * tm_string prints it. The caller supplies the records and a text buffer of at least 27 bytes.
 */
#include "base/time/calendar.h"

#include <chrono>
#include <cstdio>

#include "base/time/xtime.h"

void tv_2_tm(const timeval* tv, tm_t* tm) {
  using namespace std::chrono;
  const sys_seconds time{seconds{tv->tv_sec}};
  // floor rounds down before 1970 as well, so the time within the day is never negative: second -1
  // is 23:59:59 of 31 December 1969.
  const sys_days today = floor<days>(time);
  const year_month_day date{today};
  const hh_mm_ss clock{time - today};
  const sys_days newYear = date.year() / January / 1;
  tm->year = static_cast<std::uint16_t>(static_cast<int>(date.year()));
  tm->month = static_cast<std::uint16_t>(static_cast<unsigned>(date.month()));
  tm->day = static_cast<std::uint16_t>(static_cast<unsigned>(date.day()));
  tm->hour = static_cast<std::uint16_t>(clock.hours().count());
  tm->minute = static_cast<std::uint16_t>(clock.minutes().count());
  tm->second = static_cast<std::uint16_t>(clock.seconds().count());
  tm->yday = static_cast<std::uint16_t>((today - newYear).count() + 1);
  tm->wday = static_cast<std::uint16_t>(weekday{today}.c_encoding());
  tm->usec = static_cast<std::uint32_t>(tv->tv_usec);
}

void tm_locale(tm_t* tm) {
  timeval now = ClockNow();
  // The count itself is shifted, so the plain UTC split yields the fields of UTC+8.
  now.tv_sec += 8 * 3600;
  tv_2_tm(&now, tm);
}

char* tm_string(const tm_t* tm, char* tstr) {
  // Fixed widths, written by hand: the format's %d could run past 26 characters.
  const auto digits = [](char* at, std::uint32_t value, int count) {
    // Fills from the last place backwards; 7 in two places gives "07", and digits too many are
    // lost at the front.
    while (count-- > 0) {
      at[count] = static_cast<char>('0' + value % 10);
      value /= 10;
    }
  };
  std::snprintf(tstr, 27, "0000-00-00_00:00:00.000000");
  digits(tstr, tm->year, 4);
  digits(tstr + 5, tm->month, 2);
  digits(tstr + 8, tm->day, 2);
  digits(tstr + 11, tm->hour, 2);
  digits(tstr + 14, tm->minute, 2);
  digits(tstr + 17, tm->second, 2);
  digits(tstr + 20, tm->usec, 6);
  return tstr;
}

char* cur_tm_string(char* tstr) {
  tm_t now;
  tm_locale(&now);
  return tm_string(&now, tstr);
}
