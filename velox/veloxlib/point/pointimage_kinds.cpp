/*
 * Tables and copy loops that let five kinds of points share one code path. KindOf gives a kind's
 * descriptor: where its members lie in the collecting record, in the forwarding record and in the
 * port. From it StoredPoint finds a point's memory, while ReadFields, WriteFields and
 * ReadProvFields walk its rows and copy the members whose attribute matches. The tables are
 * constant, so no call depends on an earlier one, but StoredPoint needs a port whose Velox part
 * exists. An attribute without a matching row is answered with 0.
 */
#include "point/pointimage_kinds.h"

#include <algorithm>

#include "records/state.h"

namespace {

constexpr BYTE kReadWrite = kRead | kWrite;
constexpr BYTE kText = 8;       // characters kept of most short texts
constexpr BYTE kWholeText = 9;  // all that a field of ten holds with its end
// The largest number a BYTE holds; CopyText still stops at the width of either member.
constexpr BYTE kNameText = 255;
// No offset and no width: ReadProvFields copies nothing for such a row, yet counts the attribute
// as served.
constexpr MEMBER kNothing{};

// Four rows under one attribute, so that a single write brings all limits along. The last row ends
// without a comma, which the place of use adds.
#define LIMITS(record, attr, use)                                \
  {attr, MEMBER_OF(record, fHigh_Alarm_Limit), 0, use},          \
      {attr, MEMBER_OF(record, fHigh_High_Alarm_Limit), 0, use}, \
      {attr, MEMBER_OF(record, fLow_Alarm_Limit), 0, use}, {     \
    attr, MEMBER_OF(record, fLow_Low_Alarm_Limit), 0, use        \
  }

// Rows may share an attribute, and one call handles them all: writing PNT_AO_NO stores the number
// and sets AoCtrlEnable to 1, while reading it gives the number alone. Raw, engineering and second
// values have read rows only, because WriteValue computes with them and marks the forwarding
// points. Dead band and second factor are written singly but read with PNT_ALL, which copies the
// whole record.
constexpr POINT_FIELD kAi[] = {
    {PNT_ENABLE, MEMBER_OF(AI_DEF, AiEnable), 0, kReadWrite},
    {PNT_STATE, MEMBER_OF(AI_DEF, AiState), 0, kReadWrite},
    {PNT_NAME, MEMBER_OF(AI_DEF, name), kNameText, kRead | kWriteQuietly},
    {PNT_RAW_VALUE, MEMBER_OF(AI_DEF, RawValue), 0, kRead},
    {PNT_DEAD_BAND, MEMBER_OF(AI_DEF, fAiDead), 0, kWrite},
    {PNT_POLAR, MEMBER_OF(AI_DEF, Polar), 0, kReadWrite},
    {PNT_CDC_TYPE, MEMBER_OF(AI_DEF, CdcType), kText, kReadWrite},
    {PNT_MULTIPLIER, MEMBER_OF(AI_DEF, Multiplier), kText, kReadWrite},
    {PNT_UNIT, MEMBER_OF(AI_DEF, Unit), kText, kReadWrite},
    {PNT_PROV_LINK, MEMBER_OF(AI_DEF, Prov), 0, kRead},
    {PNT_EU_VALUE, MEMBER_OF(AI_DEF, EuValue), 0, kRead},
    {PNT_FACTOR, MEMBER_OF(AI_DEF, fFactor), 0, kReadWrite},
    {PNT_SECOND_VALUE, MEMBER_OF(AI_DEF, EuValue), 0, kRead},
    {PNT_EU_DELTA, MEMBER_OF(AI_DEF, EuValueDelta), 0, kReadWrite},
    {PNT_ALL, {0, sizeof(AI_DEF)}, 0, kRead},
    {PNT_SECOND_FACTOR, MEMBER_OF(AI_DEF, fSecondFac), 0, kWrite},
    {PNT_AO_ENABLE, MEMBER_OF(AI_DEF, AoCtrlEnable), 0, kRead},
    {PNT_AO_NO, MEMBER_OF(AI_DEF, AoCtrlNo), 0, kReadWrite},
    {PNT_AO_NO, MEMBER_OF(AI_DEF, AoCtrlEnable), 0, kRaise},
    {PNT_AO_TYPE, MEMBER_OF(AI_DEF, AoType), 0, kReadWrite},
    {PNT_SOA_TIME, MEMBER_OF(AI_DEF, SoaTime), 0, kRead},
    {PNT_DATA_TIME, MEMBER_OF(AI_DEF, DataValueTime), 0, kRead | kWriteQuietly},
};

// Writing PNT_CTRL_NO takes the number and IsDpiDi from the caller but sets CtrlEnable to 1
// whatever the caller holds there; reading returns all three. The status has a read row only,
// since WriteStatus has to normalise and announce it. Event times have no row: GetPntMsg and
// WriteDigital deal with them.
constexpr POINT_FIELD kDi[] = {
    {PNT_ENABLE, MEMBER_OF(DI_DEF, DiEnable), 0, kReadWrite},
    {PNT_STATE, MEMBER_OF(DI_DEF, DiState), 0, kReadWrite},
    {PNT_NAME, MEMBER_OF(DI_DEF, name), kNameText, kRead | kWriteQuietly},
    {PNT_STATUS, MEMBER_OF(DI_DEF, Status), 0, kRead},
    {PNT_CTRL_NO, MEMBER_OF(DI_DEF, ControlNo), 0, kReadWrite},
    {PNT_CTRL_NO, MEMBER_OF(DI_DEF, IsDpiDi), 0, kReadWrite},
    {PNT_CTRL_NO, MEMBER_OF(DI_DEF, CtrlEnable), 0, kRead | kRaise},
    {PNT_CDC_TYPE, MEMBER_OF(DI_DEF, CdcType), kWholeText, kReadWrite},
    {PNT_PROV_LINK, MEMBER_OF(DI_DEF, Prov), 0, kRead},
    {PNT_ALL, {0, sizeof(DI_DEF)}, 0, kRead},
    {PNT_INVERT, MEMBER_OF(DI_DEF, bInvertFlag), 0, kWriteQuietly},
    {PNT_DATA_TIME, MEMBER_OF(DI_DEF, DataValueTime), 0, kRead | kWriteQuietly},
};

// There is no row for PNT_EU_VALUE, so reading it gives 0 although WriteValue accepts it; the
// value is read as PNT_SECOND_VALUE. actVal is a plain copy: writing it marks no forwarding point
// and raises no flag.
constexpr POINT_FIELD kPi[] = {
    {PNT_ENABLE, MEMBER_OF(PI_DEF, PiEnable), 0, kReadWrite},
    {PNT_STATE, MEMBER_OF(PI_DEF, PiState), 0, kReadWrite},
    {PNT_NAME, MEMBER_OF(PI_DEF, name), kNameText, kReadWrite},
    {PNT_RAW_VALUE, MEMBER_OF(PI_DEF, RawValue), 0, kRead},
    {PNT_CDC_TYPE, MEMBER_OF(PI_DEF, CdcType), kText, kReadWrite},
    {PNT_MULTIPLIER, MEMBER_OF(PI_DEF, Multiplier), kText, kReadWrite},
    {PNT_UNIT, MEMBER_OF(PI_DEF, Unit), kText, kReadWrite},
    {PNT_PROV_LINK, MEMBER_OF(PI_DEF, Prov), 0, kRead},
    {PNT_ACT_VALUE, MEMBER_OF(PI_DEF, actVal), 0, kReadWrite},
    {PNT_FACTOR, MEMBER_OF(PI_DEF, fFactor), 0, kReadWrite},
    {PNT_SECOND_VALUE, MEMBER_OF(PI_DEF, EuValue), 0, kRead},
    {PNT_ALL, {0, sizeof(PI_DEF)}, 0, kRead},
    {PNT_SECOND_FACTOR, MEMBER_OF(PI_DEF, fSecondFac), 0, kWrite},
    {PNT_DATA_TIME, MEMBER_OF(PI_DEF, DataValueTime), 0, kRead | kWriteQuietly},
};

// The rows of a counter without PNT_ACT_VALUE, so both reading and writing that attribute return
// 0.
constexpr POINT_FIELD kSam[] = {
    {PNT_ENABLE, MEMBER_OF(SAM_DEF, SamEnable), 0, kReadWrite},
    {PNT_STATE, MEMBER_OF(SAM_DEF, SamState), 0, kReadWrite},
    {PNT_NAME, MEMBER_OF(SAM_DEF, name), kNameText, kReadWrite},
    {PNT_RAW_VALUE, MEMBER_OF(SAM_DEF, RawValue), 0, kRead},
    {PNT_CDC_TYPE, MEMBER_OF(SAM_DEF, CdcType), kText, kReadWrite},
    {PNT_MULTIPLIER, MEMBER_OF(SAM_DEF, Multiplier), kText, kReadWrite},
    {PNT_UNIT, MEMBER_OF(SAM_DEF, Unit), kText, kReadWrite},
    {PNT_PROV_LINK, MEMBER_OF(SAM_DEF, Prov), 0, kRead},
    {PNT_FACTOR, MEMBER_OF(SAM_DEF, fFactor), 0, kReadWrite},
    {PNT_SECOND_VALUE, MEMBER_OF(SAM_DEF, EuValue), 0, kRead},
    {PNT_ALL, {0, sizeof(SAM_DEF)}, 0, kRead},
    {PNT_SECOND_FACTOR, MEMBER_OF(SAM_DEF, fSecondFac), 0, kWrite},
    {PNT_DATA_TIME, MEMBER_OF(SAM_DEF, DataValueTime), 0, kRead | kWriteQuietly},
};

// Raw and second values have no rows, as ReadSetting and WriteSetting handle them without looking
// here. There is no state either, so PNT_STATE is refused for a setting.
constexpr POINT_FIELD kFix[] = {
    {PNT_ENABLE, MEMBER_OF(FIX_DEF, Enable), 0, kReadWrite},
    {PNT_NAME, MEMBER_OF(FIX_DEF, name), kNameText, kReadWrite},
    {PNT_CDC_TYPE, MEMBER_OF(FIX_DEF, CdcType), kText, kReadWrite},
    {PNT_MULTIPLIER, MEMBER_OF(FIX_DEF, Multiplier), kText, kReadWrite},
    {PNT_UNIT, MEMBER_OF(FIX_DEF, Unit), kText, kReadWrite},
    {PNT_PROV_LINK, MEMBER_OF(FIX_DEF, Prov), 0, kRead},
    {PNT_FACTOR, MEMBER_OF(FIX_DEF, fFactor), 0, kReadWrite},
    {PNT_ALL, {0, sizeof(FIX_DEF)}, 0, kRead},
};

// What SetPorvPntMsg stores. PNT_NAME sets up a point without a source, PNT_PROV_LINK
// links one to its source; both bring these members along.
constexpr POINT_FIELD kProvAi[] = {
    {PNT_STATE, MEMBER_OF(PROV_AI_PNT, AiState), 0, kWriteQuietly},
    {PNT_NAME, MEMBER_OF(PROV_AI_PNT, ainflag), 0, kWrite},
    {PNT_NAME, MEMBER_OF(PROV_AI_PNT, fFactor), 0, kWrite},
    LIMITS(PROV_AI_PNT, PNT_NAME, kWrite),
    {PNT_CDC_TYPE, MEMBER_OF(PROV_AI_PNT, CdcType), kText, kWrite},
    {PNT_MULTIPLIER, MEMBER_OF(PROV_AI_PNT, Multiplier), kText, kWrite},
    {PNT_UNIT, MEMBER_OF(PROV_AI_PNT, Unit), kWholeText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_AI_PNT, CdcType), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_AI_PNT, Multiplier), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_AI_PNT, Unit), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_AI_PNT, fFactor), 0, kWrite},
    LIMITS(PROV_AI_PNT, PNT_PROV_LINK, kWrite),
    {PNT_AO_NO, MEMBER_OF(PROV_AI_PNT, AoCtrlNo), 0, kWrite},
    {PNT_AO_NO, MEMBER_OF(PROV_AI_PNT, AoCtrlEnable), 0, kRaise},
};

