// An outstation of address 1 and a scripted master, 1024. Port 0 owns the points.
#include <numeric>

#include "base/time/xtime.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "line.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"

namespace {

constexpr BYTE kMaster = 0xC4;

void Event(int port, int point, BYTE status, int second) {
  DI_DEF record{};
  record.DiState = 1;
  record.Status = status;
  record.SoeTime[status] = {
      .Year = 2024, .Month = 3, .Day = 1, .Hour = 8, .Sec = static_cast<BYTE>(second)};
  SetPntMsg(port, point, &record, PNT_DI, PNT_SOE_TIME);
}

struct Outstation : PortBench {
  explicit Outstation(int version = 0, int analogs = 3, int digitals = 10, PeerItems peer = {},
                      BenchPort forwarding = {})
      : PortBench(std::vector<BenchPort>{
            {.protocol = "bypass", .analogs = analogs, .digitals = digitals, .counters = 2},
            complete(forwarding, version, analogs, digitals, peer)}) {}

  static BenchPort complete(BenchPort port, int version, int analogs, int digitals,
                            PeerItems peer) {
    peer.address = 1024;
    peer.version = version;
    port.protocol = "DNP3.0";
    port.settings = Settings(1, {peer});
    port.forwarding = true;
    port.analogs = analogs;
    port.digitals = digitals;
    port.counters = 2;
    return port;
  }
  // A request with its sequence, and what it is answered.
  std::string ask(std::string_view request) {
    line.say(request);
    run(300ms);
    return line.heard();
  }
  // Until nothing is left to tell.
  void drain() {
    ask("C1 01 3C 02 06 3C 03 06");
    line.say("C1 00");
  }
  void event(int point, BYTE status, int second) { Event(0, point, status, second); }

  Dnp3Line line{*this, 1, 1024, 1, kMaster};
};

}  // namespace

TEST(Dnp3Outstation, AnswersTheLink) {
  Outstation outstation;
  const std::pair<BYTE, const char*> cases[] = {
      {0xC0, "link 00"},                     // reset
      {0xC1, "link 00"}, {0xD2, "link 00"},  // test
      {0xC9, "link 0B"},                     // status
      {0xC6, ""},                            // no such function
      {0x80, ""},                            // an answer to nothing
  };
  for (const auto& [control, answer] : cases) {
    outstation.line.link(control);
    outstation.run(30ms);
    EXPECT_EQ(outstation.line.heard(), answer) << int{control};
  }
  // Confirmed user data: an acknowledgement, then the answer.
  Dnp3Line confirmed(outstation, 1, 1024, 1, 0xD3);
  confirmed.say("C0 01 50 01 06");
  outstation.run(60ms);
  EXPECT_EQ(outstation.line.heard(), "link 00 | C0 81 00 10");
}

TEST(Dnp3Outstation, ServesItsTables) {
  Outstation outstation;
  static_cast<PROV_AI_PNT*>(SioParam[1].m_psVelox->AiPtr)[0].fFactor = 10;
  outstation.setAnalog(0, 2.66f);
  outstation.setAnalog(1, 40000);
  outstation.setDigital(1, 1);
  outstation.setDigital(9, 1);
  outstation.setCounter(1, 70000);
  outstation.drain();

  const struct {
    const char* request;
    const char* response;  // objects; empty: none
    const char* indications = "00 00";
  } cases[] = {
      // Multiplied, then rounded; beyond 16 bits it stops, and says so; the third was never valid.
      {"1E 02 06", "1E 02 01 00 00 02 00 01 1B 00 21 FF 7F 04 00 00"},
      {"1E 00 06", "1E 02 01 00 00 02 00 01 1B 00 21 FF 7F 04 00 00"},
      {"1E 04 06", "1E 04 01 00 00 02 00 1B 00 FF 7F 00 00"},
      {"1E 01 06", "", "00 02"},
      {"01 01 06", "01 01 01 00 00 09 00 02 02"},
      {"01 02 00 08 0A", "01 02 01 08 00 0A 00 04 81 00"},  // beyond the table: offline
      {"01 02 17 02 09 01", "01 02 01 09 00 09 00 81 01 02 01 01 00 01 00 81"},
      {"14 00 06", "14 01 01 00 00 01 00 04 00 00 00 00 01 70 11 01 00"},
      {"14 06 06", "14 06 01 00 00 01 00 00 00 70 11"},
      {"14 03 06", "", "00 02"},
      {"01 00 00 01 02", "01 02 01 01 00 02 00 81 04"},
      {"3C 01 06",
       "1E 02 01 00 00 02 00 01 1B 00 21 FF 7F 04 00 00 "
       "01 02 01 00 00 09 00 04 81 04 04 04 04 04 04 04 81"},
      // Several headers have one response, which also tells of the one that isn't served.
      {"1E 04 00 00 00 28 01 06 01 01 06", "1E 04 01 00 00 00 00 1B 00 01 01 01 00 00 09 00 02 02",
       "00 02"},
      {"3C 05 06", "", "00 02"},
      {"50 01 00 07 07", "", "00 10"},
      {"28 01 06", "", "00 02"},
  };
  for (const auto& row : cases) {
    const std::string objects = *row.response ? std::string(" ") + row.response : "";
    EXPECT_EQ(outstation.ask(std::string("C3 01 ") + row.request),
              (objects.empty() ? "C3 81 " : "E3 81 ") + (row.indications + objects))
        << row.request;
  }
}

