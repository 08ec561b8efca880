#include <gmock/gmock.h>

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/line/checksum.h"
#include "driverkit/points/image.h"
#include "drivers/environment/reportline.h"
#include "records/state.h"
#include "route/commands.h"
#include "support/portbench.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr double kHalfPastNine = 1704418200;  // 2024-01-05 09:30:00 at UTC+8

struct Station : PortBench {
  explicit Station(int analogs, const std::string& codes = "2,YC,w01001,1,\n,,w21003,1,\n",
                   const std::string& pair = ",")
      : PortBench({BenchPort{.protocol = "bypass", .analogs = 200}, Line(analogs, pair),
                   Line(analogs, pair)},
                  {{"inf/dev.inf", codes}}) {
    close(2);
    setenv("TZ", "CST-8", 1);
    tzset();
    SetTestClock(kHalfPastNine + 0.0155);
  }
  static BenchPort Line(int analogs, const std::string& pair) {
    return {.protocol = "HJ212",
            .settings = "0,0,,,1,A1,32,2011,123456,2,0,dev,end",
            .pair = pair,
            .forwarding = true,
            .analogs = analogs};
  }
  std::vector<std::string> lines(std::chrono::milliseconds time, int port = 1) {
    run(time);
    std::vector<std::string> lines;
    std::istringstream frames(sent(port));
    for (std::string hex; std::getline(frames, hex, '|');)
      lines.emplace_back(environment::CharactersOf(FromHex(hex)));
    return lines;
  }
};

TEST(Hj212Reports, CarryEachValueWithItsValidityEveryCycle) {
  Station station(2);
  station.setAnalog(0, 7.2f);
  EXPECT_THAT(station.lines(59s),
              ElementsAre("##0198QN=20240105093000045;ST=32;CN=2011;PW=123456;MN=A1;Flag=4;CP=&&"
                          "w01001-Rtd=7.200000,w01001-Flag=N,w01001-SampleTime=20240105093000;"
                          "w21003-Rtd=0.000000,w21003-Flag=B,w21003-SampleTime=20240105093000"
                          "&&9C01\r\n"));
  kit::MarkInvalid(0, PNT_AI, 0, 1);
  EXPECT_THAT(station.lines(2s), ElementsAre(HasSubstr("w01001-Rtd=7.200000,w01001-Flag=B")));
  StepTestClock(-30);
  EXPECT_EQ(station.lines(50s).size(), 0u);
  EXPECT_EQ(station.lines(10s).size(), 1u);

  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = 0;
  EXPECT_THAT(station.lines(70s), IsEmpty());
}

TEST(Hj212Reports, TheHourlyOneNamesTheHourThatHasEnded) {
  const std::pair<double, std::string> cases[] = {{1709222400, "20240229230000"},
                                                  {1677600000, "20230228230000"},
                                                  {1735660800, "20241231230000"},
                                                  {1704434400, "20240105130000"}};
  for (const auto& [time, hour] : cases) {
    Station station(1);
    station.setAnalog(0, 7.2f);
    SetTestClock(time);
    EXPECT_THAT(station.lines(990ms), ElementsAre(HasSubstr("CN=2011")));
    EXPECT_THAT(station.lines(58s),
                ElementsAre(HasSubstr(";CN=2061;PW=123456;MN=A1;Flag=5;CP=&&DataTime=" + hour +
                                      ";w01001-Avg=7.200000,w01001-Flag=N&&")));
    station.close(1);  // for all of the hour's other minutes
    station.run(3s);
    SetTestClock(time + 3600);
    station.open(1);
    EXPECT_THAT(station.lines(2s), ElementsAre(HasSubstr("CN=2011"), HasSubstr("CN=2061")));
  }
}

TEST(Hj212Reports, TheHourIsToldOnceWhateverTheClockDoes) {
  Station station(1);
  station.setAnalog(0, 7.2f);
  const double ten = kHalfPastNine + 1800;
  std::size_t hours = 0;
  for (const double time : {ten, ten - 20, ten - 5}) {
    SetTestClock(time);
    for (const std::string& line : station.lines(30s)) hours += line.find("CN=2061") != line.npos;
  }
  EXPECT_EQ(hours, 1u);
}

