// What the link reports by itself: signs of life, values and events.
#include <fcntl.h>

#include <set>

#include "base/time/xtime.h"
#include "drivers/protection/hostqueue.h"
#include "link.h"
#include "point/eventqueue.h"
#include "point/pointimage.h"
#include "point/untold.h"
#include "port/netport.h"
#include "route/protection.h"

namespace {

// Checks what the link sends unasked, and its answers to requests for all values, by moving the
// bench's points, events and texts and comparing the hex text that the host receives. Values,
// Event and the helpers around them build the expected packets. Reports is the common fixture;
// those derived from it change the points, the devices behind them or the number of lines to the
// host. Time passes only in bench.run(), mostly in ticks of 30 ms, so many expectations rest on
// how much one tick may carry. Reading the output also empties it, which the tests use to drop
// what came before.
std::string Word(unsigned value) { return Dword(value).substr(6, 6); }

// A packet of values: no sync head, and 4 more in the length.
std::string Values(unsigned function, unsigned first, unsigned count, const std::string& values) {
  // The 24 are the content head's 18 bytes and the three words of 2 behind it.
  const auto size = static_cast<unsigned>(FromHex(values).size());
  return Tidy(Dword(2) + Dword(0) + Dword(24 + size + 4) + Head(0, 0, "00 00", function) + Word(0) +
              Word(first) + Word(count) + values);
}
std::string Digitals(unsigned first, unsigned count, const std::string& values) {
  return Values(39, first, count, values);
}
std::string Analogs(unsigned first, unsigned count, const std::string& values) {
  return Values(38, first, count, values);
}

class Reports : public ProtectLink {
 protected:
  using ProtectLink::ProtectLink;
  // Both units' flags are set, so it doesn't matter which of the two the test runs as. With false
  // this one is in reserve.
  static void takesOver(bool sends) {
    for (const int unit : {0, 1}) DsDedurizuvu.FendMsg.SendTxdDataFlag[unit] = sends;
  }
  // The first state of a point is no change.
  void knowAll() {
    // The bench needs the first states told and dropped here, or they would mix with the changes
    // that a test makes.
    for (int i = 0; i < 32; ++i) bench.setDigital(i, 0);
    bench.run(2s);
    toHost();
  }
};

TEST_F(Reports, SignsOfLifeKeepTheirPeriods) {
  std::vector<int> alive, status;
  const std::string kAlive = Message(240, 1), kStatus = Message(3, 1, Dword(1) + Dword(0));
  // A period ends with the first tick beyond it: 101 ticks are 3.03 s and 334 are 10.02 s. The
  // sign of life due at tick 1010 is just outside the loop.
  for (int tick = 1; tick <= 1002; ++tick) {
    bench.run(30ms);
    const std::string sent = bench.sent(kHost);
    if (sent.find(kAlive) != sent.npos) alive.push_back(tick);
    if (sent.find(kStatus) != sent.npos) status.push_back(tick);
  }
  EXPECT_THAT(alive, ::testing::ElementsAre(101, 202, 303, 404, 505, 606, 707, 808, 909));
  EXPECT_THAT(status, ::testing::ElementsAre(334, 668, 1002));
}

TEST_F(Reports, ChangesGoInRunsOfNeighbours) {
  knowAll();
  // Points count from 0 here and from 1 on the wire. 4, 5 and 6 are neighbours and share a packet
  // that begins at 5 with a count of 3, while 8 has to go alone as 9.
  for (int i : {4, 5, 6, 8}) bench.setDigital(i, 1);
  bench.setAnalog(2, 1.5F);
  bench.run(30ms);
  EXPECT_EQ(toHost(), Digitals(5, 3, "01 01 01"));
  bench.run(60ms);
  EXPECT_EQ(toHost(), Digitals(9, 1, "01"));
  bench.run(60ms);
  EXPECT_EQ(toHost(), Analogs(3, 1, "3F C0 00 00"));
  // Each change is told once, so nothing may follow.
  bench.run(300ms);
  EXPECT_EQ(toHost(), "");
}

TEST_F(Reports, PointsThatNeverRestHoldBackNoOthers) {
  knowAll();
  std::set<int> told;  // analogs
  for (int round = 1; round <= 80; ++round) {
    bench.setDigital(7, round % 2);
    // Every second point is left out so that no two are neighbours and each change needs its own
    // packet. With one packet a tick there is more to tell than the line can take.
    for (int i = 0; i < 32; i += 2) bench.setAnalog(i, static_cast<float>(round));
    bench.run(30ms);
    const std::vector<BYTE> packet = FromHex(toHost());
    // Byte 25 is the low byte of the function, at 12 + 13, and byte 33 that of the first point's
    // number. The set must end with all 16 points, so neither the restless digital nor the low
    // analogs may win each time.
    if (packet.size() > 33 && packet[25] == 38) told.insert(packet[33]);
  }
  EXPECT_THAT(told, ::testing::SizeIs(16));
}

TEST_F(Reports, AllValuesOnRequest) {
  knowAll();
  // The change is part of the answer as the last 01, and no packet of its own follows it.
  bench.setDigital(31, 1);
  bench.receive(Message(39, 0) + Message(38, 0), kHost);
  bench.run(300ms);
  std::string zeros, floats;
  for (int i = 0; i < 31; ++i) zeros += "00 ";
  for (int i = 0; i < 32; ++i) floats += Dword(0);
  EXPECT_EQ(toHost(), Digitals(1, 32, zeros + "01") + " | " + Analogs(1, 32, floats));
}

class ManyPoints : public Reports {
 protected:
  ManyPoints()
      : Reports("1,17,1,end", [](std::vector<BenchPort>& ports) {
          // The host's port needs the 1000 points as well, and without analogs a request for them
          // has nothing to send.
          for (BenchPort& port : ports) port.digitals = 1000;
          ports[1].analogs = 0;
          ports[0].setpoints = ports[1].setpoints = 0;
        }) {}
};

TEST_F(ManyPoints, APacketEndsPast1024Bytes) {
  for (int i = 0; i < 1000; ++i) bench.setDigital(i, 1);
  bench.receive(Message(38, 0) + Message(39, 0), kHost);
  bench.run(300ms);
  const auto ones = [](int count) {
    std::string text;
    while (count-- > 0) text += "01 ";
    return text;
  };
  // The heads take 12 + 24 = 36 bytes. With 988 states the packet has 1024, which isn't past the
  // limit, so one more goes in and makes 1025. The other 11 begin at 990.
  EXPECT_EQ(toHost(), Digitals(1, 989, ones(989)) + " | " + Digitals(990, 11, ones(11)));
  // Without analog points their request is over at once, and changes flow again.
  bench.setDigital(3, 0);
  bench.run(60ms);
  EXPECT_EQ(toHost(), Digitals(4, 1, "00"));
}

class PointsWithoutSource : public Reports {
 protected:
  PointsWithoutSource()
      : Reports("1,17,1,end", [](std::vector<BenchPort>& ports) {
          ports[1].points = "1,2,0,1";  // for the first of two
          ports[1].digitals = 2;
          ports[1].analogs = ports[1].counters = ports[1].controls = 0;
        }) {}
};

// Not the state of the very first point.
TEST_F(PointsWithoutSource, ReadZero) {
  // Both sources are on, so a second point that wrongly read source 0 or 1 would show 01.
  bench.setDigital(0, 1);
  bench.setDigital(1, 1);
  bench.receive(Message(39, 0), kHost);
  bench.run(300ms);
  EXPECT_EQ(toHost(), Digitals(1, 2, "01 00"));
}

// Two devices on port 1, with 20 and 12 digital points.
class Events : public Reports {
 protected:
  Events() : Reports("2,17,1,18,1,end") {
    devices[0].rtu_dinum = 20;
    devices[1].rtu_dinum = 12;
    // The link finds an event's device by counting through these points: with 20 in the first,
    // point 22 is the third of the second device.
    SioParam[kRelays].m_psVelox->rtumeasurePtr = devices;
    SioParam[kRelays].m_psVelox->rtu_num = 2;
  }
  // The array dies with this class, before the base class is torn down, so the port must not point
  // to it any longer.
  ~Events() override { SioParam[kRelays].m_psVelox->rtumeasurePtr = nullptr; }

