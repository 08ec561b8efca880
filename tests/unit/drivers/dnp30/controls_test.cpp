// Controls on their whole way: a master station, 1024, gives them to an outstation on port 1,
// which passes them to the port that owns the point.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "base/paths.h"
#include "line.h"
#include "records/state.h"
#include "route/commands.h"
#include "support/waitingport.h"

namespace {

// A control block for one object: `code` is its first byte.
std::string Block(const std::string& function, int object, const std::string& code,
                  const std::string& status = "00") {
  const BYTE index = static_cast<BYTE>(object);
  return function + " 0C 01 28 01 00 " + ToHex(&index, 1) + " 00 " + code +
         " 01 64 00 00 00 64 00 00 00 " + status;
}
// With one byte each for the count and the index, as many masters have it.
std::string ShortBlock(const std::string& function, int object, const std::string& code,
                       const std::string& status = "00") {
  const BYTE index = static_cast<BYTE>(object);
  return function + " 0C 01 17 01 " + ToHex(&index, 1) + " " + code +
         " 01 64 00 00 00 64 00 00 00 " + status;
}
std::string Answer(int sequence, int object, const std::string& code, const std::string& status) {
  const BYTE control = static_cast<BYTE>(0xC0 | sequence % 16);
  return Block(ToHex(&control, 1) + " 81 00 10", object, code, status);
}

PeerItems MasterStation() {
  PeerItems peer;
  peer.address = 1024;
  return peer;
}
BenchPort OutstationPort() {
  return {.protocol = "DNP3.0", .settings = Settings(1, {MasterStation()}), .forwarding = true};
}

// The device behind the gateway is an outstation, too: address 7.
struct Gateway : PortBench {
  explicit Gateway(const std::string& control)
      : PortBench(std::vector<BenchPort>{
            {.protocol = "DNP3.0", .settings = Settings(1024, {device(control)})},
            OutstationPort()}) {
    run(30ms);
    field.heard();
    field.link(0x00);
  }
  static PeerItems device(const std::string& control) {
    PeerItems peer;
    peer.address = 7;
    peer.control = control;
    return peer;
  }
  Dnp3Line station{*this, 1, 1024, 1, 0xC4};
  Dnp3Line field{*this, 0, 7, 1024, 0x44};
};

// A driver that notes the controls it gets, and says at once that an execution is done: 1 of a
// closing and 0 of an opening, as some do.
std::string given;
const FUNCTION_CALL kNotes{.YkYtProcess = [](int, unsigned char* buf, int len) {
  given += (given.empty() ? "" : " | ") + ToHex(buf + 4, len - 4);
  YKYT_PARAM done{2, buf[4], buf[9] == 1, 1};
  if (buf[8] == 2) SendYkYtCommand2(0, &done);
}};

}  // namespace

TEST(Dnp3Controls, TheDeviceAnswersASelection) {
  const struct {
    const char* control;  // how the device is controlled
    const char* code;     // what the station sends
    const char* sent;     // what the device gets: object and code
    int object;
    const char* status;
    const char* answer;  // status for the station
  } cases[] = {
      {"12,1,1,5,2,0,0,0", "43", "02 00 43", 2, "00", "00"},
      {"12,1,1,5,2,0,0,0", "81", "02 00 84", 2, "00", "00"},
      {"12,1,1,5,2,0,0,0", "43", "02 00 43", 2, "04", "05"},  // refused
      // A double point: its close object is the one before, but the station knows only its own.
      {"12,1,0,5,2,0,0,0", "41", "01 00 03", 1, "00", "00"},
      // Without a time to hold the selection, it is forgotten, and its answer still counts.
      {"12,1,0,0,2,0,0,0", "41", "01 00 03", 1, "00", "00"},
  };
  for (const auto& row : cases) {
    Gateway gateway(row.control);
    gateway.station.say(Block("C5 03", 2, row.code));
    gateway.run(90ms);
    EXPECT_EQ(gateway.station.heard(), "") << "the device hasn't answered yet";
    EXPECT_EQ(gateway.field.heard(),
              std::string("C0 03 0C 01 28 01 00 ") + row.sent + " 01 00 00 00 00 00 00 00 00 00");
    gateway.field.say(Block("C0 81 00 00", row.object, row.code, row.status));
    gateway.run(30ms);
    EXPECT_EQ(gateway.station.heard(), Answer(5, 2, row.code, row.answer)) << row.control;
  }
}

