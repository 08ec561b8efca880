#include "drivers/rail/railport.h"

#include <zlib.h>

namespace rail {

DWORD Crc32(kit::Bytes bytes) { return static_cast<DWORD>(crc32_z(0, bytes.data(), bytes.size())); }

void printBits(unsigned num) {
  for (int bit = 0; bit < 32; ++bit) ConsolePrint("%i ", static_cast<int>(num >> bit & 1));
  ConsolePrint("\n");
}

}  // namespace rail
