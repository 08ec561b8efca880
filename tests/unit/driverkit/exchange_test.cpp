#include "driverkit/devices/exchange.h"

#include <algorithm>
#include <deque>
#include <map>
#include <random>
#include <utility>

#include "driverkit/controls/underway.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/checksum.h"
#include "driverkit/line/frame.h"
#include "driverkit/line/modbusline.h"
#include "port.h"

namespace {

constexpr kit::SenderRules kRules{.tag = 2, .shortest = 4};
constexpr double kOffline = 30;
constexpr int kControl = 0xFF;  // in place of a reading's register

// A master of Modbus devices with a second to answer.
class Master : public OnePort {
 protected:
  Master() { velox.Retry = 0; }

  void queue(const std::string& request, int buffer = kit::kPoll) {
    const std::vector<BYTE> bytes = Unhex(request);
    kit::Frame frame;
    const bool control = buffer == kit::kCommand && !awaited;
    frame.u8(bytes[0]).u8(control ? BYTE{kControl} : bytes[3]);
    frame.bytes(bytes).u16le(kit::ModbusCRC(bytes));
    PutPollCmdToBuf(kPort, buffer, 0, frame.data(), static_cast<int>(frame.size()), kPort);
  }
  // What leaves now, without its check sum.
  std::string tick() {
    const auto wrap = [this](kit::Command& command, ByteWriter& line) {
      asked = {command.tag[0], command.tag[1]};
      const bool control = asked.second == kControl;
      command.once = control;
      command.repeats = awaited ? 2 : 0;
      command.waits = control ? kit::kControlWaits : 0;
      exchange.leaves(kPort, command,
                      {.device = asked.first,
                       .request = asked.second,
                       .reads = !control && !events,
                       .control = control,
                       .shows = kit::ModbusShownTo(command.frame),
                       .probe = oneLength ? nullptr : kit::ModbusProbe},
                      TimeEx2(), kOffline);
      line.bytes(command.frame);
    };
    kit::SendNext(kPort, TimeEx2(), kRules, wrap,
                  {.lost = [this](const kit::Command&) { lost(); }});
    const std::string sent = Sent();
    return sent.substr(0, sent.size() - std::min<std::size_t>(sent.size(), 6));
  }
  // Whether the reply was used.
  bool hear(const std::string& reply, int number = -1) {
    bool used = false;
    const auto use = [&] {
      used = true;
      kit::Answered(kPort);
    };
    exchange.hears(kPort, kit::ModbusShownBy(Unhex(reply)), TimeEx2(), use, number);
    return used;
  }
  virtual void lost() {}

  kit::Exchange exchange;
  bool oneLength = false;       // nothing else may be asked
  bool events = false;          // are asked for, and no values
  bool awaited = false;         // by somebody who would be told that it has failed
  std::pair<int, int> asked{};  // a device, and its register
};

class Conversation : public Master {
 protected:
  std::string ask(const std::string& request, int buffer = kit::kPoll) {
    queue(request, buffer);
    return tick();
  }
  std::string after(double seconds) {
    AdvanceTestClock(seconds);
    return tick();
  }
};

TEST_F(Conversation, ALateAnswerIsntTheNextOnes) {
  EXPECT_EQ(ask("01 03 00 00 00 02"), "01 03 00 00 00 02");
  EXPECT_EQ(after(1), "");
  EXPECT_EQ(ask("01 03 00 02 00 02"), "01 03 00 02 00 01");  // its answer has another length
  AdvanceTestClock(0.5);
  EXPECT_FALSE(hear("01 03 04 00 00 00 01"));
  EXPECT_EQ(after(1.2), "");  // the device is still at work
  EXPECT_FALSE(hear("01 03 02 00 02"));
  EXPECT_EQ(after(0), "01 03 00 02 00 02");
  EXPECT_EQ(after(2.9), "");  // it has shown that it needs the time
  EXPECT_TRUE(hear("01 03 04 00 02 00 03"));
}

TEST_F(Conversation, AProbeLooksLikeNothingThatIsOpen) {
  ask("01 01 00 00 00 08");
  EXPECT_EQ(after(1), "");
  EXPECT_EQ(ask("01 01 00 10 00 05"), "01 01 00 10 00 09");  // bits come in bytes
  EXPECT_EQ(after(1), "");
  EXPECT_EQ(ask("01 01 00 20 00 10"), "01 01 00 20 00 11");
}

// It answers no probe, so in the end the reading itself leaves, and then silence tells.
TEST_F(Conversation, ADeviceMayKnowOneLengthOnly) {
  ask("01 03 00 00 00 02");
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(after(1), "");
    EXPECT_EQ(ask("01 03 00 02 00 02"), "01 03 00 02 00 01");
  }
  EXPECT_EQ(after(1), "");
  EXPECT_EQ(ask("01 03 00 02 00 02"), "01 03 00 02 00 02");
  EXPECT_FALSE(hear("01 03 04 00 02 00 03"));  // or that of the first one
}

