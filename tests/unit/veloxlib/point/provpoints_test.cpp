/*
 * Writes rows of a forwarding port with SetPorvPntMsg and checks how they are stored, linked and
 * read back. GetPntMsg gives such rows in the layout of a collecting port, GetPorvPntMsg gives
 * them as they are. Computed values and held states take their own attributes, which compare with
 * the stored row, mark changes and, for states, queue events. Several of these writes return 0
 * although they take effect, so the tests look at the tables.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "point/eventqueue.h"
#include "point_fixture.h"

namespace {

constexpr int kDevice = 2;
constexpr int kMaster = 5;

class ProvPoints : public PointFixture {
 protected:
  ProvPoints()
      : device(AddPort(kDevice, PORT_COLLECTING, {4, 4, 4, 4, 3, 2})),
        served(AddPort(kMaster, PORT_FORWARDING, {8, 8, 8, 8, 3, 2})) {}
  SIO_PARAM_VELOX_DEF& device;
  SIO_PARAM_VELOX_DEF& served;
};

TEST_F(ProvPoints, AreReadInTheCollectingLayout) {
  PROV_AI_PNT ai{};
  ai.ainflag = 1;
  ai.fFactor = 2;
  ai.fLow_Alarm_Limit = -4;
  std::memcpy(ai.Unit, "megawatts!", 10);
  ai.AoCtrlNo = -2;
  EXPECT_EQ(SetPorvPntMsg(kMaster, 7, &ai, PNT_AI, PNT_NAME), 1);
  EXPECT_EQ(SetPorvPntMsg(kMaster, 7, &ai, PNT_AI, PNT_UNIT), 1);
  EXPECT_EQ(SetPorvPntMsg(kMaster, 7, &ai, PNT_AI, PNT_AO_NO), 1);
  ai.AiState = 1;
  // The return value is 0, yet the state is stored, as the read below shows.
  EXPECT_EQ(SetPorvPntMsg(kMaster, 7, &ai, PNT_AI, PNT_STATE), 0);
  const PROV_AI_PNT& stored = ProvAiTable(served)[7];
  // The record left its source at zero. A point written this way is given its own port and number
  // as its source.
  EXPECT_EQ(int{stored.PortNo}, kMaster);
  EXPECT_EQ(int{stored.PntNo}, 7);

  AI_DEF read{};
  EXPECT_EQ(GetPntMsg(kMaster, 7, &read, PNT_AI, PNT_ALL), 1);
  EXPECT_EQ(read.AiEnable, 1);
  EXPECT_EQ(read.AiState, 1);
  // Read as a whole, the unit keeps nine characters; read by its own attribute it is cut to eight.
  EXPECT_STREQ(read.Unit, "megawatts");
  EXPECT_EQ(int{read.AoCtrlNo}, -2);
  EXPECT_EQ(float{read.fFactor}, 2.0f);
  EXPECT_EQ(float{read.fLow_Alarm_Limit}, -4.0f);
  EXPECT_EQ(GetPntMsg(kMaster, 7, &read, PNT_AI, PNT_UNIT), 1);
  EXPECT_STREQ(read.Unit, "megawatt");
  EXPECT_EQ(GetPntMsg(kMaster, 7, &read, PNT_AI, PNT_POLAR), 1);
  EXPECT_EQ(GetPntMsg(kMaster, 7, &read, PNT_AI, PNT_DATA_TIME), 0);

  PROV_AI_PNT whole{};
  EXPECT_EQ(GetPorvPntMsg(kMaster, 7, &whole, PNT_AI), 1);
  EXPECT_EQ(std::memcmp(&whole, &stored, sizeof whole), 0);
  EXPECT_EQ(SetPorvPntMsg(kMaster, 7, &ai, PNT_SAM, PNT_NAME), 0) << "SAM points have a source";
  EXPECT_EQ(SetPorvPntMsg(kDevice, 0, &ai, PNT_AI, PNT_STATE), 0) << "a collecting port";
}

TEST_F(ProvPoints, SettingsStayInTheirTable) {
  PROV_FIX_PNT fix{};
  fix.PortNo = kDevice;
  fix.PntNo = 2;
  fix.fFactor = 0.5f;
  fix.FixGroupNo = 3;
  // Group 3 is one too many, since 0 to 2 exist. Below, setting 3 fails in the same way, as there
  // are only 0 to 2.
  EXPECT_EQ(SetPorvPntMsg(kMaster, 0, &fix, PNT_FIX, 0), 0);
  fix.FixGroupNo = 1;
  EXPECT_EQ(SetPorvPntMsg(kMaster, 3, &fix, PNT_FIX, 0), 0);
  EXPECT_EQ(SetPorvPntMsg(kMaster, 1, &fix, PNT_FIX, 0), 1);
  // A link is also entered at its source, so that a write there finds the rows to mark.
  EXPECT_EQ(int{FixTable(device)[3 + 2].Prov[0].PntNo}, 1);

  ProvFixTable(served)[3 + 1].provfixdatavalue.fValue = 4;
  FIX_DEF read{};
  read.fixgroupno = 1;
  EXPECT_EQ(GetPntMsg(kMaster, 1, &read, PNT_FIX, PNT_ALL), 1);
  // The raw value is worked out on reading: 4 / 0.5 = 8.
  EXPECT_EQ(DWORD{read.RawValue}, 8u);
  EXPECT_EQ(float{read.fSecondFac}, 1.0f);

  // A forwarding port without setting groups still has its one table.
  auto& plain = AddPort(6, PORT_FORWARDING, {.fix = 2, .groups = 0});
  fix.FixGroupNo = 0;
  EXPECT_EQ(SetPorvPntMsg(6, 1, &fix, PNT_FIX, 0), 1);
  EXPECT_EQ(ProvFixTable(plain)[1].Enable, 1);
  fix.FixGroupNo = 1;
  EXPECT_EQ(SetPorvPntMsg(6, 0, &fix, PNT_FIX, 0), 0);
}

TEST_F(ProvPoints, ComputedValuesMoveByMoreThanAHundredthOfAPercent) {
  constexpr float kInf = std::numeric_limits<float>::infinity();
  PROV_AI_PNT& stored = ProvAiTable(served)[0];
  struct {
    float value;
    bool changed;
  } const cases[] = {{0, false},      {1e-9f, true}, {100, true},   {100.005f, false},
                     {100.02f, true}, {kInf, true},  {kInf, false}, {5, true},
                     {NAN, true},     {NAN, false},  {5, true}};
  // The threshold is relative: from 100, a step of 0.005 is 0.005 percent and doesn't count, 0.02
  // does. Infinity and NaN count once on arrival and not when repeated, which plain subtraction
  // couldn't tell.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value);
    stored.ChangeFlag = served.AiChange = 0;
    PROV_AI_PNT record{};
    record.EuValue = c.value;
    EXPECT_EQ(SetPorvPntMsg(kMaster, 0, &record, PNT_AI, PNT_PROV_VALUE), 0);
    EXPECT_EQ(stored.ChangeFlag, c.changed);
    EXPECT_EQ(served.AiChange, c.changed);
  }
}

// Some masters are told raw values.
TEST_F(ProvPoints, AComputedValueIsCountedWithItsFactor) {
  PROV_AI_PNT record{};
  record.fFactor = 10;
  SetPorvPntMsg(kMaster, 0, &record, PNT_AI, PNT_NAME);
  // The factor multiplies here: 49.97 * 10 = 499.7 is rounded to 500.
  for (const auto& [value, raw] : {std::pair{49.97f, 500}, {-2.5f, -25}}) {
    record.EuValue = value;
    SetPorvPntMsg(kMaster, 0, &record, PNT_AI, PNT_PROV_VALUE);
    EXPECT_EQ(static_cast<int>(ProvAiTable(served)[0].RawValue), raw);
  }
}

TEST_F(ProvPoints, AHeldStatusDropsWhenItsTimeHasPassed) {
  PROV_DI_PNT record{};
  record.Status = 1;
  record.exp_timeconst = 5;
  const PROV_DI_PNT& stored = ProvDiTable(served)[3];
  SetPorvPntMsg(kMaster, 3, &record, PNT_DI, PNT_PROV_HOLD_CHECK);
  EXPECT_EQ(ProvHaveSoeData(kMaster), 0) << "nothing is held yet";

  SetPorvPntMsg(kMaster, 3, &record, PNT_DI, PNT_PROV_HOLD);
  // The hold must run on elapsed time, so setting the clock back an hour changes nothing. After
  // 4.9 seconds the status still stands; at 5.1 it has dropped.
  StepTestClock(-3600);
  AdvanceTestClock(4.9);
  SetPorvPntMsg(kMaster, 3, &record, PNT_DI, PNT_PROV_HOLD_CHECK);
  EXPECT_EQ(stored.Status, 1);
  AdvanceTestClock(0.2);
  SetPorvPntMsg(kMaster, 3, &record, PNT_DI, PNT_PROV_HOLD_CHECK);
  // The second check finds nothing held, so only one event for the drop may follow.
  SetPorvPntMsg(kMaster, 3, &record, PNT_DI, PNT_PROV_HOLD_CHECK);
  EXPECT_EQ(stored.Status, 0);
  EXPECT_EQ(served.DiChange, 1);

  SOE_DEF event{};
  for (const int status : {1, 0}) {
    ASSERT_GT(ProvAndDelGetSoeData(kMaster, &event), 0);
    EXPECT_EQ(int{event.iPntNo}, 3);
    EXPECT_EQ(event.bStatus, status);
    EXPECT_EQ(event.bState, 1);
  }
  EXPECT_EQ(ProvHaveSoeData(kMaster), 0);
}

TEST_F(ProvPoints, ExpressionsAreStoredForTheirFirstPass) {
  served.DiExpNum = 2;
  served.DiExpPtr = Own<PROV_DI_EXP>(2);
  // A leftover length must give way to the record's zero, or the old compiled form would seem
  // current.
  served.DiExpPtr[1].ProvDi_Compiled_Exp_Length = 40;
  PROV_DI_EXP record{};
  record.PortNo = kMaster;
  record.PntNo = 6;
  SetText(record.ProvDi_Original_Exp, "3d1 .AND. 3d2");
  record.ProvDi_Orig_Exp_Length = 13;
  // Only index 1 is inside the table. All three calls return 0, so just the comparison below shows
  // the copy.
  for (const int index : {-1, 1, 2})
    EXPECT_EQ(SetPorvPntMsg(kMaster, index, &record, PNT_DI_EXP, 0), 0);
  EXPECT_EQ(std::memcmp(&served.DiExpPtr[1], &record, sizeof record), 0);
}

}  // namespace