  void happens(SOE_DEF event) {
    // The point's number is added to the milliseconds so that each event can be told by its time:
    // point 4 gets 127 and point 22 gets 145.
    event.SoeTime = {.Year = 2024,
                     .Month = 3,
                     .Day = 5,
                     .Hour = 14,
                     .Min = 7,
                     .Sec = 9,
                     .mSec = static_cast<WORD>(123 + event.iPntNo)};
    SetPntMsg(kRelays, event.iPntNo, &event, PNT_DI, PNT_SOE_TIME_EX);
  }
  // Writes straight into the host's event queue, past the points, so the events are many but
  // alike.
  void burst(int events) {
    const SOE_DEF event{.iPntNo = 4, .bStatus = 1, .u8Type = 1};
    while (events-- > 0) ProvWriteSoeData(kHost, &event);
  }
  static std::string Event(unsigned device, unsigned milliseconds, unsigned number,
                           const std::string& text) {
    // The text's length is a single byte: the last three characters of the Dword are its hex and a
    // space.
    const auto size = static_cast<unsigned>(FromHex(text).size());
    return Message(2, 0,
                   Head(0xFFFFFFFF, device, "FF FF", 19) + "07 E8 00 03 00 05 00 0E 00 07 00 09 " +
                       Dword(milliseconds) + Word(number) + Dword(size).substr(9) + text);
  }
  RTUMEASUREDEF devices[2] = {};
};

TEST_F(Events, CarryTheirDeviceNumberAndText) {
  const std::string kTrip = "B6 AF D7 F7", kBack = "BB D6 B8 B4";
  happens({.iPntNo = 4, .bStatus = 1, .u8Type = 1});
  happens({.iPntNo = 22, .bStatus = 0, .u8Type = 1});
  // Where an event brings its own function and number, they replace the point's number: 2 and 5
  // make 0x205.
  happens({.iPntNo = 0, .bStatus = 1, .u8Type = 1, .u8ProvFun = 2, .u8ProvInf = 5});
  SOE_DEF noted{.iPntNo = 1, .bStatus = 1, .u8Type = 3};
  SetText(noted.szMsgEx, "A相");
  happens(noted);
  // One event leaves each tick, in the order in which they happened, though their times are not in
  // order.
  bench.run(30ms);
  EXPECT_EQ(toHost(), Event(17, 127, 5, kTrip));
  bench.run(30ms);
  EXPECT_EQ(toHost(), Event(18, 145, 3, kBack));
  bench.run(30ms);
  EXPECT_EQ(toHost(), Event(17, 123, 0x205, kTrip));
  bench.run(30ms);
  // The added text stands between 3C and 3E, which are "<" and ">". It was given in UTF-8 and
  // leaves in GBK, so its second character takes two bytes, CF E0.
  EXPECT_EQ(toHost(), Event(17, 124, 2, kTrip + " 20 3C 41 CF E0 3E"));

  // The relative time and the fault number are written as digits in brackets: 5B 33 35 5D is [35]
  // and 5B 37 5D is [7].
  happens({.iPntNo = 5, .bStatus = 1, .u8Type = 2, .wRelativeTime = 35, .wFaultNo = 7});
  bench.run(30ms);
  EXPECT_EQ(toHost(), Event(17, 128, 6,
                            kTrip + " 20 3C CF E0 B6 D4 CA B1 BC E4 5B 33 35 5D 2C B9 CA D5 CF"
                                    "D0 F2 BA C5 5B 37 5D 3E"));
}

TEST_F(Events, HoldBackNoSignOfLife) {
  // At one a tick, 120 events outlast the 101 ticks after which the sign of life is due, so it has
  // to pass them.
  burst(120);
  bench.run(101 * 30ms);
  EXPECT_THAT(bench.sent(kHost), ::testing::HasSubstr(Message(240, 1)));
}

// 8,192 of them take four minutes.
TEST_F(Events, ABurstHoldsBackNoValues) {
  burst(400);
  bench.setAnalog(3, 9);
  bench.run(300 * 30ms);
  // Events must still be waiting, or the value could simply have come after the last of them. It
  // is point 4, one value, and 41 10 00 00 is 9.
  EXPECT_NE(ProvHaveSoeData(kHost), 0);
  EXPECT_THAT(bench.sent(kHost), ::testing::HasSubstr("00 04 00 01 41 10 00 00"));
}

TEST_F(Events, WaitForTheHost) {
  bench.close(kHost);
  // The event is kept while nobody is connected and leaves in the first tick after that.
  happens({.iPntNo = 4, .bStatus = 1, .u8Type = 1});
  bench.run(300ms);
  bench.open(kHost);
  bench.run(30ms);
  EXPECT_EQ(toHost(), Event(17, 127, 5, "B6 AF D7 F7"));
}

// Some relays tell of a trip in a text only. However many there are, they keep no answer waiting.
TEST_F(Reports, TextsOfEventsWaitForTheHostAndNothingElse) {
  const auto tell = [](DWORD function, WORD number) {
    kit::ProtectMessage text(kRelays, kit::ProtectMessage::kEveryLink, 17, function);
    // The 2 is the length of the text and is turned on its way. The number is the text itself,
    // which isn't, so it is written in the wire's order at once.
    text.body().u16le(2).u16be(number);
    text.send();
  };
  std::string all;
  const auto event = [&](WORD number) {
    tell(PROTECT_EVENT_TEXT, number);
    const std::string head = Head(kNoProtectCommand, 17, "FF FF", PROTECT_EVENT_TEXT);
    all += Message(2, 0, head + Word(2) + Word(number)) + " ";
  };
  event(1);  // it is still waiting when the connection ends
  bench.close(kHost);
  for (WORD number = 2; number <= 601; ++number) {
    // Texts up to 20 come while this unit is in reserve, and they are expected all the same.
    takesOver(number > 20);  // of two units this one has been in reserve until then
    event(number);
    // These others are told without a connection and must not turn up later, nor fill the link.
    for (const DWORD function : {PROTECT_DONE, PROTECT_RECORD, PROTECT_SETTINGS}) tell(function, 0);
    if (number % 100 == 0) bench.run(30ms);
  }
  bench.open(kHost);
  EXPECT_FALSE(LrworksProtectDataIsFull());
  event(602);
  // Two ticks are enough for 602 texts, so they don't take a tick each. Where the output was split
  // doesn't matter, but their order does.
  bench.run(60ms);
  std::string heard = toHost() + " ";
  std::erase(heard, '|');
  EXPECT_EQ(Tidy(heard), Tidy(all));
  bench.run(1s);
  EXPECT_EQ(toHost(), "");
}

// A fault makes every relay tell it. All of that comes before anything newer, but holds up no
// answer.
TEST_F(Reports, AUnitThatTakesOverTellsWhatItsTwinHasNot) {
  const auto tell = [](DWORD function, WORD number) {
    kit::ProtectMessage text(kRelays, kit::ProtectMessage::kEveryLink, 17, function);
    text.body().u16le(number);
    text.send();
  };
  const auto text = [](DWORD function, unsigned number) {
    // The number was written low byte first and passes unturned, so 1 reads 01 00, which is
    // Word(0x100).
    return Message(2, 0, Head(kNoProtectCommand, 17, "FF FF", function) + Word(number << 8));
  };
  takesOver(false);
  tell(PROTECT_RECORD, 0);
  bench.run(31s);
  // Text 0 is 31 s older than the twin's last sending and counts as told. What comes from here on
  // is what the twin may not have sent.
  TwinSentAt = TimeEx2();
  for (WORD number : {1, 2}) tell(PROTECT_RECORD, number);
  for (int i = 0; i < 600; ++i) tell(PROTECT_RECORD, 3);
  bench.run(8s);
  EXPECT_EQ(toHost(), "");
  // The older texts go first, one a tick, and text 4 has to wait behind them. The answer 5 comes
  // after text 1 has left and overtakes text 2.
  takesOver(true);
  tell(PROTECT_RECORD, 4);
  bench.run(30ms);
  tell(PROTECT_DONE, 5);
  bench.run(60ms);
  EXPECT_EQ(toHost(), text(PROTECT_RECORD, 1) + " | " + text(PROTECT_DONE, 5) + " | " +
                          text(PROTECT_RECORD, 2));
  bench.run(600 * 30ms);
  // 600 messages have 599 separators between them. Text 4 is next, in the tick after the last of
  // them.
  EXPECT_EQ(std::ranges::count(toHost(), '|'), 599);
  bench.run(30ms);
  EXPECT_EQ(toHost(), text(PROTECT_RECORD, 4));
  // The time is shared with the tests that follow, so it is put back.
  TwinSentAt = 0;
}

// Relays' drivers keep what a full link has no room for. This one is when its unit gives way.
TEST_F(Reports, InReserveNothingPilesUp) {
  protection::HostQueue relay;
  const auto tell = [&](WORD number) {
    protection::QueuedMessage text(relay, kRelays, kit::ProtectMessage::kEveryLink, 17,
                                   PROTECT_RECORD);
    text.body().u16le(number);
    text.send();
  };
  for (int i = 0; i < 200; ++i) tell(0);
  takesOver(false);
  for (int i = 0; i < 600; ++i) tell(0);
  bench.run(31s);
  TwinSentAt = TimeEx2();
  tell(0x7777);
  takesOver(true);
  // 201 ticks have room for the 200 texts from before the reserve and the marker 0x7777. Had the
  // 600 been kept as well, the marker would not be the last one heard.
  for (int tick = 0; tick < 201; ++tick) {
    relay.flush();
    bench.run(30ms);
  }
  EXPECT_THAT(toHost(), ::testing::EndsWith("77 77"));
  TwinSentAt = 0;
}

// The host may call over either of two lines, or over both.
class Pair : public Reports {
 protected:
  static constexpr int kSecond = 2;
  Pair()
      : Reports("1,17,1,end", [](std::vector<BenchPort>& ports) {
          ports[kHost].pair = "2,3";
          // The copy is made after the pair is set, so both lines belong to it. It becomes port 2,
          // which is kSecond.
          ports.push_back(ports[kHost]);
        }) {}
  static void tell(DWORD function = PROTECT_RECORD) {
    kit::ProtectMessage text(kRelays, kit::ProtectMessage::kEveryLink, 17, function);
    if (function == PROTECT_EVENT_TEXT) text.body().u16le(2);
    text.body().u16le(0x7777);
    text.send();
  }
  // What happens at a relay: a text, an event, a change and a measurand.
  void happens(int number) {
    tell();
    SOE_DEF event{.iPntNo = number, .bStatus = 1, .SoeTime = {.Year = 2024, .Sec = 9}};
    SetPntMsg(kRelays, number, &event, PNT_DI, PNT_SOE_TIME_EX);
    bench.setDigital(number, 1);
    bench.setAnalog(number, 1.5F);
    bench.run(500ms);
  }
  // How much of that a line has told.
  int told(int line) {
    const std::string all = bench.sent(line);
    int count = 0;
    // One pattern for each part of happens(): the text, the event, a count of 1 with the state 01,
    // and 1.5 as a float. A line that tells everything once scores 4.
    for (const char* part : {"77 77", "B6 AF D7 F7", "00 01 01", "3F C0 00 00"})
      for (std::size_t at = 0; (at = all.find(part, at)) != all.npos; ++at) ++count;
    return count;
  }
};

TEST_F(Pair, TheLineInUseTellsAll) {
  knowAll();
  bench.sent(kSecond);
  happens(4);
  EXPECT_EQ(told(kHost), 4);
  EXPECT_EQ(told(kSecond), 0);
  bench.close(kHost);
  happens(5);
  EXPECT_EQ(told(kSecond), 4);
  // The first line is back, but the second goes on: a line in use keeps its role until it fails.
  bench.open(kHost);
  happens(6);
  EXPECT_EQ(told(kSecond), 4);
  EXPECT_EQ(told(kHost), 0);
}

// Its connection is lost with what it was told last. Behind what is newer that would be wrong.
TEST_F(Pair, WhatOneLineHasLostLeavesOverTheOtherBeforeAnythingNewer) {
  knowAll();
  SioParam[kHost].NetType = NET_TCP_SERVER;
  SioParam[kHost].CommSock = ::open("/dev/null", O_WRONLY | O_CLOEXEC);  // it acknowledges nothing
  happens(4);
  bench.sent(kSecond);
  // Nothing was acknowledged, so all that this line was given counts as lost and has to be told
  // again.
  const std::string lost = bench.sent(kHost);
  CloseNetPort(kHost, 0, 0, 0, "test", __LINE__);
  // This change is newer than the lost one of the same point. If it came first, the host would end
  // with the old state, 01.
  bench.setDigital(4, 0);
  bench.run(90ms);
  const auto stream = [](std::string frames) {
    std::erase(frames, '|');
    return Tidy(frames);
  };
  EXPECT_EQ(stream(bench.sent(kSecond)), stream(lost + " " + Digitals(5, 1, "00")));
  bench.open(kHost);
  bench.run(1s);
  // What the second line has told in the meantime must not come again over the first.
  bench.close(kSecond);
  bench.run(1s);
  EXPECT_EQ(told(kHost), 0);
}

TEST_F(Pair, WhatWaitsBehindATakeOverGoesOnOverTheOtherLine) {
  takesOver(false);
  for (int i = 0; i < 500; ++i) tell();
  takesOver(true);
  // 3 s are 100 ticks with one text each. The other 400 need 12 s, and the second line gets 13.
  bench.run(3s);
  EXPECT_EQ(told(kHost), 100);
  bench.close(kHost);
  bench.run(13s);
  EXPECT_EQ(told(kSecond), 400);
}

TEST_F(Pair, TheFirstLineThatIsBackTellsWhatHappenedWhileBothWereDead) {
  knowAll();
  for (const int line : {kHost, kSecond}) bench.close(line);
  // Without any line these texts wait. The first line to open gets them together with the fourth,
  // and the other gets none of them again.
  for (int i = 0; i < 3; ++i) tell(PROTECT_EVENT_TEXT);
  bench.run(1s);
  bench.open(kSecond);
  tell(PROTECT_EVENT_TEXT);
  bench.run(1s);
  bench.open(kHost);
  bench.run(1s);
  EXPECT_EQ(told(kSecond), 4);
  EXPECT_EQ(told(kHost), 0);
}

TEST_F(Pair, AQuestionIsAnsweredWhereItWasAsked) {
  knowAll();
  for (const int line : {kHost, kSecond}) {
    bench.sent(line);
    // One of the two isn't the line in use and would tell nothing by itself, yet it has to answer.
    // 00 27 is the end of function 39.
    bench.receive(Message(PROTECT_ALL_DIGITALS, 0), line);
    bench.run(100ms);
    EXPECT_THAT(bench.sent(line), ::testing::HasSubstr("00 27")) << line;
  }
}

}  // namespace
