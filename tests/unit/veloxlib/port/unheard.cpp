#include "port/unheard.h"

#include "ports.h"
#include "support/deafpeer.h"

namespace {

TEST_F(Ports, WhatThePeerHasNotHeardIsDroppedWithItsConnection) {
  for (const bool closedByItsDriver : {false, true}) {
    DeafPeer peer;
    const int port = add(NET_TCP_CLIENT, peer.port);
    ASSERT_TRUE(opens(port));
    peer.accept();
    EXPECT_FALSE(DropUnheard(port)) << "nothing has left";
    const std::string poll(8000, 'p'), control = "move";
    SendDataToPort(port, poll.data(), static_cast<int>(poll.size()));
    SendDataToPort(port, control.data(), static_cast<int>(control.size()));
    for (int i = 0; i < 20; ++i) pass();
    ResetWhenClosed(port, closedByItsDriver);
    if (closedByItsDriver)
      CloseNetPort(port, 0, 0, 0, "test", __LINE__);
    else
      EXPECT_TRUE(DropUnheard(port));
    EXPECT_NE(SioParam[port].OpenFlag, kPortOpen);
    EXPECT_EQ(peer.hears().find(control), std::string::npos) << closedByItsDriver;
  }
}

}  // namespace
