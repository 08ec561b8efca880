/*
 * Writes values, states, settings and events into a collecting port with SetPntMsg and checks
 * where they end up. A typical test links rows of the forwarding port to rows of the device,
 * writes a record, and then looks at the stored row, at the change flags on the forwarding side
 * and at the calls that reach the host through Upward. Events are read back from the queues of the
 * forwarding port or from the rings of single points. Tests that count changes clear the flags and
 * the report counter between steps, because these only pile up.
 */
#include "point/pointimage.h"

#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <limits>
#include <set>

#include "base/debugtext.h"
#include "point/arrival.h"
#include "point/eventqueue.h"
#include "point/known.h"
#include "point_fixture.h"

namespace {

constexpr int kDevice = 2;
constexpr int kMaster = 5;

// CountReport is a free function and can't reach the fixture, hence these variables. The
// constructor of PointImage zeroes the counter for every test, while reportedStatus keeps its
// value until the next digital report.
int reports;
BYTE reportedStatus;
// The kind decides what the untyped record is, so the cast to DI_DEF is valid only behind the
// check.
void CountReport(int, int, const void* record, BYTE kind) {
  ++reports;
  if (kind == PNT_DI) reportedStatus = static_cast<const DI_DEF*>(record)->Status;
}

class PointImage : public PointFixture {
 protected:
  // The base class has reset the shared state before these ports are added. The device has points
  // 0 to 3 of each measured kind and settings 0 to 2 in each group; the forwarding port has twice
  // the points, so that tests can link a source to a different number.
  PointImage()
      : device(AddPort(kDevice, PORT_COLLECTING, {4, 4, 4, 4, 3, 2})),
        served(AddPort(kMaster, PORT_FORWARDING, {8, 8, 8, 8, 3, 2})) {
    reports = 0;
    Upward.WriteChangeData = CountReport;
  }

  // The record is zeroed except for the value, and the attribute tells SetPntMsg which field to
  // take. Factors and dead band come from the stored row.
  int WriteAnalog(float value, int point = 0) {
    AI_DEF record{};
    record.EuValue = value;
    return SetPntMsg(kDevice, point, &record, PNT_AI, PNT_EU_VALUE);
  }
  // Both the status and its validity travel in the record, so a caller can also write a state that
  // isn't valid.
  int WriteState(BYTE status, BYTE valid = 1) {
    DI_DEF record{};
    record.Status = status;
    record.DiState = valid;
    return SetPntMsg(kDevice, 0, &record, PNT_DI, PNT_STATUS);
  }
  AI_DEF& ai() { return AiTable(device)[0]; }
  DI_DEF& di() { return DiTable(device)[0]; }

  SIO_PARAM_VELOX_DEF& device;
  SIO_PARAM_VELOX_DEF& served;
};

TEST_F(PointImage, RawValuesAreScaledAndComeBackRounded) {
  constexpr float kInf = std::numeric_limits<float>::infinity();
  // For raw input the value is raw * factor + delta: 2500 * 0.1 - 5 gives 245. Other input is
  // turned back into a raw value: 1.5 in secondary units times 100 is 150, and 150 / 2 is 75.
  // Halves round away from zero, so -2.5 is stored as -3. A factor of zero counts as one, and
  // infinity ends at the largest raw value.
  struct {
    BYTE attr;
    bool unsignedRaw;
    BYTE polar;
    float factor, delta, second;
    DWORD raw;
    float given;
    float value;
    DWORD stored;
  } const cases[] = {
      {PNT_RAW_VALUE, false, 0, 0.1f, -5, 1, 2500, 0, 245, 2500},
      {PNT_RAW_VALUE, false, 1, 1, 0, 1, 0xFFFFFFFF, 0, -1, 0xFFFFFFFF},
      {PNT_RAW_VALUE, true, 1, 1, 0, 1, 0xFFFFFFFF, 0, 4294967296.0f, 0xFFFFFFFF},
      {PNT_RAW_VALUE, false, 0, 1, -40, 1, 10, 0, -30, 10},
      {PNT_RAW_VALUE, false, 1, 1, 5, 1, static_cast<DWORD>(-4), 0, 1, static_cast<DWORD>(-4)},
      {PNT_EU_VALUE, false, 0, 1, 0, 9, 0, -2.5f, -2.5f, static_cast<DWORD>(-3)},
      {PNT_EU_VALUE, false, 0, 1, 0, 9, 0, 2.5f, 2.5f, 3},
      {PNT_SECOND_VALUE, false, 0, 2, 0, 100, 0, 1.5f, 150, 75},
      {PNT_EU_VALUE, false, 0, 0, 0, 1, 0, 7, 7, 7},  // no factor configured
      {PNT_EU_VALUE, false, 0, 1, 0, 1, 0, kInf, kInf, 0xFFFFFFFF},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "attribute " << int{c.attr} << ", value " << c.value);
    // All cases share point 0, so the row is emptied first; otherwise the value and factors of the
    // previous case would take part in this one.
    ai() = {};
    ai().Polar = c.polar;
    ai().fFactor = c.factor;
    ai().EuValueDelta = c.delta;
    ai().fSecondFac = c.second;
    // This flag belongs to the driver, not the point, and outranks Polar: 0xFFFFFFFF with Polar 1
    // is -1 without it and 4294967296 as a float with it.
    DriverFor(kDevice).UnsignedRaw = c.unsignedRaw;
    AI_DEF record{};
    record.RawValue = c.raw;
    record.EuValue = c.given;
    EXPECT_EQ(SetPntMsg(kDevice, 0, &record, PNT_AI, c.attr), 1);
    EXPECT_FLOAT_EQ(ai().EuValue, c.value);
    EXPECT_EQ(DWORD{ai().RawValue}, c.stored);
    // SetPntMsg also writes the raw value into the caller's record. The cases with PNT_EU_VALUE
    // pass zero there and get the computed number back.
    EXPECT_EQ(DWORD{record.RawValue}, c.stored);
    EXPECT_EQ(ai().AiState, 1);
  }
}

