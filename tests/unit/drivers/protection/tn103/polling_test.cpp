#include <set>

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/points/shares.h"
#include "point/eventqueue.h"
#include "point/known.h"
#include "port/netport.h"
#include "relays.h"

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;
using testing::StartsWith;

TEST(Tn103Polling, StartsWithLinkTestResetsPollsAndInterrogations) {
  Relays relays{{.periods = "0,9,0,0,0,0,0,9,9", .named = false}};
  EXPECT_THAT(
      relays.heard(),
      MatchesRegex("0A 81 01 01 FE F4 A9 01 01 01 01 02 30 01 00 80 2C 00 00 00 00 00( ..){4}"
                   "( 00){6} 67 00 00 8B E1 65( 00){24} \\| 14 81 05 01 FE 04 01 00"));
  EXPECT_EQ(relays.bench.digital(31), 0);
  EXPECT_EQ(relays.after(Relays::Identity(1)), "14 81 05 02 FE 04 01 00");
  EXPECT_EQ(relays.bench.digital(31), 1);
  EXPECT_EQ(relays.after(Relays::Identity(2)), "15 81 2A 01 FE F1 00 01 07 00 01");
  EXPECT_EQ(relays.after("0A 81 2A 02 FE F1 00 00"), "");  // not the one that was asked
  EXPECT_EQ(relays.after("0A 81 2A 01 FE F1 00 00"), "15 81 2A 02 FE F1 00 01 07 00 01");
  EXPECT_EQ(relays.after("0A 81 2A 02 FE F1 00 00"), "07 81 09 01 FF 00 00");
  EXPECT_EQ(relays.after("08 81 0A 01 FF 00 00"), "07 81 09 02 FF 00 00");
  EXPECT_EQ(relays.after("08 81 0A 02 FF 00 00"), "");
  Tn103SendSystemTime(0);
  AdvanceTestClock(24 * 3600);  // the time is that at which it leaves
  EXPECT_THAT(relays.heard(),
              MatchesRegex("06 81 08 01 FF 00( ..){4} 02 03 18 \\| 06 81 08 02 .*"));
}

// What it told before may have changed unheard.
TEST(Tn103Polling, ARelayThatBeginsAgainIsAskedForEverything) {
  Relays relays{{.periods = "600,5,0,0,0,0,0,600,0"}};
  // Gives the groups that relay 1 is asked for, and 0 for its interrogation.
  const auto asked = [&](bool answers, std::chrono::seconds time) {
    std::set<int> groups;
    for (auto passed = 0ms; passed < time; passed += 30ms) {
      const std::vector<BYTE> frame = FromHex(relays.heard(30ms));
      if (frame.empty() || (frame.at(3) == 1 && !answers)) continue;
      const bool resets = frame[0] == 0x14, reads = frame[0] == 0x15;
      if (frame[3] == 1 && !resets) groups.insert(reads ? frame.at(8) : 0);
      relays.say(resets  ? Relays::Identity(frame[3])
                 : reads ? Format("0A 81 2A %02X FE F1 00 00", frame[3])
                         : Format("0A 81 09 %02X FE F1 00 01 08 01 01 03 01 01 01 ", frame[3]) +
                               Format("08 81 0A %02X FF 00 00", frame[3]));
    }
    return groups;
  };
  const std::set<int> all{0, 6, 7}, usual{7};
  EXPECT_EQ(asked(true, 10s), all);
  EXPECT_EQ(asked(true, 10s), usual);
  relays.say(Relays::Identity(1));  // it has started again
  EXPECT_EQ(asked(true, 10s), all);
  EXPECT_EQ(asked(true, 10s), usual);
  for (const std::chrono::seconds outage : {20s, 200s}) {
    asked(false, outage);
    EXPECT_EQ(asked(true, 20s), all) << outage.count();  // it is back
    EXPECT_EQ(asked(true, 10s), usual);
  }
  relays.bench.close();
  relays.bench.run(1s);
  relays.bench.open();
  EXPECT_EQ(asked(true, 10s), all);
}