// Each other length would cost its neighbours a wait.
TEST_F(Conversation, ASensorIsSoonAskedForItsOwnLengthAlone) {
  ask("01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 03 04 00 00 00 01"));
  after(0.1);
  ask("01 03 00 00 00 02");
  int inVain = 0;
  for (int turn = 0; turn < 40; ++turn) {
    EXPECT_EQ(after(1), "");
    const bool own = ask("01 03 00 00 00 02").ends_with("02");
    EXPECT_EQ(own && hear("01 03 04 00 00 00 01"), own);
    inVain += !own;
  }
  EXPECT_LE(inVain, 6);
}

TEST_F(Conversation, ADeviceThatWasNeverHeardIsAskedForItsOwnLength) {
  ask("01 03 00 00 00 02");
  EXPECT_EQ(after(1), "");
  EXPECT_EQ(after(180), "");
  EXPECT_EQ(ask("01 03 00 02 00 02"), "01 03 00 02 00 02");
}

// On TCP.
TEST_F(Conversation, RequestsHaveNumbersBehindAnUnansweredOne) {
  velox.Retry = 1;
  ask("01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 03 04 00 00 00 01", 0));
  after(0.1);
  ask("01 03 00 00 00 02");
  EXPECT_EQ(after(1.1), "01 03 00 00 00 02");
  EXPECT_EQ(exchange.number(), 0) << "a copy has the same";
  EXPECT_TRUE(hear("01 03 04 00 00 00 01", 0));
  after(0.1);
  ask("01 05 00 00 FF 00", kit::kCommand);
  EXPECT_EQ(exchange.number(), 1);
  EXPECT_TRUE(hear("01 05 00 00 FF 00", 0)) << "some repeat none";
}

// Nobody but the breaker that was told can have sent it, and it comes once.
TEST_F(Conversation, AnotherDevicesNumberDoesntTakeAControlsEcho) {
  ask("02 05 00 00 FF 00", kit::kCommand);
  for (int i = 0; i < 4; ++i) after(1.1);
  ask("01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 03 04 00 00 00 01", exchange.number()));
  after(0.1);
  EXPECT_EQ(ask("01 05 00 00 FF 00", kit::kCommand), "01 05 00 00 FF 00");
  EXPECT_TRUE(hear("01 05 00 00 FF 00", 0)) << "some repeat those of readings only";
}

// However many registers a device brings: what it has answered isn't kept for later.
TEST_F(Conversation, AnAnswerOfAnyLengthIsNoLongerOwed) {
  ask("01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 03 06 00 00 00 01 00 02", 0));
  EXPECT_FALSE(exchange.owes(1, 0));
}

// Also one whose numbers are always those of the requests before.
TEST_F(Conversation, NoNumberMakesADeviceDeaf) {
  ask("01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 03 04 00 00 00 01", 0));
  after(0.1);
  ask("01 03 00 00 00 02");
  after(1.1);
  int used = 0;
  for (int turn = 0, before = 0; turn < 40; ++turn) {
    ask(turn % 2 == 0 ? "01 03 00 02 00 03" : "01 03 00 00 00 02");
    const int number = exchange.number();
    used += hear(asked.second == 0 ? "01 03 04 00 00 00 01" : "01 03 06 00 00 00 01 00 02",
                 std::exchange(before, number));
    for (int i = 0; i < 4; ++i) after(1.1);
  }
  EXPECT_GT(used, 30);
}

// For minutes, each answer comes when two others have been asked for.
TEST_F(Conversation, ASlowLinesAnswersKeepTheirNumbers) {
  struct Owed {
    int number, address, bytes;
  };
  std::deque<Owed> owed;
  int wrong = 0;
  for (int turn = 0; turn < 60; ++turn) {
    std::string left = ask("01 03 00 0" + std::to_string(turn % 5 * 2) + " 00 02");
    for (int i = 0; i < 4; ++i, left = after(1.1)) {
      if (!left.empty()) owed.push_back({exchange.number(), asked.second, 2 * Unhex(left)[5]});
      if (owed.size() <= 2) continue;
      const auto [number, address, bytes] = owed.front();
      owed.pop_front();
      wrong += hear("01 03 0" + std::to_string(bytes), number) && address != asked.second;
    }
  }
  EXPECT_EQ(wrong, 0);
}

