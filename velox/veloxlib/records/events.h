// Time-stamped events and the rings they wait in.
#pragma once

#include "base/time/daytime.h"
#include "base/types.h"

inline constexpr int kPointRingEvents = 20;   // held by a point's own ring
inline constexpr int kProvQueueEvents = 128;  // analog events held by a forwarding port's queue
// Digital ones. A fault makes every relay of a station tell hundreds, and the first is its cause.
inline constexpr int kProvQueueSoes = 8192;

// A digital event (sequence of events).
struct __attribute__((packed)) SOE_DEF {
  std::int32_t iPntNo;
  BYTE bStatus;  // 0/1, or 0-3 for a double point
  BYTE bState;   // validity
  BYTE bHaveDataFlag;
  BYTE u8Type;
  BYTE u8ProvFun;
  BYTE u8ProvInf;
  WORD wRelativeTime;
  WORD wFaultNo;
  DAY_TIME SoeTime;
  char szMsgEx[64];
};
static_assert(sizeof(SOE_DEF) == 90);

// An analog event.
struct __attribute__((packed)) SOA_DEF {
  std::int32_t iPntNo;
  float fValue;
  BYTE bHaveDataFlag;
  DAY_TIME SoaTime;
  char szMsgEx[64];
};
static_assert(sizeof(SOA_DEF) == 85);

struct __attribute__((packed)) SOE_DATA_BUFF_DEF {
  std::int32_t iSoeNum;
  std::int32_t iFront;
  std::int32_t iRear;
  SOE_DEF ptrSoeData[kPointRingEvents + 1];  // the last slot is never used
};
static_assert(sizeof(SOE_DATA_BUFF_DEF) == 12 + 21 * 90);

struct __attribute__((packed)) SOA_DATA_BUFF_DEF {
  std::int32_t iSoaNum;
  std::int32_t iFront;
  std::int32_t iRear;
  SOA_DEF ptrSoaData[kPointRingEvents + 1];
};
static_assert(sizeof(SOA_DATA_BUFF_DEF) == 12 + 21 * 85);

struct __attribute__((packed)) PROV_SOE_DEF {
  std::int32_t iSoeNum;
  std::int32_t iFront;
  std::int32_t iRear;
  SOE_DEF* ptrProvSoe;  // kProvQueueSoes of them
};
static_assert(sizeof(PROV_SOE_DEF) == 20);

struct __attribute__((packed)) PROV_SOA_DEF {
  std::int32_t iSoaNum;
  std::int32_t iFront;
  std::int32_t iRear;
  SOA_DEF* ptrProvSoa;  // kProvQueueEvents of them
};
static_assert(sizeof(PROV_SOA_DEF) == 20);
