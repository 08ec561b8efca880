/*
 * Tests when the first values of a forwarding port count as complete. The tests set points of port
 * 0 on a bench or declare them invalid, there() lets bench time pass, and kit::FirstValues is then
 * asked about port 1. Its answer depends on the points, on the time waited, and on which unit
 * sends according to DsDedurizuvu.
 */
#include "driverkit/points/firstvalues.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "point/pointimage.h"
#include "records/state.h"
#include "support/portbench.h"

namespace {

// Port 1 serves two analogs and a digital of port 0.
struct FirstValues : testing::Test {
  explicit FirstValues(const char* points = "") : bench({Port(false), Port(true, points)}) {}
  static BenchPort Port(bool forwarding, const char* points = "") {
    return {.protocol = "bypass",
            .forwarding = forwarding,
            .analogs = 2,
            .digitals = 1,
            .counters = 0,
            .controls = 0,
            .setpoints = 0,
            .points = points};
  }
  // As a driver asks, for so long.
  bool there(std::chrono::milliseconds time = 30ms) {
    bool all = false;
    for (auto done = 0ms; done < time; done += 30ms) {
      bench.run(30ms);
      all = values.there(1, TimeEx2());
    }
    return all;
  }
  // The two flags are set as opposites, and there() runs so that the change is noticed before the
  // test goes on.
  void sends(bool right) {
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = right;
    DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = !right;
    there();
  }

  PortBench bench;
  kit::FirstValues values;
};

TEST_F(FirstValues, AreThereWhenEachPointHasAWordOfItsDevice) {
  bench.setAnalog(0, 5);
  bench.setDigital(0, 0);
  EXPECT_FALSE(there());
  bench.setAnalog(1, NAN);  // a broken sensor
  EXPECT_TRUE(there());
  // Once complete, the values stay so, although both analogs turn invalid.
  kit::MarkInvalid(0, PNT_AI, 0, 2);
  EXPECT_TRUE(there());
}

TEST_F(FirstValues, OfADeadDeviceAreAwaitedForAMinuteWhateverTheClockDoes) {
  EXPECT_FALSE(there(10s));
  StepTestClock(86400);
  EXPECT_FALSE(there(10s));
  StepTestClock(-3600);
  // 10, 10 and 38 s make 58 s of waiting, and 5 more pass the minute; the clock steps between them
  // must not count.
  EXPECT_FALSE(there(38s));
  EXPECT_TRUE(there(5s));
}

TEST_F(FirstValues, OfALongLineMayTakeLonger) {
  EXPECT_FALSE(there(45s));
  bench.setAnalog(0, 5);
  // This is 64 s from the start, past the minute: a new value prolongs the wait, here by more than
  // 19 s and less than 21.
  EXPECT_FALSE(there(19s));
  bench.setDigital(0, 1);
  EXPECT_FALSE(there(19s));
  EXPECT_TRUE(there(2s));  // nobody reads the last one
}

struct FirstValuesBesideSpares : FirstValues {
  FirstValuesBesideSpares() : FirstValues("1,1,,1,2,2,,1,2,1,0,1") {}
};

TEST_F(FirstValuesBesideSpares, AreThereWithoutThem) {
  EXPECT_FALSE(there());
  // With this point list one analog is enough; the other one and the digital get no value here.
  bench.setAnalog(0, 5);
  EXPECT_TRUE(there());
}

TEST_F(FirstValues, AreAwaitedAnewBehindTheTwin) {
  bench.setAnalog(0, 5);
  bench.setAnalog(1, 5);
  bench.setDigital(0, 1);
  EXPECT_TRUE(there());
  sends(false);
  kit::MarkInvalid(0, PNT_AI, 0, 2);  // its line is silent for this unit
  sends(true);
  EXPECT_FALSE(there());
  bench.setAnalog(0, 6);
  bench.setAnalog(1, 6);
  // The digital was not declared invalid, yet its old value doesn't count: behind a takeover each
  // point needs a new word.
  EXPECT_FALSE(there());
  bench.setDigital(0, 1);
  EXPECT_TRUE(there());
  // Cut off from the network this unit goes on sending, and takes over all the same.
  kit::MarkInvalid(0, PNT_AI, 0, 2);
  ListenAnew();
  EXPECT_FALSE(there());
}

}  // namespace