// They may be gone once they are read.
TEST_F(Conversation, EventsLeaveBehindAProbeOfTheLastReading) {
  ask("01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 03 04 00 00 00 01"));
  EXPECT_EQ(after(0.1), "");
  ask("01 03 00 00 00 02");
  EXPECT_EQ(after(1), "");
  events = true;
  EXPECT_EQ(ask("01 03 00 10 00 02"), "01 03 00 00 00 01");
  EXPECT_FALSE(hear("01 03 02 00 02"));
  EXPECT_EQ(after(0), "01 03 00 10 00 02");
  EXPECT_EQ(after(1), "");
  EXPECT_EQ(ask("01 06 00 10 00 02"), "01 06 00 10 00 02") << "a write has none";
  EXPECT_EQ(after(1), "");
  awaited = true;
  EXPECT_EQ(ask("01 03 00 20 00 02"), "") << "nor has what shows whether a setting is in force";
}

// Its answer might be one that the link has held back, and then nobody would use the events.
TEST_F(Conversation, EventsAreNotAskedForWhileTheDeviceSaysNothing) {
  ask("01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 03 04 00 00 00 01"));
  events = true;
  for (int i = 0; i < 400; ++i) {
    if (CheckPollCmdBufEmpty(kPort)) {
      events = !events;
      queue(events ? "01 03 00 10 00 02" : "01 03 00 00 00 02");
    }
    ASSERT_NE(after(0.1), "01 03 00 10 00 02") << "in turn " << i;
  }
}

// Answers with other functions show no length, so nothing tells them apart but the time.
TEST_F(Conversation, NorDoesWhatTheLinkHasHeldBackPassForEvents) {
  ask("01 14 00 00 00 02");
  EXPECT_TRUE(hear("01 14 02 00 01"));
  ask("01 14 00 00 00 02");
  EXPECT_EQ(after(1), "");
  events = true;
  EXPECT_EQ(ask("01 14 00 10 00 02"), "");
  EXPECT_EQ(after(4), "01 14 00 10 00 02");
  EXPECT_FALSE(hear("01 14 02 00 01"));
}

// Behind a silence, too: nobody would ask for it again.
TEST_F(Conversation, WhatAHostHasAskedForReachesIt) {
  ask("01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 03 04 00 00 00 01"));
  EXPECT_EQ(after(0.1), "");
  ask("01 03 00 00 00 02");
  EXPECT_EQ(after(1), "");
  events = awaited = true;
  EXPECT_EQ(ask("01 03 00 64 00 02", kit::kCommand), "");
  EXPECT_EQ(after(9), "01 03 00 64 00 02");
  EXPECT_TRUE(hear("01 03 04 00 07 00 08"));
}

TEST_F(Conversation, ADeviceMayAnswerForItsEventsOnly) {
  ask("01 03 00 00 00 02");
  EXPECT_EQ(after(1), "");
  events = true;
  EXPECT_EQ(ask("01 03 00 10 00 02"), "");
  EXPECT_EQ(after(4), "01 03 00 10 00 02");
  EXPECT_TRUE(hear("01 03 04 00 02 00 03"));
}

TEST_F(Conversation, WithoutAProbeAReadingWaitsForSilence) {
  oneLength = true;
  ask("01 03 00 00 00 02");
  EXPECT_EQ(after(1), "");
  EXPECT_EQ(ask("01 03 00 02 00 02"), "01 03 00 02 00 02");  // it may be gone
  EXPECT_FALSE(hear("01 03 04 00 00 00 01"));
  EXPECT_EQ(after(0), "01 03 00 02 00 02");
  AdvanceTestClock(0.1);
  EXPECT_TRUE(hear("01 03 04 00 02 00 03"));  // whichever of the two it answers
  EXPECT_EQ(ask("01 03 00 00 00 02"), "");
  EXPECT_EQ(after(3.9), "");
  EXPECT_EQ(after(0.2), "01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 03 04 00 00 00 01"));
}

// The answer to the second copy gets lost, so the third one's comes late.
TEST_F(Conversation, ALostAnswerIsNoSilence) {
  oneLength = true;
  velox.Retry = 2;
  EXPECT_EQ(ask("01 03 00 00 00 02"), "01 03 00 00 00 02");
  for (int copies = 0; copies < 2; ++copies) EXPECT_EQ(after(1.1), "01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 03 04 00 00 00 01"));
  EXPECT_EQ(ask("01 03 00 02 00 02"), "");
  EXPECT_EQ(after(6.9), "");
  EXPECT_EQ(after(0.2), "01 03 00 02 00 02");
}

