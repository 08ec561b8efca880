// Frames on the line, and whose turn it is.
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "port/netport.h"
#include "relays.h"
#include "support/runninglog.h"

namespace {

using ::testing::Contains;
using ::testing::Ge;
using ::testing::UnorderedElementsAre;

// Plays the relays on a NET103 or Si line and checks which frames the master sends, when, and to
// whom. Measurand, Read and Interrogation build frames, and asked() lets time pass and returns the
// requests, with the relays it is told of answering meanwhile. With kNobody the test answers by
// itself through say(), which lets it be late, busy or silent. The five periods in the settings
// belong to group 7, group 8, group 10, the interrogation and the link test, and 0 turns one off.
// Most tests ask whether a relay's silence costs others their turn, and whether its return brings
// a new reading.
std::string Measurand(int relay, int entry, int value, const char* cause = "2A") {
  return Format("0A 81 %s %02X FE F1 00 01 07 %02X 01 03 01 01 %02X ", cause, relay, entry, value);
}
std::string Read(int relay, int group) {
  return Format("15 81 2A %02X FE F1 00 01 %02X 00 01", relay, group);
}

TEST(Net103Line, PacketHeadsNameBothEndsAndCount) {
  Relays port(Net103(3, "10,0,0,0,10"));
  port.bench.run(30ms);
  // The length 1F is 31: 20 bytes of addresses and counts behind the second 90 EB, and the 11 of
  // the request.
  EXPECT_EQ(port.bench.sent(),
            "90 EB 1F 00 00 00 90 EB 01 00 03 00 02 00 01 00 00 00 04 00 00 10 05 00 06 00 FF FF " +
                Read(1, 7));
  port.bench.receive(port.packet(1, ""));
  // An empty packet has the 20 bytes only, which is 14 in hex. Its count, the fifth word, has gone
  // from 00 to 01.
  port.bench.run(60ms);
  EXPECT_EQ(port.bench.sent(),
            "90 EB 14 00 00 00 90 EB 01 00 03 00 02 00 01 00 01 00 04 00 00 10 05 00 06 00 FF FF");
}

// The same bytes must give the same values however they are cut. Version 3 puts packets around its
// frames and version 1 doesn't.
TEST(Net103Line, FramesComeSplitMergedAndBehindNoise) {
  for (const int version : {1, 3}) {
    for (const std::size_t piece : {1, 3, 11, 500}) {
      Relays port(Net103(version));
      const auto framed = [&](int from, const std::string& asdu) {
        return version == 3 ? port.packet(from, asdu) : asdu;
      };
      // The noise has two false heads. The first has a length of 13, one less than an empty
      // packet's, and the second one that is far too long. Relay 9 isn't on this port, and its
      // frame is dropped without harming the next.
      const auto bytes =
          FromHex("90 EB 13 00 00 00 90 EB 77 77 " + framed(1, Measurand(1, 1, 11)) +
                  framed(2, "08 81 0A 02 FF 00 0A ") + framed(9, Measurand(9, 1, 99)) +
                  framed(2, "0A 81 2B 02 FE F1 00 01 07 00 ") + framed(2, Measurand(2, 2, 22)) +
                  "90 EB FF FF FF 7F 90 EB " + framed(1, Measurand(1, 3, 33)));
      for (std::size_t at = 0; at < bytes.size(); at += piece)
        port.bench.receive(std::vector(&bytes[at], &bytes[0] + std::min(at + piece, bytes.size())));
      SCOPED_TRACE(Format("version %d in pieces of %zu", version, piece));
      EXPECT_EQ(port.bench.analog(0), 11);
      // Each relay has ten analogs here, so the second value of relay 2 is point 11.
      EXPECT_EQ(port.bench.analog(11), 22);
      EXPECT_EQ(port.bench.analog(2), 33);
      // In version 3 the skipped noise is counted in bytes: 10 in front and 8 before the last
      // frame make 18, whatever the pieces.
      EXPECT_EQ(+SioParam[0].ErrMsgNum, version == 3 ? 18U : 0U);
    }
  }
}

TEST(Net103Line, LongRepliesComeWholeAndNoiseHoldsThemUpForSecondsOnly) {
  // 7E announces 126 values of 4 bytes, each of them 1.0.
  std::string reals = "0A 81 2A 01 FE F1 00 01  06 01 01 07 04 7E";
  for (int i = 1; i <= 126; ++i) reals += " 00 00 80 3F";
  for (const int version : {1, 3}) {
    Relays port(Net103(version));
    port.say(reals);
    EXPECT_EQ(port.bench.analog(5), 1);

    // Both versions are promised far more than will come: 127 values of 127 bytes, or a packet of
    // 0x1000 = 4096 bytes.
    const std::string cut = "0A 81 2A 01 FE F1 00 01  06 01 01 07 7F 7F";
    port.bench.receive(version == 3 ? "90 EB 00 10 00 00 90 EB" : cut);
    for (int second = 0; second < 12; ++second) {
      // Twelve answers of at most 43 bytes can't fill what was promised, so only a time limit
      // frees the line. Until then they are swallowed, and a later one has to get through.
      port.bench.run(1s);
      port.say(Measurand(1, 2, 7));
    }
    EXPECT_EQ(port.bench.analog(1), 7) << version;
  }
}

TEST(Net103Line, OnlyTheAskedRelaysAnswerEndsTheWait) {
  Relays port(Net103(2, "100,100,0,0,0"));
  EXPECT_THAT(port.asked(90ms, Relays::kNobody), ElementsAre(Read(1, 7)));
  // Neither another relay's answer nor a value that relay 1 tells by itself, with cause 01 instead
  // of 2A, may count as the reply.
  port.say(Measurand(2, 1, 1));
  port.say(Measurand(1, 1, 1, "01"));
  EXPECT_THAT(port.asked(90ms, Relays::kNobody), IsEmpty());
  port.say(Measurand(1, 1, 1));
  EXPECT_THAT(port.asked(90ms, Relays::kNobody), ElementsAre(Read(1, 8)));
}

TEST(Net103Line, EachVersionInterrogatesInItsOwnWay) {
  // Versions 0 and 7 have the relays name themselves before they interrogate them, while 2 and 3
  // interrogate at once. Group 7 would be due each half second, but none of its requests comes in
  // between.
  const std::pair<int, Frames> cases[] = {
      {0,
       {"14 81 05 01 FE 04 01 00", "14 81 05 02 FE 04 01 00", "07 81 09 01 FE F5 00 00",
        "07 81 09 02 FE F5 00 00"}},
      {2, {"07 81 09 01 FF 00 00", "07 81 09 02 FF 00 00"}},
      {3, {"15 81 09 01 FE F5 00 00", "15 81 09 02 FE F5 00 00"}},
      {7,
       {"14 81 05 01 FE 04 01 00", "14 81 05 02 FE 04 01 00", "07 81 09 01 FE F5 00 00",
        "07 81 09 02 FE F5 00 00"}},
  };
  for (const auto& [version, frames] : cases)
    EXPECT_EQ(Relays(Net103(version, "0.5,0,0,10,0")).asked(), frames) << version;
}

TEST(Net103Line, ADeadRelayLeavesItsNeighbourEveryCommand) {
  for (const int version : {1, 3}) {
    for (const int alive : {1, 2}) {
      Relays port(Net103(version, "1,1,1,0,0"));
      const Frames asked = port.asked(20s, alive);
      // A dead relay costs time with each try, so the neighbour's three groups are counted over 20
      // s.
      for (const int group : {7, 8, 10})
        EXPECT_THAT(asked, Contains(Read(alive, group)).Times(Ge(3))) << version;
      // Points 30 and 31 tell whether relay 1 and relay 2 are there.
      EXPECT_EQ(port.bench.digital(30), alive == 1);
      EXPECT_EQ(port.bench.digital(31), alive == 2);
    }
  }
}

TEST(Net103Line, ARelayThatFallsSilentTakesOnlyItsOwnPointsAlong) {
  Relays port(Net103(3, "1,0,0,0,0"));
  port.say(Measurand(1, 1, 1));
  port.say(Measurand(2, 1, 2));
  // Relay 1 was last heard at the start. A relay is given up after 120 s: one second before that
  // its point is still on, and one second after it is off.
  port.asked(119s, 2);
  EXPECT_EQ(port.bench.digital(30), 1);
  port.asked(2s, 2);
  EXPECT_EQ(port.bench.digital(30), 0);
  // Values of the silent relay become invalid, and those of the other, from point 10 on, stay
  // valid.
  EXPECT_EQ(port.bench.ai(0).AiState, 0);
  EXPECT_EQ(port.bench.ai(10).AiState, 1);
}

// The last byte is left out because it counts the interrogations: 00 for the first and 01 for the
// next.
std::string Interrogation(int relay) { return Format("15 81 09 %02X FE F5 00", relay); }

// What it told before may have changed unheard, and its next turn is an hour away.
TEST(Net103Line, BehindAnOutageARelayIsReadAtOnce) {
  Relays port(Net103(3, "3600,3600,0,3600,0"));
  port.asked(3s);
  // With periods of an hour nothing is due, so what is asked after the break can only come from
  // the break.
  EXPECT_THAT(port.asked(60s), IsEmpty());
  port.bench.close();
  port.asked(90ms);
  port.bench.open();
  const Frames asked = port.asked(3s);
  for (const int relay : {1, 2})
    for (const std::string& request : {Read(relay, 7), Read(relay, 8), Interrogation(relay)})
      EXPECT_THAT(asked, Contains(::testing::StartsWith(request)).Times(1));
  // The new round is made once and doesn't start the periods anew in a loop.
  EXPECT_THAT(port.asked(60s), IsEmpty());
}

TEST(Net103Line, ARelayThatAnswersAgainIsReadAtOnce) {
  for (const int version : {1, 3}) {
    Relays port(Net103(version, "10,0,0,3600,0"));
    port.asked(3s);
    // 150 s are beyond the 120 s after which a relay counts as gone.
    port.asked(150s, 1);  // relay 2 has stopped
    const Frames asked = port.asked(30s);
    const std::string request = version == 3 ? Interrogation(2) : "07 81 09 02 FE F5 00";
    EXPECT_THAT(asked, Contains(::testing::StartsWith(request)).Times(1)) << version;
  }
}

// Its station goes on answering the link tests. What it has told meanwhile nobody has heard, though
// it wasn't silent for long enough to be offline.
TEST(Net103Line, ARelayThatWasCutOffForAWhileIsReadAtOnce) {
  for (const int version : {1, 3}) {
    Relays port(Net103(version, "2,0,0,3600,3"));
    port.asked(5s);
    for (int second = 0; second < 20; ++second)
      for (const std::string& asked : port.asked(1s, 1))
        if (asked.empty()) port.bench.receive(port.packet(2, ""));
    // It never went offline, so the new interrogation can't be owed to that.
    EXPECT_EQ(port.bench.digital(31), 1);
    const Frames asked = port.asked(30s);
    const std::string request = version == 3 ? Interrogation(2) : "07 81 09 02 FE F5 00";
    EXPECT_THAT(asked, Contains(::testing::StartsWith(request)).Times(1)) << version;
  }
}

// It tells changes meanwhile.
TEST(Net103Line, GroupsThatARelayNeverAnswersAreNoOutage) {
  Relays port(Net103(3, "9,9,9,3600,0"));
  Frames asked;
  // 130 turns of 7 s are 910 s, less than the period of 3600 s. The one interrogation allowed is
  // the first.
  for (int i = 0; i < 130; ++i) {
    std::ranges::copy(port.asked(7s, Relays::kAll, {8, 10}), std::back_inserter(asked));
    port.say("0A 81 01 02 FE F4 00 01 04 01 01 09 01 01 01");
  }
  EXPECT_THAT(asked, Contains(::testing::StartsWith(Interrogation(2))).Times(1));
}

TEST(Net103Line, LateAnswersAreNoOutage) {
  Relays port(Net103(3, "9,9,9,3600,0"));
  // A ring of 25 steps of 90 ms delays each answer by 2.25 s.
  Frames asked, late(25);  // by tenths of a second
  for (std::size_t i = 0; i < 9000; ++i) {
    std::string& answer = late[i % late.size()];
    // The slot is emptied as it is told, so no answer comes a second time.
    if (!answer.empty()) port.say(std::exchange(answer, ""));
    for (const std::string& request : port.asked(90ms, Relays::kNobody)) {
      asked.push_back(request);
      answer = Relays::Answer(FromHex(request));
    }
  }
  EXPECT_THAT(asked, Contains(::testing::StartsWith(Interrogation(2))).Times(1));
}

// As one that has just got its power back. It ends an interrogation without a word, or ignores it.
TEST(Net103Line, ARelayThatHasNoStatesYetIsInterrogatedAgain) {
  // The last two rows can't fail on the time, as told stays at 9999 as well. They check the number
  // of interrogations.
  constexpr int kNever = 9999;
  const struct {
    int busy;  // seconds
    bool answers;
    int within, interrogations;
  } cases[] = {{0, true, 2, 1},    {3, true, 8, 2},           {20, true, 36, 3},
               {20, false, 36, 4}, {kNever, true, kNever, 6}, {kNever, false, kNever, 6}};
  for (const int version : {1, 2, 3}) {
    for (const auto& [busy, answers, within, interrogations] : cases) {
      SCOPED_TRACE(Format("version %d, busy for %d s, answers: %d", version, busy, answers));
      Relays port(Net103(version, "5,0,0,900,0"));
      int told = kNever, count = 0, read = 0;
      // 33 ticks of 30 ms are about a second. The loop ends before the period of 900 s, so each
      // interrogation after the first is a repeated try.
      for (int tick = 0; tick < 870 * 33; ++tick) {
        const int second = tick / 33;
        for (const std::string& request : port.asked(30ms, Relays::kNobody)) {
          const std::vector<BYTE> asdu = FromHex(request);
          const int to = asdu.at(3);
          const bool all = asdu[2] == 9;
          count += all && to == 1;
          read += !all && to == 1;
          if (all && to == 1 && second < busy) {
            // The relay ends the interrogation with the number it was asked under, but has told no
            // states. That must not pass for a success.
            if (answers) port.say(Format("08 81 0A 01 FF 00 %02X", asdu.back()));
            continue;
          }
          port.say(asdu[0] == 0x14 ? Relays::Identity(to) : Relays::Answer(asdu));
          if (all) port.say(Format("08 81 0A %02X FF 00 %02X", to, asdu.back()));
          // Keeps the first second in which relay 1 gave its states.
          if (all && to == 1) told = std::min(told, second);
        }
      }
      EXPECT_LE(told, within);
      EXPECT_LE(count, interrogations);
      // At a period of 5 s about 170 readings are possible. Fewer than half of them would mean
      // that the repeated tries hold up the values.
      EXPECT_GT(read, 80);
    }
  }
}

// However often it was interrogated in vain meanwhile.
TEST(Net103Line, ARelayThatIsBackAfterHoursIsInterrogatedUntilItHasStates) {
  Relays port(Net103(3, "5,0,0,900,0"));
  port.asked(60s);
  // An hour of vain tries must not stretch the pause before the next one.
  port.asked(3600s, 2);
  int told = 0;
  for (int tick = 0; tick < 60 * 33 && told == 0; ++tick)
    for (const std::string& request : port.asked(30ms, Relays::kNobody)) {
      const std::vector<BYTE> asdu = FromHex(request);
      const bool all = asdu.at(2) == 9, busy = all && tick < 20 * 33;
      // For 20 s the relay ends each interrogation at once without any state.
      port.say(busy ? Format("08 81 0A %02X FF 00 00", asdu.at(3)) : Relays::Answer(asdu));
      if (all && !busy && asdu[3] == 1) told = tick / 33;
    }
  // It can't be done before 20 s, and 36 s is the limit that a relay busy from the start gets in
  // the test above.
  EXPECT_THAT(told, testing::AllOf(Ge(20), testing::Le(36)));
}

// Their tries are for what they do answer.
TEST(Net103Line, RelaysThatIgnoreInterrogationsAreRead) {
  constexpr int kRelays = 20;
  std::string items;
  for (int relay = 1; relay <= kRelays; ++relay) items += RelayItems(relay);
  // Group 7 is due each second and the interrogation every 600 s, for 20 relays.
  Relays port({.protocol = "NET103",
               .settings = "3,1,2,3,4,5,6,20,1,100,1,0,0,600,0,0,0,0," + items + "end"});
  int last[kRelays + 1] = {}, longest = 0;
  for (int tick = 0; tick < 600 * 33; ++tick)
    for (const std::string& request : port.asked(30ms, Relays::kNobody)) {
      const std::vector<BYTE> asdu = FromHex(request);
      const int relay = asdu.at(3);
      // Relays with odd numbers leave interrogations unanswered, and each of these costs the line
      // a wait.
      if (asdu[2] == 9 && relay % 2 == 1) continue;
      port.say(Relays::Answer(asdu));
      if (asdu[2] != 9)
        longest = std::max(longest, tick / 33 - std::exchange(last[relay], tick / 33));
    }
  EXPECT_LE(longest, 120);
}

// Relay 4 answers, and the others are dead.
Frames AskedAmongTheDead(int version, std::chrono::seconds time) {
  std::string items;
  for (int relay = 1; relay <= 4; ++relay) items += RelayItems(relay);
  Relays port({.protocol = "NET103",
               .settings = std::to_string(version) +
                           ",1,2,3,4,5,6,4,1,100,3600,3600,0,3600,0,0,0,0," + items + "end"});
  return port.asked(time, 4);
}

TEST(Net103Line, AtTheStartNobodyWaitsForASecondTryOfTheDead) {
  const Frames asked = AskedAmongTheDead(3, 10s);
  for (const int dead : {2, 3})
    EXPECT_LE(std::count_if(asked.begin(), std::ranges::find(asked, Read(4, 7)),
                            [&](const std::string& asdu) { return FromHex(asdu).at(3) == dead; }),
              1)
        << dead;
}

// Whichever of them is back has to be called.
TEST(Net103Line, TheDeadAreCalledInTurn) {
  // In 100 s each of the three has to be called ten times, so none may wait for another to come
  // back.
  const Frames asked = AskedAmongTheDead(1, 100s);
  for (const int dead : {1, 2, 3})
    EXPECT_THAT(std::ranges::count(asked, Format("14 81 05 %02X FE 04 01 00", dead)), Ge(10))
        << dead;
}

// A short restart isn't a silence.
TEST(Net103Line, ARelayThatNamesItselfAnewIsReadAtOnce) {
  Relays port(Net103(1, "3600,0,0,3600,0"));
  port.asked(3s);
  EXPECT_THAT(port.asked(60s), IsEmpty());
  port.say(Relays::Identity(2));
  // Relay 2 alone is read again. Its interrogation ends with 01, as it is the second one.
  EXPECT_THAT(port.asked(60s), UnorderedElementsAre(Read(2, 7), "07 81 09 02 FE F5 00 01"));
}

// It answers link tests only, and none of them makes it owe all the others again.
TEST(SiLine, GroupsThatTheRelayDoesNotAnswerAreAskedOnceAPeriod) {
  Relays port(Si("0,60,60,0,10,60,60,60"));
  int polls = 0;
  for (int second = 0; second < 600; ++second)
    for (const std::string& asked : port.asked(1s, Relays::kNobody))
      if (asked.empty())
        port.bench.receive(port.packet(5, ""));
      else
        ++polls;
  // Five groups have a period of 60 s. In 600 s each is asked at the start and at most ten times
  // more, which makes 55 in all.
  EXPECT_LE(polls, 5 * 11);
}

// By the time that it has been given up, the ignored group is due again.
TEST(SiLine, ARelayThatIgnoresOneGroupIsAskedForAllOthers) {
  constexpr int kGroups[] = {36, 38, 4, 7, 8, 10};
  for (const int ignored : kGroups) {
    Relays port(Si("1,1,1,1,1,1,1,1"));
    port.asked(2s);
    // With all periods at 1 s the ignored group is due again as soon as its wait ends. It must not
    // take each free turn, so the others are asked at least 20 times in 60 s.
    const Frames asked = port.asked(60s, Relays::kAll, {ignored});
    for (const int group : kGroups)
      EXPECT_THAT(asked, Contains(Read(5, group)).Times(Ge(20))) << "without " << ignored;
  }
}

TEST(Net103Line, AClockThatIsSetChangesNoPeriod) {
  Relays port(Net103(3, "60,0,0,0,0"));
  port.asked();
  // The clock goes back an hour. If periods were measured by it, the next request would be an hour
  // late or come at once.
  StepTestClock(-3600);
  EXPECT_THAT(port.asked(50s), IsEmpty());
  EXPECT_THAT(port.asked(10s), ElementsAre(Read(2, 7)));
}

TEST(Net103Line, TheClockIsReadWhenItsCommandLeaves) {
  Relays port(Net103(3));
  DriverOf(0).SendSystemTime(0);
  // The command waits 1.5 s before it leaves and one tick of 30 ms follows, so it must carry 1530
  // ms and not the time at which it was ordered.
  AdvanceTestClock(1.5);
  const Frames asked = port.asked();
  ASSERT_EQ(asked.size(), 2U);
  const std::vector<BYTE> first = FromHex(asked[0]);
  EXPECT_THAT(asked[0], ::testing::StartsWith("06 81 08 FF FF 00"));
  EXPECT_NEAR(first[6] | first[7] << 8, 1530, 1);
  // A1 is the weekday 5 times 32 plus the day 1, 03 the month, and 18 is 24 for the year.
  EXPECT_THAT(asked[0], ::testing::EndsWith("A1 03 18"));  // Friday, 1 March 2024
}

TEST(Net103Line, APortWithoutRelaysDoesNothing) {
  // The eighth number is the count of relays, here 0.
  Relays port({.protocol = "NET103", .settings = "1,0,0,0,0,0,0,0,1,0,1,1,1,1,1,end"});
  DriverOf(0).SendSystemTime(0);
  port.control(256, 2, 1);
  EXPECT_THAT(port.asked(), IsEmpty());
  // A control that nobody can carry out is refused and not left without a result.
  EXPECT_THAT(port.results, ElementsAre("256 no"));
}

TEST(Net103Line, ALineThatSlipsIsTold) {
  const std::string behind = "port 1: its line counts 2 devices, but goes on behind them\n";
  const auto name = [](const std::string& text) {
    return "port 1: \"" + text +
           "\" stands where a number belongs: count the items of its line before it\n";
  };
  const struct {
    std::string from, to, told;
  } cases[] = {
      {"", "", ""},
      {"1,50,end", "end", ""},  // what is left out at the end reads 0
      {"1,50,end", ",,,end", ""},
      {"17,14,North,1999,1,1,rec,1,50,end", "17,14,,1999,1,1,rec,1,50,end", ""},
      {"1,50,end", "1,50,0,end", behind},
      {"dev2,250,2,", "dev2,250,2,0,0,", name("North")},
      {"dev1,", ",dev1,", name("dev1")},
      {"7,1,dev1,", "7,dev1,", name("dev1")},
      {"7,1,dev1,", "7,10kV 1,", name("10kV 1")},
  };
  for (const auto& test : cases) {
    BenchPort port = Net103(1);
    // The last match is replaced, so the change hits the later of two similar items.
    const std::size_t at = port.settings.rfind(test.from);
    ASSERT_NE(at, std::string::npos) << test.from;
    port.settings.replace(at, test.from.size(), test.to);
    const Relays relays(port);
    EXPECT_EQ(Logged("its line"), test.told) << port.settings;
  }
}

TEST(SiLine, AllEightCommandsTakeTheirTurnsAtTheStartAndAfterEachPeriod) {
  Relays port(Si("2,2,2,2,2,2,2,2"));
  // Six groups and the interrogation come first. The eighth, the link test, shows in the next
  // round as an empty string.
  EXPECT_THAT(port.asked(1950ms), ElementsAre(Read(5, 36), Read(5, 38), Read(5, 4), Read(5, 7),
                                              Read(5, 8), Read(5, 10), Interrogation(5) + " 00"));
  EXPECT_THAT(port.asked(1s), ElementsAre("", Read(5, 36), Read(5, 38), Read(5, 4), Read(5, 7),
                                          Read(5, 8), Read(5, 10), Interrogation(5) + " 01"));
}

TEST(SiLine, FramesForAnotherMasterAreDropped) {
  Relays port(Si());
  // Both packets come in one piece, so dropping the first must not take the second along.
  port.bench.receive(port.packet(5, Measurand(5, 12, 1), "01 00 04 00") +
                     port.packet(5, Measurand(5, 7, 2), "09 00 FF FF"));
  EXPECT_EQ(port.bench.analog(19), 0);
  EXPECT_EQ(port.bench.analog(20), 2);
}

TEST(SiLine, ASilentLinkIsClosedOnlyWhereItIsTested) {
  for (const bool tested : {false, true}) {
    Relays port(Si(tested ? "0,0,0,0,5,0,0,0" : "0,0,0,0,0,0,0,0"));
    const unsigned before = EndedConnections(0);
    port.say(Measurand(5, 7, 2));
    // The link test has a period of 5 s, and for 9.9 s the silence is still borne. By 29.9 s the
    // link has to be closed.
    port.bench.run(9900ms);
    EXPECT_EQ(EndedConnections(0), before);
    port.bench.run(20s);
    // The bool counts as 1, so one connection has ended where the link is tested and none where it
    // isn't. There the value stays valid in spite of the silence.
    EXPECT_EQ(EndedConnections(0), before + tested);
    EXPECT_EQ(port.bench.ai(20).AiState, !tested);
  }
}

}  // namespace
