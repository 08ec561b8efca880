#include "driverkit/line/shown.h"

namespace kit {

Shown ModbusShown(BYTE function, WORD address, WORD count) {
  const int kind = function & 0x7F;
  if (kind == 1 || kind == 2) return {kind, (count + 7) / 8};
  if (kind == 3 || kind == 4) return {kind, 2 * count};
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
  if (!in.ok() || (function < 15 && request.size() != kPlain)) return {function & 0x7F};
  return ModbusShown(function, address, count);
}

Shown ModbusShownBy(Bytes reply) {
  ByteReader in(reply);
  in.skip(1);
  const BYTE function = in.u8();
  if (function < 1 || function > 16) return {function & 0x7F};
  if (function <= 4) return {function, in.u8()};
  const WORD address = in.u16be(), count = in.u16be();
  return in.ok() ? ModbusShown(function, address, count) : Shown{function};
}

}  // namespace kit
