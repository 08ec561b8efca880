#include "drivers/building/bams/bams.h"

#include <gmock/gmock.h>

#include "base/bytes.h"
#include "drivers/building/members.h"
#include "route/commands.h"
#include "support/runninglog.h"
#include "unit/drivers/site/line.h"

namespace {

using testing::ElementsAre;
using testing::StartsWith;

constexpr int kStatusPoint = 99;
constexpr char kCells[] = "1,DTDY,3,0,2\n2,DTDYREG,WORD,2,AI,2\n";

struct Line {
  std::string sequence = "a";
  bool tcp = false;
  int order = 1;
  std::vector<std::pair<int, int>> systems = {{1, 1}};  // first address and clusters

  std::string text() const {
    std::string text = "1,100," + sequence + ",,5,0," + (tcp ? "1," : "0,");
    text += std::to_string(systems.size());
    for (const auto& [address, clusters] : systems)
      text += "," + std::to_string(address) + "," + std::to_string(clusters) + ",," +
              std::to_string(order) + ",rack,,,battery,,,,,,,,,";
    return text + ",end";
  }
};

struct Master : PortBench {
  explicit Master(const std::string& map, const Line& line = {})
      : PortBench({{.protocol = "BAMS", .settings = line.text(), .analogs = 130, .digitals = 100}},
                  {{"inf/battery.inf", map}}) {}

  // The data answer the request.
  void exchange(const std::string& request, const std::string& data) {
    EXPECT_EQ(Next(*this), Crc(request));
    const BYTE count = static_cast<BYTE>(FromHex(data).size());
    receive(Crc(request.substr(0, 12) + "00 " + ToHex(&count, 1) + " " + data));
  }
  std::vector<float> analogs(int count) const {
    std::vector<float> values(count);
    for (int i = 0; i < count; ++i) values[i] = analog(i);
    return values;
  }
  std::string states(int count) const {
    std::string bits;
    for (int i = 0; i < count; ++i) bits += di(i).DiState != 0 ? "01"[digital(i)] : '-';
    return bits;
  }
};

TEST(BamsMaster, EachSectionHasItsLetterAndItsRegisters) {
  std::string map;
  for (const char* name : {"DTDY", "DTWD", "CFDGL", "ZHL", "DTSOC", "BLNMOS", "XTZHL"})
    map += std::string("1,") + name + ",3,16,1\n1," + name + "REG,WORD,2,AI,1\n";
  Master port(map, {.sequence = "abcdXefgh"});
  for (const std::string block : {"08", "10", "18", "20", "28", "30", "F8"})
    port.exchange("01 03 " + block + " 10 00 01", "00 " + block);
  EXPECT_THAT(port.analogs(7), ElementsAre(0x08, 0x10, 0x18, 0x20, 0x28, 0x30, 0xF8));
}

TEST(BamsMaster, PointsGoBySystemClusterAndSection) {
  // The temperatures have no map, and the general values follow the voltages all the same.
  Master port(std::string(kCells) + "1,DTWD,3,0,1\n1,ZHL,3,0,1\n2,ZHLREG,BYTE,,,,BYTE-BIT,1,di,1\n",
              {.sequence = "ad", .systems = {{1, 2}, {20, 1}}});
  port.exchange("01 03 08 00 00 02", "00 01 00 02");
  port.exchange("14 03 08 00 00 02", "00 07 00 08");
  port.exchange("01 03 20 00 00 01", "03 01");
  port.exchange("14 03 20 00 00 01", "09 04");
  port.exchange("02 03 08 00 00 02", "00 04 00 05");
  port.exchange("14 03 08 00 00 02", "00 07 00 08");
  port.exchange("02 03 20 00 00 01", "06 02");
  EXPECT_THAT(port.analogs(10), ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9, 0));
  EXPECT_EQ(port.states(25), "100000000100000000100000-");
}

