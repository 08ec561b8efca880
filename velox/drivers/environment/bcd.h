// Values as the water-resources protocols carry them: decimal digits without a point or a sign.
//
//     kit::PutBcd(frame, environment::DigitsOf(12.3456f, 3, 10), 5);   // 00 00 01 23 45
#pragma once

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>

#include "base/bytes.h"
#include "driverkit/setup/items.h"

namespace environment {

// Whole numbers are rounded. Others are rounded one place further, and that place is dropped. A
// value of more than `digits` digits gives all nines, a negative one 0.
inline std::uint64_t DigitsOf(float value, int decimals, int digits) {
  const double scale = decimals > 0 ? std::pow(10.0, decimals + 1) : 1;
  const auto rounded = SaturatedTo<std::uint64_t>(std::round(static_cast<double>(value) * scale));
  return std::min(decimals > 0 ? rounded / 10 : rounded,
                  SaturatedTo<std::uint64_t>(std::pow(10.0, digits) - 1));
}

// Ten digits of a station's code, in five bytes. Some codes have hexadecimal ones.
inline std::uint64_t StationCode(std::string_view text) {
  text = kit::Trimmed(text);
  if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
  std::uint64_t code = 0;
  std::from_chars(text.data(), text.data() + text.size(), code, 16);
  return code & 0xFF'FFFF'FFFF;
}

}  // namespace environment
