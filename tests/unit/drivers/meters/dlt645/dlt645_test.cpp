#include "drivers/meters/dlt645/dlt645.h"

#include "../metertest.h"
#include "base/file.h"
#include "base/paths.h"
#include "driverkit/points/image.h"
#include "drivers/meters/dlt645/port.h"

namespace {

// `meter`: the lowest byte of its address. The data are plain.
std::string Frame(const std::string& meter, const std::string& control, const std::string& data) {
  std::vector<BYTE> bytes = FromHex(data);
  for (BYTE& byte : bytes) byte += 0x33;
  return Summed("68" + meter + "00 00 00 00 00 68" + control + Count(data) + Hex(bytes));
}

constexpr char kSigned[] = "1,,,,,,1,0,,,,,32,1,0,8,,,,,,,,,,8";

TEST(Dlt645, OldEditionReadsGoToEveryMeterWhenThePeriodIsOver) {
  PortBench port{"DLT645", "0,0,2,345,dlt645,1997,0,1,1,1,200,,1,n,1997,0,1,1,1,0,x,end"};
  port.run(19950ms);
  EXPECT_EQ(port.sent(), "");
  port.run(30ms);
  EXPECT_EQ(port.sent(), "68 45 03 00 00 00 00 68 01 02 43 C3 21 16");
  EXPECT_EQ(NextFrame(port), "68 01 00 00 00 00 00 68 01 02 43 C3 DA 16");
}

TEST(Dlt645, NewEditionIsFrozenBeforeEachReadUntilItAnswers) {
  const std::string freeze = Frame("01", "16", "00 99 99 99");
  const std::string read = "68 01 00 00 00 00 00 68 11 04 33 34 34 35 B6 16";
  for (const std::string& answer : {Frame("01", "96", ""), Frame("01", "D6", "04")}) {
    PortBench port{"DLT645", "0,0,1,1,m,2007,0,1,1,28,10,t,end"};
    for (const std::string& expected : {freeze, read, freeze}) EXPECT_EQ(NextFrame(port), expected);
    port.receive(answer);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(NextFrame(port), read) << answer;
  }
}

TEST(Dlt645, TheNumberOfValueBytesTellsTheFormat) {
  const struct {
    bool is2007;
    const char* bytes;
    float value;
  } cases[] = {{false, "85", 85},
               {false, "20 82", 8220},
               {false, "56 34 92", 923456},
               {false, "78 56 34 12", 12345678},
               {false, "34 12 99 99 99 99 99 99", 1234},
               {true, "85", 85},
               {true, "20 22", 2220},
               {true, "20 A2", -2220},
               {true, "56 34 92", -123456},
               {true, "78 56 34 92", -12345678},
               {true, "56 34 92 30 08 01 03 24", 923456},
               {true, "34 92 11 11 11", 9234}};
  PortBench port{{BenchPort{.protocol = "DLT645",
                            .settings = "0,0,2,1,m,1997,0,1,1,28,0,t,2,m,2007,0,1,1,28,0,t,end",
                            .points = kSigned}}};
  for (const auto& [is2007, bytes, value] : cases) {
    port.receive(is2007 ? Frame("02", "91", std::string("00 01 01 02") + bytes)
                        : Frame("01", "81", std::string("11 B6") + bytes));
    EXPECT_EQ(port.analog(is2007), value) << bytes;
  }
}

// Each demand of a block has three bytes, in the new edition with its time behind them.
TEST(Dlt645, OfABlockOfDemandsTheTotalIsStored) {
  const struct {
    const char* settings;
    std::string answer;
  } cases[] = {
      {"0,0,1,1,m,1997,0,1,1,100,0,t,end", Frame("01", "81", "1F A0 56 34 12 11 11 11 22 22 22")},
      {"0,0,1,1,m,2007,0,1,1,100,0,t,end",
       Frame("01", "91", "00 FF 01 01 56 34 12 30 08 01 03 24 11 11 11 30 08 01 03 24")},
  };
  for (const auto& [settings, answer] : cases) {
    PortBench port{"DLT645", settings};
    port.receive(answer);
    EXPECT_EQ(port.analog(0), 123456) << settings;
  }
}

// Two meters with a block of demands, which takes five places, and a voltage.
TEST(Dlt645, ALineWithOtherPointsThanItsMetersIsTold) {
  constexpr char kDemands[] = "0,0,2,1,m,2007,0,5,2,100,0,28,0,t,2,m,2007,0,5,2,100,0,28,0,t,end";
  constexpr char kEnergies[] = "0,0,2,1,m,2007,0,5,1,92,0,t,2,m,2007,0,5,1,92,0,t,end";
  const struct {
    const char* settings;
    int analogs, counters;
    bool isTold, forwards = false;
    const char* declared = "";
  } cases[] = {{kDemands, 4, 0, true},
               {kDemands, 7, 0, true},
               {kDemands, 8, 0, false},
               {kDemands, 12, 0, false},
               {kDemands, 13, 0, true},
               {kDemands, 12, 1, true},
               {kEnergies, 0, 5, true},
               {kEnergies, 0, 6, false},
               {kEnergies, 0, 10, false},
               {kDemands, 0, 0, false, true},
               {kDemands, 12, 0, false, false, "6,YC\n"},
               {kDemands, 14, 0, true, false, "7,YC\n"},
               {kDemands, 14, 0, false, false, "6,YC\n1,YCALARM\n"}};
  for (const auto& c : cases) {
    std::filesystem::remove(FilePath(paths::kRunningLog));
    const PortBench port{{BenchPort{.protocol = "DLT645",
                                    .settings = c.settings,
                                    .forwarding = c.forwards,
                                    .analogs = c.analogs,
                                    .counters = c.counters}},
                         {{"inf/m.inf", c.declared}}};
    const std::string log = ReadFile(FilePath(paths::kRunningLog)).value_or("");
    EXPECT_EQ(log.find("port 1: its line has") != log.npos, c.isTold)
        << c.declared << c.analogs << " analogs, " << c.counters << " counters: " << log;
  }
}

// Without the number of meters, the first one's address stands in its place.
TEST(Dlt645, WhatALineHasTooMuchOfIsTold) {
  constexpr std::pair<const char*, const char*> kCases[] = {
      {"0,0,202403010001,m,2007,0,1,1,1,0,t,end", "port 1: number of meters "},
      {"0,0,1,1,m,2007,0,1,127,1,0,t,end", "port 1: number of commands 127 is refused"},
      {"0,0,1,1,m,2007,0,1,1,123,0,t,end", "port 1: command code 123 is refused"},
      {"0,0,1,1,m,2007,,1,1,92,0,t,end", "port 1: its line ends at an empty number"}};
  for (const auto& [settings, told] : kCases) {
    std::filesystem::remove(FilePath(paths::kRunningLog));
    const PortBench port{"DLT645", settings};
    const std::string log = ReadFile(FilePath(paths::kRunningLog)).value_or("");
    EXPECT_NE(log.find(told), log.npos) << settings << ": " << log;
  }
}

TEST(Dlt645, EachMeterKeepsToItsOwnListAndPoints) {
  // Meter 1: the block 901F with 3 values, then 9020. Meter 2: 9020 and 9010. Port 2 has another.
  PortBench ports{
      {BenchPort{.protocol = "DLT645",
                 .settings = "0,0,2,1,m,1997,0,3,2,92,0,2,0,t,2,m,1997,0,3,2,2,0,1,0,t,end"},
       BenchPort{.protocol = "DLT645", .settings = "0,0,1,1,m,1997,0,1,1,3,0,t,end"}}};
  ports.receive(Frame("01", "81", "1F 90  11 00 00 00  12 00 00 00  13 00"));
  ports.receive(Frame("01", "81", "20 90  14 00 00 00  99 00 00 00"));
  ports.receive(Frame("01", "81", "10 90  99 00 00 00"));
  ports.receive(Frame("02", "81", "10 90  22 00 00 00"));
  std::vector<float> counters;
  for (int i = 0; i < 7; ++i) counters.push_back(ports.pi(i).PiState ? ports.counter(i) : -1);
  EXPECT_EQ(counters, (std::vector<float>{11, 12, -1, 14, -1, 22, -1}));
}

TEST(Dlt645, AFrameIsFoundWhateverComesBeforeIt) {
  const std::string good = Frame("01", "81", "11 B6 20 02");
  std::string garbled = Frame("01", "81", "11 B6 99 09");
  garbled[37] ^= 1;
  const std::string befores[] = {"FE FE FE FE", "68 00 16 68", garbled, good.substr(0, 33),
                                 "68 01 00 00 00 00 00 68 81 B0"};
  for (const std::string& before : befores) {
    PortBench port{"DLT645", "0,0,1,1,m,1997,0,1,1,28,0,t,end"};
    for (const BYTE byte : FromHex(before + good)) port.receive(std::vector<BYTE>{byte});
    EXPECT_EQ(port.analog(0), 220) << before;
    if (before == garbled) {
      EXPECT_EQ(+SioParam[0].ErrMsgNum, 16u);
    }
  }
}

TEST(Dlt645, OnlyTheAskedMeterEndsTheWaitEvenWithAnError) {
  PortBench port{{BenchPort{.protocol = "DLT645",
                            .settings = "1,1,2,1,m,1997,0,1,1,28,100,t,2,m,1997,0,1,1,28,0,t,end",
                            .retry = 2}}};
  const std::string read = Frame("01", "01", "11 B6");
  EXPECT_EQ(NextFrame(port, 11s), read);
  port.receive(Frame("02", "81", "11 B6 20 02"));
  EXPECT_EQ(NextFrame(port), read);
  EXPECT_EQ(ConsoleOf([&] { port.receive(Frame("01", "C1", "02")); }),
            "DLT645ProcessData:　Error Packet, error type = 0x35\n");
  EXPECT_EQ(NextFrame(port), Frame("02", "01", "11 B6"));
  EXPECT_EQ(port.digital(0), 0);
  EXPECT_EQ(port.digital(1), 1);
}

// Gives the number of reads that have left.
int ServeVoltage(PortBench& port, std::chrono::seconds time, const std::string& silent = "") {
  int reads = 0;
  for (const double end = TimeEx2() + static_cast<double>(time.count()); TimeEx2() < end;) {
    const std::string read = NextFrame(port, 30ms);
    if (read.empty()) continue;
    ++reads;
    if (const std::string meter = read.substr(3, 2); meter != silent)
      port.receive(Frame(meter, "81", "11 B6 20 02"));
  }
  return reads;
}

TEST(Dlt645, ASilentMeterGoesOfflineAloneAndOneThatIsNotAskedDoesNot) {
  PortBench port{"DLT645", "1,1,2,1,m,1997,0,1,1,28,450,t,2,m,1997,0,1,1,28,450,t,end"};
  ServeVoltage(port, 46s);
  for (int second = 0; second < 100; ++second) {
    ServeVoltage(port, 1s);
    ASSERT_EQ(port.ai(0).AiState + port.digital(0), 2) << second;
  }
  for (int second = 0; second < 90; ++second) {  // one reply is lost
    ServeVoltage(port, 1s, second < 45 ? "01" : "");
    ASSERT_EQ(port.ai(0).AiState + port.digital(0), 2) << second;
  }
  ServeVoltage(port, 160s, "01");
  for (const int meter : {0, 1}) {
    EXPECT_EQ(port.digital(meter), meter);
    EXPECT_EQ(port.ai(meter).AiState, meter);
  }
}

TEST(Dlt645, OldMetersWithTheSamePeriodsAreReadOnceAPeriod) {
  std::string settings = "0,0,25";
  for (int meter = 1; meter <= 24; ++meter)
    settings += "," + std::to_string(meter) + ",m,1997,0,1,2,28,200,1,200,t";
  PortBench port{"DLT645", settings + ",25,m,2007,0,1,0,28,0,t,end"};
  EXPECT_EQ(ServeVoltage(port, 30s), 2 * 24);  // and none goes to the new one
  for (int meter = 0; meter < 24; ++meter) EXPECT_EQ(port.ai(meter).AiState, 1) << meter;
}

// In lists of their own, in one that they share, and of the old edition.
TEST(Dlt645, MetersAreAskedAtOnceWhenNothingIsKnownAnyMore) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"DLT645", "0,0,2,1,m,2007,0,1,1,28,3000,t,2,m,2007,0,1,1,28,3000,t,end", "12"},
      {"DLT645", "0,0,2,1,m,1997,0,1,1,28,3000,t,2,m,1997,0,1,1,28,3000,t,end", "12"},
      {"QZ645", "0,0,2,1,m,2007,2,m,2007,0,1,1,28,3000,end", "12"},
      {"QZ645", "0,0,2,1,m,1997,2,m,1997,0,1,1,28,3000,end", "12"}};
  for (const auto& [protocol, settings, expected] : cases) {
    PortBench port{protocol, settings};
    for (const char* meter : {"01", "02"}) port.receive(Frame(meter, "96", ""));
    for (const bool twin : {true, false}) {
      LoseAll(port, twin);
      std::string asked;
      for (int i = 0; i < 20; ++i) {
        const std::string read = NextFrame(port, 1s);
        if (read.empty()) continue;
        const std::string meter = read.substr(3, 2);
        asked += meter[1];
        port.receive(read.substr(24, 2) == "01" ? Frame(meter, "81", "11 B6 20 02")
                                                : Frame(meter, "91", "00 01 01 02 20 02"));
      }
      std::ranges::sort(asked);
      EXPECT_EQ(asked, expected) << protocol << settings;
    }
  }
}

