/*
 * Checks a gateway that passes the points of a device on port 0 to a panel on port 1. Tests write
 * raw values or states on port 0, let the bench's time run and read the frames that leave port 1:
 * the regular feed, the clock and warnings. In the other direction they put key frames on port 1
 * and look at the orders that reach the driver of port 0. That driver only appends to the shared
 * list of orders, which Gateway clears for each new bench.
 */
#include "drivers/rail/z4000e/z4000e.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/time/xtime.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "point/pointimage.h"
#include "route/commands.h"
#include "support/runninglog.h"
#include "unit/drivers/site/line.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> orders;  // point, step and operation, as the devices' driver got them
const FUNCTION_CALL kDevices{
    .Timer = [](int) {},
    .YkYtProcess = [](int, unsigned char* buf,
                      int) { orders.push_back(ToHex(buf + 4, 1) + " " + ToHex(buf + 8, 2)); }};

// Address 1, then the seconds between two feeds of digitals and of analogs, long enough here to
// keep the line quiet. The first registers of digitals, analogs and warnings follow as 100, 200
// and 300, and p names the file inf/p.inf.
const char* const kQuiet = "1,9999,9999,100,200,300,400,500,p,end";

PortBench Gateway(const std::string& lines, const char* items = kQuiet, int analogs = 2,
                  int digitals = 4) {
  orders.clear();
  return PortBench{{{.protocol = "DEMO1",
                     .analogs = analogs,
                     .digitals = digitals,
                     .controls = 3,
                     .setpoints = 0,
                     .driver = &kDevices},
                    {.protocol = "Z4000E",
                     .settings = items,
                     .forwarding = true,
                     .analogs = analogs,
                     .digitals = digitals,
                     .controls = 3,
                     .setpoints = 0,
                     .checkTime = 2}},
                   {{"inf/p.inf", lines}}};
}

// Register and text, without its time, of the warnings that leave until the line is quiet.
std::vector<std::string> Warnings(PortBench& gateway) {
  // This ends at the first 300 ms without a frame, so it needs a feed as rare as in kQuiet. Frames
  // of the feed are passed over. Six bytes stand before the text and 22 behind it, hence the 28.
  std::vector<std::string> texts;
  for (std::string frame; !(frame = TextOfHex(Next(gateway, 1, 300ms))).empty();)
    if (frame[3] == 0x1E)
      texts.push_back(std::to_string(frame[4] + 256 * frame[5]) + " " +
                      frame.substr(6, frame.size() - 28));
  return texts;
}

TEST(Z4000e, TheFeedAndTheClock) {
  PortBench gateway = Gateway("", "1,2,2,100,200,end", 2, 3);
  gateway.setAnalog(0, 70000.9f);
  gateway.setAnalog(1, -3.7f);
  gateway.setDigital(1, 2);
  // Register 200 is C8 00, low byte first. Values lose their fraction and keep 16 bits: 70000 -
  // 65536 = 4464 is 70 11, and -3 is FD FF.
  const std::string analogs = Crc("1B 01 07 1C C8 00 70 11 FD FF");
  EXPECT_EQ(Next(gateway, 1), analogs);
  EXPECT_EQ(Next(gateway, 1, 1900ms), "");
  // Digitals go one to a frame, more than 90 ms apart. State 2 of the second one is sent as 1.
  for (const char* digital : {"64 00 00", "65 00 01", "66 00 00"}) {
    EXPECT_EQ(Next(gateway, 1), Crc(std::string("1B 01 04 1C ") + digital));
    EXPECT_EQ(Next(gateway, 1, 90ms), "");
  }
  EXPECT_EQ(Next(gateway, 1), analogs);

  std::tm time{.tm_sec = 9,
               .tm_min = 8,
               .tm_hour = 7,
               .tm_mday = 5,
               .tm_mon = 2,
               .tm_year = 124,
               .tm_isdst = -1};
  SetTestClock(static_cast<double>(std::mktime(&time)));
  Z4000ESendSystemTime(1);
  EXPECT_EQ(TextOfHex(Next(gateway, 1)), "[HD240305070809]");
}

TEST(Z4000e, MorePointsThanAFrameOrThePollBufferHolds) {
  PortBench gateway = Gateway("", "1,1,9999,0,0,end", 130, 1000);
  // The length byte counts what lies between itself and the CRC: 3 bytes and two for each value.
  // Its greatest odd number, 255, allows 126 values, and with 3 bytes before and 2 after them the
  // frame has 260.
  const std::vector<BYTE> analogs = FromHex(Next(gateway, 1));
  EXPECT_EQ(analogs.size(), 260);
  EXPECT_EQ(analogs.at(2), 255);
  for (int i = 0; i <= 1000; ++i) {
    const std::vector<BYTE> frame = FromHex(Next(gateway, 1));
    ASSERT_EQ(frame.at(4) + 256 * frame.at(5), i % 1000);
  }
}

