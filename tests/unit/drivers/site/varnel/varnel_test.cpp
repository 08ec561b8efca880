/*
 * Plays the boards behind a VARNEL port: the tests read what the port sends, hand in replies and
 * look at the points, the order of the requests and the fate of controls. The settings give the
 * number of boards and then an address and a kind for each, and points are numbered through the
 * boards in that order. Exchange steps through a conversation request by request, while Boards
 * answers by itself as time runs, for tests about turns and delays. Command and SetPoint build the
 * messages that ask for a control or an output.
 */
#include "drivers/site/varnel/varnel.h"

#include <gmock/gmock.h>

#include <map>
#include <set>

#include "base/bytes.h"
#include "base/time/xtime.h"
#include "driverkit/line/sender.h"
#include "port/portqueue.h"
#include "records/upward.h"
#include "route/bysource.h"
#include "route/commands.h"
#include "support/waitingport.h"
#include "unit/drivers/relayline.h"
#include "unit/drivers/site/line.h"

namespace {

using testing::HasSubstr;
using testing::Not;

// False when it is refused.
bool Command(int number, int step, int operation) {
  // The call itself gives no verdict here, so a refusal shows only in this count. A control that
  // is accepted can still fail later.
  const unsigned before = RefusedControls();
  BYTE message[10];
  ByteWriter(message).u32le(0).u32le(number).u8(step).u8(operation);
  VarnelYkYtProcess(0, message, sizeof message);
  return RefusedControls() == before;
}

void SetPoint(int number, float value) {
  BYTE message[13];
  // Numbers count from 1 here and from 0 in SetByNumber: number 2 and index 1 both write register
  // 0x7E.
  ByteWriter(message).u32le(number).f32le(value).u32le(0).u8(1);
  VarnelAoCtrlProcess(0, message, sizeof message);
}

void Exchange(PortBench& port, std::string_view request, std::string_view reply) {
  EXPECT_EQ(Next(port), Crc(request));
  port.receive(Crc(reply));
}

// Boards of one digital register or none that answer for a while, all but those in `dead`.
struct Boards {
  PortBench& port;
  // Bit 0 is input 1. Only the low byte is sent, so there are eight.
  int inputs = 0;
  std::set<int> dead = {};
  std::map<int, int> asked = {};
  std::string coils = {};  // that were closed or opened: "2+1 " is the first one of board 2
  std::map<int, double> takes = {};  // seconds, of those that are slow
  // Holds low bytes only, of the register and of the value, so a test must keep both below 256.
  std::map<int, int> outputs = {};   // by register, what was written last
  // Sorted by the time they are due. A reply is made when its request comes, so a later change of
  // the inputs doesn't show in it.
  std::multimap<double, std::string> replies = {};