// Meters of the old edition with addresses from 1 on, read once a second.
std::string Voltages(int meters) {
  std::string settings = "1,1," + std::to_string(meters);
  for (int meter = 1; meter <= meters; ++meter)
    settings += "," + std::to_string(meter) + ",m,1997,0,1,1,28,10,t";
  return settings + ",end";
}

TEST(Dlt645, WhoseFirstAnswerIsAnErrorIsReadInTheNextRound) {
  PortBench port{"DLT645", Voltages(9)};
  for (int read = 0; read < 18; ++read) {
    const std::string meter = NextFrame(port).substr(3, 2);
    port.run(300ms);
    port.receive(read < 9 ? Frame(meter, "C1", "02") : Frame(meter, "81", "11 B6 20 02"));
  }
  for (int meter = 0; meter < 9; ++meter) EXPECT_EQ(port.ai(meter).AiState, 1) << meter;
}

// The third one refuses everything, the fourth is dead for a minute.
TEST(Dlt645, BesideAMeterThatOnlyRefusesADeadOneComesBack) {
  PortBench port{"DLT645", Voltages(4)};
  for (const double back = TimeEx2() + 60; TimeEx2() < back + 10;) {
    const std::string read = NextFrame(port);
    const std::string meter = read.substr(3, 2);
    if (meter == "04" && TimeEx2() < back) continue;
    port.run(300ms);
    port.receive(meter == "03" ? Frame(meter, "C1", "02") : Frame(meter, "81", "11 B6 20 02"));
  }
  EXPECT_EQ(port.digital(2), 0);
  EXPECT_EQ(port.digital(3), 1);
}

