// The frame of both editions:
//
//     68  A0 ... A5  68  control  L  data, each byte plus 33h  sum  16
//
// Meters may send wake-up bytes (FEh) in front of it; the gateway sends none.
#pragma once

#include "drivers/meters/meterbus.h"

namespace dlt645 {

using Address = std::array<BYTE, 6>;

inline constexpr std::size_t kLongestFrame = 198;  // that is received
inline constexpr std::size_t kMostDataSent = 88;
inline constexpr BYTE kDataOffset = 0x33;

int WholeFrame(kit::Bytes held);  // the length rule

class Frame {
 public:
  explicit Frame(kit::Bytes whole);

  Address address{};
  BYTE control = 0;
  kit::Bytes data() const { return {data_.data(), size_}; }  // plain

 private:
  std::array<BYTE, 255> data_{};
  std::size_t size_ = 0;
};

// Into one of the port's poll buffers. Nothing, when the data are too many.
void QueueFrame(int commid, kit::Buffer buffer, WORD wait, const Address& address, BYTE control,
                kit::Bytes data);

}  // namespace dlt645
