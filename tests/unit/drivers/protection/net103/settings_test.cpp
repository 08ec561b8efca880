// The protection host's commands, and settings in both directions.
#include <cstring>
#include <fstream>
#include <sstream>

#include "base/paths.h"
#include "base/text/format.h"
#include "relays.h"

namespace {

using ::testing::StartsWith;

// A value as the host writes it: a type, a length that is 00 for numbers, and a float with its
// high byte first, 3F C0 00 00 for 1.5. The relay gets the same float low byte first, 00 00 C0 3F.
// When the host is told a number, the length is left out, so it takes five bytes there and not
// six.
const std::string kOneAndAHalf = "00 00 3F C0 00 00 ", kOn = "01 00 3F 80 00 00 ";

// The first board has been read, so it may be written.
void ReadBoard(Relays& port, int relay) {
  // The relay reports setting 1 of group 2 as 5. The bench then runs, and told() throws away what
  // the host has heard of it, so that the next told() of a test starts empty.
  port.say(Format("0A 81 2A %02X FE F1 00 01 02 01 01 03 01 01 05", relay));
  port.asked();
  port.told();
}

TEST(Net103Requests, AreQueuedWholeOrRefused) {
  // The number of the first setting to write, four bytes with the high one first; the values
  // behind it go to the settings that follow. 00 00 01 01, which is 257, is refused.
  const std::string first = "00 00 00 01 ";
  const struct {
    BenchPort port;
    unsigned function;
    std::string data;
    int reply;
    Frames sent;
    // Group and CPU of the request. A CPU without a board, such as 09, is refused before anything
    // leaves for the relay.
    std::string groupAndCpu = "03 01";
  } cases[] = {
      {Net103(3), 1, "", 2, {"15 81 2A 02 FE F1 01 01 02 00 0A"}},
      {Net103(1),
       1,
       "",
       2,
       {"0A 81 28 02 FE FA 01 01 00 02 01 03 01 01 03", "15 81 2A 02 FE F1 01 01 02 00 01"}},
      {Net103(3), 1, "", 4, {}, "03 09"},
      {Si(), 1, "", 4, {}, "03 04"},
      {Net103(2),
       9,
       "",
       2,
       {"15 81 2A 01 FE F1 01 01 00 00 01", "15 81 2A 02 FE F1 01 01 00 00 01"}},
      {Net103(3), 25, "", 2, {"0A 81 28 02 FE FA 01 01 00 02 01 03 01 01 03"}},
      {Net103(3), 28, "", 4, {"14 81 14 FF FF 13 02 1E"}},
      {Net103(3), 24, "", 4, {}},
      {Net103(3), 33, "00 00 00 00 02", 4, {}},
      {Si(), 33, "00 00 00 00 02", 2, {"15 81 2A 05 FE F4 01 01 02 02 0A"}},
      // "W0105_12345_20240305_101502"
      {Si(),
       13,
       "01 1C 57 30 31 30 35 5F 31 32 33 34 35 5F 32 30 32 34 30 33 30 35 5F 31 30 31 35 30 32 00",
       4,
       {"18 81 1F 05 00 00 01 01 39 30 00"}},
      {Si(), 13, "01 1C 57 30 31 30 35 5F 31 32 33 34 35", 4, {}},

      {Net103(3),
       21,
       first + kOneAndAHalf + kOn + "03 02 41 42",
       2,
       {"0A 81 28 02 FE F9 00 03 02 01 01 07 04 01 00 00 C0 3F 02 02 01 03 01 01 01 02 03 01 01 02 "
        "01 41 42"}},
      {Net103(2),
       21,
       first + "00 00 C3 96 00 00 " + kOn + kOneAndAHalf,
       2,
       {"0A 81 28 02 FE FA 00 01 00 02 01 03 01 01 03",
        "0A 81 28 02 FE F9 00 03 02 01 01 03 02 01 2C 01 02 02 01 03 02 01 01 00 02 03 01 06 04 01 "
        "00 00 C0 3F"}},
      // 24 is a choice, 24.75 a number, and "YES" is 25.
      {Si(),
       21,
       first + "00 00 41 C0 00 00  00 00 41 C6 00 00  03 03 59 45 53",
       2,
       {"0A 81 28 05 FE F9 01 03 02 01 01 03 01 01 18 02 02 01 07 04 01 00 00 C6 41 02 03 01 04 04 "
        "01 19 00 00 00"}},
      {Si(),
       22,
       "00 00 00 03 " + kOn,
       2,
       {"0A 81 28 05 FE F9 01 01 02 03 01 04 04 01 16 00 00 00"}},
      {Net103(3),
       22,
       "00 00 00 07 00 00 40 A0 00 00",
       2,
       {"0A 81 28 02 FE F9 01 01 02 07 01 04 04 01 05 00 00 00"}},
      {Net103(3),
       22,
       "00 00 00 07 " + kOneAndAHalf,
       2,
       {"0A 81 28 02 FE F9 01 01 02 07 01 07 04 01 00 00 C0 3F"}},
      {Net103(2), 22, first + kOn, 4, {}},
      {Net103(3), 22, "00 00 01 01 " + kOn, 4, {}},
      {Si(), 21, first, 4, {}},
      {Net103(2), 21, first + kOn + "00 00 3F", 4, {}},
      {Net103(3), 21, first + kOn + "00 00 7F C0 00 00", 4, {}},
      {Net103(3), 21, first + kOn + "03 FF " + Times(255, "41 "), 4, {}},
      {Net103(3),
       21,
       "00 00 00 00 " + kOn,  // from the first one on
       2,
       {"0A 81 28 02 FE F9 00 01 02 01 01 03 01 01 01"}},
      {Net103(3), 21, first + kOn, 4, {}, "03 02"},  // never read
      {Net103(3), 21, first + kOn, 4, {}, "03 00"},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(&one - cases);
    Relays port(one.port);
    const int relay = one.port.protocol == "NET103" ? 2 : 5;
    ReadBoard(port, relay);
    EXPECT_EQ(port.request(relay, one.function, one.data, one.groupAndCpu), one.reply);
    EXPECT_EQ(port.asked(), one.sent);
    // Nobody's; busy while the write before is aborted.
    EXPECT_THAT(port.request(17, one.function, one.data), testing::AnyOf(-1, 6));
  }
}

TEST(Net103Requests, RelaysAreReadTogetherWhereverTheirAddressesBegin) {
  for (const int version : {2, 3}) {
    BenchPort config = Net103(version);
    // The whole text of a relay is searched for, since its address alone would be met elsewhere
    // first, and only its first character is replaced. 33 is 21 hex and 44 is 2C. The one request
    // for relay 44 then reads both of them.
    config.settings.replace(config.settings.find(RelayItems(1)), 1, "33");
    config.settings.replace(config.settings.find(RelayItems(2)), 1, "44");
    Relays port(config);
    EXPECT_EQ(port.request(44, 11), 2);
    EXPECT_THAT(port.asked(), ElementsAre("15 81 2A 21 FE F1 01 01 00 00 01",
                                          "15 81 2A 2C FE F1 01 01 00 00 01"));
  }
}

TEST(Net103Requests, ALongWriteIsSplitBeforeItsFrameIsFull) {
  Relays port(Net103(3));
  ReadBoard(port, 1);
  // Each 1.5 takes ten bytes: group, setting, four bytes of description and the float. The first
  // frame holds 16 hex, or 22, of them, which makes 228 bytes with the eight in front. The other 8
  // begin at setting 17 hex, or 23, and wait until the relay has confirmed the first frame.
  EXPECT_EQ(port.request(1, 21, "00 00 00 01 " + Times(30, kOneAndAHalf)), 2);
  EXPECT_THAT(port.asked(), ElementsAre(StartsWith("0A 81 28 01 FE F9 00 16 02 01")));
  port.say("0A 81 2C 01 FE F9 00 01 02 01 01 07 04 01 00 00 C0 3F");
  EXPECT_THAT(port.asked(), ElementsAre(StartsWith("0A 81 28 01 FE F9 00 08 02 17")));
}

TEST(Net103Settings, PassesFollowEachOtherAndFillTheirGaps) {
  Relays port(Net103(3));
  port.request(2, 1);
  port.asked();
  // In 01 81 the first byte is the number of the pass, and the 80 in the second says that more of
  // it follows, so no other pass may be asked yet. The 01 01 of the next reply ends it.
  port.say("0A 81 2A 02 FE F1 01 81  02 02 0A 01 01 01 49");
  EXPECT_THAT(port.asked(), IsEmpty());
  port.say("0A 81 2A 02 FE F1 01 01  02 03 0A 01 01 01 55");
  EXPECT_THAT(port.asked(), ElementsAre("15 81 2A 02 FE F1 02 01 02 00 05"));
  port.say("0A 81 2A 02 FE F1 02 02  02 01 05 03 01 02 01 01  02 03 05 03 01 02 01 01");
  EXPECT_THAT(port.asked(), ElementsAre("15 81 2A 02 FE F1 04 01 02 00 09"));
  // The host counts through without gaps. Setting 1 came without a name and is given a text that
  // ends in 31, the digit 1. In pass 05 setting 2 is missing, and it gets 2 and 3, or 40 00 00 00
  // and 40 40 00 00, between the ones of its neighbours.
  const std::string ones = Times(2, " 00 3F 80 00 00");
  EXPECT_THAT(
      port.told(),
      ElementsAre("2 FF 01 f3: 0A 00 00 00 01 03 09 B1 A3 C1 F4 B6 A8 D6 B5 31 03 01 49",
                  "2 FF 01 f3: 0A 00 00 00 03 03 01 55",
                  "2 FF 01 f3: 05 00 00 00 01" + ones + " 00 40 00 00 00 00 40 40 00 00" + ones));
}

TEST(Net103Settings, AWideGapIsToldInMessagesThatTheHostCanTake) {
  Relays port(Net103(3));
  port.request(2, 1);
  port.asked();
  port.say("0A 81 2A 02 FE F1 01 01  02 FA 03 03 01 03 01 02 03");
  port.asked();
  std::size_t next = 1;
  for (const std::string& message : port.told()) {
    // The 18 added below are the bytes that told() has cut off. The rest is one byte for the kind
    // of value, four for the number of the first setting, and 15 per setting: three numbers of
    // five bytes. All 250 settings need 3750 bytes, more than a message of 2048 can take.
    const std::vector<BYTE> data = FromHex(message.substr(message.find(':')));
    EXPECT_LE(18 + data.size(), 2048U);
    EXPECT_EQ(data[4], next);
    next += (data.size() - 5) / 15;
  }
  // One past the last setting. A gap or an overlap between two messages would already have shown
  // in the comparison with data[4].
  EXPECT_EQ(next, 251U);
}

TEST(Net103Settings, AReadingLongerThanTheLinksListArrivesWholeAndInOrder) {
  Relays port(Net103(3));
  port.request(2, 1);
  port.asked();
  Frames expected;
  for (const char* kod : {"0A", "09"}) {
    // Two passes of 200 replies arrive with no bench time between them, 400 messages for the host
    // at once. Replies 1 to 199 are marked with 81, and the last of a pass with 01.
    for (int setting = 1; setting <= 200; ++setting) {
      port.say(Format("0A 81 2A 02 FE F1 01 %s 02 %02X %s 01 01 01 41", setting < 200 ? "81" : "01",
                      setting, kod));
      expected.push_back(Format("2 FF 01 f3: %s 00 00 00 %02X 03 01 41", kod, setting));
    }
  }
  port.asked(15s);
  expected.emplace_back("2 03 01 f4:");  // the relay says no more
  EXPECT_EQ(port.told(), expected);
}

TEST(Net103Settings, TheRestOfAReadingThatWasGivenUpIsNotTheNextOnesAnswer) {
  constexpr int kTaken = 2, kBusy = 6;
  Relays port(Net103(2));
  port.request(2, 1);
  port.asked();
  port.say("0A 81 2A 02 FE F1 01 81  02 01 01 03 01 01 11");
  port.asked();
  // request() gives up the reading before, but the relay still owes the rest that its 81 has
  // announced. Were the new reading taken now, that rest would pass for its answer. So the port is
  // busy until the rest has come and has been dropped.
  EXPECT_EQ(port.request(2, 1), kBusy);
  port.say("0A 81 2A 02 FE F1 01 01  02 02 01 03 01 01 12");
  port.asked();
  EXPECT_THAT(port.told(), IsEmpty());
  EXPECT_EQ(port.request(2, 1), kTaken);
}

// The relay still tells it, but too late, and something else has been asked since.
TEST(Net103Settings, TheRestOfAReadingThatHasFailedIsToldUnderItsOwnNumbers) {
  for (const int version : {2, 3}) {
    Relays port(Net103(version));
    port.request(2, 1);
    port.asked(1200ms);
    EXPECT_THAT(port.told(), ElementsAre("2 03 01 f4:"));
    port.request(1, 9);
    port.asked();
    // Setting 3 is told as 3 and by itself: settings 1 and 2 aren't filled in, as they would be in
    // a reading, and the value isn't put down to the request for relay 1.
    port.say("0A 81 2A 02 FE F1 01 01  02 03 01 07 04 01 00 00 C0 3F");
    port.asked();
    EXPECT_THAT(port.told(), ElementsAre("2 FF 01 f3: 01 00 00 00 03 00 3F C0 00 00"));
  }
}

// Functions of the reply: 2 when the command is taken and its outcome is still to come, 4 when
// nothing more will follow, which may be a refusal, and 6 while a command about settings holds the
// port.
constexpr int kTaken = 2, kDone = 4, kBusy = 6;

// The host writes 1.5 to the third setting of relay 2 or 5, and the relay confirms it.
struct Write {
  explicit Write(const BenchPort& config)
      : port(config),
        relay(config.protocol == "NET103" ? 2 : 5),
        bare(config.settings.starts_with("2,")) {
    ReadBoard(port, relay);
    // Version 2 refuses function 22, the write of one setting. There function 21 writes from the
    // first setting on, with zeros for 1 and 2, so that the third gets its 1.5 all the same.
    const std::string zero = "00 00 00 00 00 00 ";
    EXPECT_EQ(bare ? port.request(relay, 21, "00 00 00 01 " + zero + zero + kOneAndAHalf)
                   : port.request(relay, 22, "00 00 00 03 " + kOneAndAHalf),
              kTaken);
    EXPECT_THAT(port.asked(), testing::Not(IsEmpty()));
  }
  void say(const std::string& cause, const std::string& rest) {
    port.say("0A 81 " + cause + Format(" %02X FE ", relay) + rest);
  }
  Relays port;
  int relay;
  bool bare;
};

TEST(Net103Settings, AWriteIsToldWhenItsExecutionIsAnswered) {
  const std::string set = " 02 03 01 07 04 01 00 00 C0 3F";
  // Version 3 and relay 5 execute by a number with 40 behind it, while version 2 repeats the whole
  // setting. The first two tell the host the new value, and the last only sends an f4.
  const std::tuple<BenchPort, std::string, std::string> cases[] = {
      {Net103(3), "0A 81 28 02 FE FA 03 40", "2 FF 01 f3: 01 00 00 00 03 00 3F C0 00 00"},
      {Net103(2), "0A 81 28 02 FE FA 00 01" + set, "2 FF 01 f3: 01 00 00 00 03 00 3F C0 00 00"},
      {Si(), "0A 81 28 05 FE FA 05 40", "0 00 00 f4:"},
  };
  for (const auto& [config, execution, told] : cases) {
    SCOPED_TRACE(execution);
    Write write(config);
    Relays& port = write.port;
    port.say("0A 81 01 02 FE F4 00 01 05 03 01 09 01 01 02");  // an alarm beside it
    // The confirmation comes twice, and must lead to one execution and not to two.
    write.say("2C", "F9 81 01" + set);
    write.say("2C", "F9 81 01" + set);
    EXPECT_THAT(port.asked(), ElementsAre(execution));
    EXPECT_THAT(port.told(), IsEmpty());
    // This can't be request(), which would give up the write first and so hide that the port is
    // still held.
    EXPECT_EQ(port.busyOr(write.relay, 1), kBusy);
    port.bench.run(2s);  // as long as a control may take
    write.say("28", "FA 00 00");
    EXPECT_THAT(port.asked(), IsEmpty());
    EXPECT_THAT(port.told(), ElementsAre(told));
    EXPECT_EQ(port.busyOr(write.relay, 1), kTaken);
  }
}

TEST(Net103Settings, WhatARelayHasKeptOfAFailedWriteIsReadAgain) {
  for (const bool refused : {true, false}) {
    Write write(Net103(3));
    Relays& port = write.port;
    write.say("2C", "F9 81 01 02 03 01 07 04 01 00 00 C0 3F");
    port.asked(90ms);
    if (refused) write.say("29", "FA 00 00");
    // A refusal is followed up within 300 ms, while a silent relay is waited for first. Both ways
    // lead to FB, by which the relay forgets the write, and then to a read of the values of the
    // group.
    EXPECT_THAT(port.asked(refused ? 300ms : 3200ms),
                ElementsAre(StartsWith("0A 81 28 02 FE FB"), "15 81 2A 02 FE F1 01 01 02 00 01"));
    EXPECT_THAT(port.told(), ElementsAre("2 03 01 f4:"));
    // The host has already heard that its write failed. Now it is told what the relay really
    // holds, 5 or 40 A0 00 00, and the port is free again.
    write.say("2A", "F1 01 01 02 01 01 03 01 01 05");
    port.asked();
    EXPECT_THAT(port.told(), ElementsAre("2 FF 01 f3: 01 00 00 00 01 00 40 A0 00 00"));
    EXPECT_EQ(port.busyOr(2, 1), kTaken);
  }
}

// The relay keeps what is selected with the settings that it has confirmed, and executes it all,
// whichever line of a pair that has come over.
TEST(Net103Settings, AWriteCarriesOutNoControlThatIsOnlySelected) {
  constexpr int kSelect = 1, kExecute = 2, kCancel = 3;
  for (const int line : {0, Relays::kSecondLine})
    for (BenchPort config : {Net103(3), Si()}) {
      SCOPED_TRACE(config.protocol + " writes over port " + std::to_string(line));
      config.pair = "1,3";
      Relays port(config, {config});
      // In RelayItems() the controls of a relay begin at its address * 4 - 3, so relay 2 has its
      // first breaker at 5. Relay 5 has its own at 1.
      const int relay = config.protocol == "NET103" ? 2 : 5, breaker = relay == 2 ? 5 : 1;
      port.changeTo(line);
      ReadBoard(port, relay);
      const auto orders = [&](int step) {
        port.changeTo(0);
        port.control(breaker, step, 1);
        Frames asdus = port.asked(90ms);
        if (asdus.size() == 1) port.say(asdus[0].replace(6, 2, "2C"));
        port.asked(90ms);
        port.changeTo(line);
      };
      // Takes one write to its end and returns the services it began with: FB and F9 when the
      // relay first had to forget a selection, otherwise F9 alone. The FB is answered here,
      // because a relay that leaves it open can make the write fail.
      const auto writes = [&] {
        const std::string data = "00 00 00 03 " + kOneAndAHalf;
        EXPECT_EQ(port.request(relay, 22, data), kTaken);
        Frames services;
        for (const std::string& asdu : port.asked()) services.push_back(asdu.substr(15, 2));
        if (services.size() == 2) port.say(Format("0A 81 28 %02X FE FB 00 00", relay));
        // None while it is under way.
        port.results.clear();
        orders(kSelect);
        EXPECT_THAT(port.results, ElementsAre(Format("%d no", breaker)));
        port.say(Format("0A 81 2C %02X FE F9 81 01 02 03 01 07 04 01 00 00 C0 3F", relay));
        EXPECT_THAT(port.asked(90ms),
                    ElementsAre(StartsWith(Format("0A 81 28 %02X FE FA", relay))));
        port.say(Format("0A 81 28 %02X FE FA 00 00", relay));
        port.asked();
        return services;
      };
      // The first write makes the relay forget the breaker, so the second has nothing left to
      // forget. Neither has a write that comes after the selection was executed or cancelled.
      orders(kSelect);
      EXPECT_THAT(writes(), ElementsAre("FB", "F9"));
      EXPECT_THAT(writes(), ElementsAre("F9"));
      for (const int step : {kExecute, kCancel}) {
        orders(kSelect);
        orders(step);
        EXPECT_THAT(writes(), ElementsAre("F9"));
      }
    }
}

// It would switch the relay's setting group, and ahead of that the relay forgets the breaker.
TEST(Net103Settings, AReadingLeavesASelectedBreakerToItsExecution) {
  constexpr int kSelect = 1, kExecute = 2, kCancel = 3;
  const std::string set = " 02 FE F9 00 01 0B 01 01 09 01 01 02";
  const struct {
    const char* what;
    int reply;
    // Version 1 switches the relay's setting group ahead of a reading for area 03, but not for FF.
    // Version 3 reads without a switch, so a selected breaker doesn't stand in its way.
    int version = 1;
    const char* area = "03 01";
    const char* cause = "2C";  // of the relay's word on the selection
    int next = 0;              // step of the breaker's next order
    // One second leaves the selection in force, and 11 s outlast it.
    std::chrono::seconds later{1};
  } cases[] = {
      {"it waits", kDone},
      {"the reading switches nothing", kTaken, 1, "FF 01"},
      {"nor does it ever there", kTaken, 3},
      {"the relay has refused it", kTaken, 1, "03 01", "29"},
      {"it has been executed", kTaken, 1, "03 01", "2C", kExecute},
      {"it has been cancelled", kTaken, 1, "03 01", "2C", kCancel},
      {"its time is over", kTaken, 1, "03 01", "2C", 0, 11s},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Relays port(Net103(c.version));
    port.control(5, kSelect, 1);
    EXPECT_THAT(port.asked(90ms, Relays::kNobody), testing::Contains("0A 81 28" + set));
    port.say("0A 81 " + (c.cause + set));
    if (c.next != 0) port.control(5, c.next, 1);
    for (const std::string& order : port.asked(90ms, Relays::kNobody)) port.say(order);
    port.asked(c.later);
    EXPECT_EQ(port.request(2, 1, "", c.area), c.reply);
    const auto reads = testing::Contains(StartsWith("15 81 2A 02 FE F1"));
    EXPECT_EQ(testing::Value(port.asked(), reads), c.reply == kTaken);
    EXPECT_EQ(port.request(1, 1), kTaken);  // the other relay
  }
}

// Ahead of the switch, the relay would operate the breaker with it, or forget it.
TEST(Net103Settings, ABreakerIsSelectedBehindAGroupSwitchThatWaits) {
  constexpr int kSelect = 1, kReads = 1, kReadsAnalogs = 9, kSwitches = 25;
  const std::string toGroup = "0A 81 28 02 FE FA", forget = "0A 81 28 02 FE FB";
  const std::string select = "0A 81 28 02 FE F9", other = "0A 81 28 01 FE F9";
  const struct {
    const char* what;
    int version, function;
    Frames writes;
    int breaker = 5;
    bool held = false, missing = false;
  } cases[] = {
      {"for a reading", 1, kReads, {toGroup, select}},
      {"for itself", 3, kSwitches, {toGroup, select}},
      {"behind a selection that was left", 1, kReads, {forget, toGroup, select}, 5, true},
      {"another relay's breaker waits for none that is missing",
       2,
       kSwitches,
       {other, toGroup},
       1,
       false,
       true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Relays port(Net103(c.version));
    if (c.held) {
      // After 11 s the selection no longer holds up a reading, but the relay may still have it.
      // That is why FB goes out ahead of the group switch in this case.
      port.control(5, kSelect, 1);
      port.asked(11s);
    }
    if (c.missing) {
      port.request(2, kReadsAnalogs);
      // Only relay 1 answers during these 3 s, so relay 2 counts as missing. The switch that waits
      // for it must not delay breaker 1, which belongs to relay 1.
      port.asked(3s, 1);
    }
    // An unanswered read of relay 1 occupies the line. The switch and the selection below then
    // have to wait together, and the test sees which of them leaves first.
    port.request(1, kReadsAnalogs);
    port.asked(30ms, Relays::kNobody);  // the line is busy
    EXPECT_EQ(port.request(2, c.function), kTaken);
    port.control(c.breaker, kSelect, 1);
    Frames writes;
    for (const std::string& asdu : port.asked(5s))
      if (asdu.starts_with("0A 81 28")) writes.push_back(asdu.substr(0, select.size()));
    EXPECT_EQ(writes, c.writes);
  }
}

// It has waited while the relay was told to forget the write before. Its answer may be late.
TEST(Net103Settings, AWriteForgetsAControlThatWasSelectedBehindAFailedOne) {
  constexpr int kSelect = 1;
  for (const bool late : {false, true}) {
    SCOPED_TRACE(late);
    Write write(Net103(3));
    Relays& port = write.port;
    write.say("29", "F9 00 00");
    port.control(5, kSelect, 1);
    EXPECT_THAT(port.asked(90ms, Relays::kNobody), ElementsAre(StartsWith("0A 81 28 02 FE FB")));
    write.say("28", "FB 00 00");
    EXPECT_THAT(port.asked(90ms, Relays::kNobody),
                ElementsAre("0A 81 28 02 FE F9 00 01 0B 01 01 09 01 01 02"));
    // After 5 s the selection is reported as failed, and the relay's confirmation comes too late
    // to change that. But the relay does have the breaker selected, so the next write begins with
    // FB in both cases.
    if (late) port.asked(5s, Relays::kNobody);
    write.say("2C", "F9 00 01 0B 01 01 09 01 01 02");
    EXPECT_THAT(port.results, ElementsAre(late ? "5 no" : "5 yes"));
    EXPECT_EQ(port.request(2, 22, "00 00 00 03 " + kOneAndAHalf), kTaken);
    EXPECT_THAT(port.asked(90ms, Relays::kNobody), ElementsAre(StartsWith("0A 81 28 02 FE FB")));
  }
}

// The relay has yet to say that it has carried out, or cancelled, what was selected before.
TEST(Net103Settings, AWriteForgetsAControlThatHasBeenSelectedAgain) {
  constexpr int kSelect = 1, kExecute = 2, kCancel = 3;
  const std::string set = "00 01 0B 01 01 09 01 01 02", select = "0A 81 28 02 FE F9 " + set;
  for (const int step : {kExecute, kCancel})
    for (const bool opposite : {false, true}) {  // to the new selection, which the relay refuses
      Relays port(Net103(3));
      ReadBoard(port, 2);
      port.control(5, kSelect, 1);
      EXPECT_THAT(port.asked(90ms, Relays::kNobody), ElementsAre(select));
      port.say("0A 81 2C 02 FE F9 " + set);
      port.control(5, step, 1);
      const Frames ended = port.asked(90ms, Relays::kNobody);
      port.control(5, kSelect, 1);
      if (opposite) port.control(5, kExecute, 2);
      // The answer to the old execution or cancellation arrives when the new selection has already
      // been ordered. It must not be taken for the end of the new one, or the write would leave
      // without an FB ahead of it.
      port.say(ended.at(0));
      EXPECT_EQ(port.request(2, 22, "00 00 00 03 " + kOneAndAHalf), kTaken);
      EXPECT_THAT(port.asked(90ms, Relays::kNobody), ElementsAre(select));
      port.say("0A 81 2C 02 FE F9 " + set);
      if (opposite) {
        EXPECT_EQ(port.asked(90ms, Relays::kNobody).size(), 1U);
        port.say("0A 81 29 02 FE FA 00 01 0B 01 01 09 01 01 01");
      }
      EXPECT_THAT(port.asked(90ms, Relays::kNobody), ElementsAre(StartsWith("0A 81 28 02 FE FB")));
    }
}

// It was deaf for a moment, and may still have the breaker selected. Or it is another one now,
// which doesn't say so: that fails one write.
TEST(Net103Settings, AWriteFailsWhenItsRelayDoesntSayThatItForgets) {
  constexpr int kSelect = 1;
  const std::string abort = "0A 81 28 02 FE FB", execution = "0A 81 28 02 FE FA";
  Relays port(Net103(3));
  ReadBoard(port, 2);
  // Selects breaker 5, has the relay confirm it and starts a write on top. It returns what leaves
  // once the relay has confirmed the setting: FA when the write is executed, or FB when it is
  // given up.
  const auto write = [&](bool forgets, bool late = false) {
    port.control(5, kSelect, 1);
    port.asked(90ms, Relays::kNobody);
    port.say("0A 81 2C 02 FE F9 00 01 0B 01 01 09 01 01 02");
    EXPECT_EQ(port.request(2, 22, "00 00 00 03 " + kOneAndAHalf), kTaken);
    EXPECT_THAT(port.asked(90ms, Relays::kNobody), ElementsAre(StartsWith(abort)));
    if (late) {
      port.say("0A 81 2A 02 FE F1 00 00");  // the answer to an earlier request
      EXPECT_THAT(port.asked(90ms, Relays::kNobody), IsEmpty());
    }
    if (forgets) port.say(abort + " 00 00");
    // Without an answer to the FB the setting is still sent, after a time-out. Whether the write
    // is executed shows only when the relay has confirmed that setting.
    EXPECT_THAT(port.asked(forgets ? 90ms : 3200ms, Relays::kNobody),
                ElementsAre(StartsWith("0A 81 28 02 FE F9")));
    port.say("0A 81 2C 02 FE F9 81 01 02 03 01 07 04 01 00 00 C0 3F");
    const Frames end = port.asked(90ms, Relays::kNobody);
    port.say(execution + " 00 00");
    port.asked(3200ms, Relays::kNobody);
    return end;
  };
  EXPECT_THAT(write(true), ElementsAre(StartsWith(execution)));
  EXPECT_THAT(write(true, true), ElementsAre(StartsWith(execution)));
  port.told();
  // The first silence fails the write, and the host hears of it. The second no longer does: a
  // relay that never answers FB could otherwise not be written at all.
  EXPECT_THAT(write(false), ElementsAre(StartsWith(abort)));
  EXPECT_THAT(port.told(), ElementsAre("2 03 01 f4:"));
  EXPECT_THAT(write(false), ElementsAre(StartsWith(execution)));
}

// Or it would hold up the breakers, and come into force behind what the other line has brought.
TEST(Net103Settings, AWriteEndsWithTheTurnOfItsLine) {
  constexpr int kSelect = 1;
  BenchPort config = Net103(3);
  config.pair = "1,3";
  Relays port(config, {config});
  for (const int line : {Relays::kSecondLine, 0}) {
    port.changeTo(line);
    ReadBoard(port, 2);
  }
  EXPECT_EQ(port.request(2, 22, "00 00 00 03 " + kOneAndAHalf), kTaken);
  EXPECT_THAT(port.asked(), ElementsAre(StartsWith("0A 81 28 02 FE F9")));
  SioParam[0].CurrentPort = SioParam[2].CurrentPort =
      Relays::kSecondLine;  // the first still speaks
  port.say("0A 81 2C 02 FE F9 81 01 02 03 01 07 04 01 00 00 C0 3F");
  EXPECT_THAT(port.asked(), testing::Each(StartsWith("15")));
  EXPECT_THAT(port.told(), ElementsAre("2 03 01 f4:"));
  port.changeTo(Relays::kSecondLine);
  port.control(5, kSelect, 1);
  EXPECT_THAT(port.asked(), ElementsAre(StartsWith("0A 81 28 02 FE F9 00 01 0B")));
}

TEST(Net103Settings, AHostHearsOfWhatFailsAndThePortIsFree) {
  // 3200 ms are enough for a time-out as well as for a refusal. The port is tried with busyOr(),
  // because request() would free it first and hide one that was left busy.
  const auto fails = [](Relays& port) {
    port.asked(3200ms);
    EXPECT_THAT(port.told(), ElementsAre("2 03 01 f4:"));
    EXPECT_EQ(port.busyOr(2, 1), kTaken);
  };
  {
    Write write(Net103(3));
    write.say("29", "F9 00 00");
    fails(write.port);
  }
  {
    Write write(Net103(3));
    write.port.say("0A 81 01 02 FE F4 00 01 05 03 01 09 01 01 02");
    fails(write.port);
  }
  for (const char* answer : {"", "0A 81 01 02 FE F4 00 01 05 03 01 09 01 01 02",
                             "0A 81 2B 02 FE F1 01 01 02 00", "0A 81 2B 02 FE F1 01 00"}) {
    Relays port(Net103(3));
    EXPECT_EQ(port.request(2, 1), kTaken);
    port.asked(90ms);
    if (*answer != 0) port.say(answer);
    fails(port);
  }
  Write write(Net103(3));
  write.port.bench.close();
  write.port.asked();
  EXPECT_THAT(write.port.told(), ElementsAre("2 03 01 f4:"));
}

// Its relay is off, or takes 2.5 s for each frame. The host's next command would be told as failed
// with it.
TEST(Net103Settings, ALongWriteKeepsThePortUntilItIsOver) {
  for (BenchPort config : {Net103(3), Si()})
    for (const bool off : {true, false}) {
      SCOPED_TRACE(config.protocol + (off ? ": off" : ": slow"));
      // The first board of relay 5 gets 250 settings instead of 3, so that it has room for the 240
      // values. NET103 already has 250 from RelayItems(), and find() meets nothing there.
      if (const std::size_t at = config.settings.find("feeder,3,"); at != std::string::npos)
        config.settings.replace(at, 9, "feeder,250,");
      Relays port(config);
      const int relay = config.protocol == "NET103" ? 2 : 5;
      ReadBoard(port, relay);
      ASSERT_EQ(port.request(relay, 21, "00 00 00 01 " + Times(240, kOneAndAHalf)), kTaken);
      int seconds = 0;
      // told() is read at the end of each round, because busyOr() throws away what has been sent
      // to the host before its own command. The first message ends the loop, and 100 rounds are
      // the limit.
      for (Frames told; told.empty(); told = port.told()) {
        ASSERT_LT(++seconds, 100);
        EXPECT_EQ(port.busyOr(relay, 25), kBusy) << "after " << seconds << " s";
        for (std::string& frame : port.asked(1s, Relays::kNobody)) {
          if (off) continue;
          port.asked(2500ms, Relays::kNobody);
          port.say(frame.replace(6, 2, frame.substr(15, 2) == "F9" ? "2C" : "28"));
        }
      }
      EXPECT_EQ(port.busyOr(relay, 25), kTaken);
    }
}

TEST(Net103Requests, OnlyThoseAboutSettingsKeepTheRelaysBusy) {
  Relays port(Net103(3));
  for (const unsigned function : {9, 11, 23, 25, 29, 30}) {
    EXPECT_NE(port.busyOr(2, function), kBusy) << function;
    EXPECT_EQ(port.busyOr(2, 25), kTaken) << function;
  }
}

// A setting is changed at the relay, also while the host reads the board.
TEST(Net103Settings, AChangeAtTheRelayIsToldAsItIsAndEndsNoReading) {
  for (const BenchPort& config : {Net103(2), Net103(3), Si()}) {
    SCOPED_TRACE(config.settings);
    Relays port(config);
    const int relay = config.protocol == "NET103" ? 2 : 5;
    // Settings 2 and 3 become 1.5 and 0.5. They are told in one message that begins at 2, and
    // setting 1 isn't filled in as it would be in a reading.
    const std::string change = Format(
        "0A 81 01 %02X FE F4 00 02  02 02 01 07 04 01 00 00 C0 3F  02 03 01 07 04 01 00 00 "
        "00 3F",
        relay);
    const std::string told =
        Format("%d FF 01 f3: 01 00 00 00 02 00 3F C0 00 00 00 3F 00 00 00", relay);
    port.say(change);  // and no host has asked for anything yet
    port.asked(90ms);
    EXPECT_THAT(port.told(), ElementsAre(told));
    ReadBoard(port, relay);
    EXPECT_EQ(port.request(relay, 1), kTaken);
    port.asked(90ms);
    // The change has the cause 01 and the number 00, where a reply to the reading has 2A and 01.
    // So it is passed on, but the reading stays open and the port busy until its own reply comes.
    port.say(change);
    port.asked(90ms);
    EXPECT_THAT(port.told(), ElementsAre(told));
    EXPECT_EQ(port.busyOr(relay, 1), kBusy);
    port.say(Format("0A 81 2A %02X FE F1 01 01 02 01 01 03 01 01 05", relay));
    port.asked();
    EXPECT_THAT(port.told(),
                testing::Contains(Format("%d FF 01 f3: 01 00 00 00 01 00 40 A0 00 00", relay)));
    EXPECT_EQ(port.busyOr(relay, 25), kTaken);
  }
}

TEST(Net103Settings, ARelayBeyond255IsToldByItsWholeAddress) {
  BenchPort config = Net103(3);
  // Relay 2 becomes 261, or 01 05 hex. The ASDU has room only for the 05, while the head of the
  // packet carries both bytes. say() would take the address from the ASDU, so the frames below go
  // through packet() with the whole one.
  config.settings.replace(config.settings.find(",2,11,2,"), 2, ",261");
  Relays port(config);
  EXPECT_EQ(port.request(261, 1), kTaken);
  port.asked(90ms);
  port.bench.receive(port.packet(261, "0A 81 2A 05 FE F1 01 01  02 01 0A 01 01 01 49"));
  port.bench.receive(port.packet(261, "0A 81 01 05 FE F4 00 01  00 02 01 03 01 01 03"));
  port.asked(90ms);
  EXPECT_THAT(port.told(), ElementsAre("261 FF 01 f3: 0A 00 00 00 01 03 01 49",
                                       "361 03 01 f8:", "361 03 01 f4:"));
}

TEST(Net103Settings, ABoardOf200IsReadInOneFrameAndWritten) {
  Relays port(Net103(5));
  std::string board = "0A 81 2A 02 FE F1 00 C8";
  // 200 entries of ten bytes and the eight in front make 2008. The count C8 has the bit 80 set,
  // which marks more to follow in the tests above; here it is part of the number.
  for (int entry = 1; entry <= 200; ++entry)
    board += Format(" 02 %02X 01 07 04 01 00 00 80 3F", entry);
  port.say(board);
  EXPECT_EQ(port.request(2, 21, "00 00 00 01 " + kOneAndAHalf), kTaken);
}

// The relay checks them. Host and relay: 30, 26.5, a choice or a switch.
TEST(Net103Settings, AreWrittenInTheTypeThatTheRelayHasTold) {
  const std::string thirty = "00 00 41 F0 00 00 ";
  for (const BenchPort& config : {Net103(2), Net103(3), Si()}) {
    SCOPED_TRACE(config.settings);
    Relays port(config);
    const int relay = config.protocol == "NET103" ? 2 : 5;
    // Setting 1 is told as a float, setting 2 as a number of two bytes and setting 3 as one byte
    // of type 0A. The host sends floats for all of them, and they leave as 00 00 F0 41, 1E 00 and
    // 01.
    port.say(
        Format("0A 81 2A %02X FE F1 00 03  02 01 01 07 04 01 00 00 C0 3F  02 02 01 03 02 01 "
               "07 00  02 03 01 0A 01 01 00",
               relay));
    port.asked();
    EXPECT_EQ(port.request(relay, 21, "00 00 00 01 " + thirty + thirty + kOn, "FF 01"), kTaken);
    EXPECT_THAT(port.asked(90ms),
                ElementsAre(testing::EndsWith(
                    " 03 02 01 01 07 04 01 00 00 F0 41 02 02 01 03 02 01 1E 00 02 03 01 0A 01 01 "
                    "01")));
  }
}

TEST(Net103Settings, OneToldAsAMeasurandIsWrittenAsANumber) {
  Relays port(Net103(3));
  port.say("0A 81 2A 02 FE F1 00 01  02 01 01 0C 02 01 50 00");
  port.asked();
  EXPECT_EQ(port.request(2, 21, "00 00 00 01 00 00 41 F0 00 00"), kTaken);
  EXPECT_THAT(port.asked(90ms),
              ElementsAre("0A 81 28 02 FE F9 00 01 02 01 01 07 04 01 00 00 F0 41"));
}

TEST(Net103Settings, AConfirmedSwitchOfTheSettingGroupIsExecuted) {
  for (const bool confirmed : {true, false}) {
    Relays port(Net103(3));
    // The request by itself sends nothing to the relay. Only the 2C of the next line leads to FA
    // with the same item, and to messages for the host under the address 100 + 2.
    port.request(2, 23);
    port.say(std::string("0A 81 ") + (confirmed ? "2C" : "29") +
             " 02 FE F9 00 01 00 02 01 03 01 01 03");
    EXPECT_EQ(port.asked(),
              confirmed ? Frames{"0A 81 28 02 FE FA 00 01 00 02 01 03 01 01 03"} : Frames{});
    EXPECT_EQ(port.told(), confirmed ? (Frames{"102 03 01 f8:", "102 03 01 f4:"}) : Frames{});
  }
}

TEST(SiSettings, OneSettingIsReadThroughAllPasses) {
  Relays port(Si());
  port.request(5, 33, "00 00 00 00 02");
  port.asked();
  port.say("0A 81 2A 05 FE F4 01 01  02 02 03 03 01 03 01 01 01");
  EXPECT_THAT(port.asked(), ElementsAre("15 81 2A 05 FE F4 02 01 02 02 01"));
  port.told();
  port.say("0A 81 2A 05 FE F4 02 01  02 02 01 04 02 01 56 32");
  port.asked();
  EXPECT_THAT(port.told(),
              ElementsAre("5 FF 01 f33: 01 00 00 00 02 03 06 CE DE D3 B0 CF EC", "0 00 00 f4:"));
}

TEST(SiSettings, TheGroupsOwnNameIsNoSettings) {
  Relays port(Si());
  port.request(5, 1);
  port.asked();
  port.say("0A 81 2A 05 FE F1 01 02  02 00 0A 01 01 01 47  02 01 0A 01 01 01 41");
  port.asked();
  EXPECT_THAT(port.told(), ElementsAre("5 FF 01 f3: 0A 00 00 00 01 03 01 41"));
}

TEST(SiSettings, ReadingsGoOnPastLostRepliesAndBoardsWithoutAGroup) {
  Relays port(Si("0,0,0,0,0,0,0,0", 30));
  const std::string first = "15 81 2A 05 FE F1 01 01 02 00 0A",
                    third = "15 81 2A 05 FE F1 01 01 03 00 0A";
  // No settings come back for this first reading, and the next turn still goes on to group 3. The
  // board of group 0 that lies between them is left out.
  EXPECT_THAT(port.asked(35s), ElementsAre(first));
  EXPECT_THAT(port.asked(30s), ElementsAre(third));
  EXPECT_THAT(port.asked(6s), ElementsAre(first));
  port.say("0A 81 2A 05 FE F1 00 01 02 01 01 03 01 01 05");
  EXPECT_THAT(port.asked(), ElementsAre(third));
}

// What the gateway reads by itself is another board than the host's.
TEST(SiSettings, AHostsReadingIsAnsweredWithItsOwnBoard) {
  Relays port(Si("0,0,0,0,0,0,0,0", 30));
  EXPECT_THAT(port.asked(35s), ElementsAre("15 81 2A 05 FE F1 01 01 02 00 0A"));
  // CPU 03 is the board in group 3. The command is taken while the gateway's own reading of group
  // 2 is open, but its order leaves only when that reading has ended.
  EXPECT_EQ(port.busyOr(5, 1, "", "03 03"), kTaken);
  port.say("0A 81 2A 05 FE F1 01 01  02 03 01 07 04 01 00 00 C0 3F");  // and its last pass
  EXPECT_THAT(port.asked(), ElementsAre("15 81 2A 05 FE F1 01 01 03 00 0A"));
  EXPECT_THAT(port.told(), IsEmpty());
  port.say("0A 81 2A 05 FE F1 01 01  03 01 01 07 04 01 00 00 C0 3F");
  port.asked();
  EXPECT_THAT(port.told(), ElementsAre("5 FF 03 f3: 01 00 00 00 01 00 3F C0 00 00", "0 00 00 f4:"));
}

TEST(SiSettings, AWriteKeepsTheRelayWhenTheGatewaysOwnReadingEnds) {
  Relays port(Si("0,0,0,0,0,0,0,0", 30));
  const auto write = [&port] {
    port.told();
    return port.busyOr(5, 22, "00 00 00 03 " + kOneAndAHalf);
  };
  EXPECT_THAT(port.asked(35s), ElementsAre("15 81 2A 05 FE F1 01 01 02 00 0A"));
  port.say("0A 81 2A 05 FE F1 01 01  02 03 0A 01 01 01 55");
  EXPECT_EQ(write(), kTaken);
  port.asked(1s);
  // The gateway's own reading ends while the host's write is under way. The port must stay busy,
  // since only the end of the write itself may free it.
  port.say("0A 81 2A 05 FE F1 01 01  02 03 01 07 04 01 00 00 00 00");  // its last pass
  EXPECT_EQ(write(), kBusy);
  port.say("0A 81 2C 05 FE F9 01 01  02 03 01 07 04 01 00 00 C0 3F");
  EXPECT_THAT(port.asked(), testing::Contains("0A 81 28 05 FE FA 05 40"));
  port.say("0A 81 28 05 FE FA 05 00");
  EXPECT_EQ(write(), kTaken);
}

std::string Table(const char* kind, int board = 1) {
  std::ostringstream text;
  // A table that doesn't exist gives an empty text, and a test below uses that to show that no
  // change was noted.
  text << std::ifstream(FilePath(Format("/opt/port001_a_b_fixgroup%d_Settings%s.csv", board, kind)))
              .rdbuf();
  return text.str();
}

void NameSettings() {
  SIO_PARAM_VELOX_DEF& tables = *SioParam[0].m_psVelox;
  tables.m_pStrDeviceName[0] = strdup("a/b");
  for (int i = 0; i < tables.FixNum; ++i)
    SetText(static_cast<FIX_DEF*>(tables.FixPtr)[i].name, Format("s%d", i + 1));
  // Tables count as stale unless they are younger than the configuration.
  std::filesystem::remove(FilePath(paths::kArchive));
  std::filesystem::create_symlink("/bin/sh", FilePath(paths::kArchive));
}

// Three boards of three settings each. 22 A is a current, and no switch.
TEST(SiSettings, EachBoardsTableHasItsOwnNames) {
  // With nine names the first setting of the third board is number 3 + 3 + 1 = 7. With only three,
  // the names of the first board serve the third as well, and it is s1.
  for (const auto& [points, name] : {std::pair{9, "s7"}, {3, "s1"}}) {
    BenchPort config = Si();
    config.fixes = points;
    Relays port(config);
    NameSettings();
    port.say("0A 81 2A 05 FE F1 00 01  03 01 09 01 01 01 41");
    port.say("0A 81 2A 05 FE F1 00 01  03 01 01 07 04 01 00 00 B0 41");
    EXPECT_EQ(Table("Value", 3), Format("Setting name,value\r\n%s,22A\r\n", name));
  }
}

TEST(SiSettings, OfOneNameOrNoneHaveLinesOfTheirOwn) {
  Relays port(Si());
  NameSettings();
  for (const auto& [point, name] : {std::pair{0, "delay"}, {1, "delay"}, {2, ""}})
    SetText(static_cast<FIX_DEF*>(SioParam[0].m_psVelox->FixPtr)[point].name, name);
  // The same values are told twice. The second time must neither add lines to the table nor count
  // as a change.
  for (int time = 0; time < 2; ++time)
    port.say(
        "0A 81 2A 05 FE F1 00 03  02 01 01 07 04 01 00 00 80 3F  02 02 01 07 04 01 00 00 00 40  "
        "02 03 01 07 04 01 00 00 40 40");
  EXPECT_EQ(Table("Value"), "Setting name,value\r\ndelay,1\r\ndelay (2),2\r\nsetting 3,3\r\n");
  EXPECT_EQ(Table("Change"), "");
}

TEST(SiSettings, TablesHoldValuesAndChanges) {
  Relays port(Si());
  NameSettings();

  port.say("0A 81 2A 05 FE F1 00 01  02 01 09 01 02 01 6B 41");
  port.say(
      "0A 81 2A 05 FE F1 00 03  02 01 01 07 04 01 00 00 C0 3F  02 02 01 04 01 01 16  02 03 01 04 "
      "02 01 E4 30");
  EXPECT_EQ(Table("Value"), "Setting name,value\r\ns1,1.5kA\r\ns2,close\r\ns3,Non-Directional\r\n");
  // The text is an a, a comma, a line feed and a b. The table shows ab, without the two characters
  // that would break up its columns and lines.
  EXPECT_EQ(port.request(5, 22, "00 00 00 03 03 04 61 2C 0A 62"), kTaken);
  port.asked();
  port.say("0A 81 2C 05 FE F9 00 01  02 03 01 01 04 01 61 2C 0A 62");
  port.asked();
  port.say("0A 81 28 05 FE FA 05 00");
  EXPECT_EQ(Table("Change"), "Setting name,Old value,New value\r\ns3,Non-Directional,ab\r\n");
}

}  // namespace