TEST(Dlt645, WhatAMeterRefusesFromNowOnLosesItsPoint) {
  PortBench port{"DLT645", "1,1,1,1,m,1997,0,1,2,28,100,29,100,t,end"};
  for (int read = 0; read < 24; ++read) {
    const std::string frame = NextFrame(port, 11s);
    const bool first = frame == Frame("01", "01", "11 B6");
    const bool refuses = first && read >= 4;
    port.receive(refuses ? Frame("01", "C1", "02")
                         : Frame("01", "81", std::string(first ? "11" : "12") + "B6 20 02"));
    EXPECT_EQ(port.ai(1).AiState, 1);
  }
  EXPECT_EQ(port.ai(0).AiState, 0);
  EXPECT_EQ(port.digital(0), 1);
}

TEST(Dlt645, ALineThatGivesBackWhatIsSentIsReadAllTheSame) {
  PortBench port{{BenchPort{
      .protocol = "DLT645", .settings = "0,0,1,1,m,1997,0,1,1,28,100,t,end", .retry = 1}}};
  const std::string read = NextFrame(port, 11s);
  port.receive(read);
  EXPECT_EQ(NextFrame(port, 1100ms), read);               // nobody has answered
  port.receive(read + Frame("01", "01", "11 B6 20 02"));  // bit 7 of the answer may be missing
  EXPECT_EQ(port.analog(0), 220);
}

