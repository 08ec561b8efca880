// A calendar time as the shared records carry it. What zone it is in is the
// holder's matter: point and command times are local, DayTime is UTC.
#pragma once

#include "base/types.h"

struct __attribute__((packed)) DAY_TIME {
  WORD Year;
  BYTE Month;
  BYTE Day;
  BYTE WeekDay;   // 0 = Sunday
  BYTE MonthDay;  // the same as Day
  BYTE Hour;
  BYTE Min;
  BYTE Sec;
  BYTE reserved;
  WORD mSec;
};
static_assert(sizeof(DAY_TIME) == 12);
