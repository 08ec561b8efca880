// Controls, set points, digital outputs and clocks on their way to devices, and the answers.
#include <gmock/gmock.h>

#include <cmath>
#include <set>
#include <sstream>

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "drivers/modbus/master/requests.h"
#include "drivers/modbus/modbus.h"
#include "link/tool/toolservice.h"
#include "port/portqueue.h"
#include "records/upward.h"
#include "route/bysource.h"
#include "route/commands.h"
#include "support/deafpeer.h"
#include "support/runninglog.h"
#include "support/waitingport.h"
#include "unit/drivers/modbus/line.h"

namespace {

// The numbers go out as single bytes at the end of the message that Control() builds, so they are
// part of what a host sends and must keep their values.
enum STEP { SELECT = 1, EXECUTE = 2, CANCEL = 3 };
enum OPERATION { CLOSE = 1, OPEN = 2 };

// Global because the callback that fills it captures nothing. All benches of this program share
// it: a new Breakers empties it, and Answers() takes out what has gathered.
std::string answers;

// Hears what a host hears: "3+ " for control 3 done, "3- " for refused.
struct Breakers : Master {
  // By default there is one device, whose frames begin with address 01. Breakers are numbered from
  // 1 through the devices in turn, so with kBreakers and two devices 1 to 4 belong to the first
  // and 5 to 8 to the second.
  explicit Breakers(const std::string& meter, const std::vector<MeterLine>& meters = {{}},
                    const MasterLine& settings = {}, BenchPort port = {})
      : Master(meter, meters, settings, std::move(port)) {
    answers.clear();
    // The first two bytes are the control's number with the low byte first, the third is nonzero
    // for success. Higher bits of a number are not in the answer: 70000 comes back as 4464.
    Upward.SetYkYtAckData = [](int, const BYTE* ack) {
      answers += std::to_string(ack[0] | ack[1] << 8) + (ack[2] ? "+ " : "- ");
    };
  }
};
// Reading empties the string, so an expectation covers just what was told since the call before
// it. A test that skips a call finds the older answers in front of the newer ones.
std::string Answers() { return std::exchange(answers, {}); }

// Ten bytes: four zero bytes, the point with its low byte first, the step and the operation.
// Points count from 1 here, while Order() in the tests with a WaitingPort counts from 0.
void Control(int point, STEP step, OPERATION operation) {
  BYTE message[10];
  ByteWriter(message, sizeof message)
      .u32le(0)
      .u32le(static_cast<DWORD>(point))
      .u8(static_cast<BYTE>(step))
      .u8(static_cast<BYTE>(operation));
  SendYkYtCommand(0, message, sizeof message);
}

// A row holds the function, the number of steps, then 0 and the steps that open or 1 and the steps
// that close. A step is register, value and pause in ms. Closing breaker 2 thus writes 3 to
// register 100, waits 500 ms and writes 4 to 101. 65280 is FF00, which switches a coil on.
const std::string kBreakers =
    "4,YKCMD,5,1,0,16,0,0,1,16,65280,0\r\n"
    ",,6,2,0,100,1,500,101,2,0,1,100,3,500,101,4,0\r\n"
    ",,16,1,0,200,7,0,1,200,8,0\r\n"
    ",,5,1,0,17,0,0\r\n";  // can only be opened

// A selection is answered from the tables without a frame, an execution by the device's echo. The
// cancellation comes when the opening is already done, so it is confirmed on its own and sends
// nothing: the two answers are the opening's and the cancellation's.
TEST(ModbusControls, ASelectionIsConfirmedAndAnExecutionWritten) {
  Breakers line(kBreakers);
  Control(1, SELECT, CLOSE);
  EXPECT_EQ(line.request(), "");
  EXPECT_EQ(Answers(), "1+ ");
  Control(1, EXECUTE, CLOSE);
  EXPECT_EQ(Answers(), "");  // not before the device has done it
  line.exchange("01 05 00 10 FF 00", "01 05 00 10 FF 00");
  EXPECT_EQ(Answers(), "1+ ");
  Control(1, EXECUTE, OPEN);
  line.exchange("01 05 00 10 00 00", "01 05 00 10 00 00");
  Control(1, CANCEL, OPEN);
  EXPECT_EQ(Answers(), "1+ 1+ ");
  EXPECT_EQ(line.request(), "");
  Control(3, EXECUTE, CLOSE);
  line.exchange("01 10 00 C8 00 01 02 00 08", "01 10 00 C8 00 01");
}

// The first step of breaker 2 orders a pause of 500 ms. Nothing may leave in the first 450 ms
// behind the echo, and the second step has to be out by 570 ms.
TEST(ModbusControls, StepsKeepTheirDelays) {
  Breakers line(kBreakers);
  Control(2, EXECUTE, CLOSE);
  line.exchange("01 06 00 64 00 03", "01 06 00 64 00 03");
  line.run(450ms);
  EXPECT_EQ(line.sent(), "");
  line.run(120ms);
  EXPECT_EQ(line.sent(), Rtu("01 06 00 65 00 04"));
}

// A gateway that is at work for others may hold back a step, but not the next one.
TEST(ModbusControls, APulseLastsAsLongAsOrderedBehindAGateway) {
  // On a direct line the pause counts from when the first step left, behind a gateway from its
  // echo. With an echo after 400 ms, the direct line's next step is due at 500 ms and so is out by
  // 850 ms. Behind a gateway it is due 500 ms after the echo: not yet at 450 ms, but at 550 ms.
  // Counted from the sending, a late pulse would be cut short.
  for (const bool gateway : {false, true}) {
    const std::string link = gateway ? "502,192.168.1.20,3,0,0.0.0.0,0" : "";
    for (const auto held : {400ms, 900ms}) {
      Breakers line("1,YKCMD,6,2,1,10,1,500,10,0,0", {{}}, {.tcp = gateway}, {.link = link});
      Control(1, EXECUTE, CLOSE);
      const std::string on = line.request();
      line.run(held);
      // The echo of a single register's write is the same as the request, so the request itself
      // serves as the answer.
      line.receive(on);
      line.run(450ms);
      EXPECT_EQ(line.sent().empty(), gateway) << held.count();
      line.run(100ms);
      EXPECT_EQ(line.sent(), gateway ? Tcp("01 06 00 0A 00 00") : "") << held.count();
    }
  }
}

// Both echoes arrive at once and match the first step. The spare one must not be kept for the
// second step, which has to leave and be echoed itself before success is told. Point 1 is the
// second row of kBreakers here, because Order() counts from 0.
TEST(ModbusControls, TwoEchoesOfOneStepDontStandForTwoSteps) {
  PortBench line{
      {{.protocol = "MODBUS", .settings = MasterLine{}.with({{}}), .retry = 1}, WaitingPort()},
      {{"inf/meter.inf", kBreakers}}};
  const std::string first = Rtu("01 06 00 64 00 03"), second = Rtu("01 06 00 65 00 04");
  Order(1, true);
  line.run(1800ms);
  EXPECT_EQ(line.sent(), first) << "a second one might move the breaker again";
  line.receive(first + " " + first);
  line.run(700ms);
  EXPECT_EQ(Told(), "");
  EXPECT_EQ(line.sent(), second);
  line.receive(second);
  EXPECT_EQ(Told(), "1+");
}

// Both steps are the same frame, so an echo can't be told apart by its content. It ends just the
// step that is under way, and the host hears of success after two writes and two echoes.
TEST(ModbusControls, ACoilThatIsWrittenTwiceIsDoneWithTheSecondEcho) {
  Breakers line("1,YKCMD,5,2,0,16,0,0,16,0,0,1,16,65280,0,16,65280,0\r\n");
  Control(1, EXECUTE, CLOSE);
  line.exchange("01 05 00 10 FF 00", "01 05 00 10 FF 00");
  EXPECT_EQ(Answers(), "");
  line.exchange("01 05 00 10 FF 00", "01 05 00 10 FF 00");
  EXPECT_EQ(Answers(), "1+ ");
}

// One control may be on its way and the other still in the queue when the line closes. Both are
// answered as failed, in the order in which they were given, so that no host is left without an
// answer.
TEST(ModbusControls, AClosedLineFailsAllThatWait) {
  Breakers line(kBreakers);
  Control(1, EXECUTE, CLOSE);
  Control(2, EXECUTE, CLOSE);
  line.run(50ms);
  line.close();
  line.run(50ms);
  EXPECT_EQ(Answers(), "1- 2- ");
}

// One frame in a minute shows two things. The execution isn't repeated although two tries are set,
// and control 6, which waited behind it, is answered as failed without leaving. Otherwise its
// breaker would move after its host had heard that it failed.
TEST(ModbusControls, NobodyWantsOneWhoseAskerHasGivenUp) {
  Breakers line(kBreakers, {{.address = 1}, {.address = 2}}, {}, {.retry = 2, .retryTime = 4});
  Control(1, EXECUTE, CLOSE);  // device 1 is gone
  Control(6, EXECUTE, CLOSE);
  line.run(60s);
  EXPECT_EQ(line.sent(), Rtu("01 05 00 10 FF 00"));
  EXPECT_EQ(Answers(), "1- 6- ");
}

// One device with four breakers: 0, 5, 9 and 70000 are beyond them and refused at once. Breaker 4
// has steps for opening alone, so closing it is refused at the selection already, before a host
// relies on it.
TEST(ModbusControls, WhatNoDeviceCanDoIsRefused) {
  Breakers line(kBreakers);
  for (const int point : {0, 5, 9, 70000}) {
    Control(point, EXECUTE, CLOSE);
    EXPECT_EQ(Answers(), std::to_string(point & 0xFFFF) + "- ");
  }
  Control(4, SELECT, CLOSE);
  EXPECT_EQ(Answers(), "4- ");
  Control(4, EXECUTE, OPEN);
  line.exchange("01 05 00 11 00 00", "01 05 00 11 00 00");
  EXPECT_EQ(Answers(), "4+ ");
}

// Both devices use the same template and so the same coil. Control 5 is the first breaker of the
// second device, and just the address in front tells the two frames apart.
TEST(ModbusControls, AnEchoAnswersTheControlOfItsOwnDevice) {
  Breakers line(kBreakers, {{.address = 1}, {.address = 2}});
  Control(5, EXECUTE, CLOSE);
  line.exchange("02 05 00 10 FF 00", "02 05 00 10 FF 00");
  EXPECT_EQ(Answers(), "5+ ");
}

// The echo comes after 2.5 s, longer than a reading may take. It still counts, and the frame has
// left once in all that time: a repeat would switch the breaker again.
TEST(ModbusControls, ASlowRelaysEchoCounts) {
  Breakers line(kBreakers);
  Control(1, EXECUTE, CLOSE);
  line.run(2500ms);  // readings are answered within 1 s
  line.receive(Rtu("01 05 00 10 FF 00"));
  line.run(4s);
  EXPECT_EQ(Answers(), "1+ ");
  EXPECT_EQ(line.sent(), Rtu("01 05 00 10 FF 00"));
}

// Behind a silent reading a host's request waits for late answers, but not while a control waits.
TEST(ModbusControls, NoneWaitsBehindARequestThatRests) {
  Breakers line(kBreakers + "1,YCCMD,3,0,1,3,9,1\r\n", {{}}, {.sequence = "a"});
  EXPECT_EQ(line.request(), Rtu("01 03 00 00 00 01"));
  MakeModbusCommand5(0, GROUP_AI, 1, kit::kCommand, 1);
  Control(1, EXECUTE, CLOSE);
  line.run(2300ms);  // each of the two has an answer time
  EXPECT_EQ(line.sent(), Rtu("01 03 00 09 00 01") + " | " + Rtu("01 05 00 10 FF 00"));
}

// Exception 05 is Modbus's "acknowledge": the device has taken the request and needs longer for
// it. It therefore ends a step like an echo does, and the next one follows after the pause of 500
// ms.
TEST(ModbusControls, ADeviceThatIsAtWorkOnOneHasntRefusedIt) {
  Breakers line(kBreakers);
  Control(2, EXECUTE, CLOSE);
  line.exchange("01 06 00 64 00 03", "01 86 05");
  line.run(500ms);
  line.exchange("01 06 00 65 00 04", "01 86 05");
  EXPECT_EQ(Answers(), "2+ ");
}

TEST(ModbusControls, AreDoneWithTheirLastStep) {
  // Both breakers are enabled by coil 9 and switched by coil 10.
  Breakers line(
      "2,YKCMD,5,3,0,9,65280,0,16,0,0,10,65280,0,1,9,65280,0,16,65280,0,10,65280,0\r\n"
      ",,5,3,0,9,65280,0,17,0,0,10,65280,0,1,9,65280,0,17,65280,0,10,65280,0\r\n");
  // The first round confirms the last step and the second refuses it with exception 04. The two
  // steps before it are confirmed in both, and that alone tells the host nothing: success and
  // failure both hang on the last one.
  for (const bool refused : {false, true}) {
    Control(2, EXECUTE, CLOSE);
    line.exchange("01 05 00 09 FF 00", "01 05 00 09 FF 00");
    line.exchange("01 05 00 11 FF 00", "01 05 00 11 FF 00");
    EXPECT_EQ(Answers(), "");
    line.exchange("01 05 00 0A FF 00", refused ? "01 85 04" : "01 05 00 0A FF 00");
    EXPECT_EQ(Answers(), refused ? "2- " : "2+ ");
  }
  // Coil 10 would switch the breaker that was chosen before.
  Control(1, EXECUTE, CLOSE);
  line.exchange("01 05 00 09 FF 00", "01 05 00 09 FF 00");
  line.exchange("01 05 00 10 FF 00", "01 85 04");
  EXPECT_EQ(line.request(), "");
}

// Control 1 is still in the queue and can be taken back, which gives two answers: its execution
// has failed, its cancellation has succeeded. Control 2 has done its first step when it is
// cancelled, so its second one leaves all the same instead of leaving the sequence half done.
TEST(ModbusControls, DontLeaveAfterTheyWereCancelled) {
  Breakers line(kBreakers);
  Control(1, EXECUTE, CLOSE);
  Control(2, EXECUTE, CLOSE);
  Control(1, CANCEL, CLOSE);
  EXPECT_EQ(Answers(), "1- 1+ ");  // the execution isn't, the cancellation is
  line.exchange("01 06 00 64 00 03", "01 06 00 64 00 03");
  Control(2, CANCEL, CLOSE);  // half of it is done
  line.exchange("01 06 00 65 00 04", "01 06 00 65 00 04");
}

// The last two bytes are a wrong checksum, but everything before them matches the request. For a
// control that is proof enough: taking it for silence would risk a second move or tell the host of
// a failure that wasn't one.
TEST(ModbusControls, AConfirmationWithABrokenCheckSumCounts) {
  Breakers line(kBreakers, {{}}, {}, {.retry = 2});
  Control(1, EXECUTE, CLOSE);
  line.request();
  line.receive("01 05 00 10 FF 00 00 00");
  EXPECT_EQ(Answers(), "1+ ");
  line.run(3s);
  EXPECT_EQ(line.sent(), "");  // the breaker isn't closed again
}

// Nor does it tell that the breaker has moved.
TEST(ModbusControls, AnotherEchoIsNoReasonToSwitchAgain) {
  const std::string request = Rtu("01 05 00 10 FF 00");
  std::string address = request, value = request;  // with a wrong bit on its way back
  // A byte takes three characters in the text, so byte 3, the coil's low half, starts at 9 and
  // byte 4, the value's high half, at 12. The checksum stays that of the true echo. Unlike the
  // confirmation above, these differ in what they say.
  address.replace(9, 2, "11");
  value.replace(12, 2, "FE");
  // The first echo is sound but names another coil, the other two are damaged. Each must end in a
  // failure told to the host, without a second frame although two tries are set.
  for (const std::string& echo : {Rtu("01 05 00 63 FF 00"), address, value}) {
    SCOPED_TRACE(echo);
    Breakers line(kBreakers, {{}}, {}, {.retry = 2});
    Control(1, EXECUTE, CLOSE);
    EXPECT_EQ(line.request(), request);
    line.receive(echo);
    line.run(4s);
    EXPECT_EQ(line.sent(), "");
    EXPECT_EQ(Answers(), "1- ");
  }
}

// The echo for coil 16 comes while the request for coil 17 is out. It is too late for control 1,
// which has been told as failed, and must not confirm control 4, whose own echo follows.
TEST(ModbusControls, TheLateEchoOfOneDoesntAnswerTheNext) {
  Breakers line(kBreakers, {{}}, {}, {.retry = 1});
  Control(1, EXECUTE, CLOSE);
  Control(4, EXECUTE, OPEN);
  line.request();
  line.run(2500ms);
  line.exchange("01 05 00 11 00 00", "01 05 00 10 FF 00");
  line.receive(Rtu("01 05 00 11 00 00"));
  EXPECT_EQ(Answers(), "1- 4+ ");
}

// Control 3 has one step and control 2 has two. The answer to the first must not wait for the
// second, nor the first one's echo count as a step of the second, although one device does both.
TEST(ModbusControls, EachOfTwoForOneDeviceHearsHowItHasEnded) {
  Breakers line(kBreakers);
  Control(3, EXECUTE, CLOSE);
  Control(2, EXECUTE, CLOSE);
  line.exchange("01 10 00 C8 00 01 02 00 08", "01 10 00 C8 00 01");
  EXPECT_EQ(Answers(), "3+ ");
  line.exchange("01 06 00 64 00 03", "01 06 00 64 00 03");
  line.exchange("01 06 00 65 00 04", "01 06 00 65 00 04");
  EXPECT_EQ(Answers(), "2+ ");
}

// The reading is given up after less than 500 ms so that the control can leave. Its answer then
// arrives, even twice, while the control waits for its echo, and may neither confirm nor fail it.
// Just the end of the request is compared because the header in front holds a number that may
// differ from frame to frame.
TEST(ModbusControls, ALateReadingOverTcpDoesntEndOne) {
  Breakers line(kBreakers + "1,YCCMD,3,0,1\r\n", {{}}, {.sequence = "a", .tcp = true});
  EXPECT_NE(line.request(), "");
  Control(1, EXECUTE, CLOSE);
  line.run(500ms);  // the reading is given up
  EXPECT_THAT(line.request(), testing::EndsWith("01 05 00 10 FF 00"));
  for (int i = 0; i < 2; ++i) line.receive(Tcp("01 03 02 00 07"));
  EXPECT_EQ(Answers(), "");
  line.receive(Tcp("01 05 00 10 FF 00"));
  EXPECT_EQ(Answers(), "1+ ");
}

TEST(ModbusControls, ItsEchoOverTcpCountsBehindALostRequest) {
  // What was lost before is either a reading or the same control. In the second case the earlier
  // one has to be told as failed first. The echo that follows the new request then belongs to that
  // one and must not be set aside as a late answer to the old.
  for (const bool lostOneLikeIt : {false, true}) {
    Breakers line(kBreakers + "1,YCCMD,3,0,1\r\n", {{}},
                  {.sequence = lostOneLikeIt ? "" : "a", .tcp = true});
    if (lostOneLikeIt) Control(1, EXECUTE, CLOSE);
    EXPECT_NE(line.request(), "");
    if (lostOneLikeIt) line.run(3500ms);
    EXPECT_EQ(Answers(), lostOneLikeIt ? "1- " : "");
    Control(1, EXECUTE, CLOSE);
    line.run(500ms);
    EXPECT_THAT(line.request(), testing::EndsWith("01 05 00 10 FF 00"));
    line.receive(Tcp("01 05 00 10 FF 00"));
    EXPECT_EQ(Answers(), "1+ ") << lostOneLikeIt;
  }
}

// A selection confirmed on an open line gives no right to an execution on a closed one. It is
// refused at once rather than kept, since a breaker that moved whenever the line came back would
// surprise everyone.
TEST(ModbusControls, NothingWaitsForALineToComeBack) {
  Breakers line(kBreakers);
  Control(2, SELECT, CLOSE);
  EXPECT_EQ(Answers(), "2+ ");
  line.close();
  Control(2, EXECUTE, CLOSE);
  EXPECT_EQ(Answers(), "2- ");
  line.open();
  EXPECT_EQ(line.request(), "");
}

TEST(ModbusControls, AreQueuedWholeOrRefused) {
  Breakers line(kBreakers);
  // The entry for these bytes takes 10 more of its own, which leaves 30. Breaker 2 needs two steps
  // of 20 and doesn't fit, breaker 1 needs one and does. If the first step alone were queued, the
  // device would be left in the middle of a sequence.
  const std::vector<BYTE> others(kRingBytes - 40);  // 30 bytes are left, a step takes 20
  ASSERT_TRUE(PutPollCmdToBuf(0, 1, 0, others.data(), static_cast<int>(others.size()), 0));
  Control(2, EXECUTE, CLOSE);
  EXPECT_EQ(Answers(), "2- ");
  Control(1, EXECUTE, CLOSE);
  EXPECT_EQ(Answers(), "");
  line.run(3s);
  // The long frame of zeros leaves first. The one control that follows shows that nothing of
  // breaker 2's steps was put into the queue.
  EXPECT_TRUE(line.sent().ends_with("00 00 | " + Rtu("01 05 00 10 FF 00")));
}

// Breaker 1's state is in the reading of inputs 16 to 19, which the polling alone wouldn't send
// here. The control brings it forward. It takes every other turn, so the analogs still get theirs,
// and after it has shown the breaker closed just the analogs follow. The reading from 32 holds no
// controlled state and isn't sent.
TEST(ModbusControls, TheControlledStateIsReadBackFirst) {
  Breakers line(kBreakers +
                    "1,YCCMD,3,0,1\r\n"
                    "1,YAOXINCMD,2,16,4,2,32,4\r\n",
                {{}}, {.sequence = "a"});
  line.exchange("01 03 00 00 00 01", "01 03 02 00 00");
  kit::WriteState(0, 0, 0);
  Control(1, EXECUTE, CLOSE);
  line.exchange("01 05 00 10 FF 00", "01 05 00 10 FF 00");
  line.exchange("01 02 00 10 00 04", "01 02 01 00");
  line.exchange("01 03 00 00 00 01", "01 03 02 00 00");  // in every other turn
  line.exchange("01 02 00 10 00 04", "01 02 01 01");
  line.exchange("01 03 00 00 00 01", "01 03 02 00 00");
  line.exchange("01 03 00 00 00 01", "01 03 02 00 00");
}

// The three steps become one write of three registers from 10 on, with the values 1, 2 and 0. The
// registers of the later steps are 0 in the template and play no part. The 0 at the end is in the
// same frame, so nothing has to be released when no answer comes.
TEST(ModbusControls, SomeDevicesTakeAllStepsInOneFrame) {
  Breakers line("1,YKCMD,16,3,0,10,1,0,0,2,0,0,0,0", {{.model = "spa200f"}});
  Control(1, EXECUTE, OPEN);
  line.run(9s);
  EXPECT_EQ(line.sent(), Rtu("01 10 00 0A 00 03 06 00 01 00 02 00 00")) << "no release";
}

// A relay that isn't released keeps its breaker's coil under power, and what has no choice before
// it moves the breaker that was chosen last.
TEST(ModbusControls, BehindALostStepOnlyTheRelayIsReleased) {
  // A release is a step that writes 0 to a register that an earlier step of the list sets. For
  // 60=7, 61=1, 61=0, 62=1 with the first one lost, 61=0 alone still leaves. In 60=7, 61=0 nothing
  // has set 61, so that 0 may be a choice and stays. The frames in "lost" count from 1, and
  // success depends on the step that moves the breaker, not on its release.
  const struct {
    std::string steps;  // of one who closes: register, value, pause
    std::set<int> lost;
    std::string leaves, told;
    std::chrono::milliseconds latency = 0ms;
  } cases[] = {
      {"10,1,500,10,0,0", {2, 3}, "10=1 10=0 10=0 10=0 ", "1+ "},
      {"10,1,500,10,0,0", {2, 3}, "10=1 10=0 10=0 10=0 ", "1+ ", 1500ms},
      {"10,1,500,10,0,0", {2, 3, 4}, "10=1 10=0 10=0 10=0 10=0 ", "1+ "},
      {"10,1,500,10,0,0", {1}, "10=1 10=0 ", "1- "},
      {"60,7,0,61,1,0", {1}, "60=7 ", "1- "},
      {"60,7,0,60,1,0", {1}, "60=7 ", "1- "},
      {"60,7,0,61,0,0", {1}, "60=7 ", "1- "},
      {"60,7,0,61,1,0,61,0,0,62,1,0", {1}, "60=7 61=0 ", "1- "},
      {"60,7,0,61,1,0,61,0,0,62,1,0", {2}, "60=7 61=1 61=0 ", "1- "},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.steps);
    // A step is three numbers: "10,1,500,10,0,0" has five commas, so (5 + 1) / 3 gives 2 steps.
    const auto steps = (std::ranges::count(row.steps, ',') + 1) / 3;
    Breakers line("1,YKCMD,6," + std::to_string(steps) + ",1," + row.steps);
    Control(1, EXECUTE, CLOSE);
    std::string left;
    // A frame sets the count of silent turns back, and the loop's own increment makes it 1 at
    // once. The control counts as finished after four further turns without a frame, or five if
    // none has left at all. That leaves a release time to be tried again.
    for (int frame = 1, silent = 0; silent < 5; ++silent) {
      const std::string request = line.request();
      if (request.empty()) continue;
      const std::vector<BYTE> bytes = FromHex(request);
      // The low bytes of register and value are enough, as all numbers in the table are below 256.
      left += std::to_string(bytes[3]) + "=" + std::to_string(bytes[5]) + " ";
      silent = 0;
      if (row.lost.contains(frame++)) continue;
      line.run(row.latency);
      line.receive(request);
    }
    EXPECT_EQ(left, row.leaves);
    EXPECT_EQ(Answers(), row.told);
  }
}

