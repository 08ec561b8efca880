#include "process/periods.h"

#include <gtest/gtest.h>

TEST(Every, FiresOncePerTurn) {
  Every half(0.5);
  EXPECT_TRUE(half.due(1000));
  EXPECT_FALSE(half.due(1000.4));
  EXPECT_TRUE(half.due(1000.5));
  EXPECT_TRUE(half.due(2000)) << "a long turn is not caught up";
  EXPECT_FALSE(half.due(2000.1));
  EXPECT_FALSE(half.due(2000.4, 0.05));
  EXPECT_EQ(half.left(2000.125), 0.375);
  EXPECT_EQ(half.left(3000), 0);
  EXPECT_TRUE(half.due(2000.46, 0.05));
}

TEST(StartCounterReset, LooksOnceAfterFiveMinutes) {
  StartCounterReset reset(1000);
  EXPECT_FALSE(reset.due(1300));
  EXPECT_TRUE(reset.due(1301));
  EXPECT_FALSE(reset.due(1302));
}

TEST(TurnTime, MeasuresOnlyWithATrustedClock) {
  TurnTime turns;
  EXPECT_EQ(turns.check(10, false).ms, 0);
  EXPECT_EQ(turns.check(100, true).ms, 0) << "the first trusted turn has nothing to compare with";
  const auto longest = turns.check(104, true);
  EXPECT_TRUE(longest.longest);
  EXPECT_EQ(longest.ms, 4000);
  EXPECT_EQ(turns.long_turns(), 1);
  const auto slow = turns.check(106, true);
  EXPECT_FALSE(slow.longest);
  EXPECT_EQ(slow.ms, 2000);
  EXPECT_EQ(turns.long_turns(), 1);
  EXPECT_EQ(turns.check(106.5, true).ms, 0);
}
