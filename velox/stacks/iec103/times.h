// The time tags of IEC 60870-5-103. They are the relay's local time, and the short one has no
// date: the receiver supplies it.
#pragma once

#include <array>

#include "base/bytes.h"
#include "base/daytime.h"

namespace iec103 {

DAY_TIME ReadTimeOfDay(ByteReader& from);               // CP32Time2a; the date stays 0
DAY_TIME ReadDateAndTime(ByteReader& from);             // CP56Time2a; years from 2000 to 2127
std::array<BYTE, 7> SevenOctets(const DAY_TIME& time);  // without weekday and flags

enum class Dating : BYTE {
  // The day that brings the tag nearest to now. Tomorrow only within the next hour: a clock may
  // be a little ahead, but this morning's event doesn't move to tomorrow in the evening.
  kNearest,
  kHourAgo,  // today; a tag of a later hour than now has the date of an hour ago
};
DAY_TIME Dated(DAY_TIME timeOfDay, const DAY_TIME& now, Dating rule = Dating::kNearest);

// Seconds since 1970 on the same wall clock, to tell how far two times are apart.
double SecondsOf(const DAY_TIME& time);

}  // namespace iec103
