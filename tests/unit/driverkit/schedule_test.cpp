/*
 * Tests whose turn it is on a polled line, what that device is asked, and when it is given up. The
 * fixtures hand themselves to PollCycle::tick(), which calls back into them; Polling notes
 * requests, losses and read-backs as text, and its Run() returns that text for the ticks it made.
 * Pace adds the sender to count the frames that really leave. The rest checks the helpers around
 * the cycle: request lists, periods, status points and the report to the tool.
 */
#include "driverkit/devices/schedule.h"

#include "base/debugtext.h"
#include "driverkit/points/image.h"
#include "port.h"

namespace {

// Devices that are asked for analog values (a) and states (d); the turns are noted as "0a".
class Polling : public OnePort {
 public:
  int devices() { return static_cast<int>(all.size()); }
  kit::DeviceWatch& watch(int i) { return all[i].watch; }
  // The sequence moves on from the device's own letter and passes over what the device doesn't
  // have. With nothing left to ask it returns false, and the same tick turns to another device.
  bool poll(int i) {
    const char letter = sequence.next(
        all[i].letter, [&](char c) { return all[i].has.find(c) != std::string::npos; });
    if (letter == 0) return false;
    turns += std::to_string(i) + letter + " ";
    // Only noted here; Run() delivers the answer when tick() has returned, as a real one would
    // come after the request.
    if (all[i].answers) answering = i;
    return true;
  }
  void silent(int i) { turns += "lost" + std::to_string(i) + " "; }
  bool reread(kit::ReadBack& back) {
    const auto what = back.next(kPort, TimeEx2(), events, true);
    // False ends the read-back and lets the same tick go on with an ordinary request.
    if (what == kit::ReadBack::kOver) return false;
    turns += what == kit::ReadBack::kEvents ? "events " : "states ";
    return true;
  }

 protected:
  struct Device {
    kit::DeviceWatch watch;
    int letter = 0;
    bool answers = true;
    std::string has = "ad";
  };

  Polling() {
    // Device 0 is shown by di[4], device 1 by di[5].
    cycle.roll.status = {kPort, 4};
    sequence.set("ad");
  }
  // `ticks` turns, `seconds` apart.
  std::string Run(int ticks, double seconds = kit::kTick) {
    turns.clear();
    while (ticks-- > 0) {
      AdvanceTestClock(seconds);
      cycle.tick(kPort, TimeEx2(), *this);
      if (const int i = std::exchange(answering, -1); i >= 0)
        cycle.answered(TimeEx2(), i, all[i].watch);
    }
    return turns;
  }