TEST_F(PointImage, AnalogDeadBandIsInclusive) {
  Link<PROV_AI_PNT>(kMaster, 3, PNT_AI, kDevice, 0);
  ai().fAiDead = -0.5f;  // its sign doesn't matter
  // The point starts out valid so that only the distance between values decides; a point that
  // becomes valid is reported whatever its value.
  ai().AiState = 1;
  struct {
    float value;
    bool reported;
  } const cases[] = {{10, true}, {10.49f, false}, {10.5f, true}, {10.5f, false}, {10, true}};
  // Every value is compared with the stored one. After 10, the step to 10.49 is 0.49 and is held
  // back; 10.5 is exactly 0.5 away and passes. The same 10.5 again has moved by nothing.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value);
    reports = 0;
    device.AiChange = served.AiChange = ProvAiTable(served)[3].ChangeFlag = 0;
    EXPECT_EQ(WriteAnalog(c.value), 1);
    EXPECT_EQ(ai().AiState, 1);
    EXPECT_EQ(reports, c.reported);
    EXPECT_EQ(device.AiChange, c.reported);
    EXPECT_EQ(served.AiChange, c.reported);
    EXPECT_EQ(ProvAiTable(served)[3].ChangeFlag, c.reported);
    // A value that is held back isn't stored either, so slow drift adds up against the last
    // reported value until it crosses the band. The repeated 10.5 equals the stored value although
    // nothing was reported.
    EXPECT_EQ(ai().EuValue == c.value, c.reported || c.value == 10.5f);
  }
  // The last case has left 10 in the row, so this write repeats the stored value and must still be
  // reported.
  ai().fAiDead = 0;
  reports = 0;
  WriteAnalog(10);
  EXPECT_EQ(reports, 1) << "without a dead band every write is reported";
}

TEST_F(PointImage, WhatIsNoNumberMakesItsPointInvalidAndKeepsTheValue) {
  // One generic lambda serves all three record types, since each has a field called EuValue. The
  // return value stays 1 even for NaN: the write is accepted as news about validity.
  const auto write = [&]<class Record>(Record record, PNT_KIND kind, BYTE attr, float value) {
    record.EuValue = value;
    EXPECT_EQ(SetPntMsg(kDevice, 0, &record, kind, attr), 1);
  };
  const auto& pi = PiTable(device)[0];
  const auto& sam = SamTable(device)[0];
  // With a secondary factor of 1 both attributes must lead to the same 7. Left at zero, the factor
  // could spoil the second round.
  ai().fSecondFac = PiTable(device)[0].fSecondFac = SamTable(device)[0].fSecondFac = 1;
  for (const BYTE attr : {PNT_EU_VALUE, PNT_SECOND_VALUE}) {
    // The second 7 equals what the row has kept through the NaN, yet it has to make the points
    // valid again.
    for (const float value : {7.0f, NAN, 7.0f, NAN}) {
      reports = 0;
      SioParam[kDevice].Status = 0;
      write(AI_DEF{}, PNT_AI, attr, value);
      write(PI_DEF{}, PNT_PI, attr, value);
      write(SAM_DEF{}, PNT_SAM, attr, value);
      const int valid = std::isnan(value) ? 0 : 1;
      // The unary plus makes a plain temporary from each field, so the tuples hold ordinary
      // numbers that compare and print well.
      EXPECT_EQ(std::tuple(+ai().AiState, +pi.PiState, +sam.SamState),
                std::tuple(valid, valid, valid));
      EXPECT_EQ(std::tuple(+ai().EuValue, +pi.EuValue, +sam.EuValue), std::tuple(7, 7, 7));
      EXPECT_EQ(reports > 0, valid != 0);
      EXPECT_EQ(SioParam[kDevice].Status, 1) << "the device has spoken";
    }
  }
}

TEST_F(PointImage, CountersAndSamplesMoveByMoreThanAThousandth) {
  PI_DEF pi{};
  SAM_DEF sam{};
  // Both rows start at zero. A step of 0.001 isn't enough and leaves them there; 0.0011 is stored.
  for (const auto& [value, stored] : {std::pair{0.001f, 0.0f}, {0.0011f, 0.0011f}}) {
    pi.EuValue = sam.EuValue = value;
    EXPECT_EQ(SetPntMsg(kDevice, 0, &pi, PNT_PI, PNT_EU_VALUE), 1);
    EXPECT_EQ(SetPntMsg(kDevice, 0, &sam, PNT_SAM, PNT_EU_VALUE), 1);
    EXPECT_EQ(PiTable(device)[0].EuValue, stored);
    EXPECT_EQ(SamTable(device)[0].EuValue, stored);
  }
  PiTable(device)[0].fFactor = 0.5f;
  // A counter's raw value is unsigned: 0xFFFFFFFE * 0.5 is about 2147483647. Read as signed it
  // would be -2 and give -1.
  pi.RawValue = 0xFFFFFFFE;
  EXPECT_EQ(SetPntMsg(kDevice, 0, &pi, PNT_PI, PNT_RAW_VALUE), 1);
  EXPECT_FLOAT_EQ(PiTable(device)[0].EuValue, 2147483647.0f);
}

