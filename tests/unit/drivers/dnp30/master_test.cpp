// A master and a scripted outstation: address 1024 asks address 1.
#include <ctime>
#include <fstream>
#include <set>
#include <utility>

#include "base/file.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "line.h"
#include "point/eventqueue.h"
#include "records/state.h"
#include "support/runninglog.h"

namespace {

constexpr BYTE kOutstation = 0x44;

struct Master : PortBench {
  explicit Master(const PeerItems& peer, BenchPort port = {}, const std::string& status = "0,0")
      : PortBench(std::vector<BenchPort>{complete(std::move(port), peer, status)}) {}

  static BenchPort complete(BenchPort port, const PeerItems& peer, const std::string& status) {
    port.protocol = "DNP3.0";
    port.settings = Settings(1024, {peer}, status);
    return port;
  }
  // The first tick resets the link; the outstation agrees.
  void linkUp() {
    run(30ms);
    ASSERT_EQ(line.heard(), "link C0");
    line.link(0x00);
  }

  Dnp3Line line{*this, 0, 1, 1024, kOutstation};
};

// Milliseconds since 1970 as the protocol writes them.
std::string Time(std::int64_t milliseconds) {
  BYTE bytes[6];
  ByteWriter(bytes, sizeof bytes).number(static_cast<std::uint64_t>(milliseconds), 6, false);
  return ToHex(bytes, sizeof bytes);
}

}  // namespace

TEST(Dnp3Master, ResetsTheLinkAndPollsByPeriods) {
  PeerItems peer;
  peer.polls = "2,60,0,300,30,2,3";
  Master master(peer);
  master.run(30ms);
  EXPECT_EQ(master.sent(), "05 64 05 C0 01 00 00 04 E9 21");
  master.line.link(0x00);

  master.run(300ms);  // everything is due after ten ticks
  EXPECT_EQ(master.line.heard(), "C0 01 1E 02 06");
  master.line.say("C0 81 00 00");
  master.run(60ms);
  EXPECT_EQ(master.line.heard(), "C1 01 3C 02 06 3C 03 06 3C 04 06 3C 01 06");
  master.line.say("C1 81 00 00");
  master.run(2800ms);
  EXPECT_EQ(master.line.heard(), "");
  master.run(200ms);
  EXPECT_EQ(master.line.heard(), "C2 01 1E 02 06");
}

// Masters would see the first one's breaker and switch the second one's.
TEST(Dnp3Master, TellsOfStationsThatShareTheirPoints) {
  std::vector<PeerItems> peers(3);
  for (int i = 0; i < 3; ++i) peers[i].address = i + 1;
  peers[2].starts = "1,9,1,1";
  const PortBench bench({BenchPort{.protocol = "DNP3.0", .settings = Settings(1024, peers)}});
  std::ifstream log(FilePath(paths::kRunningLog));
  std::string told;
  for (std::string line; std::getline(log, line);)
    if (line.find("share digital") != line.npos) told += line.substr(line.find("port ")) + ";";
  EXPECT_EQ(told, "port 1: devices 1 and 2 share digital 1;");
}

// Two outstations with 3 inputs and 2 controls each, and a master. Their first points, and how a
// control leaves.
PortBench TwoStations(const std::string& first, const std::string& second,
                      const std::string& control, const std::string& controls) {
  std::vector<PeerItems> peers(2);
  peers[1].address = 2;
  peers[0].starts = first;
  peers[1].starts = second;
  for (PeerItems& peer : peers) peer.control = control;
  return PortBench({BenchPort{.protocol = "DNP3.0",
                              .settings = Settings(1024, peers),
                              .analogs = 0,
                              .digitals = 8,
                              .counters = 0,
                              .controls = 4,
                              .setpoints = 0,
                              .points = controls},
                    Forwarding("DNP3.0", 8)});
}

// The first control of the second outstation is the third one of the line. With 2 there, "close the
// first one's second breaker" closes the second one's first.
TEST(Dnp3Master, TellsOfAControlAtAnotherStationsDigital) {
  const struct {
    const char *first, *second, *mode, *controls, *told;
  } cases[] = {
      {"1,1,1,1", "1,4,1,3", "1", "1,0,2,4,0,2", ""},
      {"1,1,1,1", "1,4,1,2", "1", "1,0,2,4,0,2",
       "port 1: control 2 is device 2's, but digital 2, by which masters and clouds find it, is "
       "device 1's (1 such): change it only together with the masters' lines\n"},
      {"1,1,1,1", "1,4,1,3", "1", "1,0,1,7,0,1,4,0,2", ""},  // a spare digital behind all inputs
      {"1,1,1,1", "1,4,1,3", "0", ",,1,1,0,1,,,1,4,0,1", ""},
      {"1,1,1,1", "1,4,1,3", "0", "1,0,1,1,0,1,4,0,1,4,0,1", ""},  // both of a breaker's numbers
  };
  for (const auto& c : cases) {
    const PortBench bench =
        TwoStations(c.first, c.second, Format("12,1,%s,0,2,0,0,0", c.mode), c.controls);
    EXPECT_EQ(Logged("masters and clouds"), c.told) << c.controls;
  }
}

// The second one gets the first one's orders, or its own breakers change places.
TEST(Dnp3Master, TellsOfAStationWhoseControlsBeginAmongAnothersOnes) {
  const struct {
    int first, second;
    const char *mode, *controls, *told;
  } cases[] = {
      {1, 1, "1", "1,0,1,4,0,1,,,2", "port 1: devices 1 and 2 share control 1\n"},
      {1, 1, "1", "4,0,4", ""},      // the first one has none, and a number that means nothing
      {1, 1, "1", "1,0,2,,,2", ""},  // its inputs show the second one's outputs
      {1, 2, "0", "1,0,1,4,0,1,,,2",
       "port 1: in control mode 0, device 1's breaker at digital 1 needs control 2, too, which is "
       "device 2's\n"},
      {1, 3, "0", "1,0,1,,,1,4,0,1,,,1", ""},
  };
  for (const auto& c : cases) {
    const PortBench bench = TwoStations(Format("1,1,1,%d", c.first), Format("1,4,1,%d", c.second),
                                        Format("12,1,%s,0,2,0,0,1", c.mode), c.controls);
    EXPECT_EQ(Logged("share control") + Logged("in control mode 0"), c.told) << c.controls;
  }
}