TEST(Hj212Reports, HoursThatEndWhileThePlatformIsAwayAreToldWhenItIsBack) {
  Station station(1);
  const double ten = kHalfPastNine + 1800;
  station.close(1);
  SetTestClock(20);  // a board without a battery has just started
  station.run(61s);
  for (const int hour : {0, 1, 2}) {
    SetTestClock(ten + 3600 * hour);
    station.setAnalog(0, static_cast<float>(hour));
    station.run(61s);
    station.setAnalog(0, 99);
  }
  // Connections that end at once take none along.
  for (int i = 0; i < 5; ++i) {
    station.open(1);
    station.run(500ms);
    station.close(1);
    station.run(5s);
  }
  station.sent(1);
  station.open(1);
  EXPECT_THAT(station.lines(10s), ElementsAre(HasSubstr("DataTime=20240105090000;w01001-Avg=0."),
                                              HasSubstr("DataTime=20240105100000;w01001-Avg=1."),
                                              HasSubstr("DataTime=20240105110000;w01001-Avg=2.")));
  EXPECT_THAT(station.lines(60s), ElementsAre(HasSubstr("CN=2011")));
}

// The queue has no room for a report and an hour of that many.
TEST(Hj212Reports, AMissedHourOfManyFactorsIsToldWhole) {
  std::string codes = "128,YC,";
  for (int i = 0; i < 128; ++i) codes += (i == 0 ? "" : ",,") + std::string("w01001-0001,1,\n");
  Station station(128, codes);
  station.close(1);
  SetTestClock(kHalfPastNine + 1800);
  station.run(61s);
  station.open(1);
  std::size_t packets = 0;
  for (const std::string& line : station.lines(60s)) packets += line.find("CN=2061") != line.npos;
  EXPECT_GT(packets, 3u);
}

TEST(Hj212Reports, AnHourThatBothLinesOfAPairHaveMissedIsToldOnceOverEither) {
  for (const auto away : {20s, 61s}) {
    Station station(1, "1,YC,w01001,1,\n", "2,3");
    station.setAnalog(0, 7.2f);
    station.close(1);
    SetTestClock(kHalfPastNine + 1800);
    station.run(away);
    station.open(2);
    EXPECT_THAT(station.lines(10s, 2), ElementsAre(HasSubstr("CN=2011"), HasSubstr("CN=2061")));
    station.open(1);
    EXPECT_THAT(station.lines(10s), ElementsAre(HasSubstr("CN=2011")));
  }
}

// Behind a start in the hour's first minute, as the twin may have told it already.
TEST(Hj212Reports, TheHourWaitsForTheFirstValuesAsLongAsItsMinuteLasts) {
  for (const bool answers : {true, false}) {
    Station station(1);
    SetTestClock(kHalfPastNine + 1800 + 5);
    EXPECT_THAT(station.lines(40s), ElementsAre(HasSubstr("CN=2011")));
    if (answers) station.setAnalog(0, 7.2f);
    EXPECT_EQ(station.lines(2s).size(), answers ? 1u : 0u);
    EXPECT_EQ(station.lines(12s).size(), answers ? 0u : 1u);
  }
}

TEST(Hj212Reports, TakeTheirCodesFromTheLinesOfTheAnalogBlock) {
  const std::pair<const char*, const char*> cases[] = {
      {"3,YC,a,1,\n,,b,1\n,,c,1,\n,,d,1,\n", "a|b|c||"},
      {"2,YC,\n,,a,1,\n,,b,1,\n", "|a|b||"},  // the bare head is an entry too
      {"1,YX,x,1,\n3,YC,a,2,\n,note,b,1,\n,,c,1,\n", "a|b|||"},
      {"4,YC,a,1,\n,YM,b,1,\n,,c,1,\n", "a||||"},
      {"0,YC,a,1,\n", "||||"},
      {"", "||||"}};
  for (const auto& [lines, wanted] : cases) {
    const std::string report = Station(4, lines).lines(1s).at(0);
    std::string codes;
    for (auto at = report.find("-Rtd"); at != report.npos; at = report.find("-Rtd", at + 1)) {
      const auto from = report.find_last_of("&;", at) + 1;
      codes += report.substr(from, at - from) + "|";
    }
    EXPECT_EQ(codes, wanted) << lines;
  }
  EXPECT_THAT(Station(0).lines(1s), ElementsAre(HasSubstr(";Flag=4;CP=&&&&")));
}

