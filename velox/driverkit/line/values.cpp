#include "driverkit/line/values.h"

#include <algorithm>

namespace kit {
namespace {

// Where byte i of the line stands in the value, counted from its least significant byte.
std::size_t Place(std::size_t i, std::size_t width, ByteOrder order) {
  switch (order) {
    case ByteOrder::kLowFirst:
      return i;
    case ByteOrder::kLowWordFirst:
      // A lone last byte is a register of its own.
      return (i | 1) < width ? i ^ 1 : i;
    case ByteOrder::kSwappedBytes:
      return width - 1 - ((i | 1) < width ? i ^ 1 : i);
    default:
      return width - 1 - i;
  }
}

}  // namespace

std::uint64_t Unsigned(Bytes bytes, ByteOrder order) {
  const std::size_t width = std::min<std::size_t>(bytes.size(), 8);
  std::uint64_t value = 0;
  for (std::size_t i = 0; i < width; ++i)
    value |= std::uint64_t{bytes[i]} << (8 * Place(i, width, order));
  return value;
}

std::int64_t Signed(Bytes bytes, ByteOrder order) {
  const std::size_t width = std::min<std::size_t>(bytes.size(), 8);
  if (width == 0) return 0;
  const int shift = static_cast<int>(64 - 8 * width);
  return static_cast<std::int64_t>(Unsigned(bytes, order) << shift) >> shift;
}

double Real(Bytes bytes, ByteOrder order) {
  const std::uint64_t bits = Unsigned(bytes, order);
  if (bytes.size() == 4) {
    const auto half = static_cast<std::uint32_t>(bits);
    float value;
    std::memcpy(&value, &half, sizeof value);
    return value;
  }
  if (bytes.size() != 8) return 0;
  double value;
  std::memcpy(&value, &bits, sizeof value);
  return value;
}

void PutNumber(ByteWriter& to, std::uint64_t value, int width, ByteOrder order) {
  const std::size_t size = std::clamp(width, 0, 8);
  BYTE bytes[8];
  for (std::size_t i = 0; i < size; ++i)
    bytes[i] = static_cast<BYTE>(value >> (8 * Place(i, size, order)));
  to.bytes(bytes, size);
}

std::uint64_t FromBcd(Bytes bytes, bool highFirst) {
  std::uint64_t value = 0;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    const BYTE byte = bytes[highFirst ? i : bytes.size() - 1 - i];
    value = value * 100 + (byte >> 4) * 10 + (byte & 15);
  }
  return value;
}

void PutBcd(ByteWriter& to, std::uint64_t value, int width, bool highFirst) {
  const int size = std::clamp(width, 0, 10);
  BYTE bytes[10];
  for (int i = 0; i < size; ++i, value /= 100)
    bytes[highFirst ? size - 1 - i : i] = static_cast<BYTE>((value / 10 % 10) << 4 | value % 10);
  to.bytes(bytes, size);
}

}  // namespace kit