  std::vector<Device> all = std::vector<Device>(2);
  kit::PollCycle cycle;
  kit::SendSequence sequence;
  std::string turns;
  int answering = -1;  // behind this tick
  bool events = false;
};

TEST_F(Polling, DevicesTakeTurnsAndWalkTheirOwnSequence) {
  EXPECT_EQ(Run(5), "0a 1a 0d 1d 0a ");
  all[0].has = "a";
  // Device 0 has no states any more and stays at "a", while device 1 goes on with its own letters.
  EXPECT_EQ(Run(4), "1a 0a 1d 0a ");
  all[1].has = "";
  EXPECT_EQ(Run(2), "0a 0a ");
}

TEST_F(Polling, ASilentDeviceRestsAndIsTriedAgain) {
  Run(2);
  EXPECT_EQ(di[4].Status, 1);
  all[0].answers = false;
  EXPECT_EQ(Run(4, 10), "0d 1d 0a 1a ");
  // Device 0 was asked at 10 s. In the fourth tick it has owed the answer for 30 s, in the fifth
  // for 40, and so it is reported here.
  EXPECT_EQ(Run(1, 10), "lost0 1d ");  // it has owed an answer for more than 30 seconds
  EXPECT_EQ(di[4].Status, 0);
  EXPECT_EQ(di[5].Status, 1);
  // It rests for three minutes: 17 ticks are 170 s without a request, and the next one, at 180 s,
  // brings the try.
  EXPECT_EQ(Run(17, 10).find('0'), std::string::npos);
  EXPECT_EQ(Run(1, 10), "0d ");  // one try
  EXPECT_EQ(Run(17, 10).find('0'), std::string::npos);
  all[0].answers = true;
  Run(20, 10);
  EXPECT_EQ(di[4].Status, 1);
}

// Some gateways hang up on whoever asks for a dead device. But what comes back together with its
// gateway is asked at once.
TEST_F(Polling, ASilentDeviceRestsOnOnlyWhereItsTryHasClosedTheLine) {
  // Device 0 rests on if the line closes during its own try and is back after a second. After 20
  // s, or if device 1 was the one asked, it gets a request at once.
  const struct {
    int asked;  // when the line closes
    int closed;
    bool rests;
    BYTE current = kPort;  // meanwhile, of a pair of lines
  } cases[] = {{0, 1, true}, {0, 1, true, kPort + 1}, {0, 20, false}, {1, 1, false}};
  for (const auto& row : cases) {
    SCOPED_TRACE(std::to_string(row.asked) + " " + std::to_string(row.closed));
    cycle = {};
    all = std::vector<Device>(2);
    Run(2);
    all[0].answers = false;
    Run(60, 1);
    while (Run(1, 1).find('0') == std::string::npos) continue;
    // Device 1 takes the next turn without answering, and a command occupies the line when it
    // closes.
    if (row.asked == 1) {
      all[1].answers = false;
      Run(1);
      Queue(kit::kPoll, {1});
      velox.SendCmdFlag = 1;
      Run(1);
    }
    SioParam[kPort].OpenFlag = 0;
    SioParam[kPort].CurrentPort = row.current;
    ClearAllCmdFromPollCmdBuf(kPort);
    Run(row.closed, 1);
    SioParam[kPort].OpenFlag = kPortOpen;
    SioParam[kPort].CurrentPort = kPort;
    all[1].answers = true;
    // Four ticks are far shorter than the rest of a silent device, so a request to device 0 can
    // only come from the reopening.
    EXPECT_EQ(Run(4).find('0') == std::string::npos, row.rests);
  }
}

TEST_F(Polling, DevicesThatAreGoneLeaveTheLineToTheOthers) {
  all.resize(5);
  Run(5);
  for (const int gone : {0, 1, 2}) all[gone].answers = false;
  for (Device& device : all) device.has = "a";
  // Covers the 30 s until the three are given up and the 180 s that they rest, so that all of them
  // are due again.
  Run(211, 1);
  // A try of one dead device is followed by a turn for each living one.
  EXPECT_EQ(Run(9, 1), "0a 3a 4a 1a 3a 4a 2a 3a 4a ");
  all[3].has = all[4].has = "";  // nobody waits for those who have nothing to be asked
  // At 181 s a tick the rest is over every time. Only three tries in six ticks are expected, so
  // the other ticks stay empty.
  EXPECT_EQ(Run(6, 181), "0a 1a 2a ");
}

// Of 100 meters that answer in 0.35 s each is asked every 35 seconds.
TEST_F(Polling, WhoIsntAskedIsntSilent) {
  all.resize(100);
  Run(100);
  // A round takes 35 s, longer than the limit of 30. The silence must therefore count from an
  // unanswered request and not from the last answer.
  EXPECT_EQ(Run(1000, 0.35).find("lost"), std::string::npos);
}

TEST_F(Polling, AClosedLineIsSilentAfterTheSameTime) {
  Run(2);
  SioParam[kPort].OpenFlag = 0;
  EXPECT_EQ(Run(30, 1), "");
  // Both are reported although neither was asked: on a closed line the time runs without a
  // request.
  EXPECT_EQ(Run(2, 1), "lost0 lost1 ");
  EXPECT_EQ(di[4].Status, 0);
  SioParam[kPort].OpenFlag = kPortOpen;
  EXPECT_EQ(Run(2), "0d 1d ") << "they are asked at once when it is back";
  EXPECT_EQ(di[4].Status, 1);
}

TEST_F(Polling, ACommandForADeadDeviceFollowsTheOthersTurns) {
  all.resize(3);
  Run(6);
  all[0].answers = false;
  const auto& dead = all[0].watch;
  EXPECT_TRUE(cycle.roll.takesCommand(0, dead));
  cycle.roll.missed(0);  // once may be noise
  EXPECT_TRUE(cycle.roll.takesCommand(0, dead) && cycle.roll.takesCommand(0, dead));
  EXPECT_FALSE(cycle.roll.seemsDead(0, dead));
  // With the second miss the device seems dead. One command still passes, the next is refused
  // until the others have had their turns, and Run(3) is enough for that. Device 1 isn't limited.
  cycle.roll.missed(0);
  EXPECT_TRUE(cycle.roll.seemsDead(0, dead));
  EXPECT_TRUE(cycle.roll.takesCommand(0, dead));
  EXPECT_FALSE(cycle.roll.takesCommand(0, dead));
  EXPECT_TRUE(cycle.roll.takesCommand(1, all[1].watch));
  Run(3);
  EXPECT_TRUE(cycle.roll.takesCommand(0, dead));
}

TEST_F(Polling, AClockStepTakesNobodyOffline) {
  Run(2);
  EXPECT_EQ(Run(1, 7200), "0d ");
  EXPECT_EQ(Run(1, -3600), "1d ");
}

TEST_F(Polling, TheStandbyUnitAsksNothing) {
  Run(2);
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  EXPECT_EQ(Run(3), "");
  // The standby unit drops what it knew of the device but leaves the status point as it was.
  EXPECT_EQ(all[0].watch.state, kit::DeviceWatch::kUntried);
  EXPECT_EQ(di[4].Status, 1);
  DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = 1;
  EXPECT_EQ(Run(1), "");
}

TEST_F(Polling, NothingIsQueuedBehindACommand) {
  Queue(1, {1, 2, 3});
  // Nothing sends in this test, so the command stays in the buffer and holds back all three ticks.
  EXPECT_EQ(Run(3), "");
}

TEST_F(Polling, AControlledStateIsReadBackFirst) {
  Run(2);
  events = true;
  kit::WriteState(kPort, 2, 0);
  cycle.readBack.arm(TimeEx2(), 1, 2, 1);
  // State 2 is still 0, so the read-back goes on, but it takes only every other tick.
  EXPECT_EQ(Run(4), "events 0d states 1d ");  // the others go on meanwhile
  kit::WriteState(kPort, 2, 1);
  // The state has arrived: the read-back ends, and the same tick already polls.
  EXPECT_EQ(Run(1), "0a ");
  cycle.readBack.arm(TimeEx2(), 1, 2, 2);
  EXPECT_EQ(Run(2, 2), "events 1a ");  // three seconds are enough
  cycle.readBack.arm(TimeEx2(), 1, -1, 2);
  EXPECT_EQ(Run(1), "0d ");
}

// A master whose device answers at once: the frames that leave in ten ticks.
class Pace : public OnePort {
 public:
  int devices() { return 1; }
  kit::DeviceWatch& watch(int) { return device; }
  bool poll(int) {
    const BYTE frame[] = {1, 2, 3};
    // The result tells the cycle whether the request was queued.
    return PutPollCmdToBuf(kPort, 0, pause, frame, sizeof frame, kPort);
  }
  void silent(int) {}
  bool reread(kit::ReadBack&) { return false; }