TEST(Dnp3Outstation, AResponseBearsTheNumberOfItsRequest) {
  const std::pair<const char*, const char*> cases[] = {
      {"C7 15 3C 02 06 3C 03 06 3C 04 06", "C7 81 00 00"},  // no unsolicited responses
      {"C2 14 3C 02 06 3C 03 06 3C 04 06", "C2 81 00 00"},
      {"CF 02 50 01 00 07 07 00", "CF 81 00 00"},     // the restart is noted
      {"C4 02 22 01 17 01 00 05 00", "C4 81 00 02"},  // a dead band isn't taken
      {"C5 02 0A 02 17 01 00 81", "C5 81 00 02"},     // nor an output
      {"C6 02 32 01 07 01 10 AB", "C6 81 00 10"},     // half a time
      {"C9 01 1E 04 00 01 01", "E9 81 00 00 1E 04 01 01 00 01 00 00 00"},
      {"C9 01 3C 04 06", "C9 81 00 00"},
      {"C1 07 14 00 06", "C1 81 00 10"},
      {"CC 17", "EC 81 00 00 34 02 08 01 00 90 01"},
      {"C0 16 3C 02 06", "C0 81 00 10"},
      {"C8 01 1E 04 06 1E 04 0A 00", "C8 81 00 10"},  // no such qualifier
      {"C7 0F", "C7 81 00 01"},                       // no such function
      {"C7 63", "C7 81 00 01"},
      {"C7 08 14 00 06", ""},  // these want no answer
      {"C7 0A 14 00 06", ""},
      {"C7 0C 32 02 07 01 00 00 00 00 00 00 00 00 00 00 14 00 06", ""},
  };
  for (const int version : {0, 1, 2}) {
    Outstation outstation(version);
    for (const auto& [request, response] : cases)
      EXPECT_EQ(outstation.ask(request), response) << request << ", version " << version;
  }
}

TEST(Dnp3Outstation, Version2HasItsHabits) {
  Outstation second(2);
  second.setAnalog(0, -40000);
  EXPECT_EQ(second.ask("C9 14 3C 03 06"), "E9 81 00 00 20 02 28 01 00 00 00 21 01 80");
}

TEST(Dnp3Outstation, TheIntegrityPollTellsChangesAndThenEverything) {
  Outstation outstation(0, 2, 3);
  outstation.setDigital(1, 1);
  outstation.setAnalog(1, 5);
  EXPECT_EQ(outstation.ask("C0 14 3C 02 06 3C 03 06"), "C0 81 06 00") << "this takes none away";
  EXPECT_EQ(outstation.ask("C1 01 3C 02 06 3C 03 06 3C 04 06 3C 01 06"),
            "E1 81 00 00 02 01 28 01 00 01 00 81 20 02 28 01 00 01 00 01 05 00 "
            "1E 02 01 00 00 01 00 04 00 00 01 05 00 01 02 01 00 00 02 00 04 81 04");
  outstation.line.say("C1 00");
  // Events are told behind another header's objects, too.
  outstation.event(2, 1, 5);
  EXPECT_EQ(outstation.ask("C2 01 1E 04 00 01 01 3C 02 06"),
            "E2 81 00 00 1E 04 01 01 00 01 00 05 00 02 02 28 01 00 02 00 81 88 0B 07 F9 8D 01");
}

