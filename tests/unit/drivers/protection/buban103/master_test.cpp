#include <set>

#include "line.h"
#include "point/known.h"
#include "support/runninglog.h"

using ::testing::HasSubstr;

namespace {

const std::string kModel =
    "2,YX,1,160,16\n,,10,,,9,1\n2,YC,9,160,148,2\n,,3,160,144,1\n"
    "3,YK,20,160,16\n,,64,1,48,1\n,,10,,,0,11,1\n";

std::string Next(PortBench& bench) {
  std::string frame;
  for (int tick = 0; tick < 400 && frame.empty(); ++tick) {
    bench.run(30ms);
    frame = bench.sent();
  }
  return frame;
}

TEST(Buban103Master, LinkCountsRepeatsAndFollowsAcd) {
  PortBench bench{
      {{.protocol = "BUBAN103", .settings = ",,,,,,,,1,7,,1,1,,relay,1,1,1,1,1,end", .retry = 1}},
      {{"inf/relay.inf", kModel}}};
  const std::pair<std::string, std::string> talk[] = {
      {"10 47 07 4E 16", "10 00 07 07 16"},
      {"68 09 09 68 73 07 07 81 09 01 FF 00 01 0C 16", "10 00 08 08 16"},  // somebody else
      {"68 09 09 68 73 07 07 81 09 01 FF 00 01 0C 16", "00 FF 10 20 07 27 16"},
      {"10 5A 07 61 16", "10 29 07 E5 16"},  // a bad sum that looks like "yes"
      {"10 5A 07 61 16", "E5"},
      {"10 7B 07 82 16", "10 7B 07 82 16"},  // the line's echo
      {"10 7B 07 82 16", ""},
      {"10 7B 07 82 16", ""},
      {"10 7B 07 82 16", ""},
      {"10 47 07 4E 16", "E5"},
      {"68 09 09 68 73 07 07 81 09 01 FF 00 02 0D 16", ""}};
  for (const auto& [request, answer] : talk) {
    ASSERT_EQ(Next(bench), request);
    for (const BYTE byte : FromHex(answer)) bench.receive(std::vector{byte});
  }
}

// The answer may tell a change, which the relay drops when the count goes on or begins anew. So
// nothing else leaves for it before. A control waits until it is linked again, or is refused when
// it doesn't answer its reset either.
TEST(Buban103Master, APollWithoutAnAnswerLeavesAgainWithItsCount) {
  PortBench bench{{{.protocol = "BUBAN103", .settings = ",,,,,,,,1,7,,1,1,,relay,1,1,1,1,1,end"}},
                  {{"inf/relay.inf", kModel}}};
  static int refused;
  refused = 0;
  Upward.ToolControlResult = [](int, auto, auto result, int) { refused += result == 0; };
  const struct {
    const char *request, *answer;
    BYTE order = 0;  // meanwhile
  } talk[] = {
      {"10 47 07 4E 16", "E5"},
      {"68 09 09 68 73 07 07 81 09 01 FF 00 01 0C 16", "E5"},
      {"10 5B 07 62 16", ""},
      {"10 5B 07 62 16", "E5"},
      // Its states are asked for: it may not look at the count, and have told the next thing.
      {"68 09 09 68 73 07 07 81 09 01 FF 00 02 0D 16", "E5"},
      {"10 5B 07 62 16", "", 1},
      {"10 5B 07 62 16", ""},
      {"10 5B 07 62 16", ""},
      {"10 47 07 4E 16", "E5"},
      {"68 0A 0A 68 73 07 14 81 14 01 A0 10 02 01 D7 16", "E5"},
      {"68 09 09 68 53 07 07 81 09 01 FF 00 03 EE 16", "E5"},
      {"10 7B 07 82 16", ""},
      {"10 7B 07 82 16", "", 2},
      {"10 7B 07 82 16", ""},
      {"10 47 07 4E 16", ""}};
  for (const auto& [request, answer, order] : talk) {
    ASSERT_EQ(Next(bench), request);
    EXPECT_EQ(refused, 0);
    BYTE control[10];
    ByteWriter(control, sizeof control).u32le(0).u32le(1).u8(2).u8(order);
    if (order != 0) SendYkYtCommand(0, control, sizeof control);
    bench.receive(answer);
  }
  Next(bench);
  Upward = {};
  EXPECT_EQ(refused, 1);
}

// A relay that tells a change at each poll. Every seventh answer takes longer than the master
// waits, and the repeat, which has its frame-count bit unchanged, gets the same answer behind it.
// With 0 ms that answer is lost, and the next one to the same count comes.
class LateRelay {
 public:
  LateRelay(PortBench& line, int late) : line_(line), late_(late) {}