// The command that is on its way round has passed it already.
TEST(Tn103Polling, ARelayThatBeginsAgainBehindItsTurnGetsAnotherOne) {
  std::string settings = "0,0,1,0,1,d,1,0,0,0,0,1,0,0,0,0,600,0,0,0,0,0,0,0,0,3";
  for (int i = 0; i < 3; ++i) settings += ",0,0,0,0,0,0,0,0,0,0,0,0,d";
  PortBench bench({{.protocol = "TN103",
                    .settings = settings + ",end",
                    .link = "2103,127.0.0.1,3,0,0.0.0.0,0"}});
  for (int relay = 1; relay <= 3; ++relay) bench.receive(Relays::Framed(Relays::Identity(relay)));
  std::string asked;
  for (int turn = 0; turn < 10; ++turn) {
    bench.run(90ms);
    const std::vector<BYTE> frame = FromHex(bench.sent());
    if (frame.empty()) continue;
    asked += std::to_string(frame.at(11));
    if (turn == 1) bench.receive(Relays::Framed(Relays::Identity(1)));
    bench.receive(Relays::Framed(Format("0A 81 2A %02X FE F1 00 00", frame[11])));
  }
  EXPECT_EQ(asked, "123123");
}

// Whichever of the dead is back has to be called.
TEST(Tn103Polling, TheDeadAreCalledInTurn) {
  for (const int relays : {3, 4, 5, 6, 7}) {
    std::string settings =
        "0,0,1,0,1,d,1,0,0,0,0,1,0,0,0,0,600,0,0,0,0,0,0,600,0," + std::to_string(relays);
    for (int i = 0; i < relays; ++i) settings += ",0,0,0,0,0,0,0,0,0,0,0,0,d";
    PortBench bench({{.protocol = "TN103",
                      .settings = settings + ",end",
                      .link = "2103,127.0.0.1,3,0,0.0.0.0,0"}});
    std::vector<int> called(relays);
    for (int i = 0; i < 4000; ++i) {
      bench.run(30ms);
      const std::vector<BYTE> frame = FromHex(bench.sent());
      if (frame.empty()) continue;
      const bool resets = frame[8] == 0x14;
      if (resets) ++called.at(frame[11] - 1);
      if (frame[11] != relays) continue;
      bench.receive(resets ? Relays::Framed(Relays::Identity(relays))
                           : Relays::Framed(Format("0A 81 2A %02X FE F1 00 00", relays)));
    }
    called.pop_back();
    EXPECT_THAT(called, ::testing::Each(::testing::Ge(5))) << relays;
  }
}

TEST(Tn103Polling, ADeadLastRelayLeavesEveryCommandToItsNeighbour) {
  Relays relays{{.periods = "1,1,1,1,0,0,1,0,0", .named = false}};
  relays.say(Relays::Identity(1));
  std::string heard;
  for (int i = 0; i < 60; ++i) heard += relays.after("0A 81 2A 01 FE F1 00 00");
  for (const char* group : {"06", "07", "08", "09", "0A"})
    EXPECT_THAT(heard, HasSubstr(std::string("2A 01 FE F1 00 01 ") + group));
  EXPECT_THAT(heard, MatchesRegex("(.*14 81 05 02){2}.*"));
  EXPECT_THAT(heard, Not(HasSubstr("2A 02 FE")));
}