// A relay tells the time of day only. On a board whose clock begins in 1970, what it has kept
// through a power cut is of the day before.
TEST(Dnp3Outstation, ATripFromBeforeTheFirstTimeIsTold) {
  Outstation outstation;
  outstation.drain();
  DI_DEF trip{};
  trip.DiState = trip.Status = 1;
  trip.SoeTime[1] = {.Year = 1969, .Month = 12, .Day = 31, .Hour = 23, .Min = 50};
  SetPntMsg(0, 4, &trip, PNT_DI, PNT_SOE_TIME);
  EXPECT_EQ(outstation.ask("C3 01 3C 02 06"),
            "E3 81 00 00 02 02 28 01 00 04 00 81 01 00 00 00 00 00");
}

TEST(Dnp3Outstation, NoRequestFillsTheMemory) {
  Outstation outstation;
  std::string request = "C0 01";
  for (int i = 0; i < 500; ++i) request += " 14 01 01 00 00 FF FF";
  EXPECT_EQ(outstation.ask(request).substr(0, 11), "A0 81 00 04");
}

TEST(Dnp3Outstation, ChangesAndEventsAreHeldUntilConfirmed) {
  Outstation outstation;
  outstation.setDigital(3, 0);
  outstation.drain();
  outstation.setDigital(3, 1);
  outstation.event(4, 1, 5);
  outstation.event(4, 0, 6);
  outstation.event(4, 1, 7);
  const auto read = [&] { return outstation.ask("C3 01 3C 02 06"); };
  const auto confirm = [&] { outstation.line.say("C3 00"); };
  // A port that was marked though no point has changed doesn't indicate that for ever.
  SioParam[1].m_psVelox->AiChange = 1;
  EXPECT_EQ(outstation.ask("C3 01 3C 03 06"), "C3 81 02 00");
  const std::string change = "E3 81 02 00 02 01 28 01 00 03 00 81";
  EXPECT_EQ(read(), change);
  EXPECT_EQ(read(), change) << "the master asks again: it didn't get it";
  confirm();
  // 08:00:05, :06 and :07 of 1 March 2024, in milliseconds.
  const std::string events =
      "E3 81 00 00 02 02 28 03 00 04 00 81 88 0B 07 F9 8D 01 04 00 01 70 0F 07 F9 8D 01 "
      "04 00 81 58 13 07 F9 8D 01";
  EXPECT_EQ(read(), events);
  outstation.event(5, 1, 8);
  const std::string more = read();
  EXPECT_EQ(more.substr(0, 35), "E3 81 00 00 02 02 28 04 00 04 00 81")
      << "the old ones and the new one";
  confirm();
  EXPECT_EQ(read(), "C3 81 00 00");
}

// Most masters read everything once, and then what has changed.
TEST(Dnp3Outstation, ALostDeviceIsAChange) {
  Outstation outstation;
  outstation.setAnalog(1, 5);
  outstation.setDigital(3, 1);
  outstation.run(61s);  // the other points are told as invalid, once
  outstation.drain();
  const auto changes = [&] {
    const std::string told = outstation.ask("C3 01 3C 02 06 3C 03 06");
    outstation.line.say("C3 00");
    return told;
  };
  EXPECT_EQ(changes(), "C3 81 00 00");
  kit::MarkInvalid(0, PNT_AI, 0, 3);
  kit::MarkInvalid(0, PNT_DI, 0, 10);
  EXPECT_EQ(changes(), "E3 81 00 00 02 01 28 01 00 03 00 84 20 02 28 01 00 01 00 04 05 00");
  kit::WriteValue(0, PNT_AI, 1, 5);
  kit::WriteState(0, 3, 1);
  EXPECT_EQ(changes(), "E3 81 00 00 02 01 28 01 00 03 00 81 20 02 28 01 00 01 00 01 05 00");
}