  void run(std::chrono::milliseconds time) {
    for (; time > 0ms; time -= 10ms, now_ += 10) {
      line_.run(10ms);
      if (const std::string frame = line_.sent(); !frame.empty()) hear(FromHex(frame));
      if (replies_.empty() || replies_.front().first > now_) continue;
      const std::string reply = replies_.front().second;
      replies_.pop_front();
      line_.receive(reply);
    }
  }
  int told = 0;  // and the master has acknowledged it

 private:
  void hear(const std::vector<BYTE>& frame) {
    constexpr int kFcb = 0x20, kFcv = 0x10, kQuick = 20;
    const int control = frame[frame[0] == 0x10 ? 1 : 4];
    const bool again = (control & kFcv) != 0 && (control & kFcb) == fcb_;
    if (!again) {
      told += std::exchange(tells_, false);
      fcb_ = control & kFcb;
      answer_ = "E5";
      if ((control & 15) >= 10) {
        tells_ = true;
        answer_ = Framed(0x28, 7,
                         Format("01 81 01 01 A0 10 %02X %02X %02X 08 07 00", 1 + told % 2,
                                told & 255, told >> 8));
      }
    }
    if (!again) takes_ = ++answers_ % 7 == 0 ? late_ : kQuick;
    if (takes_ != 0) replies_.emplace_back(now_ + takes_, answer_);
    if (takes_ == 0) takes_ = kQuick;
  }

