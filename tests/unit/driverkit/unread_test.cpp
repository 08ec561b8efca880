/*
 * Tells points that are still to be read from points that nobody will read. A served point without
 * a value counts as busy while its line is still delivering first values or calling devices for
 * the first time, and for 20 s after the last such sign. The tests let the bench's time pass, give
 * values to some points and ask busy() about others; ListenAnew starts the waiting afresh.
 */
#include "driverkit/points/unread.h"

#include <gtest/gtest.h>

#include <array>

#include "base/time/xtime.h"
#include "driverkit/devices/rollcall.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/pairmemory.h"
#include "point/pointimage.h"
#include "support/portbench.h"

namespace {

constexpr int kPoints = 10;

// Port 1 serves the points of port 0, the last of which nobody reads.
struct Unread : testing::Test {
  static BenchPort Port(bool forwarding) {
    return {.protocol = "bypass",
            .forwarding = forwarding,
            .analogs = kPoints,
            .digitals = kPoints,
            .counters = 0,
            .controls = 0,
            .setpoints = 0};
  }
  // A new Unread looks at one point only, so found() speaks for that point alone.
  static bool busy(int point, PNT_KIND kind = PNT_AI) {
    kit::Unread unread;
    unread.look(kit::SourceOf(1, kind, point));
    return unread.found();
  }

  PortBench bench{{Port(false), Port(true)}};
};

// Twenty meters at 2400 baud take more than a minute for it.
TEST_F(Unread, TheFirstRoundOfALineMayTakeItsTime) {
  for (const bool takenOver : {false, true}) {
    if (takenOver) {
      kit::MarkInvalid(0, PNT_AI, 0, kPoints);
      // Invalid values alone don't begin a new round; the second pass needs both steps to start as
      // the first did.
      ListenAnew();
    }
    for (int point = 0; point < kPoints - 1; ++point) {
      // Nine steps of 12 s are 108 s in all, but each first value comes within 20 s of the one
      // before and prolongs the wait.
      bench.run(12s);
      EXPECT_TRUE(busy(point)) << point;
      bench.setAnalog(point, 5);
      EXPECT_FALSE(busy(point)) << point;
    }
    bench.run(19s);
    EXPECT_TRUE(busy(kPoints - 1));
    bench.run(1s);
    EXPECT_FALSE(busy(kPoints - 1));
    // What comes later holds up nobody any more.
    bench.setDigital(takenOver ? 1 : 0, 1);
    EXPECT_FALSE(busy(kPoints - 1));
  }
}

TEST_F(Unread, BehindARowOfDeadDevicesOthersAreStillToBeRead) {
  bench.setAnalog(0, 5);
  // Provides just the two functions that RollCall needs to go through the devices of a line.
  struct {
    int devices() { return 4; }
    kit::DeviceWatch& watch(int i) { return watches[i]; }
    std::array<kit::DeviceWatch, 4> watches;
  } line;
  kit::ForgetPair(0);
  kit::RollCall roll;
  const auto ask = [&](int device) {
    roll.call(0, TimeEx2(), line);
    roll.asked(TimeEx2(), device, line.watches[device]);
  };
  for (int device = 1; device < 4; ++device) {
    bench.run(15s);
    EXPECT_TRUE(busy(1)) << device;
    ask(device);
  }
  bench.run(15s);
  // Devices 1 to 3 each prolonged the wait when first asked. Asking device 1 again doesn't, so 15
  // + 5 = 20 s after the first call of device 3 the wait is over.
  ask(1);  // once more
  bench.run(5s);
  EXPECT_FALSE(busy(1));
}

// Beside a dead device the others are heard after 20 s, whatever they tell meanwhile.
TEST_F(Unread, OnlyFirstValuesAreWaitedFor) {
  const struct {
    const char* what;
    void (*tell)(int round);
  } cases[] = {
      {"changes", [](int round) { kit::WriteValue(0, PNT_AI, 0, static_cast<float>(round)); }},
      {"a device that is gone and back",
       [](int) {
         // The point has had its first value, so coming back from invalid isn't another one.
         kit::MarkInvalid(0, PNT_AI, 0, 1);
         kit::WriteValue(0, PNT_AI, 0, 1);
       }},
      {"signals that are told with their events",
       [](int round) {
         kit::WriteEvent(0, round, 1, LocalNow(), kit::kByItself);
         kit::WriteState(0, round, 1);
       }},
      {"devices that are told to be dead",
       [](int round) {
         DI_DEF online{.DiState = 1};
         SetPntMsgSilent(0, round, &online, PNT_DI, PNT_STATUS);
       }},
      {"signals that are over",
       [](int round) { kit::WriteEvent(0, round, 0, LocalNow(), kit::kByItself); }},
  };
  for (const auto& c : cases) {
    // Lets the wait of the case before run out, so that each one starts from the same state.
    bench.run(100s);
    kit::MarkInvalid(0, PNT_AI, 0, kPoints);
    kit::MarkInvalid(0, PNT_DI, 0, kPoints);
    ListenAnew();
    // The only first value that counts. Four rounds of 5 s follow it, and whatever tell() does in
    // them mustn't move the end at 20 s.
    bench.setAnalog(0, 0);
    for (int round = 0; round < 4; ++round) {
      EXPECT_TRUE(busy(1)) << c.what;
      bench.run(5s);
      c.tell(round);
    }
    EXPECT_FALSE(busy(1)) << c.what;
  }
}

}  // namespace