// A float would lose the last digits.
TEST_F(PointImage, ACounterKeepsItsCount) {
  Link<PROV_PI_PNT>(kMaster, 1, PNT_PI, kDevice, 0);
  // Neighbouring counts can share one float. Times 0.01 the second and third give 17000000.01 and
  // 17000000.02, where floats are 2 apart; 33554435 and 33554436 lie where they are 4 apart. A
  // comparison of EuValue would therefore miss a change of the count.
  const std::pair<float, DWORD> cases[] = {
      {0.01f, 0xFFFFFFF0}, {0.01f, 1'700'000'001}, {0.01f, 1'700'000'002},
      {1, 33'554'435},     {1, 33'554'436},  // one float
  };
  for (const auto& [factor, count] : cases) {
    PiTable(device)[0].fFactor = factor;
    ProvPiTable(served)[1].ChangeFlag = 0;
    PI_DEF record{.RawValue = count};
    SetPntMsg(kDevice, 0, &record, PNT_PI, PNT_RAW_VALUE);
    EXPECT_EQ(DWORD{PiTable(device)[0].RawValue}, count);
    EXPECT_EQ(DWORD{record.RawValue}, count) << "hosts are told this one";
    // The flag must be set for every count, including those whose scaled value equals the previous
    // one.
    EXPECT_EQ(ProvPiTable(served)[1].ChangeFlag, 1);
  }
}

TEST_F(PointImage, ValuesInSecondaryUnitsAreToldToTheTool) {
  // The text is static because the callback captures nothing and can still use it. The callback
  // filters by id, so other debug texts can't overwrite the one under test.
  static std::string text;
  text.clear();
  ToolSink.DebugText = [](const char* told, int id) {
    if (id == 577) text = told;
  };
  PiTable(device)[1].fSecondFac = 100;
  PiTable(device)[1].fFactor = 1;
  PI_DEF pi{};
  pi.EuValue = 2;
  SetPntMsg(kDevice, 1, &pi, PNT_PI, PNT_SECOND_VALUE);
  // The sink is emptied before the checks so that no later test writes through this callback.
  ToolSink = {};
  // Ports and points are counted from one in the text: port 2 appears as 3 and point 1 as 2. It
  // shows the value as given, 2, while the row holds 2 * 100 = 200.
  EXPECT_EQ(text,
            "设置端口3电度数据: 第2点 电度值 2.000000 电度二次系数100.000000 电度系数1.000000\n");
  EXPECT_EQ(PiTable(device)[1].EuValue, 200.0f);
}

TEST_F(PointImage, AttributesAreStoredAsTheirKindHasThem) {
  AI_DEF ai{};
  DI_DEF di{};
  SetText(ai.name, "feeder 1 current");
  SetText(di.name, "breaker 1");
  // Ten characters fill the array with no terminator. Stored as a unit they are cut to eight, so
  // that reading always finds an end; CdcType keeps its nine.
  std::memcpy(ai.Unit, "kilowatts!", 10);  // fills the field without an end
  std::memcpy(di.CdcType, "DPC-ninec", 10);
  ai.AoCtrlNo = 70000;
  di.ControlNo = 12;
  di.IsDpiDi = 1;
  // The two numbers are return values, not a sign of whether anything was stored. Writing PNT_NAME
  // returns 0, yet the breaker's name is found in the row below.
  struct {
    BYTE kind;
    void* record;
    BYTE attr;
    int written, read;
  } const cases[] = {
      {PNT_AI, &ai, PNT_NAME, 0, 1},
      {PNT_DI, &di, PNT_NAME, 0, 1},
      {PNT_AI, &ai, PNT_UNIT, 1, 1},
      {PNT_DI, &di, PNT_CDC_TYPE, 1, 1},
      {PNT_AI, &ai, PNT_AO_NO, 1, 1},
      {PNT_DI, &di, PNT_CTRL_NO, 1, 1},
      {PNT_AI, &ai, PNT_DEAD_BAND, 1, 0},
      {PNT_DI, &di, PNT_INVERT, 0, 0},
      {PNT_AI, &ai, PNT_ALL, 0, 1},
      {PNT_DI, &di, PNT_UNIT, 0, 0},
      {PNT_AI, &ai, 12, 0, 0},
      {2, &ai, PNT_NAME, 0, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "kind " << int{c.kind} << ", attribute " << int{c.attr});
    EXPECT_EQ(SetPntMsg(kDevice, 1, c.record, c.kind, c.attr), c.written);
    BYTE out[sizeof(AI_DEF)] = {};
    EXPECT_EQ(GetPntMsg(kDevice, 1, out, c.kind, c.attr), c.read);
  }
  AI_DEF a{};
  DI_DEF d{};
  GetPntMsg(kDevice, 1, &a, PNT_AI, PNT_ALL);
  GetPntMsg(kDevice, 1, &d, PNT_DI, PNT_ALL);
  EXPECT_STREQ(a.name, "feeder 1 current");
  EXPECT_STREQ(d.name, "breaker 1");
  EXPECT_STREQ(a.Unit, "kilowatt");
  EXPECT_STREQ(d.CdcType, "DPC-ninec");
  EXPECT_EQ(int{a.AoCtrlNo}, 70000);
  // The record never set this flag. Storing a control number switches the control on, for analog
  // and digital points alike.
  EXPECT_EQ(a.AoCtrlEnable, 1);
  EXPECT_EQ(int{d.ControlNo}, 12);
  EXPECT_EQ(d.CtrlEnable, 1);
}