TEST(Dlt645, SilentMetersDontStopTheOthersPeriods) {
  std::string settings = "0,0,5";
  for (const char* meter : {"1", "2", "3", "4"})
    settings += std::string(",") + meter + ",m,2007,0,1,1,28,1,t";
  PortBench port{"DLT645", settings + ",5,m,2007,0,1,1,28,100,t,end"};
  int reads = 0;
  for (const double end = TimeEx2() + 120; TimeEx2() < end;)
    reads += NextFrame(port) == Frame("05", "11", "00 01 01 02");
  EXPECT_GE(reads, 5);  // every 10 s, and up to 8 s for those whose turn comes first
}

// The power is due again before all meters have told it.
TEST(Dlt645, ABusyLineIsAskedForWhatIsSeldomDueToo) {
  std::string settings = "0,0,3";
  for (const char* meter : {"1", "2", "3"})
    settings += std::string(",") + meter + ",m,2007,0,1,2,28,1,1,300,t";
  PortBench port{"DLT645", settings + ",end"};
  std::map<std::string, int> energies;
  for (const double end = TimeEx2() + 100; TimeEx2() < end;) {
    const std::string asked = NextFrame(port), meter = asked.substr(3, 2);
    const bool energy = asked == Frame(meter, "11", "00 00 01 00");
    energies[meter] += energy;
    port.receive(asked == Frame(meter, "16", "00 99 99 99") ? Frame(meter, "96", "")
                 : energy ? Frame(meter, "91", "00 00 01 00 00 00 00 00")
                          : Frame(meter, "91", "00 01 01 02 00 22"));
  }
  EXPECT_EQ(energies, (std::map<std::string, int>{{"01", 3}, {"02", 3}, {"03", 3}}));
}