TEST(Tn103Polling, FourDeadOnesOfEightLeaveTheOthersTheirTurns) {
  std::string settings = "0,0,1,0,1,d,1,0,0,0,0,1,0,0,0,0,1,1,1,1,0,0,1,0,0,8";
  for (int i = 0; i < 8; ++i) settings += ",0,0,0,0,0,0,0,0,0,0,0,0,d";
  PortBench bench({{.protocol = "TN103",
                    .settings = settings + ",end",
                    .link = "2103,127.0.0.1,3,0,0.0.0.0,0",
                    .retry = 2,
                    .retryTime = 0.5}});
  const auto readsAMinute = [&](int alive) {
    int reads = 0;
    for (int tick = 0; tick < 2000; ++tick) {
      bench.run(30ms);
      const std::vector<BYTE> frame = FromHex(bench.sent());
      if (frame.empty()) continue;
      const int type = frame.at(8), address = frame.at(11);
      reads += type == 0x15 && address == 1;
      if (address > alive) continue;
      bench.receive(Relays::Framed(type == 0x14 ? Relays::Identity(address)
                                                : Format("0A 81 2A %02X FE F1 00 00", address)));
    }
    return reads;
  };
  readsAMinute(8);
  EXPECT_GE(readsAMinute(4), 20);
  readsAMinute(4);
  EXPECT_GE(readsAMinute(4), 60);  // they are offline by now
}

// It says nothing more, or goes on without an end.
TEST(Tn103Polling, AnInterrogationThatNeverEndsIsNotWaitedForForEver) {
  for (const auto& [told, over] : {std::pair{1, 5}, {10, 14}, {60, 30}}) {
    Relays relays{{.periods = "0,0,0,0,0,0,0,60,0"}};
    EXPECT_EQ(relays.heard(), "07 81 09 01 FF 00 00");
    EXPECT_EQ(relays.after("0A 81 09 01 FE F1 00 00"), "07 81 09 02 FF 00 00");
    relays.say("0A 81 09 02 FE F1 00 01 08 01 01 03 01 01 01 08 81 0A 02 FF 00 00");
    int seconds = 0;
    for (std::string heard; heard.empty() && seconds < 60; ++seconds) {
      if (seconds < told) relays.say("0A 81 09 01 FE F1 00 01 07 01 01 03 01 01 05");
      relays.control(1, 2, 1);
      heard = relays.heard(1s);
      EXPECT_THAT(heard, testing::AnyOf("", StartsWith("0A 81 28 01 FE FA")));
    }
    EXPECT_THAT(seconds, testing::AllOf(testing::Ge(over), testing::Le(over + 2))) << told;
    EXPECT_THAT(Relays::results, testing::Each(Relays::Results::value_type{1, false}));
    EXPECT_THAT(relays.heard(60s), testing::AllOf(StartsWith("07 81 09 02 FF 00 01"),
                                                  HasSubstr("07 81 09 01 FF 00 01")))
        << told;
  }
}

// As one that has just got its power back. Some never say the end.
TEST(Tn103Polling, ARelayThatHasNoStatesYetIsInterrogatedAgain) {
  const struct {
    const char* what;
    int hasStates;  // seconds that it is busy for
    bool answers, ends;
    int within, interrogations, refused;  // the last: of 59 orders
  } cases[] = {
      {"it has them", 0, true, true, 2, 1, 1},
      {"is busy for 3 s", 3, true, true, 8, 2, 1},
      {"for 20 s", 20, true, true, 36, 3, 1},
      {"and doesn't answer", 20, false, true, 36, 3, 3},
      {"never has any", 9999, true, true, 9999, 5, 1},
      {"and never says the end", 9999, true, false, 9999, 5, 6},
  };
  for (const auto& [what, hasStates, answers, ends, within, interrogations, refused] : cases) {
    Relays relays{{.periods = "0,2,0,0,0,0,0,600,0"}};
    int asked = 0, read = 0, told = 9999;
    for (int tick = 0; tick < 1200 * 33; ++tick) {
      const int second = tick / 33;
      if (tick % 33 == 10 && second < 59) relays.control(1, 2, 1);
      const std::vector<BYTE> frame = FromHex(relays.heard(30ms));
      if (frame.empty()) continue;
      const int to = frame[3];
      if (frame[0] == 0x0A)
        relays.say(Format("0A 81 2C %02X FE FA ", to) + ToHex(&frame[6], frame.size() - 6));
      if (frame[0] == 0x15)
        relays.say(Format("0A 81 2A %02X FE F1 00 01 07 01 01 03 01 01 05", to));
      read += frame[0] == 0x15 && to == 1;
      if (frame[0] != 7) continue;
      const bool busy = to == 1 && second < hasStates;
      asked += to == 1;
      if (!busy) relays.say(Format("0A 81 09 %02X FE F1 00 01 08 01 01 03 01 01 01", to));
      if (!busy && to == 1) told = std::min(told, second);
      if (busy && answers && !ends) relays.say("0A 81 09 01 FE F1 00 00");
      if (!busy || (answers && ends)) relays.say(Format("08 81 0A %02X FF 00 %02X", to, frame[6]));
    }
    EXPECT_LE(told, within) << what;
    EXPECT_LE(asked, interrogations + 1) << what;  // and once more behind ten minutes
    EXPECT_LE(std::ranges::count(Relays::results, Relays::Results::value_type{1, false}), refused)
        << what;
    EXPECT_GT(read, 500) << what;
  }
}

