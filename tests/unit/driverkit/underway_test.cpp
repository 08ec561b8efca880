/*
 * Follows controls from the order to the result that is told to whoever gave it. take() gives an
 * order a mark, the queued frame carries that mark in its tag, and leaves() decides just before
 * sending whether the frame may still go. frameOver() reports an answer or a loss, while end(),
 * endAll() and cancel() finish a control early. The tests drive SendNext with a test clock, and
 * close the port to let frames grow old in the queue.
 */
#include "driverkit/controls/underway.h"

#include <cctype>
#include <set>
#include <sstream>

#include "port.h"
#include "records/upward.h"

namespace {

// Controls whose frame is queued and sent as drivers do it, on a port with two repeats.
class UnderWay : public OnePort {
 protected:
  UnderWay() {
    velox.Retry = 2;
    velox.ProvYkYtMsg.m_iTimeOut = 10;
  }
  BYTE Give(int point, kit::Control::Phase phase = kit::Control::kExecute) {
    const BYTE mark = controls.take(
        kPort, {.point = point, .step = static_cast<BYTE>(phase), .operation = 1}, TimeEx2());
    // The first two bytes are the tag, point and mark, as the sender rules say with tag = 2. They
    // aren't sent by themselves; Run() writes the point as the visible frame.
    Queue(kit::kCommand, {static_cast<BYTE>(point), mark, 0xAA});
    return mark;
  }
  // The frames that leave, and "-" for each control that is given up.
  std::string Run(double seconds) {
    std::string told;
    for (; seconds > 0; seconds -= 0.1) {
      AdvanceTestClock(0.1);
      const kit::SenderRules rules{.tag = 2};
      kit::SendNext(kPort, TimeEx2(), rules,
                    [&](kit::Command& command, ByteWriter& line) {
                      if (controls.leaves(command, command.tag[1], TimeEx2(), dead))
                        line.u8(command.tag[0]);
                      else if (controls.end(command.tag[1]))
                        told += "-";
                    },
                    {.lost = [&](const kit::Command& command) {
                      if (controls.frameOver(command.tag[1], false)) told += "-";
                    }});
      told += Sent();
    }
    return told;
  }
  kit::ControlsUnderWay controls{0};
  bool dead = false;  // the device seems so
};

// An execution isn't sent again, since the device may have carried it out. It stays open for the
// time the two repeats would have taken, so an answer after 2.5 s still counts.
TEST_F(UnderWay, AnExecutionLeavesOnceAndIsAwaitedAsLongAsItsRepeats) {
  Give(5);
  EXPECT_EQ(Run(2.8), "05");
  EXPECT_EQ(Run(10), "-");
  const BYTE mark = Give(6);
  Run(2.5);
  EXPECT_EQ(controls.frameOver(mark, true), true) << "late, and in time";
  EXPECT_FALSE(controls.end(mark)) << "told already";
}

TEST_F(UnderWay, ASelectionIsRepeated) {
  Give(5, kit::Control::kSelect);
  // One frame and the two repeats that Retry allows, then a single failure.
  EXPECT_EQ(Run(10), "050505-");
}

TEST_F(UnderWay, WhatSeemsDeadHasOneAnswerTimeAndNoRepeats) {
  dead = true;
  for (const auto phase : {kit::Control::kSelect, kit::Control::kExecute}) {
    Give(5, phase);
    EXPECT_EQ(Run(1.2), "05-");
  }
}

// A gateway may still be at work on the silent one.
TEST_F(UnderWay, BehindASilentOneNoneLeavesWhoseAnswerWouldComeTooLate) {
  velox.Retry = 0;
  for (const bool silent : {true, false}) {
    dead = silent;
    Give(5);
    EXPECT_EQ(Run(0.1), "05");
    Give(6);
    if (!silent) kit::Answered(kPort);
    SioParam[kPort].OpenFlag = 0;
    // The closed port keeps the second control in the queue for about 9.3 of its 10 s. Behind a
    // silent device too little time is left for an answer and it is given up; after an answer it
    // may still leave.
    Run(9.2);
    SioParam[kPort].OpenFlag = kPortOpen;
    EXPECT_EQ(Run(0.2), silent ? "--" : "06");
  }
}

TEST_F(UnderWay, BehindASilentOneAndAnAnswerTheOthersMayWaitAsLongAsEver) {
  velox.Retry = 0;
  dead = true;
  Give(5);
  EXPECT_EQ(Run(0.1), "05");
  dead = false;
  const BYTE healthy = Give(6);
  Give(7);
  EXPECT_EQ(Run(1.2), "-06");
  // The answer lifts the stricter rule, so point 7 may leave more than 9 s after it was given.
  kit::Answered(kPort);
  controls.frameOver(healthy, true);
  SioParam[kPort].OpenFlag = 0;
  Run(8.2);
  SioParam[kPort].OpenFlag = kPortOpen;
  EXPECT_EQ(Run(0.2), "07");
}

TEST_F(UnderWay, NothingLeavesThatNobodyExpectsAnyMore) {
  const BYTE cancelled = Give(5);
  controls.cancel(5);
  // The frame is still in the queue, but a cancelled control neither leaves nor is told as failed.
  EXPECT_EQ(Run(1), "");
  EXPECT_FALSE(controls.end(cancelled));

  Give(6);
  SioParam[kPort].OpenFlag = 0;
  Run(11);
  SioParam[kPort].OpenFlag = kPortOpen;
  EXPECT_EQ(Run(1), "-") << "its asker's time-out has passed";
}

TEST_F(UnderWay, AClockThatGoesBackLetsNoneLeaveLate) {
  Give(5);
  SioParam[kPort].OpenFlag = 0;
  Run(11);
  // After the step the order seems to have been given an hour ahead. Its age of 11 s must still
  // count, or it would leave after its time-out.
  StepTestClock(-3600);
  SioParam[kPort].OpenFlag = kPortOpen;
  EXPECT_EQ(Run(1), "-");
}

TEST_F(UnderWay, WhoeverGaveItHearsOnceHowItHasEnded) {
  // The hook is a plain function pointer, so its lambda can't capture and needs a static string,
  // which is cleared for each run.
  static std::string told;
  told.clear();
  Upward.SetYkYtAckData = [](int, const BYTE* ack) {
    told += std::to_string(ack[0]) + (ack[2] != 0 ? "+ " : "- ");
  };
  const auto give = [&](int point) {
    Asks(kPort, kPort,
         {.m_iYkYtPointIdx = point,
          .m_iYkYtStep = kit::Control::kExecute,
          .m_iYkYtOperate = 1,
          .m_iCmdFrom = CMD_FROM_HOST_OR_TOOL});
    // The 2 is the number of frames the control consists of: success is told only after the second
    // frame is answered.
    return controls.take(kPort, {.point = point, .step = kit::Control::kExecute, .operation = 1},
                         TimeEx2(), 2);
  };
  const BYTE done = give(1), half = give(2), refused = give(3);
  give(4);
  controls.frameOver(done, true);
  EXPECT_EQ(told, "");
  controls.frameOver(done, true);
  // The first failure decides. The two good answers behind it mustn't turn the result or tell it
  // again.
  for (const bool taken : {false, true, true}) controls.frameOver(half, taken);
  controls.end(refused);
  controls.frameOver(refused, true);
  controls.endAll();
  EXPECT_EQ(told, "1+ 2- 3- 4- ");
  // The hooks are global and are taken back, so that later tests don't call into this one.
  Upward = {};
}

// Else it would leave with a later order's right, minutes after its own was told as failed.
TEST_F(UnderWay, AFrameThatWaitsKeepsItsMark) {
  std::set<BYTE> marks;
  // Every mark is handed out once, and no frame has left yet.
  for (int i = 0; i < kit::ControlsUnderWay::kLastMark; ++i) marks.insert(Give(5 + i % 2));
  EXPECT_EQ(marks.size(), kit::ControlsUnderWay::kLastMark);
  SioParam[kPort].OpenFlag = 0;
  Run(60);
  const kit::Control next{.point = 7, .step = kit::Control::kExecute, .operation = 1};
  // The time-outs are long over, but the frames are still queued with their marks, so none is free
  // and take() gives 0. Only when the queue has drained can one be used again.
  EXPECT_EQ(controls.take(kPort, next, TimeEx2()), 0);
  SioParam[kPort].OpenFlag = kPortOpen;
  Run(30);
  EXPECT_NE(controls.take(kPort, next, TimeEx2()), 0);
}

// A PLC writes its outputs in each cycle. Small letters close and capital ones open; the asker is
// the second letter. R is refused, and t is another control of the same breaker. Seconds
// pass before the line is free.
TEST_F(UnderWay, OfWhatOneAskerRepeatsTwoWait) {
  static std::string told;
  Upward.ToolControlResult = [](int, int, BYTE result, int session) {
    told += std::to_string(session) + (result != 0 ? "+" : "-");
  };
  // What stands before the bar is told while the orders come in, the rest once the line is free.
  // In "c1 c1 t1 c1" one of the waiting pair gives way to the newest, which leaves behind t1. C1
  // in between makes the next c1 an order of its own. After "9s" and "2s" the oldest is 11 s old
  // and stays behind, while the last one, 2 s old, leaves.
  const struct {
    const char* given;
    const char* leaves;
    const char* told;
  } cases[] = {
      {"c1 c1 c1 c1 c1", "c1 c1 ", "|1+"},
      {"c1 c1 c1 C1 c1", "c1 c1 C1 c1 ", "|1+"},
      {"c1 c2 c1 c2 c1 c2", "c1 c2 c1 c2 ", "|1+2+"},
      {"c1 c1 t1 c1", "c1 t1 c1 ", "|1+1+"},
      {"c1 t1 c1 t1 c1 t1", "c1 t1 c1 t1 ", "|1+1+"},
      {"c1 c1 9s c1 2s", "c1 ", "|1+"},
      {"c1 c1 R1 c1", "c1 c1 ", "1-|1+"},
  };
  for (const auto& each : cases) {
    told.clear();
    std::istringstream given(each.given);
    for (std::string order; given >> order;) {
      if (std::isdigit(order[0])) {
        AdvanceTestClock(order[0] - '0');
        // Time-outs are checked by hand here, because nothing is sent while the orders come in.
        ExpireControls();
        continue;
      }
      const BYTE operation = std::isupper(order[0]) ? 2 : 1;
      const int point = order[0] == 't' ? 2 : 1;
      const unsigned asked = Asks(kPort, kPort,
                                  {.m_iProvPortIdx = order[1] - '0',
                                   .m_iYkYtPointIdx = point,
                                   .m_iYkYtStep = kit::Control::kExecute,
                                   .m_iYkYtOperate = operation,
                                   .m_iCmdFrom = CMD_FROM_HOST_OR_TOOL});
      const kit::Control control{.point = point,
                                 .step = kit::Control::kExecute,
                                 .operation = operation,
                                 .given = LastAsked()};
      const bool refused = order[0] == 'R';
      if (const BYTE mark = refused ? 0 : controls.take(kPort, control, TimeEx2()); mark != 0)
        Queue(kit::kCommand, {0, mark, static_cast<BYTE>(order[0]), static_cast<BYTE>(order[1])});
      else
        kit::RefuseControl(kPort, control);
      // Orders for which take() gave 0 pass through RefuseControl as well, yet only R may come out
      // as refused.
      EXPECT_EQ(IsRefused(asked), refused) << "a master's write is taken";
    }
    told += "|";
    std::string left;
    for (int i = 0; i < 20; ++i) {
      AdvanceTestClock(0.1);
      kit::SendNext(kPort, TimeEx2(), {.tag = 2}, [&](kit::Command& command, ByteWriter& line) {
        if (!controls.leaves(command, command.tag[1], TimeEx2())) return;
        left += std::string(command.frame.begin(), command.frame.end()) + " ";
        line.bytes(command.frame);
        // The answer is reported right away, and Answered() below frees the line for the next
        // frame.
        controls.frameOver(command.tag[1], true);
      });
      kit::Answered(kPort);
    }
    EXPECT_EQ(left, each.leaves);
    EXPECT_EQ(told, each.told) << each.given;
  }
  Upward = {};
}

// The frames of a relay's settings have numbers of their own there, and their order matters.
TEST_F(UnderWay, WhatIsNoControlKeepsItsPlaceAmongOrdersThatAreRepeated) {
  const auto give = [&] {
    Asks(kPort, kPort, {.m_iYkYtPointIdx = 1, .m_iYkYtStep = 2, .m_iYkYtOperate = 1});
    const kit::Control order{.point = 1, .step = 2, .operation = 1, .given = LastAsked()};
    const BYTE mark = controls.take(kPort, order, TimeEx2());
    if (mark != 0) Queue(kit::kCommand, {0, mark, 'c'});
    return mark;
  };
  give();
  const BYTE second = give();
  constexpr BYTE kSettings = 7;
  // The first of these bears the same number as the waiting control's mark. Only the first tag
  // byte, 7, tells them apart, so a search by number alone would move it too.
  for (const BYTE number : {second, BYTE{99}})
    Queue(kit::kCommand, {kSettings, number, static_cast<BYTE>(number == second ? '1' : '2')});
  // No new mark is needed: the waiting second frame is moved to the end and serves the repeated
  // order. Hence "c12c", with both settings frames in their order.
  EXPECT_EQ(give(), 0);
  std::string left;
  for (int i = 0; i < 10; ++i) {
    AdvanceTestClock(0.1);
    kit::SendNext(kPort, TimeEx2(), {.tag = 2}, [&](kit::Command& command, ByteWriter& line) {
      left += static_cast<char>(command.frame[0]);
      line.bytes(command.frame);
    });
    kit::Answered(kPort);
  }
  EXPECT_EQ(left, "c12c");
}

}  // namespace
