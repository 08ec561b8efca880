#include "drivers/protection/dvpcan/dvpcan.h"

#include <gtest/gtest.h>

#include <random>

#include "driverkit/messages/protectmsg.h"
#include "records/state.h"
#include "support/portbench.h"

namespace {

const FUNCTION_CALL kCan{.ReadProtocolConfig = CAN20AReadProtocolConfig,
                         .ReadConfig = CAN20AReadConfig,
                         .RecvData = CAN20ARecvData,
                         .Timer = CAN20ATimer,
                         .YkYtProcess = CAN20AYkYtProcess,
                         .ProtocolExit = CAN20AExit};

struct Bus : PortBench {
  Bus()
      : PortBench({{.protocol = "DEMO1",
                    .settings = "0,0,1,1,1,2,5,1,1,d631,6,2,2,d631,end",
                    .digitals = 128,
                    .link = "7200,127.0.0.1,3,0,0.0.0.0,0",
                    .driver = &kCan}},
                  {{"inf/d631.inf", "1,YC,a,0,2\n3,FIX,a,12,1,1\n2,,b,31,2,1\n3,,c,200,0,1\n"}}) {}

  // Each word of values is 7.
  static std::string segment(const std::string& address, int number, bool valid = true) {
    return "0A" + address + "48 0" + std::to_string(number) +
           (number < 8 ? "07 00 00 00 00 00 00"
            : valid    ? "00 00 11 11 00 00 00"
                       : "00000000000000");
  }
};

TEST(Can, SegmentsAreCollectedForEachDeviceWhileRequestsLeave) {
  Bus bus;
  bus.run(30ms);
  EXPECT_EQ(bus.sent(), "01 03 8B 01 00");
  for (int n = 0; n < 9; ++n) {
    const auto message = FromHex("02" + bus.segment("8B", n) + bus.segment("0D", n == 4 ? 5 : n));
    bus.receive(std::vector(message.begin(), message.begin() + 15));
    bus.run(30ms);
    bus.receive(std::vector(message.begin() + 15, message.end()));
  }
  EXPECT_EQ(bus.analog(0), 14);
  EXPECT_EQ(bus.ai(1).AiState, 0);
}

TEST(Can, ADeviceThatIsNeverReadyDoesNotKeepTheBus) {
  Bus bus;
  bus.run(30ms);
  for (int answer = 0; answer < 2; ++answer) {
    for (int n = 0; n < 9; ++n) bus.receive("01" + bus.segment("8B", n, false));
    bus.run(150ms);
  }
  EXPECT_EQ(bus.sent(), "01 03 8B 01 00 | 01 03 8B 01 40 | 01 03 8D 01 00");
}

TEST(Can, AnEventSetsSixteenStatesAndSilenceClosesTheSocket) {
  Bus bus;
  bus.receive("01 FF 00");  // the count is lost until an answer is missed
  bus.run(1200ms);
  bus.receive("01 07 8D 08 00 A0 00 80 01");
  for (int bit = 0; bit < 16; ++bit) EXPECT_EQ(bus.digital(112 + bit), bit == 7 || bit == 8);
  bus.run(29s);
  EXPECT_EQ(SioParam[0].OpenFlag, kPortOpen);
  bus.run(2s);
  EXPECT_NE(SioParam[0].OpenFlag, kPortOpen);
}

// The table's test of hostile bytes doesn't reach a driver without a row.
TEST(Can, HostileBytesAreSurvived) {
  Bus bus;
  std::mt19937 random(1);
  const auto noise = [&] { return static_cast<BYTE>(random()); };
  for (int step = 0; step < 20000; ++step) {
    const BYTE types[] = {0x03, 0x08, 0x26, 0x48, 0x68};
    std::vector<BYTE> message{1, 10, 0x8B, types[step / 9 % 5], static_cast<BYTE>(step % 9)};
    message.resize(12, noise());
    if (noise() < 20) message.resize(2 + (message[1] = noise() % 12), noise());
    if (noise() == 0) message[noise() % 2] = noise();
    bus.receive(message);
    if (step % 50 != 0) continue;
    bus.run(1100ms);
    RTUMSG request{.PortIdx = 1, .MsgType = kProtectToDevice, .MsgLen = 40};
    ByteWriter out(request.MsgData, 40);
    out.fill(0, 8).u32le(18 + noise() % 12).u32le(0).u32le(1).u16le(0).u32le(22).u32le(0);
    out.u32le(noise() % 5).u16le(noise() % 2).u32le(static_cast<DWORD>(random()));
    CAN20AVeloxCmdProcess(0, &request, FALSE);
  }
}

}  // namespace