// A SAM value is kept in the forwarding layout of an analog point, hence AiState. With no rows for
// PNT_NAME and PNT_AO_NO, WriteFields returns 0 for them.
constexpr POINT_FIELD kProvSam[] = {
    {PNT_STATE, MEMBER_OF(PROV_AI_PNT, AiState), 0, kWriteQuietly},
    {PNT_CDC_TYPE, MEMBER_OF(PROV_AI_PNT, CdcType), kText, kWrite},
    {PNT_MULTIPLIER, MEMBER_OF(PROV_AI_PNT, Multiplier), kText, kWrite},
    {PNT_UNIT, MEMBER_OF(PROV_AI_PNT, Unit), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_AI_PNT, CdcType), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_AI_PNT, Multiplier), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_AI_PNT, Unit), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_AI_PNT, fFactor), 0, kWrite},
    LIMITS(PROV_AI_PNT, PNT_PROV_LINK, kWrite),
};

constexpr POINT_FIELD kProvDi[] = {
    {PNT_STATE, MEMBER_OF(PROV_DI_PNT, DiState), 0, kWriteQuietly},
    {PNT_NAME, MEMBER_OF(PROV_DI_PNT, dinflag), 0, kWrite},
    {PNT_CTRL_NO, MEMBER_OF(PROV_DI_PNT, ControlNo), 0, kWrite},
    {PNT_CTRL_NO, MEMBER_OF(PROV_DI_PNT, CtrlEnable), 0, kRaise},
    {PNT_CDC_TYPE, MEMBER_OF(PROV_DI_PNT, CdcType), kWholeText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_DI_PNT, CdcType), kWholeText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_DI_PNT, IsDpiDi), 0, kWrite},
};