TEST(Z4000e, ManyDigitalsDontHoldUpTheAnalogs) {
  PortBench gateway = Gateway("", "1,1,1,0,5000,end", 2, 300);
  int analogs = 0;
  // A round of 300 digitals takes some 30 s, the 110 frames looked at about 11 s. Analogs are due
  // each second, so they must get in between the digitals. Their length is 3 + 2 * 2 = 7, that of
  // a digital is 4.
  for (int i = 0; i < 110; ++i) analogs += FromHex(Next(gateway, 1)).at(2) == 7;  // two values
  EXPECT_GE(analogs, 9);
}

TEST(Z4000e, ConditionsOfAnalogs) {
  // Rows without a text expect no warning. The limits are 10 and 20: '&' means strictly between
  // them, '$' outside them, and neither includes a limit itself. '#' ignores the limits and looks
  // the value up in the VELOXVALUE lines, where 4 is missing. An unknown sign never warns.
  const struct {
    char condition;
    int raw;
    const char* text;
  } cases[] = {{'<', 9, "9.00) t"},
               {'<', 10},
               {'<', -5, "-5.00) t"},
               {'>', 11, "11.00) t"},
               {'>', 10},
               {'&', 10},
               {'&', 15, "15.00) t"},
               {'&', 20},
               {'$', 9, "9.00) t"},
               {'$', 15},
               {'$', 21, "21.00) t"},
               {'#', 5, "5.00) five\n"},
               {'#', 4},
               {'?', 5}};
  for (const auto& c : cases) {
    PortBench gateway = Gateway(std::string("1,AIWARING,I,2,") + c.condition +
                                ",10,20,t\n2,VELOXVALUE,3,three\n2,,5,five\n");
    for (const int point : {0, 1}) kit::WriteRaw(0, PNT_AI, point, c.raw);
    std::vector<std::string> wanted;
    if (c.text != nullptr) wanted.push_back(std::string("300 I (\xD6\xB5:") + c.text);
    EXPECT_EQ(Warnings(gateway), wanted) << c.condition << c.raw;
  }
}

TEST(Z4000e, AComputedValueWarnsToo) {
  PortBench gateway = Gateway("1,AIWARING,I,1,<,-10,0,t\n");
  PROV_AI_PNT computed{.fFactor = 1};
  SetPorvPntMsg(1, 0, &computed, PNT_AI, PNT_NAME);
  // The value goes straight into the gateway's own point, past the raw values of port 0, and is
  // compared with -10.
  for (const float value : {-5.0f, -12.0f}) {
    computed.EuValue = value;
    SetPorvPntMsg(1, 0, &computed, PNT_AI, PNT_PROV_VALUE);
    EXPECT_EQ(Warnings(gateway).size(), value < -10 ? 1 : 0);
  }
}

TEST(Z4000e, AFloodOfWarningsGoesRoundTheSlotsAndLosesNone) {
  std::string lines = "200,DIWARING,开,1,t\n";
  for (int i = 2; i <= 200; ++i)
    lines += ",,Q," + std::to_string(i) + ",t" + std::to_string(i) + "\n";
  PortBench gateway = Gateway(lines, kQuiet, 2, 200);
  for (int i = 0; i < 200; ++i) gateway.setDigital(i, 0);
  EXPECT_THAT(Warnings(gateway), IsEmpty());
  // Every point changes at once. There are 50 slots, 300 to 349, so warning 50 is in 300 again and
  // warning 199 in 300 + 199 % 50 = 349.
  for (int i = 0; i < 200; ++i) gateway.setDigital(i, i == 0 ? 1 : 2);
  const std::vector<std::string> texts = Warnings(gateway);
  ASSERT_EQ(texts.size(), 200);
  EXPECT_EQ(texts[0], "300 \xBF\xAA (\xD7\xB4\xCC\xAC:\xBA\xCF) t");
  EXPECT_EQ(texts[50], "300 Q (\xD7\xB4\xCC\xAC:\xB7\xD6) t51");
  EXPECT_EQ(texts[199], "349 Q (\xD7\xB4\xCC\xAC:\xB7\xD6) t200");
}

TEST(Z4000e, OnlyAChangeWarns) {
  PortBench gateway = Gateway("3,DIWARING,A,1,t\n,,B,2,t\n,,C,3,t\n1,AIWARING,I,1,>,10,0,high\n");
  const auto warnings = [&gateway](const std::string& states) {
    for (int i = 0; i < 3; ++i) gateway.setDigital(i, states[i] - '0');
    std::string names;
    // The name follows three digits and a blank, so it is character 4.
    for (const std::string& text : Warnings(gateway)) names += text[4];
    return names;
  };
  // First states are no changes, not even B's 1.
  EXPECT_EQ(warnings("010"), "");
  EXPECT_EQ(warnings("110"), "A");
  kit::WriteEvent(0, 0, 0, LocalNow(), kit::kByItself);  // an old one
  gateway.run(6s);
  EXPECT_EQ(warnings("110"), "");
  // The state before the gap is remembered: the same one coming back is silent, a different one
  // warns.
  kit::MarkInvalid(0, PNT_DI, 0, 3);
  gateway.run(60ms);
  EXPECT_EQ(warnings("110"), "");
  kit::MarkInvalid(0, PNT_DI, 0, 3);
  gateway.run(60ms);
  EXPECT_EQ(warnings("111"), "C");  // it has changed in the meantime

  std::string told;
  // An analog warns when its condition becomes true, even with its first value. 12 and 13 stay
  // above 10 and are silent; 9 ends that, so 14 warns again.
  for (const int raw : {11, 12, 13, 9, 14, 15}) {
    kit::WriteRaw(0, PNT_AI, 0, raw);
    told += std::to_string(Warnings(gateway).size());
  }
  EXPECT_EQ(told, "100010");
}

