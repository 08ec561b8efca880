#include "drivers/building/qzmodbus/qzmodbus.h"

#include <gmock/gmock.h>

#include "base/bytes.h"
#include "base/time/xtime.h"
#include "drivers/building/qzmodbus/site.h"
#include "route/bysource.h"
#include "unit/drivers/relayline.h"
#include "unit/drivers/site/line.h"

namespace {

using testing::ElementsAre;
using testing::StartsWith;

constexpr int kStatusPoint = 90;
constexpr int kSelect = 1, kExecute = 2, kCancel = 3, kClose = 1, kOpen = 2;
constexpr char kAnalog[] = "1,YCCMD,3,0,1\n";
constexpr char kCoil[] = "1,YKCMD,5,1,0,16,0,0,1,16,65280,0\n";

struct Line {
  std::string sequence = "adp";
  bool broadcast = false;
  bool tcp = false;
  std::string devices = "1,1";  // how many, and their addresses
  int order = 1;
  std::string file = "device";

  std::string text() const {
    return "1,91," + sequence + ",20,5," + (broadcast ? "1," : "0,") + (tcp ? "1," : "0,") +
           devices + "," + std::to_string(order) + "," + file + ",end";
  }
};

// What the second port hears of the controls that it gives: "step point operation".
std::vector<std::string> answers;
const FUNCTION_CALL kStation{.YkYtProcess = [](int, BYTE* message, int) {
  answers.push_back(std::to_string(message[8]) + " " + std::to_string(message[4]) + " " +
                    std::to_string(message[9] & 0x7F));
}};

struct Master : PortBench {
  explicit Master(const std::string& map, const Line& line = {}, BenchPort port = {})
      : PortBench({configured(std::move(port), line),
                   {.protocol = "bypass", .forwarding = true, .driver = &kStation}},
                  {{"inf/" + line.file + ".inf", map}}) {
    answers.clear();
  }

  void exchange(const std::string& request, const std::string& reply) {
    EXPECT_EQ(Next(*this), Crc(request));
    receive(Crc(reply));
  }
  static void control(int number, int step, int operation) {
    ControlSourcePoint(0, number - 1, operation == kClose, step, {1, number});
  }
  std::string states(int first, int count) const {
    std::string bits;
    for (int i = first; i < first + count; ++i) bits += di(i).DiState != 0 ? "01"[digital(i)] : '-';
    return bits;
  }