// A second breaker is often switched within the same seconds.
TEST(ModbusControls, ADeadRelaysReleaseTakesNoLongerThanAnyStep) {
  // One breaker in each device, so control 2 is for the second address. The loop stops at the
  // first frame for it. If the dead relay's release used up the three tries before that, control 2
  // would be given up in the queue and no such frame would come.
  Breakers line("1,YKCMD,6,2,1,10,1,500,10,0,0", {{.address = 1}, {.address = 2}}, {},
                {.retry = 3});
  Control(1, EXECUTE, CLOSE);
  Control(2, EXECUTE, CLOSE);
  std::string sent;
  for (int second = 0; second < 20 && !sent.starts_with("02"); ++second) sent = line.request();
  EXPECT_EQ(sent, Rtu("02 06 00 0A 00 01"));
}

// Nor do two tries of it keep the next breaker from moving.
TEST(ModbusControls, ADeadRelayIsTriedTwiceBeforeTheNextBreakersAskerGivesUp) {
  for (const bool tcp : {false, true}) {
    Breakers line("1,YKCMD,6,2,1,10,1,500,10,0,0", {{.address = 1}, {.address = 2}}, {.tcp = tcp},
                  {.retry = 2});
    // Breaker 1 is ordered twice and breaker 2 once, a second apart, so the dead relay holds up
    // the line with two orders when the third comes. Its frame has to leave within the nine
    // seconds that follow, with and without TCP.
    for (const int breaker : {1, 1, 2}) {
      Control(breaker, EXECUTE, CLOSE);
      line.run(1s);
    }
    line.run(9s);
    EXPECT_THAT(line.sent(), testing::HasSubstr("02 06 00 0A 00 01")) << tcp;
  }
}