  PortBench& line_;
  const int late_;
  int now_ = 0, takes_ = 0, fcb_ = 0, answers_ = 0;
  bool tells_ = false;
  std::string answer_;
  std::deque<std::pair<int, std::string>> replies_;  // with the time of each
};

TEST(Buban103Master, ARelayThatIsLateNowAndThenLosesNoChange) {
  const std::pair<int, int> lines[] = {{1, 250}, {0, 250}, {0, 450}, {1, 0}, {0, 0}};
  for (const auto& [repeats, late] : lines) {
    PortBench bench{{{.protocol = "BUBAN103",
                      .settings = ",,,,,,,,1,7,,1,1,,relay,1,1,1,1,1,end",
                      .retry = repeats,
                      .retryTime = 0.2}},
                    {{"inf/relay.inf", kModel}}};
    static int events;
    events = 0;
    Upward.SetSoeData = [](int, auto*) { ++events; };
    LateRelay relay(bench, late);
    relay.run(60s);
    Upward = {};
    EXPECT_GT(relay.told, 300);
    EXPECT_THAT(events, testing::AnyOf(relay.told, relay.told + 1)) << repeats << " " << late;
  }
}

// Its clock isn't set, so it counts from midnight and says so. One that only misses its master's
// clock says that, too, and is right.
TEST(Buban103Master, AChangeWithoutATimeHasHappenedNow) {
  const KnownTime known;
  StartedLine line{{kModel}};
  const auto hour = [&](int minute, int tagged, const char* type) {
    DAY_TIME now{.Year = 2024, .Month = 3, .Day = 5, .Hour = 14, .Min = 20};
    SetLocalTimeEx(&now);
    const std::string time = Format(" E8 03 %02X %02X", minute, tagged);
    line.say(type[0] == 'g' ? "0A 81 01 01 FE F4 00 01 09 01 01 12 05 01 02" + time
                            : "01 81 01 01 A0 10 02" + time + " 00");
    const DAY_TIME time1 = line.bench.di(type[0] == 'g' ? 1 : 0).SoeTime[1];
    return time1.Hour * 100 + time1.Min;
  };
  for (const char* type : {"tagged", "generic"}) {
    SCOPED_TRACE(type);
    EXPECT_EQ(hour(0x03, 0, type), 3);
    EXPECT_EQ(hour(0x83, 0, type), 1420);
    EXPECT_EQ(hour(0x8F, 14, type), 1415);
  }
}

// Nobody has set its clock for a day. Its line was cut, and came back for a moment only.
TEST(Buban103Master, WhatARelayHasKeptBehindACutLineHasItsOwnTime) {
  const KnownTime known;
  StartedLine line{{kModel}};
  DAY_TIME now{.Year = 2024, .Month = 3, .Day = 5, .Hour = 14};
  SetLocalTimeEx(&now);
  const auto told = [&](const char* time) {
    line.say("01 81 01 01 A0 10 02 E8 03 " + std::string(time) + " 00");
    line.run(2s);
    const DAY_TIME event = line.bench.di(0).SoeTime[1];
    return event.Hour * 100 + event.Min;
  };
  for (const auto cut : {15min, 5min}) {
    line.silent = 1;
    line.run(cut);
    line.silent = -1;
    line.run(40s);  // until its next try
  }
  EXPECT_EQ(told("85 0E"), 1405);
  EXPECT_THAT(told("83 00"), testing::AllOf(testing::Gt(1420), testing::Lt(1423)));
}

TEST(Buban103Master, NothingIsAskedWithoutDevicesOrTemplate) {
  for (const char* settings : {"end", ",,,,,,,,1,255,,1,1,,missing,1,1,1,1,1,end"}) {
    PortBench bench{"BUBAN103", settings};
    EXPECT_EQ(Next(bench), "") << settings;
  }
}

// A section's own line is its first point.
TEST(Buban103Master, AForgottenPointIsTold) {
  const std::string two = ",YC,9,160,148,1\n,,9,160,148,2\n", states = "1,YX,1,160,16\n";
  const struct {
    std::string model;
    const char* told;
  } cases[] = {
      {"2" + two + states, ""},
      {"2" + two + "\n\n" + states + "\n", ""},
      {"4" + two + ",,\n,,0\n" + states, ""},  // two spare points
      {"3" + two + states,
       "commid=1, inf/relay.inf: YC counts 3 lines, its own among them, but has 2: add what is "
       "missing\n"},
      {states + "4" + two + "\n",
       "commid=1, inf/relay.inf: YC counts 4 lines, its own among them, but has 2: add what is "
       "missing\n"},
  };
  for (const auto& test : cases) {
    const PortBench bench{
        {{.protocol = "BUBAN103", .settings = ",,,,,,,,1,7,,1,1,,relay,1,1,1,1,1,end"}},
        {{"inf/relay.inf", test.model}}};
    EXPECT_EQ(Logged("inf/relay.inf"), test.told) << test.model;
  }
}

TEST(Buban103Master, ValuesGoToTheirRelaysPointsWhileItLives) {
  StartedLine line{{kModel}};
  line.say("09 02 02 02 A0 94 08 00 D8 FF");
  line.say("03 01 02 01 A0 90 50 00");
  line.say("0A 81 01 02 FE F4 00 01 09 01 01 09 01 01 02");
  line.say("01 81 15 01 A0 10 02 00 00 00 08 07");  // a refused command is no state
  EXPECT_EQ(line.bench.analog(50), -5);
  EXPECT_EQ(line.bench.analog(1), 10);
  EXPECT_EQ(line.bench.digital(51), 1);
  EXPECT_EQ(line.bench.di(0).DiState, 0);

  line.silent = 2;
  line.run(11s);
  EXPECT_EQ(line.bench.ai(50).AiState + line.bench.di(51).DiState + line.bench.digital(101), 0);
  EXPECT_EQ(line.bench.ai(1).AiState + line.bench.digital(100), 2);
  line.say("03 01 02 01 A0 90 F9 7F");  // an overload: the most that fits, and overflow
  EXPECT_EQ(line.bench.analog(1), 4095);
  EXPECT_EQ(line.bench.ai(1).AiState, 1);
  line.say("03 01 02 01 A0 90 52 00");  // the error bit
  EXPECT_EQ(line.bench.ai(1).AiState, 0);
}

// No interrogation tells a general trip, and many relays never tell that it has gone.
TEST(Buban103Master, ASignalHasAnEndOnceThatOrItsStateIsTold) {
  const struct {
    const char* when;
    std::vector<std::pair<int, int>> told;  // cause and state
    bool ends;
  } cases[] = {
      {"a trip", {{1, 2}}, false},
      {"the next one", {{1, 2}, {1, 2}}, false},
      {"it has gone", {{1, 2}, {1, 1}, {1, 2}}, true},
      {"an interrogation has told it before", {{9, 2}, {1, 2}}, true},
      {"or behind the first", {{1, 2}, {9, 2}, {1, 2}}, true},
  };
  for (const auto& test : cases) {
    StartedLine line{{kModel}};
    int second = 0;
    for (const auto& [cause, state] : test.told)
      line.say(Format("01 81 %02X 01 A0 10 %02X E8 %02X 07 08 00", cause, state, ++second));
    EXPECT_EQ(line.bench.digital(0), 1);
    EXPECT_EQ(IsWithoutEnd(0, 0), !test.ends) << test.when;
  }
}

TEST(Buban103Master, AMeasurandInGenericDataSaysThatItIsFaulty) {
  StartedLine line{{"1,YC,10,,,,7,1\n"}};
  for (const auto& [value, valid] : {std::pair{"50 00", 1}, {"52 00", 0}, {"51 00", 1}}) {
    line.say(std::string("0A 81 01 01 FE F4 00 01 07 01 01 0C 02 01 ") + value);
    EXPECT_EQ(line.bench.ai(0).AiState, valid) << value;
    EXPECT_EQ(line.bench.analog(0), 10);
  }
}

TEST(Buban103Master, MeasurandsThatStopTurnInvalidAndStatesStay) {
  StartedLine line{{kModel}};
  line.say("01 81 01 01 A0 10 02 00 00 00 08 00");
  for (int second = 0; second < 10; ++second) {
    line.say("03 01 02 01 A0 90 50 00");
    line.run(1s);
  }
  line.run(5s);
  EXPECT_EQ(line.bench.ai(1).AiState, 1);
  line.run(20s);
  EXPECT_EQ(line.bench.ai(1).AiState, 0);
  EXPECT_EQ(line.bench.di(0).DiState, 1);
}

// Many relays tell a measurand when it moves, and an interrogation what is raised.
TEST(Buban103Master, WhoTellsOnlyWhatHasMovedKeepsItsValues) {
  StartedLine line{{.model = "1,YX,10,,,9,1\n1,YC,3,160,144,1\n", .interrogations = 600}};
  line.say("0A 81 09 01 FE F5 00 01 09 01 01 09 01 01 02");  // an alarm, and it goes
  line.say("0A 81 01 01 FE F4 00 01 09 01 01 09 01 01 01");
  for (const int current : {0x50, 0x58, 0x48, 0x60, 0x50, 0x00}) {  // and the feeder is opened
    line.say(Format("03 01 02 01 A0 90 %02X 00", current));
    line.run(1s);
  }
  for (int minute = 0; minute < 60; ++minute) {
    line.run(60s);
    ASSERT_EQ(line.bench.ai(0).AiState, 1) << minute;
    ASSERT_EQ(line.bench.di(0).DiState, 1) << minute;
  }
}

// As on a line that breaks now and then, at night.
TEST(Buban103Master, WhatIsToldAnewBehindEachResetIsNoHabit) {
  StartedLine line{{kModel}};
  for (int reset = 0; reset < 6; ++reset) {
    line.say("03 01 02 01 A0 90 50 00");
    line.run(100s);
    line.silent = 1;
    line.run(3s);
    line.silent = -1;
    line.run(3s);
  }
  line.say("03 01 02 01 A0 90 50 00");
  line.run(3600s);
  EXPECT_EQ(line.bench.ai(1).AiState, 1);
}

// A reset of the whole unit empties the events that a relay has kept while nobody asked. So one
// that knows the other reset never gets it, however it falls silent.
TEST(Buban103Master, ARelayKeepsItsEvents) {
  const BenchPort port{
      .protocol = "BUBAN103", .settings = ",1,,,,,,,1,7,5,1,1,,relay,1,1,1,1,1,end", .pair = "1,2"};
  PortBench bench{{port, port}, {{"inf/relay.inf", kModel}}};
  EXPECT_EQ(Next(bench), "10 47 07 4E 16");
  bench.receive("E5");
  bench.run(60s);  // silent, and beyond belief
  EXPECT_THAT(bench.sent(), AllOf(HasSubstr("10 47 07 4E 16"), Not(HasSubstr("10 40 07 47 16"))));
  bench.close();
  bench.run(3s);
  EXPECT_THAT(bench.sent(1), StartsWith("10 47 07 4E 16"));
}

// But one lost frame is no sign of that, on a port without repeats either.
TEST(Buban103Master, ARelayThatKnowsTheWholeResetOnlyIsLinkedAtOnce) {
  PortBench bench{{{.protocol = "BUBAN103", .settings = ",,,,,,,,1,7,,1,1,,relay,1,1,1,1,1,end"}},
                  {{"inf/relay.inf", kModel}}};
  // The second time it is owed a poll since its interrogation.
  for (const char* next : {"68 09 09 68 73 07 07 81 09 01 FF 00", "10 7B 07"}) {
    std::string last;
    int tries = 0;
    for (int frames = 0; last.empty() && frames < 9; ++frames) {
      const std::string frame = Next(bench);
      tries += frame == "10 47 07 4E 16";
      if (frame == "10 40 07 47 16") bench.receive("E5"), last = Next(bench);
    }
    EXPECT_EQ(tries, 2) << next;
    EXPECT_THAT(last, StartsWith(next));
  }
}

// Nor does one whose line has been cut since the start, unless it is back at just that moment.
TEST(Buban103Master, ARelayThatIsBackLaterThanTheGatewayKeepsItsEvents) {
  PortBench bench{{{.protocol = "BUBAN103", .settings = ",,,,,,,,1,7,,1,1,,relay,1,1,1,1,1,end"}},
                  {{"inf/relay.inf", kModel}}};
  std::map<std::string, int> tries;
  for (int ticks = 0; ticks < 4 * 60 * 100; ++ticks) {
    bench.run(10ms);
    ++tries[bench.sent()];
  }
  EXPECT_GE(tries["10 47 07 4E 16"], 8);
  EXPECT_EQ(tries["10 40 07 47 16"], 1);
}

std::string Relays(int count) {
  std::string settings = Format(",,,,,,,,1,255,,%d", count);
  for (int i = 1; i <= count; ++i) settings += Format(",%d,,relay,1,1,1,1,1", i);
  return settings + ",end";
}

TEST(Buban103Master, BehindARowOfDeadRelaysOthersAreStillToBeRead) {
  PortBench bench{{{.protocol = "BUBAN103", .settings = Relays(16), .retry = 2}},
                  {{"inf/relay.inf", kModel}}};
  bench.setAnalog(0, 5);
  double seconds = 0;
  for (; bench.sent() != "10 47 01 48 16"; seconds += 0.01) {  // the last one's turn
    ASSERT_TRUE(IsInFirstRound(0)) << seconds;
    bench.run(10ms);
  }
  EXPECT_GT(seconds, 30);
}

// Relays that each keep a trip and tell it at their first poll.
class KeptTrips {
 public:
  enum Kind {
    kUsual,
    kSilent,   // to "reset FCB", which they don't know
    kRefuses,  // it as not built in
    kSaysNo,   // to it, as a busy one does
  };
  KeptTrips(Kind kind, double up, int repeats, double busy = 0, int relays = 16)
      : kind_(kind),
        up_(up),
        busy_(busy),
        relays_(relays),
        bench_({{.protocol = "BUBAN103",
                 .settings = Relays(relays),
                 .retry = repeats,
                 .retryTime = 0.5}},
               {{"inf/relay.inf", kModel}}) {}

