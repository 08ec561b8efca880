/*
 * Computes the check values of line protocols, two of them from one CRC table built at compile
 * time.
 */
#include "driverkit/line/checksum.h"

#include <array>

namespace kit {
namespace {

constexpr std::array<WORD, 256> kCrc = [] {
  std::array<WORD, 256> table{};
  for (unsigned i = 0; i < table.size(); ++i) {
    unsigned crc = i;
    // The lowest bit goes first: entry 1 becomes A001h after one step and C0C1h after all eight.
    for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? crc >> 1 ^ 0xA001 : crc >> 1;
    table[i] = static_cast<WORD>(crc);
  }
  return table;
}();

}  // namespace

WORD ModbusCRC(Bytes frame) {
  WORD crc = 0xFFFF;
  for (const BYTE byte : frame) crc = static_cast<WORD>(crc >> 8 ^ kCrc[(crc ^ byte) & 0xFF]);
  return crc;
}

BYTE CalSzy206Lpc(Bytes frame) {
  BYTE crc = 0;
  for (const BYTE byte : frame) {
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit) crc = static_cast<BYTE>(crc << 1 ^ (crc & 0x80 ? 0xE5 : 0));
  }
  return crc;
}

WORD Hj212CRC16(Bytes segment) {
  WORD crc = 0xFFFF;
  // A WORD shifted down by 8 is below 256, so the index needs no mask.
  for (const BYTE byte : segment) crc = kCrc[crc >> 8 ^ byte];
  return crc;
}

BYTE Check_CalXor(Bytes bytes) {
  BYTE check = 0;
  for (const BYTE byte : bytes) check ^= byte;
  return check;
}

}  // namespace kit