// PNT_MULTIPLIER by itself keeps nine characters and the link keeps eight, so a nine-character
// text loses its last one when it comes by the link.
constexpr POINT_FIELD kProvPi[] = {
    {PNT_STATE, MEMBER_OF(PROV_PI_PNT, PiState), 0, kWriteQuietly},
    {PNT_CDC_TYPE, MEMBER_OF(PROV_PI_PNT, CdcType), kText, kWrite},
    {PNT_MULTIPLIER, MEMBER_OF(PROV_PI_PNT, Multiplier), kWholeText, kWrite},
    {PNT_UNIT, MEMBER_OF(PROV_PI_PNT, Unit), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_PI_PNT, CdcType), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_PI_PNT, Multiplier), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_PI_PNT, Unit), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_PI_PNT, fFactor), 0, kWrite},
    LIMITS(PROV_PI_PNT, PNT_PROV_LINK, kWrite),
    {PNT_ACT_VALUE, MEMBER_OF(PROV_PI_PNT, actVal), 0, kWrite},
};

// Everything comes with the link: WriteFields gives 0 for other attributes. The board name keeps
// up to 63 characters.
constexpr POINT_FIELD kProvFix[] = {
    {PNT_PROV_LINK, MEMBER_OF(PROV_FIX_PNT, FixBoardName), 63, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_FIX_PNT, FixGroupNo), 0, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_FIX_PNT, FixDataType), 0, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_FIX_PNT, fFactor), 0, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_FIX_PNT, CdcType), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_FIX_PNT, Multiplier), kText, kWrite},
    {PNT_PROV_LINK, MEMBER_OF(PROV_FIX_PNT, Unit), kText, kWrite},
};

