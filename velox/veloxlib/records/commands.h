// Commands on their way between ports, and what remembers who asked.
#pragma once

#include "base/time/daytime.h"
#include "base/types.h"

// Towards the device; any other direction is an answer coming up.
inline constexpr int kTowardsDevice = 2;

// Who gave a command (m_iCmdFrom).
enum COMMAND_ORIGIN {
  CMD_FROM_HOST_OR_TOOL = 1,
  CMD_FROM_PROV_PORT = 2,
  CMD_FROM_MANAGEMENT_LINK = 4,
};

// The control pending on the port that executes it.
struct __attribute__((packed)) PROV_YKYT_DEF {
  std::int32_t m_iProvPortIdx;
  std::int32_t m_iProvPntIdx;  // negative: no forwarding point waits
  std::int32_t m_iProvYkYtPointIdx;
  std::int32_t m_iYkYtPointIdx;
  std::int32_t m_iYkYtStep;
  std::int32_t m_iYkYtOperate;
  std::int32_t m_iYkYtMode;
  DAY_TIME m_sDayTime;
  std::int32_t m_iTimeOut;  // seconds
  std::int32_t m_iCmdFrom;
};
static_assert(sizeof(PROV_YKYT_DEF) == 48);

struct __attribute__((packed)) YKYT_PARAM {
  std::int32_t m_iYkYtStep;
  std::int32_t m_iYkYtPnt;
  std::int32_t m_iYkYtOperate;
  std::int32_t m_iYkYtUpDown;
};
static_assert(sizeof(YKYT_PARAM) == 16);

struct __attribute__((packed)) AO_PARAM {
  std::int32_t m_iAoPnt;
  BYTE AoType;
  std::int32_t m_iAoUpDown;
  BYTE MsgData[8];
};
static_assert(sizeof(AO_PARAM) == 17);

struct __attribute__((packed)) PROV_WRITEOPERATION_DEF {
  std::int32_t m_iProvPortIdx;
  std::int32_t m_iWriteOperateCommand;
  std::int32_t OperationValue;
  BOOL m_pCommclientCompleteFlag;
  char m_strLDevicename[97];
  void* m_pParamter;
  void* m_pCommClientParam;
  DAY_TIME m_sDayTime;
  std::int32_t m_iTimeOut;
  std::int32_t m_iCmdFrom;
};
static_assert(sizeof(PROV_WRITEOPERATION_DEF) == 149);

struct __attribute__((packed)) WRITEOPERATION_PARAM {
  std::int32_t m_iWriteOperateCommand;
  std::int32_t m_iWriteOperateResult;
  std::int32_t OperationValue;
  std::int32_t m_iWriteOperationUpDown;
};
static_assert(sizeof(WRITEOPERATION_PARAM) == 16);

// A message between a protection driver and the protection-data link.
struct __attribute__((packed)) RTUMSG {
  BYTE PortIdx;
  WORD MsgType;
  DWORD MsgLen;
  BYTE MsgData[kRingBytes];
};
static_assert(sizeof(RTUMSG) == 7 + kRingBytes);