// Whose the port's first analog, digital, counter and control are, by the first points of two
// outstations. The first one tells 11, off and 12, the other one 21, on and 22.
TEST(Dnp3Master, TheFirstPointsAreTheFirstStationsUnlessSomebodyHasThem) {
  const struct {
    const char *first, *second, *status, *points;
    int switches;  // which one control 0 goes to
  } cases[] = {
      {"0,0,0,0", "9,9,5,5", "0,0", "11 off 12", 1},
      {",,,", "9,9,5,5", "0,0", "11 off 12", 1},
      {"0,0,0,0", "1,1,1,1", "0,0", "21 on 22", 2},
      {"0,0,0,0", "9,9,5,5", "1,1", "11 on 12", 1},  // they are online
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.first) + " and " + c.second);
    std::vector<PeerItems> peers(2);
    peers[0].starts = c.first;
    peers[1].starts = c.second;
    peers[1].address = 2;
    PortBench bench({BenchPort{.protocol = "DNP3.0", .settings = Settings(1024, peers, c.status)}});
    Dnp3Line first(bench, 0, 1, 1024, kOutstation), second(bench, 0, 2, 1024, kOutstation);
    first.link(0x00);
    second.link(0x00);
    first.say("C0 81 00 00 1E 04 00 00 00 0B 00 01 02 00 00 00 01 14 05 00 00 00 0C 00 00 00");
    second.say("C0 81 00 00 1E 04 00 00 00 15 00 01 02 00 00 00 81 14 05 00 00 00 16 00 00 00");
    bench.run(60ms);
    const char* digital = bench.di(0).DiState == 0 ? "unknown" : bench.digital(0) ? "on" : "off";
    EXPECT_EQ(Format("%g %s %g", bench.analog(0), digital, bench.counter(0)), c.points);
    bench.sent();
    BYTE order[] = {0, 0, 0, 0, 0, 0, 0, 0, 2, 1};
    DriverOf(0).YkYtProcess(0, order, sizeof order);
    bench.run(60ms);
    const std::vector<BYTE> frame = FromHex(bench.sent());
    EXPECT_EQ(frame.size() > 4 ? frame[4] : 0, c.switches);
  }
}

// All that follows has another meaning then.
TEST(Dnp3Master, TellsOfACommaTooManyOrTooFew) {
  const std::string line =
      "0,0,1024,2,1,7,0,0,12,1,2,3,1,100,100,0,1,0,0,1,0,1,1,1,1,0,1,60,1,1,end";
  const std::size_t at = line.find("12,1");
  const struct {
    std::string settings;
    const char* told;
  } cases[] = {{line, ""},
               {std::string(line).insert(at, ","), "goes on behind them"},
               {std::string(line).erase(at, 3), "ends before its last peer's polls do"}};
  for (const auto& [settings, told] : cases) {
    const PortBench bench({BenchPort{.protocol = "DNP3.0", .settings = settings}});
    const std::string log = ReadFile(FilePath(paths::kRunningLog)).value_or("");
    EXPECT_EQ(log.find("port 1: its line") != log.npos, *told != 0) << log;
    EXPECT_NE(log.find(told), log.npos) << log;
  }
}

TEST(Dnp3Master, ReadsItsLine) {
  std::vector<PeerItems> peers(25);
  for (int i = 0; i < 25; ++i) peers[i].address = i + 1;
  PortBench bench(
      {BenchPort{.protocol = "DNP3.0", .settings = Settings(1024, peers), .retryTime = 0.03}});
  std::string addresses;
  for (int i = 0; i < 100; ++i) {
    bench.run(30ms);
    if (const std::string frame = bench.sent(); !frame.empty()) addresses += frame.substr(12, 3);
  }
  EXPECT_EQ(addresses, "01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 10 11 12 13 14 ");

  // On a shared line a long answer must have its time: 292 bytes at 9600 baud are 0.304 s.
  SioParam[0].m_psSerial->WorkMode = 2;
  SioParam[0].m_psVelox->RetryTime = 0.2;
  DriverOf(0).ReadConfig(0);
  EXPECT_NEAR(SioParam[0].m_psVelox->RetryTime, 0.5954, 1e-4);
  DriverOf(0).ReadConfig(0);
  EXPECT_NEAR(SioParam[0].m_psVelox->RetryTime, 0.5954, 1e-4);
}

