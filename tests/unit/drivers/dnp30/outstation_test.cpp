// An outstation of address 1 and a scripted master, 1024. Port 0 owns the points.
#include <numeric>

#include "base/xtime.h"
#include "line.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"

namespace {

constexpr BYTE kMaster = 0xC4;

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
    for (const char* request : {"C1 01 3C 02 06", "C2 01 3C 03 06"}) {
      ask(request);
      for (int sequence = 0; sequence < 16; ++sequence)
        line.say(std::vector<BYTE>{static_cast<BYTE>(0xC0 | sequence), 0});
    }
  }
  void event(int point, BYTE status, int second) {
    DI_DEF record{};
    record.DiState = 1;
    record.Status = status;
    record.SoeTime[status] = {
        .Year = 2024, .Month = 3, .Day = 1, .Hour = 8, .Sec = static_cast<BYTE>(second)};
    SetPntMsg(0, point, &record, PNT_DI, PNT_SOE_TIME);
  }

  Dnp3Line line{*this, 1, 1024, 1, kMaster};
};

// The fragment without its sequence, which runs on from answer to answer.
std::string NoSequence(std::string fragment) {
  for (std::size_t at = 0; at != std::string::npos && at + 1 < fragment.size();) {
    fragment[at + 1] = '.';
    at = fragment.find(" | ", at);
    if (at != std::string::npos) at += 3;
  }
  return fragment;
}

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
  outstation.setAnalog(0, 2.7f);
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
      // Multiplied first; beyond 16 bits it stops, and says so; the third was never valid.
      {"1E 02 06", "1E 02 01 00 00 02 00 01 1B 00 21 FF 7F 00 00 00"},
      {"1E 00 06", "1E 02 01 00 00 02 00 01 1B 00 21 FF 7F 00 00 00"},
      {"1E 04 06", "1E 04 01 00 00 02 00 1B 00 FF 7F 00 00"},
      {"1E 01 06", "", "00 02"},
      {"01 01 06", "01 01 01 00 00 09 00 02 02"},
      {"01 02 00 08 0A", "01 02 01 08 00 0A 00 00 81 00"},  // beyond the table: offline
      {"01 02 17 02 09 01", "01 02 01 09 00 09 00 81 01 02 01 01 00 01 00 81"},
      {"14 00 06", "14 01 01 00 00 01 00 00 00 00 00 00 01 70 11 01 00"},
      {"14 06 06", "14 06 01 00 00 01 00 00 00 70 11"},
      {"14 03 06", "", "00 02"},
      {"3C 01 06", "20 02 08 03 00 01 1B 00 21 FF 7F 00 00 00 01 01 08 0A 00 02 02"},
      {"3C 05 06", "", "00 02"},
      {"50 01 00 07 07", "", "00 10"},
      {"28 01 06", "", "00 02"},
  };
  for (const auto& row : cases) {
    std::string expected = std::string("C. 81 ") + row.indications;
    if (*row.response) expected = "E. 81 00 00 " + std::string(row.response) + " | " + expected;
    EXPECT_EQ(NoSequence(outstation.ask(std::string("C3 01 ") + row.request)), expected)
        << row.request;
  }
}

TEST(Dnp3Outstation, ItsSequenceRunsOn) {
  {
    Outstation outstation;
    EXPECT_EQ(outstation.ask("C7 01 32 01 06 1E 04 06").substr(0, 2), "E0");
    EXPECT_EQ(outstation.ask("C7 07 14 00 06"), "C3 81 00 10") << "two answers and the closing one";
    EXPECT_EQ(outstation.ask("C7 17"), "E4 81 00 00 34 02 08 01 00 90 01");
    EXPECT_EQ(outstation.ask("C7 16 3C 02 06"), "C5 81 00 10");
    for (const char* silent : {"C7 0F", "C7 15 3C 02 06", "C7 63", "C7 02 50 01 00 07 07 00"})
      EXPECT_EQ(outstation.ask(silent), "") << silent;
    EXPECT_EQ(outstation.ask("C7 01 1E 04 0A 00"), "C6 81 00 10") << "no such qualifier";
  }
  // Version 2 takes one answer, with the number it asked with.
  Outstation second(2);
  EXPECT_EQ(second.ask("C7 01 1E 04 00 01 02 01 01 06"),
            "E7 81 00 00 1E 04 01 01 00 02 00 00 00 00 00");
  second.setAnalog(0, -40000);
  EXPECT_EQ(second.ask("C9 01 1E 02 00 00 00"), "E9 81 00 00 1E 02 01 00 00 00 00 21 01 80");
}