// What never rests mustn't hide what stands behind it.
TEST(Dnp3Outstation, EveryChangeIsToldWithTheNextRead) {
  constexpr int kPoints = 2000;
  Outstation outstation(0, kPoints);
  outstation.drain();
  for (int i = 0; i < kPoints; ++i) outstation.setAnalog(i, 7);
  std::vector<int> told(kPoints);
  outstation.line.say("C4 01 3C 03 06");
  for (bool last = false; !last;) {
    outstation.run(300ms);
    const auto all = outstation.line.fragments();
    ASSERT_EQ(all.size(), 1u);
    ByteReader in(all[0].data() + 1, all[0].size() - 1);
    const BYTE control = in.u8();
    last = (control & 0x40) != 0;
    in.skip(6);  // function, indications, header
    for (int left = in.u16le(); left > 0; --left) {
      ++told.at(in.u16le());
      in.skip(3);
    }
    EXPECT_TRUE(in.ok() && in.left() == 0);
    outstation.line.say(std::vector<BYTE>{static_cast<BYTE>(0xC0 | (control & 0x0F)), 0});
  }
  EXPECT_EQ(std::ranges::count(told, 1), kPoints);
  EXPECT_EQ(outstation.ask("C5 01 3C 03 06"), "C5 81 00 00");
}

TEST(Dnp3Outstation, AContactThatNeverRestsHoldsBackNoEvents) {
  Outstation outstation;
  outstation.setDigital(3, 0);
  outstation.drain();
  outstation.event(4, 1, 5);
  int events = 0;
  for (int i = 0; i < 4; ++i) {
    outstation.setDigital(3, (i + 1) % 2);
    const std::string answer = outstation.ask("C3 01 3C 02 06");
    outstation.line.say("C3 00");
    EXPECT_NE(answer.find("02 01 28 01 00 03 00"), std::string::npos) << answer;
    if (answer.find("02 02 28 01 00 04 00 81") != std::string::npos) ++events;
  }
  EXPECT_EQ(events, 1);
}

// A master believes the last thing that it hears, and changes are told before older events.
TEST(Dnp3Outstation, AnOlderEventIsNotTheLastWord) {
  const struct {
    const char* when;
    void (*happens)();  // behind the event that tells that the breaker has closed
    const char* flags;  // of its state from then on
    bool again;
  } cases[] = {
      {"it stays closed", [] { kit::WriteState(0, 3, 1); }, "81", false},
      {"its relay dies", [] { kit::MarkInvalid(0, PNT_DI, 3, 1); }, "04", true},
      {"it is open again, without an event",
       [] {
         kit::WriteState(0, 3, 1);
         kit::WriteState(0, 3, 0);
       },
       "01", true},
  };
  for (const auto& row : cases) {
    Outstation outstation;
    outstation.setDigital(3, 0);
    outstation.drain();
    outstation.event(3, 1, 5);
    row.happens();
    const auto read = [&] {
      const std::string answer = outstation.ask("C3 01 3C 02 06");
      outstation.line.say("C3 00");
      return answer.size() < 12 ? answer : answer.substr(12);
    };
    const std::string state = std::string("02 01 28 01 00 03 00 ") + row.flags;
    const std::string event = "02 02 28 01 00 03 00 81 88 0B 07 F9 8D 01";
    EXPECT_EQ(read(), state) << row.when;
    EXPECT_EQ(read(), row.again ? event + " " + state : event) << row.when;
    EXPECT_EQ(read(), "C3 81 00 00") << row.when;
  }
}

// Some relays have events for "on" only, and tell them when the state has gone again.
TEST(Dnp3Outstation, AfterAnEventThatComesLateTheMasterHearsTheStateAgain) {
  Outstation outstation;
  outstation.setDigital(3, 0);
  outstation.run(2min);  // behind a start, it hears of all points without a value
  outstation.drain();
  const auto read = [&] {
    const std::string answer = outstation.ask("C3 01 3C 02 06");
    outstation.line.say("C3 00");
    return answer.size() < 24 ? "" : answer.substr(12, 2) + answer.substr(32, 3);
  };
  const auto isRead = [&](BYTE state, std::chrono::seconds time) {
    for (; time > 0s; time -= 1s) {
      kit::WriteState(0, 3, state);
      outstation.run(1s);
    }
  };
  isRead(1, 1s);
  EXPECT_EQ(read(), "02 81");
  isRead(0, 1s);
  EXPECT_EQ(read(), "02 01");
  outstation.event(3, 1, 5);
  EXPECT_EQ(read(), "02 81");
  isRead(0, 20s);  // a data concentrator's state may follow yet
  EXPECT_EQ(read(), "");
  isRead(0, 12s);
  EXPECT_EQ(read(), "02 01");
  EXPECT_EQ(read(), "");

  // On a slow line the event is far ahead of its state.
  outstation.event(3, 1, 20);
  EXPECT_EQ(read(), "02 81");
  outstation.run(20s);
  EXPECT_EQ(read(), "");
  kit::MarkInvalid(0, PNT_DI, 3, 1);
  outstation.run(60ms);
  EXPECT_EQ(read(), "02 04");

  // One that only events tell is lost with its device, too.
  outstation.event(4, 1, 30);
  EXPECT_EQ(read(), "02 81");
  outstation.run(20s);
  EXPECT_EQ(read(), "");
  kit::MarkInvalid(0, PNT_DI, 4, 1);
  outstation.run(60ms);
  EXPECT_EQ(read(), "02 04");
}