// What its station is told of a direct operation: nothing before the device has answered.
TEST(Dnp3Controls, TheDeviceAnswersAnExecution) {
  for (const auto& [status, answer] : {std::pair{"00", "00"}, std::pair{"04", "05"}}) {
    Gateway gateway("12,1,2,5,2,0,0,0");
    gateway.station.say(ShortBlock("C5 05", 2, "41"));
    gateway.run(300ms);
    EXPECT_EQ(gateway.station.heard(), "");
    EXPECT_EQ(gateway.field.heard().substr(0, 5), "C0 05");
    gateway.station.say(ShortBlock("C5 05", 2, "41"));  // it asks again
    gateway.run(300ms);
    EXPECT_EQ(gateway.station.heard() + gateway.field.heard(), "");
    gateway.field.say(Block("C0 81 00 00", 2, "43", status));
    gateway.run(30ms);
    EXPECT_EQ(gateway.station.heard(), ShortBlock("C5 81 00 10", 2, "41", answer));
  }
}

TEST(Dnp3Controls, EitherLineOfAPairTakesThem) {
  given.clear();
  BenchPort line = OutstationPort();
  line.pair = "2,3";
  PortBench bench({BenchPort{.protocol = "MODBUS", .driver = &kNotes}, line, line});
  Dnp3Line station(bench, 2, 1024, 1, 0xC4);
  station.say(Block("C3 05", 2, "41"));
  bench.run(30ms);
  EXPECT_EQ(given, "03 00 00 00 02 01");
  EXPECT_EQ(station.heard(), Answer(3, 2, "41", "00"));
}

TEST(Dnp3Controls, AnExecutionsAnswerConfirmsNoSelection) {
  Gateway gateway("12,1,1,5,2,0,0,0");
  gateway.station.say(Block("C1 04", 2, "41"));
  gateway.run(60ms);
  gateway.field.heard();
  gateway.station.say(Block("C2 03", 2, "81"));
  gateway.station.heard();
  gateway.field.say(Block("C0 81 00 00", 2, "43"));
  gateway.run(30ms);
  EXPECT_EQ(gateway.station.heard(), "");
  gateway.run(60ms);
  gateway.field.say(Block("C1 81 00 00", 2, "84"));
  gateway.run(30ms);
  EXPECT_EQ(gateway.station.heard(), Answer(2, 2, "81", "00"));
}

// An outstation that two forwarding ports may control.
struct Outstation : PortBench {
  explicit Outstation(const std::string& control = "12,1,1,5,2,0,0,0")
      : PortBench(std::vector<BenchPort>{{.protocol = "DNP3.0",
                                          .settings = Settings(1024, {Gateway::device(control)}),
                                          .retry = 1},
                                         WaitingPort()}) {
    run(30ms);
    field.heard();
    field.link(0x00);
  }
  std::string leaves() {
    run(390ms);  // behind a lost one with a silence first
    return field.heard().substr(0, 5);
  }
  Dnp3Line field{*this, 0, 7, 1024, 0x44};
};

