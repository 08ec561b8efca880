/*
 * Drives the protection routing against ports whose drivers only note their calls. The fixture
 * opens port 1 with an ordinary driver, and the link tests add protection hosts on further ports.
 */
#include "route/protection.h"

#include "station.h"

namespace {
using ::testing::ElementsAre;
using ::testing::IsEmpty;

class Protection : public Station {
 protected:
  Protection() : message(std::make_unique<RTUMSG>()) {
    message->MsgType = 202;
    SetDriver(1, kCountsFromOne);
  }
  // The hook is global, so one test's lambda would otherwise answer in the next.
  ~Protection() override { ProtectListIsFull = nullptr; }
  void AddLink(int port) { SetDriver(port, kProtectionHost); }
  std::unique_ptr<RTUMSG> message;
};

TEST_F(Protection, MessagesReachOpenPortsOnly) {
  message->PortIdx = 1;
  SendProtectCmdToDev(1, message.get());
  PutVeloxDataToPort(message.get());
  message->PortIdx = 200;
  PutVeloxDataToPort(message.get());
  // The port is passed separately here, so port 1 gets the message although PortIdx still says
  // 200.
  PutVeloxDataToPortEx(1, message.get());
  EXPECT_THAT(calls, ElementsAre(Call{"down", 1, {1, 202}}, Call{"up", 1, {1, 202}},
                                 Call{"up", 1, {200, 202}}));
  calls.clear();
  SioParam[1].OpenFlag = 0;
  SendProtectCmdToDev(1, message.get());
  SendProtectCmdToDev(-1, message.get());
  EXPECT_THAT(calls, IsEmpty());
}

TEST_F(Protection, LinksTakeDataWhenOneIsOpenAndAllThatAreHaveRoom) {
  SendDataToAllLrworksProtectPort(message.get());
  EXPECT_THAT(calls, IsEmpty());
  EXPECT_FALSE(bLinkLrworksprotect());
  EXPECT_FALSE(LrworksProtectDataIsFull());

  AddLink(2);
  AddLink(4);
  SendDataToAllLrworksProtectPort(message.get());
  // PortIdx was not set in this test: the broadcast fills in the port of each receiver.
  EXPECT_THAT(calls, ElementsAre(Call{"up", 2, {2, 202}}, Call{"up", 4, {4, 202}}));
  EXPECT_FALSE(LrworksProtectDataIsFull());
  ProtectListIsFull = [](int port) -> BOOL { return port == 4; };
  EXPECT_TRUE(LrworksProtectDataIsFull());
  ProtectListIsFull = nullptr;
  SioParam[2].OpenFlag = 0;
  EXPECT_FALSE(LrworksProtectDataIsFull());
  EXPECT_TRUE(bLinkLrworksprotect());
  // With no link left open, the list counts as full.
  SioParam[4].OpenFlag = 0;
  EXPECT_TRUE(LrworksProtectDataIsFull());
}
}  // namespace