  // Seconds until all have been polled.
  double run(double most) {
    double time = 0;
    for (; time < most && std::ssize(polled_) < relays_; time += 0.01) {
      bench_.run(10ms);
      const std::string frame = bench_.sent();
      if (!frame.empty() && time >= up_) hear(FromHex(frame), time);
    }
    return time;
  }
  void away(double seconds) {
    up_ = seconds;
    polled_.clear();
    emptied_.clear();
    told = 0;
  }
  // By another one, which is there a minute later.
  void replace(Kind kind) {
    kind_ = kind;
    away(60);
  }
  int told = 0;

 private:
  void hear(const std::vector<BYTE>& frame, double time) {
    const bool fixed = frame[0] == 0x10;
    const int address = frame[fixed ? 2 : 5], function = frame[fixed ? 1 : 4] & 15;
    const bool refused = function == 7 || busy_ > 30;  // or else it is emptied meanwhile
    if (refused && time < up_ + busy_) return bench_.receive(Framed(1, address));
    if (function == 7 && kind_ == kSilent) return;
    if (function == 7 && kind_ != kUsual)
      return bench_.receive(Framed(kind_ == kRefuses ? 15 : 1, address));
    if (function == 0) emptied_.insert(address);
    if (function >= 10 && polled_.insert(address).second) told += !emptied_.contains(address);
    bench_.receive("E5");
  }

