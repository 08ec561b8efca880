// Generic data and the points that they set; controls and their answers.
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "point/known.h"
#include "relays.h"

namespace {

// What a relay tells of 03:02 has just happened.
void MakeItThree() { AdvanceTestClock((27 - LocalNow().Hour) % 24 * 3600 + 180); }

// In these frames two head bytes are followed by cause and relay address, and the eighth byte
// counts the sets. A set is group, entry, kind, data type, size and number, then the values, low
// byte first. The word 28 F0 is 0xF028: version 0 takes its low thirteen bits, 0x1028 = 4136;
// versions 1 and 3 drop the three flag bits from the signed word, -4056 / 8 = -507; version 5
// reads a sign and a magnitude of 0x028, -40.
TEST(Net103Points, MeasurandsAreReadAsTheVersionHasThem) {
  for (const auto& [version, value] : {std::pair{0, 4136}, {1, -507}, {3, -507}, {5, -40}}) {
    Relays port(Net103(version));
    port.say(
        "0A 81 2A 02 FE F1 00 03  07 05 01 0C 02 01 28 F0  07 01 01 04 02 01 FE FF"
        "06 02 01 07 04 82 00 00 C0 3F 00 00 20 40");
    EXPECT_EQ(port.bench.analog(14), value);
    // Data type 04 is a plain signed number, so FE FF is -2 and isn't shifted as the type 0C above
    // is.
    EXPECT_EQ(port.bench.analog(10), -2);
    // The number byte 82 holds a count of 2 in its low seven bits. Its high bit must not be read
    // as part of the count, or the second float would be lost.
    EXPECT_EQ(port.bench.analog(16), 1.5);
    EXPECT_EQ(port.bench.analog(17), 2.5);
  }
}

// Relay 2 begins its counters with entry 9, which becomes counter 4. The next reply starts at
// entry 0B and has to be placed from that same first one: 4 + (11 - 9) = 6. Its float is 7.9 and
// is cut to 7, not rounded.
TEST(Net103Points, CountersBeginAtTheirRelaysFirstAndGoOnInTheNextReply) {
  Relays port(Net103(3));
  port.say("0A 81 2A 02 FE F1 00 81  0A 09 01 03 01 02 0B 0C");
  port.say("0A 81 2A 02 FE F1 00 01  0A 0B 01 07 04 01 CD CC FC 40");
  port.say("0A 81 2A 01 FE F1 00 01  0A 01 01 03 01 01 05");
  for (const auto& [point, value] : {std::pair{4, 11}, {5, 12}, {6, 7}, {0, 5}})
    EXPECT_EQ(port.bench.counter(point), value);
}

// Before a group has been read, a lone entry 2 is counted from 1 and lands at 4 + 2 - 1 = 5. It
// must not be taken as the first entry of the relay, which would put it at 4. Once a read has
// begun at entry 9, entry 0B lands at 6.
TEST(Net103Points, ACounterThatIsReportedAloneHasItsOwnPlace) {
  Relays port(Net103(3));
  port.say("0A 81 01 02 FE F4 00 01  0A 02 01 03 01 01 07");
  EXPECT_EQ(port.bench.counter(5), 7);
  port.say("0A 81 2A 02 FE F1 00 01  0A 09 01 03 01 03 0B 0C 0D");
  port.say("0A 81 01 02 FE F4 00 01  0A 0B 01 03 01 01 0E");
  for (const auto& [point, value] : {std::pair{4, 11}, {5, 12}, {6, 14}})
    EXPECT_EQ(port.bench.counter(point), value);
}

TEST(Net103Points, ARelaysValuesEndWhereTheNextOnesBegin) {
  Relays port(Net103(3));
  port.say("0A 81 2A 02 FE F1 00 02  07 01 01 03 01 01 05  0A 01 01 03 01 01 06");
  port.say("0A 81 2A 02 FE F1 00 01  0A 01 01 03 01 01 06");
  // Entry 0B of relay 1 would be analog 0 + 11 - 1 = 10, which belongs to relay 2, so the 5 there
  // has to survive.
  port.say("0A 81 2A 01 FE F1 00 01  07 0B 01 03 01 01 09");
  // Five values for the four counters of relay 1: the 4 fills counter 3, and the 9 must not run
  // over into counter 4.
  port.say("0A 81 2A 01 FE F1 00 01  0A 01 01 03 01 05 01 02 03 04 09");
  EXPECT_EQ(port.bench.analog(10), 5);
  EXPECT_EQ(port.bench.counter(3), 4);
  EXPECT_EQ(port.bench.counter(4), 6);
}

TEST(Net103Points, WhatARelayCallsFaultyKeepsItsValueAndIsNotValid) {
  Relays port(Net103(3));
  port.say("0A 81 2A 01 FE F1 00 02  07 01 01 0C 02 01 50 00  08 01 01 09 01 01 02");
  // The word 0x000A has the error bit, 2, beside a value of 8 >> 3 = 1. That 1 must not replace
  // the 10 from 0x0050. A double-point state of 03 is undefined in the same way, so the 1 that
  // came with 02 stays.
  port.say("0A 81 2A 01 FE F1 00 02  07 01 01 0C 02 01 0A 00  08 01 01 09 01 01 03");
  EXPECT_EQ(port.bench.analog(0), 10);
  EXPECT_EQ(port.bench.digital(3), 1);
  EXPECT_EQ(port.bench.ai(0).AiState, 0);
  EXPECT_EQ(port.bench.di(3).DiState, 0);
}

// The time in a trip has milliseconds, minute and hour but no date. A day later the same bytes
// would pass for a fresh trip, so the cause has to decide: 2A, an answer to a read, repeats the
// known trip, whereas 01 reports a new one.
TEST(Net103Points, AnEventThatIsReadAgainIsNoNewOne) {
  Relays port(Net103(3));
  const auto trip = [](const char* cause, const char* hour) {
    return Format("0A 81 %s 01 FE F4 00 01  04 01 01 12 05 01 02 DC 05 0F %s", cause, hour);
  };
  port.say(trip("01", "0A"));
  AdvanceTestClock(24 * 3600);
  port.say(trip("2A", "0A"));
  EXPECT_EQ(port.events.size(), 1U);
  port.say(trip("01", "0A"));
  EXPECT_EQ(port.events.size(), 2U);
}

// Relays tell that a trip comes, and seldom that it has gone, also when they are asked for what has
// happened. States are told when they are read.
TEST(Net103Points, ATripHasNoEndUntilOneIsTold) {
  for (const BenchPort& relays : {Net103(3), Si()}) {
    Relays port(relays);
    const std::string relay = relays.protocol == "NET103" ? "01" : "05";
    // The first point of group 08, which lies at another place in each of the two setups.
    const int state = relays.protocol == "NET103" ? 3 : 2;
    const auto tells = [&](const char* entry, const char* value) {
      // Each telling needs a time of its own, or it would be taken for the previous event told
      // again.
      AdvanceTestClock(60);
      const DAY_TIME now = LocalNow();
      port.say("0A 81 01 " + relay + " FE F4 00 01 " + entry + " 01 12 05 01 " + value +
               Format(" 00 00 %02X %02X", now.Min, now.Hour));
    };
    port.say("0A 81 2A " + relay + " FE F1 00 01  08 01 01 09 01 01 02");
    // The trip comes twice without an end between, and each time a read confirms that it is still
    // on. Neither the repetition nor the read may count as an end. The state in group 08 isn't
    // treated as endless at all.
    for (const char* entry : {"04 01", "04 01", "08 01"}) {
      tells(entry, "02");
      EXPECT_EQ(IsWithoutEnd(0, *(entry + 1) == '4' ? 0 : state), *(entry + 1) == '4');
      port.say("0A 81 2A " + relay + " FE F1 00 01 " + entry + " 01 09 01 01 02");
    }
    // One OFF is enough to show that this trip does get an end, and the ON behind it doesn't undo
    // that. The sum below is 2 only if both points are on.
    for (const char* value : {"01", "02"}) tells("04 01", value);
    EXPECT_FALSE(IsWithoutEnd(0, 0));
    EXPECT_EQ(port.bench.digital(0) + port.bench.digital(state), 2);
  }
}

// Its clock isn't set, so it counts from midnight and says so. One that only misses its master's
// clock says that, too, but what it has kept while its line was cut has the right time.
TEST(Net103Points, ATripWithoutATimeHasHappenedNow) {
  Relays port(Net103(3));
  // 38 is 14 + 24, which keeps the difference positive at each hour before the remainder is taken.
  // At 20:00 it gives 18 hours, which leads to 14:00 on the next day.
  AdvanceTestClock((38 - LocalNow().Hour) % 24 * 3600);  // it is 14:00
  port.say("0A 81 01 01 FE F4 00 01  04 01 01 12 05 01 02 DC 05 03 00");
  // The high bit of the minute marks the time as invalid: 83 is minute 3 with that bit. The same
  // 00:03 without it was taken as told one line above, but here the present time replaces it.
  port.say("0A 81 01 01 FE F4 00 01  04 02 01 12 05 01 02 DC 05 83 00");
  AdvanceTestClock(3600);
  // 9E is minute 30 with the invalid bit. 14:30 lies between the relay's last word at 14:00 and
  // the present 15:00, so it fits a trip kept during a silence and is believed in spite of the
  // bit.
  port.say("0A 81 01 01 FE F4 00 01  04 02 01 12 05 01 01 DC 05 9E 0E");
  EXPECT_THAT(port.events, ElementsAre("0=1 00:03:01.500", ::testing::StartsWith("1=1 14:00"),
                                       "1=0 14:30:01.500"));
}

TEST(Net103Points, ATripThatWasKeptWhileTheLineWasCutFromTheStartOnHasItsTime) {
  Relays port(Net103(3));
  AdvanceTestClock((38 - LocalNow().Hour) % 24 * 3600);  // it is 14:00
  // Flagged as invalid, 12:30. Nothing has been heard from the relay before, so there is no
  // earlier word that speaks against this time.
  port.say("0A 81 01 01 FE F4 00 01  04 02 01 12 05 01 02 DC 05 9E 0C");
  EXPECT_THAT(port.events, ElementsAre("1=1 12:30:01.500"));
}

// While this front end is in reserve its twin hears the relay, whose clock has never been set.
TEST(Net103Points, ATripWithoutATimeBehindAChangeOverHasHappenedNow) {
  Relays port(Net103(3));
  DsDedurizuvu.FendMsg.iRunMode = 1;
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  AdvanceTestClock((38 - LocalNow().Hour) % 24 * 3600);  // it is 14:00
  // The port has to run once in reserve and once after the change, so that it goes through both
  // conditions. The frame below has the same bytes as the one in the test above, yet here its
  // 12:30 isn't believed.
  port.asked();
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  port.asked();
  port.say("0A 81 01 01 FE F4 00 01  04 02 01 12 05 01 02 DC 05 9E 0C");
  EXPECT_THAT(port.events, ElementsAre(::testing::StartsWith("1=1 14:00")));
}

// A group comes in two frames, an alarm once by itself, and one answer of ten is lost.
TEST(Net103Points, AValueIsValidAsLongAsItIsTold) {
  Relays port(Net103(1, "1,0,0,0,0"));
  int answers = 0;
  const auto valid = [&](int seconds, int frames) {
    // Holds the worst that was seen of analog 0, analog 1 and digital 2. A place only ever goes
    // from 1 to 0, so one short lapse during the whole run is enough to show.
    std::string least = "111";
    // 33 ticks of 30 ms are 0.99 s, near enough to a second.
    for (int tick = 0; tick < seconds * 33; ++tick) {
      port.bench.run(30ms);
      const std::vector<BYTE> asked = FromHex(port.bench.sent());
      if (asked.empty() || asked[3] != 1) continue;
      if (asked[0] == 0x14) port.say("05 81 05 01 FE 04" + Times(13, " 20"));
      // The count goes up only for requests of type 15, since the first condition ends the test
      // for the others. It lives outside the lambda, so the loss of each tenth answer goes on
      // across both calls.
      if (asked[0] != 0x15 || ++answers % 10 == 0) continue;
      // The 81 says that one set is here and that more follow. With a single frame the rest never
      // comes, which must cost analog 1 its validity but not analog 0.
      port.say("0A 81 2A 01 FE F1 00 81  07 01 01 03 01 01 05");
      if (frames == 2) port.say("0A 81 2A 01 FE F1 00 01  07 02 01 03 01 01 06");
      const bool states[] = {port.bench.ai(0).AiState != 0, port.bench.ai(1).AiState != 0,
                             port.bench.di(2).DiState != 0};
      for (int i = 0; i < 3; ++i)
        if (!states[i]) least[i] = '0';
    }
    return least;
  };
  port.say("0A 81 01 01 FE F4 00 01  05 01 01 12 05 01 02 DC 05 02 03");
  EXPECT_EQ(valid(900, 2), "111");
  // Entry 2 is no longer told and goes stale. The alarm, told once before both runs, stays valid
  // although nothing has repeated it.
  EXPECT_EQ(valid(180, 1), "101");
}

// Interrogations that leave again because they have brought nothing make it age no sooner.
TEST(Net103Points, AStateStaysForThreeUsualInterrogations) {
  Relays port(Net103(3, "5,0,0,600,0"));
  port.say("0A 81 09 01 FE F5 00 01  08 01 01 09 01 01 02");
  for (int tick = 0; tick < 2000 * 33; ++tick)
    for (const std::string& request : port.asked(30ms, Relays::kNobody)) {
      const std::vector<BYTE> asdu = FromHex(request);
      // A request with cause 9 is an interrogation and is ended at once by a frame of type 08.
      // Other requests get a generic answer with no sets. Both echo the address, so the relay is
      // alive throughout but never tells the state again.
      port.say(Format(asdu.at(2) == 9 ? "08 81 0A %02X FF 00 00" : "0A 81 2A %02X FE F1 00 00",
                      asdu.at(3)));
    }
  EXPECT_EQ(port.bench.di(3).DiState, 1);
}

// By the clock, or only when it has moved.
TEST(Net103Points, AMeasurandThatIsToldByItselfIsLateOnlyAtItsOwnPace) {
  for (const bool moves : {true, false}) {
    Relays port(Net103(3));
    for (int i = 1; i <= 6; ++i) {
      // Either 5, 4, 3, 2, 1, 0 or six times 5, one a minute. A value that is repeated unchanged
      // must come by the clock, so ten silent minutes make it late. One that comes only when it
      // moves may be silent for as long as it stands still.
      port.say(Format("0A 81 02 01 FE F4 00 01  07 01 01 03 01 01 %02X", moves ? 6 - i : 5));
      port.asked(60s);
    }
    port.asked(600s);
    EXPECT_EQ(port.bench.ai(0).AiState, moves);
  }
}

// On a network that breaks now and then, at night.
TEST(Net103Points, WhatIsToldAnewOnEachConnectionIsNoHabit) {
  Relays port(Net103(3));
  for (int connection = 0; connection < 6; ++connection) {
    port.say("0A 81 02 01 FE F4 00 01  07 01 01 03 01 01 05");
    port.asked(60s);
    // This break is all that tells the case from the steady 5 above: the value is repeated each
    // minute, but on a new connection each time, so no pace may be learnt from it and an hour of
    // silence leaves it valid.
    port.bench.close();
    port.bench.run(1s);
    port.bench.open();
  }
  port.say("0A 81 02 01 FE F4 00 01  07 01 01 03 01 01 05");
  port.asked(3600s);
  EXPECT_EQ(port.bench.ai(0).AiState, 1);
}

TEST(Net103Points, StatesAreEventsOnlyWhenSpontaneousAndTripsAlways) {
  Relays port(Net103(3));
  MakeItThree();
  // All three sets answer an interrogation. The state sets point 13 without an event, although it
  // has a time; the trip, entry 2 at 1501 ms, is an event all the same.
  port.say(
      "0A 81 09 02 FE F5 00 03  08 01 01 12 05 01 02 DC 05 02 03  04 02 01 12 05 01 02 DD 05 02 03"
      "05 01 01 09 01 01 02");
  // The same spontaneous state twice, with the same time, gives one event. Its 03 is undefined and
  // is reported as 0.
  for (int again = 0; again < 2; ++again)
    port.say("0A 81 01 02 FE F4 00 01  08 02 01 12 05 01 03 DE 05 02 03");
  EXPECT_THAT(port.events, ElementsAre("11=1 03:02:01.501", "14=0 03:02:01.502"));
  for (const int point : {11, 12, 13}) EXPECT_EQ(port.bench.digital(point), 1);
}

TEST(Net103Points, AnInterrogationBringsItsStatesBehindAnyGroup) {
  for (const int group : {2, 10, 11, 99}) {  // settings, counters, controls, unknown
    Relays port(Net103(3));
    port.say(
        Format("0A 81 09 02 FE F5 00 02  %02X 01 01 03 01 01 01  08 01 01 09 01 01 02", group));
    EXPECT_EQ(port.bench.digital(13), 1) << group;
    // The settings group in the interrogation's answer must not pass for settings that were read
    // on request.
    EXPECT_EQ(port.request(2, 22, "00 00 00 01 00 00 40 A0 00 00"), 4);  // no board has been read
  }
}

// A trip, a measurand of 230 and a counter of 70,000, behind a group that the site doesn't name and
// behind each other. Without packet heads an interrogation's replies look like those to a read.
TEST(Net103Points, EachSetGoesByItsOwnGroup) {
  // E6 is 230, and 70 11 01 00 is 0x00011170 = 70,000. The group 63, which is 99, is the one
  // without a name. Each string begins with a blank so that they can be joined in any order.
  const std::string trip = " 04 01 01 12 05 01 02 DC 05 02 03", measurand = " 07 01 01 03 01 01 E6",
                    counter = " 0A 02 01 03 04 01 70 11 01 00", unknown = " 63 01 01 03 01 01 01",
                    binary = " 0E 02 01 0A 01 01 01";
  constexpr struct {
    int version;
    const char* head;
    bool interrogation = false;
  } kMessages[] = {{3, "0A 81 01 02 FE F4 00 05"},
                   {3, "0A 81 02 02 FE F1 00 05"},
                   {1, "0A 81 02 02 FE F4 00 05"},
                   {1, "0A 81 09 02 FE F1 00 05", true}};
  for (const auto& message : kMessages)
    for (const std::string& sets : {unknown + trip + measurand + counter + binary,
                                    measurand + counter + trip + unknown + binary,
                                    counter + measurand + binary + unknown + trip}) {
      SCOPED_TRACE(message.head + sets);
      Relays port(Net103(message.version));
      MakeItThree();
      port.say(message.head + sets);
      EXPECT_EQ(port.events.size(), 1U);
      EXPECT_EQ(port.bench.digital(10), 1);
      EXPECT_EQ(port.bench.digital(17), 1);
      EXPECT_EQ(port.bench.analog(10), 230);
      // A counter among the answers to an interrogation isn't taken, while the trip, the measurand
      // and the binary beside it are.
      EXPECT_EQ(port.bench.counter(5), message.interrogation ? 0 : 70000);
    }
}

// Types differ in what 01 means: in the single-point type 0A it is ON, in the timed type 12 it is
// OFF and 02 is ON. Both values are sent, so a mix-up of the two would show.
TEST(Net103Points, ATimedProtectionBinaryIsTakenBehindAnyGroup) {
  for (const int version : {1, 3}) {
    Relays port(Net103(version));
    const auto say = [&](const char* state) {
      port.say(
          Format("0A 81 2A 01 FE F1 00 02  08 01 01 0A 01 01 01  0E 01 01 12 05 01 %s 00 00 "
                 "02 03",
                 state));
      return port.bench.digital(6);
    };
    EXPECT_EQ(say("02"), 1) << version;
    EXPECT_EQ(say("01"), 0) << version;
  }
}

// Digital 30 shows whether relay 1 is online.
TEST(Net103Points, ProtectionBinariesEndBeforeThePointsThatShowWhoIsOnline) {
  Relays port(Net103(3));
  // The binaries of relay 2 begin at digital 16, so entry 0E is 16 + 13 = 29 and entry 0F would be
  // 30. That one has to be dropped, or a relay could overwrite the online state of another.
  port.say("0A 81 2A 02 FE F1 00 02  0E 0E 01 0A 01 01 01  0E 0F 01 0A 01 01 01");
  EXPECT_EQ(port.bench.digital(29), 1);
  EXPECT_EQ(port.bench.digital(30), 0);
}

// Trips of both relays, then their states, then their protection binaries.
TEST(Net103Points, AnEventIsItsOwnRelaysWhereThePointsStandKindByKind) {
  BenchPort relays = Net103(3);
  const auto set = [&](const std::string& from, const std::string& to) {
    // If the setup no longer holds the text, find returns npos and replace throws, so the test
    // can't go on with an unchanged layout by mistake.
    relays.settings.replace(relays.settings.find(from), from.size(), to);
  };
  set(",1,1,2,1,2,3,1,1,4,3,1,2,3,1,2,3,1,4,1,7,", ",1,1,2,1,2,0,0,5,3,1,2,3,1,2,3,1,4,1,11,");
  set(",2,11,2,1,2,13,1,1,14,3,1,2,3,5,2,7,1,8,1,17,", ",2,3,2,1,2,0,0,8,3,1,2,3,5,2,7,1,8,1,14,");
  constexpr int kEventsHost = 2;
  Relays port(relays,
              {{.protocol = "LRWORKSPROTECT", .settings = "2,1,1,2,1,end", .forwarding = true}});
  // With this layout the points of the relays alternate: trips from 1 and 3, states from 5 and 8,
  // binaries from 11 and 14, all counted from 1. A relay therefore can't be told from one
  // continuous range of points.
  const std::pair<int, const char*> events[] = {{1, "04 01"}, {2, "04 02"}, {1, "08 02"},
                                                {2, "08 01"}, {1, "0E 01"}, {2, "0E 02"}};
  for (const auto& [relay, entry] : events) {
    // Empties what the host has been sent so far, so that the check below sees only this event.
    port.bench.sent(kEventsHost);
    port.say(Format("0A 81 01 %02X FE F4 00 01 %s 01 12 05 01 02 DC 05 02 03", relay, entry));
    port.bench.run(300ms);
    EXPECT_THAT(port.bench.sent(kEventsHost),
                ::testing::HasSubstr(Tidy(Head(0xFFFFFFFF, relay, "FF FF", 19))))
        << relay << ": " << entry;
  }
}

// Entry 00 of group 0E would fall on digital 5, the last state in front of the binaries, and must
// leave it at 0. Only the set with a time becomes an event.
TEST(Net103Points, EveryProtectionBinaryCountsAndNoneOutsideItsRelay) {
  Relays port(Net103(1));
  MakeItThree();
  port.say(
      "0A 81 2A 01 FE F1 00 04  0E 01 01 0A 01 01 01  0E 00 01 0A 01 01 01  08 01 01 0A 01 01 01"
      "0E 03 01 12 05 01 02 00 00 02 03");
  for (const auto& [point, state] : {std::pair{6, 1}, {5, 0}, {3, 1}, {8, 1}})
    EXPECT_EQ(port.bench.digital(point), state);
  EXPECT_THAT(port.events, ElementsAre("8=1 03:02:00.000"));
}

// The frame has to arrive with its own head, and not as the bare entry of group 11.
TEST(Net103Points, DataForTheHostGoWhole) {
  Relays port(Net103(3));
  port.say("0A 81 01 02 FE F4 00 01 11 01 01 03 01 01 09");
  port.asked();
  EXPECT_THAT(
      port.told(),
      ElementsAre("2 FF FF f37: 10 00 00 00 00 0A 81 01 02 FE F4 00 01 11 01 01 03 01 01 09"));
}

TEST(SiPoints, EntriesAreLookedUp) {
  Relays port(Si());
  // Entry 08 stands in front and is not one the setup looks up. Its 99 must neither reach analog
  // 21 nor shift entry 07, whose -7.9 is cut to -7.
  port.say("0A 81 2A 05 FE F1 00 02  07 08 01 03 01 01 63  07 07 01 07 04 01 CD CC FC C0");
  port.say("0A 81 2A 05 FE F1 00 01  0A 04 01 03 04 01 01 00 00 81");
  port.say("0A 81 09 05 FE F5 00 01  24 01 01 09 01 01 02");
  port.say("0A 81 2A 05 FE F1 00 01  26 01 01 0A 01 01 01");
  EXPECT_EQ(port.bench.analog(20), -7);
  EXPECT_EQ(port.bench.ai(21).AiState, 0);
  // The highest bit is set, so the counter has to be kept as an unsigned number of 32 bits.
  EXPECT_EQ(+port.bench.pi(1).actVal, 0x81000001);
  EXPECT_EQ(port.bench.digital(5), 1);
  EXPECT_EQ(port.bench.digital(6), 1);
}

TEST(SiPoints, AnUndefinedStateKeepsTheLastOneAndIsNotValid) {
  Relays port(Si());
  // With the inversion 01 shows as 1 and 02 as 0. The undefined 03 and 00 come between them and
  // must keep the shown 1 as it is, not invert it once more.
  static_cast<DI_DEF*>(SioParam[0].m_psVelox->DiPtr)[2].bInvertFlag = 1;
  for (const auto& [sent, shown, valid] :
       {std::tuple{"01", 1, 1}, {"03", 1, 0}, {"00", 1, 0}, {"02", 0, 1}}) {
    port.say(std::string("0A 81 01 05 FE F4 00 01  08 01 01 09 01 01 ") + sent);
    EXPECT_EQ(port.bench.digital(2), shown) << sent;
    EXPECT_EQ(port.bench.di(2).DiState, valid) << sent;
  }
}

TEST(SiPoints, AnInterrogationBringsItsStatesBehindAnyGroup) {
  Relays port(Si());
  port.say(
      "0A 81 09 05 FE F5 00 03  24 01 01 09 01 01 01  08 01 01 09 01 01 02  07 07 01 03 01 01 09");
  // Digital 5 was told to be OFF. Its 0 alone would look the same as a point that was never told,
  // so the validity is what proves that the set was taken.
  EXPECT_EQ(port.bench.di(5).DiState, 1);
  EXPECT_EQ(port.bench.digital(5), 0);
  EXPECT_EQ(port.bench.digital(2), 1);
  EXPECT_EQ(port.bench.analog(20), 9);
}

TEST(SiPoints, OfWhatTheRelayTellsByItselfEachSetGoesByItsOwnGroup) {
  for (const char* head : {"0A 81 01 05 FE F4 00 03", "0A 81 02 05 FE F1 00 03"}) {
    Relays port(Si());
    port.say(std::string(head) +
             " 07 07 01 03 01 01 E6  0A 04 01 03 04 01 70 11 01 00  08 01 01 09 01 01 02");
    port.say("0A 81 01 05 FE F4 00 01  24 01 01 09 01 01 02");
    EXPECT_EQ(port.bench.analog(20), 230) << head;
    EXPECT_EQ(+port.bench.pi(1).actVal, 70000) << head;
    EXPECT_EQ(port.bench.digital(2), 1) << head;
    EXPECT_EQ(port.bench.digital(5), 1) << head;
  }
}

TEST(SiPoints, AMeasurandHasItsFactorHoweverItComes) {
  Relays port(Si());
  static_cast<AI_DEF*>(SioParam[0].m_psVelox->AiPtr)[20].fFactor = 0.1F;
  for (const char* how : {"2A 05 FE F1", "09 05 FE F5", "01 05 FE F4"}) {
    // The float is cut to 230 before the factor is applied: 230 * 0.1 = 23, where 230.5 would give
    // 23.05 and fail.
    port.say(std::string("0A 81 ") + how + " 00 01  07 07 01 07 04 01 00 80 66 43");  // 230.5
    EXPECT_FLOAT_EQ(port.bench.analog(20), 23) << how;
  }
}

// Here a trip with cause 09 sets its point but makes no event, unlike in the NET103 tests above.
// One with cause 01 does, even while the interrogation is still under way.
TEST(SiPoints, DuringAnInterrogationOnlySpontaneousTripsAreEvents) {
  Relays port(Si("0,0,0,1,0,0,0,0"));
  port.asked(1200ms);
  port.say("0A 81 09 05 FE F5 00 01  04 01 01 12 05 01 02 00 00 02 03");
  port.say("0A 81 01 05 FE F4 00 01  04 02 01 12 05 01 02 00 00 02 03");
  EXPECT_EQ(port.bench.digital(0), 1);
  EXPECT_THAT(port.events, ElementsAre("1=1 03:02:00.000"));
}

TEST(Net103Controls, ReachTheirRelayOrAreRefused) {
  // Step 1 goes out as F9, steps 2, 5 and 7 as FA and step 3, the cancellation, as FB. Operation 1
  // is sent as 02 and operation 2 as 01. Version 2 uses type 03 for group 0C where version 3 uses
  // 09. Number 256 sends only its execution; its selection and cancellation are confirmed at once.
  // An operation of 0x81 gets no frame and no result either.
  const struct {
    BenchPort port;
    int number, step, operation;
    Frames sent, results;
  } cases[] = {
      {Net103(2), 6, 1, 1, {"0A 81 28 02 FE F9 00 01 0B 02 01 09 01 01 02"}, {}},
      {Net103(2), 3, 5, 2, {"0A 81 28 01 FE FA 00 01 0C 01 01 03 01 01 01"}, {}},
      {Net103(3), 3, 2, 2, {"0A 81 28 01 FE FA 00 01 0C 01 01 09 01 01 01"}, {}},
      {Net103(3), 8, 3, 1, {"0A 81 28 02 FE FB 00 01 0E 01 01 09 01 01 02"}, {"8 yes"}},
      {Net103(3), 5, 7, 1, {"0A 81 28 02 FE FA 00 01 0B 01 01 09 01 01 02"}, {}},
      {Si(), 2, 1, 2, {"0A 81 28 05 FE F9 00 01 0B 17 01 09 01 01 01"}, {}},
      {Net103(3), 256, 1, 1, {}, {"256 yes"}},
      {Net103(3), 256, 2, 1, {"0A 81 28 01 FE FA 10 01 00 06 01 03 01 01 01"}, {}},
      {Net103(3), 256, 7, 1, {"0A 81 28 01 FE FA 10 01 00 06 01 09 01 01 01"}, {}},
      {Net103(3), 256, 3, 1, {}, {"256 yes"}},
      {Net103(3), 9, 2, 1, {}, {"9 no"}},
      {Net103(3), 0, 2, 1, {}, {"0 no"}},
      {Net103(3), 1, 2, 3, {}, {"1 no"}},
      {Net103(3), 1, 9, 1, {}, {"1 no"}},
      {Net103(3), 1, 1, 0x81, {}, {}},
      {Si(), 3, 2, 1, {}, {"3 no"}},
  };
  for (const auto& one : cases) {
    // The loop takes references into the array, so the difference is the index of the case.
    SCOPED_TRACE(&one - cases);
    Relays port(one.port);
    port.control(one.number, one.step, one.operation);
    EXPECT_EQ(port.asked(), one.sent);
    EXPECT_EQ(port.results, one.results);
  }
}

// Without this rule control 1 would be taken for the entry in front of the first and sent to a
// relay that has no controls.
TEST(Net103Controls, AFirstControlOf0MeansNone) {
  BenchPort relays = Net103(3), one = Si();
  const auto set = [](std::string& settings, const std::string& from, const std::string& to) {
    settings.replace(settings.find(from), from.size(), to);
  };
  set(relays.settings, ",4,3,1,2,3,1,2,", ",4,3,1,2,3,0,2,");
  set(one.settings, ",11,1,2,17,23,", ",11,0,2,17,23,");
  for (const BenchPort& config : {relays, one}) {
    Relays port(config);
    port.control(1, 2, 1);
    EXPECT_THAT(port.asked(), IsEmpty());
    EXPECT_THAT(port.results, ElementsAre("1 no"));
  }
}

TEST(Net103Controls, TheRelaysAnswerIsReportedOnce) {
  // A confirmation must repeat the entry, the type and the ordered value: 2C with 01 for an order
  // of 02 is a refusal. Cause 29 refuses even with no sets at all. A frame with another entry,
  // another address, or the cause of an interrogation or a spontaneous report is no answer and
  // leaves the order waiting.
  const struct {
    BenchPort port;
    int number, step, operation;
    std::string answer;
    Frames results;
  } cases[] = {
      {Net103(3), 6, 1, 1, "0A 81 2C 02 FE F9 00 01 0B 02 01 09 01 01 02", {"6 yes"}},
      {Net103(3), 6, 1, 1, "0A 81 2C 02 FE F9 00 01 0B 02 01 09 01 01 01", {"6 no"}},
      {Net103(3), 8, 1, 2, "0A 81 2C 02 FE F9 00 01 0E 01 01 09 01 01 01", {"8 yes"}},
      {Net103(3), 3, 1, 1, "0A 81 29 01 FE F9 00 01 0C 01 01 09 01 01 02", {"3 no"}},
      {Net103(2), 3, 2, 2, "0A 81 2C 01 FE FA 00 01 0C 01 01 03 01 01 01", {"3 yes"}},
      {Net103(3), 1, 2, 1, "0A 81 29 01 FE FA 00 01 0B 01 01 09 01 01 02", {"1 no"}},
      {Net103(3), 4, 2, 1, "0A 81 29 01 FE FA 00 01 0E 01 01 09 01 01 02", {"4 no"}},
      {Net103(3), 1, 2, 1, "0A 81 29 01 FE FA 00 00", {"1 no"}},
      {Net103(2), 1, 1, 1, "0A 81 29 01 FE F9 00 00", {"1 no"}},
      {Net103(3), 1, 1, 1, "0A 81 2C 01 FE F9 00 01 0B 01 01 17 01 01 02", {"1 no"}},
      {Net103(3), 1, 2, 1, "0A 81 28 01 FE FA 00 01 0B 01 01 09 01 01 02", {"1 yes"}},
      {Net103(3), 256, 2, 1, "0A 81 28 01 FE FA 10 01 00 06 01 03 01 01 01", {"256 yes"}},
      {Net103(3), 1, 1, 1, "0A 81 2C 01 FE F9 00 01 0B 05 01 09 01 01 02", {}},  // relay 2's
      {Net103(3), 1, 1, 1, "0A 81 2C 02 FE F9 00 01 0B 01 01 09 01 01 02", {}},
      {Net103(3), 1, 2, 1, "0A 81 09 01 FE F5 00 01 0B 01 01 09 01 01 02", {}},
      {Net103(3), 1, 2, 1, "0A 81 01 01 FE F4 00 01 0B 01 01 09 01 01 02", {}},
      {Si(), 1, 2, 1, "0A 81 09 05 FE F5 00 01 0B 11 01 09 01 01 02", {}},
      {Si(), 2, 1, 1, "0A 81 2C 05 FE F9 00 01 0B 17 01 09 01 01 02", {"2 yes"}},
      {Si(), 2, 1, 1, "0A 81 2C 05 FE F9 00 01 0B 02 01 09 01 01 02", {}},
  };
  for (const auto& one : cases) {
    Relays port(one.port);
    port.control(one.number, one.step, one.operation);
    port.asked(2500ms, Relays::kNobody);  // readings are answered within 1 s
    port.say(one.answer);
    // The order is finished by the first answer, so the repeated one must bring no second result.
    port.say(one.answer);
    EXPECT_EQ(port.results, one.results) << one.answer;
  }
}

// Both begin at the address, so that each test can put its own cause in front.
const std::string kClose = "01 FE FA 00 01 0B 01 01 09 01 01 02",
                  kOpen = "01 FE FA 00 01 0B 01 01 09 01 01 01";

// Late answers are told apart by their value, which is why the second order is the opposite of the
// first. A refusal without sets can't say which order it means, so with an unanswered one behind
// it, it must not end the new one.
TEST(Net103Controls, ALateAnswerIsNotTheNextOrders) {
  const std::pair<Frames, std::string> cases[] = {
      {{"0A 81 28 " + kClose, "0A 81 29 " + kOpen}, "1 no"},
      {{"0A 81 28 " + kClose, "0A 81 28 " + kOpen}, "1 yes"},
      {{"0A 81 29 " + kClose, "0A 81 28 " + kOpen}, "1 yes"},
      {{"0A 81 29 01 FE FA 00 00", "0A 81 28 " + kOpen}, "1 yes"},
      {{"0A 81 28 " + kClose}, "1 no"},
  };
  for (const auto& [answers, result] : cases) {
    Relays port(Net103(3));
    port.control(1, 2, 1);
    // Longer than the wait for an answer, so the first order has already failed when the second
    // one is given.
    port.asked(3200ms, Relays::kNobody);
    EXPECT_THAT(port.results, ElementsAre("1 no"));
    port.control(1, 2, 2);
    port.asked(90ms, Relays::kNobody);
    for (const std::string& answer : answers) port.say(answer);
    port.asked(4s, Relays::kNobody);
    EXPECT_THAT(port.results, ElementsAre("1 no", result)) << answers[0];
  }
}

// What a relay says beside it: an alarm, a late poll's answer, that it is alive.
TEST(Net103Controls, OnlyItsAnswerEndsTheWaitForOne) {
  for (const int version : {2, 3}) {
    Relays port(Net103(version));
    port.control(1, 2, 1);
    port.asked(90ms, Relays::kNobody);
    port.say("0A 81 01 01 FE F4 00 01 05 03 01 09 01 01 02");
    port.say("0A 81 2A 01 FE F1 00 01 07 01 01 03 01 01 05");
    // A packet without an ASDU exists only where packets have heads, hence only for version 3.
    if (version == 3) port.bench.receive(port.packet(1, ""));
    EXPECT_THAT(port.results, IsEmpty());
    port.asked(4s, Relays::kNobody);
    EXPECT_THAT(port.results, ElementsAre("1 no")) << version;
  }
}

// Relays 1 and 257 have the same address in an ASDU.
TEST(Net103Controls, AnotherRelaysWordIsNoAnswer) {
  BenchPort config = Net103(3);
  // Exchanges the two characters \",2\" in front of the first point. 257 is 0x101 and its low byte
  // is 01, so only the packet head can tell the two relays apart.
  config.settings.replace(config.settings.find(",2,11,2,"), 2, ",257");
  Relays port(config);
  port.control(5, 2, 1);
  port.asked(90ms, Relays::kNobody);
  port.bench.receive(port.packet(1, "0A 81 28 " + kClose));
  EXPECT_THAT(port.results, IsEmpty());
  port.bench.receive(port.packet(257, "0A 81 28 " + kClose));
  EXPECT_THAT(port.results, ElementsAre("5 yes"));
}

TEST(Net103Controls, ACancelledExecutionThatWaitsDoesNotLeave) {
  Relays port(Net103(3));
  // This selection occupies the line, so the execution for relay 1 has to queue and can be
  // cancelled before it leaves. It then ends as refused, and the cancellation itself is still
  // sent.
  port.control(5, 1, 1);  // relay 2 is dead
  port.asked(90ms, Relays::kNobody);
  port.control(1, 2, 1);
  port.control(1, 3, 1);
  EXPECT_THAT(port.asked(5s, 1), ElementsAre("0A 81 28 01 FE FB 00 01 0B 01 01 09 01 01 02"));
  EXPECT_THAT(port.results, testing::UnorderedElementsAre("1 no", "1 yes", "5 no"));
}

TEST(Net103Controls, ABrokenConnectionEndsThem) {
  Relays port(Net103(3));
  port.control(1, 2, 1);
  port.asked(90ms, Relays::kNobody);
  // The first order has left and this one still waits behind it. The break must end both, and
  // opening the line again must bring back neither.
  port.control(2, 2, 1);
  port.bench.close();
  port.asked(90ms);
  EXPECT_THAT(port.results, ElementsAre("1 no", "2 no"));
  port.bench.open();
  EXPECT_THAT(port.asked(2s), IsEmpty());
  EXPECT_EQ(port.results.size(), 2U);
}

TEST(Net103Controls, AnExecutionLeavesOnceAndNeverLate) {
  BenchPort config = Net103(3);
  config.retry = 1;
  config.retryTime = 2;  // 8 s for the selection, 6 s for the next: the third one would be late
  Relays port(config);
  port.control(1, 1, 1);
  port.control(2, 2, 1);
  port.control(3, 2, 1);
  const std::string selection = "0A 81 28 01 FE F9 00 01 0B 01 01 09 01 01 02";
  // The selection is repeated once, the execution behind it is not: repeating it could operate the
  // device twice. The third order fails without having been sent.
  EXPECT_THAT(port.asked(60s, Relays::kNobody),
              ElementsAre(selection, selection, "0A 81 28 01 FE FA 00 01 0B 02 01 09 01 01 02"));
  EXPECT_THAT(port.results, ElementsAre("1 no", "2 no", "3 no"));

  port.bench.close();
  // An order given while the line is down is refused and not kept for the next connection.
  port.control(4, 2, 1);
  port.bench.open();
  EXPECT_THAT(port.asked(), IsEmpty());
  EXPECT_EQ(port.results.back(), "4 no");
}

}  // namespace