// A gateway that is at work for others may yet pass on what it has got, but not what it refuses.
TEST(ModbusControls, SilenceBehindAGatewayIsToldAsFailedWhenTheTimeIsOver) {
  // The relay says nothing at all, or the gateway reports that it can't reach it, or the
  // connection itself is dead.
  enum Relay { kSilent, kRefuses, kLost };
  const struct {
    const char* link;
    Relay relay;
    std::chrono::milliseconds told;  // within the second before it
  } cases[] = {
      {"502,192.168.1.20,3,0,0.0.0.0,0", kSilent, 11s},
      {"502,192.168.1.20,3,0,0.0.0.0,0", kRefuses, 2s},
      {"502,192.168.1.20,3,0,0.0.0.0,0", kLost, 3500ms},    // without power, or by the network
      {"502,192.168.1.20,1,0,0.0.0.0,0", kSilent, 4500ms},  // UDP: who knows whether it has arrived
      {"", kSilent, 4500ms},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.link + std::to_string(row.relay));
    // It lends the port its socket and is declared before the bench, so it is destroyed after it.
    const DeafPeer lost;
    Breakers line("1,YKCMD,6,2,1,10,1,500,10,0,0", {{}}, {.tcp = true}, {.link = row.link});
    if (row.relay == kLost) SioParam[0].CommSock = lost.deadLine();
    Control(1, EXECUTE, CLOSE);
    line.run(500ms);
    // Exception 0B is the gateway's word that its target didn't respond. There is nothing more to
    // wait for, which is why this row ends long before the silent one.
    if (row.relay == kRefuses) line.receive(Tcp("01 86 0B"));
    // Half a second has passed and a whole one follows, so the first check is at told - 1 s and
    // the second at told. For 11 s nothing may be heard at 10 s. No row may go below 1500 ms, or
    // this time would be negative.
    line.run(row.told - 1500ms);
    EXPECT_EQ(Answers(), "");
    line.run(1s);
    EXPECT_EQ(Answers(), "1- ");
  }
}

// A box with the coils of many breakers has just died, and somebody tries them all.
TEST(ModbusControls, WhatADeadRelayOwesHoldsUpNobody) {
  // Six breakers with one coil each, 10 to 15, as rows of one unit. Breaker 7 is therefore the
  // first one of the second device, with coil 10 again.
  std::string coils = "6,YKCMD";
  for (int coil = 10; coil < 16; ++coil) {
    const std::string number = std::to_string(coil);
    coils += (coil > 10 ? "\r\n," : "") + (",6,2,1," + number + ",1,0," + number + ",0,0");
  }
  Breakers line(coils, {{.address = 1}, {.address = 2}});
  // The six orders to the dead device each leave a release that isn't confirmed. When breaker 1 is
  // ordered again and then breaker 7, all of them are owed, and working them off first would keep
  // the healthy device waiting.
  for (int breaker = 1; breaker <= 6; ++breaker) {
    Control(breaker, EXECUTE, CLOSE);
    line.run(12s);
  }
  // Drops what has left so far, so that the last check sees just the frames of the final seven
  // seconds.
  line.sent();
  Control(1, EXECUTE, CLOSE);
  Control(7, EXECUTE, CLOSE);
  line.run(7s);
  EXPECT_THAT(line.sent(), testing::EndsWith(Rtu("02 06 00 0A 00 01")));
}