TEST_F(Conversation, NorIsALostAnswerToAProbe) {
  ask("01 03 00 00 00 02");
  EXPECT_EQ(after(1), "");
  EXPECT_EQ(ask("01 03 00 02 00 02"), "01 03 00 02 00 01");
  EXPECT_EQ(after(0.5), "");
  EXPECT_FALSE(hear("01 03 04 00 00 00 01"));
  EXPECT_EQ(after(1.6), "01 03 00 02 00 02");
  for (int i = 0; i < 3; ++i) EXPECT_EQ(after(1), "");
  events = oneLength = true;
  EXPECT_EQ(ask("01 03 00 04 00 02"), "");
  EXPECT_EQ(after(3.9), "");
  EXPECT_EQ(after(0.2), "01 03 00 04 00 02");
}

// Nothing tells that each answer is the newest one's. A slow one wouldn't get its copy.
TEST_F(Conversation, ADeviceWithoutProbesIsQuickBehindALostAnswer) {
  oneLength = true;
  velox.Retry = 1;
  const std::string reading = "01 03 00 00 00 02";
  for (int lost = 0; lost < 2; ++lost) {
    EXPECT_EQ(ask(reading), reading);
    EXPECT_EQ(after(1.1), reading) << "lost answer " << lost;
    for (int i = 0; i < 10; ++i) {
      EXPECT_TRUE(hear("01 03 04 00 00 00 01"));
      EXPECT_EQ(after(1.5), "");
      EXPECT_EQ(ask(reading), reading);
    }
    EXPECT_TRUE(hear("01 03 04 00 00 00 01"));
    EXPECT_EQ(after(1.5), "");
  }
}

TEST_F(Conversation, ASlowDeviceBesideDeadOnesGetsItsTime) {
  int turns = 0;
  for (bool waits = false; !waits && turns < 10; ++turns)
    for (const char* device : {"01", "02", "03"}) {
      ask(device + std::string(" 03 00 00 00 02"));
      after(1.1);
      waits |= asked.first == 1 && !CheckPollCmdBufEmpty(kPort);
      while (!CheckPollCmdBufEmpty(kPort)) after(1.1);
    }
  EXPECT_EQ(turns, 3);
}

TEST_F(Conversation, AControlTakesItsOwnEcho) {
  ask("01 05 00 00 FF 00", kit::kCommand);
  for (int i = 0; i < kit::kControlWaits; ++i) EXPECT_EQ(after(1), "");
  EXPECT_EQ(ask("01 05 00 01 FF 00", kit::kCommand), "01 05 00 01 FF 00");
  EXPECT_FALSE(hear("01 05 00 00 FF 00"));
  EXPECT_TRUE(hear("01 05 00 01 FF 00"));
  ask("01 05 00 02 FF 00", kit::kCommand);
  EXPECT_TRUE(hear("01 85 02"));
}

TEST_F(Conversation, ADeviceMayAnswerWithALengthOfItsOwn) {
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(ask("01 03 00 00 00 02"), "01 03 00 00 00 02");
    EXPECT_TRUE(hear("01 03 06 00 00 00 01 00 02"));
    EXPECT_EQ(after(0.1), "");
  }
}

// Whichever of its requests is meant. Asked anew, it would keep its neighbours waiting.
TEST_F(Conversation, AGatewaysWordThatADeviceIsSilentEndsItsReading) {
  ask("01 03 00 00 00 02");
  EXPECT_EQ(after(1), "");
  EXPECT_EQ(ask("01 03 00 02 00 02"), "01 03 00 02 00 01");
  AdvanceTestClock(0.5);
  EXPECT_TRUE(hear("01 83 0B"));
  EXPECT_EQ(after(0), "");
  EXPECT_TRUE(CheckPollCmdBufEmpty(kPort));
  ask("01 03 00 00 00 02");
  after(2.9);
  EXPECT_FALSE(CheckPollCmdBufEmpty(kPort)) << "the next one has the time that it takes";
}

TEST_F(Conversation, ADeviceThatAGatewayCallsSilentStillOwesItsAnswer) {
  ask("01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 83 0B"));
  EXPECT_EQ(ask("01 03 00 02 00 02"), "01 03 00 02 00 01");
  EXPECT_FALSE(hear("01 03 04 00 00 00 01"));
  EXPECT_FALSE(hear("01 03 02 00 02"));
  EXPECT_EQ(after(0.5), "01 03 00 02 00 02");
  EXPECT_TRUE(hear("01 03 04 00 02 00 03"));
}

