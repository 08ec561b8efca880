/*
 * Pins the clock functions to a settable test clock and compares them with known UTC seconds in
 * several time zones. The fixture starts in UTC and puts back the clock, the time-check flag and
 * the zone afterwards, because these outlive a single test. Setting the time through
 * SetLocalTimeEx moves TimeOfDay but not TimeEx2, and several tests rest on that split.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "base/time/calendar.h"
#include "base/time/xtime.h"

namespace {
constexpr double kNoon = 1709294400;  // 2024-03-01 12:00:00 UTC

class Clock : public testing::Test {
 protected:
  void SetUp() override { Zone("UTC0"); }
  void TearDown() override {
    SetTestClock(-1);
    SetGiCheckTimeOk(0);
    Zone("UTC0");
  }
  static void Zone(const char* zone) {
    setenv("TZ", zone, 1);
    // Changing TZ alone may not reach conversions such as localtime_r; tzset makes the C library
    // read it again.
    tzset();
  }
};

DAY_TIME At(WORD year, BYTE month, BYTE day, BYTE hour, BYTE minute, BYTE second) {
  DAY_TIME time{};
  time.Year = year;
  time.Month = month;
  // WeekDay and mSec stay 0, so a test that needs milliseconds sets them itself.
  time.Day = time.MonthDay = day;
  time.Hour = hour;
  time.Min = minute;
  time.Sec = second;
  return time;
}
}  // namespace

TEST_F(Clock, EveryReadingFollowsTheTestClock) {
  Zone("CST-8");
  SetTestClock(kNoon + 0.25);
  AdvanceTestClock(0.000001);
  EXPECT_DOUBLE_EQ(TimeEx2(), kNoon + 0.250001);
  EXPECT_EQ(TimeMillisconds(), 1709294400250);
  DAY_TIME local{};
  ASSERT_TRUE(GetLocalTimeEx(&local));
  // POSIX zone signs run backwards: CST-8 lies eight hours east, so noon UTC reads 20:00.
  EXPECT_EQ(local.Hour, 20);
  EXPECT_EQ(local.WeekDay, 5);
  EXPECT_EQ(local.MonthDay, 1);
  EXPECT_EQ(WORD{local.mSec}, 250);
  // With 0 the local time converts back to the clock's own milliseconds; with 1 a further 8 *
  // 3600000 = 28800000 come off.
  EXPECT_EQ(SystemTimeToMillseconds(&local, 0), 1709294400250);
  EXPECT_EQ(SystemTimeToMillseconds(&local, 1), 1709294400250 - 28800000);
}

TEST_F(Clock, LogTimesAreEightHoursEastInAnyZone) {
  Zone("EST5");
  // This is 16:00 UTC on March 1, hence midnight eight hours east. The zone set above would give
  // 11:00 instead.
  SetTestClock(1709308800.000001);
  char text[27];
  EXPECT_STREQ(cur_tm_string(text), "2024-03-02_00:00:00.000001");
}

TEST_F(Clock, CalendarKnowsLeapDays) {
  const timeval leapDay{951782400, 7};
  tm_t tm{};
  tv_2_tm(&leapDay, &tm);
  // Month and yday count from 1 (31 + 29 = 60), wday from Sunday as 0.
  EXPECT_THAT((std::array<int, 6>{tm.year, tm.month, tm.day, tm.yday, tm.wday, tm.hour}),
              testing::ElementsAre(2000, 2, 29, 60, 2, 0));
  EXPECT_EQ(tm.usec, 7u);
}

TEST_F(Clock, IsTrustedOnlyOnceItWasSet) {
  SetTestClock(kNoon);
  // A year before 1970, a thirteenth month, February 30 and hour 24 must leave both the flag and
  // the time as they were.
  for (DAY_TIME wrong : {At(1960, 1, 1, 0, 0, 0), At(2024, 13, 1, 0, 0, 0),
                         At(2024, 2, 30, 0, 0, 0), At(2024, 3, 2, 24, 0, 0)})
    SetLocalTimeEx(&wrong);
  EXPECT_EQ(GetGiCheckTimeOk(), 0);
  EXPECT_EQ(TimeOfDay(), kNoon);
  DAY_TIME time = At(2024, 3, 2, 12, 0, 0);
  SetLocalTimeEx(&time);
  EXPECT_EQ(GetGiCheckTimeOk(), 1);
  EXPECT_EQ(TimeOfDay(), kNoon + 86400);
  EXPECT_EQ(TimeEx2(), kNoon) << "nobody sets the clock that waits go by";
}

TEST_F(Clock, IsSetToTheMillisecondInSummerAndWinter) {
  Zone("CET-1CEST,M3.5.0,M10.5.0/3");
  SetTestClock(kNoon);
  // Noon is 11:00 UTC in January and 10:00 UTC in July, so a fixed offset would miss one of them
  // by an hour.
  for (const auto& [month, seconds] : {std::pair<BYTE, double>{1, 1704106800}, {7, 1719828000}}) {
    DAY_TIME time = At(2024, month, 1, 12, 0, 0);
    time.mSec = 250;
    SetLocalTimeEx(&time);
    EXPECT_EQ(TimeOfDay(), seconds + 0.25) << +month;
  }
}

// When summer ends an hour comes twice.
TEST_F(Clock, IsntSetToTheOtherOneOfTwoHours) {
  Zone("CET-1CEST,M3.5.0,M10.5.0/3");
  // Midnight and 01:00 UTC both read 02:00 here. From 2:10:00 the clock is set to 2:10:01 and must
  // move one second, not an hour and a second.
  for (const double twoOClock : {1729987200, 1729990800}) {
    SetTestClock(twoOClock + 600);
    DAY_TIME time = At(2024, 10, 27, 2, 10, 1);
    SetLocalTimeEx(&time);
    EXPECT_EQ(TimeOfDay(), twoOClock + 601);
  }
}

TEST_F(Clock, TimeOutsCountAcrossMidnightAndMonths) {
  struct Case {
    const char* what;
    DAY_TIME start, now;
    bool after15, after16;
  };
  // The first four rows span exactly 15 seconds, which reaches a limit of 15 but not one of 16. A
  // start later than now, or an all-zero one, counts as run out.
  const Case cases[] = {
      {"same day", At(2024, 5, 5, 10, 0, 0), At(2024, 5, 5, 10, 0, 15), true, false},
      {"over midnight", At(2024, 5, 5, 23, 59, 50), At(2024, 5, 6, 0, 0, 5), true, false},
      {"over a month", At(2024, 1, 31, 23, 59, 50), At(2024, 2, 1, 0, 0, 5), true, false},
      {"over a year", At(2023, 12, 31, 23, 59, 50), At(2024, 1, 1, 0, 0, 5), true, false},
      {"a day and a second", At(2024, 5, 5, 10, 0, 0), At(2024, 5, 6, 10, 0, 1), true, true},
      {"a month later", At(2024, 4, 5, 10, 0, 0), At(2024, 5, 5, 10, 0, 1), true, true},
      {"clock set back", At(2024, 5, 5, 10, 0, 0), At(2024, 5, 5, 9, 0, 0), true, true},
      {"never started", DAY_TIME{}, At(2024, 5, 5, 9, 0, 0), true, true},
  };
  for (Case c : cases) {
    SetTestClock(static_cast<double>(SystemTimeToMillseconds(&c.now, 0)) / 1000);
    EXPECT_EQ(JudgeTimeOut(&c.start, 15), c.after15) << c.what;
    EXPECT_EQ(JudgeTimeOut(&c.start, 16), c.after16) << c.what;
  }
}
