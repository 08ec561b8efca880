/*
 * Converts time tags to and from octets, and works out the day or the moment that a tag leaves
 * open. Comparisons use plain wall-clock seconds built from a day count and the time of day, with
 * no time zone involved, so both times must come from the same local clock.
 */
#include "stacks/iec103/times.h"

#include <chrono>
#include <cmath>

namespace iec103 {
namespace {

namespace chrono = std::chrono;

constexpr double kHour = 3600;
constexpr double kDay = 24 * kHour;

// Tags may hold a month of 0 or 15, so it is clamped. The day is counted from the first of the
// month and may overshoot: day 0 is the last of the month before.
chrono::sys_days DayOf(const DAY_TIME& time) {
  const chrono::month month{std::clamp<unsigned>(time.Month, 1, 12)};
  return chrono::sys_days{chrono::year{time.Year} / month / 1} + chrono::days{time.Day - 1};
}

double SinceMidnight(const DAY_TIME& time) {
  return time.Hour * kHour + time.Min * 60 + time.Sec + time.mSec / 1000.0;
}

// At 23:30 a tag of 00:10 lies 84000 s back; a day added makes it 2400 s ahead, within the hour,
// so it is tomorrow's.
int DaysFromToday(const DAY_TIME& tag, const DAY_TIME& now) {
  const double ahead = SinceMidnight(tag) - SinceMidnight(now);
  if (ahead > kHour) return -1;
  return ahead + kDay <= kHour ? 1 : 0;
}

}  // namespace

DAY_TIME ReadTimeOfDay(ByteReader& from) {
  DAY_TIME time{};
  const WORD milliseconds = from.u16le();
  time.Sec = static_cast<BYTE>(milliseconds / 1000);
  time.mSec = milliseconds % 1000;
  time.Min = from.u8() & 0x3F;
  time.Hour = from.u8() & 0x1F;
  return time;
}

DAY_TIME ReadDateAndTime(ByteReader& from) {
  DAY_TIME time = ReadTimeOfDay(from);
  time.Day = from.u8() & 0x1F;
  time.Month = from.u8() & 0x0F;
  time.Year = 2000 + (from.u8() & 0x7F);
  return time;
}

std::array<BYTE, 7> SevenOctets(const DAY_TIME& time) {
  std::array<BYTE, 7> octets{};
  ByteWriter out{octets};
  out.u16le(static_cast<WORD>(time.Sec * 1000 + time.mSec)).u8(time.Min).u8(time.Hour);
  out.u8(time.Day).u8(time.Month).u8(time.Year % 100);
  return octets;
}

DAY_TIME Dated(DAY_TIME timeOfDay, const DAY_TIME& now) {
  const chrono::year_month_day date{DayOf(now) + chrono::days{DaysFromToday(timeOfDay, now)}};
  timeOfDay.Year = static_cast<WORD>(static_cast<int>(date.year()));
  timeOfDay.Month = static_cast<BYTE>(static_cast<unsigned>(date.month()));
  timeOfDay.Day = static_cast<BYTE>(static_cast<unsigned>(date.day()));
  return timeOfDay;
}

bool IsDoubted(ByteReader from) {
  from.skip(2);
  return (from.u8() & 0x80) != 0;
}

DAY_TIME Undoubted(const DAY_TIME& tag, const DAY_TIME& now, const Silence& silence) {
  constexpr double kAboutRight = 600, kOff = 60;  // seconds
  const double age = SecondsOf(now) - SecondsOf(tag);
  // With a silence from 7200 to 30 seconds ago, a tag 3600 s old is kept and one 9000 s old
  // becomes `now`.
  const bool kept =
      silence.second <= kAboutRight && age <= silence.first + kOff && age >= silence.second - kOff;
  return std::abs(age) <= kAboutRight || kept ? tag : now;
}

double SecondsOf(const DAY_TIME& time) {
  return static_cast<double>(DayOf(time).time_since_epoch().count()) * kDay + SinceMidnight(time);
}

}  // namespace iec103
