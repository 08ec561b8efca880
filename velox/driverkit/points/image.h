// What a driver writes into the point image, without a record of its own for every value.
//
//     kit::WriteRaw(commid, PNT_AI, first + i, raw);     // scaled by the point's factor
//     kit::WriteValue(commid, PNT_AI, first + i, 10.5f);  // already in engineering units
//     kit::WriteState(commid, first + i, bit);            // a digital point, 0 to 3
//
// False when the port has no such point.
#pragma once

#include "base/time/daytime.h"
#include "base/types.h"
#include "driverkit/line/values.h"
#include "driverkit/points/share.h"
#include "records/points.h"

namespace kit {

bool WriteRaw(int commid, PNT_KIND kind, int point, DWORD raw);  // PNT_AI, PNT_PI, PNT_SAM
// The same for a number that may need more than the 32 bits of a raw value. PNT_AI, PNT_PI
bool WriteNumber(int commid, PNT_KIND kind, int point, std::uint64_t number);
bool WriteNumber(int commid, PNT_KIND kind, int point, std::int64_t number);
bool WriteValue(int commid, PNT_KIND kind, int point, float value);  // the same kinds
// One that its source itself calls bad: stored, and not valid. While it stays so, nothing changes.
void WriteBadValue(int commid, PNT_KIND kind, int point, float value);
// An analog value as it lies in its device's registers; its type is a ValueFormat's.
bool WriteAnalog(int commid, int point, Bytes registers, ByteOrder order, char type);
bool WriteBits(int commid, int point, DWORD bits);  // an analog's float, which no factor touches
bool WriteState(int commid, int point, BYTE status, const DAY_TIME& time = {});
bool WriteCounter(int commid, int point, std::int64_t count);  // a counter's 64-bit reading
// The points of a silent device: masters hear of it. Not counted as traffic of the port.
void MarkInvalid(int commid, PNT_KIND kind, int first, int count);
inline void MarkInvalid(int commid, PNT_KIND kind, const Share& points) {
  if (!points.empty()) MarkInvalid(commid, kind, points.at(0), points.count());
}

bool IsSigned(int commid, int point);  // the analog point's raw values carry a sign
int StateOf(int commid, int point);    // a digital point's status, -1 when there is none
bool IsOn(int commid, int point);      // 1, or 3 of a double point, which is off with 2
float FactorOf(int commid, PNT_KIND kind, int point);  // 1 when there is none
// For what is served to masters; a point that doesn't exist is invalid and reads 0.
bool IsValid(int commid, PNT_KIND kind, int point);   // PNT_AI, PNT_DI, PNT_PI
float ValueOf(int commid, PNT_KIND kind, int point);  // PNT_AI, PNT_PI
DWORD CountOf(int commid, int point);                 // a counter's raw value

}  // namespace kit
