// The protocol's time is milliseconds since 1970; a peer's clock may run 8 hours off ours.
#pragma once

#include <cstdint>

#include "base/time/daytime.h"
#include "drivers/dnp30/objects.h"

// Now, as the peer counts.
std::int64_t Dnp30SystemTimeConversion(int eightHours);
// A peer's time on our clock; false when it is beyond the calendar.
bool Dnp30TimeConversion(DAY_TIME& local, std::int64_t time, int eightHours);

inline constexpr std::int64_t kEightHours = 8 * 3600 * 1000;

// The peer told the time: it sets the clock when this port is where the time comes from.
void Dnp30Process_G50(int commid, int device, const dnp3::Object& object);