TEST(Dnp3Master, ObjectsBecomePoints) {
  PeerItems peer;
  peer.starts = "3,5,2,1";  // analog, digital, counter
  Master master(peer);
  master.linkUp();
  const auto response = [&](const std::string& objects) {
    master.line.say("C0 81 00 00 " + objects);
    return &master;
  };
  // Objects of each layout; the value of one point after them.
  const struct {
    const char* objects;
    int analog, digital, counter;  // which point, from 0; -1: not looked at
    double value;
  } cases[] = {
      {"01 01 00 05 0C 81 00", -1, 9, -1, 1},   // packed 5 to 12: object 5
      {"01 01 00 05 0C 81 00", -1, 16, -1, 1},  // and object 12
      {"01 01 00 05 0C 80 00", -1, 9, -1, 0},
      {"01 01 17 02 03 07 04 00", -1, 7, -1, 1},  // packed with an index: any bit counts
      {"01 02 01 01 00 02 00 81 01", -1, 5, -1, 1},
      {"01 02 00 01 01 00", -1, 5, -1, 1},  // not online: as it was
      {"02 01 28 01 00 01 00 01", -1, 5, -1, 0},
      {"1E 01 00 00 00 01 FE FF FF FF", 2, -1, -1, -2},
      {"1E 02 01 05 00 07 00 01 01 00 01 02 00 01 03 00", 9, -1, -1, 3},
      {"1E 03 08 02 00 07 00 00 00 40 42 0F 00", 3, -1, -1, 1000000},
      {"1E 04 00 04 04 FE FF", 6, -1, -1, -2},
      {"20 02 08 01 00 01 39 30", 2, -1, -1, 12345},
      {"20 04 28 01 00 06 00 01 D6 FF 00 00 00 00 00 00", 8, -1, -1, -42},
      {"14 01 00 00 00 01 0A 00 00 00", -1, -1, 1, 10},
      {"14 04 00 00 00 01 05 00", -1, -1, 1, 15},  // a step
      {"15 05 00 01 01 01 07 00 00 00 00 00 00 00 00 00", -1, -1, 2, 7},
      {"15 0A 00 01 01 08 00", -1, -1, 2, 8},
      {"16 08 17 01 01 01 02 00 00 00 00 00 00 00", -1, -1, 2, 10},
      // Outputs are passed over; what follows them is found.
      {"0A 02 00 00 01 81 01 0A 01 00 00 08 FF 01 1E 04 00 00 00 11 00", 2, -1, -1, 17},
      // Unknown objects end the fragment; what came before them stays.
      {"1E 04 00 00 00 12 00 78 05 00 00 00 31 32 33 34 35 1E 04 00 00 00 13 00", 2, -1, -1, 18},
      // So does an object that is cut short, a range without end, and one that ends before it
      // starts.
      {"1E 04 00 00 01 14 00 15", 2, -1, -1, 20},
      {"1E 04 02 00 00 00 00 FF FF FF FF 15 00", 2, -1, -1, 21},
      {"1E 04 00 05 04 16 00 16 00", 2, -1, -1, 21},
      {"01 01 05 00 00 00 00 FF FF FF FF 01", -1, 4, -1, 1},
  };
  // Signed raw values.
  for (int i = 0; i < 32; ++i) static_cast<AI_DEF*>(SioParam[0].m_psVelox->AiPtr)[i].Polar = 1;
  for (const auto& row : cases) {
    response(row.objects);
    master.run(30ms);
    if (row.analog >= 0) {
      EXPECT_EQ(master.analog(row.analog), row.value) << row.objects;
    }
    if (row.digital >= 0) {
      EXPECT_EQ(master.digital(row.digital), row.value) << row.objects;
    }
    if (row.counter >= 0) {
      EXPECT_EQ(master.counter(row.counter), row.value) << row.objects;
    }
  }
}

TEST(Dnp3Master, AnswersTheLinkAsAMaster) {
  Master master({});
  master.linkUp();
  master.line.link(0x49);  // an outstation's keep-alive
  master.run(30ms);
  EXPECT_EQ(master.line.heard(), "link 8B");
}

TEST(Dnp3Master, OtherObjectsHideNoEvents) {
  // Bytes of an object by its variation, from the first one named.
  const struct {
    int group, first;
    std::vector<int> sizes;
  } groups[] = {
      {3, 2, {1}},
      {4, 1, {1, 7, 3}},
      {11, 1, {1, 7}},
      {13, 1, {1, 7}},
      {30, 5, {5, 9}},
      {31, 1, {5, 3, 11, 9, 4, 2, 5, 9}},
      {32, 5, {5, 9, 11, 15}},
      {33, 1, {5, 3, 11, 9, 5, 9, 11, 15}},
      {40, 1, {5, 3, 5, 9}},
      {42, 1, {5, 3, 11, 9, 5, 9, 11, 15}},
      {43, 1, {5, 3, 11, 9, 5, 9, 11, 15}},
      {110, 5, {5}},  // strings, whose variation is their size
      {111, 1, {1, 2, 3}},
      {113, 200, {200}},
  };
  std::vector<std::string> objects = {"03 01 00 00 04 AA 02"};  // five double bits
  for (const auto& [group, first, sizes] : groups)
    for (int variation = first; const int size : sizes) {
      std::vector<BYTE> two{static_cast<BYTE>(group), static_cast<BYTE>(variation++), 0x17, 2};
      two.resize(two.size() + 2 * (1 + size), 0x01);
      objects.push_back(ToHex(two.data(), two.size()));
    }
  Master master({});
  master.linkUp();
  for (bool on = true; const std::string& other : objects) {
    master.line.say("C0 81 00 00 " + other + " 02 01 17 01 04 " + (on ? "81" : "01"));
    EXPECT_EQ(master.digital(4), on) << other;
    EXPECT_EQ(master.analog(1), 0) << other;
    on = !on;
  }
}

TEST(Dnp3Master, WhatTheOutstationDoesntKnowIsNotValid) {
  // One after the other, on the first analog point and the first counter.
  const struct {
    const char* objects;
    PNT_KIND kind;
    bool valid;
    float value;
  } cases[] = {
      {"1E 02 00 00 00 02 00 00", PNT_AI, false, 0},  // restarted
      {"1E 02 00 00 00 01 07 00", PNT_AI, true, 7},
      {"20 02 17 01 00 04 00 00", PNT_AI, false, 7},  // its source is lost
      {"1E 02 00 00 00 00 07 00", PNT_AI, true, 7},   // no flags at all
      {"1E 02 00 00 00 03 08 00", PNT_AI, true, 8},   // online all the same
      {"1E 02 00 00 00 21 FF 7F", PNT_AI, false, 8},  // it doesn't fit
      {"20 02 17 01 00 01 09 00", PNT_AI, true, 9},
      {"14 02 00 00 00 01 09 00 15 02 00 00 00 02 00 00", PNT_PI, true, 9},  // never frozen
      {"17 02 17 01 00 02 00 00", PNT_PI, true, 9},
      {"14 02 00 00 00 04 00 00", PNT_PI, false, 9},
      {"15 02 00 00 00 00 0A 00", PNT_PI, true, 10},
      // Where the running counter is told, too, it counts.
      {"14 02 00 00 00 01 58 02 15 02 00 00 00 01 F4 01", PNT_PI, true, 600},
      {"15 02 00 00 00 01 F4 01", PNT_PI, true, 500},
      {"01 02 00 00 00 81", PNT_DI, true, 0},
      {"01 02 00 00 00 04", PNT_DI, false, 0},
      {"02 01 17 01 00 01", PNT_DI, true, 0},
      {"02 01 17 01 00 02", PNT_DI, false, 0},
      {"01 02 00 00 00 01", PNT_DI, true, 0},
      {"01 02 00 00 00 00", PNT_DI, true, 0},
  };
  Master master({});
  master.linkUp();
  for (const auto& row : cases) {
    master.line.say(std::string("C0 81 00 00 ") + row.objects);
    EXPECT_EQ(kit::IsValid(0, row.kind, 0), row.valid) << row.objects;
    EXPECT_EQ(kit::ValueOf(0, row.kind, 0), row.value) << row.objects;
  }
}

