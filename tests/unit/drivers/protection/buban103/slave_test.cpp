/*
 * Plays the master against a protocol slave and compares its answers byte for byte as hex text. A
 * test builds a line from a table of points, feeds it states, values or events, lets time pass
 * with run() and then polls or sends. Where controls and writes are forwarded, asked() takes what
 * went out to the relay and say() gives the relay's reply. Order matters throughout: a poll takes
 * one answer and confirms the one before it, and many results depend on how long the line ran in
 * between. In the two-station tests address 5 has the points from 0 and address 6 those from 50.
 */
#include <cmath>
#include <set>

#include "base/time/xtime.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "line.h"

namespace {

const std::string kSettings = "1,GROUP,2,130\n" + Section("FIX", 2, "2,#,4,2");
// The rest of a generic write to station 5, to be put behind type, qualifier and cause. It holds
// one item, group 2 entry 2, a signed number of two bytes: FB FF is 0xFFFB, or -5.
const std::string kWrite = " 05 FE F9 09 01 02 02 01 04 02 01 FB FF";

// The fixed time is what the expected frames end with. 1 s and 2 ms are 1002 ms, or 0x03EA, sent
// low byte first as EA 03, then minute 07 and hour 08.
void Event(int point, BYTE status) {
  const DAY_TIME time{.Year = 2024, .Month = 3, .Day = 1, .Hour = 8, .Min = 7, .Sec = 1, .mSec = 2};
  kit::WriteEvent(0, point, status, time, kit::kByItself);
}

TEST(Buban103Slave, ARepeatedFrameGetsTheSameAnswerAndDoesNothing) {
  StartedLine line{{"1,YK,20,160,16\n"}};
  const std::string identification = "05 81 04 05 FF 03 02 4C 52 2D 57 4F 52 4B 53 01 00 00 00";
  const std::string command = Framed(0x53, 5, "14 81 14 05 A0 10 02 21");
  // The pairs run in order on one link. Both 7A frames carry the same count bit, so the second
  // counts as a repetition and gets the identification again instead of the next answer. The
  // command comes twice in the same way. Address 09 and the cut frame get silence, and the noise
  // FF 00 before the last request must not hide it.
  const std::pair<std::string, std::string> talk[] = {
      {"10 40 05 45 16", "10 20 05 25 16"},
      {"10 7A 05 7F 16", Framed(8, 5, identification)},
      {"10 7A 05 7F 16", Framed(8, 5, identification)},
      {"10 5A 09 63 16", ""},
      {"68 F0 F0 68 53 05", ""},  // cut
      {command, "10 20 05 25 16"},
      {command, "10 20 05 25 16"},
      {"FF 00 10 49 05 4E 16", "10 2B 05 30 16"}};
  for (const auto& [request, answer] : talk) {
    line.bench.receive(request, kMaster);
    line.run(300ms);
    ASSERT_EQ(line.bench.sent(kMaster), answer) << request;
  }
  EXPECT_EQ(line.poll(), "09");
  // Two equal commands were acknowledged, but one order went out. It bears the relay's own address
  // 1 and a return number of 01 instead of the master's 21.
  EXPECT_THAT(line.asked(), ElementsAre("14 81 14 01 A0 10 02 01"));
  line.say("01 81 15 01 A0 10 02 00 00 00 08 01");  // the relay refuses
  EXPECT_THAT(line.poll(), StartsWith("01 81 15 05 A0 10 02"));
  EXPECT_EQ(line.poll(), "09");
}

TEST(Buban103Slave, TheClockIsTakenOnlyWhereItMayBe) {
  Line line{{"1,CLOCK,255,0\n"}};
  const std::string clock = "06 81 08 05 FF 00 00 00 1E 0C 02 05 19";
  // The answer shows the line's own date, 1 March 2024 (18 is hexadecimal for 24), and not the 2
  // May 2025 that was sent. The clock was not taken.
  EXPECT_THAT(line.ask(clock), ::testing::EndsWith("01 03 18"));
  SioParam[kMaster].m_psVelox->CheckTime = 1;
  // A broadcast: link address 255 and, in place of the 05 that substr(11) skips, station address
  // FF. Nobody answers it, so the result is read from the next poll of station 6, which now shows
  // the date that was sent.
  line.bench.receive(Framed(0x44, 255, "06 81 08 FF" + clock.substr(11)), kMaster);
  EXPECT_THAT(line.poll(6), ::testing::EndsWith("1E 0C 02 05 19"));
  SetGiCheckTimeOk(0);
}

TEST(Buban103Slave, EventsWaitForTheirOwnStation) {
  Line line{{"4,YX,10,1,1,9,1\n,,44,1,2\n,,41,1,3\n,,1,1,4\n"}};
  // The event of station 6 is ahead of that of station 5. The first poll of 5 therefore gets "09",
  // no data, although its event is there, and gets it only after 6 has been polled.
  for (const int point : {20, 1, 50, 2}) Event(point, 1);  // nobody's, none to send, 6, 5
  EXPECT_EQ(line.poll(5), "09");
  EXPECT_EQ(line.poll(6), "01 81 01 06 01 01 02 EA 03 07 08 00");
  EXPECT_EQ(line.poll(5), "29 81 01 05 01 03 01 EA 03 07 08 00");

  // Each point goes from 0 to 1 without an event. The types 44 of both stations are told at once
  // as single states, while point 3, of type 1, isn't told by these polls.
  for (const int point : {1, 3, 51})
    for (const int status : {0, 1}) line.bench.setDigital(point, status);
  EXPECT_EQ(line.poll(5), "28 01 01 05 01 02 01 00");
  EXPECT_EQ(line.poll(5), "09");
  EXPECT_EQ(line.poll(6), "28 01 01 06 01 02 01 00");
}

// A time has no date. The master takes it for the latest such moment.
TEST(Buban103Slave, AnEventOfAnotherDaySaysThatItsTimeIsNotValid) {
  const KnownTime known;
  Line line{{"1,YX,1,1,1\n"}};
  DAY_TIME now{.Year = 2024, .Month = 3, .Day = 5, .Hour = 8, .Min = 30};
  SetLocalTimeEx(&now);
  // It is 08:30 on the 5th. 08:07 of the 4th would be read as today's, so its minute gets the
  // invalid bit: 0x80 + 7 = 87. 12:07 of the 4th stays valid, because today's 12:07 is still to
  // come and the latest one is yesterday's. That of 27 February is too old again.
  for (const auto& [day, hour, minute] :
       {std::tuple{5, 8, "07"}, {4, 8, "87"}, {4, 12, "07"}, {27, 12, "87"}}) {
    const DAY_TIME time{.Year = 2024,
                        .Month = static_cast<BYTE>(day == 27 ? 2 : 3),
                        .Day = static_cast<BYTE>(day),
                        .Hour = static_cast<BYTE>(hour),
                        .Min = 7,
                        .Sec = 1};
    kit::WriteEvent(0, 0, 1, time, kit::kByItself);
    EXPECT_EQ(line.poll(), Format("01 81 01 05 01 01 02 E8 03 %s %02X 00", minute, hour));
  }
}

// Many a master leaves out a relay that is being repaired.
TEST(Buban103Slave, AStationThatNobodyPollsHoldsBackNoEvents) {
  Line line{{"2,YX,1,1,1\n,,1,1,2\n"}};
  EXPECT_EQ(line.poll(6), "09");
  for (const int point : {50, 51, 0}) Event(point, 1);  // two of 6 and one of 5
  std::string told = "09";
  // Only station 5 is polled from here on. Its event lies behind two of station 6 and has to come
  // through within 40 polls, a second or more apart.
  for (int second = 0; second < 40 && told == "09"; ++second) {
    line.run(1s);
    told = line.poll(5);
  }
  EXPECT_EQ(told, "01 81 01 05 01 01 02 EA 03 07 08 00");
  // Once station 6 has been passed over, a new event of 5 no longer waits.
  Event(1, 1);
  EXPECT_EQ(line.poll(5), "01 81 01 05 01 02 02 EA 03 07 08 00");
  Event(50, 0);
  // The events of 6 were kept, not dropped, and come in their old order with the new one last. The
  // second number is the state: 02 is on and 01 is off.
  for (const char* event : {"01 02", "02 02", "01 01"})
    EXPECT_EQ(line.poll(6), "01 81 01 06 01 " + std::string(event) + " EA 03 07 08 00");
  EXPECT_EQ(line.poll(6), "09");
}

// It begins anew with a reset of the link, and asks on when it has the answer.
TEST(Buban103Slave, AMasterThatMissesAnEventAndBeginsAnewHearsItThen) {
  for (const bool missed : {true, false}) {
    Line line{{"1,YX,1,1,1\n"}};
    const std::string event = "01 81 01 05 01 01 02 EA 03 07 08 00";
    Event(0, 1);
    EXPECT_EQ(line.poll(), event);
    // The further poll confirms the event. Without it the slave can't know that the event arrived,
    // and must tell it again after the reset.
    if (!missed) line.poll();
    line.bench.receive(Framed(0x40, 5), kMaster);
    line.run(60ms);
    line.bench.sent(kMaster);
    // Two polls, since the reset has an answer of its own to give first. Braces make them run from
    // left to right.
    const Frames answers{line.poll(), line.poll()};
    EXPECT_EQ(std::ranges::count(answers, event), missed ? 1 : 0);
  }
}

TEST(Buban103Slave, InterrogationGoesThroughItsSteps) {
  std::string digitals = Section("YX", 40, "44,1,#");
  // Three more rows follow the 40 that Section() makes, so the count at the head of the text has
  // to be 43.
  digitals.replace(0, 2, "43");
  Line line{{digitals +
             ",,44,1,50,,,,,0\n,,44,1,60\n,,10,,,9,1\n"
             "4,YC,50,2,1\n,,50,2,2\n,,50,2,4\n,,10,,,,7,1,4,2\n2,YM,36,3,1\n,,36,3,2\n"}};
  for (int point = 0; point < 43; ++point)
    line.bench.setDigital(point, point == 0 || point == 39 || point == 42);
  line.bench.setAnalog(0, 1000);
  line.bench.setAnalog(1, 8192);
  line.bench.setAnalog(3, -5);
  line.bench.setCounter(1, 70000);
  EXPECT_EQ(line.send("07 81 09 05 FF 00 4D"), "20");
  // A type 44 frame packs 16 states into five bytes: states, change bits and quality. Three such
  // groups cover the numbers 1 to 48, and number 40 is bit 7 of the third, hence 80 00. Number 50,
  // whose row ends with a 0, is left out, and number 60 (3C) needs a frame of its own. Measurands
  // are split at a gap in the same way: 1 and 2 go together and 4 goes alone.
  for (const char* answer :
       {"2C 03 09 05 01 01 01 00 01 00 00 00 00 00 00 00 80 00 80 00 00 4D",
        "2C 01 09 05 01 3C 00 00 00 00 00 4D", "0A 81 09 05 FE F4 00 01 09 01 01 09 01 01 02",
        "32 02 09 05 02 01 40 1F F9 FF", "32 01 09 05 02 04 02 00",
        "0A 81 09 05 FE F4 00 01 07 01 01 04 02 01 FB FF", "08 81 0A 05 FF 00 4D", "09"})
    EXPECT_EQ(line.poll(), answer);
  // 70000 is 0x11170, sent as 70 11 01 00. The first counter has had no value and is left out. The
  // 07 of the request comes back at the end.
  line.send("58 81 02 05 01 00 45 07");
  EXPECT_EQ(line.pollValues(), "24 01 02 05 03 02 70 11 01 00 00 07");
  // A measurand has 13 bits with sign, shifted left by three, and bit 0 means overflow. 0x1FFF is
  // 8191, the largest number that fits: F8 FF. Infinity stops there too, with the overflow bit: F9
  // FF. -5000 stops at -4096, which gives 0x8000 + 1, or 01 80.
  line.bench.setAnalog(2, 0x1FFF);
  line.bench.setAnalog(52, 1);
  EXPECT_EQ(line.pollValues(), "32 81 01 05 02 04 F8 FF");
  line.bench.setAnalog(2, -5000);
  EXPECT_EQ(line.pollValues(), "32 81 01 05 02 04 01 80");
  line.bench.setAnalog(2, INFINITY);
  EXPECT_EQ(line.pollValues(), "32 81 01 05 02 04 F9 FF");
  EXPECT_EQ(line.pollValues(), "09");
}

TEST(Buban103Slave, WhatNobodyHasHeardYetReadsNoZero) {
  Line line{
      {"1,GROUP,7,128\n3,YC,50,2,1\n,,10,,,,7,1,4,2\n,,10,,,,7,2,4,2\n2,YM,36,3,1\n,,36,3,2\n"}};
  // The value 2 is the invalid bit over a zero. Generic values and counters have no such bit here,
  // so they are left out until they are known.
  const std::string measurand = "32 01 09 05 02 01 02 00";  // it has a bit for that
  EXPECT_EQ(line.ask("07 81 09 05 FF 00 4D"), measurand);
  EXPECT_EQ(line.poll(), "08 81 0A 05 FF 00 4D");
  line.send("58 81 02 05 01 00 45 07");
  EXPECT_EQ(line.pollValues(), "09");
  // A direct read of an unknown generic value is answered with a refusal (2B) that holds no items,
  // rather than with a zero.
  line.send("15 81 2A 05 FE F4 04 01 07 02 01");
  EXPECT_EQ(line.pollValues(), "0A 81 2B 05 FE F4 04 00");
  // Now the zero is a real one and is told as 00 00. Analog 0 is still unknown, so the measurand
  // stays as it was.
  line.bench.setAnalog(2, 0);
  line.bench.setCounter(1, 3);
  EXPECT_EQ(line.ask("07 81 09 05 FF 00 4D"), measurand);
  EXPECT_EQ(line.poll(), "0A 81 09 05 FE F4 00 01 07 02 01 04 02 01 00 00");
  line.send("58 81 02 05 01 00 45 07");
  EXPECT_EQ(line.pollValues(), "24 01 02 05 03 02 03 00 00 00 00 07");
}

// Two relays at one link address, which tell one frame at a time.
TEST(Buban103Slave, ValuesThatNeverRestHoldBackNoOthers) {
  PortBench bench{{{.protocol = "bypass", .analogs = 120, .digitals = 120},
                   {.protocol = "BUBAN103",
                    .settings = "1,,,,,,,,1,5,,2,5,,relay,1,1,1,1,1,6,,relay,61,61,1,1,1,end",
                    .forwarding = true,
                    .analogs = 120,
                    .digitals = 120}},
                  {{"inf/relay.inf", Section("YC", 60, "50,2,#") + Section("YX", 60, "44,1,#")}}};
  std::set<std::string> told;  // type, device and point
  for (int round = 1; round <= 12; ++round) {
    // All analogs change in each round, so the first relay alone could fill the answers. 12 rounds
    // of two polls give 24 answers, in which each of the 120 analogs and three digitals must turn
    // up at least once.
    for (int point = 0; point < 120; ++point) bench.setAnalog(point, static_cast<float>(round));
    for (const int point : {0, 1, 90}) bench.setDigital(point, round % 2);
    for (const int poll : {0x4A, 0x4B}) {
      bench.receive(Framed(poll, 5), 1);
      bench.run(60ms);
      const std::vector<BYTE> asdu = FromHex(AsduOf(FromHex(bench.sent(1))));
      // Four bytes are the length of one entry both for measurands and for single states, and the
      // second of them is the number of the point.
      for (std::size_t at = 4; at + 4 <= asdu.size(); at += 4)
        told.insert(Format("%d %d %d", asdu[0], asdu[3], asdu[at + 1]));
    }
  }
  EXPECT_EQ(told.size(), 120U + 3);
}

TEST(Buban103Slave, OnlyMeasurandsSayThatTheirRelayIsDead) {
  Line line{{"1,YX,44,1,1\n2,YC,50,2,1\n,,10,,,,7,1,4,2\n"}};
  line.bench.setDigital(0, 1);
  line.bench.setAnalog(0, 5);
  line.bench.setAnalog(1, 5);
  EXPECT_NE(line.poll(), "09");
  line.pollValues();
  line.pollValues();
  kit::MarkInvalid(0, PNT_DI, 0, 1);
  kit::MarkInvalid(0, PNT_AI, 0, 2);
  // The last value stays and gets the invalid bit: 5 shifted by three is 0x28, and with 2 it is
  // 2A. The generic value and the state can't say it, so they send nothing.
  EXPECT_EQ(line.pollValues(), "32 81 01 05 02 01 2A 00");
  EXPECT_EQ(line.pollValues(), "09");
  EXPECT_EQ(line.poll(), "09");
}

TEST(Buban103Slave, StatesWithoutAnEventAreTold) {
  Line line{{"3,YX,1,1,1\n,,1,1,2\n,,44,1,3\n"}};
  line.bench.setDigital(1, 0);
  EXPECT_THAT(line.ask("07 81 09 05 FF 00 4D"), StartsWith("01 81 09 05 01 02 01"));
  EXPECT_EQ(line.poll(), "08 81 0A 05 FF 00 4D");  // nobody knows the others yet
  line.bench.setDigital(0, 1);
  line.bench.setDigital(2, 0);
  // States that become known after the interrogation are told without an event. Type 1 still goes
  // as an answer to it, with cause 09, and type 44 as a change, with cause 01.
  line.run(2s);
  EXPECT_THAT(line.poll(), StartsWith("01 81 09 05 01 01 02"));
  EXPECT_EQ(line.poll(), "28 01 01 05 01 03 00 00");

  // An event that leaves before its state, or comes behind it, tells it alone.
  Event(1, 1);
  EXPECT_THAT(line.poll(), StartsWith("01 81 01 05 01 02 02"));
  line.run(7s);
  // Point 1 gets the state that its event told 9 s ago, which must add nothing. Point 0 moves 2 s
  // ahead of its event, and the state has to wait for it: the EA 03 below shows that the event's
  // own time was sent.
  line.bench.setDigital(1, 1);
  line.bench.setDigital(0, 0);
  line.run(2s);
  Event(0, 0);
  line.run(7s);
  EXPECT_THAT(line.poll(), StartsWith("01 81 01 05 01 01 01 EA 03"));
  EXPECT_EQ(line.poll(), "09");

  line.bench.setDigital(1, 0);  // it tripped while its relay's line was cut
  line.run(7s);
  EXPECT_THAT(line.poll(), StartsWith("01 81 01 05 01 02 01"));
  EXPECT_EQ(line.poll(), "09");
}

// Many devices have no events, and some have them for "on" only.
TEST(Buban103Slave, AStateThatHasGoneAgainIsToldAndTheLastOneStands) {
  Line line{{"1,YX,1,1,1\n"}};
  // Holds a state for some seconds with one poll in each and collects what was told as events.
  // Character 19 is the second digit of the seventh byte, so "2" is on and "1" is off. Answers to
  // interrogations have cause 09 and don't count.
  const auto states = [&](BYTE state, int seconds) {
    std::string told;
    for (; seconds > 0; --seconds) {
      line.bench.setDigital(0, state);
      line.run(990ms);
      const std::string answer = line.poll();
      if (answer.starts_with("01 81 01")) told += answer[19];
    }
    return told;
  };
  line.bench.setDigital(0, 0);
  line.ask("07 81 09 05 FF 00 4D");
  std::string told;
  for (int pulse = 0; pulse < 4; ++pulse) {
    told += states(1, 3);
    told += states(0, 7);
  }
  EXPECT_EQ(told, "21212121");

  Event(0, 1);                    // of the last one
  // The event says on while the state that is read stays off. The event holds for at least these
  // 20 s, and within the next 20 s the state wins and "1" is told.
  EXPECT_EQ(states(0, 20), "2");  // a data concentrator's state may follow yet
  EXPECT_EQ(states(0, 20), "1");
  EXPECT_EQ(states(0, 8), "");
}

// Nothing reads its state, and its relay tells only that it comes.
TEST(Buban103Slave, ATripWithoutAnEndIsOverHalfAMinuteLater) {
  Line line{{"1,YX,1,1,1\n"}};
  line.run(90s);
  for (BYTE trip = 1; trip <= 2; ++trip) {
    // The hour differs from round to round, so that the second trip is another event and not the
    // first one again.
    const DAY_TIME time{.Year = 2024, .Month = 3, .Day = 1, .Hour = trip};
    kit::WriteEvent(0, 0, 1, time, kit::kWhenAsked, {.ends = false});
    EXPECT_THAT(line.poll(), StartsWith("01 81 01 05 01 01 02"));
    // The end is made up by the slave, since no event brings it. It must not be there after 28 s
    // and must be there after 36 s.
    line.run(28s);
    EXPECT_EQ(line.poll(), "09");
    line.run(8s);
    EXPECT_THAT(line.poll(), StartsWith("01 81 01 05 01 01 01"));
    EXPECT_EQ(line.poll(), "09");
  }
}

// It tripped once while its line was cut, and that had no event.
TEST(Buban103Slave, ATripOfARelayWithEventsIsToldOnceAlsoBehindAnOutage) {
  Line line{{"1,YX,1,1,1\n"}};
  BYTE second = 0;
  // Changes the state at once and, if asked to, sends its event in the third of eight seconds. The
  // result must be one digit either way, so a state may neither be told ahead of its event nor be
  // lost without one. The eight calls below share the seconds: the last event gets 7 * 8 + 3 = 59,
  // so more calls would leave the minute.
  const auto moves = [&](BYTE state, bool event) {
    line.bench.setDigital(0, state);
    std::string told;
    for (int i = 0; i < 8; ++i) {
      line.run(1s);
      const DAY_TIME time{.Year = 2024, .Month = 3, .Day = 1, .Hour = 8, .Min = 7, .Sec = ++second};
      if (i == 2 && event) kit::WriteEvent(0, 0, state, time, kit::kByItself);
      const std::string answer = line.poll();
      if (answer.starts_with("01 81 01")) told += answer[19];
    }
    return told;
  };
  line.bench.setDigital(0, 0);
  line.ask("07 81 09 05 FF 00 4D");
  for (const bool event : {false, true, false, true}) {
    EXPECT_EQ(moves(1, event), "2");
    EXPECT_EQ(moves(0, true), "1");
  }
}

// A data concentrator passes events on at once, and its states later.
TEST(Buban103Slave, AShortTripIsToldOnceWhenItsStateFollowsLate) {
  Line line{{"1,YX,1,1,1\n"}};
  line.bench.setDigital(0, 0);
  line.ask("07 81 09 05 FF 00 4D");
  int told = 0;
  for (int second = 0; second < 60; ++second) {
    // On at 5 s and off at 7 s. The states repeat this 10 s later, at 15 s and 17 s, and must not
    // count as a second trip.
    if (second == 5 || second == 7) Event(0, second == 5);
    line.bench.setDigital(0, second >= 15 && second < 17);
    line.run(990ms);
    told += line.poll().starts_with("01 81 01");
  }
  EXPECT_EQ(told, 2);
}

TEST(Buban103Slave, ABreakerThatHasReclosedIsNotOpenAgainWhenItsStatesFollow) {
  Line line{{"1,YX,1,1,1\n"}};
  line.bench.setDigital(0, 1);
  line.ask("07 81 09 05 FF 00 4D");
  std::string told;
  for (int second = 0; second < 60; ++second) {
    // It opens at 5 s and closes at 14 s, and the states follow 15 s behind. The open state thus
    // arrives at 20 s, when the closing has long been told, and must not be told as a new opening.
    if (second == 5 || second == 14) Event(0, second == 14);
    line.bench.setDigital(0, second < 20 || second >= 29);
    line.run(990ms);
    if (const std::string answer = line.poll(); answer.starts_with("01 81 01")) told += answer[19];
  }
  EXPECT_EQ(told, "12");
}

// Its old state may come first when it is back.
TEST(Buban103Slave, ATripThatWasMissedWhileADataConcentratorWasAwayIsToldOnce) {
  Line line{{"1,YX,1,1,1\n"}};
  line.bench.setDigital(0, 0);
  line.ask("07 81 09 05 FF 00 4D");
  kit::MarkInvalid(0, PNT_DI, 0, 1);
  Event(0, 1);
  int told = 0;
  for (int second = 0; second < 25; ++second) {
    // For 15 s the old state 0 contradicts the event. It must neither take the trip back, nor make
    // the 1 that follows look like a second one.
    kit::WriteState(0, 0, second >= 15);
    line.run(990ms);
    told += line.poll().starts_with("01 81 01");
  }
  EXPECT_EQ(told, 1);
}

// A master believes an interrogation as it does an event.
TEST(Buban103Slave, AnInterrogationShowsATripWhoseStateIsStillToFollow) {
  for (const bool follows : {true, false}) {
    Line line{{"1,YX,1,1,1\n"}};
    line.bench.setDigital(0, 0);
    line.ask("07 81 09 05 FF 00 4D");
    Event(0, 1);
    std::string told;
    for (int second = 0; second < 50; ++second) {
      // If no state ever follows, the trip is withdrawn within the 50 s, hence "21". Until then
      // interrogations have to show it as well, though the state that is read is 0.
      kit::WriteState(0, 0, follows && second >= 15);
      line.run(990ms);
      const std::string answer = second % 10 == 5 ? line.ask("07 81 09 05 FF 00 4D") : line.poll();
      // Takes events and answers to interrogations alike and notes only changes, so a single
      // answer with the old state would show up as another digit.
      if (answer.starts_with("01 81") && (told.empty() || told.back() != answer[19]))
        told += answer[19];
    }
    EXPECT_EQ(told, follows ? "2" : "21");
  }
}

TEST(Buban103Slave, TheSecondLineOfAPairTellsTheEvents) {
  const BenchPort served{.protocol = "BUBAN103",
                         .settings = ",,,,,,,,1,255,,1,5,,relay,1,1,1,1,1,end",
                         .pair = "2,3",
                         .forwarding = true};
  PortBench bench{{{.protocol = "bypass"}, served, served}, {{"inf/relay.inf", "1,YX,1,1,1\n"}}};
  // With the first line of the pair closed, the second one must take over within the 3 s, before
  // the event comes.
  bench.close(1);
  bench.run(3s);
  Event(0, 1);
  bench.receive(Framed(0x7A, 5), 2);
  bench.run(60ms);
  EXPECT_EQ(bench.sent(2), Framed(0x28, 5, "01 81 01 05 01 01 02 EA 03 07 08 00"));
}

// A short restart is no missed answer. The master would keep the old states until it interrogates.
TEST(Buban103Slave, AMasterThatGoesOnBehindAStartHearsOfIt) {
  const auto resetsCount = [](Line& line) {
    line.bench.receive(Framed(0x47, 5), kMaster);
    line.run(60ms);
    line.bench.sent(kMaster);
  };
  // The first contact after the start is either a plain poll or a reset of the count bit. Both
  // must lead to the power-on message (cause 06). Only a later reset gets the answer that belongs
  // to it, cause 03.
  for (const bool missesAnswer : {false, true}) {
    Line line{{.model = "1,YX,1,1,1\n", .known = false}};
    missesAnswer ? resetsCount(line) : void(line.pollValues());
    EXPECT_EQ(line.poll(), "05 81 06 05 FF 05 02 4C 52 2D 57 4F 52 4B 53 01 00 00 00");
    EXPECT_EQ(line.poll(), "09");
    resetsCount(line);
    EXPECT_THAT(line.poll(), StartsWith("05 81 03 05 FF 02"));
  }
}

// Its twin has told it other states meanwhile, and they aren't news.
TEST(Buban103Slave, AMasterHearsThatAFrontEndIsBack) {
  Line line{{"1,YX,1,1,1\n"}};
  line.bench.setDigital(0, 0);
  line.ask("07 81 09 05 FF 00 4D");
  EXPECT_THAT(line.poll(), StartsWith("08 81 0A"));
  // Exactly one of the two flags is set in each step: first the other unit sends, then this one
  // again.
  for (const int sender : {1, 0}) {
    for (const int unit : {0, 1}) DsDedurizuvu.FendMsg.SendTxdDataFlag[unit] = unit == sender;
    line.run(300ms);
  }
  line.bench.setDigital(0, 1);
  // "29" is no data with the mark that something urgent waits, and that is the power-on message.
  // The changed state isn't told even after 8 s. It is left to the master's next interrogation.
  EXPECT_EQ(line.pollValues(), "29");
  EXPECT_THAT(line.poll(), StartsWith("05 81 06 05 FF 05"));
  line.run(8s);
  EXPECT_EQ(line.poll(), "09");
}

// They are known when the master has asked already. Only what it was told otherwise has moved.
TEST(Buban103Slave, WhatAnInterrogationHadToLeaveOutFollowsAsItsAnswer) {
  Line line{{"2,YX,1,1,1\n,,1,1,2\n"}};
  line.bench.setDigital(0, 0);
  line.bench.setDigital(1, 0);
  const std::string interrogation = "07 81 09 05 FF 00 ";
  EXPECT_THAT(line.ask(interrogation + "4C"), StartsWith("01 81 09 05 01 01 01"));
  EXPECT_THAT(line.poll(), StartsWith("01 81 09 05 01 02 01"));
  EXPECT_THAT(line.poll(), StartsWith("08 81 0A"));
  kit::MarkInvalid(0, PNT_DI, 0, 2);
  EXPECT_THAT(line.ask(interrogation + "4D"), StartsWith("08 81 0A"));
  line.bench.setDigital(0, 0);
  line.bench.setDigital(1, 1);  // it has tripped meanwhile
  line.run(2s);
  const std::string answer = line.poll();
  // Point 0 is as the master last heard it, so it may follow as an answer, with the 4D of the
  // second interrogation at its end. Point 1 differs, and it comes later as an event with cause
  // 01.
  EXPECT_THAT(answer, AllOf(StartsWith("01 81 09 05 01 01 01"), ::testing::EndsWith(" 4D")));
  EXPECT_EQ(line.poll(), "09");
  line.run(5s);
  EXPECT_THAT(line.poll(), StartsWith("01 81 01 05 01 02 02"));
  EXPECT_EQ(line.poll(), "09");
}

TEST(Buban103Slave, LongAnswersTakeSeveralFrames) {
  Line line{{"1,GROUP,7,128,0,AB\n" + Section("YC", 40, "10,,,,7,#"), "shanghaixuji103"}};
  for (int point = 0; point < 40; ++point) line.bench.setAnalog(point, 1);
  // An entry takes 10 bytes, so 40 of them don't fit one frame: 21 (15) go first and 19 (13)
  // follow, beginning with entry 22 (16). 00 00 80 3F is 1.0 as a float.
  EXPECT_THAT(line.pollValues(),
              StartsWith("0A 81 01 05 00 FE F4 00 15 07 01 01 07 04 01 00 00 80 3F"));
  EXPECT_THAT(line.pollValues(), StartsWith("0A 81 01 05 00 FE F4 00 13 07 16"));
  line.send("15 81 2A 05 00 FE F1 04 01 07 00 01");
  // When a group is read, the count also links the frames. 95 is 21 with the top bit for more to
  // follow. 53 is 19 with the bit that alternates from frame to frame.
  EXPECT_THAT(line.pollValues(), StartsWith("0A 81 2A 05 00 FE F1 04 95 07 01"));
  EXPECT_THAT(line.pollValues(), StartsWith("0A 81 2A 05 00 FE F1 04 53 07 16"));
  EXPECT_EQ(line.ask("15 81 2A 05 00 FE F0 04 00"),
            "0A 81 2A 05 00 FE F0 04 01 07 00 0A 01 02 01 41 42");
  EXPECT_EQ(line.ask("15 81 2A 05 00 FE F4 04 01 07 63 0A"), "0A 81 2B 05 00 FE F4 04 00");
  EXPECT_THAT(line.ask("15 81 2A 05 00 FE F3 04 01 07 02 0A"),
              StartsWith("0B 81 2A 05 00 FE F3 04 07 02 02 01 07 04 01 00 00 80 3F 0A 01"));
}

TEST(Buban103Slave, ControlsReachTheirOwnBreakerOrAreRefused) {
  StartedLine line{{.model = Section("YK", 3, "20,160,#"),
                    .served = "1,GROUP,11,126\n3,YK,10,,,,11,1\n,,64,1,48\n,,20,160,3\n"}};
  // An entry that doesn't exist, an abort with nothing selected, a value of the wrong type, one
  // without its last byte, and two orders in one frame. A refusal repeats the request behind cause
  // 29.
  for (const std::string refused :
       {" 06 FE FA 09 01 0B 02 01 09 01 01 02", " 06 FE FB 09 01 0B 01 01 09 01 01 02",
        " 06 FE FA 09 01 0B 01 01 07 04 01 00 00 80 3F", " 06 FE FA 09 01 0B 01 01 09 01 01",
        " 06 FE FA 09 02 0B 01 01 09 01 01 02 0B 01 01 09 01 01 02"})
    EXPECT_EQ(line.ask("0A 81 28" + refused), "0A 81 29" + refused);
  const std::string select = " 06 FE F9 09 01 0B 01 01 09 01 01 02";
  // A selection is settled here and doesn't reach the relay. The second one is refused while the
  // first stands.
  EXPECT_EQ(line.ask("0A 81 28" + select), "0A 81 2C" + select);
  EXPECT_EQ(line.ask("0A 81 28" + select), "0A 81 29" + select);
  EXPECT_THAT(line.asked(), IsEmpty());
  const std::string execute = "0A 81 28 06 FE FA 09 01 0B 01 01 09 01 01 02";
  EXPECT_EQ(line.ask(execute), "09");
  EXPECT_THAT(line.asked(), ElementsAre("14 81 14 02 A0 01 02 01"));
  line.say("01 81 14 02 A0 01 02 00 00 00 08 01");
  EXPECT_EQ(line.poll(6), execute);
  EXPECT_EQ(line.ask("40 81 0C 05 01 30 81 07"), "40 81 14 05 01 30 81 07");
  EXPECT_EQ(line.ask("40 81 0C 05 01 30 01 08"), "09");
  EXPECT_EQ(line.ask(execute), "09");  // another one, before the relay has answered
  // Orders to the two relays run side by side, and the return number at the end goes up with each
  // one, here 02 and 03. The relay's reply bears it too.
  EXPECT_THAT(line.asked(), ElementsAre("14 81 14 01 A0 02 01 02", "14 81 14 02 A0 01 02 03"));
  line.say("01 81 14 01 A0 02 01 00 00 00 08 02");
  EXPECT_EQ(line.poll(), "40 81 14 05 01 30 01 08");
  line.run(6s);
  EXPECT_THAT(line.poll(6), StartsWith("0A 81 29"));  // no word in time

  line.send("14 81 14 05 A0 03 02 21");
  line.run(31s);
  EXPECT_THAT(line.poll(), StartsWith("01 81 15"));
  line.bench.close();
  EXPECT_THAT(line.ask("14 81 14 05 A0 03 02 22"), StartsWith("01 81 15"));
  EXPECT_THAT(line.asked(), IsEmpty());
}

// The master gives it up after some seconds, and the breaker would move behind that.
TEST(Buban103Slave, AnOrderDoesntWaitForAFaultsEvents) {
  constexpr int kEvents = 60;
  StartedLine line{{"1,YX,1,160,17\n1,YK,20,160,16\n"}};
  for (BYTE i = 0; i < kEvents; ++i) {
    const DAY_TIME time{.Year = 2024, .Month = 3, .Day = 1, .mSec = i};
    kit::WriteEvent(0, 0, i % 2, time, kit::kByItself);
  }
  int told = 0;
  // The events are 0 to 59 ms apart from the full minute, so byte 7, the low byte of the time, is
  // also their number. It shows that none is lost, repeated or out of order.
  const auto isNextEvent = [&](const std::string& answer) {
    if (!answer.starts_with("01 81 01 05 A0 11")) return false;
    EXPECT_EQ(FromHex(answer).at(7), told++);
    return true;
  };
  line.send("14 81 14 05 A0 10 02 21");
  EXPECT_TRUE(isNextEvent(line.poll()));
  EXPECT_THAT(line.asked(), ElementsAre("14 81 14 01 A0 10 02 01"));
  line.say("01 81 14 01 A0 10 02 00 00 00 08 01");
  // The relay's answer passes the 59 events that are still waiting.
  EXPECT_THAT(line.poll(), StartsWith("01 81 14 05 A0 10 02"));
  // One that gives orders in each of its cycles hears of the events all the same.
  for (int poll = 0; poll < 2 * kEvents; ++poll) {
    line.send("14 81 14 05 A0 63 02 22");
    isNextEvent(line.poll());
  }
  EXPECT_EQ(told, kEvents);
}

TEST(Buban103Slave, WritesReportWhatTheRelaySaid) {
  StartedLine line{{kSettings}};
  line.send("0A 81 28" + kWrite);
  // The relay gets FF as return number in place of the master's 09, which comes back in the answer
  // to the master.
  EXPECT_THAT(line.asked(), ElementsAre("0A 81 28 01 FE F9 FF 01 02 02 01 04 02 01 FB FF"));
  // Neither reply may end the write: this one has the right relay but is for a read, and the next
  // fits but is from relay 2.
  line.say("0A 81 2A 01 FE F1 FF 01 02 01 01 04 02 01 00 00");  // a read that was under way
  line.say("0A 81 2C 02 FE F9 FF 01 02 02 01 04 02 01 FB FF");  // the other relay
  EXPECT_EQ(line.poll(), "09");
  line.say("0A 81 2C 01 FE F9 FF 01 02 02 01 04 02 01 FB FF");
  EXPECT_EQ(line.poll(), "0A 81 2C" + kWrite);
  line.asked();
  line.send("0A 81 28 05 FE FA 09 00");
  EXPECT_THAT(line.asked(), ElementsAre("0A 81 28 01 FE FA FF 00"));
  line.say("0A 81 29 01 FE FA FF 00");
  EXPECT_EQ(line.poll(), "0A 81 29 05 FE FA 09 00");

  line.send("0A 81 28" + kWrite);
  // With no word from the relay the write is refused after about 5 s: not yet at 4.8 s, but at 5.1
  // s.
  line.run(4800ms);
  EXPECT_EQ(line.poll(), "09");
  line.run(300ms);
  EXPECT_EQ(line.poll(), "0A 81 29" + kWrite);
}

// As another gateway writes, whose operator has left a selection or whose master a write. Not
// every relay answers an abort.
TEST(Buban103Slave, AWriteRightBehindAForgetGoesItsWay) {
  const std::string forget = " 05 FE FB 09 00", execute = " 05 FE FA 09 00";
  const std::string relayForgets = "0A 81 28 01 FE FB FF 00";
  const std::string first = "01 02 01 01 04 02 01 07 00", second = "01 02 02 01 04 02 01 FB FF";
  const struct {
    bool confirmed, answersForget;
  } cases[] = {{false, true}, {true, true}, {true, false}};
  for (const auto& [confirmed, answersForget] : cases) {
    SCOPED_TRACE(Format("%d %d", confirmed, answersForget));
    StartedLine line{{kSettings}};
    if (confirmed) {
      line.send("0A 81 28 05 FE F9 09 " + first);
      line.asked();
      line.say("0A 81 2C 01 FE F9 FF " + first);
      EXPECT_EQ(line.poll(), "0A 81 2C 05 FE F9 09 " + first);
    }
    // The master doesn't wait for an answer to the first. The write must still be the last thing
    // that goes out, or the forget would cancel it at the relay.
    line.send("0A 81 28" + forget);
    line.send("0A 81 28" + kWrite);
    const Frames asked = line.asked();
    EXPECT_EQ(asked.back(), "0A 81 28 01 FE F9 FF " + second);
    // The forget goes on to the relay only if a write was confirmed there before. Otherwise there
    // is nothing to forget, and the slave refuses it itself.
    EXPECT_EQ(std::ranges::count(asked, relayForgets) != 0, confirmed);
    if (confirmed && answersForget) line.say(relayForgets);
    const std::string answer = (confirmed ? "0A 81 28" : "0A 81 29") + forget;
    // If the relay keeps silent about the forget, the master gets nothing for it yet, but the new
    // write is confirmed and executed all the same.
    EXPECT_EQ(line.poll(), answersForget ? answer : "09");
    line.say("0A 81 2C 01 FE F9 FF " + second);
    EXPECT_EQ(line.poll(), "0A 81 2C" + kWrite);
    line.send("0A 81 28" + execute);
    EXPECT_THAT(line.asked(), testing::Contains("0A 81 28 01 FE FA FF 00"));
    line.say("0A 81 28 01 FE FA FF 00");
    EXPECT_EQ(line.poll(), "0A 81 28" + execute);
  }
}

TEST(Buban103Slave, BadWritesLeaveForNoRelay) {
  StartedLine line{
      {.model = kSettings, .served = "1,GROUP,2,130\n" + Section("FIX", 71, "2,#,4,2")}};
  // Entry 47 is number 71 and 48 is one past the last. The others are two values for one setting,
  // a float that is no number (00 00 C0 7F), a second item that is cut off, 70000 for a setting of
  // two bytes, and an execute with nothing written before it.
  for (const std::string refused :
       {" 05 FE F9 09 02 02 01 01 04 01 01 05 02 47 01 04 01 01 05",  // two relays
        " 05 FE F9 09 01 02 01 01 04 01 02 05 05", " 05 FE F9 09 01 02 48 01 04 01 01 05",
        " 05 FE F9 09 01 02 01 01 07 04 01 00 00 C0 7F", " 05 FE F9 09 02 02 01 01 04 01 01 05 02",
        " 05 FE F9 09 01 02 01 01 04 04 01 70 11 01 00",  // more than the setting holds
        " 05 FE FA 09 00"})
    EXPECT_EQ(line.ask("0A 81 28" + refused), "0A 81 29" + refused);
  EXPECT_THAT(line.asked(), ::testing::Each(StartsWith("15")));  // reads
}

}  // namespace