// Its answer comes behind the gateway's word each time.
TEST_F(Conversation, ADeviceSlowerThanItsGatewaysPatienceIsRead) {
  ask("01 03 00 00 00 02");
  AdvanceTestClock(0.5);
  EXPECT_TRUE(hear("01 83 0B"));
  EXPECT_EQ(ask("01 03 00 02 00 02"), "01 03 00 02 00 01");
  AdvanceTestClock(0.2);
  EXPECT_FALSE(hear("01 03 04 00 00 00 01"));
  for (const char* answer : {"01 03 02 00 02", "01 03 04 00 02 00 03"}) {
    AdvanceTestClock(0.5);
    EXPECT_FALSE(hear("01 83 0B"));
    EXPECT_EQ(after(0.1), "");
    EXPECT_EQ(hear(answer), answer[7] == '4') << answer;
    tick();
  }
}

// A line whose replies name nobody.
class Anonymous : public Conversation {
 protected:
  Anonymous() { exchange = kit::Exchange(true); }
};

// Each copy has three answer times, and an operator's order waits for its end.
TEST_F(Anonymous, WhatWasLostWithItsCopiesLeavesOnceFromThenOn) {
  velox.Retry = 3;
  const auto waits = [this] {
    ask("02 03 00 00 00 02");
    int seconds = 0;
    for (; !CheckPollCmdBufEmpty(kPort) && seconds < 20; ++seconds) after(1.01);
    return seconds;
  };
  EXPECT_EQ(waits(), 4 * 3);
  EXPECT_EQ(waits(), 3);
  for (const char* request : {"02 03 00 00 00 02", "03 03 00 00 00 02"}) {
    if (ask(request).empty()) after(4.1);
    AdvanceTestClock(0.1);
    EXPECT_TRUE(hear("02 03 04 00 00 00 01"));
    EXPECT_EQ(after(0.1), "");
  }
  EXPECT_EQ(waits(), 4 * 3);
}

// Device 3 answers while the late reply of device 2 is on its way.
TEST_F(Anonymous, ALateReplyIsntTheNextDevices) {
  ask("02 03 00 00 00 02");
  for (int i = 0; i < 3; ++i) EXPECT_EQ(after(1.02), "");
  EXPECT_EQ(ask("03 03 00 00 00 02"), "03 03 00 00 00 02");
  EXPECT_FALSE(hear("03 03 04 00 00 00 03")) << "it may be that of device 2";
  EXPECT_EQ(after(0.1), "");
  EXPECT_FALSE(hear("02 03 04 00 00 00 02"));
  EXPECT_EQ(after(0.1), "03 03 00 00 00 02") << "both have answered";
  EXPECT_TRUE(hear("03 03 04 00 00 00 03"));
}

// Somebody writes an output now and then. What answers that settles nothing else.
TEST_F(Anonymous, AReadingDoesntWaitForTheEndOfTheOrders) {
  const std::string lost = "02 03 00 00 00 02", other = "03 03 00 00 00 02";
  const std::string order = "02 05 00 00 FF 00";
  ask(lost);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(after(1.02), "");
  EXPECT_EQ(ask(other), other);
  EXPECT_FALSE(hear("03 03 04 00 00 00 03")) << "it may be that of the lost one";
  int orders = 0;
  for (std::string sent; sent != other && orders < 20; ++orders) {
    EXPECT_EQ(ask(order, kit::kCommand), order);
    AdvanceTestClock(0.1);
    EXPECT_TRUE(hear(order));
    sent = after(1.5);
  }
  EXPECT_EQ(orders, 3);
}

// It takes more than three answer times, so that only its copies are answered in time.
TEST_F(Anonymous, ASlowDeviceThatIsBackHasItsCopiesAgain) {
  velox.Retry = 1;
  const std::string slow = "02 03 00 00 00 02", other = "03 03 00 00 00 02";
  for (const int waits : {6, 3}) {
    ask(slow);
    for (int i = 0; i < waits; ++i) after(1.02);
  }
  EXPECT_EQ(ask(other), other);
  EXPECT_FALSE(hear("03 03 04 00 00 00 03"));
  after(0.1);
  EXPECT_FALSE(hear("02 03 04 00 00 00 02")) << "late";
  EXPECT_EQ(after(4.1), other);
  for (int quick = 0; quick < 10; ++quick, ask(other)) EXPECT_TRUE(hear("03 03 04 00 00 00 03"));
  EXPECT_TRUE(hear("03 03 04 00 00 00 03"));
  EXPECT_EQ(ask(slow), slow);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(after(1.02), "");
  EXPECT_EQ(after(1.02), slow);
}

