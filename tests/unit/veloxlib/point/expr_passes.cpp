/*
 * Checks the pass, provCal, that computes the points of a forwarding port from those of a
 * collecting one. A test stores an expression, changes the source tables or the test clock, runs
 * passes, and then looks at value, validity, change mark and queued events. A digital result is
 * more than a truth value: 5 switches the point on for five seconds, and 1000 leaves it as it is.
 * Passes skip work while the image stands still, so a test that writes straight into the tables
 * must raise ImageChanges or allow for the delay.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

#include "base/bytes.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "point/eventqueue.h"
#include "point/expressions/cal_env.h"
#include "point/known.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"
#include "support/filetest.h"

namespace {

// Port 1 collects, port 2 serves what is computed from it.
class ForwardingExpressions : public FileTest {
 protected:
  static constexpr int kDevice = 0, kMaster = 1;

  ForwardingExpressions() {
    ResetSharedState();
    SetTestClock(1700000000);
    d4init(&g_cal_env);
    MaxPortNum = 2;
    // The unit has the right to send, so events are queued as on an active unit and not as in
    // reserve.
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
    SioParam[kDevice].m_psVelox = &device_;
    SioParam[kMaster].m_psVelox = &master_;
    SioParam[kMaster].OpenFlag = kPortOpen;
    SioParam[kMaster].MasterPort = SioParam[kMaster].CurrentPort = kMaster;
    device_.AiPtr = ai_, device_.AiNum = 1;
    device_.DiPtr = di_, device_.DiNum = 1;
    ai_[0].AiState = di_[0].DiState = 1;
    master_.PortType = PORT_FORWARDING;
    master_.AiPtr = provai_, master_.AiNum = 2;
    master_.DiPtr = provdi_, master_.DiNum = 2;
    master_.AiExpPtr = aiexp_, master_.AiExpNum = 1;
    master_.DiExpPtr = diexp_, master_.DiExpNum = 2;
    // The port's event queue needs storage before a pass can add to it.
    master_.ProvSoeBuf.ptrProvSoe = events_;
  }
  ~ForwardingExpressions() override {
    // The links lead to tables that are members of this fixture, so they must go before the next
    // test brings its own.
    ForgetPointLinks(kDevice);
    ForgetPointLinks(kMaster);
    ResetSharedState();
    SetTestClock(-1);
  }

  void SetAnalog(const char* text) {
    PROV_AI_EXP record{};
    record.PortNo = kMaster;
    record.PntNo = 1;
    SetText(record.ProvAi_Original_Exp, text);
    record.ProvAi_Orig_Exp_Length = static_cast<WORD>(std::strlen(text));
    // Expression record 0 computes point 1, not point 0. Tests therefore look at provai_[1], and a
    // mix-up of the two indexes would show.
    SetPorvPntMsg(kMaster, 0, &record, PNT_AI_EXP, 0);
  }
  void SetDigital(const char* text, int point = 1) {
    PROV_DI_EXP record{};
    record.PortNo = kMaster;
    record.PntNo = static_cast<WORD>(point);
    SetText(record.ProvDi_Original_Exp, text);
    record.ProvDi_Orig_Exp_Length = static_cast<WORD>(std::strlen(text));
    // Point 1 uses record 0 and point 0 uses record 1, so two expressions can stand side by side
    // without overwriting each other.
    SetPorvPntMsg(kMaster, 1 - point, &record, PNT_DI_EXP, 0);
  }
  // One pass; whether it marked the point for the master station.
  bool PassMarks(BYTE& mark) {
    // The mark is cleared first, since a pass only sets it and an old one would look like a new
    // change.
    mark = 0;
    ++ImageChanges;  // the tests write into the tables
    provCal();
    return mark != 0;
  }

  SIO_PARAM_VELOX_DEF device_{}, master_{};
  AI_DEF ai_[1]{};
  DI_DEF di_[1]{};
  PROV_AI_PNT provai_[2]{};
  PROV_DI_PNT provdi_[2]{};
  PROV_AI_EXP aiexp_[1]{};
  PROV_DI_EXP diexp_[2]{};
  SOE_DEF events_[kProvQueueSoes]{};
};

TEST_F(ForwardingExpressions, AnalogFollowsItsSource) {
  SetAnalog("PNTVAL('1A1') * 1.5");
  ai_[0].EuValue = 100;
  EXPECT_TRUE(PassMarks(provai_[1].ChangeFlag));
  EXPECT_FLOAT_EQ(provai_[1].EuValue, 150);
  EXPECT_EQ(provai_[1].AiState, 1);
  // Neither value nor validity has changed since the last pass, so the master isn't told again.
  EXPECT_FALSE(PassMarks(provai_[1].ChangeFlag));
  // A reference that is gone doesn't change the value.
  device_.AiNum = 0;
  // The loss of validity is itself a change worth telling, though the value stays at 150.
  EXPECT_TRUE(PassMarks(provai_[1].ChangeFlag));
  EXPECT_EQ(provai_[1].AiState, 0);
  EXPECT_FLOAT_EQ(provai_[1].EuValue, 150);
  device_.AiNum = 1;
  // A pair serves its master from the tables of its first line, which may be cut.
  ai_[0].EuValue = 200;
  SioParam[kMaster].OpenFlag = 0;
  EXPECT_TRUE(PassMarks(provai_[1].ChangeFlag));
  EXPECT_FLOAT_EQ(provai_[1].EuValue, 300);
}

// A device tells a value that it lacks as an infinite one.
TEST_F(ForwardingExpressions, WhatIsNoNumberIsNotValid) {
  SetAnalog("PNTVAL('1A1') - PNTVAL('1A1')");
  ai_[0].EuValue = 100;
  PassMarks(provai_[1].ChangeFlag);
  EXPECT_EQ(provai_[1].AiState, 1);
  ai_[0].EuValue = INFINITY;
  // Infinity minus infinity is NaN. Unlike after a missing reference the old value isn't kept: the
  // point becomes 0 and invalid.
  EXPECT_TRUE(PassMarks(provai_[1].ChangeFlag));
  EXPECT_EQ(provai_[1].AiState, 0);
  EXPECT_EQ(provai_[1].EuValue, 0);
}

// A sum over a long line is there later than the first word of its own port.
TEST_F(ForwardingExpressions, MastersWaitForTheSourcesOfWhatIsComputed) {
  constexpr double kStart = 1700000000;
  ForgetPointLinks(kDevice);
  SetAnalog("PNTVAL('1A1') + 1");
  // The source has no valid value at the start, as on a line that hasn't answered yet.
  ai_[0].AiState = 0;
  PassMarks(provai_[1].ChangeFlag);
  EXPECT_TRUE(IsInFirstRound(kMaster));
  SetTestClock(kStart + 50);
  // The word comes from a digital point, while the expression asks for an analog one of the same
  // port. With it at 50, the round still lasts at 69 and is over at 70.
  NoteFirstValue(PNT_DI, kDevice, 0);
  SetTestClock(kStart + 69);
  EXPECT_TRUE(IsInFirstRound(kMaster));
  SetTestClock(kStart + 70);
  EXPECT_FALSE(IsInFirstRound(kMaster));
}

TEST_F(ForwardingExpressions, StatusesReachTheMaster) {
  struct Case {
    const char* text;
    int source, before;
    int status;
    bool marked;
  };
  // Only source and earlier status are set for each row, while validity carries over from the row
  // before. The third row expects no mark because the point is already valid and already 1. The
  // row with 1D7 is marked although its status stays 1, because a point that doesn't exist takes
  // the validity away. A number other than 0 and 1000 switches on, even 0.5, and a text switches
  // off.
  const Case cases[] = {
      {"PNTVAL('1D1') = 1", 1, 0, 1, true},
      {"PNTVAL('1D1') = 1", 0, 1, 0, true},
      {"PNTVAL('1D1') = 1", 1, 1, 1, false},
      {"PNTVAL('1D1')", 1, 0, 1, true},
      {"0.5", 0, 0, 1, true},
      {"1000", 0, 1, 1, false},
      {"PNTVAL('1D7')", 0, 1, 1, true},
      {"'text'", 0, 1, 0, true},
      {"no expression", 0, 1, 1, false},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(::testing::Message() << c.text << " " << c.source << " " << c.before);
    SetDigital(c.text);
    di_[0].Status = static_cast<BYTE>(c.source);
    provdi_[1].Status = static_cast<BYTE>(c.before);
    EXPECT_EQ(PassMarks(provdi_[1].ChangeFlag), c.marked);
    EXPECT_EQ(provdi_[1].Status, c.status);
  }
}

TEST_F(ForwardingExpressions, WhatComesOfAnInvalidPointIsInvalid) {
  struct Case {
    const char* text;
    bool analog, digital;  // valid sources
    bool valid;
    int status;
  };
  // Both sources hold 0 throughout, and the served status carries over from row to row. A valid
  // side decides alone if it settles the result: in "1D1 = 1 .OR. 1A1 = 0" the right side is true
  // and valid, so the invalid left one doesn't matter. In "1A1 = 1 .OR. 1D1 = 0" only the invalid
  // side is true, so the result is invalid and the last status, 1, stays. With .AND. it is a valid
  // false that decides.
  const Case cases[] = {
      {"PNTVAL('1D1') = 0", true, false, false, 0},  // no device has answered yet
      {"PNTVAL('1D1') = 0", true, true, true, 1},
      {"PNTVAL('1D1') = 0", true, false, false, 1},  // the last status
      {"PNTVAL('1D1') + PNTVAL('1A1')", false, true, false, 1},
      {"IIF(PNTVAL('1A1') > 5 : PNTVAL('1D1') : 0)", true, false, true, 0},  // it isn't needed
      {"IIF(PNTVAL('1A1') > 5 : 0 : PNTVAL('1D1'))", true, false, false, 0},
      // One side may decide alone.
      {"PNTVAL('1D1') = 1 .OR. PNTVAL('1A1') = 0", true, false, true, 1},
      {"PNTVAL('1A1') = 0 .OR. PNTVAL('1D1') = 1", true, false, true, 1},
      {"PNTVAL('1A1') = 1 .OR. PNTVAL('1D1') = 0", true, false, false, 1},
      {"PNTVAL('1D1') = 0 .AND. PNTVAL('1A1') = 1", true, false, true, 0},
      {"PNTVAL('1A1') = 0 .AND. PNTVAL('1D1') = 0", true, false, false, 0},
      {"PNTVAL('1D1') = 0 .OR. PNTVAL('1A1') = 0", false, false, false, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(::testing::Message() << c.text << " " << c.analog << c.digital);
    SetDigital(c.text);
    ai_[0].AiState = c.analog;
    di_[0].DiState = c.digital;
    PassMarks(provdi_[1].ChangeFlag);
    EXPECT_EQ(provdi_[1].DiState, c.valid);
    EXPECT_EQ(provdi_[1].Status, c.status);
  }
}

TEST_F(ForwardingExpressions, StandingImageIsLookedAtInEveryTenthPass) {
  SetAnalog("PNTVAL('1A1')");
  const auto passesUntilServed = [&](float value) {
    int passes = 0;
    do provCal();
    while (++passes < 100 && provai_[1].EuValue != value);
    return passes;
  };
  // Lets the image come to rest, so that the next pass runs early only because SetPntMsg has told
  // of a change.
  for (int i = 0; i < 20; ++i) provCal();
  AI_DEF record{};
  record.EuValue = 5;
  SetPntMsg(kDevice, 0, &record, PNT_AI, PNT_EU_VALUE);
  EXPECT_EQ(passesUntilServed(5), 1);
  SOA_DEF event{};
  event.fValue = 7;
  SetPntMsg(kDevice, 0, &event, PNT_AI, PNT_SOA_VALUE);
  EXPECT_EQ(passesUntilServed(7), 1);
  provCal();
  ai_[0].EuValue = 9;  // nobody has told
  // The pass above was the first over the standing image, so the ninth from here is the tenth.
  EXPECT_EQ(passesUntilServed(9), 9);
}

TEST_F(ForwardingExpressions, ChangeGivesAPulse) {
  SetDigital("IIF(PNTCHG('1D1') = 1 : 5 : 1000)");
  // The expression gives 1000, so the status stays 0. The mark comes from the point becoming
  // valid.
  EXPECT_TRUE(PassMarks(provdi_[1].ChangeFlag)) << "known from the first pass on";
  EXPECT_EQ(std::pair(+provdi_[1].Status, +provdi_[1].DiState), std::pair(0, 1));
  di_[0].Status = 1;
  di_[0].Alter = 1;
  EXPECT_TRUE(PassMarks(provdi_[1].ChangeFlag));
  EXPECT_EQ(provdi_[1].Status, 1);
  AdvanceTestClock(4.99);
  // Alter was used up by the pass that found it. If these passes found it again, the pulse would
  // start anew and not end at 5.
  for (int i = 0; i < 5; ++i) EXPECT_FALSE(PassMarks(provdi_[1].ChangeFlag));
  AdvanceTestClock(0.01);
  // PassMarks isn't used here because it raises ImageChanges. The end of a pulse must come from
  // the clock alone.
  provCal();  // to the pass, though the image stands still
  EXPECT_EQ(provdi_[1].ChangeFlag, 1);
  EXPECT_EQ(provdi_[1].Status, 0);
  SOE_DEF event{};
  // The start and the end of the pulse each left an event, in that order.
  for (const int status : {1, 0}) {
    ASSERT_NE(ProvHaveSoeData(kMaster), 0);
    ProvAndDelGetSoeData(kMaster, &event);
    EXPECT_EQ(event.iPntNo, 1);
    EXPECT_EQ(event.bStatus, status);
  }
  // An outage of the source ends with it, not with the next pulse.
  for (const int valid : {0, 1}) {
    di_[0].DiState = static_cast<BYTE>(valid);
    EXPECT_TRUE(PassMarks(provdi_[1].ChangeFlag));
    EXPECT_EQ(provdi_[1].DiState, valid);
  }
}

// Two control rooms that wait for the same trip.
TEST_F(ForwardingExpressions, EveryExpressionThatAsksForAChangeFindsIt) {
  for (const int point : {0, 1}) SetDigital("IIF(PNTCHG('1D1') = 1 : 5 : 1000)", point);
  di_[0].Status = 1;
  di_[0].Alter = 1;
  provCal();
  // The change may be used up only after all expressions have been computed, or the second would
  // miss it.
  for (const PROV_DI_PNT& point : provdi_) EXPECT_EQ(point.Status, 1);
  AdvanceTestClock(4);
  // A pass in the middle of the pulse: if it found the change once more, the status would still be
  // 1 at 5.
  provCal();
  AdvanceTestClock(1);
  provCal();
  for (const PROV_DI_PNT& point : provdi_) EXPECT_EQ(point.Status, 0) << "one pulse each";
}

// A relay's trip is often over when its message has been read.
TEST_F(ForwardingExpressions, AChangeThatIsOverIsFoundToo) {
  SetDigital("IIF(PNTCHG('1D1') = 1 : 5 : 1000)", 0);
  SetDigital("IIF(PNTCHG('1D1') = 0 : 5 : 1000)", 1);
  // The source starts invalid, so the first status told is no change, and tell({0}) finds nothing.
  di_[0].DiState = 0;
  const auto tell = [&](std::initializer_list<int> states) {
    for (const int state : states) {
      DI_DEF record{.DiState = 1, .Status = static_cast<BYTE>(state)};
      SetPntMsg(kDevice, 0, &record, PNT_DI, PNT_STATUS);
    }
    provCal();
    provCal();
    // Read before the clock moves, while a pulse of either expression is still on. The 5 that
    // follow end it, so each call of tell starts from rest.
    const std::pair found(+provdi_[0].Status, +provdi_[1].Status);
    AdvanceTestClock(5);
    provCal();
    return found;
  };
  EXPECT_EQ(tell({0}), std::pair(0, 0));
  // The source is back at 0 when the pass runs, yet both the change to 1 and the one to 0 are
  // found.
  EXPECT_EQ(tell({1, 0}), std::pair(1, 1));
  EXPECT_EQ(tell({1}), std::pair(1, 0));
  EXPECT_EQ(tell({0, 2}), std::pair(0, 1)) << "a double point on its way to off";
}

// "Any of two" as a sum is 2 when both are closed, in every pass.
TEST_F(ForwardingExpressions, ANumberThatStaysAboveOneIsAState) {
  SetDigital("PNTVAL('1D1') + PNTVAL('1A1')");
  SOE_DEF event{};
  // 1 + 1 gives 2, which as a pulse would end after two seconds. As each pass gives it anew, the
  // point stays on without further events. While the device is dead the last status stands, marked
  // invalid, and its return adds no event either.
  const struct {
    const char* what;
    BYTE valid, first, second;
    int status;
    std::vector<int> events;
  } cases[] = {
      {"both close", 1, 1, 1, 1, {1}},   {"the device dies", 0, 1, 1, 1, {}},
      {"it is back", 1, 1, 1, 1, {}},    {"one opens", 1, 1, 0, 1, {}},
      {"it dies again", 0, 1, 0, 1, {}}, {"both are closed again", 1, 1, 1, 1, {}},
      {"both open", 1, 0, 0, 0, {}},
  };
  for (const auto& c : cases) {
    di_[0].DiState = c.valid;
    di_[0].Status = c.first;
    ai_[0].EuValue = c.second;
    // 500 passes of 0.01 make five seconds, longer than the two that a pulse of 2 would last.
    for (int pass = 0; pass < 500; ++pass) {
      PassMarks(provdi_[1].ChangeFlag);
      AdvanceTestClock(0.01);
    }
    EXPECT_EQ(std::pair(+provdi_[1].Status, +provdi_[1].DiState), std::pair(c.status, +c.valid))
        << c.what;
    std::vector<int> events;
    while (ProvAndDelGetSoeData(kMaster, &event) > 0) events.push_back(event.bStatus);
    EXPECT_EQ(events, c.events) << c.what;
  }
}

// It stays for a while behind its reason, also when that has gone unseen.
TEST_F(ForwardingExpressions, AStateThatIsHeldEndsBehindItsReason) {
  SetDigital("IIF(PNTVAL('1D1') = 1 : 5 : 1000)");
  // Each call runs three passes with the new source, lets the time go by and looks again, so its
  // last pass also renews the hold if the reason still stands.
  const auto after = [&](double seconds, BYTE status, BYTE valid) {
    di_[0].Status = status;
    di_[0].DiState = valid;
    for (int i = 0; i < 3; ++i) PassMarks(provdi_[1].ChangeFlag);
    AdvanceTestClock(seconds);
    PassMarks(provdi_[1].ChangeFlag);
    return std::pair(+provdi_[1].Status, +provdi_[1].DiState);
  };
  EXPECT_EQ(after(60, 1, 1), std::pair(1, 1));
  // The hold counts from the last pass that saw the reason: still on after 4.9, off when the next
  // 0.1 makes it 5.
  EXPECT_EQ(after(4.9, 0, 1), std::pair(1, 1));
  EXPECT_EQ(after(0.1, 0, 1), std::pair(0, 1));
  EXPECT_EQ(after(60, 1, 1), std::pair(1, 1));
  EXPECT_EQ(after(60, 1, 0), std::pair(1, 0));
  // The reason was last seen valid 60 ago, before the outage. The five seconds are long over, so
  // the point goes off at once.
  EXPECT_EQ(after(0, 0, 1), std::pair(0, 1));
}

TEST_F(ForwardingExpressions, APointThatDoesntExistIsToldOnce) {
  Write(paths::kRunningLog, "");
  SetDigital("IIF(PNTVAL('1D9') = 1 : 5 : PNTVAL('1D1'))");
  for (int i = 0; i < 3; ++i) provCal();
  std::string told = Read(paths::kRunningLog);
  // Cuts off what the log puts in front of the message.
  told.erase(0, told.find("forwarding"));
  // The message counts from 1 like the texts do: record 0 is expression 1, and kMaster is port 2.
  EXPECT_EQ(told, "forwarding expression 1 of port 2 needs point 1D9, which doesn't exist\n");
}

TEST_F(ForwardingExpressions, BadTextsAreToldOnce) {
  SetDigital("PNTVAL('1D1'");
  // Three bytes of text give twelve of code: this one is too long to be kept.
  std::string longText = "1";
  while (longText.size() < 1020) longText += "+1";
  SetAnalog(longText.c_str());
  ::testing::internal::CaptureStdout();
  provCal();
  EXPECT_NE(::testing::internal::GetCapturedStdout().find("length_of_parse_provdi=-1\n"),
            std::string::npos);
  ::testing::internal::CaptureStdout();
  // The failure is remembered with the record, or each pass would parse the same text and print
  // again.
  provCal();
  EXPECT_EQ(::testing::internal::GetCapturedStdout(), "");
  // The text has 1021 characters and is correct in itself, but its point is invalid just as with a
  // text that can't be parsed.
  EXPECT_EQ(provai_[1].AiState, 0);
  // A new text for the same record gets its chance.
  SetAnalog("7");
  provCal();
  EXPECT_FLOAT_EQ(provai_[1].EuValue, 7);
}
}  // namespace