TEST(Dnp3Master, CounterStepsAddUpExactly) {
  Master master({});
  master.linkUp();
  const auto steps = [&](int count, const std::string& objects) {
    for (int i = 0; i < count; ++i)
      master.line.say((i % 2 ? "C1 81 00 00 " : "C0 81 00 00 ") + objects);
  };
  steps(1, "14 05 00 00 00 00 00 00 02");  // 2^25: a float tells every fourth number apart
  steps(8, "14 08 00 00 00 01 00");
  EXPECT_EQ(master.counter(0), 33554440);
  steps(1, "14 05 00 00 00 FA FF FF FF");  // six below the end
  steps(1, "14 07 00 00 00 0A 00 00 00");
  EXPECT_EQ(master.pi(0).RawValue, 4u);
  // The same response again, unasked: its confirmation was lost. It is confirmed and that is all.
  master.line.say("E3 81 00 00 14 08 00 00 00 03 00");
  master.run(30ms);
  master.line.heard();
  master.line.say("E3 81 00 00 14 08 00 00 00 03 00");
  master.run(30ms);
  EXPECT_EQ(master.line.heard(), "C3 00");
  EXPECT_EQ(master.pi(0).RawValue, 7u);
}

// On a two-wire line the next request would destroy what is still to come.
TEST(Dnp3Master, AnAnswerIsHeardToItsEnd) {
  PeerItems peer;
  peer.pulseCounters = 1;
  peer.polls = "1,20,5,5";
  Master master(peer);
  master.linkUp();
  master.run(300ms);
  EXPECT_EQ(master.line.heard(), "C0 07 14 05 06");
  master.line.say("C0 81 00 00");
  master.run(60ms);
  EXPECT_EQ(master.line.heard(), "C1 01 14 05 06");
  const std::string begin = "C1 81 00 00 14 05 00 00 01 07 00 00";
  master.line.piece("45 " + begin);
  master.run(300ms);
  EXPECT_EQ(master.line.heard(), "");
  master.line.piece("86 00 08 00 00 00");
  EXPECT_EQ(master.counter(1), 8);
  master.run(60ms);
  EXPECT_EQ(master.line.heard(), "C2 09 14 05 06");

  // Pieces that are to be acknowledged wait for that.
  Dnp3Line confirmed(master, 0, 1, 1024, 0x53);
  confirmed.piece("45 " + begin);
  master.run(60ms);
  EXPECT_EQ(master.line.heard(), "link 80");
}

TEST(Dnp3Master, EventsCarryTheirTime) {
  const auto at = [](const DI_DEF& point, int state) {
    const DAY_TIME time = point.SoeTime[state];
    char text[40];
    std::snprintf(text, sizeof text, "%02d:%02d:%02d.%03d", time.Hour, time.Min, time.Sec,
                  +time.mSec);
    return std::string(text);
  };
  PeerItems peer;
  peer.eventsSetStates = 0;
  Master master(peer);
  master.linkUp();
  const std::int64_t now = TimeMillisconds();  // 08:00:00 and a little, local time is UTC here
  const std::int64_t eight = now - now % 1000;
  master.line.say("C0 81 00 00 02 02 28 02 00 03 00 81 " + Time(eight + 1234) + " 04 00 01 " +
                  Time(eight + 2000));
  EXPECT_EQ(at(master.di(3), 1), "08:00:01.234");
  EXPECT_EQ(at(master.di(4), 0), "08:00:02.000");
  EXPECT_EQ(master.digital(3), 0) << "the event alone doesn't set the state";
  // Without a common time, relative ones count from this minute.
  master.line.say("C1 81 00 00 02 03 28 01 00 05 00 81 DC 05");
  EXPECT_EQ(at(master.di(5), 1), "08:00:01.500");
  master.line.say("C2 81 00 00 33 01 07 01 " + Time(eight + 59800) +
                  " 02 03 28 01 00 05 00 81 DC 05");
  EXPECT_EQ(at(master.di(5), 1), "08:01:01.300");
}

// Or masters that took the event would believe the old state again. Reading clears the counters.
TEST(Dnp3Master, AnEventThatSetsNoStateHasTheStatesRead) {
  PeerItems peer{.pulseCounters = 1, .eventsSetStates = 0, .polls = "3,1,0,300,20,5,300,60,1,300"};
  Master master(peer);
  master.linkUp();
  const auto asked = [&master] {
    std::string objects;
    for (int i = 0; i < 50; ++i) {
      master.run(30ms);
      const std::string heard = master.line.heard();
      if (heard.empty()) continue;
      objects += heard.substr(6) + " ";
      master.line.say("C0 81 00 00");
    }
    return objects;
  };
  asked();
  master.run(2s);
  master.line.say("C1 82 00 00 02 02 28 01 00 03 00 81 " + Time(TimeMillisconds()));
  EXPECT_EQ(asked(), "3C 01 06 01 00 06 ");
}

