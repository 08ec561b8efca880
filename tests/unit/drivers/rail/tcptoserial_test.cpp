/*
 * Checks a bridge that writes what arrives on one port to the port named in its settings. The
 * bench hands pieces to the driver's functions and then reports what each port has sent.
 */
#include "drivers/rail/tcptoserial.h"

#include <gtest/gtest.h>

#include "unit/drivers/site/line.h"

namespace {

const FUNCTION_CALL kBridge{.ReadProtocolConfig = tcptoserialReadProtocolConfig,
                            .ReadConfig = tcptoserialReadConfig,
                            .RecvData = tcptoserialRecvData,
                            .Timer = tcptoserialTimer,
                            .ProtocolExit = tcptoserialExit};

BenchPort To(const char* target) {
  return {.protocol = "DEMO1", .settings = target, .driver = &kBridge};
}

TEST(Bridge, EachDeliveryIsOneWriteOfTheTarget) {
  // Targets count from 1, so "3" is port 2 of the bench, while 0 and 999 name none.
  PortBench ports{{To("3,end"), To("0,end"), To("999,end")}};
  ports.receive("01");
  ports.receive(std::vector<BYTE>(8192, 7));  // too long
  ports.receive("02 03 04");
  ports.receive("05", 1);  // for no port
  ports.receive("06", 2);
  ports.run(3s);
  EXPECT_EQ(ports.sent(2), "01 | 02 03 04");
  EXPECT_EQ(ports.sent(0) + ports.sent(1), "");

  const std::vector<BYTE> longest(8191, 7);
  ports.receive(longest);
  EXPECT_EQ(Next(ports, 2), ToHex(longest.data(), longest.size()));
}

}  // namespace