// The two layouts differ, so a row names the member twice: where it is read in the forwarding
// record, then where it goes in the caller's collecting one.
#define FROM_TO(from, fromMember, to, toMember) MEMBER_OF(from, fromMember), MEMBER_OF(to, toMember)
#define READ_LIMITS(from, to)                                                                \
  {PNT_ALL, FROM_TO(from, fHigh_Alarm_Limit, to, fHigh_Alarm_Limit), 0, true},               \
      {PNT_ALL, FROM_TO(from, fHigh_High_Alarm_Limit, to, fHigh_High_Alarm_Limit), 0, true}, \
      {PNT_ALL, FROM_TO(from, fLow_Alarm_Limit, to, fLow_Alarm_Limit), 0, true}, {           \
    PNT_ALL, FROM_TO(from, fLow_Low_Alarm_Limit, to, fLow_Low_Alarm_Limit), 0, true          \
  }

// The last column says whether PNT_ALL takes the row; it is false for PNT_SECOND_VALUE because
// PNT_EU_VALUE brings the same member already. Polar and delta rows answer 1 but leave the
// caller's record as it was. The control number is read as PNT_CTRL_NO here, while a collecting
// point serves it as PNT_AO_NO.
constexpr PROV_FIELD kReadAi[] = {
    {PNT_ENABLE, FROM_TO(PROV_AI_PNT, Enable, AI_DEF, AiEnable), 0, true},
    {PNT_STATE, FROM_TO(PROV_AI_PNT, AiState, AI_DEF, AiState), 0, true},
    {PNT_NAME, FROM_TO(PROV_AI_PNT, name, AI_DEF, name), kNameText, true},
    {PNT_RAW_VALUE, FROM_TO(PROV_AI_PNT, RawValue, AI_DEF, RawValue), 0, true},
    {PNT_POLAR, kNothing, kNothing, 0, false},
    {PNT_CTRL_NO, FROM_TO(PROV_AI_PNT, AoCtrlNo, AI_DEF, AoCtrlNo), 0, true},
    {PNT_CDC_TYPE, FROM_TO(PROV_AI_PNT, CdcType, AI_DEF, CdcType), kText, true},
    {PNT_MULTIPLIER, FROM_TO(PROV_AI_PNT, Multiplier, AI_DEF, Multiplier), kText, true},
    {PNT_UNIT, FROM_TO(PROV_AI_PNT, Unit, AI_DEF, Unit), kText, true},
    {PNT_EU_VALUE, FROM_TO(PROV_AI_PNT, EuValue, AI_DEF, EuValue), 0, true},
    {PNT_FACTOR, FROM_TO(PROV_AI_PNT, fFactor, AI_DEF, fFactor), 0, true},
    {PNT_SECOND_VALUE, FROM_TO(PROV_AI_PNT, EuValue, AI_DEF, EuValue), 0, false},
    {PNT_EU_DELTA, kNothing, kNothing, 0, false},
    {PNT_AO_ENABLE, FROM_TO(PROV_AI_PNT, AoCtrlEnable, AI_DEF, AoCtrlEnable), 0, true},
    READ_LIMITS(PROV_AI_PNT, AI_DEF),
};