  Kind kind_;
  double up_;
  const double busy_;
  const int relays_;
  std::set<int> polled_, emptied_;
  PortBench bench_;
};

// As behind a power cut. One that comes up between its two resets may lose its trip.
TEST(Buban103Master, RelaysThatComeUpLaterThanTheGatewayKeepTheirTrips) {
  for (const int repeats : {0, 2})
    for (const double up : {3.0, 10.0, 20.0, 30.0, 45.0, 70.0}) {
      KeptTrips relays(KeptTrips::kUsual, up, repeats);
      relays.run(300);
      EXPECT_GE(relays.told, 15) << repeats << " " << up;
    }
}

TEST(Buban103Master, RelaysThatAreBusyKeepTheirTrips) {
  for (const int count : {1, 16})
    for (const int repeats : {0, 2})
      for (const double busy : {10.0, 31.5, 60.0}) {
        KeptTrips relays(KeptTrips::kUsual, 0, repeats, busy, count);
        EXPECT_LT(relays.run(90), busy + 5);
        EXPECT_EQ(relays.told, count) << repeats << " " << busy;
      }
}

TEST(Buban103Master, RelaysThatKnowTheWholeResetOnlyAreThereSoon) {
  const std::tuple<KeptTrips::Kind, int, int> lines[] = {{KeptTrips::kRefuses, 0, 4},
                                                         {KeptTrips::kRefuses, 2, 4},
                                                         {KeptTrips::kSilent, 0, 35},
                                                         {KeptTrips::kSilent, 2, 35},
                                                         {KeptTrips::kSaysNo, 2, 35}};
  for (const auto& [kind, repeats, most] : lines)
    EXPECT_LT(KeptTrips(kind, 0, repeats).run(300), most) << kind << " " << repeats;
}

TEST(Buban103Master, ARelayIsReplacedByOneThatKnowsTheWholeResetOnly) {
  for (const KeptTrips::Kind kind : {KeptTrips::kSilent, KeptTrips::kSaysNo}) {
    KeptTrips relay(KeptTrips::kUsual, 0, 2, 0, 1);
    relay.run(10);
    relay.replace(kind);
    EXPECT_LT(relay.run(5000), 4000) << kind;
  }
}

// One that is busy behind the break says no, too, and still has its trip.
TEST(Buban103Master, BehindAShortBreakItIsKnownWhichResetARelayTakes) {
  for (const auto& [kind, busy, most] :
       {std::tuple{KeptTrips::kSaysNo, 0.0, 12}, {KeptTrips::kUsual, 10.0, 20}})
    for (const int repeats : {0, 2}) {
      KeptTrips relay(kind, 0, repeats, busy, 1);
      relay.run(60);
      relay.away(5);
      EXPECT_LT(relay.run(60), most) << kind << " " << repeats;
      EXPECT_EQ(relay.told, kind == KeptTrips::kUsual) << repeats;
    }
}

TEST(Buban103Master, ARelayWhoseYesComesLateIsNotEmptied) {
  PortBench bench{{{.protocol = "BUBAN103",
                    .settings = ",,,,,,,,1,255,,2,1,,relay,1,1,1,1,1,2,,relay,1,1,1,1,1,end"}},
                  {{"inf/relay.inf", kModel}}};
  EXPECT_EQ(Next(bench), "10 47 02 49 16");
  EXPECT_EQ(Next(bench), "10 47 01 48 16");
  bench.receive(Framed(0, 2));
  bench.run(60s);
  EXPECT_THAT(bench.sent(), AllOf(HasSubstr("10 40 01 41 16"), Not(HasSubstr("10 40 02 42 16"))));
}

TEST(Buban103Master, EventsAreCopiedWithACrc) {
  StartedLine line{{.model = kModel, .copies = 3}};
  line.say("01 81 01 01 A0 10 02 00 00 00 08 00");
  const std::string copy = line.bench.sent(kMaster);
  EXPECT_EQ(copy, Framed(8, 1, "01 81 01 01 A0 10 02 00 00 00 08 00") + " D3 99");
}

TEST(Buban103Master, FamiliesStartInTheirOwnWays) {
  {
    Line line{{kModel, "a_SHANGHAIXUJI103"}};
    EXPECT_THAT(line.asked(), ::testing::Contains("07 81 09 01 00 FF 00 01"));
    line.say("03 01 02 01 00 A0 90 50 00");
    EXPECT_EQ(line.bench.analog(1), 10);
  }
  StartedLine line{{kModel, "malata103"}};
  EXPECT_THAT(line.say("05 81 05 01 FF 04 02"), ElementsAre("15 81 09 01 FE F5 00 00"));
  const KnownTime known;
  EXPECT_THAT(line.say("05 81 05 01 FF 04 02"),
              ElementsAre(StartsWith("06 81 08 FF FF 00"), "15 81 09 01 FE F5 00 00"));
}

TEST(Buban103Master, ControlsEndWithTheRelaysWord) {
  StartedLine line{{kModel}};
  line.control(4, 1, 1);
  EXPECT_THAT(line.asked(), IsEmpty());
  line.control(4, 2, 1);
  EXPECT_THAT(line.asked(), ElementsAre("14 81 14 02 A0 10 02 01"));
  line.say("01 81 14 01 A0 10 02 00 00 00 08 01");  // the other relay
  line.say("01 81 15 02 A0 10 02 00 00 00 08 01");

  line.control(2, 2, 2);  // it hasn't been selected
  EXPECT_THAT(line.asked(), ElementsAre("40 81 0C 01 01 30 81 02"));
  EXPECT_THAT(line.say("40 81 0C 01 01 30 81 02"), ElementsAre("40 81 0C 01 01 30 01 03"));
  line.say("40 81 0C 01 01 30 01 03");

  line.control(3, 2, 1);
  EXPECT_THAT(line.asked(), ElementsAre("0A 81 28 01 FE F8 04 01 0B 01 01 09 01 01 02"));
  line.run(10s);  // it acknowledges the frame, and no more
  line.control(7, 2, 1);
  line.control(1, 2, 0);
  EXPECT_THAT(Line::results, ElementsAre("4 yes", "4 no", "2 yes", "3 no", "7 no", "1 no"));
}

// "No data" answers polls. A slow relay's comes when the control has left already.
TEST(Buban103Master, OnlyANoRefusesAControl) {
  for (const int answer : {1, 9}) {
    StartedLine line{{kModel}};
    line.control(1, 2, 1);
    line.bench.run(60ms);
    EXPECT_EQ(AsduOf(FromHex(line.bench.sent())), "14 81 14 01 A0 10 02 01");
    line.bench.receive(Framed(answer, 1));
    line.say("01 81 14 01 A0 10 02 00 00 00 08 01");
    EXPECT_THAT(Line::results, ElementsAre(answer == 9 ? "1 yes" : "1 no"));
  }
}

// A copy might arrive when its asker has heard that it failed.
TEST(Buban103Master, AControlLeavesOnceWhateverThePortsRepeats) {
  StartedLine line{{kModel}};
  SioParam[0].m_psVelox->Retry = 3;
  SioParam[0].m_psVelox->RetryTime = 3;
  line.control(1, 2, 1);
  line.bench.run(40s);
  const std::string sent = line.bench.sent(), control = "14 81 14 01 A0 10 02 01";
  const std::size_t first = sent.find(control);
  ASSERT_NE(first, sent.npos);
  EXPECT_EQ(sent.find(control, first + 1), sent.npos);
  EXPECT_THAT(Line::results, ElementsAre("1 no"));
}

TEST(Buban103Master, AControlWithoutAnAcknowledgementEndsWithTheRelaysWord) {
  StartedLine line{{kModel}};
  line.control(1, 2, 1);
  line.silent = 1;
  line.run(800ms);
  line.silent = -1;
  line.say("01 81 14 01 A0 10 02 00 00 00 08 01");
  EXPECT_THAT(Line::results, ElementsAre("1 yes"));
}

TEST(Buban103Master, WhoCancelsAControlThatWaitsHearsOfBoth) {
  StartedLine line{{kModel}};
  line.control(2, 2, 1);
  line.control(2, 3, 1);
  line.run(1s);
  EXPECT_THAT(Line::results, ElementsAre("2 no"));
}

// The one who has selected may still execute. Behind his time the relay is selected anew.
TEST(Buban103Master, AForgottenSelectionKeepsTheOppositeOutForItsTimeOnly) {
  StartedLine line{{kModel}};
  const std::string select = "40 81 0C 01 01 30 82 01", open = "40 81 0C 01 01 30 81 ";
  line.control(2, 1, 1);
  EXPECT_THAT(line.asked(), ElementsAre(select));
  line.say(select);
  for (int time = 0; time < 2; ++time) line.control(2, 2, 2);
  EXPECT_THAT(line.asked(), IsEmpty());
  line.control(2, 2, 1);
  EXPECT_THAT(line.asked(), ElementsAre("40 81 0C 01 01 30 02 02"));
  line.say("40 81 0C 01 01 30 02 02");
  line.control(2, 1, 1);
  line.say("40 81 0C 01 01 30 82 03");
  line.run(11s);
  line.control(2, 2, 2);
  EXPECT_THAT(line.asked(), ElementsAre(open + "04"));
  EXPECT_THAT(line.say(open + "04"), ElementsAre("40 81 0C 01 01 30 01 05"));
  EXPECT_THAT(Line::results, ElementsAre("2 yes", "2 no", "2 no", "2 yes", "2 yes"));
}

// The first one hasn't left, or its relay has been selected for it only.
TEST(Buban103Master, AnOrderThatIsReplacedByItsOppositeIsNotCarriedOut) {
  StartedLine line{{kModel}};
  line.control(1, 2, 1);
  line.control(1, 2, 2);
  EXPECT_THAT(line.asked(), ElementsAre("14 81 14 01 A0 10 01 02"));
  line.say("01 81 14 01 A0 10 01 00 00 00 08 02");
  line.control(2, 2, 1);
  EXPECT_THAT(line.asked(), ElementsAre("40 81 0C 01 01 30 82 03"));
  line.control(2, 2, 2);
  EXPECT_THAT(line.say("40 81 0C 01 01 30 82 03"), ElementsAre("40 81 0C 01 01 30 81 04"));
  EXPECT_THAT(line.say("40 81 0C 01 01 30 81 04"), ElementsAre("40 81 0C 01 01 30 01 05"));
  line.say("40 81 0C 01 01 30 01 05");
  EXPECT_THAT(Line::results, ElementsAre("1 yes", "2 yes"));  // on the last orders
}

TEST(Buban103Master, ControlsDontOutliveTheirLine) {
  StartedLine line{{kModel}};
  line.control(1, 2, 1);
  line.bench.close();
  line.bench.run(60ms);
  line.control(4, 2, 1);
  line.bench.open();
  EXPECT_THAT(line.asked(), ::testing::Each(StartsWith("07")));
  EXPECT_THAT(Line::results, ElementsAre("1 no", "4 no"));
}

}  // namespace