// Two clusters with 4 cell voltages, a temperature and 16 alarms each. Digital 100 shows that the
// system is online.
TEST(BamsMaster, AMapThatLeavesOutARegisterIsTold) {
  const std::string rest = "1,DTWD,3,0,1\n1,DTWDREG,WORD,2,AI,1\n1,ZHL,3,0,2\n";
  const std::string cells = "1,DTDY,3,0,4\n", alarms = "2,ZHLREG,WORD-BIT,2,DI,2\n";
  const std::string whole = cells + "4,DTDYREG,WORD,2,AI,4\n" + rest;
  const struct {
    std::string map;
    int analogs, digitals;
    const char* told;
  } cases[] = {
      {whole + alarms, 10, 100, ""},
      {whole + alarms, 10, 64, ""},
      {cells + "4,DTDYREG,WORD,2,AI,3\n" + rest + alarms, 10, 64,
       "port 1: its line has 10 analogs, the maps of its systems bring 8: DTDYREG in "
       "inf/battery.inf must describe 4 registers, not 3\n"},
      {cells + "3,DTDYREG,WORD,2,AI,4\n" + rest + alarms, 10, 64,
       "port 1: its line has 10 analogs, the maps of its systems bring 8: DTDYREG in "
       "inf/battery.inf must describe 4 registers, not 3\n"},
      // Who counts as the map does leaves the last cell out.
      {cells + "3,DTDYREG,WORD,2,AI,3\n" + rest + alarms, 8, 64, ""},
      {cells + "3,DTDYREG,WORD,2,AI,3\n" + rest + alarms, 8, 66, ""},  // two spare digitals
      {whole + "1,ZHLREG,WORD-BIT,2,DI,1\n", 10, 64,
       "port 1: its line has 64 digitals, the maps of its systems bring 32: ZHLREG in "
       "inf/battery.inf must describe 2 registers, not 1\n"},
      {whole + "1,ZHLREG,WORD-BIT,2,DI,1\n", 10, 32, ""},
      {whole + alarms, 15, 64,
       "port 1: its line has 15 analogs, the maps of its systems bring 10: count clusters and "
       "values anew\n"},
  };
  for (const auto& test : cases) {
    const PortBench port({{.protocol = "BAMS",
                           .settings = Line{.systems = {{1, 2}}}.text(),
                           .analogs = test.analogs,
                           .digitals = test.digitals}},
                         {{"inf/battery.inf", test.map}});
    EXPECT_EQ(Logged("of its systems"), test.told) << test.map;
  }
}

TEST(BamsMaster, EveryClusterGetsEveryRequestOfASection) {
  Master port("1,DTDY,3,0,2,3,16,1\n2,DTDYREG,DWORD,4,AI,1,WORD,2,AI,5\n", {.systems = {{1, 2}}});
  port.exchange("01 03 08 00 00 02", "00 00 00 01");
  port.exchange("02 03 08 00 00 02", "00 00 00 03");
  port.exchange("01 03 08 10 00 01", "00 02");
  port.exchange("02 03 08 10 00 01", "00 04");
  EXPECT_THAT(port.analogs(4), ElementsAre(1, 2, 3, 4));
}

TEST(BamsMaster, ValuesInEveryByteOrder) {
  const std::tuple<int, const char*, const char*> cases[] = {
      {0, "00 00 20 41 85 FF 60 79 FE FF 01 80", "0000000110000000"},
      {1, "41 20 00 00 FF 85 FF FE 79 60 01 80", "1000000000000001"},
      {2, "00 00 41 20 FF 85 79 60 FF FE 01 80", "1000000000000001"},
      {3, "20 41 00 00 85 FF FE FF 60 79 01 80", "0000000110000000"}};
  for (const auto& [order, data, states] : cases) {
    Master port("1,DTDY,3,0,6\n4,DTDYREG, Float ,4,AI,1,UINT,2,,0,INT,4,AI,1,WORD-BIT,2,DI,1 # x\n",
                {.order = order});
    port.exchange("01 03 08 00 00 06", data);
    EXPECT_THAT(port.analogs(3), ElementsAre(10, -123, -100000)) << order;
    EXPECT_EQ(port.states(16), states) << order;
  }
}