// It answers one after the other. Behind three slow answers each comes for a later request, and the
// first silence that would tell falls on a slow one.
TEST_F(Anonymous, ALineThatIsOneAnswerBehindCatchesUp) {
  std::deque<std::pair<double, int>> answers;  // when they come, and to what
  double ready = 0, wrong = 0;
  for (double now = 0, asks = 0; now < 60; now += kit::kTick, AdvanceTestClock(kit::kTick)) {
    if (!answers.empty() && answers.front().first <= now) {
      const int answered = answers.front().second;
      answers.pop_front();
      if (hear("02 03 04 00 00 00 01") && answered != asked.second) wrong = now;
    }
    kit::Settle(kPort, TimeEx2());
    if (CheckPollCmdBufEmpty(kPort))
      queue("02 03 00 0" + std::to_string((asked.second + 1) % 3) + " 00 01");
    if (tick().empty()) continue;
    ++asks;
    ready = std::max(ready, now) + ((asks >= 10 && asks < 13) || asks == 28 ? 5 : 0.1);
    answers.emplace_back(ready, asked.second);
  }
  EXPECT_LT(wrong, 30);
}

// Behind a lost answer somebody speaks twice a second, whatever he is asked.
TEST_F(Anonymous, ALineThatIsNeverQuietIsReadAllTheSame) {
  int asks = 0, last = 0;
  for (int ticks = 0; ticks < 4000; ++ticks, AdvanceTestClock(kit::kTick)) {
    if (ticks > 200 && (ticks % 16 == 0 || ticks == last + 3)) hear("02 03 04 00 00 00 01");
    kit::Settle(kPort, TimeEx2());
    if (CheckPollCmdBufEmpty(kPort)) queue("02 03 00 0" + std::to_string(asks % 3) + " 00 01");
    if (tick().empty()) continue;
    ++asks;
    last = ticks;
  }
  EXPECT_GT(last, 3800);
}

// Its probe would be refused, too.
TEST_F(Conversation, ARefusedReadingTellsNothingBeforeEvents) {
  ask("01 03 00 00 00 02");
  EXPECT_TRUE(hear("01 03 04 00 00 00 01"));
  ask("01 03 00 02 00 02");
  EXPECT_TRUE(hear("01 83 02"));
  ask("01 03 00 00 00 02");
  EXPECT_EQ(after(1), "");
  events = true;
  EXPECT_EQ(ask("01 03 00 10 00 02"), "01 03 00 00 00 01");
}

// Its answers to probes look like those that it owes since it was away.
TEST_F(Conversation, ADeviceMayAnswerAnyReadingWithTheSameLength) {
  for (int i = 0; i < 20; ++i) {
    ask(i % 2 == 0 ? "01 03 00 00 00 02" : "01 03 00 02 00 02");
    EXPECT_EQ(after(1), "");
  }
  queue("01 03 00 00 00 02");
  double waited = 0;
  while (waited < 60 && (tick().empty() || !hear("01 03 04 00 00 00 01"))) {
    AdvanceTestClock(0.1);
    waited += 0.1;
  }
  EXPECT_LT(waited, 12);
}

// It owes very many answers, so each refusal might be one of those. Its neighbours wait meanwhile.
TEST_F(Conversation, ADeviceMayComeBackLateAndRefuseOtherLengths) {
  for (int i = 0; i < 30; ++i) {
    ask("01 03 00 00 00 02");
    EXPECT_EQ(after(1), "");
  }
  std::map<double, std::string> answers;
  bool used = false;
  double waited = 0;
  for (; waited < 200 && !used; waited += 0.1) {
    if (CheckPollCmdBufEmpty(kPort)) queue("01 03 00 02 00 02");
    if (const std::string request = after(0.1); !request.empty())
      answers[waited + 1.3] = request.ends_with("02") ? "01 03 04 00 02 00 03" : "01 83 03";
    if (!answers.empty() && answers.begin()->first <= waited)
      used = hear(answers.extract(answers.begin()).mapped()) && answers.empty();
  }
  EXPECT_LT(waited, 30);
}