TEST_F(PointImage, StatesAreNormalisedAndTheFirstOneIsNoChangeOfState) {
  Link<PROV_DI_PNT>(kMaster, 2, PNT_DI, kDevice, 0);
  // The first state marks the linked row, so its master hears of it, but it isn't counted as a
  // change: neither Alter nor the port's DiChange moves. It is still reported to the host, which
  // is why two reports are expected after the second write.
  EXPECT_EQ(WriteState(1), 1);
  EXPECT_EQ(ProvDiTable(served)[2].ChangeFlag, 1);
  EXPECT_EQ(served.DiChange, 0);
  EXPECT_EQ(int{di().Alter}, 0);

  EXPECT_EQ(WriteState(0), 1);
  EXPECT_EQ(served.DiChange, 1);
  EXPECT_EQ(int{di().Alter}, 1);
  EXPECT_EQ(reports, 2);
  EXPECT_EQ(reportedStatus, 0) << "hosts are told the new state";
  WriteState(0);
  EXPECT_EQ(reports, 2);

  di().bInvertFlag = 1;
  // Inversion flips the lowest bit of a two-bit state, so 0 and 1 swap, and so do 2 and 3. The
  // byte 0xFE shares its two low bits with 2 and ends up as 3 like it.
  for (const auto& [given, stored] : {std::pair{0, 1}, {1, 0}, {2, 3}, {3, 2}, {0xFE, 3}}) {
    WriteState(given);
    EXPECT_EQ(di().Status, stored) << given;
  }
}

// Many masters read everything once and then changes only.
TEST_F(PointImage, MastersHearThatAPointIsLostAndThatItIsBack) {
  Link<PROV_AI_PNT>(kMaster, 1, PNT_AI, kDevice, 0);
  Link<PROV_DI_PNT>(kMaster, 1, PNT_DI, kDevice, 0);
  Link<PROV_PI_PNT>(kMaster, 1, PNT_PI, kDevice, 0);
  AI_DEF ai{};
  DI_DEF di{};
  PI_DEF pi{};
  SOA_DEF analogEvent{};
  const auto value = [&](float number) {
    ai.EuValue = pi.EuValue = number;
    SetPntMsg(kDevice, 0, &ai, PNT_AI, PNT_EU_VALUE);
    SetPntMsg(kDevice, 0, &pi, PNT_PI, PNT_EU_VALUE);
  };
  // An event with the time of the previous one is refused as a repeat, so each call needs a new
  // second. The digital and the analog event share that time.
  const auto event = [&](BYTE second) {
    di.SoeTime[0] = {.Year = 2024, .Sec = second};
    SetPntMsg(kDevice, 0, &di, PNT_DI, PNT_SOE_TIME);
    analogEvent.SoaTime = di.SoeTime[0];
    SetPntMsg(kDevice, 0, &analogEvent, PNT_AI, PNT_SOA_TIME);
  };
  // With this band the repeated values below would be held back by distance alone, so a mark must
  // come from the change in validity.
  AiTable(device)[0].fAiDead = 10;
  event(1);
  EXPECT_EQ(ProvDiTable(served)[1].ChangeFlag, 0) << "nobody knows its state yet";
  value(5);
  WriteState(0);
  // The rows build on each other and must stay in this order. A mark appears only when validity
  // flips: NaN has already made the analog and the counter invalid, so the next silence marks only
  // the digital point. The event that follows revives the analog and the digital point, but not
  // the counter, which has no event here.
  const struct {
    const char* what;
    std::function<void()> happens;
    int analog, digital, counter;
  } cases[] = {
      {"the line is silent", [&] { ClearPntValidFlag(kDevice); }, 1, 1, 1},
      {"and still is", [&] { ClearPntValidFlag(kDevice); }, 0, 0, 0},
      {"the same values again", [&] { value(5), WriteState(0); }, 1, 1, 1},
      {"and again", [&] { value(5), WriteState(0); }, 0, 0, 0},
      {"no number", [&] { value(NAN); }, 1, 0, 1},
      {"still none", [&] { value(NAN); }, 0, 0, 0},
      {"the line is silent again", [&] { ClearPntValidFlag(kDevice); }, 0, 1, 0},
      {"an event comes first", [&] { event(2); }, 1, 1, 0},
      {"the device's own state", [&] { WriteState(0); }, 0, 0, 0},
  };
  for (const auto& c : cases) {
    // Flags stay set until somebody clears them, so without this a case would see the marks of the
    // one before.
    ProvAiTable(served)[1].ChangeFlag = ProvDiTable(served)[1].ChangeFlag =
        ProvPiTable(served)[1].ChangeFlag = served.AiChange = served.DiChange = 0;
    c.happens();
    EXPECT_EQ(std::tuple(+ProvAiTable(served)[1].ChangeFlag, +ProvDiTable(served)[1].ChangeFlag,
                         +ProvPiTable(served)[1].ChangeFlag),
              std::tuple(c.analog, c.digital, c.counter))
        << c.what;
    EXPECT_EQ(std::tuple(+served.AiChange, +served.DiChange), std::tuple(c.analog, c.digital))
        << c.what;
    // The status is 0 throughout, and losing or regaining validity isn't a change of state.
    EXPECT_EQ(int{DiTable(device)[0].Alter}, 0);
  }
}

TEST_F(PointImage, AnAnalogThatReturnsWithinItsDeadBandIsAChangeForItsMasters) {
  Link<PROV_AI_PNT>(kMaster, 1, PNT_AI, kDevice, 0);
  AiTable(device)[0].fAiDead = 10;
  AI_DEF record{};
  const auto marks = [&](float value) {
    ProvAiTable(served)[1].ChangeFlag = 0;
    record.EuValue = value;
    SetPntMsg(kDevice, 0, &record, PNT_AI, PNT_EU_VALUE);
    return int{ProvAiTable(served)[1].ChangeFlag};
  };
  EXPECT_EQ(marks(50), 1);
  EXPECT_EQ(marks(51), 0);
  // The loss makes the next value news: 52 is only 2 away from 50 and would otherwise stay inside
  // the band of 10. After it the band applies again, and 53 is held back.
  ClearPntValidFlag(kDevice);
  EXPECT_EQ(marks(52), 1);
  EXPECT_EQ(marks(53), 0);
}