// Nothing reads the state of many a trip, and its relay tells only that it comes.
TEST(Dnp3Outstation, ATripWithoutAnEndIsOverHalfAMinuteLater) {
  for (const bool ends : {false, true}) {
    Outstation outstation;
    outstation.run(2min);
    outstation.drain();
    const auto flags = [&](const char* request) {
      const std::string answer = outstation.ask(request);
      outstation.line.say("C3 00");
      return answer.size() < 24 ? ""
                                : answer.substr(answer.size() < 36 ? answer.size() - 2 : 33, 2);
    };
    for (BYTE trip = 1; trip <= 2; ++trip) {
      const DAY_TIME time{.Year = 2024, .Month = 3, .Day = 1, .Hour = trip};
      kit::WriteEvent(0, 3, 1, time, kit::kWhenAsked, {.ends = ends});
      EXPECT_EQ(flags("C3 01 3C 02 06"), "81");
      outstation.run(20s);
      EXPECT_EQ(flags("C3 01 3C 02 06"), "");
      outstation.run(12s);
      EXPECT_EQ(flags("C3 01 3C 02 06"), ends ? "" : "01");
      EXPECT_EQ(flags("C3 01 01 02 00 03 03"), ends ? "84" : "01");
    }
  }
}

// A log is read behind the states. A short pulse is over when both are known.
TEST(Dnp3Outstation, AChangeRightBehindAPulseOfTheLogIsToldAtOnce) {
  Outstation outstation;
  outstation.setDigital(3, 0);
  outstation.run(2min);
  outstation.drain();
  for (const BYTE state : {1, 0}) {
    const DAY_TIME time{.Year = 2024, .Month = 3, .Day = 1, .Hour = 8, .Sec = BYTE(7 - state)};
    kit::WriteEvent(0, 3, state, time, kit::kWhenAsked);
  }
  outstation.drain();
  kit::WriteState(0, 3, 0);
  outstation.run(5s);
  kit::WriteState(0, 3, 1);
  const std::string told = outstation.ask("C3 01 3C 02 06");
  EXPECT_EQ(told.substr(std::min<std::size_t>(12, told.size())), "02 01 28 01 00 03 00 81");
}

// When it is back, the trip comes first, and its old state may come before the new one.
TEST(Dnp3Outstation, ATripThatWasMissedWhileADataConcentratorWasAwayIsToldOnce) {
  const struct {
    const char* when;
    bool readBefore;        // the old state, ahead of the master's next read
    int follows;            // seconds until the new state is read; 0: it never is
    std::string told;       // variation and flags of each object
    bool together = false;  // changes and events come in one answer
  } cases[] = {
      {"the master hears of the trip first", false, 15, "0201 0101"},
      {"it hears of the old state first", true, 15, "0181 0201 0101"},
      {"it had closed again, without an event", false, 0, "0201 0181"},
      {"the same, and it hears of the old state first", true, 0, "0181 0201 0181"},
      {"and in one answer", true, 0, "0181 0201 0181", true},
  };
  for (const auto& row : cases) {
    Outstation outstation(row.together ? 2 : 0);
    const std::string request = row.together ? "C3 01 3C 02 06 3C 04 06" : "C3 01 3C 02 06";
    outstation.setDigital(3, 1);
    outstation.run(2min);
    outstation.drain();
    kit::MarkInvalid(0, PNT_DI, 3, 1);
    outstation.drain();
    outstation.event(3, 0, 5);
    std::string told;
    for (int second = 0; second < 45; ++second) {
      if (row.readBefore || second > 2)
        kit::WriteState(0, 3, row.follows == 0 || second < row.follows);
      outstation.run(1s);
      std::string objects = outstation.ask(request);
      objects.erase(0, std::min<std::size_t>(objects.size(), 12));
      outstation.line.say("C3 00");
      while (!objects.empty()) {
        told += (told.empty() ? "" : " ") + objects.substr(3, 2) + objects.substr(21, 2);
        objects.erase(0, objects.starts_with("02 02") ? 42 : 24);
      }
    }
    EXPECT_EQ(told, row.told) << row.when;
  }
}