TEST(Tn103Polling, DescriptionsAreReadOnceAndLeadToTheSettings) {
  Relays relays{{.options = "0,0,0,0,1,1,1,1,1"}};
  EXPECT_EQ(relays.heard(), "15 81 2A 01 FE F1 00 01 00 00 0A");
  relays.after("0A 81 2A 01 FE F1 00 00");
  EXPECT_EQ(relays.after("0A 81 2A 01 FE F1 00 00"), "15 81 2A 01 FE F1 00 01 02 00 0A");
  EXPECT_EQ(relays.after("0A 81 2A 01 FE F1 00 01 02 01 0A 01 01 02 41 42"),
            "15 81 2A 01 FE F1 01 01 02 00 01");
  EXPECT_THAT(relays.heard(60s),
              testing::EndsWith("02 FE F1 00 01 FF 00 0A | 15 81 2A 02 FE F1 00 01 18 00 0A"));
  EXPECT_EQ(relays.heard(5s), "");
}

TEST(Tn103Polling, AUdpPortSendsBurstsOfStartMessages) {
  Relays relays{{.options = "2,0,0,0,1,1,1,1,0", .periods = "1,1,1,1,1,1,1,1,0", .kind = 1}};
  const auto messages = [&] {
    relays.bench.run(40s);
    const std::string sent = relays.bench.sent();
    EXPECT_THAT(sent, StartsWith("00 86 2C 00"));
    return (sent.size() + 3) / (48 * 3 + 2);
  };
  EXPECT_EQ(messages(), 30U);
  std::string start = "00 80";
  for (int i = 0; i < 46; ++i) start += " 00";
  relays.say(start);
  EXPECT_EQ(messages(), 5U);
  EXPECT_EQ(relays.ask(25), PROTECT_DONE);
}

TEST(Tn103Frames, ComeSplitAcrossACommandMergedOrBehindNoise) {
  Relays relays;
  const auto value = [](const char* raw) {
    return Relays::Framed(std::string("0A 81 01 01 FE F4 00 01 07 01 01 03 01 01 ") + raw);
  };
  relays.bench.receive("00 68 11 68 68 02 00 " + value("05").substr(0, 30));
  Tn103SendSystemTime(0);
  relays.heard();
  relays.bench.receive(value("05").substr(30));
  EXPECT_EQ(relays.bench.analog(2), 5);
  relays.bench.receive(Relays::Framed("0A 81 01 01 FE F4 00 01 07 ") + value("06"));
  EXPECT_EQ(relays.bench.analog(2), 6);
  relays.bench.receive("68 68 00 20");
  relays.heard(6s);
  relays.bench.receive(value("07"));
  EXPECT_EQ(relays.bench.analog(2), 7);
}