TEST(Dnp3Controls, AWaitingPortHearsOnlyOfItsOwnExecution) {
  Outstation bench;
  Dnp3Line& field = bench.field;
  const auto leaves = [&] { return bench.leaves(); };

  // A slow outstation answers the selection and its repeat, and refuses the execution.
  Order(2, true, 1);
  EXPECT_EQ(leaves(), "C0 03");
  bench.run(3100ms);
  EXPECT_NE(bench.sent(), "");
  field.say(Block("C0 81 00 00", 2, "43"));
  EXPECT_EQ(Told(), "2+");
  Order(2, true);
  EXPECT_EQ(leaves(), "C1 04");
  field.say(Block("C0 81 00 00", 2, "43"));
  EXPECT_EQ(Told(), "");
  field.say(Block("C1 81 00 00", 2, "43", "04"));
  EXPECT_EQ(Told(), "2-");

  // An opening is still on the line when the closing is given, and another object is answered late.
  Order(2, false);
  EXPECT_EQ(leaves(), "C2 04");
  Order(2, true);
  field.say(Block("C2 81 00 00", 2, "84"));
  EXPECT_EQ(leaves(), "C3 04");
  field.say(Block("CF 81 00 00", 5, "43"));
  EXPECT_EQ(Told(), "");
  field.say(Block("C3 81 00 00", 2, "43"));
  EXPECT_EQ(Told(), "2+");
}

// Told as failed, and answered behind the next order: that answer isn't the next order's.
TEST(Dnp3Controls, ALateAnswerIsNotTheNextOrders) {
  for (const bool own : {false, true}) {  // whether it counts its answers itself
    for (const bool sameAgain : {false, true}) {
      if (own && sameAgain) continue;  // nothing tells these apart
      Outstation bench;
      Order(2, true);
      EXPECT_EQ(bench.leaves(), "C0 04");
      bench.run(3100ms);
      EXPECT_EQ(Told(), "2-");
      bench.field.link(0x00);
      bench.run(60ms);
      bench.field.heard();
      Order(2, sameAgain);
      EXPECT_EQ(bench.leaves().substr(3), "04");
      bench.field.say(Block(own ? "C9 81 00 00" : "C0 81 00 00", 2, "43"));
      EXPECT_EQ(Told(), "") << own << sameAgain;
      bench.field.say(Block(own ? "CA 81 00 00" : "C1 81 00 00", 2, sameAgain ? "43" : "84", "04"));
      EXPECT_EQ(Told(), "2-") << own << sameAgain;
    }
  }
}

// Whoever gave a control hears of it, also when the outstation says nothing, or little.
TEST(Dnp3Controls, EveryControlHasItsWord) {
  const struct {
    const char* what;
    int step;
    std::function<void(Outstation&)> happens;
    const char* told;
  } cases[] = {
      {"silence", 1, [](Outstation& bench) { bench.run(5s); }, "2-"},
      {"silence", 2, [](Outstation& bench) { bench.run(5s); }, "2-"},
      {"a slow answer", 1,
       [](Outstation& bench) {
         bench.run(2500ms);
         bench.field.say(Block("C0 81 00 00", 2, "43"));
       },
       "2+"},
      {"the line closes", 1, [](Outstation& bench) { bench.close(); }, "2-"},
      {"the line closes", 2, [](Outstation& bench) { bench.close(); }, "2-"},
      {"no such object", 1, [](Outstation& bench) { bench.field.say("C0 81 00 02"); }, "2-"},
      {"out of its range", 2, [](Outstation& bench) { bench.field.say("C0 81 00 04"); }, "2-"},
  };
  for (const auto& row : cases) {
    Outstation bench;
    Order(2, true, row.step);
    bench.leaves();
    row.happens(bench);
    bench.run(60ms);
    EXPECT_EQ(Told(), row.told) << row.what << ", step " << row.step;
  }

  // Of one that is known to be gone a selection asks nothing: it would hold the line.
  Outstation bench;
  Order(2, true);
  bench.run(50s);
  bench.sent();
  EXPECT_EQ(Told(), "2-");
  EXPECT_EQ(ControlSourcePoint(0, 2, true, 1, {1, 2}), SendResult::kRefusedByDriver);
  EXPECT_EQ(Told(), "2-");
  EXPECT_EQ(bench.leaves(), "");
}

