// Bounded access to bytes from outside and to the frames we build.
//
// A ByteReader never passes its end: a read beyond it yields 0 and turns ok()
// false for good, so a parser may read a whole layout first and judge it once.
// A ByteWriter never passes its room: what doesn't fit isn't written and ok()
// turns false. Neither allocates; both look at memory that the caller owns.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>
#include <span>
#include <string_view>
#include <type_traits>

class ByteReader {
 public:
  ByteReader(const void* data, std::size_t size)
      : data_(static_cast<const std::uint8_t*>(data)), size_(data ? size : 0) {}
  explicit ByteReader(std::span<const std::uint8_t> bytes)
      : ByteReader(bytes.data(), bytes.size()) {}

  bool ok() const { return ok_; }
  std::size_t pos() const { return pos_; }
  std::size_t left() const { return size_ - pos_; }

  std::uint8_t u8() { return static_cast<std::uint8_t>(number(1, false)); }
  std::uint16_t u16le() { return static_cast<std::uint16_t>(number(2, false)); }
  std::uint16_t u16be() { return static_cast<std::uint16_t>(number(2, true)); }
  std::uint32_t u32le() { return static_cast<std::uint32_t>(number(4, false)); }
  std::uint32_t u32be() { return static_cast<std::uint32_t>(number(4, true)); }
  std::uint64_t u64le() { return number(8, false); }
  std::uint64_t u64be() { return number(8, true); }
  float f32le() { return std::bit_cast<float>(u32le()); }
  float f32be() { return std::bit_cast<float>(u32be()); }
  double f64le() { return std::bit_cast<double>(u64le()); }
  double f64be() { return std::bit_cast<double>(u64be()); }

  // A number of 1 to 8 bytes in either order.
  std::uint64_t number(std::size_t width, bool bigEndian) {
    const std::uint8_t* p = take(width);
    std::uint64_t value = 0;
    if (p == nullptr || width > 8) return 0;
    for (std::size_t i = 0; i < width; ++i)
      value |= std::uint64_t{p[i]} << (8 * (bigEndian ? width - 1 - i : i));
    return value;
  }

  // The next `count` bytes, or an empty span when they aren't all there.
  std::span<const std::uint8_t> bytes(std::size_t count) {
    const std::uint8_t* p = take(count);
    return p ? std::span<const std::uint8_t>{p, count} : std::span<const std::uint8_t>{};
  }
  void skip(std::size_t count) { take(count); }

 private:
  const std::uint8_t* take(std::size_t count) {
    if (!ok_ || count > left()) {
      ok_ = false;
      return nullptr;
    }
    const std::uint8_t* p = data_ + pos_;
    pos_ += count;
    return p;
  }

  const std::uint8_t* data_;
  std::size_t size_;
  std::size_t pos_ = 0;
  bool ok_ = true;
};

class ByteWriter {
 public:
  ByteWriter(void* data, std::size_t room)
      : data_(static_cast<std::uint8_t*>(data)), room_(data ? room : 0) {}
  explicit ByteWriter(std::span<std::uint8_t> bytes) : ByteWriter(bytes.data(), bytes.size()) {}

  bool ok() const { return ok_; }
  std::size_t size() const { return pos_; }
  std::size_t room() const { return room_ - pos_; }
  const std::uint8_t* data() const { return data_; }

  ByteWriter& u8(std::uint8_t v) { return number(v, 1, false); }
  ByteWriter& u16le(std::uint16_t v) { return number(v, 2, false); }
  ByteWriter& u16be(std::uint16_t v) { return number(v, 2, true); }
  ByteWriter& u32le(std::uint32_t v) { return number(v, 4, false); }
  ByteWriter& u32be(std::uint32_t v) { return number(v, 4, true); }
  ByteWriter& u64le(std::uint64_t v) { return number(v, 8, false); }
  ByteWriter& u64be(std::uint64_t v) { return number(v, 8, true); }
  ByteWriter& f32le(float v) { return u32le(std::bit_cast<std::uint32_t>(v)); }
  ByteWriter& f32be(float v) { return u32be(std::bit_cast<std::uint32_t>(v)); }
  ByteWriter& f64le(double v) { return u64le(std::bit_cast<std::uint64_t>(v)); }
  ByteWriter& f64be(double v) { return u64be(std::bit_cast<std::uint64_t>(v)); }

  ByteWriter& number(std::uint64_t value, std::size_t width, bool bigEndian) {
    std::uint8_t* p = take(width);
    if (p != nullptr)
      for (std::size_t i = 0; i < width; ++i)
        p[i] = static_cast<std::uint8_t>(value >> (8 * (bigEndian ? width - 1 - i : i)));
    return *this;
  }
  ByteWriter& bytes(const void* from, std::size_t count) {
    std::uint8_t* p = take(count);
    if (p != nullptr && count != 0) std::memcpy(p, from, count);
    return *this;
  }
  ByteWriter& bytes(std::span<const std::uint8_t> from) { return bytes(from.data(), from.size()); }
  ByteWriter& fill(std::uint8_t value, std::size_t count) {
    std::uint8_t* p = take(count);
    if (p != nullptr && count != 0) std::memset(p, value, count);
    return *this;
  }
  // Writes over bytes that are already there, for a length known only at the end.
  void patch16be(std::size_t at, std::uint16_t v) {
    if (at + 2 > pos_) return;
    data_[at] = static_cast<std::uint8_t>(v >> 8);
    data_[at + 1] = static_cast<std::uint8_t>(v);
  }

 private:
  std::uint8_t* take(std::size_t count) {
    if (!ok_ || count > room()) {
      ok_ = false;
      return nullptr;
    }
    std::uint8_t* p = data_ + pos_;
    pos_ += count;
    return p;
  }

  std::uint8_t* data_;
  std::size_t room_;
  std::size_t pos_ = 0;
  bool ok_ = true;
};

// A float or double as an integer: truncated toward zero, clamped to the
// integer's range, 0 for NaN. A plain cast differs between the board and the desk.
template <class Int, class Real>
Int SaturatedTo(Real value) {
  static_assert(std::is_integral_v<Int> && std::is_floating_point_v<Real>);
  using Limits = std::numeric_limits<Int>;
  // The largest integer may lie between two values of the floating type. The smallest one and
  // the power of two beyond the largest never do.
  constexpr Int kHalf = Limits::max() / 2 + 1;
  constexpr Real kBeyond = Real{2} * static_cast<Real>(kHalf);
  if (std::isnan(value)) return 0;
  if (value < static_cast<Real>(Limits::min())) return Limits::min();
  if (value >= kBeyond) return Limits::max();
  return static_cast<Int>(value);
}

// A fixed text field of a shared record: at most `limit` characters are kept,
// the rest of the field is cleared, and the text always ends inside the field.
template <std::size_t N>
void SetText(char (&field)[N], std::string_view text, std::size_t limit = N - 1) {
  const std::size_t n = std::min({text.size(), limit, N - 1});
  std::memset(field, 0, N);
  if (n != 0) std::memcpy(field, text.data(), n);
}

// The text of a fixed field, whether or not it is terminated.
template <std::size_t N>
std::string_view TextOf(const char (&field)[N]) {
  return {field, ::strnlen(field, N)};
}