TEST(Tn103Data, EachGroupGoesToItsOwnRelaysPoints) {
  Relays relays{{.model = "2,DI9MAP,a,7,1,b,3,1\n3,DI14MAP,,9,1,,1,2\n"}};
  relays.say(
      "0A 81 09 02 FE F1 00 86  07 02 01 03 01 02 05 06  08 01 01 09 01 01 02  09 03 01 0A 01 00 "
      "01 "
      "0A 02 01 03 02 01 34 12  06 01 01 07 04 01 00 00 20 41  0E 02 01 09 01 01 02");
  EXPECT_EQ(relays.bench.analog(10), 10);
  EXPECT_EQ(relays.bench.analog(13), 5);
  EXPECT_EQ(relays.bench.analog(14), 6);
  EXPECT_EQ(relays.bench.counter(5), 0x1234);
  std::vector<int> valid;
  for (int point = 0; point < 31; ++point)
    if (relays.bench.di(point).DiState && relays.bench.digital(point)) valid.push_back(point);
  EXPECT_EQ(valid, (std::vector{13, 14, 15}));
  EXPECT_EQ(
      relays.told(),
      "2/255/1 f10 01 00 00 00 01 00 41 20 00 00 | 2/255/1 f12 01 00 00 00 01 01 01 | 2/255/1 f4");
}

TEST(Tn103Data, EventsKeepTheRelaysTimeAndUnnamedOnesMayBeDropped) {
  Relays relays{{.options = "0,0,0,1,0,1,0,1,0", .model = "2,FAULTMAP,I>,1,1,,2,1\n"}};
  relays.say("0A 81 01 02 FE F4 00 01 04 01 01 12 06 02 02 DC 05 04 03 00 02 DC 05 04 03 00");
  ASSERT_EQ(Relays::events.size(), 1U);
  const SOE_DEF event = Relays::events[0];
  EXPECT_EQ(Format("%d=%d %d:%d:%d.%d", event.iPntNo, event.bStatus, event.SoeTime.Hour,
                   event.SoeTime.Min, event.SoeTime.Sec, event.SoeTime.mSec),
            "16=1 3:4:1.500");
  EXPECT_EQ(relays.bench.digital(16), 0);
  EXPECT_THAT(relays.told(), MatchesRegex("1/255/255 f20 00 28 .* 40 40 B3 A7 D5 BE 31 40 40 "
                                          "49 3E 2D 2D B6 AF D7 F7 \\| 1/255/255 f4"));
  relays.say("0A 81 01 01 FE F4 00 01 18 02 01 12 06 01 02 DC 05 04 03 00");
  EXPECT_EQ(relays.bench.digital(7), 1);
  EXPECT_EQ(relays.told(), "");
}

TEST(Tn103Data, AnEventNamesItsStationOverTheSecondLineToo) {
  for (const int line : {0, Relays::kSecondLine}) {
    Relays relays{{.pair = true}};
    relays.changeTo(line);
    relays.say("0A 81 01 01 FE F4 00 01 04 01 01 12 06 01 02 DC 05 04 03 00");
    EXPECT_THAT(relays.told(), HasSubstr("40 40 B3 A7 D5 BE 31 40 40")) << line;  // 1
  }
}

// Its clock isn't set, so it counts from midnight and says so.
TEST(Tn103Data, AnEventWithoutATimeHasHappenedNow) {
  Relays relays({.named = false});
  AdvanceTestClock((38 - LocalNow().Hour) % 24 * 3600);  // it is 14:00
  relays.say("0A 81 01 01 FE F4 00 01 04 01 01 12 05 01 02 DC 05 83 00");
  ASSERT_EQ(relays.events.size(), 1U);
  EXPECT_EQ(relays.events[0].SoeTime.Hour, 14);
  EXPECT_THAT(relays.told(), HasSubstr("31 34 3A 30 30 3A"));

  AdvanceTestClock(3600);  // its line was cut, and it has kept this
  relays.say("0A 81 01 01 FE F4 00 01 04 01 01 12 05 01 01 DC 05 9E 0E");
  ASSERT_EQ(relays.events.size(), 2U);
  EXPECT_EQ(relays.events[1].SoeTime.Min, 30);
}