// Blocks look the same in both variations. Masters of ours have the first one.
TEST(Dnp3Controls, OutstationsAnswerBlocksOfTheirSecondVariation) {
  const auto second = [](std::string block) {
    return block.replace(block.find("0C 01"), 5, "0C 02");
  };
  for (const auto& [status, told] : {std::pair{"00", "2+"}, std::pair{"04", "2-"}}) {
    Outstation bench("12,2,1,5,2,0,0,0");
    Order(2, true);
    EXPECT_EQ(bench.leaves(), "C0 04");
    bench.field.say(second(Block("C0 81 00 00", 2, "43", status)));
    EXPECT_EQ(Told(), told);
  }
  Gateway gateway("12,1,2,5,2,0,0,0");
  gateway.station.say(second(Block("C5 05", 2, "41")));
  gateway.run(300ms);
  EXPECT_EQ(gateway.station.heard(), "C5 81 00 02");
  EXPECT_EQ(gateway.field.heard(), "");
}

// Control mode 0: object 1 opens the first breaker and object 0 closes it, 3 and 2 the second one.
// Or the other way round, when the last item says that "close" is the higher.
TEST(Dnp3Controls, ABreakerOfTwoObjectsIsAtOneDigital) {
  const struct {
    const char *higher, *controls;
    std::string sent;  // by "open" and "close" at digital 1, then at digital 2
    bool told;
  } cases[] = {
      {"0", ",,1,1,0,1,,,1,2,0,1", "01 00 03 02 ", false},
      {"1", "1,0,1,,,1,2,0,1,,,1", "00 01 02 03 ", false},
      {"1", "1,0,4", "00 01 01 02 ", true},  // opening the second closes the first
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.higher) + ": " + test.controls);
    std::filesystem::remove(FilePath(paths::kRunningLog));
    PeerItems device;
    device.address = 7;
    device.control = std::string("12,1,0,0,2,0,0,") + test.higher;
    PortBench port{{BenchPort{.protocol = "DNP3.0",
                              .settings = Settings(1024, {device}),
                              .analogs = 0,
                              .digitals = 4,
                              .counters = 0,
                              .controls = 4,
                              .setpoints = 0,
                              .points = test.controls},
                    WaitingPort()}};
    std::string log, sent;
    std::getline(std::ifstream(FilePath(paths::kRunningLog)), log, '\0');
    EXPECT_EQ(log.find("digitals 1 and 2 have the two numbers of one breaker") != log.npos,
              test.told);
    Dnp3Line field{port, 0, 7, 1024, 0x44};
    port.run(30ms);
    field.heard();
    field.link(0x00);
    for (const auto& [digital, close] : {std::pair{0, false}, {0, true}, {1, false}, {1, true}}) {
      Order(digital, close);
      port.run(90ms);
      const std::string object = field.heard().substr(21, 2);
      sent += object + " ";
      field.say(Block("C0 81 00 00", FromHex(object)[0], "03"));
      port.run(30ms);
    }
    EXPECT_EQ(sent, test.sent);
  }
}

// Whoever commands another breaker of the port meanwhile takes nobody's answer away.
TEST(Dnp3Controls, EachOfTwoAskersHearsOfItsOwn) {
  Outstation bench;
  Dnp3Line& field = bench.field;
  const auto leaves = [&] { return bench.leaves(); };

  Order(2, true);
  EXPECT_EQ(leaves(), "C0 04");
  Order(3, true, 1);
  field.say(Block("C0 81 00 00", 2, "43"));
  EXPECT_EQ(Told(), "2+");
  EXPECT_EQ(leaves(), "C1 03");
  BYTE opening[] = {0, 0, 0, 0, 5, 0, 0, 0, 2, 2};
  SendYkYtCommand(0, opening, sizeof opening);  // a host's
  field.say(Block("C1 81 00 00", 3, "43"));
  EXPECT_EQ(Told(), "3+");
  EXPECT_EQ(leaves(), "C2 04");
  field.say(Block("C2 81 00 00", 5, "84"));

  // The outstation reports something, and the next one leaves.
  Order(2, true);
  EXPECT_EQ(leaves(), "C3 04");
  field.say("F0 82 00 00");
  Order(3, true);
  EXPECT_EQ(leaves(), "D0 00") << "confirmed";
  field.say(Block("C3 81 00 00", 2, "43"));
  EXPECT_EQ(Told(), "2+");
  field.say(Block("C4 81 00 00", 3, "43"));
  EXPECT_EQ(Told(), "3+");
}