// The two events come first, and then both states.
TEST(Dnp3Outstation, ABreakerThatHasReclosedIsNotOpenAgainWhenItsStatesFollow) {
  for (const char* request : {"C3 01 3C 02 06", "C3 01 3C 02 06 3C 01 06"}) {
    Outstation outstation;
    outstation.setDigital(3, 1);
    outstation.run(2min);
    outstation.drain();
    std::string shown;
    for (int second = 0; second < 45; ++second) {
      if (second == 5 || second == 8) outstation.event(3, second == 8, static_cast<BYTE>(second));
      kit::WriteState(0, 3, second < 15 || second >= 18);
      outstation.run(1s);
      const std::string answer = outstation.ask(request);
      outstation.line.say("C3 00");
      for (const auto& [object, state] : {std::pair{"03 00 01", "open "}, {"03 00 81", "closed "}})
        if (answer.find(object) != answer.npos && !shown.ends_with(state)) shown += state;
    }
    EXPECT_EQ(shown, "open closed ") << request;
  }
}

// A master that reads all states every second believes the last one, too.
TEST(Dnp3Outstation, AnEventStandsInTheReadOfAllStatesUntilItsOwnFollows) {
  for (const bool follows : {true, false}) {
    Outstation outstation;
    outstation.setDigital(3, 1);
    outstation.run(2min);
    outstation.drain();
    outstation.event(3, 0, 5);
    outstation.drain();
    std::string shown;
    for (int second = 0; second < 45; ++second) {
      kit::WriteState(0, 3, !follows || second < 15);
      outstation.run(1s);
      const std::string answer = outstation.ask("C3 01 01 02 00 03 03");
      const char* state = answer.ends_with("81") ? "closed " : "open ";
      if (!shown.ends_with(state)) shown += state;
    }
    EXPECT_EQ(shown, follows ? "open " : "open closed ");
  }
}

// Some masters have the changes and the events in one answer, in this order.
TEST(Dnp3Outstation, AnOlderEventBehindAStateInTheSameAnswer) {
  Outstation outstation(2);
  const auto read = [&] {
    const std::string answer = outstation.ask("C3 01 3C 02 06 3C 03 06 3C 04 06");
    outstation.line.say("C3 00");
    return answer.size() < 12 ? answer : answer.substr(12);
  };
  outstation.setDigital(3, 0);
  for (int i = 0; i < 3; ++i) read();
  outstation.event(3, 1, 5);
  kit::MarkInvalid(0, PNT_DI, 3, 1);
  const std::string state = "02 01 28 01 00 03 00 04";
  EXPECT_EQ(read(), state + " 02 02 28 01 00 03 00 81 88 0B 07 F9 8D 01");
  EXPECT_EQ(read(), state);
  EXPECT_EQ(read(), "C3 81 00 00");
}

// The master goes on with its reads of changes, and still has the values of before.
TEST(Dnp3Outstation, BehindARestartTheMasterHearsWhatIsNotValid) {
  Outstation outstation(0, 2, 2);
  outstation.setAnalog(0, 5);
  outstation.setDigital(0, 1);
  outstation.drain();
  outstation.run(50s);
  EXPECT_EQ(outstation.ask("C1 01 3C 02 06 3C 03 06"), "C1 81 00 00") << "they may still come";
  outstation.run(11s);
  EXPECT_EQ(outstation.ask("C1 01 3C 02 06 3C 03 06"),
            "E1 81 00 00 02 01 28 01 00 01 00 04 20 02 28 01 00 01 00 04 00 00");
  outstation.line.say("C1 00");
  EXPECT_EQ(outstation.ask("C1 01 3C 02 06 3C 03 06"), "C1 81 00 00");
}