// Relays behind Modbus that are polled, each with a coil that closes its breaker and one that opens
// it. What each says to a write is the test's.
struct Relays : Breakers {
  // Closing pulses coil 10 and opening pulses coil 11, for 500 ms each. The constructor runs the
  // line for five seconds, so the relays have been heard before a test starts. The writes of that
  // time are dropped.
  explicit Relays(const MasterLine& settings = {.sequence = "d"})
      : Breakers("1,YAOXINCMD,2,16,8\r\n1,YKCMD,6,2,1,10,1,500,10,0,0,0,11,1,500,11,0,0",
                 {{.address = 1}, {.address = 2}}, settings) {
    operate(5s);
  }
  // The writes that leave within this time, as "1:10=1 ". Nothing: the relay is dead.
  std::string operate(std::chrono::milliseconds time) {
    std::string writes;
    // Goes in ticks of 10 ms, short enough to see a frame alone and to answer it in the tick in
    // which it left.
    for (; time > 0ms; time -= 10ms) {
      run(10ms);
      const std::string request = sent();
      if (request.empty()) continue;
      const std::vector<BYTE> frame = FromHex(request);
      const bool writing = frame[1] == 6;
      const int relay = frame[0];
      if (writing)
        writes += std::to_string(relay) + ":" + std::to_string(frame[3]) + "=" +
                  std::to_string(frame[5]) + " ";
      // The order of these cases matters. Silence goes first: a dead relay answers nothing, a deaf
      // coil just not its release. Readings are answered in any other state. A busy relay takes
      // the 1 and refuses the 0 with exception 06, one in local refuses every write with 04.
      if (dead == relay || (writing && deaf == frame[3] && frame[5] == 0)) continue;
      const std::string head = "0" + std::to_string(relay);
      if (!writing)
        receive(Rtu(head + " 02 01 00"));
      else if (busy == relay && frame[5] == 0)
        receive(Rtu(head + " 86 06"));
      else if (local == relay)
        receive(Rtu(head + " 86 04"));
      else
        receive(request);
    }
    return writes;
  }
  // The address of the relay that is in this state, 0 for none. Tests change them between calls of
  // operate(), and the change holds from the next frame on.
  int dead = 0, busy = 0, local = 0;
  int deaf = 0;  // a coil whose release no relay answers
};

// The release is tried once right behind the lost step and then put off, so relay 2 gets its whole
// pulse within the same 20 s. As soon as relay 1 answers its readings again, the release leaves
// once more, and once it is confirmed it isn't repeated.
TEST(ModbusControls, ADeadRelaysReleaseWaitsUntilItIsHeard) {
  Relays line;
  line.dead = 1;
  Control(1, EXECUTE, CLOSE);
  EXPECT_EQ(line.operate(1s), "1:10=1 ");
  Control(2, EXECUTE, CLOSE);
  EXPECT_EQ(line.operate(20s), "1:10=0 2:10=1 2:10=0 ");
  EXPECT_EQ(Answers(), "1- 2+ ");
  line.dead = 0;
  EXPECT_EQ(line.operate(200s), "1:10=0 ");
}

// The breaker has moved, so the host hears success although the release is refused four times.
// Relay 2 is served in between. When relay 1 is to open later, the 0 that coil 10 is still owed
// leaves before the 1 for coil 11.
TEST(ModbusControls, ARelayThatIsBusyWithMovingIsReleasedInTheEnd) {
  Relays line;
  line.busy = 1;
  Control(1, EXECUTE, CLOSE);
  EXPECT_EQ(line.operate(6s), "1:10=1 1:10=0 1:10=0 1:10=0 1:10=0 ");
  EXPECT_EQ(Answers(), "1+ ");
  Control(2, EXECUTE, OPEN);
  EXPECT_EQ(line.operate(1s), "2:11=1 2:11=0 ");
  line.busy = 0;
  Control(1, EXECUTE, OPEN);
  EXPECT_EQ(line.operate(100s), "1:10=0 1:11=1 1:11=0 ") << "never both coils together";
}

// Until then both its coils may be under power.
TEST(ModbusControls, ARelayThatTakesItsNextControlIsReleasedRightBehindIt) {
  // The refused release doesn't block the opening: it is tried once more, then coil 11 gets its 1.
  // With the relay no longer busy, coil 11 is released after its pulse and coil 10 directly behind
  // it, within the same second.
  Relays line;
  line.busy = 1;
  Control(1, EXECUTE, CLOSE);
  line.operate(40s);
  Control(1, EXECUTE, OPEN);
  EXPECT_EQ(line.operate(100ms), "1:10=0 1:11=1 ");
  line.busy = 0;
  EXPECT_EQ(line.operate(1s), "1:11=0 1:10=0 ");
}

// Nobody hears that it is back.
TEST(ModbusControls, ARelayThatNobodyAsksIsReleasedSoonAfterItIsBack) {
  // No reading shows here that the relay is back, so the release has to be tried on its own from
  // time to time. It is dead for nearly five minutes, and a single try within the next 65 s must
  // be enough.
  Relays line({.sequence = ""});
  Control(1, EXECUTE, CLOSE);
  line.operate(200ms);
  line.dead = 1;
  line.operate(280s);
  line.dead = 0;
  EXPECT_EQ(line.operate(65s), "1:10=0 ");
}

// The release of coil 10 stays unanswered for the whole test. It may delay the opening by one
// answer time, which the 1200 ms allow for, but not prevent it. Coil 11's release, lost later,
// must get its repeats too, though the older one is still open. Tries for coil 10 may be among
// them, so just a part is compared.
TEST(ModbusControls, AReleaseThatIsNeverAnsweredHoldsUpNoOther) {
  Relays line;
  line.deaf = 10;
  Control(1, EXECUTE, CLOSE);
  line.operate(20s);
  Control(1, EXECUTE, OPEN);
  EXPECT_EQ(line.operate(1200ms), "1:10=0 1:11=1 ");
  line.dead = 1;
  EXPECT_EQ(line.operate(2s), "1:11=0 ");
  line.dead = 0;
  EXPECT_THAT(line.operate(15s), testing::HasSubstr("1:11=0 "));
}

TEST(ModbusControls, OneForARelayInLocalIsRefusedAtOnce) {
  Relays line;
  line.local = 1;
  Control(1, EXECUTE, CLOSE);
  line.operate(700ms);  // with the pause of its first step
  EXPECT_EQ(Answers(), "1- ");
}

// Two orders for one relay wait, and the first one's release gets lost.
TEST(ModbusControls, ARelayIsReleasedBeforeItsNextControl) {
  Relays line;
  Control(1, EXECUTE, CLOSE);
  Control(1, EXECUTE, OPEN);
  EXPECT_EQ(line.operate(400ms), "1:10=1 ");
  line.busy = 1;
  EXPECT_EQ(line.operate(200ms), "1:10=0 1:10=0 1:11=1 ");
}

// Its coil would stay under power for as long as others are switched.
TEST(ModbusControls, ALostReleaseLeavesAgainBeforeOtherRelaysControls) {
  Relays line;
  line.deaf = 10;
  Control(1, EXECUTE, CLOSE);
  Control(2, EXECUTE, OPEN);
  EXPECT_EQ(line.operate(1s), "1:10=1 1:10=0 ");
  line.deaf = 0;
  EXPECT_EQ(line.operate(4s), "1:10=0 2:11=1 2:11=0 ");
}

// Some gateways hang up on whoever writes to a dead relay, and nobody else would be read.
TEST(ModbusControls, ARelayThatBreaksItsLineIsntReleasedEachTimeThatIsBack) {
  Relays line;
  line.dead = 1;
  Control(1, EXECUTE, CLOSE);
  std::string writes = line.operate(100ms);
  // The line breaks and returns a hundred times without an answer from the relay. A release sent
  // at each return would make the gateway hang up again, so it doesn't leave in the short time
  // that a connection lasts here.
  for (int i = 0; i < 100; ++i) {
    line.close();
    line.run(1s);
    line.open();
    writes += line.operate(100ms);
  }
  EXPECT_EQ(writes, "1:10=1 ");
}

// Here the relay had confirmed its step before the line broke, so the host is told of success, and
// the release leaves when the line is back. Once confirmed, it isn't sent again in the 20 s.
TEST(ModbusControls, ARelayWhoseLineBreaksIsReleasedWhenItIsBack) {
  Relays line;
  Control(1, EXECUTE, CLOSE);
  EXPECT_EQ(line.operate(200ms), "1:10=1 ");
  line.close();
  line.run(1s);
  EXPECT_EQ(Answers(), "1+ ") << "it has moved";
  line.open();
  EXPECT_EQ(line.operate(20s), "1:10=0 ");
}

// The order for relay 1 is cleared before anything of it has left, so no release is owed to it.
// Relay 2 refuses its own release twice and must still get it a third time, all with its own
// address.
TEST(ModbusControls, ARelayIsReleasedAlsoBehindACallerWhoseOrdersWereCleared) {
  Relays line;
  Control(1, EXECUTE, CLOSE);
  ClearAllCmdFromPollCmdBuf(0);  // the next one has another address
  line.busy = 2;
  Control(2, EXECUTE, CLOSE);
  EXPECT_EQ(line.operate(2s), "2:10=1 2:10=0 2:10=0 2:10=0 ");
}

// The clearing takes the waiting release out of the queue while the coil is under power. It has to
// leave nevertheless, and the host still hears that its breaker has moved.
TEST(ModbusControls, ARelayThatHasMovedIsReleasedBehindACallerWhoseOrdersWereCleared) {
  Relays line;
  Control(1, EXECUTE, CLOSE);
  EXPECT_EQ(line.operate(200ms), "1:10=1 ");
  ClearAllCmdFromPollCmdBuf(0);
  EXPECT_EQ(line.operate(2s), "1:10=0 ");
  EXPECT_EQ(Answers(), "1+ ");
}

// What a relay is owed belongs to the pair, not to the port that sent the step. The second line
// sends the release as soon as it is in use. Its confirmation there settles the matter for both,
// so the first line sends nothing when it takes over again.
TEST(ModbusControls, TheOtherLineOfAPairReleasesARelay) {
  const BenchPort port{
      .protocol = "MODBUS", .settings = MasterLine{.sequence = ""}.with({{}}), .pair = "1,2"};
  PortBench pair({port, port}, {{"inf/meter.inf", "1,YKCMD,6,2,1,10,1,500,10,0,0"}});
  Control(1, EXECUTE, CLOSE);
  pair.run(100ms);
  EXPECT_EQ(pair.sent(), Rtu("01 06 00 0A 00 01"));
  // Both ports hold the index of the one in use, so the two are changed together.
  SioParam[0].CurrentPort = SioParam[1].CurrentPort = 1;
  pair.run(100ms);
  EXPECT_EQ(pair.sent(1), Rtu("01 06 00 0A 00 00"));
  pair.receive(Rtu("01 06 00 0A 00 00"), 1);
  SioParam[0].CurrentPort = SioParam[1].CurrentPort = 0;
  pair.run(20s);
  EXPECT_EQ(pair.sent() + pair.sent(1), "") << "once";
}

