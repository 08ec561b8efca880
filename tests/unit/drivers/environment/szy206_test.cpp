#include "drivers/environment/szy206.h"

#include <gtest/gtest.h>

#include "base/time/xtime.h"
#include "conversation.h"
#include "driverkit/points/image.h"

namespace {

// From the control byte to the end of the data. The check is the rest of a long division.
std::string Framed(const std::string& hex) {
  std::vector<BYTE> bytes = FromHex(hex);
  const auto length = static_cast<BYTE>(bytes.size());
  unsigned rest = 0;
  for (unsigned bit = 0; bit < 8u * length + 8; ++bit) {
    rest = rest << 1 | (bit / 8 < length ? bytes[bit / 8] >> (7 - bit % 8) & 1 : 0);
    if (rest & 0x100) rest ^= 0x1E5;
  }
  bytes.insert(bytes.begin(), {0x68, length, 0x68});
  bytes.insert(bytes.end(), {static_cast<BYTE>(rest), 0x16});
  return ToHex(bytes.data(), bytes.size());
}

const std::string kFirst = " 10 00 02 03 41 ", kSecond = " 01 00 00 00 00 ";
// Both have the commands 1 and 4, so their flows are analogs 1 and 3. One of the four has a period.
const std::string kTwo = "1,1,2,4103020010,rtu,0,0,0,2,1,0,4,3,,1,rtu,0,0,0,2,1,0,4,0,,end";

TEST(Szy206, ADueCommandAsksEveryStationAndEachWaitsForItsOwnAnswer) {
  PortBench port{"SZY206", kTwo};
  port.run(2970ms);
  EXPECT_EQ(port.sent(), "");
  EXPECT_EQ(Next(port, 0, 30ms), Framed("01" + kFirst + "B0"));
  port.receive(Framed("01" + kFirst + "B0"));                     // the line's echo
  port.receive(Framed("83 09 00 00 00 00 B0 11 11 11 11 01"));    // a stranger
  port.receive(Framed("B3" + kSecond + "C0 99 99 99 99 79 00"));  // the neighbour's own report
  EXPECT_EQ(Next(port, 0, 500ms), "");
  EXPECT_EQ(port.digital(0), 0);
  EXPECT_EQ(port.digital(1), 1);
  EXPECT_FLOAT_EQ(port.analog(3), 999999.999f);

  port.receive(Framed("83" + kFirst + "B0 45 23 01 00 00 00 00 00 00"));
  EXPECT_FLOAT_EQ(port.analog(1), 12.345f);
  EXPECT_EQ(port.digital(0), 1);
  EXPECT_EQ(Next(port, 0, 60ms), Framed("01" + kSecond + "B0"));
}

// Bit 7 behind the highest digit is the sign, and a digit above 9 says that there is no value.
TEST(Szy206, AFlowMayRunBackwardsOrBeUnknown) {
  PortBench port{"SZY206", kTwo};
  const struct {
    const char* value;
    float flow;
    int valid;
  } cases[] = {{"45 23 01 00 00", 12.345f, 1},
               {"AA AA AA AA AA", 12.345f, 0},
               {"45 23 01 00 80", -12.345f, 1},
               {"45 2F 01 00 00", -12.345f, 0}};
  for (const auto& [value, flow, valid] : cases) {
    port.receive(Framed("83" + kFirst + "B0 " + value));
    EXPECT_FLOAT_EQ(port.analog(1), flow) << value;
    EXPECT_EQ(port.ai(1).AiState, valid) << value;
  }
}

TEST(Szy206, SettingAddressesAsksWithAnotherControlByte) {
  PortBench port{"SZY206", kTwo};
  port.run(30ms);
  SetSzy206Addr(0);
  for (const std::string& station : {kFirst, kSecond})
    EXPECT_EQ(Next(port), Framed("0A" + station + "B0"));
}

TEST(Szy206, OnlyWholeValuesAreStoredAndABadFrameCostsItself) {
  const std::string good = Framed("83" + kFirst + "B0 00 50 00 00 00");
  std::string spoilt = Framed("83" + kFirst + "B0 00 70 00 00 00");
  spoilt[33] = '6';
  for (const std::string& bad :
       {Framed("83" + kFirst + "B0 00 70 00 00"), Framed("83" + kFirst + "51 00 70 00 00 00"),
        spoilt, good.substr(0, 20), std::string("68 C0 68"), std::string("68 FF 68 68 00 68")}) {
    SCOPED_TRACE(bad);
    PortBench port{"SZY206", kTwo};
    port.receive(bad);
    EXPECT_EQ(port.analog(1), 0);
    for (const BYTE byte : FromHex(good)) port.receive(std::vector{byte});
    EXPECT_EQ(port.analog(1), 5);
    if (bad == spoilt) {
      EXPECT_EQ(+SioParam[0].ErrMsgNum, 17u);
      EXPECT_EQ(+SioParam[0].LostSyncCnt, 1u);
    }
  }
}

TEST(Szy206, AStationThatAnswersWithoutAValueLosesItAndStaysOnline) {
  for (const char* answer : {"B0", "B0 00 50", "51 00 50 00 00 00"}) {
    PortBench port{"SZY206", "1,1,1,4103020010,rtu,0,0,0,1,4,3,,end"};
    for (int round = 0; round < 20; ++round) {
      ASSERT_NE(Next(port, 0, 4s), "");
      port.receive(Framed("83" + kFirst + (round < 4 ? "B0 00 50 00 00 00" : answer)));
      if (round == 8) {
        EXPECT_EQ(port.ai(0).AiState, 1);
      }
    }
    EXPECT_EQ(port.ai(0).AiState, 0) << answer;
    EXPECT_EQ(port.digital(0), 1);
  }
}

// Nothing is known any more by then.
TEST(Szy206, StationsAreAskedAtOnceBehindTheTwinAndBehindAnOutage) {
  PortBench port{"SZY206", "0,0,2,4103020010,rtu,0,0,0,1,4,300,,1,rtu,0,0,0,1,4,0,,end"};
  const auto both = [&] {
    for (const std::string& station : {kFirst, kSecond}) {
      EXPECT_EQ(Next(port, 0, 1s), Framed("01" + station + "B0"));
      port.receive(Framed("83" + station + "B0 00 50 00 00 00"));
    }
    EXPECT_EQ(Next(port, 0, 100s), "");
  };
  port.run(299s);
  both();
  SetSendRight(false);
  port.run(5s);
  SetSendRight(true);
  both();
  port.close();
  port.run(40s);
  port.open();
  both();
}

TEST(Szy206, CommandsDecideThePointAndWhetherAnythingIsAsked) {
  std::string thirty = "30";
  for (int i = 0; i < 29; ++i) thirty += ",1,0";
  const struct {
    std::string commands;
    int point;  // of the second station; -1: none
    bool asks;
  } cases[] = {{"2,16,0,4,1", 7, true},  // command 16 stands for five points
               {"2,17,1,4,0", 3, false}, {"1,4,0.02", 1, false},       {"1,3,1", -1, true},
               {"0,4,1", -1, false},     {thirty + ",4,1", -1, false}, {"2,0,1,4,1", -1, false}};
  for (const auto& [commands, point, asks] : cases) {
    SCOPED_TRACE(commands);
    PortBench port{"SZY206",
                   "0,0,2,7,rtu,0,0,0,0,1,0,,1,rtu,0,0,9," + commands + ",,end",
                   {{"inf/rtu.inf", "1,YC,设备描述\r\n4,YC,\r\n,YXALARM,\r\n"}}};
    EXPECT_EQ(!Next(port).empty(), asks);
    port.receive(Framed("83" + kSecond + "B0 00 50 00 00 00"));
    for (int i = 0; i < 32; ++i) EXPECT_EQ(port.analog(i), i == point ? 5 : 0) << i;
  }
}

std::vector<BenchPort> Reporting(int analogs) {
  return {{.protocol = "bypass", .analogs = analogs},
          {.protocol = "SZY206", .settings = kTwo, .forwarding = true, .analogs = analogs}};
}

TEST(Szy206, ReportsEveryTenSecondsAcrossMidnight) {
  LiveInChina();
  PortBench gateway{Reporting(4)};
  AdvanceTestClock(8 * 3600 - 5);
  int point = 0;
  for (const float value : {12.3456f, 789.6f, -1.0f, 3e10f}) gateway.setAnalog(point++, value);
  const std::string head = "B3" + kFirst +
                           "C0 45 23 01 00 00  90 07 00 00 00  00 00 00 00 00  99 99 99 99 99"
                           "00 00 00 00";
  EXPECT_EQ(Next(gateway, 1), Framed(head + "55 59 23 01 00"));
  gateway.receive(Framed("01" + kFirst + "B0"), 1);
  EXPECT_EQ(Next(gateway, 1, 9900ms), "");
  kit::MarkInvalid(0, PNT_AI, 1, 1);
  const std::string unknown = "B3" + kFirst +
                              "C0 45 23 01 00 00  AA AA AA AA AA  00 00 00 00 00  99 99 99 99 99"
                              "00 00 00 00";
  EXPECT_EQ(Next(gateway, 1, 200ms), Framed(unknown + "05 00 00 02 00"));
  gateway.setAnalog(1, 789.6f);
  StepTestClock(-60);
  EXPECT_EQ(Next(gateway, 1, 9800ms), "");
  EXPECT_EQ(Next(gateway, 1, 300ms), Framed(head + "15 59 23 01 00"));
  SetSendRight(false);
  EXPECT_EQ(Next(gateway, 1, 11s), "");
}

TEST(Szy206, AStationCodeMayHaveHexadecimalDigits) {
  PortBench port{"SZY206", "1,1,1,00418D2337,rtu,0,0,0,1,4,3,,end"};
  EXPECT_EQ(Next(port, 0, 4s), Framed("01 37 23 8D 41 00 B0"));
}

TEST(Szy206, AReportHasAsManyPointsAsItsLengthCanTell) {
  PortBench gateway{Reporting(60)};
  EXPECT_EQ(Next(gateway, 1, 59s), "");  // nobody has read the points yet
  gateway.run(1s);
  const std::vector<BYTE> report = FromHex(Next(gateway, 1));
  ASSERT_EQ(report.size(), 256u);
  EXPECT_EQ(report[1], 16 + 5 * 47);
}

}  // namespace
