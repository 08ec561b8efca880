#include "driverkit/line/sender.h"

#include <sys/socket.h>
#include <unistd.h>

#include "port.h"

namespace {

class Sender : public OnePort {
 protected:
  // One tick, `seconds` after the last one; returns what left.
  std::string Tick(double seconds = 0) {
    AdvanceTestClock(seconds);
    kit::SendNext(kPort, TimeEx2(), rules,
                  [&](kit::Command& command, ByteWriter& line) {
                    tag = Hex(command.tag);
                    if (command.frame[0] == 0xFF) command.awaitsAnswer = false;
                    command.once = command.frame[0] == 0xEE || command.frame[0] == 0xEF;
                    command.reads = command.frame[0] == 0xEF;
                    if (command.frame[0] == 0xDD) return;
                    line.bytes(command.frame).u8(command.repeat ? 0xBB : 0xAA);
                  },
                  {.lost = [&](const kit::Command& command) { lost += Hex(command.frame) + ";"; }});
    return Sent();
  }
  kit::SenderRules rules{.tag = 2, .shortest = 4};
  std::string tag, lost;
};

TEST_F(Sender, RepeatsGivesUpAndGoesOn) {
  Queue(0, {3, 1, 0x01, 0x02});
  Queue(0, {3, 2, 0x03, 0x04});
  EXPECT_EQ(Tick(), "01 02 AA");
  EXPECT_EQ(tag, "03 01");
  EXPECT_EQ(Tick(0.9), "");
  EXPECT_EQ(Tick(0.2), "01 02 BB");
  EXPECT_EQ(lost, "");
  EXPECT_EQ(Tick(1.0), "03 04 AA");
  EXPECT_EQ(lost, "01 02;");
  kit::Answered(kPort);
  EXPECT_EQ(Tick(), "");
  EXPECT_TRUE(CheckPollCmdBufEmpty(kPort));
}

TEST_F(Sender, TellsOfEveryTimeOut) {
  rules.countTimeouts = true;
  velox.Retry = 2;
  velox.WaitTime = 1.5;  // a repeat doesn't leave in the tick of its time-out
  Queue(0, {3, 1, 0x01, 0x02});
  Queue(0, {3, 2, 0x03, 0x04});
  std::string told;
  for (int tick = 0; tick < 40; ++tick) {
    AdvanceTestClock(0.25);
    kit::SendNext(kPort, TimeEx2(), rules,
                  [&](kit::Command& command, ByteWriter& line) {
                    told += "sent ";
                    line.bytes(command.frame);
                  },
                  {.lost = [&](const kit::Command&) { told += "lost "; },
                   .timedOut = [&](bool last) { told += last ? "last " : "late "; }});
    if (Sent() == "03 04") kit::Answered(kPort);
  }
  EXPECT_EQ(told, "sent late sent late sent last lost sent ");
}

TEST_F(Sender, UrgentCommandsGoFirstAndAwaitNothing) {
  Queue(0, {0, 0, 0x01, 0x01});
  Queue(1, {0, 0, 0x02, 0x02});
  Queue(2, {0, 0, 0x03, 0x03}, 100);
  EXPECT_EQ(Tick(), "03 03 AA");
  EXPECT_EQ(Tick(0.09), "");  // the line rests after it
  EXPECT_EQ(Tick(0.02), "02 02 AA");
  kit::Answered(kPort);
  EXPECT_EQ(Tick(), "01 01 AA");
}

TEST_F(Sender, UrgentCommandsMayLeaveTogether) {
  rules.urgentTogether = true;
  SioParam[kPort].NetType = NET_TCP_SERVER;
  velox.WaitTime = 0.03;
  Queue(0, {0, 0, 0x01, 0x01});
  Queue(2, {0, 0, 0x03, 0x03});
  Queue(2, {0, 0, 0xDD, 0x04});  // dropped by the driver
  Queue(2, {0, 0, 0x05, 0x05}, 100);
  Queue(2, {0, 0, 0x06, 0x06});
  EXPECT_EQ(Tick(), "03 03 AA 05 05 AA");  // the line rests after the last one
  EXPECT_EQ(Tick(0.11), "06 06 AA");
  EXPECT_EQ(Tick(0.03), "01 01 AA");
}

TEST_F(Sender, UrgentCommandsMayAwaitAnAnswer) {
  rules.urgentAwaitsAnswer = true;
  Queue(2, {0, 0, 0x03, 0x03});
  EXPECT_EQ(Tick(), "03 03 AA");
  EXPECT_EQ(Tick(1.1), "03 03 BB");
}

TEST_F(Sender, APauseHoldsEvenWhenTheAnswerCameAtOnce) {
  Queue(1, {0, 0, 0x01, 0x01}, 500);
  Queue(1, {0, 0, 0x02, 0x02});
  EXPECT_EQ(Tick(), "01 01 AA");
  kit::Answered(kPort);
  EXPECT_EQ(Tick(0.4), "");
  EXPECT_EQ(Tick(0.2), "02 02 AA");
}

TEST_F(Sender, KeepsTheGapBetweenFrames) {
  velox.WaitTime = 0.2;
  Queue(0, {0, 0, 0x01, 0x01});
  Queue(0, {0, 0, 0x02, 0x02});
  EXPECT_EQ(Tick(), "01 01 AA");
  kit::Answered(kPort);
  EXPECT_EQ(Tick(0.1), "");
  EXPECT_EQ(Tick(0.15), "02 02 AA");
}

TEST_F(Sender, AFrameWithoutAnswerDoesNotWait) {
  Queue(0, {0, 0, 0xFF, 0xFF});
  Queue(0, {0, 0, 0x25, 0xF8});
  EXPECT_EQ(Tick(), "FF FF AA");
  EXPECT_EQ(Tick(0.03), "25 F8 AA");
}

TEST_F(Sender, NothingBlocksTheBuffer) {
  Queue(0, {0, 0, 0x01});        // too short
  Queue(0, {0, 0, 0xDD, 0x01});  // the driver can't send it
  Queue(0, {0, 0, 0x02, 0x02});
  EXPECT_EQ(Tick() + Tick() + Tick(), "02 02 AA");
}

TEST_F(Sender, WhatTheTwinHasSentIsNotRepeated) {
  Queue(1, {0, 0, 0x01, 0x01});
  Queue(1, {0, 0, 0x02, 0x02});
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  EXPECT_EQ(Tick(), "");
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  EXPECT_EQ(Tick(0.5), "");
  EXPECT_EQ(Tick(0.6), "02 02 AA");
  EXPECT_EQ(lost, "01 01;");
  EXPECT_EQ(Tick(1.1), "02 02 BB");
}

// In an orderly end the system would deliver it as soon as the network is back. A slow device's
// reading leaves once, too, and does no harm.
TEST_F(Sender, AnExecutionEndsWithItsConnection) {
  SioParam[kPort].NetType = NET_TCP_CLIENT;
  SioParam[kPort].CommSock = ::socket(AF_INET, SOCK_STREAM, 0);
  const auto isReset = [] {
    linger end{};
    socklen_t size = sizeof end;
    ::getsockopt(SioParam[kPort].CommSock, SOL_SOCKET, SO_LINGER, &end, &size);
    return end.l_onoff != 0 && end.l_linger == 0;
  };
  Queue(0, {3, 1, 0xEE, 0x01});
  Queue(0, {3, 1, 0xEF, 0x02});
  EXPECT_EQ(Tick(), "EE 01 AA");
  EXPECT_TRUE(isReset());
  kit::Answered(kPort);
  EXPECT_EQ(Tick(), "EF 02 AA");
  EXPECT_FALSE(isReset());
  ::close(SioParam[kPort].CommSock);
}

TEST_F(Sender, AClosedPortSendsNothing) {
  Queue(0, {0, 0, 0x01, 0x01});
  SioParam[kPort].OpenFlag = 0;
  EXPECT_EQ(Tick(), "");
  EXPECT_FALSE(CheckPollCmdBufEmpty(kPort));
}

// Two requests leave in turn, without a pause, to devices that hear nothing for a while behind each
// answer.
class DeafDevices : public Sender {
 protected:
  DeafDevices() { velox.Retry = 0; }
  // Returns the commands that leave, each with the time since the frame before it.
  std::string run(double seconds, double between = 0) {
    std::string left;
    for (double time = 0, next = 0; time < seconds; time += 0.01) {
      if (between > 0 && time >= next) {
        Queue(1, {0, 0, 0xEE, 0x01});
        next += between;
      }
      if (CheckPollCmdBufEmpty(kPort)) Queue(buffer, {0, 0, 0x01, static_cast<BYTE>(++turn % 2)});
      const std::string sent = Tick(0.01);
      if (sent.empty()) continue;
      const double since = TimeEx2() - std::exchange(last, TimeEx2());
      const bool command = sent.starts_with("EE");
      if (command) left += since < 0.05 ? "at once, " : since < 0.15 ? "0.1 s, " : "silence, ";
      if ((last - answered < deaf && sent.starts_with(deafTo)) || sent.starts_with(dead)) {
        if (gateway) AdvanceTestClock(0.5), kit::Answered(kPort, false);
        continue;
      }
      if (loses > 0 && ++asked % loses == 0) continue;
      kit::Answered(kPort);
      answered = last;
      ++(command ? done : readings);
      ones += sent.starts_with("01 01");
    }
    return left;
  }
  double deaf = 0.2;
  std::string deafTo, dead = "none";
  bool gateway = false;  // it says that they are silent
  double last = 0, answered = 0;
  int buffer = 0;  // of the readings
  int loses = 0;   // one in so many answers
  int asked = 0, turn = 0, readings = 0, done = 0;
  int ones = 0;  // of the readings
};

TEST_F(DeafDevices, AreReadAndCommandedBehindSilences) {
  run(30);
  EXPECT_GT(readings, 60);
  Queue(1, {0, 0, 0xEE, 0x01});
  EXPECT_EQ(run(1), "silence, ");
  EXPECT_EQ(done, 1);
}

// Where their readings arrive, too.
TEST_F(DeafDevices, LoseOneOrderAndNotEach) {
  deafTo = "EE";
  run(30, 2);
  EXPECT_EQ(done, 14);
}

// Some drivers ask through the commands' queue.
TEST_F(DeafDevices, WhoseOrderWasLostSlowNoReading) {
  buffer = 1;
  deafTo = "EE";
  run(30, 2);
  readings = 0;
  run(60);
  EXPECT_GT(readings, 2500);
}

TEST_F(DeafDevices, ALostAnswerNowAndThenIsNoDeafness) {
  buffer = 1;
  deaf = 0;
  loses = 50;
  run(60);
  EXPECT_GT(readings, 1200);
}

// A PLC writes to both. Each order that a living one hears says nothing of the dead one.
TEST_F(DeafDevices, ADeadOneHoldsUpFewOrdersOfTheOthers) {
  deaf = 0;
  dead = "EE 02";
  std::string left;
  for (int cycle = 0; cycle < 100; ++cycle) {
    for (const BYTE device : {1, 1, 2}) Queue(1, {0, 0, 0xEE, device});
    left += run(3);
  }
  int silences = 0;
  for (std::size_t at = 0; (at = left.find("silence", at)) != left.npos; ++at) ++silences;
  EXPECT_LT(silences, 30);
}

// Confirmations. Who waits for one tells the same again.
TEST_F(DeafDevices, HearAtOnceWhatNobodyAnswers) {
  deafTo = "EE";
  run(30, 2);
  Queue(2, {0, 0, 0xEE, 0x01});
  EXPECT_EQ(run(1), "at once, ");
}

TEST_F(DeafDevices, AreReadBehindAGatewayThatCallsThemSilent) {
  gateway = true;
  run(60);
  EXPECT_GT(ones, 10);
  EXPECT_GT(readings - ones, 10);
}

// The valve that is to open for 0.1 s may be another device's.
TEST_F(DeafDevices, LeaveAPulseAsLongAsItWasGiven) {
  run(30);
  Queue(1, {0, 0, 0xEE, 0x01}, 100);
  Queue(1, {0, 0, 0xEE, 0x02});
  EXPECT_EQ(run(1), "silence, 0.1 s, ");
}

TEST_F(DeafDevices, DontHoldUpMoreThanAFewCommands) {
  run(30);
  deaf = 0;
  for (BYTE i = 0; i < 18; ++i) Queue(1, {0, 0, 0xEE, i});
  EXPECT_EQ(run(0.5), "at once, at once, at once, silence, ");
}

TEST_F(DeafDevices, AreReadSoonWhenTheyAreBackAfterAnHour) {
  run(30);
  dead = "01 01";
  run(3600);
  dead = "none";
  ones = 0;
  run(60);
  EXPECT_GT(ones, 0);
}

TEST_F(DeafDevices, ThatAreReplacedHoldUpNoCommandForLong) {
  run(3600);
  deaf = 0;
  run(600);
  Queue(1, {0, 0, 0xEE, 0x01});
  EXPECT_EQ(run(1), "at once, ");
}

TEST_F(DeafDevices, MayTellMuchByThemselves) {
  run(30);
  Queue(1, {0, 0, 0xEE, 0x01});
  std::string left;
  for (int tick = 0; tick < 200; ++tick) {
    kit::Answered(kPort);
    left += Tick(0.01);
  }
  EXPECT_NE(left.find("EE 01"), std::string::npos);
}

// Its request waits for a silence now and then, and a master that writes leaves none.
TEST_F(DeafDevices, ADeadOneHoldsUpNobody) {
  deaf = 0;
  dead = "01 01";
  run(60, 0.25);
  readings = 0;
  run(60, 0.25);
  EXPECT_GT(readings, 20);
}

}  // namespace