// The second line has no device with address 2. Nothing may leave there for the relay that the
// first line has closed, not even to another address.
TEST(ModbusControls, ALineThatLacksARelayReleasesNone) {
  const auto port = [](const std::vector<MeterLine>& meters) {
    return BenchPort{
        .protocol = "MODBUS", .settings = MasterLine{.sequence = ""}.with(meters), .pair = "1,2"};
  };
  PortBench pair({port({{.address = 1}, {.address = 2}}), port({{.address = 1}})},
                 {{"inf/meter.inf", "1,YKCMD,6,2,1,10,1,500,10,0,0"}});
  Control(2, EXECUTE, CLOSE);
  pair.run(100ms);
  EXPECT_EQ(pair.sent(), Rtu("02 06 00 0A 00 01"));
  SioParam[0].CurrentPort = SioParam[1].CurrentPort = 1;
  pair.run(10s);
  EXPECT_EQ(pair.sent(1), "");
}

// It works through its queue in order. Whoever has heard that his breaker doesn't move would see it
// move later.
TEST(ModbusControls, AGatewayThatIsAtWorkOnOlderRequestsGetsItsTime) {
  // The step is answered after four seconds, and in between the gateway passes on an exception for
  // another device. The control must not take that for its own, and must still wait for its echo.
  // The second order gets no sign of any kind: it is still open after 5.5 s and told as failed a
  // second later.
  Breakers line("1,YKCMD,6,2,1,10,1,0,10,0,0", {{.address = 1}, {.address = 2}}, {.tcp = true},
                {.retry = 2});
  Control(1, EXECUTE, CLOSE);
  EXPECT_EQ(line.request(), Tcp("01 06 00 0A 00 01"));
  line.run(2s);
  line.receive(Tcp("02 82 0B"));
  line.run(2s);
  line.receive(Tcp("01 06 00 0A 00 01"));
  EXPECT_EQ(line.request(), Tcp("01 06 00 0A 00 00"));
  line.receive(Tcp("01 06 00 0A 00 00"));
  EXPECT_EQ(Answers(), "1+ ");

  Control(1, EXECUTE, CLOSE);
  line.run(5500ms);  // one that says nothing of dead relays
  EXPECT_EQ(Answers(), "");
  line.run(1s);
  EXPECT_EQ(Answers(), "1- ");
}

// Some gateways tell each master what the others' devices have answered, most with the others'
// numbers.
TEST(ModbusControls, ADeadRelayIsGivenUpWhateverElseAGatewayTells) {
  const std::string healthy = "02 06 00 0A 00 01";
  const struct {
    const char* number;
    int halves;  // half seconds until the next order; in the end the dead relay owes its release
  } cases[] = {{"00 07", 2}, {"00 00", 20}, {"00 00", 40}};
  for (const auto& [number, halves] : cases) {
    Breakers line("1,YKCMD,6,2,1,10,1,0,10,0,0", {{.address = 1}, {.address = 2}}, {.tcp = true});
    Control(1, EXECUTE, CLOSE);
    std::string sent;
    const auto half = [&] {
      line.run(500ms);
      // The first two bytes of a TCP frame are its number, five characters with the space between
      // them. They are cut off and replaced by the row's number, so that one answer passes for
      // somebody else's and the next for one without a number of its own.
      line.receive(number + Tcp("03 03 02 00 05").substr(5));
      sent = line.sent();
    };
    for (int i = 0; i < halves; ++i) half();
    Control(2, EXECUTE, CLOSE);
    // The healthy device's order must be out within 7.5 s. Answers of a third device that arrive
    // every half second must not extend the time that the dead relay gets.
    for (int i = 0; i < 15 && !sent.ends_with(healthy); ++i) half();
    EXPECT_THAT(sent, testing::EndsWith(healthy)) << halves;
  }
}

// Its release gets no more time for them, or its asker would give it up meanwhile.
TEST(ModbusControls, OneThatHasMovedIsToldSoWhateverElseAGatewayTells) {
  Breakers line("1,YKCMD,6,2,1,10,1,0,10,0,0", {{}}, {.tcp = true});
  Control(1, EXECUTE, CLOSE);
  // The 1 is confirmed, then the release stays silent for five seconds while another device's
  // answers keep coming. If they lengthened the wait, the host would hear a failure for a breaker
  // that has moved.
  line.receive(line.request());
  for (int half = 0; half < 10; ++half) {
    line.run(500ms);
    line.receive(Tcp("03 03 02 00 05"));
  }
  EXPECT_EQ(Answers(), "1+ ");
}

// Coil 9 was closed by the first step. After the refusal of the second, the third is skipped and
// the fourth, which writes 0 to register 9, still leaves. The host is told of the failure, not of
// the release.
TEST(ModbusControls, ARefusedStepLeavesNoRelayClosed) {
  Breakers line("1,YKCMD,6,4,1,9,1,0,16,1,0,17,1,0,9,0,0");
  Control(1, EXECUTE, CLOSE);
  line.exchange("01 06 00 09 00 01", "01 06 00 09 00 01");
  line.exchange("01 06 00 10 00 01", "01 86 04");
  line.exchange("01 06 00 09 00 00", "01 06 00 09 00 00");
  EXPECT_EQ(Answers(), "1- ");
}

// Nothing tells that it doesn't seem dead any more.
TEST(ModbusControls, ARelayThatNobodyAsksMayConfirmLateAlsoBehindALostAnswer) {
  const std::string settings =
      MasterLine{.sequence = "a"}.with({{.address = 1}, {.address = 2, .file = "breaker"}});
  PortBench line{{{.protocol = "MODBUS", .settings = settings}, WaitingPort()},
                 {{"inf/meter.inf", "1,YCCMD,3,0,1"}, {"inf/breaker.inf", "1,YKCMD,5,1,1,16,1,0"}}};
  for (const bool lost : {true, false}) {
    Order(0, true);
    std::string echo;
    for (int i = 0, due = -1; i < 500; ++i) {
      line.run(10ms);
      const std::string request = line.sent();
      if (request.starts_with("01")) line.receive(Rtu("01 03 02 00 07"));
      if (request.starts_with("02")) {
        echo = request;
        // 150 ticks of 10 ms: the echo is due 1.5 s after the request. The round has 500 ticks,
        // which also leaves the lost one time to be told as failed.
        due = i + 150;
      }
      if (i == due && !lost) line.receive(echo);
    }
    EXPECT_EQ(Told(), lost ? "0-" : "0+");
  }
}

// It tells nothing about its line, either: others may be behind the same gateway.
TEST(ModbusControls, ADeviceThatNobodyAsksIsOnlineWhileItsAnswerIsNew) {
  Breakers line(kBreakers, {{}}, {.tcp = true});
  line.run(60s);
  EXPECT_EQ(line.di(kStatusPoint).DiState, 0) << "nobody has asked it for anything";
  for (int i = 0; i < 2; ++i) {
    Control(1, EXECUTE, CLOSE);
    line.receive(line.request());
    EXPECT_EQ(Answers(), "1+ ");
    line.run(28s);
    EXPECT_EQ(line.digital(kStatusPoint), 1);
    line.run(4s);
    EXPECT_EQ(line.digital(kStatusPoint), 0);
    EXPECT_EQ(SioParam[0].OpenFlag, kPortOpen);
  }
}

// --- set points -------------------------------------------------------------------------

void SetPoint(int number, float value, BYTE type = 1) {
  BYTE message[13] = {};
  ByteWriter to(message, sizeof message);
  to.u32le(static_cast<DWORD>(number));
  if (type == 2)
    to.u16le(static_cast<WORD>(value));
  else
    to.f32le(value);
  message[12] = type;
  ModbusAoCtrlProcess(0, message, sizeof message);
}

TEST(ModbusSetPoints, BecomeRegisters) {
  const struct {
    const char* unit;
    const char* point;  // the analog point's factor, set-point type, sign and offset
    float value;
    BYTE type;
    const char* frame;
    int order = 1;
  } cases[] = {
      {"1,YSCMD,6,200,0", "0.1,0", 12.5, 1, "01 06 00 C8 00 7D"},
      {"1,YSCMD,6,200,0", "0.1,0", 1.3f, 1, "01 06 00 C8 00 0D"},
      {"1,YSCMD,6,200,0", "1,0", -1, 1, "01 06 00 C8 FF FF"},
      {"1,YSCMD,6,200,0", "1,0,0", 65535, 1, "01 06 00 C8 FF FF"},
      {"1,YSCMD,6,200,0", "1,0,0", -5, 1, ""},  // the point has no sign
      {"1,YSCMD,6,200,0", "1,0", 1e9f, 1, ""},
      {"1,YSCMD,6,200,0", "1,0,1", 40000, 1, ""},
      {"1,YSCMD,6,200,0", "0.1,0,,-50", 20, 1, "01 06 00 C8 02 BC"},  // an offset of -50
      {"1,YSCMD,6,200,0", "1,0", 300, 2, "01 06 00 C8 01 2C"},
      {"1,YSCMD,6,200,0,1,12.5", "0.1,0", 99, 1, "01 06 00 C8 00 7D"},  // a fixed value
      {"1,YSCMD,16,200,0", "1,0", 7, 1, "01 10 00 C8 00 01 02 00 07"},
      {"1,YSCMD,16,200,0", "0.1,1", 10, 1, "01 10 00 C8 00 02 04 41 20 00 00"},
      {"1,AOCTL,16,201,f2,0,1", "1,0", 10, 1, "01 10 00 C8 00 02 04 41 20 00 00"},
      {"1,AOCTL,16,201,l2,0,1", "0.1,0", 7000, 1, "01 10 00 C8 00 02 04 00 01 11 70"},
      // A device that sends its low word first wants it so, but for floats.
      {"1,AOCTL,16,201,l2,0,1", "0.1,0", 7000, 1, "01 10 00 C8 00 02 04 11 70 00 01", 2},
      {"1,AOCTL,16,201,2,0,1", "1,0", -2, 1, "01 10 00 C8 00 02 04 FF FE FF FF", 2},
      {"1,YSCMD,16,200,0", "1,0", 7, 1, "01 10 00 C8 00 01 02 00 07", 2},
      {"1,AOCTL,16,201,f2,0,1", "1,0", 10, 1, "01 10 00 C8 00 02 04 41 20 00 00", 2},
      {"1,AOCTL,16,201,l2,0,1", "1,0", 50, 1, "01 10 00 C8 00 02 04 00 00 00 32", 0},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.unit + std::string(" ") + std::to_string(test.value));
    std::istringstream items(test.point);
    std::string factor, type, sign, offset;
    // Columns that a row leaves out stay empty, because the strings are new and a read past the
    // end doesn't fill them.
    std::getline(std::getline(std::getline(std::getline(items, factor, ','), type, ','), sign, ','),
                 offset);
    Master line(
        test.unit, {{.order = test.order}}, {},
        {.points = sign + ",,,," + factor + "," + offset + ",,0,,,,,32,1,0,8,AOCTRL,1,1," + type});
    SetPoint(1, test.value, test.type);
    EXPECT_EQ(line.request(), *test.frame ? Rtu(test.frame) : "");
  }
}

