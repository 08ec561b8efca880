/*
 * Keeps the time of day and an even clock for waits, converts between seconds and local calendar
 * records, and sets the system's clock. ClockNow is the one source for the time of day, while
 * TimeEx2 runs on the steady clock. Two atomics, testClock and testWaits, take the place of these
 * clocks while a test holds them. SetLocalTimeEx checks a record, converts it with LocalToSeconds
 * and hands it to SetClock, which SetSystemClock uses directly; only the former raises
 * giCheckTimeOk.
 */
#include "base/time/xtime.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <ctime>

#include "base/log.h"
#include "base/text/format.h"
#include "base/time/calendar.h"
#include "base/time/systemclock.h"

int giCheckTimeOk = 0;

namespace {
constexpr std::int64_t kMicros = 1000000;
constexpr std::int64_t kNoTestClock = -1;
// A time in 2001, the least that TimeEx2 may start from.
constexpr double kLongAfter1970 = 1e9;

// Whole microseconds, so that many small steps of a test add up exactly.
std::atomic<std::int64_t> testClock{kNoTestClock};  // the time of day
std::atomic<std::int64_t> testWaits{kNoTestClock};

// Rounds to the nearest microsecond, since a step such as 0.1 has no exact binary value.
std::int64_t Micros(double seconds) { return std::llround(seconds * kMicros); }

// When summer ends an hour comes twice, and the one nearer to the clock is meant.
std::time_t LocalToSeconds(const DAY_TIME& time) {
  std::tm local{};
  // std::tm counts years from 1900 and months from 0.
  local.tm_year = time.Year - 1900;
  local.tm_mon = time.Month - 1;
  local.tm_mday = time.Day;
  local.tm_hour = time.Hour;
  local.tm_min = time.Min;
  local.tm_sec = time.Sec;
  local.tm_isdst = -1;  // as the zone has it on that day
  const std::time_t seconds = std::mktime(&local), now = ClockNow().tv_sec;
  if (seconds == -1) return seconds;
  // Only where the clock is turned back do two moments an hour apart show the same hour. If 02:30
  // comes twice, mktime gave the first and the clock is near the second, then seconds + 3600 is
  // nearer, also reads hour 2, and is returned.
  for (const std::time_t other : {seconds - 3600, seconds + 3600})
    if (std::abs(other - now) < std::abs(seconds - now) && localtime_r(&other, &local) != nullptr &&
        local.tm_hour == time.Hour)
      return other;
  return seconds;
}

bool SetClock(std::time_t seconds, int milliseconds) {
  // Also catches the -1 that LocalToSeconds returns for a time it can't convert.
  if (seconds <= 0) return false;
  const timeval now{seconds, milliseconds * 1000};
  // While a test holds the clock, the system's own stays untouched.
  if (testClock != kNoTestClock) {
    testClock = std::int64_t{now.tv_sec} * kMicros + now.tv_usec;
    return true;
  }
  return settimeofday(&now, nullptr) == 0;
}

std::chrono::year_month_day DateOf(const DAY_TIME& time) {
  return std::chrono::year{time.Year} / std::chrono::month{time.Month} / std::chrono::day{time.Day};
}

// A month or an hour that can't be would carry over and set the clock wrong.
bool IsTime(const DAY_TIME& time) {
  // ok() knows the length of the months, so 30 February fails, as do month 0 and day 0.
  return DateOf(time).ok() && time.Year < 2100 && time.Hour < 24 && time.Min < 60 && time.Sec < 60;
}

int SecondOfDay(const DAY_TIME& time) { return time.Hour * 3600 + time.Min * 60 + time.Sec; }
}  // namespace

bool SetSystemClock(std::time_t seconds) { return SetClock(seconds, 0); }

timeval ClockNow() {
  // Read once, so that the test and the split below use the same value even if another thread
  // changes the clock in between.
  const std::int64_t held = testClock;
  timeval now{};
  if (held == kNoTestClock)
    gettimeofday(&now, nullptr);
  else
    now = {held / kMicros, held % kMicros};
  return now;
}

void SetTestClock(double seconds) {
  // Both clocks start from the same value, or are both given back.
  testClock = testWaits = seconds < 0 ? kNoTestClock : Micros(seconds);
}

void AdvanceTestClock(double seconds) {
  // Moves the time of day; the next line moves the waits by the same amount. Neither does anything
  // while the clocks aren't held.
  StepTestClock(seconds);
  if (testWaits != kNoTestClock) testWaits += Micros(seconds);
}

void StepTestClock(double seconds) {
  if (testClock != kNoTestClock) testClock += Micros(seconds);
}

double TimeOfDay() {
  const timeval now = ClockNow();
  return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_usec) / 1e6;
}