  void run(std::chrono::milliseconds time) {
    for (; time > 0ms; time -= 10ms) {
      port.run(10ms);
      // Due replies go in before the new request is taken, so even a board that needs no time
      // answers one step later.
      for (; !replies.empty() && replies.begin()->first <= TimeEx2();
           replies.erase(replies.begin()))
        port.receive(replies.begin()->second);
      const std::string sent = port.sent();
      if (sent.empty()) continue;
      const std::vector<BYTE> request = FromHex(sent);
      ++asked[request[0]];
      if (request[1] == 5)
        coils += std::to_string(request[0]) + (request[4] != 0 ? "+" : "-") +
                 std::to_string(request[3]) + " ";
      if (request[1] == 0x10) outputs[request[3]] = request[8];
      if (dead.contains(request[0])) continue;
      const BYTE read[] = {request[0], 3, 2, 0, static_cast<BYTE>(inputs)};
      // A write is confirmed by its first six bytes: the whole of a coil write (5), or address,
      // function, register and count of a register write (0x10).
      replies.emplace(TimeEx2() + takes[request[0]],
                      request[1] == 3 ? Crc(ToHex(read, 5)) : Crc(ToHex(request.data(), 6)));
    }
  }
};

TEST(Varnel, AnAiAoBoardIsInitialisedUntilItAgreesAndGoesOffline) {
  PortBench port{"VARNEL", "1,1,3,7,3,8,9,end"};  // the second is of no kind, the third is missing
  // The refusal, 0x10 with its top bit set, brings the same write again. Readings begin only when
  // it is confirmed.
  Exchange(port, "07 10 00 58 00 01 02 00 FF", "07 90 02");
  Exchange(port, "07 10 00 58 00 01 02 00 FF", "07 10 00 58 00 01");
  Exchange(port, "07 03 00 54 00 04", "07 03 08 10 00 08 00 00 00 00 00");
  EXPECT_EQ(Next(port), Crc("07 03 00 7D 00 04"));
  // One reply from another address, then one whose last two bytes are no valid check sum. Neither
  // fills a point, and the right reply below is still taken for the same request.
  port.receive(Crc("08 03 08 00 01 00 00 00 00 00 00") + " 07 03 08 00 02 00 00 00 00 00 00 00 00");
  EXPECT_EQ(port.ai(0).AiState, 0);
  port.receive(Crc("07 03 08 0F A0 00 00 00 00 00 00"));
  EXPECT_EQ(port.analog(0), 4000);
  // These come from the reading of register 0x54: 0x1000 = 4096 becomes 20 and 0x0800 = 2048
  // becomes 10, while the 4000 above is kept as it came.
  EXPECT_EQ(port.analog(4), 20);
  EXPECT_EQ(port.analog(5), 10);

  for (const float refused : {NAN, 70000.0f}) SetPoint(1, refused);
  EXPECT_EQ(SetByNumber(0, 0, 70000), SendResult::kRefusedByDriver);
  EXPECT_EQ(SetByNumber(0, 6, 1), SendResult::kRefusedByDriver);
  // The fraction is cut off: 12.7 is written as 0C.
  EXPECT_EQ(SetByNumber(0, 1, 12.7f), SendResult::kSent);
  // Number 6 takes channels from 1 and writes them from 0, so 3 and 4 become 02 and 03 in register
  // 0x7C. All these writes leave in the order given; if the 9 overtook them, the channels would be
  // calibrated by the wrong value.
  for (const float channel : {3.0f, 4.0f}) SetPoint(6, channel);  // each is calibrated
  SetPoint(2, 9);                                                 // and not by this value
  Exchange(port, "07 10 00 7E 00 01 02 00 0C", "07 10 00 7E 00 01");
  Exchange(port, "07 10 00 7C 00 01 02 00 02", "07 10 00 7C 00 01");
  Exchange(port, "07 10 00 7C 00 01 02 00 03", "07 10 00 7C 00 01");
  Exchange(port, "07 10 00 7E 00 01 02 00 09", "07 10 00 7E 00 01");
  // The board counts as present after 59 s of silence and as gone after 61, and its values go with
  // it.
  port.run(59s);
  EXPECT_EQ(port.digital(0), 1);
  port.run(2s);
  EXPECT_EQ(port.digital(0) + port.ai(7).AiState, 0);
}

TEST(Varnel, AnInputSwitchesTheRelayOfItsChannel) {
  // Inputs 1 and 2 are controls, and so have the numbers before the relays'.
  PortBench port{{BenchPort{.protocol = "VARNEL",
                            .settings = "0,0,2,1,1,2,2,end",
                            .analogs = 0,
                            .counters = 0,
                            .controls = 10,
                            .points = "1,0,2,9,0,8"}}};
  Exchange(port, "01 10 00 11 00 02 04 00 14 FF FF", "01 10 00 11 00 02");
  Exchange(port, "02 10 00 0A 00 01 02 00 FF", "02 10 00 0A 00 01");
  Exchange(port, "01 03 00 10 00 01", "01 03 02 00 01");  // a first reading switches nothing
  Exchange(port, "02 03 00 09 00 02", "02 03 04 00 80 00 FF");
  // Board 1 has digital 0 to 7 and board 2 the next eight, so bit 7 of 0x80 is 8 + 7 = 15.
  EXPECT_EQ(port.digital(15), 1);
  // From 01 to 07 inputs 2 and 3 come on. Input 2 closes coil 2 of board 2, and input 3 is no
  // control here and switches nothing.
  Exchange(port, "01 03 00 10 00 01", "01 03 02 00 07");
  Exchange(port, "02 05 00 02 FF 00", "02 05 00 02 FF 00");
  EXPECT_EQ(Next(port), Crc("02 03 00 09 00 02"));
}

TEST(Varnel, WhatTheLineGivesBackIsNoAnswerOfTheRelay) {
  ExpectTrueAnswers({.protocol = "VARNEL", .settings = "0,0,1,2,2,end"}, {});

  // A module has no check sums. It answers readings only.
  PortBench port{{{.protocol = "VARNEL", .settings = "0,0,1,2,5,end"}, WaitingPort()}};
  const auto run = [&](int turns) {
    for (; turns > 0; --turns) {
      port.run(10ms);
      const std::string sent = port.sent();
      // The port hears itself. The copy of a coil write is byte for byte what would confirm it, so
      // the control has to end as failed and not as done.
      port.receive(sent);
      if (sent == "00 00 00 00 00 06 02 02 08 00 00 01")
        port.receive("00 00 00 00 00 04 02 02 01 00");
    }
  };
  run(300);
  Order(0, true);
  run(2000);
  EXPECT_EQ(Told(), "0-");
}

// More than the line takes.
TEST(Varnel, OutputsThatAPlcWritesAllTheTimeGetItsNewestValuesAndLeaveReadingsTheirTurns) {
  constexpr int kOutputs = 8, kLast = 200;
  // Eight outputs every 100 ms ask for 80 writes a second, and at 0.2 s a reply the line takes 5
  // at most. Older values must give way to newer ones, and board 2 must still be read between the
  // writes.
  PortBench port{
      {BenchPort{.protocol = "VARNEL", .settings = "0,0,2,1,4,2,1,end", .setpoints = kOutputs}}};
  Boards plant{.port = port, .takes = {{1, 0.2}, {2, 0.2}}};
  plant.run(3s);
  plant.asked.clear();
  plant.outputs.clear();
  for (int value = 1; value <= kLast; ++value) {
    for (int output = 1; output <= kOutputs; ++output) SetPoint(output, static_cast<float>(value));
    plant.run(100ms);
  }
  EXPECT_GE(plant.asked[2], 12);
  plant.run(5s);
  EXPECT_EQ(plant.outputs.size(), kOutputs);
  for (const auto& [address, value] : plant.outputs) EXPECT_EQ(value, kLast) << address;
}

// Sites are wired to that.
TEST(Varnel, InputsThreeAndSixSwitchOtherRelaysBehindTheirBoardThanInFrontOfIt) {
  // Each board has eight numbers. With the relays first, they are 1 to 8, and inputs 3 and 6 are 8
  // + 3 = 11 and 8 + 6 = 14.
  for (const auto& [boards, controls, coils] :
       {std::tuple{"1,1,2,2", "3,0,1,6,0,1,9,0,8", "2+1 2+4 "},
        {"2,2,1,1", "1,0,8,11,0,1,14,0,1", "2+3 2+6 "}}) {
    PortBench port{{BenchPort{.protocol = "VARNEL",
                              .settings = "0,0,2," + std::string(boards) + ",end",
                              .analogs = 0,
                              .counters = 0,
                              .controls = 10,
                              .points = controls}}};
    Boards plant{port};
    plant.run(2s);
    // Bits 2 and 5 are inputs 3 and 6.
    plant.inputs = 0x24;
    plant.run(2s);
    EXPECT_EQ(plant.coils, coils) << boards;

    // What they do while the twin collects isn't done again when it has gone.
    const auto collects = [](bool we) {
      DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = we;
    };
    collects(false);
    plant.run(1s);
    plant.inputs = 0;
    collects(true);
    plant.run(2s);
    // A coil that opened would add "2-" and its number, so the same text as before shows that the
    // fall of the inputs switched nothing.
    EXPECT_EQ(plant.coils, coils) << boards;
  }
}

BenchPort NineBoards() {
  std::string settings = "0,0,9";
  for (int board = 1; board <= 9; ++board) settings += "," + std::to_string(board) + ",2";
  // Eight points a board make 72, and board n begins at digital (n - 1) * 8.
  return {.protocol = "VARNEL", .settings = settings + ",end", .digitals = 72};
}

TEST(Varnel, OneDeadBoardARoundIsTried) {
  PortBench port{{NineBoards()}};
  Boards plant{port};
  plant.run(3s);
  plant.dead = {1, 2, 3, 4, 6, 7, 8, 9};
  plant.run(45s);  // until each had one long try, in which a slow one would have answered
  plant.asked.clear();
  plant.run(20s);
  // Board 5 has to come round about every 1.1 s, which leaves time to wait for one silent board in
  // between but not for eight.
  EXPECT_GE(plant.asked[5], 18);
}

// All that it says comes while others are asked.
TEST(Varnel, ABoardSlowerThanTheAnswerTimeGetsItsModes) {
  PortBench port{{NineBoards()}};
  Boards plant{.port = port, .takes = {{2, 1.2}}};
  plant.run(20s);
  // Digital 8 is the first of board 2. Its state turns 1 only when a reading is taken, though each
  // reply comes 1.2 s after its request.
  EXPECT_EQ(port.di(8).DiState, 1);
}

TEST(Varnel, ABoardThatWasAwayGetsItsModesAgain) {
  PortBench port{{BenchPort{.protocol = "VARNEL", .settings = "0,0,1,2,2,end"}, WaitingPort()}};
  Boards plant{port};
  plant.run(1s);
  plant.dead = {2};
  plant.run(5s);
  // The boards no longer run from here, and what was sent meanwhile is dropped, so the next
  // request is a fresh one. It has to be the modes and not a reading.
  port.run(2s);
  port.sent();
  EXPECT_EQ(Next(port), Crc("02 10 00 0A 00 01 02 00 FF"));
}

// It lives, but nobody reads it.
TEST(Varnel, ABoardThatRefusesItsModesKeepsNoValue) {
  PortBench port{{BenchPort{.protocol = "VARNEL", .settings = "0,0,1,2,2,end"}}};
  Boards plant{port};
  plant.run(3s);
  EXPECT_EQ(port.di(0).DiState, 1);
  plant.dead = {2};
  plant.run(5s);
  for (int second = 0; second < 90; ++second) {
    if (!Next(port).empty()) port.receive(Crc("02 90 04"));
    port.run(1s);
  }
  EXPECT_EQ(port.di(0).DiState, 0);
}

TEST(Varnel, ABoardWithoutPointsLeavesTheOthersAlone) {
  PortBench port{{BenchPort{.protocol = "VARNEL",
                            .settings = "0,0,2,1,0,2,2,end",
                            .analogs = 0,
                            .counters = 0,
                            .setpoints = 0}}};
  Exchange(port, "02 10 00 0A 00 01 02 00 FF", "02 10 00 0A 00 01");
  Exchange(port, "02 03 00 09 00 02", "02 03 04 00 80 00 FF");
  // Board 1 is of kind 0 and takes no numbers, so bit 7 of board 2 is digital 7.
  EXPECT_EQ(port.digital(7), 1);
}

TEST(Varnel, AControlReachesItsCoilOrIsRefused) {
  {
    PortBench port{"VARNEL", "0,0,1,1,1,end"};  // inputs, and no relay board
    EXPECT_FALSE(Command(1, 2, 1));
  }
  PortBench port{{BenchPort{.protocol = "VARNEL",
                            .settings = "0,0,1,5,7,end",
                            .analogs = 0,
                            .counters = 0,
                            .controls = 4,
                            .points = "6,0,3,20,0,1"}}};
  Exchange(port, "05 03 00 10 00 01", "05 03 02 00 F0");
  Exchange(port, "05 01 00 06 00 03", "05 01 01 04");
  // Points count from 1 and digitals from 0, so coils 6 to 8, at points 6 to 8, are digital 5 to
  // 7. Of these the answer 04 has only the third one on. Digital 4 is bit 4 of the F0.
  EXPECT_EQ(std::vector({port.digital(4), port.digital(5), port.digital(7)}),
            std::vector({1, 0, 1}));
  // There are controls 1 to 4, and the fourth, at point 20, has no coil behind it.
  for (const int number : {0, 4, 5}) EXPECT_FALSE(Command(number, 2, 1)) << number;
  // Step 1 is accepted but sends nothing: the next write is that of control 3, with 00 00 because
  // operation 2 opens the coil.
  EXPECT_TRUE(Command(1, 1, 1));
  EXPECT_TRUE(Command(3, 2, 2));
  Exchange(port, "05 05 00 08 00 00", "05 05 00 08 00 00");

  Command(1, 2, 1);
  Command(2, 2, 1);
  Command(2, 3, 1);  // it is cancelled before its turn
  Exchange(port, "05 05 00 06 FF 00", "05 05 00 06 FF 00");
  EXPECT_THAT(Next(port), Not(HasSubstr("05 05")));

  // Behind these the last has waited too long.
  for (int i = 0; i < 35; ++i) Command(2, 2, 1);
  Command(1, 2, 1);
  port.run(45s);
  // No time passes before the port closes, so this one is still waiting then. It must not leave
  // after the reopening, when nobody expects the relay to move any more.
  Command(1, 2, 1);
  port.close();
  EXPECT_FALSE(Command(1, 2, 1));
  port.run(30ms);
  port.open();
  port.run(5s);
  EXPECT_THAT(port.sent(), Not(HasSubstr("05 05 00 06")));
}

TEST(Varnel, OnlyItsOwnEchoEndsAControl) {
  PortBench port{{{.protocol = "VARNEL", .settings = "0,0,1,2,2,end"}, WaitingPort()}};
  // Another coil, the opposite state and the answer to a reading leave the control open, and it is
  // told as failed within the 3.5 s below.
  for (const auto& [reply, told] : {std::pair{"02 05 00 02 FF 00", "1+"},
                                    {"02 85 04", "1-"},
                                    {"02 05 00 01 FF 00", ""},
                                    {"02 05 00 02 00 00", ""},
                                    {"02 03 02 00 01", ""}}) {
    port.sent();
    Order(1, true);
    Exchange(port, "02 05 00 02 FF 00", reply);
    EXPECT_EQ(Told(), told) << reply;
    port.run(3500ms);
    EXPECT_EQ(Told(), *told == 0 ? "1-" : "") << reply;
  }
}

TEST(Varnel, ABoardWithoutAddressKeepsItsNumbersButNothingIsBroadcast) {
  // The first address is blank, and address 0 would speak to all boards at once, so control 1 is
  // refused. Its board still keeps controls 1 to 8, which makes control 9 the first coil of board
  // 4.
  PortBench port{{BenchPort{.protocol = "VARNEL", .settings = "0,0,2,,2,4,2,end", .controls = 16}}};
  Exchange(port, "04 10 00 0A 00 01 02 00 FF", "04 10 00 0A 00 01");
  EXPECT_FALSE(Command(1, 2, 1));
  EXPECT_TRUE(Command(9, 2, 1));
  Exchange(port, "04 05 00 01 FF 00", "04 05 00 01 FF 00");
}

TEST(Varnel, ModulesSpeakBehindAHeaderAndEventsFindTheirPoint) {
  PortBench port{"VARNEL", "0,0,3,1,6,2,5,3,5,end"};
  std::string values = "41 20 00 00";
  for (int i = 0; i < 20; ++i) values += " 00";
  // The header ends with the number of bytes behind it: 0x1B = 27 is 3 + 24, the twelve registers
  // asked for. They hold six floats, and 41 20 00 00 is 10.
  Exchange(port, "00 00 00 00 00 06 01 03 0E 11 00 0C", "00 00 00 00 00 1B 01 03 18 " + values);
  EXPECT_EQ(port.analog(0), 10);
  EXPECT_EQ(Next(port), "00 00 00 00 00 06 02 02 08 00 00 01");
  // The FF before the header is noise and has to be skipped. Bit 5 of the 20 is digital 5.
  port.receive("FF 00 00 00 00 00 04 02 02 01 20");
  EXPECT_EQ(port.digital(5), 1);
  EXPECT_EQ(Next(port), "00 00 00 00 00 06 03 02 08 00 00 01");
  // 80 where the byte count would be tells of a waiting event, which the next request fetches. A
  // digital module has six points, so bit 0 of this one is digital 6.
  port.receive("00 00 00 00 00 04 03 02 80 01");
  EXPECT_EQ(port.digital(6), 1);
  EXPECT_EQ(Next(port), "00 00 00 00 00 06 03 03 0B 00 00 04");
  // EA 5F is 59999 ms, so 59 s and 999 ms. Then come minute 7, hour 14, day 5, month 3 and year
  // 24. The 83 is input 3 coming on, so digital 6 + 2 = 8.
  port.receive("00 00 00 00 00 0D 03 03 0A EA 5F 07 0E 05 03 00 18 01 83");
  const DAY_TIME time = port.di(8).SoeTime[1];
  EXPECT_EQ(
      std::vector<int>({time.Year, time.Month, time.Day, time.Hour, time.Min, time.Sec, time.mSec}),
      std::vector({2024, 3, 5, 14, 7, 59, 999}));
}

// One of its contacts chatters.
TEST(Varnel, AModuleThatAlwaysHasAnotherEventLeavesTheOthersTheirTurns) {
  PortBench port{"VARNEL", "0,0,2,1,5,2,5,end"};
  const std::map<std::string, std::string> answers = {
      {"00 00 00 00 00 06 01 02 08 00 00 01", "00 00 00 00 00 04 01 02 80 01"},
      {"00 00 00 00 00 06 01 03 0B 00 00 04",
       "00 00 00 00 00 0D 01 03 80 EA 5F 07 0E 05 03 00 18 01 00"},
      {"00 00 00 00 00 06 02 02 08 00 00 01", "00 00 00 00 00 04 02 02 01 01"}};
  std::map<std::string, int> asked;
  // 60 s in steps of 10 ms. The event's answer carries the 80 too, so there is always one more to
  // fetch.
  for (int i = 0; i < 6000; ++i) {
    port.run(10ms);
    const std::string request = port.sent();
    if (request.empty()) continue;
    ++asked[request];
    // A request that isn't in the table makes this throw, so an unexpected one fails the test.
    port.receive(answers.at(request));
  }
  for (const auto& [request, answer] : answers) EXPECT_GE(asked[request], 20) << request;
  EXPECT_LE(TagsOfCmds(0, kit::kCommand).size(), 2U) << "each event is asked for once";
}

// Input 3 of a module has come on.
TEST(Varnel, AnEventOfAnInvertedInputTellsItsComplement) {
  for (const bool inverted : {false, true}) {
    PortBench port{"VARNEL", "0,0,1,3,5,end"};
    static_cast<DI_DEF*>(SioParam[0].m_psVelox->DiPtr)[2].bInvertFlag = inverted;
    // Static, so that the lambda can write to it without a capture. The -1 of each pass stays if
    // no event is told.
    static int told;
    told = -1;
    Upward.SetSoeData_EX = [](int, auto* event) { told = event->bStatus; };
    EXPECT_EQ(Next(port), "00 00 00 00 00 06 03 02 08 00 00 01");
    port.receive("00 00 00 00 00 04 03 02 80 04");
    EXPECT_EQ(Next(port), "00 00 00 00 00 06 03 03 0B 00 00 04");
    port.receive("00 00 00 00 00 0D 03 03 0A EA 5F 07 0E 05 03 00 18 01 83");
    Upward = {};
    EXPECT_EQ(port.digital(2), !inverted);
    EXPECT_EQ(told, !inverted);
  }
}

}  // namespace