// The first line fails while its master is being told.
TEST(Dnp3Outstation, TheOtherLineOfAPairGoesOn) {
  BenchPort line{.pair = "2,3"};
  line = Outstation::complete(line, 0, 3, 10, {});
  struct Pair : PortBench {
    using PortBench::PortBench;
    std::string ask(Dnp3Line& line, std::string_view request) {
      line.say(request);
      run(300ms);
      return line.heard();
    }
  } pair({BenchPort{.protocol = "bypass"}, line, line});
  Dnp3Line first(pair, 1, 1024, 1, kMaster), second(pair, 2, 1024, 1, kMaster);
  pair.setAnalog(1, 5);
  pair.ask(first, "C1 01 3C 02 06 3C 03 06");
  first.say("C1 00");
  Event(0, 4, 1, 5);
  const std::string event = "E3 81 00 00 02 02 28 01 00 04 00 81 88 0B 07 F9 8D 01";
  EXPECT_EQ(pair.ask(first, "C3 01 3C 02 06"), event);
  pair.close(1);
  EXPECT_EQ(pair.ask(second, "C3 01 3C 02 06"), event);
  second.say("C3 00");
  EXPECT_EQ(pair.ask(second, "C3 01 3C 02 06"), "C3 81 00 00");
  EXPECT_EQ(pair.ask(second, "C3 01 1E 04 06"),
            "E3 81 00 00 1E 04 01 00 00 02 00 00 00 05 00 00 00");
}

// A slip in the second line's settings mustn't end the gateway.
TEST(Dnp3Outstation, TheOtherLineOfAPairMayBeWithoutStation) {
  BenchPort line = Outstation::complete({.pair = "2,3"}, 0, 3, 10, {}), bare = line;
  bare.settings = Settings(1, {});
  PortBench pair({BenchPort{.protocol = "bypass"}, line, bare});
  Dnp3Line first(pair, 1, 1024, 1, kMaster);
  Event(0, 4, 1, 5);
  first.say("C3 01 3C 02 06");
  pair.run(300ms);
  EXPECT_THAT(first.heard(), testing::HasSubstr("02 02 28 01 00 04 00 81"));
}

// A master that never confirms hears everything twice, and then what comes next.
TEST(Dnp3Outstation, MastersThatNeverConfirmGetOn) {
  Outstation outstation;
  outstation.setDigital(3, 1);
  outstation.event(4, 1, 5);
  std::string heard;
  for (int i = 0; i < 5; ++i) {
    const std::string answer = outstation.ask("C3 01 3C 02 06");
    heard += answer.find("02 01 28") != std::string::npos   ? "changes "
             : answer.find("02 02 28") != std::string::npos ? "events "
                                                            : "nothing ";
  }
  EXPECT_EQ(heard, "changes changes events events nothing ");
  // What is new counts for itself.
  const auto events = [&] {
    const std::string answer = outstation.ask("C3 01 02 02 06");
    return answer.size() > 23 ? answer.substr(21, 2) : "none";
  };
  outstation.event(4, 1, 6);
  EXPECT_EQ(events(), "01");
  outstation.event(4, 1, 7);
  EXPECT_EQ(events(), "02");
  EXPECT_EQ(events(), "01");
  EXPECT_EQ(events(), "none");
}

// Its answers have one fragment each, which has no room for all that moves.
TEST(Dnp3Outstation, MastersThatNeverConfirmHearEveryPoint) {
  constexpr int kPoints = 1000;
  Outstation outstation(0, kPoints);
  std::vector<int> told(kPoints);
  for (int read = 0; read < 4; ++read) {
    for (int i = 0; i < kPoints; ++i) outstation.setAnalog(i, static_cast<float>(7 + read));
    outstation.line.say("C4 01 3C 03 06");
    outstation.run(300ms);
    const auto all = outstation.line.fragments();
    ASSERT_EQ(all.size(), 1u);
    ByteReader in(all[0].data() + 1, all[0].size() - 1);
    in.skip(7);  // control, function, indications, header
    for (int left = in.u16le(); left > 0; --left) {
      ++told.at(in.u16le());
      in.skip(3);
    }
    EXPECT_TRUE(in.ok() && in.left() == 0);
  }
  EXPECT_EQ(std::ranges::count(told, 0), 0);
}

