// The time tags of IEC 60870-5-103. They are the relay's local time, and the short one has no
// date: the receiver supplies it.
#pragma once

#include <array>
#include <utility>

#include "base/bytes.h"
#include "base/time/daytime.h"

namespace iec103 {

DAY_TIME ReadTimeOfDay(ByteReader& from);               // CP32Time2a; the date stays 0
DAY_TIME ReadDateAndTime(ByteReader& from);             // CP56Time2a; years from 2000 to 2127
std::array<BYTE, 7> SevenOctets(const DAY_TIME& time);  // without weekday and flags

// The latest such moment that lies at most an hour ahead: a relay's clock may be a little fast, but
// an event of 14:00 that arrives at 08:00 is yesterday's.
DAY_TIME Dated(DAY_TIME timeOfDay, const DAY_TIME& now);

// Whether the tag that comes next, of either kind, says that it is invalid.
bool IsDoubted(ByteReader from);
// Of what a relay tells by itself with such a tag. One whose clock isn't set counts from midnight,
// so that is nearer to the present. One that only misses its master's clock is still about right,
// also about what it has kept while nobody heard it: from so many seconds ago until so many.
using Silence = std::pair<double, double>;
DAY_TIME Undoubted(const DAY_TIME& tag, const DAY_TIME& now, const Silence& silence);

// Seconds since 1970 on the same wall clock, to tell how far two times are apart.
double SecondsOf(const DAY_TIME& time);

}  // namespace iec103
