#include "route/bysource.h"

#include <cmath>

#include "route/commands.h"
#include "station.h"

namespace {
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Point 1 of each kind can be commanded, point 0 can't.
class BySource : public Station {
 protected:
  static constexpr int kDevice = 1, kStandby = 2, kServer = 3;

  BySource() {
    di_[1].CtrlEnable = ai_[1].AoCtrlEnable = 1;
    di_[1].ControlNo = 41;
    ai_[1].AoCtrlNo = 8;
    SIO_PARAM_VELOX_DEF& velox = *SioParam[kDevice].m_psVelox;
    velox.DiPtr = di_;
    velox.AiPtr = ai_;
    velox.DiNum = velox.AiNum = 2;
    SetDriver(kServer, kSlave, PORT_FORWARDING);
    MakeHealthy();
  }
  void MakeHealthy() {
    SetDriver(kDevice, kCountsFromOne);
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
    SioParam[kDevice].iForceSendFlag = 0;
  }
  static SendResult FromLink(BYTE step) {
    BYTE command[10] = {kDevice, 0, 0, 0, 42, 0, 0, 0, step, 1};
    return SendYkYtCommand_web(kDevice, command, sizeof command);
  }

 private:
  DI_DEF di_[2]{};
  AI_DEF ai_[2]{};
};

TEST_F(BySource, CommandsReachThePortInUseByItsDriversNumbers) {
  EXPECT_EQ(ControlSourcePoint(kDevice, 1, true), SendResult::kSent);
  SendYkYtProvResponse(kDevice, 2, 42, 1, 1);  // goes to nobody
  SetDriver(kStandby, kCountsFromZero);
  SioParam[kDevice].CurrentPort = kStandby;
  SioParam[kDevice].OpenFlag = 0;
  EXPECT_EQ(ControlSourcePoint(kDevice, 1, false), SendResult::kSent);
  EXPECT_EQ(SetSourcePoint(kDevice, 1, 1.5F), SendResult::kSent);
  EXPECT_THAT(
      calls,
      ElementsAre(Call{"control", kDevice, {1, 0, 0, 0, 42, 0, 0, 0, 2, 1}},
                  Call{"control", kStandby, {2, 0, 0, 0, 41, 0, 0, 0, 2, 2}},
                  Call{"set point", kStandby, {9, 0, 0, 0, 0, 0, 0xC0, 0x3F, 0, 0, 0, 0, 1}}));
}

TEST_F(BySource, TheManagementLinkNamesAPairByEitherPort) {
  static std::vector<int> acknowledged;
  acknowledged.clear();
  Upward.mqtt_local_ykytack_publish = [](const BYTE* ack) { acknowledged.assign(ack, ack + 4); };
  SetDriver(kStandby, kCountsFromZero);
  SioParam[kDevice].CurrentPort = kStandby;
  SioParam[kDevice].OpenFlag = 0;
  EXPECT_EQ(FromLink(2), SendResult::kSent);
  EXPECT_THAT(calls, ElementsAre(Call{"control", kStandby, {2, 0, 0, 0, 41, 0, 0, 0, 2, 1}}));
  SendYkYtProvResponse(kStandby, 2, 41, 1, 1);
  EXPECT_THAT(acknowledged, ElementsAre(kDevice, 42, 0, 1));
}

TEST_F(BySource, WhatIsNoCommandedPointIsRefused) {
  const struct {
    int port, point;
    SendResult why;
  } cases[] = {
      {kDevice, 0, SendResult::kNotControllable}, {kDevice, 2, SendResult::kNoSuchPoint},
      {kDevice, -1, SendResult::kNoSuchPoint},    {kServer, 1, SendResult::kNoSuchPoint},
      {-1, 1, SendResult::kNoSuchPoint},          {900, 1, SendResult::kNoSuchPoint},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ControlSourcePoint(c.port, c.point, true), c.why) << c.port << " " << c.point;
    EXPECT_EQ(SetSourcePoint(c.port, c.point, 1), c.why) << c.port << " " << c.point;
  }
  EXPECT_EQ(SetSourcePoint(kDevice, 1, NAN), SendResult::kBadCommand);
  EXPECT_EQ(ControlSourcePoint(kDevice, 1, true, 9, {kServer, 7}), SendResult::kBadCommand);
  EXPECT_THAT(calls, IsEmpty());
}