// Its low byte is another device's address.
TEST(ModbusSetPoints, AndControlsDontLeaveForAnAddressThatNoFrameHolds) {
  Breakers line("1,YSCMD,6,200,0\r\n1,YKCMD,5,1,0,16,0,0,1,16,65280,0",
                {{.address = 1}, {.address = 257}});
  Control(2, EXECUTE, CLOSE);
  EXPECT_EQ(Answers(), "2- ");
  SetPoint(2, 7);
  EXPECT_EQ(line.request(), "");
  SetPoint(1, 7);
  EXPECT_EQ(line.request(), Rtu("01 06 00 C8 00 07"));
}

// Number 300 doesn't fit a byte and must not end up at unit 44. 65537 has 1 in its lower 16 bits
// and must not reach unit 1, nor may 0 or -1 reach any.
TEST(ModbusSetPoints, ReachOnlyTheUnitOfTheirNumber) {
  std::string units = "300,YSCMD,6,1,0\r\n";
  for (int i = 2; i <= 300; ++i) units += ",,6," + std::to_string(i) + ",0\r\n";
  Master line(units, {{}}, {}, {.analogs = 300, .setpoints = 300});
  SetPoint(300, 7);
  line.exchange("01 06 01 2C 00 07", "01 06 01 2C 00 07");
  for (const int number : {0, -1, 302, 65537}) SetPoint(number, 7);
  EXPECT_EQ(line.request(), "");
}

TEST(ModbusSetPoints, AreNumbersForDevicesThatAnswer) {
  Master line("1,YSCMD,6,200,0\r\n1,YCCMD,3,0,1", {{}}, {.sequence = "a"});
  line.exchange("01 03 00 00 00 01", "01 03 02 00 00");
  // What isn't a number has no register value. The next frame is therefore the reading, not a
  // write.
  SetPoint(1, std::nanf(""));
  line.exchange("01 03 00 00 00 01", "01 03 02 00 00");
  line.run(40s);  // it has gone
  line.sent();
  // Set points that come again and again would leave the line no time for the others.
  SetPoint(1, 7);
  EXPECT_EQ(line.request(), "");
}

// Twenty set points come every 100 ms with a new value, more than the line can take. Readings must
// keep their turns, also after an answer to a reading and the one to the next request are lost.
TEST(ModbusSetPoints, WithoutAnEndLeaveAReadingItsTurnBehindALostAnswer) {
  Master line("1,YCCMD,3,0,1,3,9,1\r\n20,AOCTL,6,101,1,0,20", {{}}, {.sequence = "a"},
              {.setpoints = 20});
  int readings = 0, lost = 0;
  for (int tick = 0; tick < 6000; ++tick) {
    if (tick % 10 == 0)
      for (int i = 1; i <= 20; ++i) SetByNumber(0, i, static_cast<float>(tick));
    line.run(10ms);
    const std::string request = line.sent();
    if (request.empty()) continue;
    const bool reads = request.starts_with("01 03");
    // The count covers this reading too: it goes from 2 to 1 here and from 1 to 0 at the next
    // request, and then answers come again.
    if (reads && ++readings == 20) lost = 2;  // and the next set point's
    if (lost > 0 && lost-- > 0) continue;
    line.run(50ms);
    line.receive(reads ? Rtu("01 03 02 00 07") : request);
  }
  EXPECT_GT(readings, 1000);
}

// A device with registers that says "busy" while it is. What it is sent is noted: "C8=7 " for 7 in
// register 200.
struct BusyDevice : Master {
  // Two set points in registers C8 and C9 by default, and no polling that would mix with the
  // writes.
  explicit BusyDevice(const std::string& meter = "2,YSCMD,6,200,0\r\n,,6,201,0")
      : Master(meter, {{}}, {.sequence = ""}, {.analogs = 90, .setpoints = 90, .retry = 0}) {}

  // Keeps its own clock in ticks of 10 ms and returns what has left. An answer waits until it is
  // due, and a new write replaces one that hasn't been delivered, so a very long latency serves as
  // a lost answer. An entry is five characters, which lets tests count writes by length.
  std::string live(std::chrono::milliseconds time) {
    std::string values;
    for (auto now = 0ms; now < time; now += 10ms) {
      run(10ms);
      if (const std::string write = sent(); !write.empty()) {
        // Byte 3, the register's low half, starts at character 9. Character 16 is the last digit
        // of byte 5, so values must be a single digit to be told apart.
        const std::string place = write.substr(9, 2);
        values += place + "=" + write.substr(16, 1) + " ";
        // Refused while it is busy or still storing the one before, except for the register in
        // "takes". Exception 06 is Modbus's "device busy". Just what is accepted goes into "taken"
        // and starts a new time of storing.
        const bool refuses = (busy || now_ < stored_) && place != takes;
        answer_ = refuses ? Rtu("01 86 06") : write;
        due_ = now_ + latency;
        if (!refuses) {
          taken.insert(place);
          stored_ = due_ + stores;
        }
      }
      now_ += 10ms;
      if (!answer_.empty() && now_ >= due_) receive(std::exchange(answer_, {}));
    }
    return values;
  }

  bool busy = true;
  std::string takes;  // the register that it takes all the same
  std::set<std::string> taken;
  std::chrono::milliseconds latency = 20ms, stores = 0ms;  // it is busy for so long behind each

 private:
  std::string answer_;
  std::chrono::milliseconds now_{}, due_{}, stored_{};
};

// Whoever gave them has heard that they are written.
TEST(ModbusSetPoints, LeaveAgainWhileTheirDeviceIsBusy) {
  BusyDevice line;
  SetPoint(1, 7);
  SetPoint(2, 8);
  EXPECT_EQ(line.live(1300ms), "C8=7 C9=8 C8=7 C9=8 ");
  SetPoint(1, 9);
  line.busy = false;
  EXPECT_EQ(line.live(60s), "C8=9 C9=8 ") << "7 is out of date";

  line.busy = true;
  SetPoint(1, 7);
  EXPECT_EQ(line.live(60s).size(), 11 * 5);
  SetPoint(1, 7);
  EXPECT_EQ(line.live(1s).size(), 2 * 5) << "it was busy a minute ago, and may be done soon";
  line.close();
  line.run(100ms);
  line.open();
  EXPECT_EQ(line.live(60s), "");
}

// The refusal of 7 takes 700 ms, and 9 is given when its repeat is already due. 7 must not leave
// any more: it would arrive before or even after 9 and undo it.
TEST(ModbusSetPoints, ThatLeaveAgainDontOvertakeANewerOne) {
  BusyDevice line;
  line.latency = 700ms;
  SetPoint(1, 7);
  SetPoint(2, 8);
  EXPECT_EQ(line.live(1s), "C8=7 C9=8 ");
  SetPoint(1, 9);
  line.busy = false;
  EXPECT_EQ(line.live(60s), "C8=9 C9=8 ");
}

// So many that each waits for longer than it is valid until its turn comes again.
TEST(ModbusSetPoints, OfMinutesAgoDontLeaveAgain) {
  BusyDevice line("90,AOCTL,6,1,1,0,90");
  for (int i = 1; i <= 90; ++i) SetPoint(i, 7);
  line.live(120s);
  line.busy = false;
  EXPECT_EQ(line.live(60s), "");
}

// Whatever was given and refused before them.
TEST(ModbusSetPoints, ThatAreNewLeaveAgain) {
  for (const auto earlier : {32s, 65s}) {
    BusyDevice line("90,AOCTL,6,1,1,0,90");
    for (int i = 1; i <= 90; ++i) SetPoint(i, 7);
    line.live(earlier);
    for (int i = 1; i <= 90; ++i) SetPoint(i, 8);
    line.live(15s);
    line.busy = false;
    line.live(30s);
    EXPECT_EQ(line.taken.size(), 90) << earlier.count();
  }

  // A repeat whose answer is lost isn't followed by another in the next minute. The same value
  // given anew starts over: it is refused once and then leaves again within 700 ms.
  BusyDevice line;
  SetPoint(1, 7);
  EXPECT_EQ(line.live(200ms), "C8=7 ");
  line.latency = 1h;
  EXPECT_EQ(line.live(60s), "C8=7 ") << "its answer is lost";
  line.latency = 20ms;
  SetPoint(1, 7);
  EXPECT_EQ(line.live(700ms), "C8=7 C8=7 ");
}

// The device is busy for a second behind every value that it takes, so the next one is refused at
// first. Ten of them need about ten seconds of storing, and 20 s have to be enough for the repeats
// to fit in between.
TEST(ModbusSetPoints, AllArriveAtADeviceThatStoresEach) {
  BusyDevice line("10,AOCTL,6,201,1,0,10");
  line.busy = false;
  line.stores = 1s;
  for (int i = 1; i <= 10; ++i) SetPoint(i, 7);
  line.live(20s);
  EXPECT_EQ(line.taken.size(), 10);
}

// Ten refused set points keep the line busy with repeats, at 250 ms for an answer. The control may
// wait for the one under way but not for the rest. Register 10 in hex is its coil 16, and the
// value FF00 ends in 0, hence "10=0".
TEST(ModbusSetPoints, ThatLeaveAgainKeepNoOrderWaiting) {
  BusyDevice line("10,AOCTL,6,201,1,0,10\r\n1,YKCMD,5,1,0,16,0,0,1,16,65280,0");
  line.latency = 250ms;
  line.takes = "10";
  for (int i = 1; i <= 10; ++i) SetPoint(i, 7);
  line.live(5s);
  Control(1, EXECUTE, CLOSE);
  EXPECT_THAT(line.live(600ms), testing::HasSubstr("10=0"));
}

