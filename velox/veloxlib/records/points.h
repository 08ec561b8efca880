// The point image: what a collecting port knows of its devices (AI_DEF and its
// kin) and what a forwarding port serves of it (PROV_AI_PNT and its kin).
#pragma once

#include "base/time/daytime.h"
#include "base/types.h"
#include "records/events.h"

inline constexpr int kProvLinks = 160;  // forwarding ports that one point can feed

// The `type` argument of GetPntMsg, SetPntMsg and SetPorvPntMsg.
enum PNT_KIND : BYTE {
  PNT_AI = 0,
  PNT_DI = 1,
  PNT_PI = 3,
  PNT_FIX = 5,
  PNT_AI_EXP = 6,  // SetPorvPntMsg only: an expression record
  PNT_DI_EXP = 7,
  PNT_SAM = 8,
};

// The `attr` argument of the same operations.
enum PNT_ATTR : BYTE {
  PNT_ENABLE = 0,
  PNT_STATE = 1,
  PNT_NAME = 2,
  PNT_RAW_VALUE = 3,
  PNT_DEAD_BAND = 4,
  PNT_POLAR = 5,
  PNT_STATUS = 6,  // as the device tells it: the image inverts that of an inverted contact
  PNT_CTRL_NO = 7,
  PNT_CDC_TYPE = 8,
  PNT_MULTIPLIER = 9,
  PNT_UNIT = 10,
  PNT_PROV_LINK = 11,
  PNT_ACT_VALUE = 15,
  PNT_EU_VALUE = 16,
  PNT_FACTOR = 17,
  PNT_SECOND_VALUE = 18,
  PNT_EU_DELTA = 19,
  PNT_SOE_TIME = 20,  // with the state as it is shown, inverted already
  PNT_ALL = 21,
  PNT_SOE_TIME_EX = 22,  // the same
  PNT_SECOND_FACTOR = 23,
  PNT_STATE_NOTIFY = 24,
  PNT_SOE_RING = 25,  // with the state as for PNT_STATUS
  PNT_SOA_VALUE = 26,
  PNT_AO_ENABLE = 27,
  PNT_AO_NO = 28,
  PNT_AO_TYPE = 29,
  PNT_SOA_TIME = 31,
  PNT_INVERT = 33,
  PNT_DATA_TIME = 34,
  // Written by the forwarding expressions only.
  PNT_PROV_VALUE = 100,
  PNT_PROV_HOLD = 101,
  PNT_PROV_HOLD_CHECK = 102,
};

struct __attribute__((packed)) PROV_PNT {
  WORD PortNo;
  WORD PntNo;
  BYTE Enable;
};
static_assert(sizeof(PROV_PNT) == 5);

struct __attribute__((packed)) AI_DEF {
  char name[256];
  BYTE AiEnable;
  BYTE AiState;
  float fAiDead;
  float fSecondFac;
  DWORD RawValue;
  char CdcType[10];
  char Multiplier[10];
  char Unit[10];
  BYTE Polar;
  float fFactor;
  float EuValueDelta;
  float EuValue;
  DAY_TIME DataValueTime;
  BYTE AoCtrlEnable;
  std::int32_t AoCtrlNo;
  BYTE AoType;
  float fHigh_Alarm_Limit;
  float fHigh_High_Alarm_Limit;
  float fLow_Alarm_Limit;
  float fLow_Low_Alarm_Limit;
  DAY_TIME SoaTime;
  SOA_DATA_BUFF_DEF* SoaDataBuff;
  PROV_PNT Prov[kProvLinks];
};
static_assert(sizeof(AI_DEF) == 1167);

struct __attribute__((packed)) DI_DEF {
  char name[256];
  BYTE DiEnable;
  BYTE DiState;
  BYTE Status;
  DAY_TIME DataValueTime;
  BYTE IsDpiDi;
  char CdcType[10];
  BYTE CtrlEnable;
  WORD ControlNo;
  BYTE bInvertFlag;
  std::int32_t Alter;
  DAY_TIME SoeTime[2];  // the last event with status 0, and with any other
  SOE_DATA_BUFF_DEF* SoeDataBuff;
  PROV_PNT Prov[kProvLinks];
};
static_assert(sizeof(DI_DEF) == 1122);

struct __attribute__((packed)) PI_DEF {
  char name[256];
  BYTE PiEnable;
  BYTE PiState;
  float fSecondFac;
  DWORD RawValue;
  char CdcType[10];
  char Multiplier[10];
  char Unit[10];
  std::int64_t actVal;
  float fFactor;
  float EuValue;
  DAY_TIME DataValueTime;
  float fHigh_Alarm_Limit;
  float fHigh_High_Alarm_Limit;
  float fLow_Alarm_Limit;
  float fLow_Low_Alarm_Limit;
  PROV_PNT Prov[kProvLinks];
};
static_assert(sizeof(PI_DEF) == 1140);