// A contact that bounces for hours leaves the line to the others.
TEST(Dnp3Master, AChatteringContactHasItsStatesReadNowAndThen) {
  for (const bool together : {false, true}) {  // states in the same answer, behind the events
    Master master({.eventsSetStates = 0, .polls = together ? "1,60,0,10" : "2,60,2,1,60,1,300"});
    master.linkUp();
    int reads = 0;
    for (int i = 0; i < 2000; ++i) {
      master.run(30ms);
      const std::string heard = master.line.heard();
      if (heard.empty()) continue;
      const bool states = heard.find("3C 01") != heard.npos;
      const bool events = heard.find("3C 02") != heard.npos;
      reads += states;
      const std::string on = i % 2 != 0 ? "81 " : "01 ";
      master.line.say("C0 81 00 00 " +
                      (events ? "02 02 28 01 00 03 00 " + on + Time(TimeMillisconds()) : "") +
                      (states ? "01 02 00 03 03 " + on : ""));
    }
    EXPECT_EQ(reads, together ? 6 : 20) << together;
  }
}

// Of an outstation that has no clock. Its events come more than once, and several at a time.
TEST(Dnp3Master, EventsWithoutATimeHaveThePresentOne) {
  for (const std::string events : {"02 02 28 03 00 03 00 81 T 03 00 01 T 03 00 81 T",
                                   "33 02 07 01 T 02 03 28 03 00 03 00 81 00 00 03 00 01 01 00 "
                                   "03 00 81 02 00"}) {
    PortBench bench({{.protocol = "DNP3.0", .settings = Settings(1024, {PeerItems{}})},
                     {.protocol = "bypass", .forwarding = true}});
    Dnp3Line line(bench, 0, 1, 1024, kOutstation);
    bench.run(30ms);
    line.link(0x00);
    std::string objects = events;
    for (std::size_t at = 0; (at = objects.find('T')) != std::string::npos;)
      objects.replace(at, 1, "00 00 00 00 00 00");
    for (const char* response : {"C0 81 00 00 ", "C1 81 00 00 "}) {
      bench.run(1s);
      const std::int64_t now = TimeMillisconds();
      line.say(response + objects);
      for (int i = 0; i < 3; ++i) {
        SOE_DEF event{};
        ASSERT_GT(ProvAndDelGetSoeData(1, &event), 0) << events << i;
        EXPECT_EQ(event.bStatus, i % 2 == 0);
        EXPECT_EQ(SystemTimeToMillseconds(&event.SoeTime, 0), now + i);
      }
    }
  }
}

TEST(Dnp3Master, IndicationsAreActedUpon) {
  const struct {
    const char* indications;
    int version;
    const char* request;
  } cases[] = {
      {"02 00", 0, "C0 01 3C 02 06"},
      {"04 00", 0, "C0 01 3C 03 06"},
      {"08 00", 0, "C0 01 3C 04 06"},
      {"12 00", 0, "C0 01 3C 02 06"},  // events first
      {"10 00", 1, "C0 17"},           // the way is measured first
      {"80 00", 0, "C0 02 50 01 00 07 07 00"},
      {"21 0F", 0, ""},
  };
  for (const auto& row : cases) {
    PeerItems peer;
    peer.version = row.version;
    Master master(peer);
    master.linkUp();
    master.line.say(std::string("C0 81 ") + row.indications);
    master.run(60ms);
    EXPECT_EQ(master.line.heard(), row.request) << row.indications;
  }
}

TEST(Dnp3Master, IndicationsDontKeepPollsWaiting) {
  PeerItems peer;
  peer.polls = "1,60,1,0.6";
  Master master(peer);
  master.linkUp();
  int polls = 0;
  for (int i = 0; i < 100; ++i) {
    master.run(30ms);
    const std::string heard = master.line.heard();
    if (heard.find("3C 01 06") != std::string::npos) ++polls;
    if (!heard.empty()) master.line.say("C0 81 12 00");  // events and no time, for ever
  }
  EXPECT_GE(polls, 4);
}

// Some outstations always have more events, and want to know the time all the same.
TEST(Dnp3Master, IndicationsTakeTurns) {
  Master master({});
  master.linkUp();
  std::string reactions;
  for (int i = 0; i < 5; ++i) {
    master.line.say("C0 81 92 00");
    if (i == 3) DriverOf(0).SendSystemTime(0);  // at the full minute
    master.run(60ms);
    reactions += master.line.heard().substr(3, 8) + ",";
  }
  EXPECT_EQ(reactions, "01 3C 02,02 32 01,02 50 01,02 32 01,01 3C 02,");
}

// Whatever has turned invalid is read again at once, not when its time has come.
TEST(Dnp3Master, WhatWasLostIsReadAtOnce) {
  Master master(PeerItems{.polls = "2,60,1,300,30,2,0.9"}, {.retry = 3, .retryTime = 4});
  master.linkUp();
  std::string polls;
  bool answers = true;
  const auto live = [&](std::chrono::milliseconds time) {
    for (auto done = 0ms; done < time; done += 30ms) {
      master.run(30ms);
      const std::string frame = master.sent();
      if (frame.empty() || !answers) continue;
      if (frame.find("3C 01") != std::string::npos) polls += "all ";
      master.line.say("C0 81 00 00 1E 04 00 00 00 07 00");
    }
    return std::exchange(polls, {});
  };
  EXPECT_EQ(live(5s), "all ");
  answers = false;
  live(12s);
  EXPECT_FALSE(kit::IsValid(0, PNT_AI, 0));
  answers = true;
  EXPECT_EQ(live(6s), "all ");
  EXPECT_TRUE(kit::IsValid(0, PNT_AI, 0));

  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  EXPECT_EQ(live(2s), "");
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  EXPECT_EQ(live(3s), "all ") << "the twin has asked meanwhile";
}