TEST_F(PointImage, WritesAreStampedWithTheArrivalOfTheirBytesOrElseNow) {
  SetTestClock(1000);
  {
    // While this object lives, writes carry the time of its construction. The clock moves on to
    // 1001, but the write inside the block is stamped 1000; after the block the current time
    // counts again.
    const Arrival arrival;
    AdvanceTestClock(1);
    WriteState(1);
    EXPECT_EQ(+SioParam[kDevice].dLineCommTime, 1000);
  }
  WriteState(1);
  EXPECT_EQ(+SioParam[kDevice].dLineCommTime, 1001);
}

TEST_F(PointImage, ValidityIsAnnouncedWithoutAValue) {
  Link<PROV_AI_PNT>(kMaster, 1, PNT_AI, kDevice, 0);
  Link<PROV_PI_PNT>(kMaster, 1, PNT_PI, kDevice, 0);
  AI_DEF ai{};
  PI_DEF pi{};
  // The attribute announces that points are valid without bringing a number. Linked rows are
  // marked for both kinds, but only analogs raise the change flag of the port, and the host isn't
  // called.
  ai.AiState = pi.PiState = 1;
  EXPECT_EQ(SetPntMsg(kDevice, 0, &ai, PNT_AI, PNT_STATE_NOTIFY), 1);
  EXPECT_EQ(SetPntMsg(kDevice, 0, &pi, PNT_PI, PNT_STATE_NOTIFY), 1);
  EXPECT_EQ(ProvAiTable(served)[1].ChangeFlag, 1);
  EXPECT_EQ(ProvPiTable(served)[1].ChangeFlag, 1);
  EXPECT_EQ(served.AiChange, 1);
  EXPECT_EQ(served.PiChange, 0);
  EXPECT_EQ(reports, 0);

  ClearPntValidFlag(kDevice);
  EXPECT_EQ(AiTable(device)[0].AiState, 0);
  EXPECT_EQ(PiTable(device)[0].PiState, 0);
}

TEST_F(PointImage, OnlyTrafficOfTheDeviceKeepsItsLineAlive) {
  // Port 3 is made the partner line here, so that the normal write has a second port to stamp.
  SioParam[kDevice].SlavePort = SioParam[kDevice].CurrentPort = 3;
  DI_DEF record{};
  record.DiState = record.Status = 1;
  // The silent write stores and reports like the normal one. It only leaves out the signs of life,
  // the port's Status and the time of its last traffic.
  EXPECT_EQ(SetPntMsgSilent(kDevice, 0, &record, PNT_DI, PNT_STATUS), 1);
  EXPECT_EQ(di().Status, 1);
  EXPECT_EQ(reports, 1);
  EXPECT_EQ(SioParam[kDevice].Status, 0);
  EXPECT_EQ(double{SioParam[kDevice].dLineCommTime}, 0);

  SetPntMsg(kDevice, 0, &record, PNT_DI, PNT_STATUS);
  for (const int port : {kDevice, 3}) {
    EXPECT_EQ(SioParam[port].Status, 1);
    EXPECT_EQ(double{SioParam[port].dLineCommTime}, kNow);
  }
}

TEST_F(PointImage, APairWritesTheTablesOfItsMaster) {
  // Port 3 gets no tables of its own, so its writes can succeed only by reaching those of kDevice.
  AddPort(3, PORT_COLLECTING, {});
  SioParam[3].MasterPort = kDevice;
  AI_DEF record{};
  record.EuValue = 5;
  EXPECT_EQ(SetPntMsg(3, 1, &record, PNT_AI, PNT_EU_VALUE), 1);
  EXPECT_EQ(GetPntMsg(3, 1, &record, PNT_AI, PNT_EU_VALUE), 1);
  EXPECT_EQ(AiTable(device)[1].EuValue, 5.0f);

  // Port 3 is its own master again, so this half tests the other way to find the tables: the host
  // port less the offset, 102 - 100 = 2.
  SioParam[3].MasterPort = 3;
  SioParam[3].DoubleChannelFlag = 1;
  DsDedurizuvu.FendMsg.iPortOffset = 100;
  SioParam[3].SendHostPort = 100 + kDevice;
  record.EuValue = 6;
  EXPECT_EQ(SetPntMsg(3, 1, &record, PNT_AI, PNT_EU_VALUE), 1);
  EXPECT_EQ(AiTable(device)[1].EuValue, 6.0f);
  SioParam[3].SendHostPort = 100 + kMaster;  // a configuration that names a forwarding port
  EXPECT_EQ(SetPntMsg(3, 1, &record, PNT_AI, PNT_EU_VALUE), 0);
}

TEST_F(PointImage, WhatIsNotInATableIsRefused) {
  FIX_DEF record{};  // the largest of the records
  struct {
    int port, point;
    BYTE kind, group;
  } const cases[] = {
      {-1, 0, PNT_AI, 0},       {kMaxPorts, 0, PNT_AI, 0}, {7, 0, PNT_AI, 0},
      {kDevice, -1, PNT_AI, 0}, {kDevice, 4, PNT_AI, 0},   {kDevice, 4, PNT_DI, 0},
      {kDevice, 3, PNT_FIX, 0}, {kDevice, 0, PNT_FIX, 3},  {kMaster, 0, PNT_FIX, 3},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.port << " " << c.point << " " << int{c.kind});
    record.fixgroupno = c.group;
    EXPECT_EQ(SetPntMsg(c.port, c.point, &record, c.kind, PNT_ENABLE), 0);
    EXPECT_EQ(GetPntMsg(c.port, c.point, &record, c.kind, PNT_ENABLE), 0);
  }
  // Row 0 does exist on this port, but its rows have the forwarding layout, so SetPntMsg turns the
  // port down as a whole.
  EXPECT_EQ(SetPntMsg(kMaster, 0, &record, PNT_AI, PNT_ENABLE), 0) << "a forwarding port";
}

