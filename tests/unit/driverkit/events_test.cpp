#include "driverkit/points/events.h"

#include <ctime>

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "point/eventqueue.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"
#include "support/portbench.h"

namespace {

// A relay whose points 1 to 8 a master is served; the second contact is inverted.
class Events : public testing::Test {
 protected:
  Events() { DiTable(*SioParam[0].m_psVelox)[1].bInvertFlag = 1; }

  // Local time, as "02-29 23:30".
  static void setClock(const char* text) {
    std::tm local{.tm_year = 124, .tm_isdst = -1};
    ASSERT_NE(strptime(text, "%m-%d %H:%M", &local), nullptr);
    SetTestClock(static_cast<double>(std::mktime(&local)));
  }
  // What a device means that tells the time of day only: the latest such moment.
  static kit::EventTime at(int hour, int minute) {
    DAY_TIME time = LocalNow();
    if (std::pair(hour, minute) > std::pair(+time.Hour, +time.Min)) time.Day -= 1;
    time.Hour = static_cast<BYTE>(hour);
    time.Min = static_cast<BYTE>(minute);
    time.Sec = 0;
    time.mSec = 0;
    return {time, false};
  }
  // What the master got since the last call.
  static std::string served() {
    std::string text;
    for (SOE_DEF event; ProvHaveSoeData(1) > 0 && ProvAndDelGetSoeData(1, &event) > 0;) {
      const DAY_TIME t = event.SoeTime;
      text += Format("%s%d=%d %02d-%02d %02d:%02d", text.empty() ? "" : ", ", +event.iPntNo,
                     event.bStatus, t.Month, t.Day, t.Hour, t.Min);
    }
    return text;
  }

  PortBench gateway{
      {BenchPort{.protocol = "bypass"}, BenchPort{.protocol = "bypass", .forwarding = true}}};
};

TEST_F(Events, WhatAReadBringsAgainIsNoNewEventOnTheNextDayEither) {
  const struct {
    const char* now;
    BYTE status;
    int hour;
    kit::Told told;
    const char* served;
  } steps[] = {
      {"05-03 10:16", 1, 10, kit::kWhenAsked, "0=1 05-03 10:15"},
      {"05-03 10:17", 1, 10, kit::kWhenAsked, ""},
      {"05-04 00:30", 1, 10, kit::kWhenAsked, ""},
      {"05-04 12:00", 1, 10, kit::kWhenAsked, ""},
      {"05-04 12:00", 0, 10, kit::kWhenAsked, "0=0 05-04 10:15"},
      {"05-04 12:00", 1, 11, kit::kWhenAsked, "0=1 05-04 11:15"},
      {"05-05 12:00", 1, 11, kit::kByItself, "0=1 05-05 11:15"},
      {"05-05 12:01", 1, 11, kit::kByItself, ""},
  };
  for (const auto& s : steps) {
    setClock(s.now);
    const bool isNew = kit::WriteEvent(0, 0, s.status, at(s.hour, 15), s.told);
    EXPECT_EQ(served(), s.served) << s.now;
    EXPECT_EQ(isNew, *s.served != 0);
  }
}

// Behind a start and a change-over of front ends an interrogation tells what others may have heard
// days ago: a trip of the 2nd must not become one of the 3rd.
TEST_F(Events, AFirstWordIsNoNewsWhenItIsOld) {
  enum Before { kNothing, kSilence, kTwin };
  const struct {
    const char* now;
    Before before;
    int hour;
    const char* served;
  } steps[] = {
      {"05-03 12:00", kNothing, 10, ""},                 // a start
      {"05-03 12:01", kNothing, 10, ""},                 // asked again
      {"05-04 12:00", kNothing, 10, ""},                 // and on the next day
      {"05-04 12:30", kSilence, 11, "0=1 05-04 11:15"},  // the line was down when it tripped
      {"05-05 18:00", kTwin, 14, ""},
      {"05-05 18:01", kNothing, 14, ""},
      {"05-05 23:00", kTwin, 22, ""},
      {"05-06 08:20", kTwin, 8, "0=1 05-06 08:15"},
  };
  for (const auto& s : steps) {
    setClock(s.now);
    if (s.before == kSilence) kit::MarkInvalid(0, PNT_DI, 0, 1);
    if (s.before == kTwin) ListenAnew();
    kit::WriteEvent(0, 0, 1, at(s.hour, 15), kit::kWhenAsked);
    kit::WriteState(0, 0, 1);
    EXPECT_EQ(served(), s.served) << s.now;
  }
  // A device that was dead at the start, and one that dates its events.
  kit::MarkInvalid(0, PNT_DI, 2, 1);
  EXPECT_FALSE(kit::WriteEvent(0, 2, 1, at(3, 0), kit::kWhenAsked));
  EXPECT_EQ(gateway.di(2).DiState, 0) << "nobody has heard its state";
  const DAY_TIME dated{.Year = 2024, .Month = 5, .Day = 3};
  EXPECT_TRUE(kit::WriteEvent(0, 3, 1, dated, kit::kWhenAsked));
}

TEST_F(Events, MidnightIsATimeLikeAnyOther) {
  setClock("05-03 00:01");
  EXPECT_TRUE(kit::WriteEvent(0, 0, 1, at(0, 0), kit::kWhenAsked));
  EXPECT_EQ(served(), "0=1 05-03 00:00");
  // A device that dates its events means a new one.
  const DAY_TIME next{.Year = 2024, .Month = 5, .Day = 4};
  EXPECT_TRUE(kit::WriteEvent(0, 0, 1, next, kit::kWhenAsked));
  EXPECT_FALSE(kit::WriteEvent(0, 0, 1, next, kit::kWhenAsked));
}

TEST_F(Events, DetailsAndTheRingAreForThoseWhoWantThem) {
  const DAY_TIME time{.Year = 2024, .Month = 5, .Day = 3};
  EXPECT_FALSE(kit::WriteEvent(0, 99, 1, time, kit::kByItself)) << "no such point";
  for (const bool ring : {false, true}) {
    const int point = ring ? 1 : 0;
    const BYTE shown = ring ? 0 : 1;  // the second contact is inverted
    SOE_DEF event{};
    ASSERT_TRUE(
        kit::WriteEvent(0, point, 1, time, kit::kByItself,
                        {.type = 2, .fun = 160, .faultNo = 7, .valid = ring, .ring = ring}));
    ASSERT_EQ(ProvAndDelGetSoeData(1, &event), 1);
    EXPECT_EQ(std::tuple(+event.bStatus, +event.u8Type, +event.u8ProvFun, +event.wFaultNo),
              std::tuple(+shown, 2, 160, 7));
    EXPECT_EQ(UseSoeDataFromBuff1(1, point), ring ? 1 : 0);
    if (!ring) continue;
    ASSERT_EQ(GetSoeDataFromBuff1(1, point, &event), 1);
    EXPECT_EQ(event.bStatus, shown);
  }
}

}  // namespace