// No outstation is controlled with this group, and its driver says so at once.
TEST(Dnp3Controls, WhatCantBeSentIsRefused) {
  Gateway gateway("41,1,1,5,0,0,0,0");
  for (const char* function : {"C3 03", "C4 04", "C5 05"}) {
    gateway.station.say(Block(function, 2, "41"));
    gateway.run(60ms);
    EXPECT_EQ(gateway.station.heard(), Answer(function[1] - '0', 2, "41", "05")) << function;
    EXPECT_EQ(gateway.field.heard(), "");
  }
}

// While any outstation has a selection pending, nothing comes between it and its execution:
// neither polls nor the third one, which is lost and tried again every third of a second.
TEST(Dnp3Controls, ASelectionHoldsThePolls) {
  std::vector<PeerItems> peers(3, Gateway::device("12,1,1,2,2,0,0,0"));
  for (int i = 0; i < 3; ++i) {
    peers[i].address = 7 + i;
    peers[i].polls = "1,60,1,0.3";
    peers[i].starts = "1,1,1," + std::to_string(1 + 4 * i);
  }
  PortBench bench("DNP3.0", Settings(1024, peers, "0,0", 0.3));
  Dnp3Line a(bench, 0, 7, 1024, 0x44), b(bench, 0, 8, 1024, 0x44);
  a.link(0x00);
  b.link(0x00);
  bench.run(1s);
  bench.sent();
  BYTE select[] = {0, 0, 0, 0, 5, 0, 0, 0, 1, 1};
  DriverOf(0).YkYtProcess(0, select, sizeof select);
  const auto frames = [&](std::chrono::milliseconds time) {
    int count = 0;
    for (auto done = 0ms; done < time; done += 30ms) {
      bench.run(30ms);
      if (bench.sent().empty()) continue;
      ++count;
      a.say("C0 81 00 00");
    }
    return count;
  };
  EXPECT_LE(frames(1900ms), 2) << "the request on the line, and the selection";
  EXPECT_GE(frames(2s), 4) << "nobody executed it";
}

// A PLC writes to the second outstation in each cycle, more than the line takes. What leaves is
// noted: r for a reading, s and o for a selection and its execution, d for a direct one.
TEST(Dnp3Controls, WithoutAnEndLeavePollsTheirTurnsButNoneBehindASelection) {
  std::vector<PeerItems> peers{Gateway::device("12,1,1,30,2,0,0,0"),
                               Gateway::device("12,1,2,0,2,0,0,0")};
  for (int i = 0; i < 2; ++i) {
    peers[i].address = 7 + i;
    peers[i].polls = "1,60,1,0.3";
    peers[i].starts = "1,1,1," + std::to_string(1 + 4 * i);
  }
  PortBench bench("DNP3.0", Settings(1024, peers));
  const auto give = [](BYTE point, BYTE step) {
    BYTE message[] = {0, 0, 0, 0, point, 0, 0, 0, step, 1};
    DriverOf(0).YkYtProcess(0, message, sizeof message);
  };
  const auto live = [&](std::chrono::milliseconds time, int ordersInHalfASecond) {
    std::string left;
    for (auto now = 0ms, next = 0ms; now < time; now += 10ms) {
      for (; next <= now; next += 500ms)
        for (int i = 0; i < ordersInHalfASecond; ++i) give(4, 2);
      bench.run(10ms);
      const std::vector<BYTE> frame = FromHex(bench.sent());
      if (frame.empty()) continue;
      const bool data = frame.size() > 12;
      if (data) left += " r-sod"[frame[12]];
      bench.run(200ms);
      now += 200ms;
      bench.receive(data ? LinkFrame(0x44, 1024, frame[4], {0xC0, frame[11], 0x81, 0, 0})
                         : LinkFrame(0x00, 1024, frame[4], {}));
    }
    return left;
  };
  live(3s, 0);
  EXPECT_THAT(live(10s, 4), testing::MatchesRegex("r?d+"));
  EXPECT_THAT(live(10s, 4), testing::MatchesRegex("d*(rd)+r?"));
  give(0, 1);
  std::string left = live(8s, 4);
  give(0, 2);
  left += live(8s, 4);
  EXPECT_THAT(left, testing::ContainsRegex("sd+od*rdrd"));
}