// What it told before may have changed unheard. Some never clear the indication.
TEST(Dnp3Master, AnOutstationThatLostEventsIsReadAtOnce) {
  for (const char* indications : {"80 00", "00 08"}) {
    Master master(PeerItems{.polls = "1,60,1,300"});
    master.linkUp();
    const auto polls = [&](const std::string& says) {
      int polls = 0;
      for (int i = 0; i < 50; ++i) {
        master.run(30ms);
        const std::string heard = master.line.heard();
        if (heard.empty()) continue;
        if (heard.find("3C 01 06") != std::string::npos) ++polls;
        master.line.say("C0 81 " + says);
      }
      return polls;
    };
    EXPECT_EQ(polls("00 00"), 1) << indications;
    for (int times = 0; times < 2; ++times) {
      master.line.say(std::string("C0 81 ") + indications);
      EXPECT_EQ(polls(indications), 1) << indications;
      master.line.say("C0 81 00 00");
      EXPECT_EQ(polls("00 00"), 0) << indications;
    }
  }
}

// As one that has just got its power back. It tells events meanwhile, and wants to know the time.
TEST(Dnp3Master, AnOutstationThatHasNoValuesYetIsAskedAgain) {
  const struct {
    double hasValues;
    double within;
    int reads;  // in the first ten minutes
  } cases[] = {{0, 1, 1}, {3, 6, 2}, {20, 36, 4}, {1e9, 1e9, 7}};
  for (const char* polls : {"1,60,1,600", "1,60,0,600", "2,60,1,600,60,2,3"}) {
    for (const auto& row : cases) {
      Master master(PeerItems{.polls = polls});
      master.linkUp();
      double came = 1e9;
      int reads = 0;
      for (double now = 0; now < 599; now += 0.03) {
        master.run(30ms);
        if (came > now && kit::IsValid(0, PNT_AI, 0)) came = now;
        const std::string heard = master.line.heard();
        if (heard.empty()) continue;
        const bool values = heard.find("3C 01 06") != heard.npos;
        const bool events = heard.find("3C 02 06") != heard.npos;
        reads += values;
        master.line.say(heard.substr(0, 3) + (values ? "81 10 00" : "81 00 00") +
                        (events ? " 02 01 28 01 00 03 00 81" : "") +
                        (values && now >= row.hasValues ? " 1E 04 00 00 00 07 00" : ""));
      }
      EXPECT_LE(came, row.within) << polls << row.hasValues;
      EXPECT_EQ(reads, row.reads) << polls << row.hasValues;
    }
  }
}

// One that had nothing to tell for long gets its modules, and is switched on again.
TEST(Dnp3Master, AnOutstationThatComesUpAnewIsAskedSoonAgain) {
  Master master(PeerItems{.polls = "2,60,1,600,60,2,3"});
  constexpr double kOff = 1200, kOn = 1260, kHasValues = 1280;
  double came = 1e9;
  for (double now = 0; now < 1400; now += 0.03) {
    master.run(30ms);
    if (came > now && kit::IsValid(0, PNT_AI, 0)) came = now;
    const std::string heard = master.line.heard();
    if (heard.empty() || (now > kOff && now < kOn)) continue;
    if (heard == "link C0") {
      master.line.link(0x00);
      continue;
    }
    const bool values = heard.find("3C 01 06") != heard.npos && now > kHasValues;
    master.line.say(heard.substr(0, 3) + "81 00 00" + (values ? " 1E 04 00 00 00 07 00" : ""));
  }
  EXPECT_LT(came, kHasValues + 40);
}

// Over a line that loses every tenth answer, without repeats.
TEST(Dnp3Master, ALossyLineKeepsItsValuesValid) {
  Master master(PeerItems{.polls = "1,60,1,1"});
  int frames = 0, valid = 0, looks = 0;
  for (auto done = 0ms; done < 100s; done += 30ms) {
    master.run(30ms);
    if (done > 3s) ++looks, valid += kit::IsValid(0, PNT_AI, 0);
    const std::string heard = master.line.heard();
    if (heard.empty() || ++frames % 10 == 0) continue;
    if (heard.starts_with("link"))
      master.line.link(0x00);
    else
      master.line.say("C0 81 00 00 1E 04 00 00 00 07 00");
  }
  EXPECT_EQ(valid, looks);
}

TEST(Dnp3Master, AClockThatNobodyHasSetSetsNoOther) {
  const struct {
    const char* program;
    const char* request;
  } cases[] = {{"2024-03-02 00:00:00", "C0 02 50 01 00 07"},  // the restart alone
               {"2024-02-29 23:59:59", "C0 02 32 01 07 01"}};
  for (const auto& [program, request] : cases) {
    Master master({});  // on the first of March
    std::snprintf(VersionDate, sizeof VersionDate, "%s", program);
    master.linkUp();
    master.line.say("C0 81 90 00");
    master.run(60ms);
    EXPECT_EQ(master.line.heard().substr(0, 17), request) << program;
    VersionDate[0] = 0;
  }
}

TEST(Dnp3Master, SetsTheClockWithTheMeasuredDelay) {
  PeerItems peer;
  peer.version = 1;
  peer.eightHours = -1;
  Master master(peer);
  master.linkUp();
  master.line.say("C0 81 10 00");
  master.run(60ms);
  EXPECT_EQ(master.line.heard(), "C0 17");
  master.line.say("C0 81 00 00 34 02 07 01 96 00");  // 150 ms
  const std::int64_t written = TimeMillisconds() + 150 + 8 * 3600 * 1000;
  master.run(30ms);
  EXPECT_EQ(master.line.heard(), "C1 02 32 01 07 01 " + Time(written));
}

// An outstation that doesn't answer writes is no lost one, and never gets an old time.
TEST(Dnp3Master, AnUnansweredWriteIsLeftAtThat) {
  PeerItems peer;
  peer.polls = "1,30,2,5";
  Master master(peer, {.retry = 3}, "1,31");
  master.linkUp();
  master.line.say("C0 81 10 00");
  master.run(60ms);
  EXPECT_EQ(master.line.heard().substr(0, 17), "C0 02 32 01 07 01");
  master.run(2000ms);
  EXPECT_EQ(master.line.heard(), "C1 01 1E 02 06");
  EXPECT_EQ(master.digital(30), 1);
}