TEST_F(PointImage, SettingsMarkTheForwardingSettingOfTheirGroup) {
  PROV_FIX_PNT link{};
  link.PortNo = kDevice;
  link.PntNo = 1;
  link.FixGroupNo = 1;
  ASSERT_EQ(SetPorvPntMsg(kMaster, 2, &link, PNT_FIX, 0), 1);
  // Settings lie group after group: group 1 starts at row 3, so setting 1 is row 4 and the linked
  // forwarding setting 2 is row 5.
  FIX_DEF& stored = FixTable(device)[3 + 1];
  PROV_FIX_PNT& fed = ProvFixTable(served)[3 + 2];
  stored.fFactor = 0.5f;

  FIX_DEF record{};
  record.fixgroupno = 1;
  record.RawValue = 7;
  // The raw 7 is scaled by the stored factor 0.5 to 3.5. The link names a group as well as a
  // setting, so the mark belongs in row 5.
  EXPECT_EQ(SetPntMsg(kDevice, 1, &record, PNT_FIX, PNT_RAW_VALUE), 1);
  EXPECT_EQ(float{stored.fixdatavalue.fValue}, 3.5f);
  EXPECT_EQ(DWORD{stored.RawValue}, 7u);
  EXPECT_EQ(fed.ChangeFlag, 1);
  EXPECT_EQ(served.FixChange, 1);
  EXPECT_EQ(SioParam[kDevice].Status, 0) << "settings are no traffic";

  // While the port holds its settings back, the forwarding side takes back its own mark.
  device.FixState = 1;
  fed.ChangeFlag = 0;
  fed.ProvChangeFlag = 1;
  record.fixdatatype = 1;
  record.fixdatavalue.bStatus = 1;
  EXPECT_EQ(SetPntMsg(kDevice, 1, &record, PNT_FIX, PNT_SECOND_VALUE), 1);
  EXPECT_EQ(stored.fixdatavalue.bStatus, 1);
  EXPECT_EQ(fed.ChangeFlag, 0);
  EXPECT_EQ(fed.ProvChangeFlag, 0);
}

TEST_F(PointImage, NewSettingsAreEditedInTheGroupAfterTheLast) {
  FIX_DEF record{};
  // The port has two groups, 0 and 1, so number 2 is the extra one that AddPort allocates. Setting
  // 1 then lies in row 2 * 3 + 1 = 7, away from the values in force.
  record.fixgroupno = 2;
  record.fixdatavalue.fValue = 1.5f;
  EXPECT_EQ(SetPntMsg(kDevice, 1, &record, PNT_FIX, PNT_SECOND_VALUE), 1);
  FIX_DEF edited{};
  // GetPntMsg reads the wanted group from the record that it fills, so the number must be set
  // before the call.
  edited.fixgroupno = 2;
  EXPECT_EQ(GetPntMsg(kDevice, 1, &edited, PNT_FIX, PNT_ALL), 1);
  EXPECT_EQ(float{edited.fixdatavalue.fValue}, 1.5f);
  EXPECT_EQ(float{FixTable(device)[3 + 1].fixdatavalue.fValue}, 0.0f) << "the last group in force";
}

TEST_F(PointImage, SettingsAreKeptToTheLastDigit) {
  FIX_DEF record{};
  // Unlike measured values, settings have no threshold: the step from 0.5 to 0.505 has to be
  // stored exactly.
  for (const float value : {0.005f, 0.5f, 0.505f}) {
    record.fixdatavalue.fValue = value;
    EXPECT_EQ(SetPntMsg(kDevice, 1, &record, PNT_FIX, PNT_SECOND_VALUE), 1);
    EXPECT_EQ(float{FixTable(device)[1].fixdatavalue.fValue}, value);
  }
  record.fixdatavalue.fValue = std::nanf("");
  // NaN is refused here and the old value stays, while a measured point accepts the write and
  // turns invalid.
  EXPECT_EQ(SetPntMsg(kDevice, 1, &record, PNT_FIX, PNT_SECOND_VALUE), 0);
  EXPECT_EQ(float{FixTable(device)[1].fixdatavalue.fValue}, 0.505f);
}

// The two host callbacks below capture nothing and leave their traces here; fullDate tells which
// of them was called last.
SOE_DEF hostEvent;
bool fullDate;

TEST_F(PointImage, EventsReachQueuesAndHostOnce) {
  Upward.SetSoeData = [](int, const SOE_DEF* e) { hostEvent = *e, fullDate = false; };
  Upward.SetSoeData_EX = [](int, const SOE_DEF* e) { hostEvent = *e, fullDate = true; };
  Link<PROV_DI_PNT>(kMaster, 6, PNT_DI, kDevice, 3);
  // This flag selects the callback: set, the event goes to SetSoeData_EX, otherwise to SetSoeData.
  DriverFor(kDevice).DatedEvents = true;

  SOE_DEF event{};
  event.bStatus = 2;
  event.wFaultNo = 77;
  event.SoeTime = {2024, 3, 2, 6, 2, 13, 5, 59, 0, 999};
  EXPECT_EQ(SetPntMsg(kDevice, 3, &event, PNT_DI, PNT_SOE_TIME_EX), 1);
  SOE_DEF queued{};
  ASSERT_EQ(ProvAndDelGetSoeData(kMaster, &queued), 1);
  // The queue carries the number of the forwarding point, 6, while the host gets the number of the
  // device's own point, 3.
  EXPECT_EQ(int{queued.iPntNo}, 6);
  EXPECT_EQ(int{queued.wFaultNo}, 77);
  EXPECT_EQ(int{hostEvent.iPntNo}, 3);
  EXPECT_TRUE(fullDate);

  event.SoeTime.WeekDay = 0;  // the same moment, from a device that knows no week
  EXPECT_EQ(SetPntMsg(kDevice, 3, &event, PNT_DI, PNT_SOE_TIME_EX), 0);
  EXPECT_EQ(ProvHaveSoeData(kMaster), 0);

  DI_DEF record{};  // the same moment, but the other state
  // The status stays 0 while the earlier event carried 2. A repeat needs both the same time and
  // the same state, so this one is a new event.
  record.DiState = 1;
  record.SoeTime[0] = event.SoeTime;
  DriverFor(kDevice).DatedEvents = false;
  EXPECT_EQ(SetPntMsg(kDevice, 3, &record, PNT_DI, PNT_SOE_TIME), 1);
  EXPECT_FALSE(fullDate);
  ASSERT_EQ(ProvAndDelGetSoeData(kMaster, &queued), 1);
  EXPECT_EQ(queued.bStatus, 0);
  EXPECT_EQ(queued.u8Type, 1);
}

