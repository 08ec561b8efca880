// The rule of the outbox above a few of the days that bench_bad_brokers plays for hours.
#include <gtest/gtest.h>

#include "badbroker.h"
#include "base/paths.h"
#include "records/state.h"

using namespace badbroker;

namespace {

const Day& DayOf(std::string_view name) {
  return *std::ranges::find(kDays, name, [](const Day& day) { return std::string_view(day.name); });
}

struct Outbox : testing::Test {
  void SetUp() override { SioParam[0].iForceSendFlag = 1; }
  void TearDown() override { SioParam[0] = {}; }
};

TEST_F(Outbox, LosesNothingOnABadDayAndTheLastWordIsTheNewest) {
  for (const char* name :
       {"all is well", "the broker restarts", "the network is away for a moment",
        "moment: it reads nothing", "a topic ends the connection", "a topic is never confirmed",
        "a topic is refused, then it ends", "one of twenty is refused"})
    for (int line = 1; line <= 4; ++line) {
      SCOPED_TRACE(std::string(name) + ", line " + std::to_string(line));
      const Figures figures = Line(DayOf(name), line, 600, 60).play();
      EXPECT_GT(figures.documents, 0);
      EXPECT_EQ(figures.lost, 0);
      EXPECT_EQ(figures.stale, 0);
    }
}

// What waited for the network leaves at once, and most of it is thrown away.
TEST_F(Outbox, LosesNothingAboveAPlatformThatTakesTenASecond) {
  for (const char* name : {"1 minute away, then 10 a second", "10 minutes, 10 a second, refuses"})
    for (int line = 1; line <= 4; ++line)
      EXPECT_EQ(Line(DayOf(name), line).play().lost, 0) << name << ", line " << line;
}

// Thousands wait there, and those that it does take mustn't wait for them.
TEST_F(Outbox, HoldsNothingUpOnATopicThatTakesOneDeviceOnly) {
  EXPECT_LT(Line(DayOf("all but one of a topic are"), 6, 900, 60).play().latest, 5);
}

// One that lets the gateway in, and is silent all night.
TEST_F(Outbox, DoesNotSendAllAgainAndAgainToABrokerThatConfirmsNothing) {
  const Figures figures = Line(DayOf("night: it confirms nothing"), 1, 0, 60).play();
  EXPECT_EQ(figures.lost, 0);
  EXPECT_LT(figures.inVain, 4 * figures.documents);
}

// Nobody else on its topic shows that it is the document, and not the topic.
TEST_F(Outbox, TriesWhatTheBrokerDoesNotTakeEverMoreSeldom) {
  for (const char* name : {"one is too large, then silence", "one is refused, then silence"})
    EXPECT_LT(Line(DayOf(name), 1).play().inVain, 50) << name;
}

}  // namespace