// They begin no new section, and nothing is missing there.
TEST(Z4000e, LaterLinesMayRepeatTheCount) {
  PortBench gateway = Gateway("2,DIWARING,A,1,t\n2,,B,2,t\n");
  EXPECT_EQ(Logged("inf/p.inf"), "");
  for (const int state : {0, 1}) {
    for (const int point : {0, 1}) gateway.setDigital(point, state);
    EXPECT_EQ(Warnings(gateway).size(), 2 * state);
  }
}

TEST(Z4000e, TheReserveLineOfAPairTakesNoWarningAway) {
  // Both lines of the pair serve the same points. A change that the reserve line sees first must
  // still be there for the line in use.
  const BenchPort panel{
      .protocol = "Z4000E", .settings = kQuiet, .pair = "2,3", .forwarding = true};
  PortBench gateway{{{.protocol = "DEMO1", .driver = &kDevices}, panel, panel},
                    {{"inf/p.inf", "2,DIWARING,A,1,t\n,,B,2,t\n"}}};
  for (const int point : {0, 1}) gateway.setDigital(point, 0);
  gateway.run(1s);
  gateway.sent(1);
  gateway.setDigital(0, 1);
  gateway.run(30ms);
  gateway.setDigital(1, 1);  // while the line in use is busy with the first
  EXPECT_EQ(Warnings(gateway).size(), 2);
}

// The first can only close, the second has two steps, the third repeats it, the fourth isn't
// forwarded.
const char* const kControls =
    "4,YKCMD,5,1,1,7,1,0,,,,\n,,5,2,0,8,0,0,9,0,0,1,8,1,0,9,1,0\n,,5,1,0,8,0,0\n,,5,1,0,10,0,0\n";

TEST(Z4000e, KeysBecomeExecutionsOrNothing) {
  PortBench gateway = Gateway(kControls);
  // The CRC is right in each, so the content alone is refused: an opening of the first control,
  // unknown registers, a value of 2, a second step by itself, a wrong function, and lengths too
  // short for a key.
  for (const char* refused :
       {"04 1D 07 00 00", "04 1D 00 00 00", "04 1D 08 00 02", "04 1D 09 00 00", "04 1D 0A 00 00",
        "04 1C 08 00 00", "03 1D 08 00", "02 1D 08", "01 1D", "00"}) {
    gateway.receive(Crc(std::string("1B 01 ") + refused), 1);
    EXPECT_THAT(orders, IsEmpty()) << refused;
  }
  // A wrong CRC and a lone 1B must not cost the key behind them. Address 9 is taken as well.
  // Register 8 with 0 fits two lines of the table, and only the earlier one, control 2, gets the
  // order.
  gateway.receive("1B 01 04 1D 07 00 01 00 00 " + Crc("1B 01 04 1D 08 00 00") + " 1B " +
                      Crc("1B 09 04 1D 08 00 01") + " " + Crc("1B 01 04 1D 07 00 01"),
                  1);
  EXPECT_THAT(orders, ElementsAre("02 02 01", "02 02 02", "01 02 02"));
}

TEST(Z4000e, AKeyOutlivesTheFeedButNotALongGap) {
  PortBench gateway = Gateway(kControls, "1,0,0,100,200,300,400,500,p,end");
  const std::string key = Crc("1B 01 04 1D 08 00 00");
  for (const auto gap : {300ms, 2000ms}) {
    // Eleven characters are the first four bytes; character 11 is the blank. After 300 ms the rest
    // completes the key, although the feed has been sending meanwhile. After 2 s the half has been
    // dropped, so the count stays 1.
    gateway.receive(key.substr(0, 11), 1);
    gateway.run(gap);
    gateway.receive(key.substr(12), 1);
    EXPECT_EQ(orders.size(), 1);
  }
}

TEST(Z4000e, NoKeyPassesAClosedLineAStandbyUnitOrASelection) {
  PortBench gateway = Gateway(kControls);
  const std::string key = Crc("1B 01 04 1D 08 00 00");
  gateway.close(0);
  gateway.receive(key, 1);
  gateway.open(0);
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  gateway.receive(key, 1);
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  YKYT_PARAM selection{1, 3, 1, kTowardsDevice};
  SendYkYtCommand2(0, &selection);
  gateway.receive(key, 1);
  // Only the selection of control 3 has arrived. The keys before it were dropped, not kept for
  // later, and the one after it must wait until the selection has run out.
  EXPECT_THAT(orders, ElementsAre("03 01 01"));
  gateway.run(200s);
  gateway.receive(key, 1);
  EXPECT_THAT(orders, ElementsAre("03 01 01", "02 02 01"));
}

}  // namespace
