/*
 * Drives the choice between the two lines of a station, and between two pairs used as channels,
 * without a single socket. The fixture fills four port records by hand; ask and hear play the
 * traffic on whichever line is current, and ticks runs the selection. Silence after a request is
 * measured in ticks, about 33 to a second, while the age of received data and the retry of a worse
 * line follow the test clock, so tests move the two separately.
 */
#include "port/switchover.h"

#include "base/time/xtime.h"
#include "port/portqueue.h"
#include "port/silence.h"
#include "ports.h"

namespace {

// Global because the lambda put into CountSetPoints captures nothing.
std::map<int, int> Votes;  // by port

// Two pairs that lead to one station: ports 0 and 1, ports 2 and 3.
class SwitchOver : public Ports {
 protected:
  SwitchOver() {
    SetTestClock(1e9);
    for (int i = 0; i < 4; ++i) {
      SIO_PARAM_DEF& port = SioParam[add(NET_TCP_CLIENT)];
      port.OpenFlag = kPortOpen;
      port.PortRecvDataTime = 1e9;
      // Ports 0 to 3 get the masters 0, 0, 2, 2 and the slaves 1, 1, 3, 3.
      port.MasterPort = port.CurrentPort = static_cast<BYTE>(i & 2);
      port.SlavePort = static_cast<BYTE>(i | 1);
    }
  }
  // The hook and the clock are shared by the whole process and would reach into the next test.
  ~SwitchOver() override {
    CountSetPoints = nullptr;
    SetTestClock(-1);
  }
  // A channel goes by the number of its first port: 0 and 1 name 2 as the other channel, 2 and 3
  // name 0.
  void doubleChannel() {
    for (int i = 0; i < 4; ++i) {
      SioParam[i].DoubleChannelFlag = 1;
      SioParam[i].InterChannel = i < 2 ? 2 : 0;
      SioParam[i].CurrentChannel = 0;
    }
  }
  void ticks(int count) {
    for (int i = 0; i < count; ++i) AlterPortSel();
  }
  int current() const { return SioParam[0].CurrentPort; }
  void ask() {
    SioParam[current()].m_psVelox->SendCmdFlag = 1;
    SioParam[current()].m_psVelox->RevCmdFlag = 0;
    NoteRequest(current());
  }
  // Without an answer the bytes are noted while RevCmdFlag stays 0, so the request remains open.
  void hear(bool answer) {
    SioParam[current()].m_psVelox->RevCmdFlag = answer ? 1 : 0;
    NoteBytes(current());
  }
  // So many answers, of which each so-manieth comes garbled first, and late then.
  void hear(int answers, int garbled) {
    for (int i = 1; i <= answers; ++i) {
      ask();
      // With garbled at 5, the rounds 5, 10, 15 and so on need three requests for one good answer.
      // The test for zero comes first because the remainder by 0 is undefined.
      if (garbled > 0 && i % garbled == 0) {
        hear(false);
        ask();
        NoteAnswer(current());
        hear(false);
        ask();
      }
      hear(true);
      ticks(1);
    }
  }
};

TEST_F(SwitchOver, LineThatOwesAWordGivesWayAfterElevenSeconds) {
  // The noise at tick 200 doesn't restart the count: 200 + 165 ticks leave the line in place, and
  // the 366th since the request moves it. The 1000 ticks before the request count for nothing.
  for (const int next : {1, 0, 1}) {
    ticks(1000);  // nobody has asked
    ask();
    ticks(200);
    hear(false);  // noise
    ticks(165);
    EXPECT_EQ(current(), 1 - next);
    ticks(1);
    EXPECT_EQ(current(), next);
    EXPECT_EQ(SioParam[1].CurrentPort, next);
  }
  ask();
  ticks(300);
  hear(true);
  ticks(1000);
  EXPECT_EQ(current(), 1);
}

TEST_F(SwitchOver, WhatSpeaksByItselfIsAlwaysExpectedAndADriversOwnConnectionNever) {
  std::array<FUNCTION_CALL, 16> rows{};  // the ports have the driver 8
  FunCallPtr = rows.data();
  // Port 1 is right in both rounds for opposite reasons: the listening driver leaves port 0
  // without any request, and the one with its own connection stays on port 1 in spite of an open
  // request.
  for (const bool listens : {true, false}) {
    for (FUNCTION_CALL& row : rows) {
      row.Listens = listens;
      row.Connections = listens ? CONNECTIONS_FRAMEWORK : CONNECTIONS_OWN;
    }
    if (!listens) ask();
    ticks(367);
    EXPECT_EQ(current(), 1);
  }
  FunCallPtr = nullptr;
}

// A master station reads when it likes, over the line that it likes.
TEST_F(SwitchOver, AForwardingPairFollowsItsMaster) {
  for (const int port : {0, 1}) SioParam[port].m_psVelox->PortType = PORT_FORWARDING;
  ticks(10000);
  EXPECT_EQ(current(), 0);
  // Silence alone moved nothing; fresh data on the other line does.
  AdvanceTestClock(60);
  SioParam[1].PortRecvDataTime = TimeEx2();
  ticks(10000);
  EXPECT_EQ(current(), 1);
}

TEST_F(SwitchOver, ClosedLineGivesWayAtOnce) {
  // With both lines closed there is nowhere to go, so the choice stays at port 0 until port 1
  // opens.
  SioParam[0].OpenFlag = SioParam[1].OpenFlag = 0;
  ticks(1);
  EXPECT_EQ(current(), 0);
  SioParam[1].OpenFlag = kPortOpen;
  ticks(1);
  EXPECT_EQ(current(), 1);
}

TEST_F(SwitchOver, LineThatGarblesGivesWayToABetterOne) {
  // 6 garbled rounds in 200 are tolerated. The 4 in the next 20 are not.
  hear(200, 30);
  EXPECT_EQ(current(), 0);
  hear(20, 5);
  EXPECT_EQ(current(), 1);
  // That one is dead. What is left is better than nothing.
  ask();
  ticks(367);
  EXPECT_EQ(current(), 0);
  hear(500, 5);
  EXPECT_EQ(current(), 0);
  ask();
  ticks(367);
  EXPECT_EQ(current(), 1);
}

// One may have been unplugged, and another one mended.
TEST_F(SwitchOver, ALineThatWasWorseIsTriedAgainAfterAnHour) {
  for (const bool silent : {true, false}) {
    const int worse = current();
    if (silent) {
      ask();
      ticks(367);
    } else {
      // Stops at the change, or the garbled rounds would count against the other line as well.
      for (int i = 0; i < 100 && current() == worse; ++i) hear(1, 1);
    }
    EXPECT_NE(current(), worse);
    hear(100, 5);
    EXPECT_NE(current(), worse) << silent;
    // Until now 20 garbled rounds in 100 couldn't force a return. Once the hour is over, a single
    // good answer is enough.
    AdvanceTestClock(3600);
    hear(1, 0);
    EXPECT_EQ(current(), worse) << silent;
    hear(500, 0);
    EXPECT_EQ(current(), worse) << silent;
  }
}

TEST_F(SwitchOver, AStartBeforeTheRelaysMakesNoLineTheWorseOne) {
  // Neither line has ever received anything, so the silence on port 0 says nothing about that
  // line, and a garbling port 1 must still be able to hand back to it.
  for (const int port : {0, 1}) SioParam[port].PortRecvDataTime = 0;
  ask();
  ticks(367);
  EXPECT_EQ(current(), 1);
  SioParam[1].PortRecvDataTime = TimeEx2();
  for (int i = 0; i < 100 && current() == 1; ++i) hear(1, 1);
  EXPECT_EQ(current(), 0);
}

// It is silent on both lines in turn, and may be back on either. The second one garbles.
TEST_F(SwitchOver, AnOutageOfTheRelayMakesNoLineTheWorseOne) {
  for (const bool hums : {false, true})
    for (int outage = 25; outage < 80; outage += 3) {
      hear(50, 0);
      ASSERT_EQ(current(), 0) << outage << (hums ? " s, and it hums" : " s");
      for (int asked = 0; asked < outage; ++asked) {
        ask();
        if (hums) hear(false);
        ticks(33);  // a second
      }
      for (int i = 0; i < 300; ++i) hear(1, current() == 1 && i % 10 == 0 ? 1 : 0);
      EXPECT_EQ(current(), 0) << outage << (hums ? " s, and it hums" : " s");
    }
}

TEST_F(SwitchOver, AnAnswerThatIsHalfReadIsntGarbled) {
  hear(48, 24);
  for (int i = 0; i < 10; ++i) {
    // No new request comes between the two parts of an answer, and that tells it from a garbled
    // one.
    ask();
    hear(false);
    ticks(1);
    hear(true);
  }
  EXPECT_EQ(current(), 0);
}

TEST_F(SwitchOver, ACommandIsntLeftBehindForGarbling) {
  constexpr BYTE kClose[] = {1, 5, 0, 1, 0xFF, 0};
  for (const int buffer : {1, 2}) {
    // A command waiting in either buffer holds the line despite 20 garbled rounds in 100. Once
    // both are emptied, the next good answer lets the change happen.
    ASSERT_TRUE(PutPollCmdToBuf(0, buffer, 0, kClose, sizeof kClose, 0));
    hear(100, 5);
    EXPECT_EQ(current(), 0) << buffer;
    SioParam[0].m_psVelox->PollCmd[buffer].MsgCnt = 0;
  }
  hear(1, 0);
  EXPECT_EQ(current(), 1);
}

TEST_F(SwitchOver, OnlyTheSendingUnitChangesOver) {
  // A closed line would otherwise give way on the first tick, as ClosedLineGivesWayAtOnce shows.
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  SioParam[0].OpenFlag = 0;
  ticks(1000);
  EXPECT_EQ(current(), 0);
}

TEST_F(SwitchOver, SilentChannelHandsOverToOneThatHears) {
  doubleChannel();
  DsDedurizuvu.FendMsg.iPortOffset = 16;
  SioParam[2].SendHostPort = 16;  // the hosts know the station as port 0
  SioParam[2].Status = 1;
  // Port 0 was last heard 30.9 s ago, which is still tolerated; at 31.1 s all four ports change to
  // channel 2.
  AdvanceTestClock(30.9);
  SioParam[2].PortRecvDataTime = TimeEx2();
  ticks(1);
  EXPECT_EQ(SioParam[0].CurrentChannel, 0);
  EXPECT_EQ(SioParam[0].Status, 1);
  SioParam[0].Status = 0;
  AdvanceTestClock(0.2);
  ticks(1);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(SioParam[i].CurrentChannel, 2) << i;
}

TEST_F(SwitchOver, ChannelWithMorePointsSetWins) {
  doubleChannel();
  SioParam[0].SelectChannelYxNum = SioParam[2].SelectChannelYxNum = 4;
  SioParam[2].Status = 1;
  CountSetPoints = [](int port, const int*, int count) { return std::min(Votes[port], count); };
  // A tie of 3 to 3 keeps the current channel, and 4 to 3 moves it.
  Votes = {{0, 3}, {2, 3}};
  ticks(1);
  EXPECT_EQ(SioParam[0].CurrentChannel, 0);
  Votes[2] = 4;
  ticks(1);
  EXPECT_EQ(SioParam[0].CurrentChannel, 2);
}

}  // namespace
