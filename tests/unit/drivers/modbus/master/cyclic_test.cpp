// Set points and orders that a master writes all the time, faster than the line takes them.
#include <gmock/gmock.h>

#include "route/bysource.h"
#include "route/commands.h"
#include "unit/drivers/modbus/line.h"

namespace {

TEST(ModbusCyclicSetPoints, LeaveEveryOtherTurnToTheRequestsAndTheNewestValueToTheDevice) {
  constexpr int kSetPoints = 20;
  for (const bool tcp : {false, true}) {
    SCOPED_TRACE(tcp);
    Master line("20,AOCTL,6,101,1,0,20\r\n1,YCCMD,3,0,1", {{}}, {.sequence = "a", .tcp = tcp},
                {.analogs = 64, .setpoints = kSetPoints, .retry = 1});
    const std::string reply = tcp ? Tcp("01 03 02 00 00") : Rtu("01 03 02 00 00");
    EXPECT_NE(line.request(), "");
    line.receive(reply);
    int reads = 0, writes = 0, oldest = 0;
    bool unanswered = false;
    for (int turn = 0; turn < 3000; ++turn) {
      const int value = turn / 10;
      if (turn % 10 == 0)
        for (int i = 1; i <= kSetPoints; ++i) SetByNumber(0, i, static_cast<float>(value));
      line.run(10ms);
      const std::string sent = line.sent();
      if (sent.empty()) continue;
      const std::vector<BYTE> bytes = FromHex(sent);
      const kit::Bytes frame = kit::Bytes(bytes).subspan(tcp ? 6 : 0);
      ++(frame[1] == 3 ? reads : writes);
      const bool repeated = std::exchange(unanswered, false);
      if (frame[1] == 6 && !repeated) oldest = std::max(oldest, value - (frame[4] << 8 | frame[5]));
      unanswered = writes == 50 && frame[1] == 6;
      if (unanswered) continue;
      line.receive(frame[1] == 3 ? reply : sent);
    }
    EXPECT_GT(writes, 100);
    EXPECT_GT(reads, writes * 3 / 4);
    EXPECT_GT(writes, reads * 3 / 4);
    EXPECT_LE(oldest, 1);  // tenths of a second
  }
}

// A round of this line takes more than the time in which a value has to come again.
TEST(ModbusCyclicSetPoints, AreNoReadingsThatBringNothing) {
  constexpr int kMeters = 40;
  std::vector<MeterLine> meters;
  for (int address = 1; address <= kMeters; ++address) meters.push_back({.address = address});
  Master line("1,AOCTL,6,101,1,0,1\r\n1,YCCMD,3,0,1", meters, {.sequence = "a"},
              {.analogs = kMeters, .setpoints = kMeters});
  for (int frames = 0; frames < 3 * kMeters; ++frames) {
    if (frames % 4 == 3) SetByNumber(0, 1, 7);
    const std::string request = line.request();
    line.run(800ms);
    line.receive(request.substr(3, 2) == "03" ? Rtu(request.substr(0, 5) + " 02 00 00") : request);
    if (frames > 1) {
      ASSERT_EQ(line.ai(1).AiState, 1) << frames;  // the set point is of the second meter
    }
  }
}

// Two relays that close with one write and are released with the next, and answer in 0.2 s. What
// leaves is noted: r for a reading, + and - for the steps of relay 1, X and x for those of relay 2.
struct Relays : Master {
  Relays()
      : Master("1,YCCMD,3,0,1\r\n1,YKCMD,6,2,1,10,1,0,10,0,0", {{}, {.address = 2}},
               {.sequence = "a"}) {
    SioParam[0].m_psVelox->ProvYkYtMsg.m_iTimeOut = 30;
  }

  std::string live(std::chrono::milliseconds time, int ordersInHalfASecond = 0) {
    std::string left;
    for (auto now = 0ms; now < time; now += 10ms) {
      if (now % 500ms == 0ms)
        for (int i = 0; i < ordersInHalfASecond; ++i) order(1);
      run(10ms);
      if (const std::string frame = sent(); !frame.empty()) {
        const bool first = frame.starts_with("01"), closes = frame.substr(12, 5) == "00 01";
        left += frame.substr(3, 2) == "03" ? 'r' : first ? "-+"[closes] : "xX"[closes];
        answer_ = left.back() == 'r' ? Rtu(frame.substr(0, 5) + " 02 00 00") : frame;
        due_ = first || !dead ? 20 : 0;
      }
      if (due_ > 0 && --due_ == 0) receive(answer_);
    }
    return left;
  }
  static void order(int relay, int asker = 0) {
    SioParam[0].m_psVelox->ProvYkYtMsg.m_iProvYkYtPointIdx = asker;
    YKYT_PARAM order{2, relay, 1, kTowardsDevice};
    SendYkYtCommand2(0, &order);
  }

  bool dead = false;  // the second one

 private:
  std::string answer_;
  int due_ = 0;
};

// Many are opened at once, to shed load: that takes longer than ten seconds, and has an end.
TEST(ModbusCyclicOrders, GivenAtOnceAllLeaveBeforeTheReadings) {
  Relays line;
  line.live(3s);
  for (int i = 0; i < 40; ++i) line.order(1, i);
  EXPECT_THAT(line.live(20s), testing::MatchesRegex("r?(\\+-){40}r+"));
}

// What has no end leaves the readings their turns, for ten seconds of twenty.
TEST(ModbusCyclicOrders, KeepTheReadingsOutForTenSecondsAndNeverLeaveTheirStepsToThem) {
  Relays line;
  line.live(3s);
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(line.live(9s, 4), testing::MatchesRegex("[-r]?(\\+-)+\\+?"));
    line.live(2s, 4);
    EXPECT_THAT(line.live(8s, 4), testing::MatchesRegex("[-r]*(\\+-r)+\\+?-?"));
    line.live(1s, 4);
  }
}

TEST(ModbusCyclicOrders, WaitForADeadRelaysOrderAndForNoReadingBehindIt) {
  Relays line;
  line.live(3s);
  line.dead = true;
  line.live(60s);
  line.live(15s, 2);
  line.order(2);
  EXPECT_THAT(line.live(25s, 2), testing::ContainsRegex("Xx?\\+-r"));
}

// The host gives the next one as soon as it hears that the last one is done.
TEST(ModbusCyclicOrders, LeaveReadingsTheirTurnsAlsoWhereOnlyOneWaits) {
  for (const bool tcp : {false, true}) {
    Master line("1,YCCMD,3,0,1\r\n1,YKCMD,5,1,0,16,0,0,1,16,65280,0", {{}},
                {.sequence = "a", .tcp = tcp});
    int readings = 0;
    for (int frames = 0; frames < 100; ++frames) {
      const std::string frame = line.request();
      const bool reads = frame.substr(tcp ? 21 : 3, 2) == "03";
      readings += reads;
      line.run(200ms);
      line.receive(!reads ? frame : tcp ? Tcp("01 03 02 00 00") : Rtu("01 03 02 00 00"));
      Relays::order(1);
    }
    EXPECT_GT(readings, 20) << tcp;
  }
}

}  // namespace