TEST(Hj212Reports, OneThatOutgrowsAFrameLeavesInNumberedPackets) {
  std::string codes = "130,YC";
  for (int i = 0; i < 130; ++i) codes += Format("%sw%05d,1,\n", i == 0 ? "," : ",,", i);
  const auto packets = Station(130, codes).lines(30s);
  ASSERT_GT(packets.size(), 8u);
  int next = 0;
  for (std::size_t i = 0; i < packets.size(); ++i) {
    EXPECT_THAT(packets[i], HasSubstr(Format(";Flag=6;PNUM=%zu;PNO=%zu;CP=&&w%05d-Rtd",
                                             packets.size(), i + 1, next)));
    EXPECT_LE(packets[i].size(), 1024u + 12);
    while (packets[i].find(Format("w%05d-Rtd", next)) != std::string::npos) ++next;
  }
  EXPECT_EQ(next, 128);
}

TEST(Hj212Crc, IsThatOfTheStandardsExample) {
  EXPECT_EQ(kit::Hj212CRC16(kit::BytesOf(
                "QN=20160801085857223;ST=32;CN=1062;PW=100000;MN=010000A8900016F000169DC0;Flag=5;"
                "CP=&&RtdInterval=30&&")),
            0x1C80);
}

std::string Frame(const std::string& data, const std::string& fields = "CN=2011;PW=word;MN=B2") {
  const std::string segment =
      "QN=20240105093000045;ST=32;" + fields + ";Flag=4;CP=&&" + data + "&&";
  return Format("##%04zu%s%04X\r\n", segment.size(), segment.c_str(),
                kit::Hj212CRC16(kit::BytesOf(segment)));
}

const std::string kAcidity = "DataTime=20240105093000;w01001-Rtd=7.2,w01001-Flag=N";

// A1 has analogs from 0 on and no password, B2 those from 10 on. Digitals 2 and 3 show them.
struct Collecting : PortBench {
  Collecting() : PortBench("HJ212", "1,3,20,,2,A1,32,2011,,10,0,,B2,32,2011,word,9,0,,end") {}
  void hear(std::string_view text) { receive(std::vector<BYTE>(text.begin(), text.end())); }
  std::string values() const {
    std::string text;
    for (int i = 0; i < 32; ++i)
      if (ai(i).AiState != 0) text += Format("%d=%g ", i, static_cast<double>(analog(i)));
    return text;
  }
};

TEST(Hj212Collecting, StoresTheKnownFactorsOfTheDeviceThatProvedItself) {
  std::string spoilt = Frame(kAcidity);
  spoilt[spoilt.find("7.2")] = '8';
  const struct {
    std::string frame;
    const char* values;
    int online;
  } cases[] = {
      {Frame(kAcidity + ";w21003-Rtd=0.35,w21003-Flag=N"), "15=7.2 17=0.35 ", 1},
      {Frame("001-Rtd=1,011-Rtd=2,B00-Rtd=3,B01-Rtd=4,&&,w00000-Rtd=5;;w01018-Rtd=6,w0000x-Rtd=7"),
       "10=1 11=2 12=3 13=4 14=5 16=6 18=7 ", 1},
      {Frame("DataTime=1;w01001-Rtd=7.2;w21003-Flag=N,w21003-Rtd=1"), "", 1},
      {Frame("DataTime=1;001-Rtd=,011-Rtd=x,B00-Rtd=nan,B01-Rtd=2"), "11=0 12=0 13=2 ", 1},
      {Frame(kAcidity, "CN=2051;PW=word;MN=B2"), "", 1},
      {Frame(kAcidity, "CN=2011;PW=a##ny;MN=A1"), "5=7.2 ", 0},
      {Frame(kAcidity, "CN=2011;PW=wor;MN=B2"), "", 0},
      {Frame(kAcidity, "CN=2011;MN=B2"), "", 0},
      {Frame(kAcidity + ";MN=B2", "CN=2011;PW=word;MN=B22"), "", 0},
      {spoilt, "", 0},
      {"##0010" + Frame(kAcidity).substr(6), "15=7.2 ", 1},  // miscounted
      {"##2037" + Frame(kAcidity).substr(6), "", 0},
  };
  for (const auto& c : cases) {
    Collecting port;
    port.hear(c.frame);
    port.run(2s);
    EXPECT_EQ(port.values(), c.values) << c.frame;
    EXPECT_EQ(port.digital(3), c.online) << c.frame;
    EXPECT_EQ(port.sent(), "");
  }
}

