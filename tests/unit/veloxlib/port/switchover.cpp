#include "port/switchover.h"

#include "base/time/xtime.h"
#include "ports.h"

namespace {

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
      port.MasterPort = port.CurrentPort = static_cast<BYTE>(i & 2);
      port.SlavePort = static_cast<BYTE>(i | 1);
    }
  }
  ~SwitchOver() override {
    CountSetPoints = nullptr;
    SetTestClock(-1);
  }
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
};

TEST_F(SwitchOver, SilentLineGivesWayAfterElevenSeconds) {
  ticks(366);
  EXPECT_EQ(current(), 0);
  ticks(1);
  EXPECT_EQ(current(), 1);
  EXPECT_EQ(SioParam[1].CurrentPort, 1);
  // The other line is silent too: each gets its full time again, for good.
  for (const int next : {0, 1, 0}) {
    ticks(350);
    EXPECT_EQ(current(), 1 - next);
    ticks(17);
    EXPECT_EQ(current(), next);
  }
}

TEST_F(SwitchOver, BadOrClosedLineGivesWayAtOnce) {
  const struct {
    unsigned messages, bad;
    BYTE open, other_open;
    int current;
  } rows[] = {
      {51, 3, 3, 3, 1}, {50, 10, 3, 3, 0}, {100, 5, 3, 3, 0},
      {0, 0, 0, 3, 1},  {0, 0, 0, 0, 0},   {51, 3, 3, 0, 0},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(&row - rows);
    SioParam[0].CurrentPort = SioParam[1].CurrentPort = 0;
    SioParam[0].MsgNum = row.messages;
    SioParam[0].ErrMsgNum = row.bad;
    SioParam[0].OpenFlag = row.open;
    SioParam[1].OpenFlag = row.other_open;
    ticks(1);
    EXPECT_EQ(current(), row.current);
  }
}

TEST_F(SwitchOver, OnlyTheSendingUnitChangesOver) {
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
  Votes = {{0, 3}, {2, 3}};
  ticks(1);
  EXPECT_EQ(SioParam[0].CurrentChannel, 0);
  Votes[2] = 4;
  ticks(1);
  EXPECT_EQ(SioParam[0].CurrentChannel, 2);
}

}  // namespace