// It says nothing for 15 s, and then brings all requests at once. The relay's values and the number
// of its events are answered alike.
TEST_F(Conversation, ASilentLinkMayLoseNothing) {
  std::multimap<double, std::vector<BYTE>> answers;
  double ready = 0;
  int used = 0;
  events = true;
  for (double now = 0; now < 40; now += kit::kTick, AdvanceTestClock(kit::kTick)) {
    for (; !answers.empty() && answers.begin()->first <= now; answers.erase(answers.begin())) {
      const std::vector<BYTE>& reply = answers.begin()->second;
      if (!hear(Hex(reply))) continue;
      ASSERT_EQ(reply[4], asked.second) << "after " << now << " s";
      used += now > 25;
    }
    kit::Settle(kPort, TimeEx2());
    if (CheckPollCmdBufEmpty(kPort)) {
      events = !events;
      queue(events ? "01 03 00 10 00 01" : "01 03 00 00 00 01");
    }
    const std::vector<BYTE> request = Unhex(tick());
    if (request.empty()) continue;
    ready = std::max(ready, now > 5 && now < 20 ? 20 : now) + 0.065;
    const auto bytes = static_cast<BYTE>(2 * request[5]);
    std::vector<BYTE> reply{1, 3, bytes, 0, request[3]};
    reply.resize(3 + bytes);
    answers.emplace(ready, reply);
  }
  EXPECT_GT(used, 150);
}

// From that second on its answers take so long; 0: it is gone.
struct Pace {
  double from, takes;
};

struct Plant {
  const char* what;
  int devices;
  std::vector<Pace> first;  // of them; the others stay quick
  double age;               // of the values: seconds, on average, at most
  bool keeps = true;        // what comes while it is busy; else that is dropped
  double lost = 0;          // share of all answers
  int retry = 0;
  int ignored = -1;        // a register that the first one doesn't answer for
  bool oneLength = false;  // it answers no other reading than the usual ones
  bool controls = true;    // there are some; each answer to one settles what is before it
  bool events = false;     // how many there are is asked, and then for them
  double patience = 0;     // of a gateway, which then says that the device is silent
};

// Minutes in the life of a line. Each device has two readings that are answered alike, and gets a
// control now and then.
class Life : public Master {
 public:
  Life(const Plant& plant, unsigned seed) : plant_(plant), random_(seed) {
    velox.Retry = plant.retry;
    events = plant.events;
  }
  void TestBody() override {}

  // As the cycle wants them.
  int devices() const { return plant_.devices; }
  kit::DeviceWatch& watch(int i) { return units_[i].watch; }
  bool poll(int i) {
    ask(i, units_[i].next);
    if (!events) units_[i].next = kRegisters - units_[i].next;
    return true;
  }
  bool reread(kit::ReadBack&) { return false; }

  void live(double seconds) {
    for (double nextControl = 5; now_ < seconds; now_ += kit::kTick, AdvanceTestClock(kit::kTick)) {
      for (; !replies_.empty() && replies_.begin()->first <= now_; replies_.erase(replies_.begin()))
        take(replies_.begin()->second);
      if (plant_.controls && now_ > nextControl) {
        const auto device = static_cast<BYTE>(share() * plant_.devices);
        queue(Hex(std::vector<BYTE>{device, 5, 0, ++controls_, 0xFF, 0}), kit::kCommand);
        nextControl += 3 + share() * 4;
      }
      cycle_.tick(kPort, TimeEx2(), *this);
      if (const std::string frame = tick(); !frame.empty()) answer(Unhex(frame));
      look();
    }
  }

  int wrong = 0;   // looks at a valid value that is another one's
  int denied = 0;  // controls that were carried out and told as failed
  double age() const { return ages_ / looks_; }

 private:
  static constexpr int kRegisters = 2;  // of a reading: its place, and the time
  struct Value {
    int place = -1;
    double time = 0;
  };
  struct Unit {
    kit::DeviceWatch watch;
    int next = 0;
    double busy = 0;  // until then
    std::map<int, Value> values;
  };

  double share() { return static_cast<double>(random_() % 10000) / 1e4; }

  void ask(int device, int place) {
    const int registers = kRegisters + (events && place > 0 ? 1 : 0);
    queue(Hex(std::vector<BYTE>{static_cast<BYTE>(device), 3, 0, static_cast<BYTE>(place), 0,
                                static_cast<BYTE>(registers)}));
  }

  void lost() override {
    cycle_.roll.missed(asked.first);
    denied += asked.second == kControl && std::exchange(operated_, false);
  }