// A drive may refuse some so for as long as it runs. Their repeats would take the line's time.
TEST(ModbusSetPoints, DontLeaveAgainForARegisterThatStaysBusyBesideOthers) {
  BusyDevice line;
  line.takes = "C8";
  std::string last;
  for (int minute = 0; minute < 2; ++minute) {
    last.clear();
    for (int second = 0; second < 60; ++second) {
      SetPoint(1, 7);
      SetPoint(2, 8);
      last += line.live(1s);
    }
  }
  EXPECT_EQ(last.size(), 60 * 2 * 5);
}

// While commands wait, nobody finds out whether a device that is due for a try has come back.
TEST(ModbusSetPoints, OfADeadDeviceDontKeepABusyLineFromTheOthers) {
  Master line("1,YSCMD,6,200,0\r\n1,YCCMD,3,0,1\r\n1,YKCMD,5,1,0,16,0,0,1,16,65280,0", {{}},
              {.sequence = "a"}, {.setpoints = 1, .retry = 30, .retryTime = 2});
  line.exchange("01 03 00 00 00 01", "01 03 02 00 00");
  line.run(100s);  // it has gone
  Control(1, EXECUTE, CLOSE);
  line.run(50s);
  SetPoint(1, 7);
  line.sent();
  line.run(100s);
  EXPECT_EQ(line.sent().find("01 06"), std::string::npos);
}

TEST(ModbusSetPoints, OfASlavesMasterAreSignedLikeTheirPoint) {
  Master line("1,YSCMD,6,200,0", {{}}, {}, {.points = "1,,,,0.1,,1,0,,,,,32,1,0,8,AOCTRL,1,1,0"});
  // FFF6 is 65526 without a sign and -10 with one. The point has a sign, so -10 / 0.1 gives -100,
  // or FF9C.
  SetPoint(1, 0xFFF6, 2);  // -10
  EXPECT_EQ(line.request(), Rtu("01 06 00 C8 FF 9C"));
}

// The second line of a pair has no points, but writes the pair's set points when it is in use.
// Either of them may come first.
TEST(ModbusSetPoints, GoOverTheSecondLineOfAPair) {
  const std::string settings = MasterLine{}.with({{}});
  // The port with the points is 1 - second, the one in use is second. Orders go to the first and
  // the frame must leave on the other, whichever of the two stands first in the pair.
  for (const int second : {0, 1}) {
    const std::string pair = second == 0 ? "2,1" : "1,2";
    const BenchPort line{.protocol = "MODBUS", .settings = settings, .pair = pair};
    PortBench lines({line, line}, {{"inf/meter.inf", "2,YSCMD,6,200,0\r\n,,6,201,0"}});
    SioParam[0].CurrentPort = SioParam[1].CurrentPort = static_cast<BYTE>(second);
    // Points count from 0 in this order, so 1 is the second unit and register C9. The tool's
    // message below counts from 1 and has its high byte first, so there 1 is the first unit, C8.
    AO_PARAM order{.m_iAoPnt = 1, .AoType = 1, .m_iAoUpDown = kTowardsDevice, .MsgData = {}};
    ByteWriter(order.MsgData, sizeof order.MsgData).f32le(7);
    SendAoCtrlCommand2(1 - second, &order);
    lines.run(100ms);
    EXPECT_EQ(lines.sent(second), Rtu("01 06 00 C9 00 07")) << second;
    lines.receive(Rtu("01 06 00 C9 00 07"), second);

    BYTE byHand[6];  // the tool knows the pair by the port that has its points
    ByteWriter(byHand, sizeof byHand).u16be(1).f32be(8);
    SetUdpCmdProcess({static_cast<BYTE>(1 - second), 0x0300, byHand, {}});
    lines.run(100ms);
    EXPECT_EQ(lines.sent(second), Rtu("01 06 00 C8 00 08")) << second;
  }
}

TEST(ModbusSetPoints, HostsSendSeveralInARow) {
  Master line("2,AOCTL,6,101,1,0,2");
  // Rows of eight bytes, number and float, without a type behind them. They are written one after
  // the other in the order of the message.
  BYTE rows[16];
  ByteWriter(rows, sizeof rows).u32le(1).f32le(5).u32le(2).f32le(6);
  ModbusAoCtrlProcess(0, rows, sizeof rows);
  line.exchange("01 06 00 64 00 05", "01 06 00 64 00 05");
  line.exchange("01 06 00 65 00 06", "01 06 00 65 00 06");
}

// The registers are the family's own, not those of the template, which would begin at 0. The
// number is counted through the devices: for sg500ktl with five each, 7 is the second set point of
// the second device and 12 for smartshine, with six, the sixth.
TEST(ModbusSetPoints, FamiliesHaveTheirOwn) {
  const struct {
    const char* model;
    int number;
    const char* frame;
  } cases[] = {
      {"kngi900", 2, "01 10 00 32 00 01 02 00 09"}, {"sg500ktl", 2, "01 06 13 8F 00 09"},
      {"sg500ktl", 7, "02 06 13 8F 00 09"},         {"smartshine", 12, "02 06 1F 45 00 09"},
      {"nanruiinverter", 5, "01 06 9C 4B 00 09"},   {"nanruiinverter", 14, "02 06 9C 4D 00 09"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.model) + " " + std::to_string(test.number));
    Master line("14,AOCTL,6,1,1,0,14",
                {{.address = 1, .model = test.model}, {.address = 2, .model = test.model}}, {},
                {.setpoints = 14});
    SetPoint(test.number, 9);
    EXPECT_EQ(line.request(), Rtu(test.frame));
  }
}

// Behind a meter that has a set point of its own.
TEST(ModbusSetPoints, OfAFamilyAreCountedWithinIt) {
  const struct {
    const char* model;
    int each;  // set points of an inverter
    int number;
    const char* frame;  // without one: refused
  } cases[] = {
      {"sg500ktl", 5, 1, "01 06 00 32 00 09"},
      {"sg500ktl", 5, 2, "02 06 13 8E 00 09"},
      {"sg500ktl", 5, 7, "03 06 13 8E 00 09"},
      {"sg500ktl", 5, 11, "03 06 13 AC 00 09"},
      {"sg500ktl", 5, 12, ""},
      {"smartshine", 6, 13, "03 06 1F 45 00 09"},
      {"nanruiinverter", 7, 2, "02 06 9C 40 00 09"},
      {"kngi900", 2, 2, "02 10 00 31 00 01 02 00 09"},
      {"kngi900", 2, 4, "03 10 00 31 00 01 02 00 09"},
      {"bwinverter", 2, 5, "03 10 00 32 00 01 02 00 09"},
      {"kngi900", 3, 4, ""},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.model) + " " + std::to_string(test.number));
    const std::string each = std::to_string(test.each);
    PortBench line(
        {{.protocol = "MODBUS",
          .settings = MasterLine{}.with({{.address = 1},
                                         {.address = 2, .model = test.model, .file = "inv"},
                                         {.address = 3, .model = test.model, .file = "inv"}}),
          .setpoints = 20}},
        {{"inf/meter.inf", "1,AOCTL,6,51,1,0,1"},
         {"inf/inv.inf", each + ",AOCTL,6,1,1,0," + each}});
    // The number in this order counts from 0, unlike the one in the table.
    AO_PARAM order{
        .m_iAoPnt = test.number - 1, .AoType = 1, .m_iAoUpDown = kTowardsDevice, .MsgData = {}};
    ByteWriter(order.MsgData, sizeof order.MsgData).f32le(9);
    EXPECT_EQ(PassSetPoint(0, order), *test.frame != 0);
    line.run(100ms);
    EXPECT_EQ(line.sent(), *test.frame ? Rtu(test.frame) : "");
  }
}

// Two inverters with ten analogs each, which show their set points.
TEST(ModbusSetPoints, OfAnInverterThatChangeAnotherAreTold) {
  const struct {
    const char* model;
    int first, second;         // how many their templates list
    std::vector<int> analogs;  // by set point; 21 is nobody's
    const char* written;       // device and register
    int told = 0, such = 0;    // the first set point that changes another one
  } cases[] = {
      {"sg500ktl", 3, 3, {1, 2, 3, 11, 12, 13}, "1:5006 1:5007 1:5018 1:5035 1:5036 2:5006 ", 4, 2},
      {"sg500ktl", 3, 3, {1, 2, 3, 21, 21, 21}, "1:5006 1:5007 1:5018 1:5035 1:5036 2:5006 ", 4, 2},
      {"sg500ktl", 5, 5, {1, 2, 3, 4, 5, 11}, "1:5006 1:5007 1:5018 1:5035 1:5036 2:5006 "},
      {"smartshine", 6, 6, {1, 11}, "1:8000 1:8001 ", 2, 1},
      {"nanruiinverter", 0, 7, {11, 12}, "1:40000 1:40001 ", 1, 2},
      // The first one's template lists those of both.
      {"smartshine",
       12,
       0,
       {1, 21, 21, 21, 21, 21, 21, 12},
       "1:8000 1:8001 1:8002 1:8003 1:8004 1:8005 2:8000 2:8001 "},
      {"kngi900", 1, 1, {1, 11}, "1:49 2:50 ", 2, 1},
      {"kngi900", 0, 2, {11, 12}, "2:49 2:50 "},
      {"bwinverter", 2, 2, {1, 2, 11, 12}, "1:49 1:50 2:49 2:50 "},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.model) + " " + std::to_string(test.first));
    std::string points = "1,,,,,,,0,,,,,21,AOCTRL," + std::to_string(test.analogs.size());
    // A pair for every set point: its analog and the type 0. Analogs 1 to 10 are the first
    // inverter's and 11 to 20 the second's.
    for (const int analog : test.analogs) points += "," + std::to_string(analog) + ",0";
    const auto lists = [](int number) {
      const std::string all = std::to_string(number);
      return "1,YCCMD,3,0,10\r\n" + (number > 0 ? all + ",AOCTL,6,1,1,0," + all : "");
    };
    PortBench line({{.protocol = "MODBUS",
                     .settings = MasterLine{.sequence = ""}.with(
                         {{.address = 1, .model = test.model, .file = "one"},
                          {.address = 2, .model = test.model, .file = "two"}}),
                     .analogs = 21,
                     .digitals = 0,
                     .counters = 0,
                     .points = points}},
                   {{"inf/one.inf", lists(test.first)}, {"inf/two.inf", lists(test.second)}});
    std::string written;
    for (int number = 1; number <= std::ssize(test.analogs); ++number) {
      SetPoint(number, 9);
      line.run(100ms);
      const std::string sent = line.sent();
      const std::vector<BYTE> frame = FromHex(sent);
      // A refused set point sends nothing, so there is no register to note.
      if (frame.size() < 4) continue;
      written += std::to_string(frame[0]) + ":" + std::to_string(frame[2] << 8 | frame[3]) + " ";
      // The first six bytes, 17 characters, answer both functions in use: the whole write of one
      // register, or the start and count behind a write of several.
      line.receive(Rtu(sent.substr(0, 17)));
    }
    EXPECT_EQ(written, test.written);
    const std::string told = Logged("changes another");
    EXPECT_EQ(told.substr(0, told.find(" changes")),
              test.told > 0 ? "port 1: set point " + std::to_string(test.told) : "");
    // Where nothing is to be told, the count is 0, and a text with "(0 such)" must not appear
    // either.
    EXPECT_EQ(told.find(Format("(%d such)", test.such)) != told.npos, test.told > 0);
  }
}