TEST_F(BySource, WhatCouldNotLeaveIsRefusedOnEveryWay) {
  static std::vector<int> acknowledged;
  Upward.mqtt_local_ykytack_publish = [](const BYTE* ack) { acknowledged.assign(ack, ack + 4); };
  SIO_PARAM_DEF& port = SioParam[kDevice];
  const std::pair<std::function<void()>, SendResult> cases[] = {
      {[&] { DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0, port.iForceSendFlag = 1; },
       SendResult::kNoSendRight},
      {[&] { port.iForceSendFlag = 2; }, SendResult::kNoSendRight},
      {[&] { port.OpenFlag = 0; }, SendResult::kLineClosed},
      {[&] { SetDriver(kDevice, kNoSlots); }, SendResult::kNotControllable},
  };
  for (const auto& [spoil, why] : cases) {
    SCOPED_TRACE(ReasonOf(why));
    MakeHealthy();
    spoil();
    acknowledged.clear();
    EXPECT_EQ(ControlSourcePoint(kDevice, 1, true), why);
    EXPECT_EQ(SetSourcePoint(kDevice, 1, 1), why);
    EXPECT_EQ(FromLink(2), why);
    EXPECT_THAT(calls, IsEmpty());
    const std::vector<int> refusal{kDevice, 42, 0, 0};
    EXPECT_EQ(acknowledged, why == SendResult::kNoSendRight ? std::vector<int>{} : refusal);
  }
}

TEST_F(BySource, ASelectionIsItsAskersUntilItIsExecutedOrTooOld) {
  const ControlAsker asker{kServer, 7};
  ASSERT_EQ(ControlSourcePoint(kDevice, 1, true, 1, asker), SendResult::kSent);
  calls.clear();
  EXPECT_EQ(ControlSourcePoint(kDevice, 1, false), SendResult::kSelectedByAnother);
  EXPECT_EQ(ControlSourcePoint(kDevice, 1, false, 2, {kServer, 8}), SendResult::kSelectedByAnother);
  EXPECT_EQ(FromLink(2), SendResult::kSelectedByAnother);
  SendYkYtProvResponse(kDevice, 1, 42, 1, 1);
  EXPECT_THAT(calls, ElementsAre(Call{"control", kServer, {3, 0, 0, 0, 7, 0, 0, 0, 1, 0x81}}));
  EXPECT_EQ(ControlSourcePoint(kDevice, 1, true, 2, asker), SendResult::kSent);

  EXPECT_EQ(FromLink(1), SendResult::kSent);
  EXPECT_EQ(FromLink(1), SendResult::kSent);
  EXPECT_EQ(ControlSourcePoint(kDevice, 1, true, 2, asker), SendResult::kSelectedByAnother);
  AdvanceTestClock(11);
  EXPECT_EQ(ControlSourcePoint(kDevice, 1, true), SendResult::kSent);
}

TEST_F(BySource, ADriversRefusalIsToldAndSelectsNothing) {
  onControl = [](int port, int step, int) {
    if (port == kDevice) SendYkYtProvResponse(port, step, 42, 1, 0);
  };
  EXPECT_EQ(ControlSourcePoint(kDevice, 1, true, 1, {kServer, 7}), SendResult::kRefusedByDriver);
  EXPECT_EQ(FromLink(1), SendResult::kRefusedByDriver);
  EXPECT_EQ(ControlSourcePoint(kDevice, 1, true), SendResult::kRefusedByDriver);
}

}  // namespace
