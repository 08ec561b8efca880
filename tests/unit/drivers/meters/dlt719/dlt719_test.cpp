#include "drivers/meters/dlt719/dlt719.h"

#include "../metertest.h"
#include "base/file.h"
#include "base/paths.h"
#include "point/known.h"

namespace {

std::string Fixed(const std::string& control, const std::string& device = "01") {
  return "10 " + Summed(control + device + "00");
}

std::string Long(const std::string& control, const std::string& device, const std::string& asdu) {
  return "68 " + Count(asdu, 3) + " " + Count(asdu, 3) + " 68 " +
         Summed(control + device + "00" + asdu);
}

// `head`: type, number of objects, cause.
std::string Data(const std::string& head, const std::string& objects = "",
                 const std::string& device = "01") {
  return Long("08", device, head + device + "00 0B" + objects);
}

std::string Times(int count, const std::string& hex) {
  return count == 0 ? "" : hex + Times(count - 1, hex);
}

void Reset(PortBench& port, const std::string& device = "01") {
  EXPECT_EQ(NextFrame(port), Fixed("40", device));
  port.receive(Fixed("00", device));
}

TEST(Dlt719, ReadsTheClockTheTariffsAndTheTotalsInTurn) {
  PortBench port{{BenchPort{.protocol = "DLT719",
                            .settings = "0,0,1,0,1,1,1,3,15,300,300,300,end",
                            .checkTime = 1,
                            .retry = 1}}};
  EXPECT_EQ(NextFrame(port), "10 40 01 00 41 16");
  port.receive(Fixed("00"));
  EXPECT_EQ(NextFrame(port, 900ms), "");
  EXPECT_EQ(NextFrame(port), "68 09 09 68 73 01 00 67 00 05 01 00 00 E1 16");
  port.receive("E5");
  for (int i = 0; i < 2; ++i) EXPECT_EQ(NextFrame(port), Fixed("5A"));  // repeated as it was
  port.receive(Data("48 01 05", "F4 1D 0A 10 A1 03 18"));
  EXPECT_EQ(LocalTime(), "2024-03-01 16:10:07");

  const std::string span = "01 03 37 0F 01 03 18 0A 10 01 03 18";
  EXPECT_EQ(NextFrame(port), Long("73", "01", "AA 01 06 01 00 0B" + span));
  port.receive(Fixed("01"));
  EXPECT_EQ(NextFrame(port), Long("53", "01", "78 01 06 01 00 0B" + span));
  const std::pair<std::string, const char*> steps[] = {
      {"E5", "7A"},
      {Data("78 01 07", span), "5A"},
      {Data("02 02 05", "01 40 E2 01 00 00 00  03 07 00 00 00 00 00  0A 10 01 03 18"), "7A"}};
  for (const auto& [answer, control] : steps) {
    port.receive(answer);
    EXPECT_EQ(NextFrame(port), Fixed(control));
  }
  port.receive(Data("78 01 0A", span));
  EXPECT_EQ(NextFrame(port), "");
  EXPECT_EQ(port.counter(0), 123456);
  EXPECT_EQ(port.counter(2), 7);
}

// The answer may tell an event, which the meter drops when the count goes on or begins anew.
TEST(Dlt719, WithoutRepeatsAPollLeavesAgainWithItsCountToo) {
  PortBench port{"DLT719", "0,0,1,0,1,1,1,1,15,300,0,0,end"};
  Reset(port);
  EXPECT_EQ(NextFrame(port).substr(12, 11), "73 01 00 78");
  const std::pair<std::string, const char*> steps[] = {
      {"E5", "5A"}, {"", "5A"}, {Data("02 01 05", "01 05000000 00 00"), "7A"},
      {"", "7A"},   {"", "7A"}, {"", "40"}};
  for (const auto& [answer, control] : steps) {
    if (!answer.empty()) port.receive(answer);
    EXPECT_EQ(NextFrame(port), Fixed(control));
  }
}

TEST(Dlt719, TheSpanReachesBackOverALeapDay) {
  PortBench port{"DLT719", "0,0,1,1,1,1,0,300,75,300,0,0,end"};
  SetLocal(2024, 3, 1, 0, 5, 0);
  EXPECT_EQ(NextFrame(port), Fixed("40"));
  port.receive("E5");
  EXPECT_EQ(NextFrame(port),
            Long("73", "01", "79 01 06 01 00 0B 01 2C 32 16 1D 02 18 05 00 01 03 18"));
}

TEST(Dlt719, OnlyASilentMeterIsResetAndItsPointsBecomeInvalid) {
  PortBench port{"DLT719", "0,0,1,0,3,1,1,1,15,2,1,1,15,3,1,1,15,1,0,0,end"};
  for (const char* device : {"01", "02", "03"})
    port.receive(Data("02 01 03", "01 05 00 00 00 00 00", device));
  const auto serve = [&](const std::string& device, const char* control) {
    EXPECT_EQ(NextFrame(port).substr(12, 11), control + (" " + device) + " 00 78");
    port.receive(Data("78 01 0A", "", device));
  };
  for (int round = 0; round < 4; ++round) {
    EXPECT_EQ(port.pi(1).PiState, round == 0);
    if (round == 0) Reset(port, "01");
    serve("01", round % 2 ? "53" : "73");
    EXPECT_EQ(NextFrame(port), Fixed("40", "02"));
    port.receive(Fixed("09", "01"));  // not the one that is asked
    if (round == 0) Reset(port, "03");
    serve("03", round % 2 ? "53" : "73");
  }
  for (int i = 0; i < 3; ++i) EXPECT_EQ(port.pi(i).PiState, i != 1);
}

// Long and short confirmations mean the same, but for a reset that is refused.
TEST(Dlt719, ConfirmationsAndRefusals) {
  PortBench port{"DLT719", "0,0,1,0,2,1,1,1,15,2,1,1,15,5,0,0,end"};
  for (const char* device : {"01", "02"})
    port.receive(Data("02 01 03", "01 05 00 00 00 00 00", device));
  EXPECT_EQ(NextFrame(port), Fixed("40", "01"));
  port.receive(Fixed("40", "01"));  // the line gives back what is sent
  port.receive(Fixed("01", "01"));
  EXPECT_EQ(NextFrame(port), Fixed("40", "02"));
  port.receive(Fixed("20", "02"));
  EXPECT_EQ(NextFrame(port).substr(12, 11), "73 02 00 78");
  port.receive(Fixed("20", "02"));
  EXPECT_EQ(NextFrame(port), Fixed("5A", "02"));
  EXPECT_EQ(port.pi(0).PiState, 0);
  EXPECT_EQ(port.pi(1).PiState, 1);
}

TEST(Dlt719, AnInvalidTotalLeavesThePointItsValue) {
  PortBench port{"DLT719", "0,0,1,0,1,1,1,1,15,0,0,0,end"};
  port.receive(Data("02 01 05", "01 05000000 00 00"));
  port.receive(Data("02 01 05", "01 07000000 80 00"));
  EXPECT_EQ(port.pi(0).PiState, 0);
  EXPECT_EQ(port.counter(0), 5);
  port.receive(Data("A0 01 05", "01 01000000 02000000 03000000 04000000 05000000 FFFFFFFF 0000"));
  EXPECT_EQ(port.counter(0) + port.counter(1), 3);
  port.receive(Data("A0 01 05", "01 06000000 07000000 08000000 09000000 0A000000 00000000 8000"));
  for (int i = 0; i < 5; ++i) {
    EXPECT_EQ(port.pi(i).PiState, 0) << i;
    EXPECT_EQ(port.counter(i), i + 1) << i;
  }
}

// Two meters with two totals each, whose tariffs need ten counters more.
TEST(Dlt719, TariffsEndWhereTheNextMetersCountersBegin) {
  const struct {
    const char* next;  // the second meter's first counter
    bool room;
    const char* counters;
  } cases[] = {{"5", false, "1 2 11 12 21 22 . . . . . . . . "},
               {"13", true, "1 2 11 12 13 14 . 21 22 23 24 . 21 22 "}};
  for (const auto& [next, room, counters] : cases) {
    PortBench port{
        {BenchPort{.protocol = "DLT719",
                   .settings = std::string("0,0,1,0,2,1,1,2,15,") + next + ",1,2,15,0,0,300,end",
                   .counters = 14}}};
    port.receive(Data("02 02 05", "01 15000000 0000 02 16000000 0000", "02"));
    port.receive(Data("A0 02 05",
                      "01 01000000 0B000000 0C000000 0D000000 0E000000 00000000 0000"
                      "02 02000000 15000000 16000000 17000000 18000000 00000000 0000"));
    std::string shown;
    for (int i = 0; i < 14; ++i)
      shown += (port.pi(i).PiState ? std::to_string(static_cast<int>(port.counter(i))) : ".") + " ";
    EXPECT_EQ(shown, counters);
    const std::string log = ReadFile(FilePath(paths::kRunningLog)).value_or("");
    EXPECT_EQ(log.find("port 1: meter 1's tariffs have no room") == log.npos, room) << log;
    EXPECT_EQ(log.find("or give the true last address") == log.npos, room);
    EXPECT_EQ(log.find("meter 2's"), log.npos);
  }
}

TEST(Dlt719, AFirstCounterOf0MeansNoneUnlessTheFirstAddressIsAbove1) {
  const std::pair<const char*, std::string> cases[] = {{"1", "1.."}, {"2", "22."}};
  for (const auto& [first, expected] : cases) {
    PortBench port{"DLT719", std::string("0,0,1,0,2,1,1,1,15,0,") + first + ",3,15,0,0,0,end"};
    port.receive(Data("02 01 05", "01 01000000 0000", "01"));
    port.receive(Data("02 03 05", "01 02000000 0000 02 02000000 0000 03 02000000 0000", "02"));
    std::string shown;
    for (int i = 0; i < 3; ++i)
      shown += port.pi(i).PiState ? std::to_string(static_cast<int>(port.counter(i))) : ".";
    EXPECT_EQ(shown, expected) << first;
  }
}

TEST(Dlt719, EveryMeterGetsTotalsAndTariffs) {
  // Meters: + ends its answers, 9 has no data, - is silent. Requests: type and meter.
  const std::pair<std::string, const char*> cases[] = {{"++", "AA1 782 AA2 781 AA1 782 AA2 781 "},
                                                       {"+++", "AA1 782 AA3 781 AA2 783 AA1 782 "},
                                                       {"+-+", "AA1 783 AA3 781 AA1 783 AA3 781 "},
                                                       {"9+", "AA1 781 AA2 782 AA1 781 AA2 782 "}};
  for (const auto& [meters, expected] : cases) {
    const int count = static_cast<int>(meters.size());
    PortBench port{"DLT719",
                   "0,0,1,0," + std::to_string(count) + Times(count, ",1,1,1,15") + ",20,0,20,end"};
    std::string requests;
    for (int frames = 0; frames < 50 && requests.size() < 32; ++frames) {
      const std::string frame = NextFrame(port, 30s);
      ASSERT_NE(frame, "") << meters;
      const bool reset = frame.starts_with("10 40");
      const std::string device = frame.substr(reset ? 6 : 15, 2);
      const char meter = meters.at(std::stoi(device) - 1);
      if (meter == '-') continue;
      if (reset) {
        port.receive(Fixed("00", device));
        continue;
      }
      const std::string type = frame.substr(21, 2);
      requests += type + device[1] + ' ';
      port.receive(meter == '9' ? Fixed("09", device) : Data(type + "01 0A", "", device));
    }
    EXPECT_EQ(requests, expected) << meters;
  }
}

// Answers for so many seconds, and gives who was asked for totals.
std::map<std::string, int> Serve(PortBench& port, int seconds, const std::set<std::string>& dead) {
  std::map<std::string, int> asked;
  for (const double end = TimeEx2() + seconds; TimeEx2() < end;) {
    const std::string frame = NextFrame(port, 100ms);
    if (frame.empty()) continue;
    const bool reset = frame.starts_with("10 40");
    const std::string device = frame.substr(reset ? 6 : 15, 2);
    if (dead.contains(device)) continue;
    asked[device] += !reset;
    port.receive(reset ? Fixed("00", device) : Data("78 01 0A", "", device));
  }
  return asked;
}

TEST(Dlt719, WhoComesBackIsAskedThoughAnotherStaysDead) {
  for (const char* period : {"1", "2", "5"}) {
    for (const std::string back : {"01", "02", "03", "04"}) {
      for (const std::string dead : {"01", "02", "03", "04"}) {
        if (dead == back) continue;
        PortBench port{"DLT719", "0,0,1,0,4" + Times(4, ",1,1,1,15") + "," + period + ",0,0,end"};
        Serve(port, 60, {dead, back});
        EXPECT_GT(Serve(port, 60, {dead})[back], 0) << period << " " << dead << " " << back;
      }
    }
  }
}

TEST(Dlt719, AllAreAskedAtOnceWhenNothingIsKnownAnyMore) {
  PortBench port{"DLT719", "0,0,1,0,3" + Times(3, ",1,1,1,15") + ",300,0,0,end"};
  const std::map<std::string, int> all{{"01", 1}, {"02", 1}, {"03", 1}};
  Serve(port, 10, {});
  for (const bool twin : {true, false}) {
    LoseAll(port, twin);
    EXPECT_EQ(Serve(port, 200, {}), all) << twin;
  }
}

// It has a total for every quarter of an hour, and is asked for the last minute's.
TEST(Dlt719, AMeterThatSeldomHasANewTotalKeepsTheLastOne) {
  PortBench port{"DLT719", "0,0,1,0,1,1,1,1,1,60,0,0,end"};
  Reset(port);
  int invalid = 0;
  for (int minute = 0; minute < 120; ++minute) {
    std::string request;
    while (!request.starts_with("68")) request = NextFrame(port, 70s);
    if (minute > 90) invalid += port.pi(0).PiState == 0;
    port.receive(minute % 15 == 0 ? Data("02 01 05", "01 05000000 00 00") : Data("78 01 0A"));
    if (minute % 15 == 0 && !NextFrame(port).empty()) port.receive(Data("78 01 0A"));
  }
  EXPECT_EQ(invalid, 0);
}

// Each hour's reading brings the twelve totals since the last one, over a slow line.
TEST(Dlt719, ManyTotalsOfOneReadingDontMakeTheNextOneLate) {
  PortBench port{"DLT719", "0,0,1,0,1,1,1,1,60,3600,0,0,end"};
  Reset(port);
  EXPECT_TRUE(NextFrame(port).starts_with("68"));
  for (int total = 0; total < 12; ++total) {
    port.receive(Data("02 01 05", "01 05000000 00 00"));
    EXPECT_EQ(NextFrame(port).substr(0, 2), "10");
    port.run(1s);
  }
  port.receive(Data("78 01 0A"));
  port.run(50min);
  EXPECT_EQ(port.pi(0).PiState, 1);
}

TEST(Dlt719, AClockSettingThatGetsOnlyE5DoesntStallThePort) {
  PortBench port{{BenchPort{
      .protocol = "DLT719", .settings = "0,0,1,0,2,1,1,1,15,2,1,1,15,10,0,0,end", .checkTime = 2}}};
  SetGiCheckTimeOk(0);
  Reset(port, "01");
  NextFrame(port);
  port.receive(Data("78 01 0A"));
  Reset(port, "02");
  port.run(1100ms);
  Dlt719SendSystemTime(0);
  SetTestClock(1709280007.49);  // the time is that at which it leaves
  EXPECT_EQ(NextFrame(port), Long("53", "01", "48 01 05 01 00 00 F4 1D 00 10 A1 03 18"));
  port.receive("E5");
  EXPECT_EQ(NextFrame(port).substr(12, 11), "73 02 00 48");
  port.receive(Fixed("00", "02"));
  std::string frame;
  for (int i = 0; i < 1100 && (frame = NextFrame(port)).starts_with("10"); ++i) {
    EXPECT_EQ(frame.substr(6, 2), "01");
    port.receive("E5");
  }
  EXPECT_EQ(frame.substr(12, 11), "53 02 00 78");
}

TEST(Dlt719, AnE5AmongRubbishIsNoAnswer) {
  PortBench port{"DLT719", "0,0,1,0,1,1,1,1,15,0,300,0,end"};
  Reset(port);
  NextFrame(port);
  port.receive("10 16 E5 00 00 16  00 E5");
  EXPECT_EQ(NextFrame(port, 500ms), "");
  EXPECT_EQ(+SioParam[0].ErrMsgNum, 8u);
  EXPECT_EQ(+SioParam[0].LostSyncCnt, 1u);
  for (const BYTE byte : FromHex("68 05 10" + Data("02 01 05", "01 09 00 00 00 00 00")))
    port.receive(std::vector{byte});
  EXPECT_EQ(port.counter(0), 9);
}

TEST(Dlt719, ObjectsFindTheirPoints) {
  PortBench port{{BenchPort{.protocol = "DLT719",
                            .settings = "0,0,1,0,2,2,1,4,15,31,1,4,15,0,0,0,end",
                            .analogs = 64,
                            .counters = 40}}};
  port.receive(Data("A0 01 05", "02 0A000000 0B000000 0C000000 0D000000 0E000000 000000000000"));
  // A neighbour's point, address 0, an object that is cut, a stranger.
  port.receive(Data("02 7F 05", "1E 01000000 0000  00 01000000 0000  01 01000000"));
  port.receive(Data("02 01 05", "01 01000000 0000", "03"));
  for (int i = 0; i < 40; ++i) {
    const int expected = i == 2 ? 10 : i >= 10 && i <= 13 ? i + 1 : -1;
    EXPECT_EQ(port.pi(i).PiState ? port.counter(i) : -1, expected) << i;
  }

  port.receive(Data("A2 01 05", "01 21000000 00 22000000 80" + Times(17, "23000000 00")));
  EXPECT_EQ(port.analog(37), 0x21);
  EXPECT_EQ(port.ai(38).AiState, 0);
  EXPECT_EQ(port.analog(55), 0x23);

  port.receive(Data("A3 01 05", "01 00000040 0000000000" + Times(4, "01000080 0000000000")));
  EXPECT_EQ(port.analog(10), 0x40000000);
  EXPECT_EQ(port.ai(11).AiState, 0);
}

TEST(Dlt719, EventsGoByTheTable) {
  PortBench port{"DLT719",
                 "0,0,1,0,1,1,1,1,15,0,0,0,end",
                 {{"inf/dlt719.inf", "1,SOEDI,power off,3,5,1\n2,,power on,3,5,0\n"}}};
  EXPECT_EQ(
      ConsoleOf([&] {
        port.receive(Data("01 02 05", "03 0A F4 1D 08 07 65 03 18  04 0B 00 00 00 00 01 01 18"));
      }),
      "port=1,point=2,SPA:3,SPQ:5,SPI:0,soetime:2024-3-5 7:8:7.500\n"
      "commid=1,bSpa=4,bSpq=5,bSpi=1 ,未配置相应的电表事件信息\n");
  EXPECT_EQ(+port.di(1).SoeTime[0].mSec, 500);
  EXPECT_TRUE(IsWithoutEnd(0, 1)) << "each state has a point of its own";
}

TEST(Dlt719, APortWithoutDevicesOrWithTooManyAsksNothing) {
  for (const char* settings : {"0,0,1,0,0,end", "0,0,1,0,36,1,1,1,15,end"}) {
    PortBench port{"DLT719", settings};
    port.receive("E5" + Data("78 01 0A"));
    EXPECT_EQ(NextFrame(port, 1s), "");
  }
}

TEST(Dlt719, AForwardingPortAnswersLinkFrames) {
  PortBench gateway{
      {BenchPort{.protocol = "bypass"},
       BenchPort{.protocol = "DLT719", .settings = "0,0,1,0,0,end", .forwarding = true}}};
  const std::pair<std::string, std::string> cases[] = {
      {Fixed("40", "07"), "10 20 07 00 27 16"},
      {Fixed("49", "07"), "10 0B 07 00 12 16"},
      {Fixed("7A", "07"),
       "68 15 15 68 53 01 00 78 01 07 01 00 0C 01 FF 28 04 9E 03 06 2D 04 9E 03 06 8C 16"},
      {Long("53", "07", "67 00 05 07 00 00"), "E5"},
      {Fixed("5B", "07"), ""},
      {"E5", ""}};
  for (const auto& [request, answer] : cases) {
    gateway.receive(request, 1);
    EXPECT_EQ(NextFrame(gateway, 200ms, 1), answer) << request;
    if (answer.empty()) continue;
    gateway.receive(answer, 1);  // on a line that gives it back
    EXPECT_EQ(NextFrame(gateway, 200ms, 1), "") << request;
  }
}

}  // namespace