TEST(Dnp3Outstation, ChangesAndEventsAreHeldUntilConfirmed) {
  Outstation outstation;
  outstation.setDigital(3, 0);
  outstation.drain();
  outstation.setDigital(3, 1);
  outstation.event(4, 1, 5);
  outstation.event(4, 0, 6);
  outstation.event(4, 1, 7);
  const auto read = [&] { return NoSequence(outstation.ask("C3 01 3C 02 06")); };
  const auto confirm = [&] {
    for (int s = 0; s < 16; ++s)
      outstation.line.say(std::vector<BYTE>{static_cast<BYTE>(0xC0 | s), 0});
  };
  // A port that was marked though no point has changed doesn't indicate that for ever.
  SioParam[1].m_psVelox->AiChange = 1;
  EXPECT_EQ(NoSequence(outstation.ask("C3 01 3C 03 06")), "C. 81 02 00");
  const std::string change = "E. 81 02 00 02 01 28 01 00 03 00 81 | C. 81 02 00";
  EXPECT_EQ(read(), change);
  EXPECT_EQ(read(), change) << "the master asks again: it didn't get it";
  confirm();
  // 08:00:05, :06 and :07 of 1 March 2024, in milliseconds.
  const std::string events =
      "E. 81 00 00 02 02 28 03 00 04 00 81 88 0B 07 F9 8D 01 04 00 01 70 0F 07 F9 8D 01 "
      "04 00 81 58 13 07 F9 8D 01 | C. 81 00 00";
  EXPECT_EQ(read(), events);
  outstation.event(5, 1, 8);
  const std::string more = read();
  EXPECT_EQ(more.substr(0, 35), "E. 81 00 00 02 02 28 04 00 04 00 81")
      << "the old ones and the new one";
  confirm();
  EXPECT_EQ(read(), "C. 81 00 00");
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

TEST(Dnp3Outstation, LongAnswersLeaveInWholeFragments) {
  constexpr int kPoints = 10000;
  Outstation outstation(0, kPoints / 2, kPoints / 2);
  for (int i = 0; i < kPoints / 2; ++i) {
    outstation.setAnalog(i, static_cast<float>(i));
    if (i % 3 == 0) outstation.setDigital(i, 1);
  }
  std::vector<int> analogs(kPoints / 2, -1), digitals(kPoints / 2, -1);
  outstation.line.say("C3 01 3C 01 06");
  int fragments = 0, next = 0;
  for (bool last = false; !last && fragments < 100; ++fragments) {
    outstation.run(700ms);  // 17 frames
    const auto all = outstation.line.fragments();
    ASSERT_GE(all.size(), 1u);
    ByteReader in(all[0].data() + 1, all[0].size() - 1);
    const BYTE control = in.u8();
    EXPECT_EQ(control & 0x0F, next++ & 15);
    EXPECT_EQ((control & 0x80) != 0, fragments == 0);
    last = (control & 0x40) != 0;
    EXPECT_EQ(all.size(), last ? 2u : 1u) << "the next one waits for the confirmation";
    in.skip(3);
    while (in.left() > 0) {
      const int group = in.u8();
      in.skip(1);
      const int qualifier = in.u8();
      if (group == 32) {
        ASSERT_EQ(qualifier, 0x28);
        for (int count = in.u16le(); count > 0; --count) {
          const int point = in.u16le();
          EXPECT_EQ(in.u8(), 1);
          analogs.at(point) = in.u16le();
        }
      } else {
        ASSERT_EQ(group, 1);
        ASSERT_EQ(qualifier, 0x08);  // all digital points fit into one fragment
        const int count = in.u16le();
        for (int i = 0, bits = 0; i < count; ++i) {
          if (i % 8 == 0) bits = in.u8();
          digitals.at(i) = bits >> (i % 8) & 1;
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
  EXPECT_EQ(NoSequence(outstation.ask("C3 01 28 01 06")), "C. 81 10 02");
  // 2024-03-01 00:00:10.000, eight hours behind.
  EXPECT_EQ(outstation.ask("C4 02 32 01 07 01 10 AB 4F F7 8D 01"), "");
  EXPECT_EQ(static_cast<std::int64_t>(TimeEx2()), 1709280010);
  // The times it tells are the master's, too.
  for (const char* request : {"C5 01 32 01 06", "C5 01 15 05 06"}) {
    BYTE time[6];
    ByteWriter(time, sizeof time).number(TimeMillisconds() - 8 * 3600 * 1000, 6, false);
    EXPECT_NE(outstation.ask(request).find(ToHex(time, sizeof time)), std::string::npos) << request;
  }
  EXPECT_EQ(NoSequence(outstation.ask("C3 01 28 01 06")), "C. 81 00 02");
}
