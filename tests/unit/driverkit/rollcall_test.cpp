/*
 * Tests how a roll call on a pair of lines decides that a device is silent. The two lines have
 * their own RollCall and watches but share the port table and what is remembered for the pair.
 * Run() moves the clock second by second, calls both lines, and where call() agrees notes all
 * devices as asked and the listed ones as answered. Losses gather in told. Some tests go without
 * Run() and set counters, the queue or answers by hand.
 */
#include "driverkit/devices/rollcall.h"

#include <array>

#include "driverkit/line/sender.h"
#include "driverkit/setup/pairmemory.h"
#include "point/pointimage.h"
#include "port.h"

namespace {

// Two lines to the same three devices.
class Pair : public OnePort {
 protected:
  static constexpr int kOther = 1;

  struct Line {
    int devices() { return 3; }
    kit::DeviceWatch& watch(int i) { return watches[i]; }
    void silent(int i) { told += "lost" + std::to_string(i) + " "; }

    kit::RollCall roll;
    std::array<kit::DeviceWatch, 3> watches;
    std::string told;
  };

  Pair() {
    MaxPortNum = 2;
    // The copy is open like the first line, but it needs parameters of its own, as the copied
    // pointer leads to those of the first.
    SioParam[kOther] = SioParam[kPort];
    SioParam[kOther].m_psVelox = &second;
    for (const int port : {kPort, kOther}) {
      SioParam[port].MasterPort = kPort;
      SioParam[port].SlavePort = kOther;
    }
    // The base class did this before the two ports were made a pair, so it is repeated.
    kit::ForgetPair(kPort);
  }

  // Both ports have to name the same line in use.
  void Use(int port) { SioParam[kPort].CurrentPort = SioParam[kOther].CurrentPort = port; }
  // Seconds in which the line in use asks everybody, and hears those that answer.
  void Run(int seconds, std::string_view answering) {
    for (; seconds > 0; --seconds) {
      AdvanceTestClock(1);
      const double now = TimeEx2();
      for (const int port : {kPort, kOther}) {
        Line& line = lines[port];
        if (!line.roll.call(port, now, line)) continue;
        for (int i = 0; i < 3; ++i) {
          line.roll.asked(now, i, line.watches[i]);
          // The digits name the devices that answer: "02" leaves device 1 silent.
          if (answering.find(static_cast<char>('0' + i)) != std::string_view::npos)
            line.roll.answered(now, i, line.watches[i]);
        }
      }
    }
  }