TEST(BamsMaster, WhichSerialRepliesCount) {
  const std::string good = "01 03 08 00 00 04 00 07 00 08";
  const struct {
    std::string reply;
    bool online;
    float value;
  } cases[] = {{"55 01 01 " + Crc(good), true, 7},
               {good + " 00 00 " + Crc(good), true, 7},
               {"01 03 08 00 FF FF " + Crc(good), true, 7},
               {Crc("FF 03 08 00 00 04 00 07 00 08"), true, 7},
               {good + " 00 00", false, 0},
               {Crc("02 03 08 00 00 04 00 07 00 08"), false, 0},  // the next cluster
               {Crc("01 04 08 00 00 04 00 07 00 08"), true, 0},
               {Crc("01 03 08 00 00 02 00 07"), true, 0},
               {Crc("01 83 0C"), true, 0}};
  for (const auto& [reply, online, value] : cases) {
    Master port(kCells, {.systems = {{1, 2}}});
    Next(port);
    for (const BYTE byte : FromHex(reply)) port.receive(std::vector{byte});
    EXPECT_EQ(port.digital(kStatusPoint), online) << reply;
    EXPECT_EQ(port.analog(0), value) << reply;
    EXPECT_EQ(Next(port, 0, 200ms).empty(), !online) << reply;
  }
}

TEST(BamsMaster, OnTcpTheLongestReplyAndAnExceptionEndTheExchange) {
  Master port("1,DTDY,3,0,125\n125,DTDYREG,WORD,2,AI,125\n", {.tcp = true});
  const std::string request = "00 00 00 00 00 06 01 03 08 00 00 7D";
  EXPECT_EQ(Next(port), request);
  port.receive("00 00 00 00 00 02 00 00 00 00 00 03 01 83 0C");  // a bad header drops its piece
  port.receive("00 00 00 00 00 06 01 03 08 00 00 00");           // no data
  EXPECT_EQ(port.digital(kStatusPoint), 0);
  port.receive("00 00 00 00 00 03 01 83 0C");
  EXPECT_EQ(Next(port, 0, 200ms), request);
  port.receive("00 00 00 00 01 00 01 03 08 00 00 FA");
  port.receive(std::vector<BYTE>(250, 1));
  EXPECT_EQ(port.analog(124), 257);
}

TEST(BamsMaster, ALateReplyOnTcpIsNotTakenForAnotherSection) {
  Master port(std::string(kCells) + "1,DTWD,3,0,2\n2,DTWDREG,WORD,2,AI,2\n",
              {.sequence = "ab", .tcp = true});
  const std::string cells = "00 00 00 00 00 0A 01 03 08 00 00 04 0C E4 0C E5";
  Next(port);
  port.receive(cells);
  EXPECT_EQ(Next(port), "00 00 00 00 00 06 01 03 10 00 00 02");
  EXPECT_EQ(Next(port), "00 01 00 00 00 06 01 03 08 00 00 02");
  EXPECT_EQ(Next(port), "00 02 00 00 00 06 01 03 10 00 00 02");
  port.receive(cells);
  EXPECT_EQ(port.ai(2).AiState, 0);
  port.receive("00 02 00 00 00 0A 01 03 10 00 00 04 00 19 00 1A");
  EXPECT_EQ(port.analog(2), 25);
}

TEST(BamsMaster, ASilentSystemGoesOfflineAndIsAskedOn) {
  Master port(kCells);
  port.exchange("01 03 08 00 00 02", "00 01 00 02");
  port.run(4900ms);
  EXPECT_EQ(port.digital(kStatusPoint) + port.ai(1).AiState, 2);
  port.run(200ms);
  EXPECT_EQ(port.digital(kStatusPoint) + port.ai(1).AiState, 0);
  port.sent();
  port.exchange("01 03 08 00 00 02", "00 01 00 02");
  EXPECT_EQ(port.digital(kStatusPoint) + port.ai(1).AiState, 2);
}