// Load is shed at a slow outstation, while it is read or holds a selection: its orders have 16
// numbers, and none of them waits for another reading.
TEST(Dnp3Controls, GivenAtOnceAllLeaveBeforeThePolls) {
  for (const bool selected : {false, true}) {
    PeerItems peer = Gateway::device("12,1,1,30,2,0,0,0");
    peer.polls = "1,60,1,0.3";
    PortBench bench("DNP3.0", Settings(1024, {peer}));
    SioParam[0].m_psVelox->ProvYkYtMsg.m_iTimeOut = 30;
    Dnp3Line field(bench, 0, 7, 1024, 0x44);
    field.link(0x00);
    const auto give = [](BYTE step, int orders) {
      BYTE message[] = {0, 0, 0, 0, 2, 0, 0, 0, step, 1};
      for (int i = 0; i < orders; ++i) DriverOf(0).YkYtProcess(0, message, sizeof message);
    };
    std::string left;  // functions: 1 reads, 3 selects, 4 operates
    while (left.size() < 20) {
      bench.run(10ms);
      const std::string request = field.heard();
      if (request.size() < 5 || request.starts_with("link")) continue;
      left += request[4];
      if (left == "11") give(selected ? 1 : 2, selected ? 1 : 16);
      bench.run(900ms);
      field.say(request.substr(0, 3) + "81 00 00");
      if (left == "113") {
        bench.run(11s);
        give(2, 16);
      }
    }
    EXPECT_EQ(left, (selected ? "113" : "11") + std::string(16, '4') + (selected ? "1" : "11"));
  }
}

// What was meant for a moment long gone must not move a breaker when the line comes back.
TEST(Dnp3Controls, NothingMovesLater) {
  PortBench bench("DNP3.0", Settings(1024, {Gateway::device("12,1,1,5,2,0,0,0")}));
  Dnp3Line field(bench, 0, 7, 1024, 0x44);
  const auto control = [](BYTE step, BYTE operation) {
    BYTE message[] = {0, 0, 0, 0, 2, 0, 0, 0, step, operation};
    DriverOf(0).YkYtProcess(0, message, sizeof message);
  };
  const auto reconnect = [&] {
    bench.run(60ms);
    bench.open();
    bench.run(30ms);
    field.link(0x00);
    bench.run(300ms);
    return field.heard();
  };
  control(2, 1);
  bench.close();
  EXPECT_EQ(reconnect(), "link C0") << "given just before the line broke";
  bench.close();
  bench.run(60ms);
  control(2, 1);
  EXPECT_EQ(reconnect(), "link C0") << "given while it was broken";
  control(2, 0x81);
  bench.run(300ms);
  EXPECT_EQ(field.heard(), "") << "an answer is no command";
  control(2, 1);
  control(3, 1);
  bench.run(300ms);
  EXPECT_EQ(field.heard(), "") << "given and cancelled before it could leave";
  control(2, 1);
  for (const BYTE inUse : {1, 0}) {
    SioParam[0].CurrentPort = inUse;
    bench.run(300ms);
    EXPECT_EQ(field.heard(), "") << "given just before the pair's other line took over";
  }
}

