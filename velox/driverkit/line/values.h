// Numbers in registers: byte orders, widths and scaling, both ways.
//
//     // 41 20 00 00 in two registers
//     float amps = kit::Real(frame.subspan(3, 4), kit::ByteOrder::kHighFirst);      // 10.0
//     std::int64_t raw = kit::Signed(frame.subspan(3, 2), kit::ByteOrder::kHighFirst);
//     WORD word = kit::RawOf<WORD>(1.3f, 0.1f);                                  // 13
//     kit::PutNumber(writer, word, 2, kit::ByteOrder::kHighFirst);
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <span>

#include "base/bytes.h"
#include "base/types.h"

namespace kit {

using Bytes = std::span<const BYTE>;

// The order of a value's bytes on the line; A is the most significant of four. The numbers
// are those that configurations use.
enum class ByteOrder : BYTE {
  kLowFirst = 0,      // D C B A
  kHighFirst = 1,     // A B C D
  kLowWordFirst = 2,  // C D A B
  kSwappedBytes = 3,  // B A D C
};

// A value of 1 to 8 bytes; a longer span counts with its first 8. Orders 2 and 3 go by
// registers of two bytes.
std::uint64_t Unsigned(Bytes bytes, ByteOrder order);
std::int64_t Signed(Bytes bytes, ByteOrder order);
// IEEE 754: 4 bytes single, 8 bytes double; any other width reads 0.
double Real(Bytes bytes, ByteOrder order);

void PutNumber(ByteWriter& to, std::uint64_t value, int width, ByteOrder order);
inline void PutReal(ByteWriter& to, float value, ByteOrder order) {
  std::uint32_t bits;
  static_assert(sizeof bits == sizeof value);
  std::memcpy(&bits, &value, sizeof bits);
  PutNumber(to, bits, 4, order);
}

// What a value is in the device's raw units: divided by the factor (0 counts as 1), rounded
// to the nearest and clamped to the integer's range.
template <class Int>
Int RawOf(double value, double factor) {
  return SaturatedTo<Int>(std::round(factor == 0 ? value : value / factor));
}
// The factor as it was written in the configuration: 0.1f is a little more than 0.1, which
// would push 12.5 / 0.1 off its half.
template <class Int>
Int RawOf(float value, float factor) {
  return SaturatedTo<Int>(std::round(factor == 0 ? value : value / factor));
}

// A value without its fraction. Factors as 0.01 aren't exact, and a value that misses a whole
// number by no more than they do is that number.
template <class Int>
Int WholeOf(double value) {
  constexpr double kInexact = 3e-7;
  const double nearest = std::round(value);
  const bool meant = std::fabs(value - nearest) < kInexact * std::fabs(nearest);
  return SaturatedTo<Int>(meant ? nearest : value);
}

// Packed decimal digits, 98 70 15 -> 987015; nibbles above 9 count as they stand.
std::uint64_t FromBcd(Bytes bytes, bool highFirst = true);
void PutBcd(ByteWriter& to, std::uint64_t value, int width, bool highFirst = true);

}  // namespace kit
