// What a reply shows of the request that it answers. In many protocols that is little: two readings
// of as many registers are answered alike.
#pragma once

#include <cstdint>

#include "driverkit/line/values.h"

namespace kit {

struct Shown {
  static constexpr std::int64_t kAny = -1;
  static constexpr std::int64_t kSilence = -2;  // as kAny; a gateway says that the device is silent

  std::int64_t kind = 0;  // the function code; 0: nothing is known of the replies
  std::int64_t detail = kAny;

  // Whether what shows the one may answer what will show the other.
  bool like(const Shown& other) const {
    const auto fits = [](std::int64_t a, std::int64_t b) { return a == b || a < 0 || b < 0; };
    return kind != 0 && other.kind != 0 && fits(kind, other.kind) && fits(detail, other.detail);
  }
  bool operator==(const Shown&) const = default;
};

// Modbus, each frame from its address on: a reading shows its function code and how many bytes it
// brings, and a write is repeated. A refusal shows the function code alone, and of a reading that
// no device has answered the gateway's word.
Shown ModbusShown(BYTE function, WORD address, WORD count);
Shown ModbusShownTo(Bytes request);  // with its check sum
Shown ModbusShownBy(Bytes reply);
// Writes the plain reading for another number of registers, or bytes of bits. It gives what its
// answer shows.
Shown ModbusProbe(Bytes request, int count, ByteWriter& frame);

}  // namespace kit