// Nor after the line was busy with an outstation that is gone: here for 8 s, and for 16 s.
TEST(Dnp3Controls, NothingMovesAfterALongWait) {
  for (const int retry : {0, 1}) {
    std::vector<PeerItems> peers(2, Gateway::device("12,1,1,5,2,0,0,0"));
    peers[0].polls = "1,60,1,1";
    peers[1].address = 8;
    peers[1].starts = "1,1,1,5";
    PortBench bench({BenchPort{.protocol = "DNP3.0",
                               .settings = Settings(1024, peers, "0,0", 300),
                               .retry = retry,
                               .retryTime = 8}});
    Dnp3Line gone(bench, 0, 7, 1024, 0x44), field(bench, 0, 8, 1024, 0x44);
    bench.run(30ms);
    gone.link(0x00);
    bench.run(30ms);
    field.link(0x00);
    bench.run(1s);
    BYTE message[] = {0, 0, 0, 0, 5, 0, 0, 0, 7, 1};
    DriverOf(0).YkYtProcess(0, message, sizeof message);
    bench.run(1s);
    bench.sent();
    bench.run(20s);
    const bool moved = bench.sent().find("0C 01 28") != std::string::npos;
    EXPECT_EQ(moved, retry == 0) << retry;
  }
}

// Two master stations on one line: each hears what its own selection came to.
TEST(Dnp3Controls, EachStationHearsItsOwnAnswer) {
  given.clear();
  PeerItems other = MasterStation();
  other.address = 1025;
  BenchPort line = OutstationPort();
  line.settings = Settings(1, {MasterStation(), other});
  PortBench bench({BenchPort{.protocol = "MODBUS", .driver = &kNotes}, line});
  Dnp3Line first(bench, 1, 1024, 1, 0xC4), second(bench, 1, 1025, 1, 0xC4);
  first.say(Block("C6 03", 2, "41"));
  second.say(Block("C9 03", 3, "81"));
  bench.run(30ms);
  EXPECT_EQ(second.heard(), Answer(9, 3, "81", "05")) << "the port is busy";
  first.say("C7 15 3C 02 06");  // an answer that comes late still bears its own number
  bench.run(30ms);
  EXPECT_EQ(first.heard(), "C7 81 00 00");
  YKYT_PARAM selected{1, 3, 1, 1};  // Modbus counts from 1
  SendYkYtCommand2(0, &selected);
  bench.run(30ms);
  EXPECT_EQ(first.heard(), Answer(6, 2, "41", "00"));
}

// Or the port would be busy with it for 10 s.
TEST(Dnp3Controls, ARefusedExecutionGivesItsSelectionUp) {
  given.clear();
  PortBench bench({BenchPort{.protocol = "MODBUS", .driver = &kNotes}, OutstationPort()});
  Dnp3Line station(bench, 1, 1024, 1, 0xC4);
  const char* const requests[][3] = {{"C0 03", "01", "03 00 00 00 01 02"},
                                     {"C1 04", "01", "03 00 00 00 03 02"},  // it names no direction
                                     {"C2 03", "41", "03 00 00 00 01 01"}};
  for (const auto& [function, code, reaches] : requests) {
    given.clear();
    station.say(Block(function, 2, code));
    bench.run(30ms);
    EXPECT_EQ(given, reaches) << function;
  }
}