// As the CSWI and the XCBR of one breaker.
TEST_F(PointImage, EachPlaceOfAContactHasItsEvents) {
  constexpr int kSecondLine = 3;  // some sites name this one
  AddPort(kSecondLine, PORT_COLLECTING, {});
  SioParam[kSecondLine].MasterPort = kDevice;
  // Both links lead to point 3 of the same tables, once by the port itself and once by a line
  // whose master it is. One event must reach both forwarding points.
  for (const auto& [point, line] : {std::pair{2, kDevice}, {6, kSecondLine}}) {
    Link<PROV_DI_PNT>(kMaster, point, PNT_DI, line, 3);
    Link<PROV_AI_PNT>(kMaster, point, PNT_AI, line, 3);
  }
  SetIec61850servercommid(-1);
  SOE_DEF event{.bStatus = 1, .bState = 1, .SoeTime = {.Year = 2024}};
  SOA_DEF analog{.SoaTime = {.Year = 2024}};
  EXPECT_EQ(SetPntMsg(kDevice, 3, &event, PNT_DI, PNT_SOE_TIME_EX), 1);
  EXPECT_EQ(SetPntMsg(kDevice, 3, &event, PNT_DI, PNT_SOE_RING), 1);
  EXPECT_EQ(SetPntMsg(kDevice, 3, &analog, PNT_AI, PNT_SOA_TIME), 1);
  // Sets make the order of delivery irrelevant, and a forwarding point that was left out shows up
  // as a missing number.
  std::set<int> digitals, analogs, rings;
  while (ProvAndDelGetSoeData(kMaster, &event) > 0) digitals.insert(event.iPntNo);
  while (ProvAndDelGetSoaData(kMaster, &analog) > 0) analogs.insert(analog.iPntNo);
  for (int point = 0; point < 8; ++point)
    if (GetSoeDataFromBuff1(kMaster, point, &event) > 0) rings.insert(point);
  EXPECT_EQ(digitals, (std::set{2, 6}));
  EXPECT_EQ(analogs, (std::set{2, 6}));
  EXPECT_EQ(rings, (std::set{2, 6}));

  SetIec61850servercommid(kMaster);  // it reads the device's own ring
  SetPntMsg(kDevice, 3, &event, PNT_DI, PNT_SOE_RING);
  // Asking by the second line must find the ring of its master port.
  EXPECT_GT(GetSoeDataFromBuff1(kSecondLine, 3, &event), 0);
}

// Not each device tells its states along with its events.
TEST_F(PointImage, AnEventDoesntMakeAnotherStateValid) {
  const auto event = [&](BYTE status, BYTE second) {
    SOE_DEF event{.bStatus = status, .bState = 1, .SoeTime = {.Year = 2024, .Sec = second}};
    SetPntMsg(kDevice, 0, &event, PNT_DI, PNT_SOE_TIME_EX);
    return +di().DiState;
  };
  // The image starts at 0, so an event that says 1 contradicts it and leaves the point invalid.
  // The next event says 0, agrees, and makes it valid.
  EXPECT_EQ(event(1, 1), 0) << "the image says off";
  EXPECT_EQ(event(0, 2), 1);
  EXPECT_EQ(event(1, 3), 1) << "a valid point stays so";
  ClearPntValidFlag(kDevice);
  // The earlier steps may have left marks, so they are cleared to let the checks below count only
  // what follows.
  di().Alter = served.DiChange = 0;
  Link<PROV_DI_PNT>(kMaster, 6, PNT_DI, kDevice, 0);
  EXPECT_EQ(event(1, 4), 0);
  EXPECT_EQ(int{di().Alter > 0}, 0) << "there is no new state yet";
  WriteState(1);
  EXPECT_EQ(int{di().Alter}, 1) << "the change that the event has told";
  EXPECT_EQ(served.DiChange, 1);
}

TEST_F(PointImage, EventRingsLieWhereTheyAreRead) {
  Link<PROV_DI_PNT>(kMaster, 6, PNT_DI, kDevice, 0);
  SOE_DEF event{};
  event.bStatus = event.bState = 1;
  // The ring of the forwarding point is filled for every server number. The device's own ring is
  // filled as well once the number is zero or more, even for 9, a port that was never added.
  for (const int server : {-1, 0, 9}) {
    SetIec61850servercommid(server);
    EXPECT_EQ(SetPntMsg(kDevice, 0, &event, PNT_DI, PNT_SOE_RING), 1);
    EXPECT_EQ(SetPntMsg(kDevice, 0, &event, PNT_DI, PNT_SOE_RING), 1) << "no news, no event";
    SOE_DEF out{};
    EXPECT_EQ(GetSoeDataFromBuff1(kMaster, 6, &out), 1);
    EXPECT_EQ(GetSoeDataFromBuff1(kDevice, 0, &out), server < 0 ? 0 : 1);
  }
  // Writing to the ring also sets the status, both in the forwarding row and in the device's own.
  EXPECT_EQ(ProvDiTable(served)[6].Status, 1);
  EXPECT_EQ(di().Status, 1);
}