TEST(Dnp3Master, LostLinksComeBack) {
  PeerItems peer;
  peer.polls = "1,60,1,1";
  Master master(peer, {.retry = 1}, "1,32");
  master.linkUp();
  EXPECT_EQ(master.digital(31), 1);
  master.run(400ms);
  EXPECT_EQ(master.line.heard(), "C0 01 3C 01 06");
  master.run(1000ms);
  EXPECT_EQ(master.sent().substr(0, 23), "05 64 0B C4 01 00 00 04") << "once more";
  master.run(1000ms);
  EXPECT_EQ(master.digital(31), 0);
  EXPECT_EQ(master.line.heard(), "link C0") << "it has answered a moment ago";
  master.run(12s);
  master.line.heard();
  master.run(10s);
  EXPECT_EQ(master.line.heard(), "") << "it is gone, and rests";
  master.run(20s);
  EXPECT_EQ(master.line.heard().substr(0, 7), "link C0");
  master.line.link(0x00);
  EXPECT_EQ(master.digital(31), 1);

  // A closed port has no peers; when it opens again, the link is set up at once.
  master.close();
  master.run(60ms);
  EXPECT_EQ(master.digital(31), 0);
  master.open();
  master.run(60ms);
  EXPECT_EQ(master.line.heard(), "link C0");
}

TEST(Dnp3Master, OfAPairOnlyTheLineInUseAsks) {
  PeerItems peer;
  peer.polls = "1,60,1,1";
  BenchPort port{.protocol = "DNP3.0", .settings = Settings(1024, {peer}, "1,32")};
  PortBench bench({port, port});
  Dnp3Line first{bench, 0, 1, 1024, kOutstation}, second{bench, 1, 1, 1024, kOutstation};
  SioParam[1].CurrentPort = 0;
  bench.run(30ms);
  first.link(0x00);
  bench.run(400ms);
  EXPECT_EQ(first.heard(), "link C0 | C0 01 3C 01 06");
  EXPECT_EQ(second.heard(), "");

  // The request is given up on a line that isn't in use any more. The outstation is gone only
  // when the other one has no link to it, either.
  SioParam[0].CurrentPort = SioParam[1].CurrentPort = 1;
  bench.run(30ms);
  second.link(0x00);
  bench.run(1000ms);
  EXPECT_EQ(bench.digital(31), 1);
  SioParam[0].CurrentPort = SioParam[1].CurrentPort = 0;
  bench.run(600ms);
  EXPECT_EQ(bench.digital(31), 0);
}

// An outstation sends its spare inputs, too. Behind them the port shows who is online.
TEST(Dnp3Master, SpareInputsLeaveTheStatesOfTheOutstationsAlone) {
  for (const auto& [line, status] : {std::pair{0, "1,5"}, {1, "1,5"}, {0, "2,5"}}) {  // of a pair
    BenchPort port{.protocol = "DNP3.0",
                   .settings = Settings(1024, {PeerItems{.polls = "1,60,1,1"}}, status),
                   .pair = "1,2"};
    PortBench bench({port, port});
    SioParam[0].CurrentPort = SioParam[1].CurrentPort = line;
    Dnp3Line outstation{bench, line, 1, 1024, kOutstation};
    bench.run(30ms);
    outstation.link(0x00);
    bench.run(400ms);
    outstation.say("C0 81 00 00 01 01 00 00 07 0A");  // eight inputs, two of them on
    bench.run(30ms);
    std::string shown;
    for (int i = 0; i < 5; ++i) shown += std::to_string(bench.digital(i));
    EXPECT_EQ(shown, "01011") << "line " << line << ", " << status;
  }
  Master master(PeerItems{.polls = "1,60,1,1"}, {}, "9,5");  // there is no port 9
  master.linkUp();
  master.run(400ms);
  master.line.say("C0 81 00 00 01 01 00 00 07 8A");
  EXPECT_EQ(master.digital(7), 1);
}

// One dead outstation must not keep the others from coming back, or from being heard.
TEST(Dnp3Master, OutstationsDontWaitForEachOther) {
  PeerItems peer;
  peer.polls = "1,60,1,1";
  std::vector<PeerItems> peers(3, peer);
  for (int i = 0; i < 3; ++i) {
    peers[i].address = i + 1;
    peers[i].starts = std::string("1,1,1,") + std::to_string(1 + 2 * i);
  }
  PortBench bench(
      {BenchPort{.protocol = "DNP3.0", .settings = Settings(1024, peers), .retryTime = 0.1}});
  std::vector<Dnp3Line> lines;
  for (WORD address : {1, 2, 3}) lines.emplace_back(bench, 0, address, 1024, kOutstation);
  int resets[4] = {};
  const auto turn = [&](std::vector<int> alive, std::chrono::milliseconds time) {
    for (auto done = 0ms; done < time; done += 30ms) {
      bench.run(30ms);
      const std::vector<BYTE> frame = FromHex(bench.sent());
      if (frame.empty()) continue;
      const int address = frame[4];
      if (frame[3] == 0xC0) ++resets[address];
      if (std::count(alive.begin(), alive.end(), address) == 0) continue;
      if (frame[3] == 0xC0)
        lines[address - 1].link(0x00);
      else
        lines[address - 1].say("C0 81 00 00");
    }
  };
  turn({1}, 35s);
  EXPECT_GE(resets[2], 2);
  EXPECT_GE(resets[3], 2);
  turn({1, 3}, 31s);  // the third is back, the second stays dead
  const int before = resets[3];
  turn({1, 3}, 31s);
  EXPECT_EQ(resets[3], before) << "its link is up";
}

