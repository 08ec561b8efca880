/*
 * Plays the supply's end of the line against the driver UPS_EK3 and reads back the points that the
 * driver fills. The tests feed replies, or leave them out, and then check values, their validity
 * in AiState and DiState, and the query that follows. Waiting in NextText, Next and run moves the
 * bench's time, so the order of calls in a test is also its timing. The fifth setting picks the
 * set of queries: 0 gives QGS, QBV, Q3PV and Q3OV, 1 gives those that begin with ^P, and either
 * set goes round in a fixed order.
 */
#include <gmock/gmock.h>

#include <map>

#include "conversation.h"

namespace {

using testing::ElementsAre;

// Some columns are odd on purpose: 50.7 is read as 50, ---.- gives no value, and in the flags the
// letter counts as 0 while 9 and 2 count as 1.
const std::string kStatus =
    "(220.2 50.0 219.5 50.7 003.5 028 370.0 371.5 241.0 ---.- 031.5 10a900000012\r";

std::vector<float> Analogs(const PortBench& port, int first, int count) {
  std::vector<float> values;
  for (int i = 0; i < count; ++i) values.push_back(port.analog(first + i));
  return values;
}

std::string Flags(const PortBench& port) {
  std::string flags;
  for (int i = 0; i < 12; ++i) flags += std::to_string(port.digital(i));
  return flags;
}

// The 300 ms of silence show that the driver awaits its reply before it asks again. The reply then
// comes one character at a time, so a line has to be put together over many calls.
void Answer(PortBench& port, const std::string& query, const std::string& reply) {
  EXPECT_EQ(NextText(port, 0, 90ms), query);
  EXPECT_EQ(Next(port, 0, 300ms), "");
  for (const char c : reply) port.receive(Ascii({&c, 1}));
}

TEST(UpsEk3, ThePlainSetIsReadByColumns) {
  PortBench port{"UPS_EK3", "1,20,,,0,end"};
  Answer(port, "QGS\r", kStatus);
  // The noise has a bracket of its own, so reading must start anew at the last one.
  Answer(port, "QBV\r", "Z(x(026.5 02 01 068 255\r");
  Answer(port, "Q3PV\r", "(220.1 220.2 220.3 380.9 380.5 381.6\r");
  Answer(port, "Q3OV\r", "(230.1 230.2 230.3 390.9 390.5 391.6\r");
  EXPECT_THAT(Analogs(port, 0, 11),
              ElementsAre(220.2f, 50, 219.5f, 50, 3.5f, 28, 370, 371.5f, 241, 0, 31.5f));
  EXPECT_EQ(port.ai(8).AiState, 1);
  EXPECT_EQ(port.ai(9).AiState, 0);  // it doesn't have that one
  EXPECT_THAT(Analogs(port, 11, 5), ElementsAre(26.5f, 2, 1, 68, 255));
  EXPECT_THAT(Analogs(port, 16, 6), ElementsAre(220.1f, 220.2f, 220.3f, 380, 380.5f, 381));
  EXPECT_THAT(Analogs(port, 22, 6), ElementsAre(230.1f, 230.2f, 230.3f, 390, 390.5f, 391));
  EXPECT_EQ(Flags(port), "100100000011");
  EXPECT_EQ(NextText(port), "QGS\r");
}

TEST(UpsEk3, ThePrefixedSetIsReadByItems) {
  PortBench port{{BenchPort{.protocol = "UPS_EK3", .settings = "0,0,,,1,end", .analogs = 40}}};
  Answer(port, "^P005Q3GS\r",
         "^D0601,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,011000000011,7^9\r");
  // The two characters before the carriage return are no part of the last item: 2.599 is read as
  // 2.5, -3299 as -32 and 4299 as 42.
  Answer(port, "^P004QBV\r", "Z^D0091,,2.599\r");
  Answer(port, "^P004Q3Y\r", "^D00931,-3299\r");
  Answer(port, "^P005Q3LD\r", "^D00941,4299\r");
  EXPECT_THAT(Analogs(port, 17, 5), ElementsAre(18, 19, 1, 2.5f, 0));
  EXPECT_THAT(Analogs(port, 27, 9), ElementsAre(31, -32, 0, 0, 0, 0, 0, 41, 42));
  // The twelfth flag arrives as 1 and yet stays 0 in this set.
  EXPECT_EQ(Flags(port), "011000000010");
}

TEST(UpsEk3, WhatALineLacksStaysAsItWas) {
  // Each line follows a full status in the same call. The first is taken for the columns that it
  // has; the others change nothing.
  const std::pair<std::string, float> cases[] = {{"(111.1 49.0 1\r", 111.1f},
                                                 {"(111.1 49\r", 220.2f},
                                                 {"Z#111.1 49.0 1\r", 220.2f},
                                                 {"(" + std::string(400, '1') + "\r", 220.2f}};
  for (const auto& [line, voltage] : cases) {
    PortBench port{"UPS_EK3", "0,0,,,0,end"};
    port.receive(Ascii(kStatus + line));
    EXPECT_EQ(port.analog(0), voltage) << line;
    EXPECT_EQ(port.analog(10), 31.5f) << line;
    EXPECT_EQ(Flags(port), "100100000011") << line;
  }
}

TEST(UpsEk3, WhatTheSupplyTellsNoMoreTurnsInvalid) {
  PortBench port{"UPS_EK3", "1,20,10,,0,end"};
  std::map<std::string, std::string> replies = {{"QGS\r", kStatus},
                                                {"QBV\r", "(026.5 02 01 068 255\r"},
                                                {"Q3PV\r", "(220.1 220.2 220.3\r"},
                                                {"Q3OV\r", "(230.1 230.2 230.3\r"}};
  const auto serve = [&] {
    // Enough for ten rounds of the four queries. A query that isn't in the table makes at() throw.
    for (int i = 0; i < 40; ++i) {
      port.receive(Ascii(replies.at(NextText(port))));
      port.run(500ms);
    }
    return std::vector<int>{port.ai(0).AiState, port.ai(3).AiState, port.di(0).DiState,
                            port.ai(11).AiState, port.ai(16).AiState};
  };
  EXPECT_THAT(serve(), ElementsAre(1, 1, 1, 1, 1));
  // Analog 0 still has its column, while analog 3 and the flags have lost theirs.
  replies["QGS\r"] = "(220.2 50.0 219.5\r";
  replies["QBV\r"] = "(NAK\r";
  EXPECT_THAT(serve(), ElementsAre(1, 0, 0, 0, 1));
}

TEST(UpsEk3, AReplyHasThreeAnswerTimes) {
  PortBench port{"UPS_EK3", "1,20,,,0,end"};
  for (int round = 0; round < 3; ++round) {
    ASSERT_EQ(NextText(port, 0, 90ms), "QGS\r");
    EXPECT_EQ(Next(port, 0, 2800ms), "");
    port.receive(Ascii(kStatus));
    EXPECT_FLOAT_EQ(port.analog(0), 220.2f);
    for (const char* query : {"QBV\r", "Q3PV\r", "Q3OV\r"}) {
      ASSERT_EQ(NextText(port, 0, 90ms), query);
      EXPECT_EQ(Next(port, 0, 2800ms), "");
      port.receive(Ascii("(026.5 02 01 068 255\r"));
    }
    EXPECT_FLOAT_EQ(port.analog(11), 26.5f);
  }
}

TEST(UpsEk3, ASpoiltCopyOfAQueryIsNoReply) {
  PortBench port{"UPS_EK3", "0,0,,,1,end"};
  for (const std::string query : {"^P005Q3GS\r", "^P004QBV\r", "^P004Q3Y\r", "^P005Q3LD\r"})
    Answer(port, query, query + "^D0091,2,399\r");
  // One letter differs. Taken for a reply, this line would bring the next query within the second.
  Answer(port, "^P005Q3GS\r", "^P005Q3GR\r");
  EXPECT_EQ(Next(port, 0, 1s), "");
}

TEST(UpsEk3, ASupplyMayRepeatAQueryThatItDoesntKnow) {
  PortBench port{{BenchPort{.protocol = "UPS_EK3", .settings = "0,0,,,1,end", .analogs = 40}}};
  for (int turn = 0; turn < 40; ++turn) {
    const std::string query = NextText(port, 0, 9s);
    port.receive(Ascii(query == "^P004QBV\r" ? query : "^D0091,2,399\r"));
  }
  EXPECT_EQ(port.ai(0).AiState + port.ai(27).AiState + port.ai(34).AiState, 3);
}

TEST(UpsEk3, ASilentSupplyGoesOfflineAndAStandbyHearsNothing) {
  PortBench port{"UPS_EK3", "1,20,10,,0,end"};
  Answer(port, "QGS\r", kStatus);
  port.run(9900ms);
  // Digital 19 tells whether the supply is online. The third setting allows ten seconds of
  // silence, so it holds at 9.9 s and has dropped at 10.1 s, though it remains valid itself.
  EXPECT_EQ(port.digital(19), 1);
  port.run(200ms);
  EXPECT_EQ(port.digital(19), 0);
  EXPECT_EQ(port.ai(10).AiState + port.di(11).DiState, 0);
  EXPECT_EQ(port.di(19).DiState, 1);
  SetSendRight(false);
  port.receive(Ascii(kStatus));
  EXPECT_EQ(port.digital(19), 0);
  SetSendRight(true);
  port.receive(Ascii(kStatus));
  EXPECT_EQ(port.digital(19), 1);
}

TEST(UpsEk3, WhatItSaysUnaskedIsLostWithTheRest) {
  PortBench port{"UPS_EK3", "1,20,10,,0,end"};
  // Nothing has been asked yet, so the ten seconds have to count from this line too.
  port.receive(Ascii(kStatus));
  EXPECT_EQ(port.ai(0).AiState, 1);
  port.run(12s);
  EXPECT_EQ(port.ai(0).AiState, 0);
}

}  // namespace