TEST(Dnp3Controls, OnlyAClearDirectionMovesABreaker) {
  given.clear();
  PortBench bench({BenchPort{.protocol = "MODBUS", .driver = &kNotes}, OutstationPort()});
  Dnp3Line station(bench, 1, 1024, 1, 0xC4);
  int sequence = 0;
  const auto ask = [&](const char* function, int object, const char* code) {
    const BYTE control = static_cast<BYTE>(0xC0 | sequence++ % 16);
    given.clear();
    station.say(Block(ToHex(&control, 1) + " " + function, object, code));
    bench.run(30ms);
    return station.heard();
  };
  // Modbus counts its controls from 1: object 2 is number 3. Step 2 executes, 1 closes, 2 trips.
  const struct {
    const char* function;
    int object;
    const char* code;
    const char* given;
    const char* status;  // empty: no answer
  } cases[] = {
      {"04", 2, "41", "03 00 00 00 02 01", "00"},
      {"05", 2, "81", "03 00 00 00 02 02", "00"},
      {"06", 2, "81", "03 00 00 00 02 02", ""},
      {"04", 2, "03", "03 00 00 00 02 01", "00"},  // latch on
      {"04", 2, "04", "03 00 00 00 02 02", "00"},  // latch off
      {"04", 2, "01", "", "05"},                   // a pulse, to either side
      {"05", 2, "00", "", "05"},
      {"04", 2, "C1", "", "05"},
      {"06", 2, "01", "", ""},
      {"04", 200, "41", "", "05"},  // no such control
      {"03", 200, "41", "", "05"},
      {"06", 200, "41", "", ""},
      {"03", 2, "01", "03 00 00 00 01 02", ""},  // nothing moves yet
      {"03", 3, "41", "", "05"},                 // the port is busy with the first one
  };
  for (const auto& row : cases) {
    const std::string answer = ask(row.function, row.object, row.code);
    EXPECT_EQ(given, row.given) << row.function << " " << row.code;
    EXPECT_EQ(answer, *row.status ? Answer(sequence - 1, row.object, row.code, row.status) : "")
        << row.function << " " << row.code;
  }
  bench.run(11s);
  EXPECT_EQ(station.heard(), Answer(sequence - 2, 2, "01", "05")) << "nobody has answered it";
  EXPECT_EQ(ask("03", 3, "41"), "");
  EXPECT_EQ(given, "04 00 00 00 01 01") << "the first one's time is over";

  // A station that missed an answer asks again: it is answered, and nothing moves twice.
  sequence = 9;
  EXPECT_EQ(ask("04", 2, "41"), Answer(9, 2, "41", "00"));
  sequence = 9;
  EXPECT_EQ(ask("04", 2, "41"), Answer(9, 2, "41", "00"));
  EXPECT_EQ(given, "");
  EXPECT_EQ(ask("04", 2, "41"), Answer(10, 2, "41", "00"));
  EXPECT_EQ(given, "03 00 00 00 02 01") << "this one is meant";
  const std::function<void()> breaks[] = {
      [&] { bench.run(11s); },
      [&] { station.link(0xC0); },
      [&] {
        bench.close(1);
        bench.run(60ms);
        bench.open(1);
      },
  };
  for (const auto& pause : breaks) {
    pause();
    station.heard();
    sequence = 10;
    ask("04", 2, "41");
    bench.run(60ms);
    station.heard();
    EXPECT_EQ(given, "03 00 00 00 02 01") << "a tool that always counts from the same number";
  }

  bench.close(0);
  EXPECT_EQ(ask("05", 2, "41"), Answer(11, 2, "41", "05")) << "the device can't be reached";
  EXPECT_EQ(given, "");
  bench.open(0);

  // Controls that make no sense move nothing.
  const std::pair<std::string, const char*> senseless[] = {
      // Two at once: the station would take a half for the whole.
      {Block("C1 03", 2, "41") + Block("", 3, "41"), "C1 81 00 04"},
      {"C1 05 0C 01 28 02 00 02 00 41 01 64 00 00 00 64 00 00 00 00"
       " 03 00 41 01 64 00 00 00 64 00 00 00 00",
       "C1 81 00 04"},
      {"C1 04 0C 01 28 01 00 02 00 41 01 00", "C1 81 00 10"},
      {"C1 04 0C 01 28 00 00", "C1 81 00 10"},
      {"C1 04 0A 02 28 01 00 02 00 81", "C1 81 00 02"},
      {"C1 05 29 02 17 01 02 05 00 00", "C1 81 00 02"},  // a set point
      {"C1 06 29 02 17 01 02 05 00 00", ""},
      {"C1 04 0C 01 06", "C1 81 00 10"},
      {"C1 04", "C1 81 00 10"},
  };
  for (const auto& [request, refusal] : senseless) {
    given.clear();
    for (int i = 0; i < 2; ++i) {  // it may ask again
      station.say(request);
      bench.run(30ms);
      EXPECT_EQ(station.heard(), refusal) << request;
    }
    EXPECT_EQ(given, "") << request;
  }
}
