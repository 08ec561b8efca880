#include <gtest/gtest.h>

#include <map>

#include "conversation.h"

namespace {

const std::string kTwo = "1,1,1,10,2,1,2,2,ABC,XYZW,end";

TEST(Tds100, MetersTakeTurnsAndGoThroughTheirCodes) {
  PortBench port{"TDS100", kTwo};
  port.receive(Ascii("+9\r\n"));  // nobody was asked
  EXPECT_EQ(port.digital(0), 0);
  const std::pair<std::string, int> turns[] = {{"W1ABC", 0}, {"W2ABC", 2}, {"W1ABC", 0},
                                               {"W2ABC", 2}, {"W1XYZ", 1}, {"W2XYZ", 3},
                                               {"W1ABC", 0}};
  int value = 0;
  for (const auto& [request, point] : turns) {
    EXPECT_EQ(NextText(port, 0, 90ms), request + "\r\n");
    port.receive(Ascii(std::string(value % 2, '\xFF') + request + "\r\n"));  // the line's echo
    EXPECT_EQ(Next(port, 0, 300ms), "");
    port.receive(Ascii("+" + std::to_string(++value) + "m3\r\n"));
    EXPECT_EQ(port.analog(point), value);
    EXPECT_EQ(port.digital(point / 2), 1);
  }
}

TEST(Tds100, RepliesBecomeValues) {
  const std::pair<std::string, float> cases[] = {{"+1.250000E+01m3/h\r\n", 12.5f},
                                                 {"-1.250000E+01m3/h\r\n", -12.5f},
                                                 {"912.5\r\n", 12.5f},
                                                 {"\xFF\xFE-2.5m/s\r\n", -2.5f},
                                                 {"noise\r-2.5\r\n", -2.5f},
                                                 {"ERROR\r\n", 7},
                                                 {"+1E99\r\n", 7},
                                                 {"+1" + std::string(400, ' ') + "\r\n", 7}};
  for (const auto& [reply, value] : cases) {
    PortBench port{"TDS100", kTwo};
    port.setAnalog(0, 7);
    Next(port);
    for (const char c : reply) port.receive(Ascii({&c, 1}));
    EXPECT_EQ(port.analog(0), value) << reply;
  }
}

TEST(Tds100, AStandbyDoesNotTakeItsTwinsTrafficForItsOwnLastRequest) {
  PortBench port{"TDS100", kTwo};
  EXPECT_EQ(NextText(port), "W1ABC\r\n");
  port.receive(Ascii("+7\r\n"));
  SetSendRight(false);
  for (int tick = 0; tick < 100; ++tick) {
    port.run(30ms);
    port.receive(Ascii("W2XYZ\r\n+99\r\n"));
  }
  for (int i = 0; i < 4; ++i) EXPECT_EQ(port.analog(i), i == 0 ? 7 : 0) << i;
}

TEST(Tds100, AnAnswerHasThreeAnswerTimes) {
  PortBench port{"TDS100", kTwo};
  for (int round = 0; round < 5; ++round)
    for (const char meter : {'1', '2'}) {
      EXPECT_EQ(NextText(port).substr(0, 2), std::string("W") + meter);
      port.run(2700ms);
      port.receive(Ascii(std::string("+") + meter + "\r\n"));
      EXPECT_EQ(port.analog(meter == '1' ? 0 : 2), meter - '0');
    }
}

// Each reply would pass for that to the next request from then on.
TEST(Tds100, AReplyThatComesTooLateShiftsNoOthers) {
  PortBench port{"TDS100", kTwo};
  std::map<int, std::string> replies;  // by the time at which they come
  int asked = 0;
  for (int ms = 0; ms < 30'000; ms += 10) {
    port.run(10ms);
    const std::string request = TextOfHex(port.sent());
    // Each meter says its number.
    if (!request.empty()) replies[ms + (++asked == 50 ? 3110 : 200)] = request.substr(1, 1);
    if (replies.contains(ms)) port.receive(Ascii("+" + replies[ms] + "\r\n"));
  }
  for (int i = 0; i < 4; ++i) EXPECT_EQ(port.analog(i), 1 + i / 2) << i;
}

// A copy with a wrong bit isn't the answer, or the answer would be the next meter's.
TEST(Tds100, AConverterMaySpoilWhatItGivesBack) {
  PortBench port{"TDS100", kTwo};
  for (int asked = 0; asked < 70; ++asked) {
    std::string copy;
    for (int wait = 0; copy.empty() && wait < 100; ++wait) copy = NextText(port);
    const std::string value = copy.substr(1, 1);  // each meter says its number
    if (asked % 10 == 9) copy[asked / 10] ^= 1;
    port.receive(Ascii(copy));
    port.run(90ms);
    port.receive(Ascii("+" + value + "m3\r\n"));
    for (int i = 0; i < 4; ++i)
      ASSERT_TRUE(port.analog(i) == 1 + i / 2 || (asked < 10 && port.analog(i) == 0))
          << i << " behind " << asked;
  }
}

TEST(Tds100, ItemsBecomeRequests) {
  const std::pair<std::string, std::string> cases[] = {{"1,12,1,AB", "57 3C 41 42 00 0D 0A"},
                                                       {"1,0,0,DI+", "57 31 44 49 2B 0D 0A"},
                                                       {"0,1,1,DQH", ""},
                                                       {"1,1", ""}};
  for (const auto& [items, request] : cases) {
    PortBench port{"TDS100", "0,0,1,," + items + ",end"};
    EXPECT_EQ(Next(port), request) << items;
  }
}

TEST(Tds100, ASilentMeterRestsButOneThatLacksACodeStaysOnline) {
  PortBench port{"TDS100", kTwo};
  const auto serve = [&](int requests, bool secondIsThere) {
    std::map<char, int> asked;
    for (int i = 0; i < requests; ++i) {
      std::string request;
      while (request.empty()) request = NextText(port);
      ++asked[request.at(1)];
      if (request[1] == '1' || (secondIsThere && request[2] == 'A')) port.receive(Ascii("+1\r\n"));
    }
    return asked['2'];
  };
  EXPECT_GE(serve(20, true), 8);
  EXPECT_EQ(port.digital(1), 1);
  EXPECT_LE(serve(100, false), 3);
  EXPECT_EQ(port.digital(1), 0);
  EXPECT_EQ(port.ai(2).AiState, 0);
  EXPECT_EQ(port.ai(1).AiState, 1);
  serve(350, true);  // more than two rests of 10 s
  EXPECT_EQ(port.digital(1), 1);
  EXPECT_EQ(port.ai(2).AiState, 1);
}

}  // namespace