TEST(Dlt645, AlarmCodesLieBehindTheValuesOfAllMeters) {
  PortBench port{"DLT645",
                 "0,0,2,1,m,1997,0,1,2,28,0,1,0,t,2,m,1997,0,1,2,28,0,1,0,t,end",
                 {{"inf/m.inf", "2,YC\n1,YCALARM\n3,YXALARM\n1,YMALARM\n9,YC,设备描述\n"}}};
  auto& source = static_cast<AI_DEF*>(SioParam[0].m_psVelox->AiPtr)[1];
  source.fHigh_High_Alarm_Limit = 40, source.fHigh_Alarm_Limit = 30;
  source.fLow_Alarm_Limit = 20, source.fLow_Low_Alarm_Limit = 10;
  port.receive(Frame("02", "81", "11 B6 41"));
  EXPECT_EQ(port.ai(9).AiState, 0);
  tolvyconfigured = 1;
  const std::pair<std::string, float> cases[] = {
      {"41", 5}, {"40", 1}, {"25", 2}, {"09", 6}, {"10", 2}};
  for (const auto& [value, code] : cases) {
    port.receive(Frame("02", "81", "11 B6" + value));
    EXPECT_EQ(port.analog(9), code) << value;
  }
  port.receive(Frame("02", "81", "10 90 01 00 00 00"));
  for (int i = 0; i < 16; ++i) EXPECT_EQ(port.ai(i).AiState, i == 1 || i == 9 || i == 13) << i;
}