// The control members aren't part of PNT_ALL and have to be asked for with PNT_CTRL_NO.
// PNT_SOE_TIME answers 1 without filling in a time, where a collecting point gives status and
// time.
constexpr PROV_FIELD kReadDi[] = {
    {PNT_ENABLE, FROM_TO(PROV_DI_PNT, Enable, DI_DEF, DiEnable), 0, true},
    {PNT_STATE, FROM_TO(PROV_DI_PNT, DiState, DI_DEF, DiState), 0, true},
    {PNT_NAME, FROM_TO(PROV_DI_PNT, name, DI_DEF, name), kNameText, true},
    {PNT_STATUS, FROM_TO(PROV_DI_PNT, Status, DI_DEF, Status), 0, true},
    {PNT_CTRL_NO, FROM_TO(PROV_DI_PNT, ControlNo, DI_DEF, ControlNo), 0, false},
    {PNT_CTRL_NO, FROM_TO(PROV_DI_PNT, CtrlEnable, DI_DEF, CtrlEnable), 0, false},
    {PNT_CTRL_NO, FROM_TO(PROV_DI_PNT, IsDpiDi, DI_DEF, IsDpiDi), 0, false},
    {PNT_CDC_TYPE, FROM_TO(PROV_DI_PNT, CdcType, DI_DEF, CdcType), kWholeText, true},
    {PNT_SOE_TIME, kNothing, kNothing, 0, false},
};

// Raw, engineering and second values are plain copies: no factor is applied on the way out. Unlike
// a collecting counter, this one serves PNT_EU_VALUE.
constexpr PROV_FIELD kReadPi[] = {
    {PNT_ENABLE, FROM_TO(PROV_PI_PNT, Enable, PI_DEF, PiEnable), 0, true},
    {PNT_STATE, FROM_TO(PROV_PI_PNT, PiState, PI_DEF, PiState), 0, true},
    {PNT_NAME, FROM_TO(PROV_PI_PNT, name, PI_DEF, name), kNameText, true},
    {PNT_RAW_VALUE, FROM_TO(PROV_PI_PNT, RawValue, PI_DEF, RawValue), 0, true},
    {PNT_POLAR, kNothing, kNothing, 0, false},
    {PNT_CDC_TYPE, FROM_TO(PROV_PI_PNT, CdcType, PI_DEF, CdcType), kText, true},
    {PNT_MULTIPLIER, FROM_TO(PROV_PI_PNT, Multiplier, PI_DEF, Multiplier), kText, true},
    {PNT_UNIT, FROM_TO(PROV_PI_PNT, Unit, PI_DEF, Unit), kText, true},
    {PNT_ACT_VALUE, FROM_TO(PROV_PI_PNT, actVal, PI_DEF, actVal), 0, true},
    {PNT_EU_VALUE, FROM_TO(PROV_PI_PNT, EuValue, PI_DEF, EuValue), 0, true},
    {PNT_FACTOR, FROM_TO(PROV_PI_PNT, fFactor, PI_DEF, fFactor), 0, true},
    {PNT_SECOND_VALUE, FROM_TO(PROV_PI_PNT, EuValue, PI_DEF, EuValue), 0, false},
    {PNT_EU_DELTA, kNothing, kNothing, 0, false},
    READ_LIMITS(PROV_PI_PNT, PI_DEF),
};