// A relay tells a change with its time, and then the state.
TEST_F(PointImage, AStateThatItsEventHasBroughtReachesEveryMaster) {
  Link<PROV_DI_PNT>(kMaster, 6, PNT_DI, kDevice, 0);
  for (const int server : {-1, 9}) {
    SCOPED_TRACE(server);
    SetIec61850servercommid(server);
    WriteState(0);
    // In the second round the write of 0 is itself a change from 1, so its marks and reports are
    // removed before the event comes.
    di().Alter = served.DiChange = ProvDiTable(served)[6].ChangeFlag = 0;
    reports = 0;
    SOE_DEF event{.bStatus = 1, .bState = 1, .SoeTime = {.Year = 2024}};
    // The seconds are 9 and 19, so the event of the second round isn't taken for a repeat of the
    // first.
    event.SoeTime.Sec = static_cast<BYTE>(10 + server);
    for (const BYTE way : {PNT_SOE_TIME_EX, PNT_SOE_RING})
      SetPntMsg(kDevice, 0, &event, PNT_DI, way);
    // The ring write has already put 1 into the row, so comparing the new state with the stored
    // one would find nothing. The change must still be counted once and marked for the master.
    WriteState(1);
    EXPECT_EQ(ProvDiTable(served)[6].ChangeFlag, 1);
    EXPECT_EQ(served.DiChange, 1);
    EXPECT_EQ(int{di().Alter}, 1);
    EXPECT_EQ(reports, 1);
    EXPECT_EQ(reportedStatus, 1);
  }
}

TEST_F(PointImage, AnalogEventsAreKeptOrForwarded) {
  Link<PROV_AI_PNT>(kMaster, 4, PNT_AI, kDevice, 0);
  SOA_DEF event{};
  event.fValue = NAN;
  event.SoaTime.Year = 2024;
  // This attribute keeps the event in the point's own ring and returns 0; the queue of the master
  // stays empty. The NaN in it touches neither the value nor the validity.
  EXPECT_EQ(SetPntMsg(kDevice, 0, &event, PNT_AI, PNT_SOA_VALUE), 0);
  SOA_DEF out{};
  EXPECT_EQ(GetSoaDataFromBuff1(kDevice, 0, &out), 1);
  EXPECT_EQ(ProvHaveSoaData(kMaster), 0);
  EXPECT_EQ(ai().AiState, 0);
  EXPECT_EQ(ai().EuValue, 0.0f);
  WriteAnalog(3);

  // The time is remembered across both ways, so the event just kept is a repeat here. With a new
  // year it is queued, and its NaN leaves the stored 3 alone.
  EXPECT_EQ(SetPntMsg(kDevice, 0, &event, PNT_AI, PNT_SOA_TIME), 0) << "the same time";
  event.SoaTime.Year = 2025;
  EXPECT_EQ(SetPntMsg(kDevice, 0, &event, PNT_AI, PNT_SOA_TIME), 1);
  ASSERT_EQ(ProvAndDelGetSoaData(kMaster, &out), 1);
  EXPECT_EQ(int{out.iPntNo}, 4);
  EXPECT_EQ(ai().EuValue, 3.0f);
}

TEST_F(PointImage, NamesFindThePointsOfTheirOwnDevice) {
  RTUMEASUREDEF devices[2] = {};
  SetText(devices[0].rtu_name, "line");
  SetText(devices[1].rtu_name, "line_2");
  // Points belong to devices in blocks: with two of each kind, rows 0 and 1 are the first device's
  // and rows 2 and 3 the second's. Rows 0 and 2 can thus share a name.
  for (auto& d : devices) d.rtu_ainum = d.rtu_dinum = 2;
  device.rtu_num = 2;
  device.rtumeasurePtr = devices;
  ValidPort[0] = kDevice;
  iValidPortNum = 1;
  for (const int i : {0, 2}) {
    SetText(AiTable(device)[i].name, "limit");
    AiTable(device)[i].AoCtrlEnable = 1;
    AiTable(device)[i].AoCtrlNo = 10 + i;
    SetText(DiTable(device)[i].name, "breaker");
  }
  DiTable(device)[2].CtrlEnable = 1;
  DiTable(device)[2].ControlNo = 9;
  struct {
    // The result is the control number, or -1. The first breaker is found but has no control, so
    // its kind is filled in and the result is still -1. Where no point is found the kind keeps its
    // 99.
    const char* name;
    int result, kind;
  } const cases[] = {
      {"line_limit", 10, PNT_AI},   {"line_2_limit", 12, PNT_AI}, {"line_2_breaker", 9, PNT_DI},
      {"line_breaker", -1, PNT_DI}, {"line_2", -1, 99},           {"limit", -1, 99}};
  for (const auto& c : cases) {
    int port = 99;
    int kind = 99;
    EXPECT_EQ(get_according_point_by_name_complex(0, c.name, &port, &kind), c.result) << c.name;
    EXPECT_EQ(kind, c.kind) << c.name;
  }

  SetText(devices[1].rtu_name, "2#\xCB\xAE\xCE\xBB");
  // The device name is stored as plain bytes. A search must find it whether the name comes as
  // these bytes or as the text of this source file.
  for (const char* name : {"2#水位_limit", "2#\xCB\xAE\xCE\xBB_limit"}) {
    int port = 0, kind = 0;
    EXPECT_EQ(get_according_point_by_name_complex(0, name, &port, &kind), 12) << name;
  }
}

// Who serves a master over both lines of a pair tells a change-over by its time.
TEST_F(PointImage, AllPortsAreTakenOverAtOneTime) {
  // With a standing clock the times would agree by themselves. Only a running one shows whether
  // the time is read once for all ports.
  SetTestClock(-1);  // it runs
  ListenAnew();
  EXPECT_EQ(TakenOverAt(0), TakenOverAt(kMaxPorts - 1));
}

}  // namespace