TEST(Tn103Data, ARelayWithoutPointsOfAKindWritesNone) {
  Relays relays{{.first = "1,3,2,5,7,0,0,0,0,1,1,0,"}};
  relays.bench.setDigital(0, 1);
  relays.bench.setCounter(0, 7);
  relays.say("0A 81 01 01 FE F4 00 01 05 01 01 12 06 01 01 DC 05 04 03 00");  // an alarm ends
  relays.say("0A 81 2A 01 FE F1 00 01 0A 01 01 03 01 01 09");
  EXPECT_EQ(relays.bench.digital(0), 1);
  EXPECT_EQ(relays.bench.counter(0), 7);
  EXPECT_THAT(Relays::events, testing::IsEmpty());
}

TEST(Tn103Data, ARelaysValuesEndWhereTheNextOnesBegin) {
  Relays relays;
  relays.say("0A 81 2A 02 FE F1 00 01 0A 01 01 03 01 01 05");
  relays.say("0A 81 2A 01 FE F1 00 01 0A 01 01 03 01 05 01 02 03 04 09");
  EXPECT_EQ(relays.bench.counter(3), 4);
  EXPECT_EQ(relays.bench.counter(4), 5);

  relays.say("0A 81 2A 02 FE F1 00 01 08 12 01 09 01 01 01");  // a spare input, which is off
  EXPECT_EQ(relays.bench.digital(31), 1) << "they are online";
}

// The protection host hears whose an event is. Here the first relay's faults stand behind the other
// one's points.
TEST(Tn103Data, APointIsItsRelaysWhereverItStands) {
  const Relays relays{{.first = "1,3,2,5,21,9,1,0,0,1,1,0,"}};
  const auto owner = [](int point) {
    for (const kit::StateShare& run : kit::StateSharesOf(0))
      if (point >= run.first && point - run.first < run.count) return run.address;
    return 0;
  };
  EXPECT_EQ((std::vector{owner(4), owner(8), owner(14), owner(19), owner(20), owner(30)}),
            (std::vector{1, 1, 2, 2, 1, 1}));
}

TEST(Tn103Data, TimedStatesAreTheirRelaysFaults) {
  for (const int use : {1, 2, 3}) {
    Relays relays{{.eventsOf24 = use}};
    relays.say("0A 81 01 02 FE F4 00 01 18 01 01 12 06 01 02 DC 05 04 03 00");
    ASSERT_EQ(Relays::events.size(), 1U) << use;
    EXPECT_EQ(+Relays::events[0].iPntNo, 16) << use;
    EXPECT_EQ(relays.bench.digital(16), 1) << use;
    EXPECT_EQ(relays.told().empty(), use == 1);
  }
}

TEST(Tn103Data, ABreakerInMidTravelKeepsItsStateAndIsNotValid) {
  Relays relays;
  for (const auto& [sent, shown, valid] :
       {std::tuple{"02", 1, 1}, {"03", 1, 0}, {"00", 1, 0}, {"01", 0, 1}}) {
    relays.say(std::string("0A 81 2A 01 FE F1 00 01 08 01 01 09 01 01 ") + sent);
    EXPECT_EQ(relays.bench.digital(4), shown) << sent;
    EXPECT_EQ(relays.bench.di(4).DiState, valid) << sent;
  }
}

TEST(Tn103Data, EventsOfAllGroupsReachTheMastersQueue) {
  Relays relays;
  for (const char* entry : {"04 01", "08 01", "18 02"})
    relays.say(Format("0A 81 01 01 FE F4 00 01 %s 01 12 06 01 02 DC 05 04 03 00", entry));
  std::vector<int> points;
  for (SOE_DEF event; ProvHaveSoeData(2) > 0; points.push_back(event.iPntNo))
    ProvAndDelGetSoeData(2, &event);
  EXPECT_EQ(points, (std::vector{6, 4, 7}));
}