// Nor must many dead ones that are tried often take the line from those that live.
TEST(Dnp3Master, LostOutstationsLeaveRoom) {
  std::vector<PeerItems> peers(5);
  for (int i = 0; i < 5; ++i) peers[i].address = i + 1;
  peers[4].polls = "1,60,1,1";
  PortBench bench({BenchPort{
      .protocol = "DNP3.0", .settings = Settings(1024, peers, "0,0", 1), .retryTime = 0.5}});
  Dnp3Line alive(bench, 0, 5, 1024, kOutstation);
  int polls = 0;
  for (auto done = 0ms; done < 30s; done += 30ms) {
    bench.run(30ms);
    const std::vector<BYTE> frame = FromHex(bench.sent());
    if (frame.empty() || frame[4] != 5) continue;
    if (frame[3] == 0xC0) {
      alive.link(0x00);
    } else {
      alive.say("C0 81 00 00");
      ++polls;
    }
  }
  EXPECT_GE(polls, 20);
}

TEST(Dnp3Master, EachThatAnswersHasItsTurn) {
  const struct {
    const char* when;
    std::set<int> dead;
    const char* first;  // what the first one indicates, all the time
  } cases[] = {{"two are dead", {2, 3}, "00 00"}, {"one always has more events", {}, "02 00"}};
  for (const auto& row : cases) {
    std::vector<PeerItems> peers(4);
    for (int i = 0; i < 4; ++i) {
      peers[i].address = i + 1;
      peers[i].polls = "1,60,1,0.1";
    }
    PortBench bench({BenchPort{
        .protocol = "DNP3.0", .settings = Settings(1024, peers, "0,0", 1), .retryTime = 0.5}});
    std::vector<Dnp3Line> lines;
    for (const WORD address : {1, 2, 3, 4})
      lines.emplace_back(bench, 0, address, 1024, kOutstation);
    int polls[5] = {};
    for (auto done = 0ms; done < 30s; done += 30ms) {
      bench.run(30ms);
      const std::vector<BYTE> frame = FromHex(bench.sent());
      if (frame.empty() || row.dead.contains(frame[4])) continue;
      const int address = frame[4];
      if (frame[3] == 0xC0) {
        lines[address - 1].link(0x00);
      } else {
        lines[address - 1].say(std::string("C0 81 ") + (address == 1 ? row.first : "00 00"));
        polls[address] += frame[14] == 1;  // class 0
      }
    }
    for (int address = 1; address <= 4; ++address)
      EXPECT_GE(polls[address], row.dead.contains(address) ? 0 : 20) << row.when << ": " << address;
  }
}

TEST(Dnp3Master, ControlsByModeAndVersion) {
  // group, variation, mode, delay, relay mode, pulse on, pulse off, open greater
  const struct {
    const char* control;
    int version;
    int step, operation;
    const char* request;
  } cases[] = {
      // Single point, latching.
      {"12,1,1,5,2,0,0,0", 0, 1, 1, "C0 03 0C 01 28 01 00 03 00 43 01 00 00 00 00 00 00 00 00 00"},
      {"12,1,1,5,2,0,0,0", 0, 2, 2, "C0 04 0C 01 28 01 00 03 00 84 01 00 00 00 00 00 00 00 00 00"},
      {"12,1,1,5,2,0,0,0", 0, 7, 1, "C0 05 0C 01 28 01 00 03 00 43 01 00 00 00 00 00 00 00 00 00"},
      // Later versions select without a direction.
      {"12,1,1,5,2,0,0,0", 2, 1, 1, "C0 03 0C 01 28 01 00 03 00 03 01 00 00 00 00 00 00 00 00 00"},
      {"12,1,1,5,2,0,0,0", 2, 2, 1, "C0 04 0C 01 28 01 00 03 00 43 01 00 00 00 00 00 00 00 00 00"},
      // Pulses of 1000 and 500 ms.
      {"12,1,1,5,1,1000,500,0", 0, 1, 2,
       "C0 03 0C 01 28 01 00 03 00 81 01 E8 03 00 00 F4 01 00 00 00"},
      // Double point: to close is another object, and the object says it all.
      {"12,1,0,5,1,0,0,0", 0, 1, 1, "C0 03 0C 01 28 01 00 02 00 01 01 00 00 00 00 00 00 00 00 00"},
      {"12,1,0,5,1,0,0,1", 0, 1, 1, "C0 03 0C 01 28 01 00 04 00 01 01 00 00 00 00 00 00 00 00 00"},
      {"12,1,0,5,1,0,0,0", 0, 2, 2, "C0 04 0C 01 28 01 00 03 00 01 01 00 00 00 00 00 00 00 00 00"},
      // Direct: old ones are selected all the same.
      {"12,1,2,5,2,0,0,0", 0, 1, 1, "C0 03 0C 01 28 01 00 03 00 43 01 00 00 00 00 00 00 00 00 00"},
      {"12,1,2,5,2,0,0,0", 65537, 1, 1, ""},
      {"12,1,2,5,2,0,0,0", 65537, 2, 1,
       "C0 05 0C 01 28 01 00 03 00 43 01 00 00 00 00 00 00 00 00 00"},
      // Output states in place of control blocks, and objects that nothing is controlled with.
      {"10,1,1,5,0,0,0,0", 0, 2, 1, "C0 04 0A 01 28 01 00 03 00 01"},
      {"10,2,1,5,0,0,0,0", 0, 2, 2, "C0 04 0A 02 28 01 00 03 00 01"},
      {"41,1,1,5,0,0,0,0", 0, 2, 2, ""},
      {"12,1,1,5,2,0,0,0", 0, 3, 1, ""},
  };
  for (const auto& row : cases) {
    PeerItems peer;
    peer.control = row.control;
    peer.version = row.version;
    Master master(peer);
    master.linkUp();
    BYTE message[] = {
        0, 0, 0, 0, 3, 0, 0, 0, static_cast<BYTE>(row.step), static_cast<BYTE>(row.operation)};
    DriverOf(0).YkYtProcess(0, message, sizeof message);
    master.run(60ms);
    EXPECT_EQ(master.line.heard(), row.request) << row.control << " step " << row.step;
  }
}