// Behind its own start a collector sends 0 for the instruments that it hasn't reached yet.
TEST(Hj212Collecting, WhatItsSenderCallsNoReadingIsInvalidAndKeepsTheLastValue) {
  const struct {
    const char* data;
    const char* values;  // that are valid
    float shown = 7.2f;
  } cases[] = {
      {"w01001-Rtd=0,w01001-Flag=B", "11=2 "},
      {"w01001-Rtd=0,w01001-SampleTime=20240105093000,w01001-Flag=D", "11=2 "},
      {"w01001-Rtd=0,w01001-Flag=F&&", "11=2 "},
      {"w01001-Rtd=8,w01001-Flag=T", "11=2 15=8 ", 8},  // above its range
      {"w01001-Rtd=8,w01001-Flag=", "11=2 15=8 ", 8},
      {"011-Rtd=3,w01001-Rtd=8,w01001-Flag=B", "11=3 "},
  };
  for (const auto& c : cases) {
    Collecting port;
    port.hear(Frame("011-Rtd=2,011-Flag=N;" + kAcidity));
    port.hear(Frame(c.data));
    EXPECT_EQ(port.values(), c.values) << c.data;
    EXPECT_FLOAT_EQ(port.analog(15), c.shown) << c.data;
    port.hear(Frame(kAcidity));
    EXPECT_THAT(port.values(), HasSubstr("15=7.2")) << c.data;
  }
}

TEST(Hj212Collecting, StoresNothingBeyondADevicesShare) {
  PortBench port{"HJ212", "0,0,20,,2,A1,32,2011,,2,0,,B2,32,2011,word,2,0,,end"};
  const std::string frame = Frame("001-Rtd=1,011-Rtd=2,B00-Rtd=3,B01-Rtd=4", "CN=2011;MN=A1");
  port.receive(std::vector<BYTE>(frame.begin(), frame.end()));
  for (int i = 0; i < 32; ++i) EXPECT_EQ(port.ai(i).AiState, i < 2) << i;
}

TEST(Hj212Collecting, FindsAFrameBehindAnythingAndCountsWhatItDrops) {
  const std::string before[] = {"noise",           "#",
                                "##0000\r\n",      "##0900QN=1;MN=A1",
                                "##0001x0000\r\n", "##0100" + std::string(3000, 'x')};
  for (const std::string& junk : before) {
    Collecting port;
    for (const char c : junk + Frame(kAcidity)) port.hear({&c, 1});
    EXPECT_EQ(port.values(), "15=7.2 ") << junk;
    EXPECT_EQ(+SioParam[0].ErrMsgNum, junk.size()) << junk;
  }
}

TEST(Hj212Collecting, AFrameThatWasCutOffNeverGetsTheNextOnesValues) {
  Collecting port;
  const std::string next = Frame(kAcidity);
  for (int i = 0; i < 2000; ++i) {  // the CRC of some of them fits the two together
    const std::string cut = Format("CN=2011;MN=A1;CP=&&DataTime=%d;", i);
    port.hear("##0300" + cut + next);
    port.hear(Format("##%04zu", cut.size() + next.size() - 6) + cut + next);  // the length too
  }
  EXPECT_EQ(port.values(), "15=7.2 ");
}

TEST(Hj212Collecting, ASilentDeviceGoesOfflineAloneAndThePortWithTheLast) {
  Collecting port;
  port.hear(Frame(kAcidity));
  port.run(15s);
  port.hear(Frame(kAcidity, "CN=2011;MN=A1"));
  port.run(6s);
  EXPECT_EQ(port.values(), "5=7.2 ");
  EXPECT_THAT((std::array{port.digital(2), port.digital(3), +SioParam[0].Status}),
              ElementsAre(1, 0, 1));
  port.run(15s);
  EXPECT_EQ(+SioParam[0].Status, 0);
  port.hear(Frame(kAcidity));
  EXPECT_EQ(port.values(), "15=7.2 ");
}

TEST(Hj212Collecting, RefusesAControl) {
  Collecting port;
  BYTE execute[] = {0, 0, 0, 0, 1, 0, 0, 0, 2, 1};
  EXPECT_EQ(SendYkYtCommand_web(0, execute, sizeof execute), SendResult::kRefusedByDriver);
}

}  // namespace
