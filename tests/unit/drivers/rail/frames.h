// Frames with a CRC-32, as vehicles and door controllers write them.
#pragma once

#include "unit/drivers/site/line.h"

inline std::vector<BYTE> WithCrc32(std::vector<BYTE> bytes, bool highFirst) {
  DWORD crc = 0xFFFFFFFF;
  for (const BYTE byte : bytes) {
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ ((crc & 1) != 0 ? 0xEDB88320 : 0);
  }
  for (int i = 0; i < 4; ++i)
    bytes.push_back(static_cast<BYTE>(~crc >> 8 * (highFirst ? 3 - i : i)));
  return bytes;
}
