/*
 * Checks that a request received on one port of a double channel marks the station's port as
 * alive, though that port is given by its number among all front ends.
 */
#include "driverkit/line/httpline.h"

#include "port.h"

namespace {

using HttpLine = OnePort;

// The hosts count the ports of all front ends.
TEST_F(HttpLine, OnADoubleChannelTheStationsPortLives) {
  MaxPortNum = 2;
  DsDedurizuvu.FendMsg.iPortOffset = 16;
  SioParam[kPort].DoubleChannelFlag = 1;
  // 17 less the offset of 16 is local port 1.
  SioParam[kPort].SendHostPort = 16 + 1;
  kit::HttpLine line(kPort, {}, [](const http::Message&) {});
  const std::string request = "GET / HTTP/1.1\r\n\r\n";
  line.receive(reinterpret_cast<const BYTE*>(request.data()), static_cast<int>(request.size()));
  EXPECT_EQ(SioParam[1].Status, 1);
}

}  // namespace