TEST(Tn103Data, ATripHasNoEndUntilOneIsTold) {
  Relays relays;
  int minute = 0;
  const auto tells = [&](const char* entry, int value) {
    relays.say(Format("0A 81 01 01 FE F4 00 01 %s 01 12 06 01 %02X DC 05 %02X 03 00", entry, value,
                      ++minute));
  };
  relays.say("0A 81 2A 01 FE F1 00 01 08 01 01 09 01 01 02");
  for (const int trips : {1, 2}) {
    tells("04 01", 2);
    EXPECT_TRUE(IsWithoutEnd(0, 6)) << trips;
  }
  tells("08 01", 2);
  EXPECT_FALSE(IsWithoutEnd(0, 4)) << "it is told when it is read";
  for (const int value : {1, 2}) tells("04 01", value);
  EXPECT_FALSE(IsWithoutEnd(0, 6));
}

TEST(Tn103Data, AnEventThatIsReadAgainIsNoNewOne) {
  Relays relays;
  const auto trip = [](const char* cause, const char* hour) {
    return Format("0A 81 %s 01 FE F4 00 01 04 01 01 12 06 01 02 DC 05 04 %s 00", cause, hour);
  };
  relays.say(trip("01", "03"));
  EXPECT_THAT(relays.told(), HasSubstr(" f20 "));
  AdvanceTestClock(24 * 3600);
  relays.say(trip("2A", "03"));
  EXPECT_EQ(Relays::events.size(), 1U);
  EXPECT_EQ(relays.told(), "");
  relays.say(trip("2A", "02"));
  EXPECT_EQ(Relays::events.size(), 2U);
  EXPECT_THAT(relays.told(), HasSubstr(" f20 "));
}

TEST(Tn103Data, WhatAnInterrogationBringsBehindAStartIsNoNewEvent) {
  Relays relays;
  for (const char* day : {"first", "next"}) {
    relays.say("0A 81 2A 01 FE F4 00 01 04 01 01 12 06 01 02 DC 05 04 03 00");
    EXPECT_EQ(Relays::events.size(), 0U) << day;
    EXPECT_EQ(relays.told(), "") << day;
    AdvanceTestClock(24 * 3600);
  }
}

// On a network that breaks now and then, at night.
TEST(Tn103Data, WhatIsToldAnewOnEachConnectionIsNoHabit) {
  Relays relays{{.periods = "0,9,0,0,0,0,0,0,0"}};
  const auto tell = [&](int seconds) {
    relays.say("0A 81 02 01 FE F4 00 01 0A 01 01 03 04 01 05 00 00 00");
    for (int tick = 0; tick < seconds * 33; ++tick) {
      const std::vector<BYTE> frame = FromHex(relays.heard(30ms));
      if (!frame.empty()) relays.say(Format("0A 81 2A %02X FE F1 00 00", frame[3]));
    }
  };
  for (int connection = 0; connection < 6; ++connection) {
    tell(60);
    relays.bench.close();
    relays.bench.run(1s);
    relays.bench.open();
  }
  tell(3600);
  EXPECT_EQ(relays.bench.pi(0).PiState, 1);
}

TEST(Tn103Polling, AConnectingPortIsLeftAlone) {
  Relays relays;
  relays.say("0A 81 01 01 FE F4 00 01 07 01 01 03 01 01 05");
  relays.bench.close();
  const unsigned ended = EndedConnections(0);
  relays.heard(60s);
  EXPECT_EQ(EndedConnections(0), ended);
  EXPECT_EQ(relays.bench.ai(2).AiState, 1);
  relays.heard(61s);
  EXPECT_EQ(relays.bench.ai(2).AiState, 0);
}