constexpr PROV_FIELD kReadSam[] = {
    {PNT_ENABLE, FROM_TO(PROV_AI_PNT, Enable, SAM_DEF, SamEnable), 0, true},
    {PNT_STATE, FROM_TO(PROV_AI_PNT, AiState, SAM_DEF, SamState), 0, true},
    {PNT_NAME, FROM_TO(PROV_AI_PNT, name, SAM_DEF, name), kNameText, true},
    {PNT_RAW_VALUE, FROM_TO(PROV_AI_PNT, RawValue, SAM_DEF, RawValue), 0, true},
    {PNT_POLAR, kNothing, kNothing, 0, false},
    {PNT_CDC_TYPE, FROM_TO(PROV_AI_PNT, CdcType, SAM_DEF, CdcType), kText, true},
    {PNT_MULTIPLIER, FROM_TO(PROV_AI_PNT, Multiplier, SAM_DEF, Multiplier), kText, true},
    {PNT_UNIT, FROM_TO(PROV_AI_PNT, Unit, SAM_DEF, Unit), kText, true},
    {PNT_EU_VALUE, FROM_TO(PROV_AI_PNT, EuValue, SAM_DEF, EuValue), 0, true},
    {PNT_FACTOR, FROM_TO(PROV_AI_PNT, fFactor, SAM_DEF, fFactor), 0, true},
    {PNT_SECOND_VALUE, FROM_TO(PROV_AI_PNT, EuValue, SAM_DEF, EuValue), 0, false},
    {PNT_EU_DELTA, kNothing, kNothing, 0, false},
    READ_LIMITS(PROV_AI_PNT, SAM_DEF),
};

// Type and value are added by ReadForwardingSetting, since the type decides which member holds the
// value. Change flag, board name and group come with PNT_ALL only.
constexpr PROV_FIELD kReadFix[] = {
    {PNT_ENABLE, FROM_TO(PROV_FIX_PNT, Enable, FIX_DEF, Enable), 0, true},
    {PNT_NAME, FROM_TO(PROV_FIX_PNT, name, FIX_DEF, name), kNameText, true},
    {PNT_FACTOR, FROM_TO(PROV_FIX_PNT, fFactor, FIX_DEF, fFactor), 0, true},
    {PNT_ALL, FROM_TO(PROV_FIX_PNT, ChangeFlag, FIX_DEF, ChangeFlag), 0, true},
    {PNT_ALL, FROM_TO(PROV_FIX_PNT, FixBoardName, FIX_DEF, fixboardname), 63, true},
    {PNT_ALL, FROM_TO(PROV_FIX_PNT, FixGroupNo, FIX_DEF, fixgroupno), 0, true},
};

// One offset per member can serve these records just as long as they agree. Moving a member in one
// of them stops the build here.
static_assert(offsetof(PROV_DI_PNT, PortNo) == kSourcePortAt &&
              offsetof(PROV_PI_PNT, PortNo) == kSourcePortAt &&
              offsetof(PROV_FIX_PNT, PortNo) == kSourcePortAt &&
              offsetof(PROV_DI_PNT, PntNo) == kSourcePointAt &&
              offsetof(PROV_PI_PNT, PntNo) == kSourcePointAt &&
              offsetof(PROV_FIX_PNT, PntNo) == kSourcePointAt &&
              offsetof(PROV_DI_PNT, Enable) == kProvEnableAt &&
              offsetof(PROV_PI_PNT, Enable) == kProvEnableAt &&
              offsetof(PROV_FIX_PNT, Enable) == kProvEnableAt);