TEST(Dnp3Outstation, LongAnswersLeaveInWholeFragments) {
  constexpr int kPoints = 10000;
  Outstation outstation(0, kPoints / 2, kPoints / 2);
  for (int i = 0; i < kPoints / 2; ++i) {
    outstation.setAnalog(i, static_cast<float>(i));
    if (i % 3 == 0) outstation.setDigital(i, 1);
  }
  std::vector<int> analogs(kPoints / 2, -1), digitals(kPoints / 2, -1);
  outstation.line.say("C3 01 3C 01 06");
  int fragments = 0, next = 3;
  for (bool last = false; !last && fragments < 100; ++fragments) {
    outstation.run(300ms);  // 9 frames
    const auto all = outstation.line.fragments();
    ASSERT_EQ(all.size(), 1u) << "the next one waits for the confirmation";
    EXPECT_LE(all[0].size() - 1, 2048u);
    ByteReader in(all[0].data() + 1, all[0].size() - 1);
    const BYTE control = in.u8();
    EXPECT_EQ(control & 0x0F, next++ & 15);
    EXPECT_EQ((control & 0x80) != 0, fragments == 0);
    last = (control & 0x40) != 0;
    in.skip(3);
    while (in.left() > 0) {
      const int group = in.u8();
      in.skip(1);
      ASSERT_EQ(in.u8(), 0x01);
      const int first = in.u16le(), end = in.u16le();
      for (int point = first; point <= end; ++point) {
        if (group == 30) {
          EXPECT_EQ(in.u8(), 1);
          analogs.at(point) = in.u16le();
        } else {
          ASSERT_EQ(group, 1);
          digitals.at(point) = in.u8() >> 7;
        }
      }
      ASSERT_TRUE(in.ok()) << "an object is cut";
    }
    outstation.line.say(std::vector<BYTE>{static_cast<BYTE>(0xC0 | (control & 0x0F)), 0});
  }
  for (int i = 0; i < kPoints / 2; ++i) {
    ASSERT_EQ(analogs[i], i);
    ASSERT_EQ(digitals[i], i % 3 == 0);
  }
}

// Our own master on the other end, which has other things to ask for meanwhile.
TEST(Dnp3Outstation, OurMasterReadsItAll) {
  constexpr int kPoints = 5000;
  PeerItems outstation, station;
  outstation.polls = "2,60,1,2,20,1,0.1";
  station.address = 1024;
  const auto port = [&](const char* protocol, std::string settings, bool forwarding) {
    return BenchPort{.protocol = protocol,
                     .settings = std::move(settings),
                     .forwarding = forwarding,
                     .analogs = kPoints,
                     .digitals = kPoints};
  };
  PortBench bench({port("bypass", "", false), port("DNP3.0", Settings(1, {station}), true),
                   port("DNP3.0", Settings(1024, {outstation}), false)});
  for (int i = 0; i < kPoints; ++i) {
    bench.setAnalog(i, static_cast<float>(i));
    bench.setDigital(i, i % 3 == 0);
  }
  bench.setCounter(7, 12);
  // Nothing counts as changed, so that only the read of everything tells the values.
  SIO_PARAM_VELOX_DEF& served = *SioParam[1].m_psVelox;
  for (int i = 0; i < kPoints; ++i)
    ProvAiTable(served)[i].ChangeFlag = ProvDiTable(served)[i].ChangeFlag = 0;
  served.AiChange = served.DiChange = 0;
  for (int turn = 0; turn < 700; ++turn) {
    bench.run(30ms);
    for (const int from : {1, 2}) bench.receive(bench.sent(from), 3 - from);
  }
  for (int i = 0; i < kPoints; ++i) {
    ASSERT_EQ(bench.analog(i, 2), i);
    ASSERT_EQ(bench.digital(i, 2), i % 3 == 0);
  }
  EXPECT_EQ(bench.counter(7, 2), 12);
}

TEST(Dnp3Outstation, TheClockIsSetAndAskedFor) {
  PeerItems peer;
  peer.askTime = 3;
  peer.eightHours = 1;
  Outstation outstation(0, 3, 10, peer, {.checkTime = 1});
  outstation.run(3500ms);
  EXPECT_EQ(outstation.ask("C3 01 28 01 06"), "C3 81 10 02");
  // 2024-03-01 00:00:10.000, eight hours behind.
  EXPECT_EQ(outstation.ask("C4 02 32 01 07 01 10 AB 4F F7 8D 01"), "C4 81 00 00");
  EXPECT_EQ(static_cast<std::int64_t>(TimeOfDay()), 1709280010);
  // The times it tells are the master's, too.
  for (const char* request : {"C5 01 32 01 06", "C5 01 15 05 06"}) {
    BYTE time[6];
    ByteWriter(time, sizeof time).number(TimeMillisconds() - 8 * 3600 * 1000, 6, false);
    EXPECT_NE(outstation.ask(request).find(ToHex(time, sizeof time)), std::string::npos) << request;
  }
  EXPECT_EQ(outstation.ask("C3 01 28 01 06"), "C3 81 00 02");
}