TEST(BamsMaster, ASilentClusterLosesItsOwnPointsAndLeavesItsTurn) {
  Master port(std::string(kCells) + "1,DTWD,3,0,2\n", {.sequence = "ab", .systems = {{1, 3}}});
  std::set<int> dead;
  std::map<int, int> asked;
  const auto run = [&](double seconds) {
    asked.clear();
    for (int i = 0; i < seconds * 100; ++i) {
      port.run(10ms);
      const std::string request = port.sent();
      if (request.empty()) continue;
      const int cluster = request[1] - '0';
      ++asked[cluster];
      if (!dead.contains(cluster)) port.receive(Crc(request.substr(0, 12) + "00 04 00 07 00 07"));
    }
    std::string valid;
    for (int i = 0; i < 6; ++i) valid += port.ai(i).AiState != 0 ? '+' : '-';
    return valid + (port.digital(kStatusPoint) != 0 ? " on" : " off");
  };
  EXPECT_EQ(run(5), "++++++ on");
  dead = {2};
  EXPECT_EQ(run(20), "++--++ on");
  EXPECT_EQ(run(60), "++--++ on");
  EXPECT_GE(asked[3], 2 * asked[2]);
  EXPECT_GT(asked[2], 10);
  dead = {1, 2, 3};
  EXPECT_EQ(run(10), "------ off");
  dead = {1};
  EXPECT_EQ(run(20), "--++++ on");
}

TEST(BamsMaster, WithoutRequestsNothingLeavesAndControlsAreRefused) {
  for (const char* settings : {"0,0,a,,,0,0,0,end", "0,0,a,,,0,0,1,1,1,,1,rack,,,missing,end",
                               "0,0,a,,,0,0,1,1,1,other,1,rack,,,battery,end"}) {
    PortBench port{"BAMS", settings, {{"inf/battery.inf", kCells}}};
    const unsigned refused = RefusedControls();
    BYTE message[10];
    ByteWriter(message).u32le(0).u32le(1).u8(2).u8(1);
    BuildingYkYtProcess(0, message, sizeof message);
    EXPECT_EQ(RefusedControls(), refused + 1) << settings;
    port.receive(Crc("01 03 08 00 00 04 00 07 00 08"));
    EXPECT_EQ(Next(port), "") << settings;
  }
}

// Analog i has the value 10 (i + 1).
struct Slave : PortBench {
  explicit Slave(const std::string& map, Line line = {}, int analogs = 12, int read = 600)
      : PortBench({{.protocol = "bypass", .analogs = analogs},
                   {.protocol = "BAMS",
                    .settings = (line.systems = {{1, 16}}, line.text()),
                    .forwarding = true,
                    .analogs = analogs}},
                  {{"inf/battery.inf", map}}) {
    for (int i = 0; i < std::min(analogs, read); ++i)
      setAnalog(i, 10.0f * static_cast<float>(i + 1));
  }

  std::string ask(const std::string& bytes) {
    receive(bytes, 1);
    return Next(*this, 1, 200ms);
  }
};

TEST(BamsSlave, AnswersByTheMapOfTheSection) {
  Slave port(std::string(kCells) +
             "1,DTWD,3,0,4\n2,DTWDREG,FLOAT,4,AI,2\n"             // from point 2
             "1,ZHL,3,8,6\n2,ZHLREG,FLOAT,8,AI,1,DWORD,4,AI,1\n"  // 6
             "1,XTZHL,3,0,2\n");                                  // 12
  const std::pair<const char*, const char*> cases[] = {
      {"01 03 08 00 00 02", "01 03 08 00 00 04 00 0A 00 14"},
      {"10 03 08 00 00 01", "10 03 08 00 00 02 00 0A"},
      {"01 04 10 00 00 04", "01 04 10 00 00 08 41 F0 00 00 42 20 00 00"},
      {"01 03 10 02 00 03", "01 03 10 02 00 06 42 20 00 00 00 32"},
      {"01 03 10 00 00 03", "01 03 10 00 00 04 41 F0 00 00"},  // no half of a value
      {"01 03 20 08 00 06", "01 03 20 08 00 0C 40 51 80 00 00 00 00 00 00 00 00 50"},
      {"01 04 08 00 00 02", "01 84 01"},
      {"01 05 08 00 FF 00", "01 85 01"},
      {"01 14 02 00 00", "01 94 01"},
      {"01 03 08 00 00 1A", "01 83 08"},
      {"01 03 F8 00 00 01", "01 83 08"},
      {"01 03 09 00 00 01", "01 83 0C"},
      {"01 03 20 07 00 01", "01 83 0C"},
      {"01 02 08 00 00 01", "01 82 0C"},
      {"01 06 08 00 00 01", ""},
      {"00 10 08 00 00 04 08 00 00 00 00 00 00 00 00", ""},
      {"00 03 08 00 00 01", ""},
      {"11 03 08 00 00 01", ""},
      {"FF 03 08 00 00 01", ""}};
  for (const auto& [request, answer] : cases)
    EXPECT_EQ(port.ask(Crc(request)), *answer != 0 ? Crc(answer) : "") << request;
  EXPECT_EQ(port.ask("01 03 08 00 00 01 00 00"), "");
  EXPECT_EQ(port.ask("01 " + Crc("01 03 08 00 00 01")), Crc("01 03 08 00 00 02 00 0A"));
}