TEST(Dlt645, BroadcastsLeaveOnceAndHoldTheLine) {
  PortBench port{{BenchPort{.protocol = "DLT645",
                            .settings = "0,0,1,1,m,1997,0,1,1,91,0,t,end",
                            .checkTime = 3,
                            .retry = 2}}};
  EXPECT_EQ(NextFrame(port), Summed("68 99 99 99 99 99 99 68 08 06 33 33 49 34 36 57"));
  dlt645::SetDlt645Addr(0, 345);
  EXPECT_EQ(NextFrame(port, 190ms), "");
  EXPECT_EQ(NextFrame(port), Summed("68 99 99 99 99 99 99 68 0A 06 78 36 33 33 33 33"));
  EXPECT_EQ(NextFrame(port), "");
}

TEST(Dlt645, MoreMetersThanABufferHoldsAreAllAsked) {
  std::string settings = "0,0,1024";
  for (int i = 1; i <= 1024; ++i) settings += "," + std::to_string(i) + ",m,1997";
  PortBench port{{BenchPort{
      .protocol = "QZ645", .settings = settings + ",0,1,1,1,100000,end", .retryTime = 0.02}}};
  int reads = !NextFrame(port, 20s).empty();
  while (reads < 1024 && !NextFrame(port, 100ms).empty()) ++reads;
  EXPECT_EQ(reads, 1024);
}

TEST(Dlt645, WhatCannotBeAskedForIsLeftOut) {
  for (const char* settings :
       {"0,0,0,end", "0,0,99999999,1,m,1997,0,1,1,1,1,t,end", "0,0,1,1,m,1997,0,1,127,1,1,t,end",
        "0,0,1,1,m,1997,0,1,1,112,1,t,end", "0,0,1,1,m,1997,0,1,2,0,1,1,1,t,end",
        "0,0,1,1,m,1997,,1,1,1,1,t,end"}) {
    PortBench port{"DLT645", settings};
    EXPECT_EQ(NextFrame(port, 1s), "") << settings;
  }
}

TEST(Dlt645, HelpEndsWithItsTitle) {
  EXPECT_STREQ(gpStrDLT645ConfigInfo[112], "*******DLT645规约结束*******");
  EXPECT_STREQ(gpStrQZ645ConfigInfo[113], "");
}

TEST(Qz645, MetersHaveOneAddressByteAndTakeTurnsWithOneList) {
  PortBench port{"QZ645", "1,1,2,1234,m,2007,7,m,2007,0,1,1,1,200,end"};
  for (const char* meter : {"34", "07"}) port.receive(Frame(meter, "96", ""));
  for (const char* meter : {"07", "34", "07", "34"}) {
    EXPECT_EQ(NextFrame(port, 9900ms), "");
    EXPECT_EQ(NextFrame(port, 200ms), Frame(meter, "11", "00 00 01 00"));
    port.receive(Frame(meter, "91", std::string("00 00 01 00") + meter + "00 00 00"));
  }
  EXPECT_EQ(port.digital(0), 1);
  EXPECT_EQ(port.counter(0), 34);
  EXPECT_EQ(port.counter(1), 7);
  port.run(75s);
  EXPECT_EQ(port.digital(0), 0);
  EXPECT_EQ(port.pi(0).PiState, 0);
}

