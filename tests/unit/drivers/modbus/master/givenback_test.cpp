// Lines whose converter gives back what is sent over them.
#include "unit/drivers/modbus/line.h"
#include "unit/drivers/relayline.h"

namespace {

const std::string kCoil = "1,YKCMD,5,1,0,16,0,0,1,16,65280,0\r\n";

BenchPort Collecting(int address = 1) {
  return {.protocol = "MODBUS", .settings = MasterLine{}.with({{.address = address}})};
}

TEST(ModbusGivenBack, IsNoAnswerOfTheRelay) {
  // From 768 on, the copy of a reading looks like a whole answer. From 4096 on, eight registers are
  // answered with 16 bytes, and the reading has a 16 there, too.
  for (const char* reading :
       {"1,YCCMD,3,0,20\r\n", "1,YCCMD,3,768,20\r\n", "1,YCCMD,3,4096,8\r\n"}) {
    SCOPED_TRACE(reading);
    ExpectTrueAnswers(Collecting(), {{"inf/meter.inf", reading + kCoil}});
  }
}

// Behind a silent link all copies come at once, also those of what was given up.
TEST(ModbusGivenBack, ComesLateOverASerialServer) {
  BenchPort device = Collecting();
  device.link = "502,192.168.1.20,3,0,0.0.0.0,0";
  device.retryTime = 0.05;
  PortBench bench{{device, WaitingPort()}, {{"inf/meter.inf", "1,YCCMD,3,0,1\r\n" + kCoil}}};
  RelayLine line{bench, {.givesBack = true}};
  line.run(5s);
  line.kind = {.givesBack = true, .relay = RelayLine::kIsGone, .atOnce = 0};
  for (const auto silence : {15000ms, 100ms}) {
    Order(0, true);
    line.run(silence);
  }
  line.kind.atOnce = 300;
  line.run(20s);
  EXPECT_EQ(line.orders, 2);
  EXPECT_EQ(Told(), "0-0-");
}

// On a plain line the answer may begin with the bytes of the reading, or be them.
TEST(ModbusGivenBack, IsNotWhatADeviceMayAnswer) {
  const struct {
    const char* reading;
    const char* request;
    const char* answer;
  } cases[] = {
      {"1,YAOXINCMD,2,773,24\r\n", "04 02 03 05 00 18", "04 02 03 05 00 18"},
      {"1,YCCMD,3,1024,2\r\n", "04 03 04 00 00 02", "04 03 04 00 00 02 C5"},
      // Its check sum is that of the reading but for the last byte, which never comes.
      {"1,YCCMD,3,688,1\r\n", "04 03 02 B0 00 01", "04 03 02 B0 00"},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.reading);
    PortBench bench{{Collecting(4), WaitingPort()}, {{"inf/meter.inf", one.reading + kCoil}}};
    const std::string answer = Rtu(one.answer);
    for (int turn = 0; turn < 5; ++turn) {
      EXPECT_EQ(Next(bench), Rtu(one.request));
      bench.receive(answer.substr(0, 23));  // eight bytes
      if (answer.size() > 23) bench.receive(answer.substr(23));
    }
    Order(0, true);
    const std::string coil = Rtu("04 05 00 10 FF 00");
    for (std::string sent; sent != coil;) {
      sent = Next(bench);
      bench.receive(sent == coil ? coil : answer);
    }
    EXPECT_EQ(Told(), "0+");
  }
}

}  // namespace