 protected:
  int FramesInTenTicks(bool atOnce) {
    cycle.atOnce = atOnce;
    velox.WaitTime = 0.03;  // the least that a port can have
    int frames = 0;
    for (int i = 0; i < 10; ++i) {
      // The ticks are uneven, 33 and 27 ms, so every other one comes before the 30 ms of WaitTime
      // are over. On a socket a frame must leave all the same.
      AdvanceTestClock(i % 2 ? 0.027 : 0.033);
      cycle.tick(kPort, TimeEx2(), *this);
      kit::SendNext(kPort, TimeEx2(), {},
                    [](kit::Command& command, ByteWriter& line) { line.bytes(command.frame); });
      if (Sent().empty()) continue;
      ++frames;
      // The port and the watch both learn of the answer, so nothing is outstanding at the next
      // tick.
      kit::Answered(kPort);
      device.answered(TimeEx2());
    }
    return frames;
  }
  kit::DeviceWatch device;
  kit::PollCycle cycle;
  WORD pause = 0;
};

TEST_F(Pace, ASocketIsAskedOnEveryTick) { EXPECT_EQ(FramesInTenTicks(true), 10); }
TEST_F(Pace, ASerialLineGetsATickOfSilence) { EXPECT_EQ(FramesInTenTicks(false), 5); }
TEST_F(Pace, ACommandsPauseIsKept) {
  pause = 100;  // four ticks
  // Frames leave in ticks 1, 5 and 9: three ticks after a frame only 87 ms have passed, after four
  // it is 120.
  EXPECT_EQ(FramesInTenTicks(true), 3);
}

TEST(Requests, GoRoundTheList) {
  const kit::RequestList list = kit::ReadRequests(kit::Items("3,0,1,3,1,1,3,2,1"));
  int cursor = 0;
  std::string order;
  for (int i = 0; i < 5; ++i) order += std::to_string(kit::NextRequest(list, cursor));
  // Behind the last of the three requests the cursor returns to the first.
  EXPECT_EQ(order, "01201");
  EXPECT_EQ(kit::NextRequest({}, cursor), -1);
}

TEST(Periods, CountTicks) {
  // This fits a tick of 30 ms: 20 / 0.03 is 666.7, rounded down.
  EXPECT_EQ(kit::Period::TicksOf(20), 666u);
  kit::Period never, third{.ticks = 3};
  int due = 0;
  // A period without ticks doesn't come due. The other one is due at counts 3, 6 and 9, as
  // restart() begins it anew.
  for (int i = 0; i < 9; ++i) {
    never.count();
    third.count();
    EXPECT_FALSE(never.due());
    if (third.due()) {
      ++due;
      third.restart();
    }
  }
  EXPECT_EQ(due, 3);
}

class Watching : public OnePort {};

TEST_F(Watching, TheStatusPointIsNoTraffic) {
  const kit::StatusPoints points{kPort, 0};
  points.show(3, true);
  EXPECT_EQ(di[3].Status, 1);
  EXPECT_EQ(di[3].DiState, 1);
  points.show(3, false);
  EXPECT_EQ(di[3].Status, 0);
  // Showing a device's state must leave the port's own signs of traffic untouched.
  EXPECT_EQ(SioParam[kPort].Status, 0);
  EXPECT_EQ(SioParam[kPort].dLineCommTime, 0);
  di[3].DiState = 0;  // the port's points were declared invalid meanwhile
  points.show(3, false);
  // The same state is shown a second time, and still the point has to become valid again.
  EXPECT_EQ(di[3].DiState, 1);
}

TEST_F(Watching, OnlyTheDevicesOwnPointsTurnInvalid) {
  for (int i = 0; i < 4; ++i) kit::WriteValue(kPort, PNT_AI, i, 5);
  kit::MarkInvalid(kPort, PNT_AI, 1, 2);
  // Points 0 and 3 beside the range stay valid, and an invalid point keeps its last value.
  EXPECT_EQ(ai[0].AiState + ai[3].AiState, 2);
  EXPECT_EQ(ai[1].AiState + ai[2].AiState, 0);
  EXPECT_EQ(ai[1].EuValue, 5);
}

TEST_F(Watching, TheToolHearsOfAtMostAHundredDevices) {
  // Static, because a lambda without captures can't reach an ordinary local variable.
  static std::vector<int> lengths;
  lengths.clear();
  ToolSink.Message = [](BYTE, WORD cmd, const void* data, int len, int, int) {
    if (cmd == 0x8314 && static_cast<const BYTE*>(data)[1] == 1) lengths.push_back(len);
  };
  kit::StateReport report;
  const auto odd = [](int i) { return i % 2 == 1; };
  EXPECT_TRUE(report.tick(kPort, 100, 300, odd));
  // 2.9 s after the last report is too early, 3.1 s is enough.
  EXPECT_FALSE(report.tick(kPort, 102.9, 300, odd));
  EXPECT_TRUE(report.tick(kPort, 103.1, 2, odd));
  // The sink outlives the test, so the hook is taken out again.
  ToolSink.Message = nullptr;
  // Each report makes seven of the counted messages; 300 devices are cut to 100, while 2 are told
  // as they are.
  EXPECT_EQ(lengths, (std::vector{100, 100, 100, 100, 100, 100, 100, 2, 2, 2, 2, 2, 2, 2}));
}

}  // namespace