// This message names the device, the function, the register and the value itself and ends in 'm',
// so it works although the template is empty. The device still has to be one of the port's:
// address 2 sends nothing.
TEST(ModbusSetPoints, RegistersCanBeWrittenPastEveryTable) {
  Master line("");
  BYTE message[10];
  ByteWriter(message, sizeof message).u32le(1).u8(6).u16le(300).u16le(7).u8('m');
  ModbusAoCtrlProcess(0, message, sizeof message);
  EXPECT_EQ(line.request(), Rtu("01 06 01 2C 00 07"));
  line.receive(Rtu("01 06 01 2C 00 07"));
  message[0] = 2;  // no such device
  ModbusAoCtrlProcess(0, message, sizeof message);
  EXPECT_EQ(line.request(), "");
}

// The same kind of message reads inputs. From 300 on there is no point in the tables, so the eight
// ones that come back must not be written to the first points. From 16 on they are the template's
// own and count as usual.
TEST(ModbusSetPoints, WhatIsReadPastTheTablesIsNobodysPoint) {
  Master line("1,YAOXINCMD,2,16,8", {{}}, {.sequence = ""});
  BYTE message[10];
  ByteWriter(message, sizeof message).u32le(1).u8(2).u16le(300).u16le(8).u8('m');
  ModbusAoCtrlProcess(0, message, sizeof message);
  line.exchange("01 02 01 2C 00 08", "01 02 01 FF");
  EXPECT_EQ(line.di(0).DiState, 0);
  ByteWriter(message, sizeof message).u32le(1).u8(2).u16le(16).u16le(8).u8('m');
  ModbusAoCtrlProcess(0, message, sizeof message);
  line.exchange("01 02 00 10 00 08", "01 02 01 FF");
  EXPECT_EQ(line.digital(0), 1);
}

// --- digital outputs --------------------------------------------------------------------

// As a cloud does, which names the point from 0.
bool Output(int point, bool on) { return SetSourceOutput(0, point - 1, on) == SendResult::kSent; }

// A write replaces all 16 bits, so nothing may leave before the register has been read. Output 18
// is bit 1 of the second device: 8001 becomes 8003. The next order builds on that and not on the
// reading, which gives 8002. Built on 8001, it would switch output 18 off again.
TEST(ModbusOutputs, AreBitsOfTheRegisterThatWasRead) {
  Master line(
      "1,YAOXINCMD,3,20,1\r\n"
      "1,DOCTL,6,20,1\r\n",
      {{.address = 1}, {.address = 2}}, {.sequence = "d"});
  Output(18, true);  // nobody has read its register yet
  line.exchange("01 03 00 14 00 01", "01 03 02 00 00");
  line.exchange("02 03 00 14 00 01", "02 03 02 80 01");
  Output(18, true);
  Output(17, false);  // before the register is read again
  line.exchange("02 06 00 14 80 03", "02 06 00 14 80 03");
  line.exchange("02 06 00 14 80 02", "02 06 00 14 80 02");
}

// The reading was out when output 1 was ordered, and its answer shows the register before the
// write. It must not wipe out the order: the second frame is 0003, with both outputs on.
TEST(ModbusOutputs, ARegisterThatWasReadBeforeItIsWrittenIsOld) {
  Master line(
      "1,YAOXINCMD,3,20,1\r\n"
      "1,DOCTL,6,20,1\r\n",
      {{}}, {.sequence = "d"});
  line.exchange("01 03 00 14 00 01", "01 03 02 00 00");
  EXPECT_EQ(line.request(), Rtu("01 03 00 14 00 01"));
  Output(1, true);
  line.receive(Rtu("01 03 02 00 00"));
  Output(2, true);
  line.exchange("01 06 00 14 00 01", "01 06 00 14 00 01");
  line.exchange("01 06 00 14 00 03", "01 06 00 14 00 03");
}

// A PLC switches outputs itself, also while the order waits behind a master's set points.
TEST(ModbusOutputs, LeaveTheOthersOfTheirRegisterAsTheyAre) {
  Master line(
      "1,YAOXINCMD,3,20,1\r\n"
      "1,DOCTL,6,20,1\r\n"
      "1,YSCMD,6,200,0\r\n",
      {{}}, {.sequence = "d"});
  line.exchange("01 03 00 14 00 01", "01 03 02 00 00");
  EXPECT_EQ(line.request(), Rtu("01 03 00 14 00 01"));
  SetPoint(1, 7);
  EXPECT_TRUE(Output(1, true));
  line.receive(Rtu("01 03 02 00 10"));
  EXPECT_TRUE(Output(2, true));
  line.exchange("01 06 00 C8 00 07", "01 06 00 C8 00 07");
  line.exchange("01 06 00 14 00 11", "01 06 00 14 00 11");
  line.exchange("01 06 00 14 00 13", "01 06 00 14 00 13");
  // It may have other ones on behind a restart.
  line.close();
  line.run(1s);
  line.open();
  line.exchange("01 03 00 14 00 01", "01 83 02");
  // The line was closed and the reading was refused, so what the register holds is unknown again.
  // The order is refused rather than built on the old value.
  EXPECT_FALSE(Output(2, true));
}

// The low byte may come first, and a template may take a few bits of each register.
TEST(ModbusOutputs, AreWrittenWhereTheyAreRead) {
  const struct {
    int order;
    const char* bits;
    int point;
    const char* written;
  } cases[] = {{0, "", 17, "03 02"}, {1, "1,YXBIT,1,0,3,4,0,3\r\n", 4, "02 03"}};
  for (const auto& [order, bits, point, written] : cases) {
    Master line(std::string("1,YAOXINCMD,3,20,1,3,21,1\r\n2,DOCTL,6,20,2\r\n") + bits,
                {{.order = order}}, {.sequence = "d"});
    line.exchange("01 03 00 14 00 01", "01 03 02 00 00");
    line.exchange("01 03 00 15 00 01", "01 03 02 02 02");
    Output(point, true);
    EXPECT_EQ(line.request(), Rtu(std::string("01 06 00 15 ") + written));
  }
}

// Output 1 is refused, so its bit must not stay in the value that the next ones build on. They
// write 0002 and 0006, not 0003 and 0007.
TEST(ModbusOutputs, ThatTheDeviceRefusesDontLeaveWithTheNextOne) {
  Master line(
      "1,YAOXINCMD,3,20,1\r\n"
      "1,DOCTL,6,20,1\r\n",
      {{}}, {.sequence = "d"});
  line.exchange("01 03 00 14 00 01", "01 03 02 00 00");
  for (const int point : {1, 2, 3}) Output(point, true);
  line.exchange("01 06 00 14 00 01", "01 86 04");
  line.exchange("01 06 00 14 00 02", "01 06 00 14 00 02");
  line.exchange("01 06 00 14 00 06", "01 06 00 14 00 06");
}

TEST(ModbusOutputs, AreCoils) {
  Master line(
      "1,YAOXINCMD,1,32,8\r\n"
      "8,DOCTL,5,32,8\r\n",
      {{}}, {.sequence = "d"});
  line.exchange("01 01 00 20 00 08", "01 01 01 00");
  // Five bytes a row: the number from 1 and on or off. Number 3 is coil 34, or 22 in hex, two
  // behind the first.
  BYTE rows[10];  // hosts may send several
  ByteWriter(rows, sizeof rows).u32le(3).u8(1).u32le(4).u8(0);
  ModbusDoCtrlProcess(0, rows, sizeof rows);
  line.exchange("01 05 00 22 FF 00", "01 05 00 22 FF 00");
  line.exchange("01 05 00 23 00 00", "01 05 00 23 00 00");
  Output(9, true);  // none of the port's outputs
  line.exchange("01 01 00 20 00 08", "01 01 01 00");
}

// One may close a breaker that the next one opens.
TEST(ModbusOutputs, DontLeaveAgainWhenTheirDeviceIsBusy) {
  Master line(
      "1,YAOXINCMD,1,32,8\r\n"
      "8,DOCTL,5,32,8\r\n",
      {{}}, {.sequence = "d"});
  line.exchange("01 01 00 20 00 08", "01 01 01 00");
  Output(1, true);
  line.exchange("01 05 00 20 FF 00", "01 85 06");
  Output(2, true);
  line.exchange("01 05 00 21 FF 00", "01 05 00 21 FF 00");
  // Fifty readings follow without the refused write among them. Set points are repeated for a busy
  // device, outputs are not.
  for (int i = 0; i < 50; ++i) line.exchange("01 01 00 20 00 08", "01 01 01 00");
}

// --- clocks -----------------------------------------------------------------------------

TEST(ModbusClock, IsSetInDevicesThatAnswer) {
  const std::string meter =
      "1,CHKTIMECMD,16,100,4\r\n"
      "1,YCCMD,3,0,1\r\n";
  Master line(meter, {{.address = 1}, {.address = 2}}, {.sequence = "a"}, {.checkTime = 2});
  line.exchange("01 03 00 00 00 01", "01 03 02 00 00");
  line.request();
  SetTestClock(kClock);
  ModbusSendSystemTime(0);
  line.run(2s);
  EXPECT_NE(line.sent().find(Rtu("01 10 00 64 00 04 08 07 EA 03 05 06 07 00 FA")),
            std::string::npos);
}

// Address 0 reaches every device with a single write. No device answers such a frame, so it is
// neither repeated nor followed by one for each address.
TEST(ModbusClock, OneFrameSetsAllDevices) {
  Master line("1,CHKTIMECMD,16,100,4", {{.address = 1}, {.address = 2}}, {.broadcast = true},
              {.checkTime = 2});
  SetTestClock(kClock);
  ModbusSendSystemTime(0);
  EXPECT_EQ(line.request(), Rtu("00 10 00 64 00 04 08 07 EA 03 05 06 07 00 FA"));
  EXPECT_EQ(line.request(), "");  // and nobody answers it
}

}  // namespace