// It goes on from the clock at the start. A board may start in 1970, and 0 is long ago.
double TimeEx2() {
  const auto steady = [] {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch());
  };
  // Computed once, at the first call, so later changes of the time of day don't reach it. With a
  // time of day of 100 and a steady clock at 20 it is 999999980, and TimeEx2 begins at 1e9.
  static const double atZero = std::max(TimeOfDay(), kLongAfter1970) - steady().count();
  const std::int64_t held = testWaits;
  return held != kNoTestClock ? static_cast<double>(held) / kMicros : atZero + steady().count();
}

BOOL TimeEx(double* ptrDateTime) {
  *ptrDateTime = TimeOfDay();
  return TRUE;
}

std::int64_t TimeMillisconds() {
  const timeval now = ClockNow();
  // Cuts off the part below a millisecond: 1.234567 s gives 1234.
  return std::int64_t{now.tv_sec} * 1000 + now.tv_usec / 1000;
}

// Leaves the record as it was when the conversion fails, and never writes its reserved byte.
BOOL LocalTimeOf(std::time_t seconds, int milliseconds, DAY_TIME* time) {
  std::tm local{};
  if (localtime_r(&seconds, &local) == nullptr) return FALSE;
  time->Year = static_cast<WORD>(local.tm_year + 1900);
  time->Month = static_cast<BYTE>(local.tm_mon + 1);
  time->Day = static_cast<BYTE>(local.tm_mday);
  time->WeekDay = static_cast<BYTE>(local.tm_wday);
  time->MonthDay = static_cast<BYTE>(local.tm_mday);
  time->Hour = static_cast<BYTE>(local.tm_hour);
  time->Min = static_cast<BYTE>(local.tm_min);
  time->Sec = static_cast<BYTE>(local.tm_sec);
  time->mSec = static_cast<WORD>(milliseconds);
  return TRUE;
}

BOOL GetLocalTimeEx(DAY_TIME* ptrDateTime) {
  const timeval now = ClockNow();
  return LocalTimeOf(now.tv_sec, static_cast<int>(now.tv_usec / 1000), ptrDateTime);
}

DAY_TIME LocalNow() {
  // Cleared first, so that reserved is 0 and a failed conversion gives a record of zeros.
  DAY_TIME now{};
  GetLocalTimeEx(&now);
  return now;
}

std::string TimeText(const DAY_TIME& time) {
  return Format("%04d-%02d-%02d %02d:%02d:%02d", time.Year, time.Month, time.Day, time.Hour,
                time.Min, time.Sec);
}

void SetLocalTimeEx(DAY_TIME* ptrDateTime) {
  if (!IsTime(*ptrDateTime)) return;
  // Milliseconds out of range don't spoil an otherwise valid time; they count as 0.
  const int milliseconds = ptrDateTime->mSec < 1000 ? ptrDateTime->mSec : 0;
  // A failed setting leaves the flag alone. Once it is 1, further settings still move the clock
  // but log nothing.
  if (!SetClock(LocalToSeconds(*ptrDateTime), milliseconds) || giCheckTimeOk != 0) return;
  ConsolePrint("TIP_: Data Server CheckTime is Ok.\n");
  giCheckTimeOk = 1;
}

std::int64_t SystemTimeToMillseconds(DAY_TIME* lpTime, int i8HourOffset) {
  const std::time_t seconds = LocalToSeconds(*lpTime);
  if (seconds == -1) return 0;
  // i8HourOffset counts steps of eight hours: 1 takes off 28800 seconds. A time that can't be
  // converted has already given 0.
  return (std::int64_t{seconds} - std::int64_t{i8HourOffset} * 8 * 3600) * 1000 + lpTime->mSec;
}

// A start that lies ahead of now (the clock was set back) counts as timed out: waiting
// for the clock to catch up could take for ever.
BOOL JudgeTimeOut(DAY_TIME* pStartTime, int iTimeOutSeconds) {
  DAY_TIME now{};
  if (!GetLocalTimeEx(&now) || !DateOf(*pStartTime).ok()) return TRUE;
  // Subtracting dates as day counts works across the ends of months and years.
  const auto days =
      (std::chrono::sys_days{DateOf(now)} - std::chrono::sys_days{DateOf(*pStartTime)});
  if (days.count() < 0 || days.count() > 1) return TRUE;
  // From 23:59:50 to 00:00:05 of the next day it is 86400 + 5 - 86390 = 15 seconds.
  const int elapsed =
      static_cast<int>(days.count()) * 86400 + SecondOfDay(now) - SecondOfDay(*pStartTime);
  return elapsed < 0 || elapsed >= iTimeOutSeconds;
}

int GetGiCheckTimeOk() { return giCheckTimeOk; }
void SetGiCheckTimeOk(int v) { giCheckTimeOk = v; }