struct __attribute__((packed)) SAM_DEF {
  char name[256];
  BYTE SamEnable;
  BYTE SamState;
  float fSecondFac;
  DWORD RawValue;
  float fFactor;
  float EuValue;
  DAY_TIME DataValueTime;
  char CdcType[10];
  char Multiplier[10];
  char Unit[10];
  float fHigh_Alarm_Limit;
  float fHigh_High_Alarm_Limit;
  float fLow_Alarm_Limit;
  float fLow_Low_Alarm_Limit;
  PROV_PNT Prov[kProvLinks];
};
static_assert(sizeof(SAM_DEF) == 1132);

union __attribute__((packed)) tagFixDatavalue {
  float fValue;
  BYTE bStatus;
};
static_assert(sizeof(tagFixDatavalue) == 4);
using tagProvFixDatavalue = tagFixDatavalue;

// fixdatatype of a setting that is a status and no number.
constexpr bool IsStatusSetting(int fixdatatype) { return fixdatatype == 1 || fixdatatype == 2; }

struct __attribute__((packed)) FIX_DEF {
  char name[256];
  BYTE Enable;
  DWORD RawValue;
  tagFixDatavalue fixdatavalue;
  std::int32_t ChangeFlag;
  char fixboardname[64];
  char CdcType[10];
  char Multiplier[10];
  char Unit[10];
  BYTE fixdatatype;  // bStatus counts in a status setting, else fValue
  BYTE fixgroupno;
  float fFactor;
  float fSecondFac;
  PROV_PNT Prov[kProvLinks];
};
static_assert(sizeof(FIX_DEF) == 1173);

// Forwarding analog points, and forwarding SAM points.
struct __attribute__((packed)) PROV_AI_PNT {
  char name[256];
  WORD PortNo;
  WORD PntNo;
  BYTE Enable;
  BYTE AiState;
  BYTE ChangeFlag;
  char CdcType[10];
  char Multiplier[10];
  char Unit[10];
  float fFactor;
  WORD wType;
  BYTE AoCtrlEnable;
  std::int16_t AoCtrlNo;
  float EuValue;
  DWORD RawValue;
  BYTE ainflag;
  float fHigh_Alarm_Limit;
  float fHigh_High_Alarm_Limit;
  float fLow_Alarm_Limit;
  float fLow_Low_Alarm_Limit;
};
static_assert(sizeof(PROV_AI_PNT) == 327);

struct __attribute__((packed)) PROV_DI_PNT {
  char name[256];
  WORD PortNo;
  WORD PntNo;
  BYTE Enable;
  BYTE DiState;
  BYTE ChangeFlag;
  char CdcType[10];
  BYTE IsDpiDi;
  BYTE IsCount;
  std::int32_t DiNPntNo;
  BYTE CtrlEnable;
  std::int16_t ControlNo;
  BYTE provbInvertFlag;
  WORD wType;
  BYTE Status;
  BYTE dinflag;
  double exp_timecnt;
  double exp_timeconst;
  BYTE exp_timestart;
  SOE_DATA_BUFF_DEF* SoeDataBuff;
};
static_assert(sizeof(PROV_DI_PNT) == 312);

struct __attribute__((packed)) PROV_PI_PNT {
  char name[256];
  WORD PortNo;
  WORD PntNo;
  BYTE Enable;
  BYTE PiState;
  BYTE ChangeFlag;
  char CdcType[10];
  char Multiplier[10];
  char Unit[10];
  std::int64_t actVal;
  float fFactor;
  WORD wType;
  BYTE AoCtrlEnable;
  std::int16_t AoCtrlNo;
  float EuValue;
  DWORD RawValue;
  BYTE ainflag;
  float fHigh_Alarm_Limit;
  float fHigh_High_Alarm_Limit;
  float fLow_Alarm_Limit;
  float fLow_Low_Alarm_Limit;
};
static_assert(sizeof(PROV_PI_PNT) == 335);

struct __attribute__((packed)) PROV_FIX_PNT {
  char name[256];
  WORD PortNo;
  WORD PntNo;
  BYTE Enable;
  BYTE ChangeFlag;
  char CdcType[10];
  char Multiplier[10];
  char Unit[10];
  tagProvFixDatavalue provfixdatavalue;
  BYTE ProvChangeFlag;
  char FixBoardName[64];
  BYTE FixDataType;
  BYTE FixGroupNo;
  float fFactor;
};
static_assert(sizeof(PROV_FIX_PNT) == 367);

// A forwarding point that is computed: its text, and the text compiled.
struct __attribute__((packed)) PROV_AI_EXP {
  WORD PortNo;
  WORD PntNo;
  char ProvAi_Original_Exp[1024];
  char ProvAi_Compiled_Exp[4096];
  WORD ProvAi_Orig_Exp_Length;
  WORD ProvAi_Compiled_Exp_Length;  // 0 = not compiled yet
};
static_assert(sizeof(PROV_AI_EXP) == 5128);

struct __attribute__((packed)) PROV_DI_EXP {
  WORD PortNo;
  WORD PntNo;
  char ProvDi_Original_Exp[1024];
  char ProvDi_Compiled_Exp[4096];
  WORD ProvDi_Orig_Exp_Length;
  WORD ProvDi_Compiled_Exp_Length;
};
static_assert(sizeof(PROV_DI_EXP) == 5128);