TEST(BamsSlave, PointsThatNobodyHasReadYetAreNoZeroes) {
  Slave port(kCells, {}, 12, 1);
  EXPECT_EQ(port.ask(Crc("01 03 08 00 00 02")), Crc("01 83 06"));
  port.setAnalog(1, 20);
  EXPECT_EQ(port.ask(Crc("01 03 08 00 00 02")), Crc("01 03 08 00 00 04 00 0A 00 14"));
}

TEST(BamsSlave, ARegisterShowsTheSamePointWhereverTheReadBegins) {
  Slave port("1,DTDY,3,0,7\n5,DTDYREG,WORD,2,AI,3,FLOAT,4,AI,2\n1,DTWD,3,4,3\n");
  const std::pair<std::string, std::string> cases[] = {
      {"08 00 00 07", "08 00 00 0E 00 0A 00 14 00 1E 42 20 00 00 42 48 00 00"},
      {"08 01 00 01", "08 01 00 02 00 14"},
      {"08 02 00 03", "08 02 00 06 00 1E 42 20 00 00"},
      {"08 05 00 02", "08 05 00 04 42 48 00 00"},
      {"10 04 00 03", "10 04 00 06 00 50 00 5A 00 64"},  // without a map
      {"10 06 00 01", "10 06 00 02 00 64"}};
  for (const auto& [request, answer] : cases)
    EXPECT_EQ(port.ask(Crc("01 03 " + request)), Crc("01 03 " + answer)) << request;
}

TEST(BamsSlave, FourBytesGoInTheSystemsOrder) {
  for (const auto& [order, data] :
       {std::pair{0, "00 00 20 41 14 00 00 00"}, std::pair{2, "00 00 41 20 00 14 00 00"},
        std::pair{3, "20 41 00 00 00 00 14 00"}}) {
    Slave port("1,DTDY,3,0,4\n2,DTDYREG,FLOAT,4,AI,1,INT,4,AI,1\n", {.order = order});
    EXPECT_EQ(port.ask(Crc("01 03 08 00 00 04")), Crc(std::string("01 03 08 00 00 08 ") + data));
  }
}

TEST(BamsSlave, TcpRequestsAreCutByLengthAndKeepTheirNumbers) {
  Slave port("1,DTDY,3,0,600\n", {.tcp = true}, 600);
  EXPECT_EQ(port.ask("00 05 00 00 00 06 01 03 08 00 00 02 00 06 00 00 00"),
            "00 05 00 00 00 0A 01 03 08 00 00 04 00 0A 00 14");
  EXPECT_EQ(port.ask("06 00 03 00 00 00 01 12 34 00 00 00 06 01 03 08 00 00 01"),
            "00 06 00 00 00 03 00 83 0C");
  EXPECT_EQ(Next(port, 1), "12 34 00 00 00 08 01 03 08 00 00 02 00 0A");
  // 507 registers fill an answer.
  EXPECT_THAT(port.ask("00 07 00 00 00 06 01 03 08 00 01 FB"),
              StartsWith("00 07 00 00 03 FC 01 03 08 00 03 F6 00 0A"));
  EXPECT_EQ(port.ask("00 08 00 00 00 06 01 03 08 00 01 FC"), "00 08 00 00 00 03 01 83 08");
}

}  // namespace
