// The last register-level control and set point that a partner's system asked for over HTTP.
// A command fills the fields that it carries and leaves the others; they start at zero.
#pragma once

#include "base/types.h"

inline constexpr int kPartnerRanges = 21;

struct __attribute__((packed)) CONTROL_YKYT_PARAM {
  char m_szCommand[32];
  std::int32_t m_iVersion;
  std::int32_t m_iDevAddr;
  std::int32_t m_iRegAddr;
  std::int32_t m_iRegAddrNum;
  std::int32_t m_iRegValueRangeNum;
  std::int32_t m_iRegMinVal[kPartnerRanges];
  std::int32_t m_iRegMaxVal[kPartnerRanges];
};
static_assert(sizeof(CONTROL_YKYT_PARAM) == 220);

struct __attribute__((packed)) CONTROL_YS_PARAM {
  char m_szCommand[32];
  std::int32_t m_iVersion;
  std::int32_t m_iDevAddr;
  std::int32_t m_iRegAddr;
  std::int32_t m_iRegAddrNum;
  std::int32_t m_iRegValueRangeNum;
  float m_fRegMinVal[kPartnerRanges];
  float m_fRegMaxVal[kPartnerRanges];
};
static_assert(sizeof(CONTROL_YS_PARAM) == 220);

inline CONTROL_YKYT_PARAM breskYkYtControlParam;
inline CONTROL_YS_PARAM breskYsControlParam;