// Meter 1 is of the old edition, meter 2 of the new one and wants acknowledgements.
struct Dlt645Slave : testing::Test {
  PortBench gateway{{BenchPort{.protocol = "bypass", .analogs = 170, .counters = 16},
                     BenchPort{.protocol = "DLT645",
                               .settings = "0,0,2,1,m,1997,0,1,0,1,0,t,2,m,2007,1,1,0,1,0,t,end",
                               .forwarding = true,
                               .analogs = 170,
                               .counters = 16,
                               .retry = 2}}};

  Dlt645Slave() {
    for (int i = 0; i < 170; ++i) kit::WriteRaw(0, PNT_AI, i, 1234000 + i);
    for (int i = 0; i < 16; ++i) kit::WriteRaw(0, PNT_PI, i, 5678900 + i);
    kit::WriteRaw(0, PNT_PI, 1, 123456000);
    kit::MarkInvalid(0, PNT_PI, 2, 1);
  }
};

TEST_F(Dlt645Slave, AnswersReadsFromTheMetersOwnPoints) {
  const std::pair<std::string, std::string> cases[] = {
      {Frame("01", "01", "10 90"), Frame("01", "81", "10 90 00 89 67 05")},
      {Frame("01", "03", "20 90"), Frame("01", "81", "20 90 00 60 45 23")},
      {Frame("01", "01", "11 B6"), Frame("01", "81", "11 B6 27 40")},
      {Frame("01", "01", "30 B6"), Frame("01", "81", "30 B6 33 40")},
      {Frame("01", "01", "10 A0"), Frame("01", "81", "10 A0 08 40 23")},
      {Frame("01", "01", "10 B0"), Frame("01", "81", "10 B0 16 40 23 01")},
      {Frame("01", "01", "2F E3"), Frame("01", "81", "2F E3 81 40")},
      {Frame("02", "11", "00 00 02 00"), Frame("02", "91", "00 00 02 00 09 89 67 05")},
      {Frame("02", "11", "11 B6 00 00"), Frame("02", "81", "11 B6 09 41")},
      {Frame("01", "01", "3F E3"), ""},  // row 83 would be the next meter's
      {Frame("01", "01", "10 91"), ""},  // not valid
      {Frame("01", "01", "1F 90"), ""},
      {Frame("01", "01", "99 99"), ""},
      {Frame("01", "04", "10 90"), ""},
      {Frame("01", "01", "10"), ""},
      {Frame("02", "11", "00 01 01 02"), ""},
      {Frame("03", "01", "10 90"), ""}};
  for (const auto& [request, answer] : cases) {
    gateway.receive(request, 1);
    EXPECT_EQ(NextFrame(gateway, 200ms, 1), answer) << request;
  }
}

TEST_F(Dlt645Slave, TellsNoNegativeValueAndDoesNotAnswerItself) {
  kit::WriteRaw(0, PNT_AI, 33, static_cast<DWORD>(-125));
  gateway.receive(Frame("01", "01", "30 B6"), 1);
  EXPECT_EQ(NextFrame(gateway, 200ms, 1), "");
  gateway.receive(Frame("01", "01", "11 B6"), 1);
  const std::string answer = NextFrame(gateway, 200ms, 1);
  EXPECT_NE(answer, "");
  gateway.receive(answer, 1);
  EXPECT_EQ(NextFrame(gateway, 200ms, 1), "");
}

TEST_F(Dlt645Slave, RepeatsAnAnswerThatWantsToBeAcknowledged) {
  for (const auto& [request, times] :
       {std::pair{Frame("01", "01", "10 90"), 1}, {Frame("02", "11", "00 00 01 00"), 3}}) {
    gateway.receive(request, 1);
    int answers = 0;
    while (!NextFrame(gateway, 2s, 1).empty()) ++answers;
    EXPECT_EQ(answers, times);
  }
}

}  // namespace