 private:
  static BenchPort configured(BenchPort port, const Line& line) {
    port.protocol = "QZMODBUS";
    port.settings = line.text();
    port.digitals = 100;
    return port;
  }
};

TEST(QzModbusValues, DevicesShareTheTemplateAndTheirPointsFollowOneAnother) {
  Master port("1,YCCMD,4,0,2\n1,YAOXINCMD,1,16,3,3,7,1\n1,YMCMD,3,20,2\n1,SOECMD,3,99,1\n",
              {.sequence = "addpe", .devices = "2,1,7"});
  const std::pair<std::string, std::array<std::string, 2>> steps[] = {
      {"04 00 00 00 02", {"04 04 00 01 FF 85", "04 04 00 03 00 04"}},
      {"01 00 10 00 03", {"01 01 FD", "01 01 02"}},
      {"03 00 07 00 01", {"03 02 80 01", "03 02 00 02"}},
      {"03 00 14 00 02", {"03 04 00 01 00 02", "03 04 00 00 00 09"}},
      {"03 00 63 00 01", {"03 02 FF FF", "03 02 FF FF"}}};  // events are not read
  for (const auto& [request, replies] : steps) {
    port.exchange("01 " + request, "01 " + replies[0]);
    port.exchange("07 " + request, "07 " + replies[1]);
  }
  EXPECT_THAT((std::array{port.analog(0), port.analog(1), port.analog(2), port.analog(3)}),
              ElementsAre(1, -123, 3, 4));
  EXPECT_EQ(port.states(0, 19), "1011000000000000001");
  EXPECT_EQ(port.states(19, 20), "0100100000000000000-");
  EXPECT_THAT((std::array{port.counter(0), port.counter(1)}), ElementsAre(65538, 9));
}

TEST(QzModbusValues, LayoutsInEveryByteOrder) {
  const std::tuple<int, std::string, std::string> cases[] = {
      {0, "85 FF 60 79 FE FF 00 00 00 00 00 00 04 40", "00 00 20 41"},
      {1, "FF 85 FF FE 79 60 40 04 00 00 00 00 00 00", "41 20 00 00"},
      {2, "FF 85 79 60 FF FE 00 00 00 00 00 00 40 04", "00 00 41 20"},
      {3, "85 FF FE FF 60 79 04 40 00 00 00 00 00 00", "20 41 00 00"}};
  for (const auto& [order, mixed, ten] : cases) {
    Master port(
        "1,YCCMD,3,0,7,3,20,2\n4,AIREG,i1,1,L2,1,f4,1,f2,1\n1,YMCMD,3,40,2\n1,PIREG,f2,1\n"
        "1,YAOXINCMD,3,50,1\n",
        {.sequence = "aapd", .order = order});
    port.exchange("01 03 00 00 00 07", "01 03 0E " + mixed);
    port.exchange("01 03 00 14 00 02", "01 03 04 " + ten);
    port.exchange("01 03 00 28 00 02", "01 03 04 " + ten);
    port.exchange("01 03 00 32 00 01", "01 03 02 01 00");
    EXPECT_THAT((std::array{port.analog(0), port.analog(1), port.analog(2), port.analog(3),
                            port.counter(0)}),
                ElementsAre(-123, -100000, 2.5, 10, 10))
        << order;
    EXPECT_EQ(port.states(0, 9), order == 0 ? "100000000" : "000000001") << order;
  }
}

TEST(QzModbusValues, ALayoutWithoutABodyLeavesPlainRegisters) {
  Master port("1,YCCMD,3,0,1,3,9,1\n2,AIREG\n1,YMCMD,3,20,2\n1,PIREG\n", {.sequence = "aap"});
  port.exchange("01 03 00 00 00 01", "01 03 02 00 05");
  port.exchange("01 03 00 09 00 01", "01 03 02 00 06");
  port.exchange("01 03 00 14 00 02", "01 03 04 00 00 00 07");
  EXPECT_THAT((std::array{port.analog(0), port.analog(1), port.counter(0)}), ElementsAre(5, 6, 7));
}

TEST(QzModbusValues, StatesStopAtTheNextRequestAndTheNextDevice) {
  Master port("1,SIEMENSCMD,2,0,8,1,1,100,8\n6,YX,1,1,1,,,6\n", {.devices = "2,1,2"});
  port.exchange("01 02 00 00 00 08", "01 02 01 FF");
  EXPECT_EQ(port.states(0, 7), "1111---");
  port.exchange("02 02 00 00 00 08", "02 02 01 F0");
  port.exchange("01 01 00 64 00 08", "01 01 01 FF");
  EXPECT_EQ(port.states(0, 11), "1111110000-");
}

TEST(QzModbusReplies, WhichOnesCount) {
  const std::string good = "01 03 02 00 07";  // its check sum is F9 86
  const struct {
    Line line;
    std::string reply;
    bool online;
    float value;
  } cases[] = {{{}, "55 01 00 " + Crc(good), true, 7},
               {{}, good + " 00 00 " + Crc(good), true, 7},
               {{}, good + " F9 00", false, 0},
               {{.file = "mh600"}, good + " F9 00", true, 7},
               {{.file = "mh600"}, good + " 00 86", false, 0},
               {{.devices = "2,1,2"}, Crc("02 03 02 00 07"), false, 0},
               {{}, Crc("01 04 02 00 07"), true, 0},
               {{}, Crc("01 03 04 00 07 00 07"), true, 0},
               {{}, Crc("01 83 02"), true, 0},
               {{.devices = "2,1,2"}, Crc("01 83 06"), true, 0},
               {{.tcp = true}, "12 34 00 00 00 05 " + good, true, 7},
               {{.tcp = true}, "00 00 00 00 00 03 02 83 02 00 00 00 00 00 05 " + good, true, 7},
               {{.tcp = true}, "00 00 00 00 00 03 01 83 02", true, 0},
               {{.tcp = true}, "00 00 00 00 00 03 01 83 06", true, 0},
               {{.tcp = true}, "00 00 00 00 00 03 01 03 00", false, 0},
               {{.tcp = true}, "00 00 00 01 00 05 " + good, false, 0}};
  for (const auto& [line, reply, online, value] : cases) {
    Master port(kAnalog, line);
    EXPECT_EQ(Next(port),
              line.tcp ? "00 00 00 00 00 06 01 03 00 00 00 01" : Crc("01 03 00 00 00 01"));
    for (const BYTE byte : FromHex(reply)) port.receive(std::vector{byte});
    EXPECT_EQ(port.digital(kStatusPoint), online) << reply;
    EXPECT_EQ(port.analog(0), value) << reply;
    EXPECT_EQ(Next(port, 0, 200ms).empty(), !online) << reply;
  }
}

TEST(QzModbusReplies, OnALineWithEchoTheReplyFollowsTheRequest) {
  Master port(kAnalog);
  qzmodbus::PortOf(0)->m_iRecvSendData = true;
  const std::string request = Next(port);
  port.receive(Crc("01 03 02 00 05") + " " + request + " 01 03 02 00 06 00 00");
  EXPECT_EQ(port.ai(0).AiState, 0);
  port.receive(request + " " + Crc("01 03 02 00 07"));
  EXPECT_EQ(port.analog(0), 7);
}

TEST(QzModbusWatch, ASilentDeviceLosesItsOwnPointsAndRests) {
  Master port("1,YCCMD,3,0,1\n", {.devices = "2,1,2"});
  port.exchange("01 03 00 00 00 01", "01 03 02 00 01");
  port.exchange("02 03 00 00 00 01", "02 03 02 00 02");
  // How often the second device is asked while only the first one answers.
  const auto asked = [&](std::chrono::milliseconds time) {
    int count = 0;
    for (; time > 0ms; time -= 10ms) {
      port.run(10ms);
      const std::string frame = port.sent();
      if (frame.starts_with("01")) port.receive(Crc("01 03 02 00 01"));
      count += frame.starts_with("02") ? 1 : 0;
    }
    return count;
  };
  asked(6500ms);
  EXPECT_THAT((std::array{+port.ai(0).AiState, +port.ai(1).AiState}), ElementsAre(1, 0));
  EXPECT_EQ(port.states(kStatusPoint, 2), "10");
  EXPECT_EQ(port.toolMessages.back().command, 0x8314);
  EXPECT_THAT(port.toolMessages.back().data, ElementsAre(1, 0));
  EXPECT_EQ(asked(18s), 3);  // on a busy line it rests for the offline time
}

TEST(QzModbusWatch, OneThatNeverAnswersIsTriedAfterEachRest) {
  Master port(kAnalog);
  EXPECT_NE(Next(port), "");
  EXPECT_EQ(Next(port, 0, 19s), "");
  EXPECT_NE(Next(port), "");
}

TEST(QzModbusWatch, BehindAClosedPortDevicesGoOffline) {
  Master port(kAnalog);
  port.exchange("01 03 00 00 00 01", "01 03 02 00 01");
  port.close();
  port.run(5100ms);
  EXPECT_EQ(port.digital(kStatusPoint) + port.ai(0).AiState, 0);
}

TEST(QzModbusWatch, AForwardingPortOnlyReportsAtItsPeriod) {
  PortBench port{{{.protocol = "bypass"},
                  {.protocol = "QZMODBUS", .settings = Line{}.text(), .forwarding = true}},
                 {{"inf/device.inf", kAnalog}}};
  port.receive(Crc("01 03 00 00 00 01"), 1);
  port.run(3s);
  port.toolMessages.clear();
  port.run(3s);
  EXPECT_LE(port.toolMessages.size(), 2U);  // to a session and to the connection
  EXPECT_FALSE(port.toolMessages.empty());
  EXPECT_EQ(port.sent(1), "");
}

TEST(QzModbusWatch, WithoutDevicesOrTemplateNothingLeaves) {
  for (const char* settings : {"0,0,a,,,1,0,0,end", "0,0,a,,,1,0,2,1,2,1,missing,end", "end"}) {
    PortBench port{{{.protocol = "QZMODBUS", .settings = settings, .checkTime = 2}}};
    QzModbusSendSystemTime(0);
    port.receive(Crc("01 03 02 00 07"));
    EXPECT_EQ(Next(port), "") << settings;
  }
}

TEST(QzModbusControls, OnlyTheEchoOfItsOwnDeviceConfirms) {
  Master port(kCoil, {.devices = "2,1,2"});
  Master::control(2, kSelect, kClose);
  EXPECT_EQ(Next(port), "");
  Master::control(2, kExecute, kClose);
  port.exchange("02 05 00 10 FF 00", "01 05 00 10 FF 00");
  EXPECT_THAT(answers, ElementsAre("1 2 1"));
  port.receive(Crc("02 05 00 10 FF 00"));
  EXPECT_THAT(answers, ElementsAre("1 2 1", "2 2 1"));
  Master::control(1, kSelect, kOpen);
  Master::control(1, kCancel, kOpen);
  EXPECT_EQ(answers.back(), "3 1 2");
  EXPECT_EQ(Next(port), "");
}

TEST(QzModbusControls, AnEchoWithABadCheckSumConfirmsAndEndsIt) {
  Master port(kCoil, {}, {.retry = 2});
  Master::control(1, kExecute, kOpen);
  EXPECT_EQ(Next(port), Crc("01 05 00 10 00 00"));
  port.receive("01 05 00 10 00 00 00 00");
  EXPECT_THAT(answers, ElementsAre("2 1 2"));
  EXPECT_EQ(Next(port), "");
}

TEST(QzModbusControls, NoiseNeitherRefusesNorEndsIt) {
  for (const char* noise : {"01 85 00 10 FF", "01 03 00 00 00", "01 05 00"}) {
    Master port(kCoil);
    Master::control(1, kExecute, kClose);
    EXPECT_EQ(Next(port), Crc("01 05 00 10 FF 00"));
    port.receive(noise);
    port.run(100ms);
    port.receive(Crc("01 05 00 10 FF 00"));
    EXPECT_THAT(answers, ElementsAre("2 1 1")) << noise;
  }
}

TEST(QzModbusControls, ALateReadingOverTcpDoesNotEndOne) {
  Master port(std::string(kAnalog) + kCoil, {.sequence = "a", .tcp = true});
  EXPECT_NE(Next(port), "");
  Master::control(1, kExecute, kClose);
  EXPECT_THAT(Next(port), testing::EndsWith("01 05 00 10 FF 00"));
  for (int i = 0; i < 2; ++i) port.receive("00 00 00 00 00 05 01 03 02 00 07");
  port.run(100ms);
  EXPECT_THAT(answers, ElementsAre());
  port.receive("00 00 00 00 00 06 01 05 00 10 FF 00");
  EXPECT_THAT(answers, ElementsAre("2 1 1"));
}

TEST(QzModbusControls, ItsEchoCountsBehindALostRequest) {
  for (const bool lostOneLikeIt : {false, true}) {
    Master port(std::string(kAnalog) + kCoil, {.sequence = lostOneLikeIt ? "" : "a", .tcp = true});
    if (lostOneLikeIt) Master::control(1, kExecute, kClose);
    EXPECT_NE(Next(port), "");
    if (lostOneLikeIt) port.run(2s);
    answers.clear();
    Master::control(1, kExecute, kClose);
    EXPECT_THAT(Next(port), testing::EndsWith("01 05 00 10 FF 00"));
    port.receive("00 00 00 00 00 06 01 05 00 10 FF 00");
    EXPECT_THAT(answers, ElementsAre("2 1 1"));
  }
}

TEST(QzModbusControls, AGatewayThatIsAtWorkOnOlderRequestsGetsItsTime) {
  Master port(kCoil, {.tcp = true});
  Master::control(1, kExecute, kClose);
  EXPECT_NE(Next(port), "");
  port.run(2s);
  port.receive("00 00 00 00 00 03 02 82 0B");
  port.run(2s);
  port.receive("00 00 00 00 00 06 01 05 00 10 FF 00");
  EXPECT_THAT(answers, ElementsAre("2 1 1"));
}

TEST(QzModbusControls, StepsKeepTheirPausesAndEndAtAnException) {
  Master port("1,YKCMD,16,3,1,40,1,500,41,2,0,42,3,0\n");
  Master::control(1, kExecute, kClose);
  port.exchange("01 10 00 28 00 01 02 00 01", "01 10 00 28 00 01");
  EXPECT_EQ(Next(port, 0, 450ms), "");
  port.exchange("01 10 00 29 00 01 02 00 02", "01 90 02");
  EXPECT_EQ(Next(port), "");
  EXPECT_THAT(answers, ElementsAre("2 1 3"));
}

TEST(QzModbusControls, BehindALostStepOnlyTheRelayIsReleased) {
  Master port("1,YKCMD,6,3,1,1,1,0,2,1,0,1,0,0\n");
  Master::control(1, kExecute, kClose);
  port.run(30s);
  const std::string release = Crc("01 06 00 01 00 00");
  EXPECT_THAT(port.sent(),
              StartsWith(Crc("01 06 00 01 00 01") + " | " + release + " | " + release));
  EXPECT_THAT(answers, ElementsAre("2 1 3"));
}

// Its gateway tells of each frame that the relay hasn't answered. Or it is busy with moving.
TEST(QzModbusControls, ARelayIsReleasedAlsoWhenItsReleaseIsntTakenAtOnce) {
  for (const std::string code : {"0B", "06"}) {
    Master port("1,YKCMD,6,2,1,10,1,0,10,0,0\n", {.tcp = true});
    Master::control(1, kExecute, kClose);
    const std::string head = "00 00 00 00 00 ", refusal = head + "03 01 86 " + code;
    const std::string on = head + "06 01 06 00 0A 00 01", off = head + "06 01 06 00 0A 00 00";
    for (const auto& [request, answer] : {std::pair{on, refusal}, {off, refusal}, {off, off}}) {
      EXPECT_EQ(Next(port, 0, 5s), request) << code;
      port.receive(answer);
    }
    EXPECT_THAT(answers, ElementsAre("2 1 3"));
  }
}

TEST(QzModbusControls, ADeadRelayIsTriedTwiceBeforeTheNextBreakersAskerGivesUp) {
  Master port("1,YKCMD,6,2,1,10,1,0,10,0,0\n", {.sequence = "", .tcp = true, .devices = "2,1,2"},
              {.retry = 2});
  for (const int breaker : {1, 1, 2}) {
    Master::control(breaker, kExecute, kClose);
    port.run(1s);
  }
  port.run(9s);
  EXPECT_THAT(port.sent(), testing::HasSubstr("02 06 00 0A 00 01"));
}

TEST(QzModbusControls, ARelayThatIsPulsedTwiceIsReleasedBehindACut) {
  Master port("1,YKCMD,6,4,1,10,1,0,10,0,0,10,1,0,10,0,0\n", {.sequence = ""});
  Master::control(1, kExecute, kClose);
  const std::string on = "01 06 00 0A 00 01", off = "01 06 00 0A 00 00";
  for (const std::string& step : {on, off, on}) port.exchange(step, step);
  port.close();
  port.run(1s);
  port.open();
  EXPECT_EQ(Next(port), Crc(off));
}

// The relay owes a release meanwhile.
TEST(QzModbusControls, OneThatHasWaitedTooLongReleasesNothing) {
  Master port("1,YKCMD,6,2,1,10,1,31000,10,0,0,0,11,1,0,11,0,0\n", {.sequence = ""});
  Master::control(1, kExecute, kClose);
  port.exchange("01 06 00 0A 00 01", "01 06 00 0A 00 01");
  port.run(10ms);
  Master::control(1, kExecute, kOpen);
  port.run(100s);
  EXPECT_THAT(port.sent(), AllOf(StartsWith(Crc("01 06 00 0A 00 00")),
                                 testing::Not(testing::HasSubstr("01 06 00 0B"))));
}

TEST(QzModbusControls, WhatCannotReachItsDeviceIsRefused) {
  Master port("2,YKCMD,5,1,1,16,65280,0\n,,5,7\n", {.devices = "2,1,257"});
  // Its other direction, an unusable line, an address that would be cut to 1, no unit.
  for (const auto& [number, operation] :
       {std::pair{1, kOpen}, {2, kClose}, {3, kClose}, {5, kClose}}) {
    answers.clear();
    Master::control(number, kExecute, operation);
    EXPECT_THAT(answers,
                ElementsAre("2 " + std::to_string(number) + " " + std::to_string(operation + 2)));
  }
  EXPECT_EQ(Next(port), "");
}

TEST(QzModbusControls, TheStateIsReadBackUntilItMoves) {
  Master port(std::string(kAnalog) + kCoil + "1,YAOXINCMD,1,16,2\n", {.sequence = "a"});
  Master::control(1, kExecute, kClose);
  port.exchange("01 05 00 10 FF 00", "01 05 00 10 FF 00");
  port.exchange("01 01 00 10 00 02", "01 01 01 00");
  port.exchange("01 03 00 00 00 01", "01 03 02 00 00");  // in every other turn
  port.exchange("01 01 00 10 00 02", "01 01 01 01");
  port.exchange("01 03 00 00 00 01", "01 03 02 00 00");
  EXPECT_EQ(Next(port), Crc("01 03 00 00 00 01"));
}

TEST(QzModbusClock, GoesToThoseOnlineOrToAll) {
  const std::string map = std::string(kAnalog) + "1,CHKTIMECMD,16,60,7\n";
  const std::string time = " 10 00 3C 00 07 0E 07 E8 00 03 00 01 00 ";  // 2024-03-01
  const std::string later = " 10 00 3C 00 07 0E 07 E8 00 03 00 02 00 ";
  {
    Master port(map, {.devices = "3,1,2,3"}, {.checkTime = 2});
    EXPECT_THAT(Next(port), StartsWith("01 03"));
    port.exchange("02 03 00 00 00 01", "02 03 02 00 01");
    EXPECT_THAT(Next(port), StartsWith("03 03"));
    QzModbusSendSystemTime(0);
    AdvanceTestClock(86400);  // the time is that at which it leaves
    EXPECT_THAT(Next(port), StartsWith("02" + later));
    port.receive(Crc("02 10 00 3C 00 07"));
    EXPECT_THAT(Next(port, 0, 200ms), StartsWith("02 03"));
  }
  Master port(map, {.sequence = "", .broadcast = true, .devices = "2,1,2"},
              {.checkTime = 3, .retry = 2});
  EXPECT_THAT(Next(port), StartsWith("00" + time));  // the bench starts at a full minute
  EXPECT_EQ(Next(port), "");
}

TEST(QzModbusSetPoints, AUnitSaysHowTheValueIsWritten) {
  const struct {
    const char* unit;
    BYTE type;
    float value;
    const char* frame;
  } cases[] = {{"6,16,0", 0, 12.5f, "01 06 00 10 00 7D"},
               {"16,16,0", 2, -0.1f, "01 10 00 10 00 01 02 FF FF"},
               {"16,16,0", 1, 10, "01 10 00 10 00 02 04 41 20 00 00"},
               {"6,16,0,yes,5", 0, 1, "01 06 00 10 00 32"},
               {"6,16,0", 0, 7000, nullptr},
               {"6,16,0", 1, NAN, nullptr},
               {"6,16", 0, 1, nullptr}};
  for (const auto& [line, type, value, frame] : cases) {
    Master port("1,GENUM\n", {},
                {.analogs = 1,
                 .counters = 0,
                 .controls = 0,
                 .points = "1,,,,0.1,,,0,,,,,1,AOCTRL,1,1," + std::to_string(type)});
    kit::SetPointUnit unit;
    qzmodbus::QzModbusParseYsParam(kit::Items(line), unit);
    qzmodbus::PortOf(0)->setPoints.add(0, {&unit, 1});
    BYTE message[13];
    ByteWriter(message).u32le(1).f32le(value).u32le(0).u8(1);
    QzModbusAoCtrlProcess(0, message, sizeof message);
    EXPECT_EQ(Next(port), frame != nullptr ? Crc(frame) : "") << line << " " << value;
  }
}

TEST(QzModbusSetPoints, ThatComeWithoutAnEndLeaveEveryOtherTurnToTheRequests) {
  constexpr int kSetPoints = 20;
  Master port(kAnalog, {.sequence = "a"}, {.setpoints = kSetPoints});
  for (WORD i = 0; i < kSetPoints; ++i) {
    const kit::SetPointUnit unit{.device = 0, .function = 6, .address = i};
    qzmodbus::PortOf(0)->setPoints.add(0, {&unit, 1});
  }
  int reads = 0, writes = 0;
  for (int turn = 0; turn < 3000; ++turn) {
    for (DWORD i = 1; turn % 10 == 0 && i <= kSetPoints; ++i) {
      BYTE message[13];
      ByteWriter(message).u32le(i).f32le(1).u32le(0).u8(1);
      QzModbusAoCtrlProcess(0, message, sizeof message);
    }
    port.run(10ms);
    const std::string sent = port.sent();
    if (sent.empty()) continue;
    const bool read = sent.starts_with("01 03");
    ++(read ? reads : writes);
    port.receive(read ? Crc("01 03 02 00 07") : sent);
  }
  EXPECT_GT(writes, 100);
  EXPECT_GT(reads, writes * 3 / 4);
}

TEST(QzModbusConfig, AWholeDeviceLineEndsBehindItsTemplate) {
  kit::Items items("5,0,,x,x,,1,1,0,1,3,77,,1,2,3,2,9,,next");
  qzmodbus::QZMODBUSDEVDEF device;
  ASSERT_TRUE(qzmodbus::QzModbusParseDevParam(items, device));
  EXPECT_THAT((std::array<int, 6>{device.m_iProvAddr, device.m_iRegBitNum, device.bProvPiByteCount,
                                  device.sPassWord, device.bComNo, device.wOutputEventCode}),
              ElementsAre(5, 16, 1, 77, 4, 3));
  EXPECT_EQ(device.dStatisticsDurrationTime, 120);
  EXPECT_EQ(device.m_szTemplateName, "standard");
  EXPECT_EQ(items.rest(), "next");
}

TEST(QzModbusControls, WhatTheLineGivesBackIsNoAnswerOfTheRelay) {
  ExpectTrueAnswers({.protocol = "QZMODBUS", .settings = Line{}.text(), .digitals = 100},
                    {{"inf/device.inf", std::string(kAnalog) + kCoil}});
}

// A reading waits behind a probe while the device owes an answer that looks like its own.
TEST(QzModbusReplies, WhatTheLineGivesBackIsNoAnswerToAProbe) {
  Master port("1,YCCMD,3,768,1,3,800,1\n");
  const auto leaves = [&](const char* request) {
    EXPECT_EQ(Next(port), Crc(request));
    port.receive(Crc(request));
  };
  leaves("01 03 03 00 00 01");
  port.receive(Crc("01 03 02 00 07"));
  leaves("01 03 03 20 00 01");  // it is late
  leaves("01 03 03 00 00 02");
  EXPECT_EQ(Next(port, 0, 500ms), "");
  port.receive(Crc("01 03 02 00 08"));
  port.receive(Crc("01 03 04 00 07 00 00"));
  leaves("01 03 03 00 00 01");
}

}  // namespace