  void answer(std::vector<BYTE> frame) {
    Unit& unit = units_[frame[0]];
    const bool first = frame[0] == 0, reads = frame[1] == 3;
    double takes = 0.06;
    for (const Pace& pace : plant_.first)
      if (first && pace.from <= now_) takes = pace.takes;
    const double ready = std::max(unit.busy, now_) + takes;
    if (plant_.patience > 0 && reads && ready > now_ + plant_.patience)
      replies_.emplace(now_ + plant_.patience, std::vector<BYTE>{frame[0], 0x83, 0x0B});
    if (takes == 0 || (unit.busy > now_ && !plant_.keeps)) return;
    if (first && reads &&
        (frame[3] == plant_.ignored || (plant_.oneLength && frame[5] != kRegisters)))
      return;
    unit.busy = ready;
    if (share() < plant_.lost) return;
    operated_ = !reads;
    if (reads) {
      const int time = static_cast<int>(now_ * 10), length = 2 * frame[5];
      frame = {frame[0],
               3,
               static_cast<BYTE>(length),
               0,
               frame[3],
               static_cast<BYTE>(time >> 8),
               static_cast<BYTE>(time)};
      frame.resize(3 + length);
    }
    replies_.emplace(unit.busy, frame);
  }

  void take(const std::vector<BYTE>& reply) {
    if (reply[0] != asked.first) return;  // nobody listens to it now
    if (kit::IsFromGateway(reply)) {
      if (hear(Hex(reply))) cycle_.roll.missed(reply[0]);
      return;
    }
    Unit& unit = units_[reply[0]];
    cycle_.answered(TimeEx2(), reply[0], unit.watch);
    const int place = asked.second;
    if (!hear(Hex(reply)) || place == kControl) return;
    unit.values[place] = {reply[4], (reply[5] << 8 | reply[6]) / 10.0};
    if (events && place == 0) ask(reply[0], kRegisters);
  }

  void look() {
    for (auto& [i, unit] : units_) {
      if (!unit.watch.online()) continue;
      for (const auto& [place, value] : unit.values) {
        wrong += value.place != place;
        ages_ += now_ - value.time;
        ++looks_;
      }
    }
  }

  const Plant plant_;
  std::mt19937 random_;
  kit::PollCycle cycle_;
  std::map<int, Unit> units_;
  std::multimap<double, std::vector<BYTE>> replies_;
  double now_ = 0;
  double ages_ = 0;
  int looks_ = 0;
  BYTE controls_ = 0;
  bool operated_ = false;  // the last one
};

TEST(Exchange, ShowsEachValueInItsOwnPlace) {
  const std::vector<Pace> kQuick = {{0, 0.06}};
  const Plant kPlants[] = {
      {"turns slow", 1, {{0, 0.06}, {20, 1.6}}, 4},
      {"one of two turns slow", 2, {{0, 0.06}, {20, 1.6}}, 3},
      {"one of four turns slow, and drops requests", 4, {{0, 0.7}, {20, 2.2}}, 4, false},
      {"one of four, and each copy is answered", 4, {{0, 0.06}, {20, 2.2}}, 5, true, 0, 2},
      {"one of two, slow for two seconds", 2, {{0, 0.7}, {20, 2.9}, {22, 0.7}}, 2},
      {"always slow", 3, {{0, 2.5}}, 5.5},
      {"comes back slower", 5, {{0, 0.06}, {20, 0}, {80, 1.6}}, 3.5},
      {"answers get lost", 2, kQuick, 1, true, 0.05},
      {"answers get lost, and requests are repeated", 2, kQuick, 1.3, true, 0.05, 3},
      {"ignores a reading", 2, kQuick, 0.5, true, 0, 0, 0},
      {"knows one length only", 2, kQuick, 1.6, true, 0.01, 0, -1, true},
      {"knows one length only, and gets no controls", 1, kQuick, 3, true, 0.01, 0, -1, true, false},
      {"only events are asked for, and one of two turns slow",
       2,
       {{0, 0.06}, {20, 2.5}},
       4,
       true,
       0,
       0,
       -1,
       false,
       false,
       true},
      {"one of two turns slow, and a gateway calls it silent",
       2,
       {{0, 0.06}, {20, 1.6}, {60, 0.06}},
       7,
       true,
       0,
       0,
       -1,
       false,
       false,
       false,
       0.5},
  };
  for (const Plant& plant : kPlants) {
    double age = 0;
    for (unsigned seed = 0; seed < 8; ++seed) {
      SCOPED_TRACE(plant.what);
      Life life(plant, seed);
      life.live(100);
      EXPECT_EQ(life.wrong, 0);
      EXPECT_EQ(life.denied, 0);
      age = std::max(age, life.age());
    }
    EXPECT_LT(age, plant.age) << plant.what;
  }
}

}  // namespace