  SIO_PARAM_VELOX_DEF second{};
  std::array<Line, 2> lines;
};

TEST_F(Pair, EitherLineIsEnough) {
  Run(5, "012");
  Use(kOther);
  Run(100, "012");
  Use(kPort);
  Run(20, "012");
  EXPECT_EQ(lines[0].told + lines[1].told, "");
}

TEST_F(Pair, ChangingOverHidesNoDeadDevice) {
  Run(5, "012");
  for (int turn = 0; turn < 6; ++turn) {
    Use(turn % 2 ? kPort : kOther);
    // No turn of 11 s is long enough to lose a device. The silence has to add up over the changes,
    // and the loss is told once for both lines.
    Run(11, "02");
  }
  EXPECT_EQ(lines[0].told + lines[1].told, "lost1 ");
}

// The pair leaves a line that is silent for too long.
TEST_F(Pair, WhoIsKnownToBeGoneDoesntSpeakAgainstItsLine) {
  Line& line = lines[kPort];
  // Asks one device while the port's silence counter stands at `before`, raises the counter to 300
  // and calls the roll. 0 means that this silence isn't held against the line, 300 that it is.
  const auto silence = [&line](int device, int before = 0) {
    SioParam[kPort].PortNoDataCnt = before;
    line.roll.asked(TimeEx2(), device, line.watches[device]);
    SioParam[kPort].PortNoDataCnt = 300;
    AdvanceTestClock(1);
    line.roll.call(kPort, TimeEx2(), line);
    return +SioParam[kPort].PortNoDataCnt;
  };
  Run(60, "02");
  EXPECT_EQ(silence(1), 0);
  EXPECT_EQ(silence(2), 300);
  EXPECT_EQ(silence(1, 1), 300) << "the others have stopped, too";
  Run(60, "");
  EXPECT_EQ(silence(1), 300) << "nobody answers";
}

TEST_F(Pair, WhatTheLineInReserveHearsCountsAlsoWhenTheClockWasSetBack) {
  for (Line& line : lines) line.roll.listens = true;
  Run(5, "012");
  // The answers heard so far now carry times an hour ahead of the clock.
  StepTestClock(-3600);
  for (int second = 0; second < 60; ++second) {
    Run(1, "");
    for (int i = 0; i < 3; ++i) lines[kOther].roll.answered(TimeEx2(), i, lines[kOther].watches[i]);
  }
  EXPECT_EQ(lines[0].told + lines[1].told, "");
}

TEST_F(Pair, WhoseRequestWaitsBehindCommandsIsntSilent) {
  Run(5, "012");
  Line& line = lines[kPort];
  line.roll.asked(TimeEx2(), 1, line.watches[1]);
  Queue(kit::kPoll, {1, 2, 3, 4});
  // The request can't have left while the frame before it is still queued, so even 100 s are no
  // silence.
  for (int second = 0; second < 100; ++second) {
    AdvanceTestClock(1);
    line.roll.call(kPort, TimeEx2(), line);
  }
  EXPECT_EQ(line.told, "");
  // Now the buffer is emptied, and the 40 s that follow are enough to lose the device.
  kit::SendNext(kPort, TimeEx2(), {},
                [](kit::Command& command, ByteWriter& out) { out.bytes(command.frame); });
  for (int second = 0; second < 40; ++second) {
    AdvanceTestClock(1);
    line.roll.call(kPort, TimeEx2(), line);
  }
  EXPECT_EQ(line.told, "lost1 ");
}

// Each device has a point that shows it. The second one's contact is inverted, and its device has
// been dead since the start.
TEST_F(Pair, APointSaysWhoIsOnline) {
  di[1].bInvertFlag = 1;
  for (Line& line : lines) line.roll.status = {kPort, 0};
  const auto shown = [this] {
    std::string states;
    // A dot is a point without a valid state. The digits are the raw contact, so the inverted one
    // of device 1 shows 1 when it is lost and 0 when it is online.
    for (int i = 0; i < 3; ++i) states += di[i].DiState == 0 ? '.' : di[i].Status != 0 ? '1' : '0';
    return states;
  };
  Run(20, "02");
  EXPECT_EQ(shown(), "1.1");
  Run(20, "02");
  EXPECT_EQ(shown(), "111");
  Run(5, "012");
  EXPECT_EQ(shown(), "101");
  Run(40, "");
  EXPECT_EQ(shown(), "010");
  ClearPntValidFlag(kPort);  // as when the whole port is silent
  // No device has changed, yet one turn writes the cleared points again.
  Run(1, "");
  EXPECT_EQ(shown(), "010");
}

TEST_F(Pair, WhoAnsweredBeforeTheLineClosedKeepsItsTurns) {
  Run(5, "012");
  SioParam[kPort].OpenFlag = 0;
  Run(2, "");
  SioParam[kPort].OpenFlag = kPortOpen;
  Run(3, "02");  // its first answers are lost
  Line& line = lines[kPort];
  // Device 1 has missed its requests since the line reopened, but until it is reported lost it may
  // be asked as before.
  EXPECT_TRUE(line.roll.mayAsk(TimeEx2(), 1, line.watches[1]));
  Run(40, "02");
  EXPECT_EQ(line.told, "lost1 ");
  EXPECT_FALSE(line.roll.mayAsk(TimeEx2(), 1, line.watches[1]));
}

// Its turns are counted for years.
TEST_F(OnePort, ALineThatHasRunForLongTakesCommands) {
  struct Crowd {
    // 3000 rounds of 1,048,576 devices are about 3.1 billion turns, more than a signed 32-bit
    // counter holds.
    int devices() { return 1 << 20; }
    kit::DeviceWatch& watch(int) { return each; }
    void silent(int) {}
    kit::DeviceWatch each;
  } crowd;
  kit::RollCall roll;
  crowd.each.answered(kStart);
  for (int i = 0; i < 2; ++i) roll.call(kPort, kStart, crowd);
  for (int i = 0; i < 3000; ++i) roll.nobodyWaits();
  // After two misses the device is treated as dead: one command passes, and the next has to wait
  // for a round of the others.
  for (int i = 0; i < 2; ++i) roll.missed(0);
  EXPECT_TRUE(roll.takesCommand(0, crowd.each));
  EXPECT_FALSE(roll.takesCommand(0, crowd.each)) << "the others have their turns first";
  roll.nobodyWaits();
  EXPECT_TRUE(roll.takesCommand(0, crowd.each));
}

}  // namespace
