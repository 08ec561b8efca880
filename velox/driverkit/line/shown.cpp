/*
 * Reduces Modbus requests and replies to one small record, so that Shown::like can tell whether a
 * reply may belong to a request.
 */
#include "driverkit/line/shown.h"

#include "driverkit/line/checksum.h"
#include "driverkit/line/modbusline.h"

namespace kit {

Shown ModbusShown(BYTE function, WORD address, WORD count) {
  const int kind = function & 0x7F;
  if (kind == 1 || kind == 2) return {kind, (count + 7) / 8};
  if (kind == 3 || kind == 4) return {kind, 2 * count};
  // Address 2 with value or count 5 becomes 0x20005.
  if (kind == 5 || kind == 6 || kind == 15 || kind == 16)
    return {kind, std::int64_t{address} << 16 | count};
  return {kind};
}

Shown ModbusShownTo(Bytes request) {
  constexpr std::size_t kPlain = 8;
  ByteReader in(request);
  in.skip(1);
  const BYTE function = in.u8();
  const WORD address = in.u16be(), count = in.u16be();
  // A plain request is 8 bytes with its check sum; at another size the detail stays kAny, which
  // fits any other.
  if (!in.ok() || (function < 15 && request.size() != kPlain)) return {function & 0x7F};
  return ModbusShown(function, address, count);
}

Shown ModbusShownBy(Bytes reply) {
  ByteReader in(reply);
  in.skip(1);
  const BYTE function = in.u8();
  constexpr int kLastReading = 4;
  if (IsFromGateway(reply) && (function & 0x7F) <= kLastReading)
    return {function & 0x7F, Shown::kSilence};
  // A refusal has the high bit set, so it ends here with its function code alone.
  if (function < 1 || function > 16) return {function & 0x7F};
  if (function <= kLastReading) return {function, in.u8()};
  const WORD address = in.u16be(), count = in.u16be();
  return in.ok() ? ModbusShown(function, address, count) : Shown{function};
}

Shown ModbusProbe(Bytes request, int count, ByteWriter& frame) {
  constexpr std::size_t kPlain = 8, kBeforeCount = 4;
  constexpr int kBits = 8;
  if (request.size() != kPlain || request[1] < 1 || request[1] > 4) return {};
  const BYTE function = request[1];
  // The fewest bits that fill `count` bytes: 3 gives 17, and (17 + 7) / 8 is 3 again.
  const auto asked = static_cast<WORD>(function <= 2 ? kBits * (count - 1) + 1 : count);
  frame.bytes(request.first(kBeforeCount)).u16be(asked);
  // The sum covers all that the writer holds, so `frame` must come in empty.
  frame.u16le(ModbusCRC({frame.data(), frame.size()}));
  return ModbusShown(function, 0, asked);
}

}  // namespace kit