// IN_PORT(Ai) names AiNum, AiPtr and AiChange, so each kind's members in the port have to keep
// this pattern.
#define IN_PORT(kind)                                  \
  .countAt = offsetof(SIO_PARAM_VELOX_DEF, kind##Num), \
  .tableAt = offsetof(SIO_PARAM_VELOX_DEF, kind##Ptr), \
  .changeAt = offsetof(SIO_PARAM_VELOX_DEF, kind##Change)

// An offset left out is 0. For delta, polarity and dead band, which just analog points have,
// callers take 0 as missing, so none of these may stand first in its record. stateAt has no such
// test; WritePoint hands settings over before it reads one. secondText is a format for five
// arguments in the order port, point, value, second factor, factor, so it has to change together
// with WriteValue.
constexpr POINT_KIND kKinds[] = {
    {.kind = PNT_AI,
     IN_PORT(Ai),
     .recordSize = sizeof(AI_DEF),
     .linksAt = offsetof(AI_DEF, Prov),
     .stateAt = offsetof(AI_DEF, AiState),
     .valueAt = offsetof(AI_DEF, EuValue),
     .rawAt = offsetof(AI_DEF, RawValue),
     .factorAt = offsetof(AI_DEF, fFactor),
     .secondAt = offsetof(AI_DEF, fSecondFac),
     .deltaAt = offsetof(AI_DEF, EuValueDelta),
     .polarAt = offsetof(AI_DEF, Polar),
     .deadAt = offsetof(AI_DEF, fAiDead),
     .fields = kAi,
     .provSize = sizeof(PROV_AI_PNT),
     .provChangeAt = offsetof(PROV_AI_PNT, ChangeFlag),
     .provFields = kProvAi,
     .provReads = kReadAi},
    {.kind = PNT_DI,
     IN_PORT(Di),
     .recordSize = sizeof(DI_DEF),
     .linksAt = offsetof(DI_DEF, Prov),
     .stateAt = offsetof(DI_DEF, DiState),
     .fields = kDi,
     .provSize = sizeof(PROV_DI_PNT),
     .provChangeAt = offsetof(PROV_DI_PNT, ChangeFlag),
     .provFields = kProvDi,
     .provReads = kReadDi},
    {.kind = PNT_PI,
     IN_PORT(Pi),
     .recordSize = sizeof(PI_DEF),
     .linksAt = offsetof(PI_DEF, Prov),
     .stateAt = offsetof(PI_DEF, PiState),
     .valueAt = offsetof(PI_DEF, EuValue),
     .rawAt = offsetof(PI_DEF, RawValue),
     .factorAt = offsetof(PI_DEF, fFactor),
     .secondAt = offsetof(PI_DEF, fSecondFac),
     .secondText = "设置端口%d电度数据: 第%d点 电度值 %f 电度二次系数%f 电度系数%f\n",
     .fields = kPi,
     .provSize = sizeof(PROV_PI_PNT),
     .provChangeAt = offsetof(PROV_PI_PNT, ChangeFlag),
     .provFields = kProvPi,
     .provReads = kReadPi},
    {.kind = PNT_FIX,
     IN_PORT(Fix),
     .recordSize = sizeof(FIX_DEF),
     .linksAt = offsetof(FIX_DEF, Prov),
     .fields = kFix,
     .provSize = sizeof(PROV_FIX_PNT),
     .provChangeAt = offsetof(PROV_FIX_PNT, ChangeFlag),
     .provFields = kProvFix,
     .provReads = kReadFix},
    {.kind = PNT_SAM,
     IN_PORT(Sam),
     .recordSize = sizeof(SAM_DEF),
     .linksAt = offsetof(SAM_DEF, Prov),
     .stateAt = offsetof(SAM_DEF, SamState),
     .valueAt = offsetof(SAM_DEF, EuValue),
     .rawAt = offsetof(SAM_DEF, RawValue),
     .factorAt = offsetof(SAM_DEF, fFactor),
     .secondAt = offsetof(SAM_DEF, fSecondFac),
     .secondText = "设置端口%d采样数据: 第%d点 采样值 %f 采样二次系数%f 采样值系数%f\n",
     .fields = kSam,
     .provSize = sizeof(PROV_AI_PNT),
     .provChangeAt = offsetof(PROV_AI_PNT, ChangeFlag),
     .provFields = kProvSam,
     .provReads = kReadSam},
};

void CopyText(const BYTE* from, std::size_t fromWidth, BYTE* to, std::size_t toWidth,
              std::size_t limit) {
  // Stops at the end of the text, at the limit or one byte before the end of the target, whichever
  // is first; a source without a closing zero is read no further than its width. Twelve characters
  // into a field of ten with limit 8 leave eight characters and two zeroes. toWidth has to be at
  // least 1, or the subtraction wraps around.
  const std::size_t length =
      std::min({strnlen(reinterpret_cast<const char*>(from), fromWidth), limit, toWidth - 1});
  std::memmove(to, from, length);
  std::memset(to + length, 0, toWidth - length);
}

bool IsPortType(int port, BYTE type) {
  // The order matters: m_psVelox is followed after IsVeloxPtr has accepted the port.
  return IsVeloxPtr(port) && SioParam[port].m_psVelox->PortType == type;
}

}  // namespace

// Types come as plain bytes, so an unknown one is answered with null and callers have to check.
// The pointer leads into a constant table and stays valid.
const POINT_KIND* KindOf(BYTE type) {
  for (const POINT_KIND& kind : kKinds)
    if (kind.kind == type) return &kind;
  return nullptr;
}

// Both sides have the kind's collecting layout, so one offset serves source and target. Members of
// other attributes stay untouched in the caller's record.
int ReadFields(std::span<const POINT_FIELD> fields, BYTE attr, const void* from, void* to) {
  int served = 0;
  for (const POINT_FIELD& field : fields) {
    if (field.attr != attr || !(field.use & kRead)) continue;
    const auto [at, width] = field.member;
    const BYTE* source = static_cast<const BYTE*>(from) + at;
    BYTE* target = static_cast<BYTE*>(to) + at;
    if (field.text)
      CopyText(source, width, target, width, field.text);
    else
      std::memmove(target, source, width);
    served = 1;
  }
  return served;
}

int WriteFields(std::span<const POINT_FIELD> fields, BYTE attr, const void* from, void* to) {
  // Stays 0 when just quiet rows match: naming an analog point stores the name and returns 0, as
  // for an unknown attribute, while naming a counter returns 1.
  int result = 0;
  for (const POINT_FIELD& field : fields) {
    if (field.attr != attr || !(field.use & ~kRead)) continue;
    const auto [at, width] = field.member;
    const BYTE* source = static_cast<const BYTE*>(from) + at;
    BYTE* target = static_cast<BYTE*>(to) + at;
    // The caller's value isn't looked at, so such a row can switch its member on but not off.
    if (field.use & kRaise)
      *target = 1;
    else if (field.text)
      CopyText(source, width, target, width, field.text);
    else
      std::memmove(target, source, width);
    if (!(field.use & kWriteQuietly)) result = 1;
  }
  return result;
}

int ReadProvFields(std::span<const PROV_FIELD> fields, BYTE attr, const void* from, void* to) {
  int served = 0;
  for (const PROV_FIELD& field : fields) {
    if (field.attr != attr && !(attr == PNT_ALL && field.inAll)) continue;
    served = 1;
    const BYTE* source = static_cast<const BYTE*>(from) + field.from.at;
    BYTE* target = static_cast<BYTE*>(to) + field.to.at;
    if (field.text) {
      // PNT_ALL lifts the short limit: a nine-character unit can come whole with it, but loses its
      // last character when PNT_UNIT is read alone.
      CopyText(source, field.from.width, target, field.to.width,
               attr == PNT_ALL ? kNameText : field.text);
    } else if (field.from.width == field.to.width) {
      std::memcpy(target, source, field.to.width);
    } else if (field.from.width == 1) {
      // A byte widens without a sign, so 200 stays 200. The target has to be four bytes wide, as a
      // std::int32_t is written.
      StoreAt(target, 0, std::int32_t{*source});
    } else {  // set-point numbers are shorter in forwarding records
      // Sixteen bits widen with their sign: 0xFFFF arrives as -1, not 65535.
      StoreAt(target, 0, std::int32_t{LoadAt<std::int16_t>(source, 0)});
    }
  }
  return served;
}

bool IsForwarding(int port) { return IsPortType(port, PORT_FORWARDING); }
bool IsCollecting(int port) { return IsPortType(port, PORT_COLLECTING); }

// Gives the address of the stored record itself, or null when the table, point or group doesn't
// exist. The port isn't checked: m_psVelox is followed at once, so callers make sure of it first.
// The group matters for settings alone.
BYTE* StoredPoint(const POINT_KIND& kind, int port, int point, int group) {
  const SIO_PARAM_VELOX_DEF& velox = *SioParam[port].m_psVelox;
  BYTE* table = LoadAt<BYTE*>(&velox, kind.tableAt);
  const int count = LoadAt<WORD>(&velox, kind.countAt);
  if (!table || point < 0 || point >= count) return nullptr;
  const bool forwarding = velox.PortType != PORT_COLLECTING;
  std::size_t entry = point;
  if (kind.kind == PNT_FIX) {
    // One group follows those that the port counts: drivers edit new settings in it.
    if (group < 0 || group > velox.FixGroupNum) return nullptr;
    // Groups lie one behind the other, each as long as the point count: with 20 points, point 3 of
    // group 2 is entry 43. The highest group allowed is FixGroupNum itself, so the table needs
    // room for FixGroupNum + 1 groups.
    entry += std::size_t{static_cast<unsigned>(group)} * count;
  }
  return table + entry * (forwarding ? kind.provSize : kind.recordSize);
}
