/*
 * Checks how kit::SourceOf follows a served point of port 1 back to the point of port 0 that feeds
 * it, and which name, value, factor, time and validity come out. The tests write to port 0 through
 * the bench, the kit's write functions or the tables, then ask for the served point. Links that
 * lead nowhere must give an empty Source, and a bad value that is told again must leave the served
 * point's ChangeFlag alone.
 */
#include "driverkit/points/source.h"

#include <gtest/gtest.h>

#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"
#include "support/portbench.h"

namespace {

// Port 1 serves two points of each kind. The second analog and digital ones have no source that
// exists.
struct Sources : testing::Test {
  static BenchPort Forwarding() {
    return {.protocol = "bypass",
            .forwarding = true,
            .analogs = 2,
            .digitals = 2,
            .counters = 2,
            .controls = 0,
            .setpoints = 0,
            .fixes = 2,
            .sams = 2,
            .points =
                "1,4,10,1,1,99,1,1,"
                "1,6,1,1,77,1,0,1,"
                "1,3,2,2,"
                "1,2,3,2,"
                "1,2,board,0,1,4,2,end",
            .names = "U,lost,breaker,D2,P1,P2,S1,S2,F1,F2,end"};
  }
  PortBench bench{{BenchPort{.protocol = "bypass", .fixes = 4, .sams = 4, .names = "a,b,c,Ua,end"},
                   Forwarding()}};
  // These references reach into SioParam, so they stand behind bench: members are built in the
  // order of their declaration, and the ports must be set up first.
  SIO_PARAM_VELOX_DEF& device = *SioParam[0].m_psVelox;
  SIO_PARAM_VELOX_DEF& served = *SioParam[1].m_psVelox;
};

TEST_F(Sources, EveryKindShowsItsSource) {
  EXPECT_FALSE(kit::SourceOf(1, PNT_AI, 0).valid);
  bench.setAnalog(3, 23);
  AiTable(device)[3].DataValueTime.Year = 2024;
  const kit::Source analog = kit::SourceOf(1, PNT_AI, 0);
  EXPECT_TRUE(analog.valid);
  EXPECT_EQ(analog.name, "U");
  EXPECT_EQ(analog.sourceName, "Ua");
  EXPECT_EQ(std::pair(analog.port, analog.point), std::pair(0, 3));
  EXPECT_EQ(analog.value, 23);
  // Only scaled() applies the served point's factor, here 10: value stays 23.
  EXPECT_EQ(analog.scaled(), 230);
  EXPECT_EQ(+analog.time.Year, 2024);
  kit::MarkInvalid(0, PNT_AI, 3, 1);
  EXPECT_FALSE(kit::SourceOf(1, PNT_AI, 0).valid);

  kit::WriteEvent(0, 5, 1, DAY_TIME{.Year = 2025, .Month = 1, .Day = 1}, kit::kByItself);
  bench.setDigital(5, 3);
  const kit::Source digital = kit::SourceOf(1, PNT_DI, 0);
  EXPECT_TRUE(digital.valid && digital.on());
  EXPECT_EQ(+digital.eventTime.Year, 2025);
  bench.setDigital(5, 2);
  EXPECT_FALSE(kit::SourceOf(1, PNT_DI, 0).on());

  kit::WriteRaw(0, PNT_PI, 3, 50);
  // The count needs more than 32 bits and is kept apart from raw, which still reads 50 afterwards.
  kit::WriteCounter(0, 3, 1LL << 40);
  const kit::Source counter = kit::SourceOf(1, PNT_PI, 1);
  EXPECT_TRUE(counter.valid);
  EXPECT_EQ(counter.raw, 50U);
  EXPECT_EQ(counter.scaled(), 100);
  EXPECT_EQ(counter.count, 1LL << 40);

  kit::WriteValue(0, PNT_SAM, 2, 7);
  EXPECT_TRUE(kit::SourceOf(1, PNT_SAM, 1).valid);
  EXPECT_EQ(kit::SourceOf(1, PNT_SAM, 1).scaled(), 21);

  FixTable(device)[1].fixdatavalue.fValue = 1.5;
  // With data type 1 the state is told by on() and value stays 0. Point 1 keeps its float: 1.5
  // times the factor 4 gives 6.
  FixTable(device)[2].fixdatatype = 1;
  FixTable(device)[2].fixdatavalue.bStatus = 1;
  EXPECT_EQ(kit::SourceOf(1, PNT_FIX, 0).scaled(), 6);
  EXPECT_TRUE(kit::SourceOf(1, PNT_FIX, 1).on());
  EXPECT_EQ(kit::SourceOf(1, PNT_FIX, 1).value, 0);
}

// Its value is a float, which tells every second number apart here.
TEST_F(Sources, ACounterIsReadToItsLastDigit) {
  // 33554433 is 2^25 + 1, which a float rounds to 33554432. reading() must therefore take the raw
  // number and not the value.
  kit::WriteRaw(0, PNT_PI, 3, 33554433);
  EXPECT_EQ(kit::SourceOf(1, PNT_PI, 1).reading(), 33554433);
  // With a factor other than 1 the rounded value is used: 2 * 33554432 = 67108864, where the exact
  // product would end in 66.
  EXPECT_EQ(kit::SourceOf(1, PNT_PI, 1).scaledReading(), 67108864) << "with its factor, 2";
  ProvPiTable(served)[1].fFactor = 1;
  EXPECT_EQ(kit::SourceOf(1, PNT_PI, 1).scaledReading(), 33554433);
  // A count in another unit isn't the value.
  kit::WriteValue(0, PNT_PI, 3, 6842880);
  // The value is 80 times this count, so the count can't stand in for it, even with a factor of 1.
  kit::WriteCounter(0, 3, 85536);
  EXPECT_EQ(kit::SourceOf(1, PNT_PI, 1).scaledReading(), 6842880);
}

// Some servers tell a bad value again with every refresh.
TEST_F(Sources, AValueThatStaysBadIsNoChange) {
  // The factor turns a written 2 into a stored 200. Whoever compares the two without scaling would
  // see a change each time.
  AiTable(device)[3].fSecondFac = 100;
  // A good 2 comes first, so the first bad 2 is a change of validity alone.
  kit::WriteValue(0, PNT_AI, 3, 2);
  const auto changes = [&](float value) {
    ProvAiTable(served)[0].ChangeFlag = 0;
    kit::WriteBadValue(0, PNT_AI, 3, value);
    EXPECT_FALSE(kit::SourceOf(1, PNT_AI, 0).valid);
    EXPECT_EQ(kit::SourceOf(1, PNT_AI, 0).value, 100 * value);
    return ProvAiTable(served)[0].ChangeFlag != 0;
  };
  EXPECT_TRUE(changes(2));
  EXPECT_FALSE(changes(2));
  EXPECT_TRUE(changes(3));
  EXPECT_FALSE(changes(3));
}

TEST_F(Sources, AComputedPointIsItsOwnSource) {
  PROV_AI_PNT record{.fFactor = 2, .EuValue = 21, .ainflag = 1};
  // The link of point 1 leads nowhere, so what is read can only be the record written to port 1
  // itself: 21 * 2 = 42.
  SetPorvPntMsg(1, 1, &record, PNT_AI, PNT_NAME);
  SetPorvPntMsg(1, 1, &record, PNT_AI, PNT_PROV_VALUE);
  EXPECT_TRUE(kit::SourceOf(1, PNT_AI, 1).valid);
  EXPECT_EQ(kit::SourceOf(1, PNT_AI, 1).scaled(), 42);
}

TEST_F(Sources, WhatIsNotThereIsInvalidAndReadsZero) {
  // Point 0 of the device holds values, so that a missing link which falls back to zeros would
  // show them.
  bench.setAnalog(0, 5);
  bench.setDigital(0, 1);
  ProvDiTable(served)[0] = {};  // never linked: it only looks fed by the first point of port 0
  for (const kit::Source& none :
       {kit::SourceOf(1, PNT_AI, 1), kit::SourceOf(1, PNT_DI, 1), kit::SourceOf(1, PNT_DI, 0),
        kit::SourceOf(1, PNT_AI, 2), kit::SourceOf(1, PNT_AI, -1), kit::SourceOf(0, PNT_AI, 0),
        kit::SourceOf(-1, PNT_AI, 0), kit::SourceOf(1, PNT_FIX, 0, 9),
        kit::SourceOf(1, PNT_AI_EXP, 0)})
    EXPECT_FALSE(none.exists || none.valid || none.on() || none.scaled() != 0);
  // The served point's own name is known even where its source doesn't exist.
  EXPECT_EQ(kit::SourceOf(1, PNT_AI, 1).name, "lost");
  EXPECT_EQ(kit::ServedCount(0, PNT_AI), 0);
}

}  // namespace
