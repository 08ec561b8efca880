#include "stacks/mms/data.h"

#include <array>

#include "base/bytes.h"

namespace mms {
namespace {

constexpr std::uint8_t kSingleExponent = 8, kDoubleExponent = 11;
constexpr std::uint8_t kTenBitsExact = 10;  // a time's quality: milliseconds
constexpr double kFractions = 1 << 24;
constexpr std::int64_t kDay = 86'400'000, k1984 = 5113 * kDay;

}  // namespace

Buffer Bits(const std::vector<bool>& bits) {
  Buffer body(1 + (bits.size() + 7) / 8);
  body[0] = static_cast<std::uint8_t>(-bits.size() % 8);
  for (std::size_t i = 0; i < bits.size(); ++i)
    if (bits[i]) body[1 + i / 8] |= 0x80 >> i % 8;
  return Wrap(kBits, {body});
}

Buffer Bits(std::uint32_t mask, int count) {
  std::vector<bool> bits(count);
  for (int i = 0; i < std::min(count, 32); ++i) bits[i] = (mask >> i & 1) != 0;
  return Bits(bits);
}

std::vector<bool> BitsOf(const Element& data) {
  if (data.tag != kBits || data.body.size() < 2 || data.body[0] > 7) return {};
  std::vector<bool> bits((data.body.size() - 1) * 8 - data.body[0]);
  for (std::size_t i = 0; i < bits.size(); ++i) bits[i] = (data.body[1 + i / 8] << i % 8) & 0x80;
  return bits;
}

std::uint32_t MaskOf(const Element& data) {
  const std::vector<bool> bits = BitsOf(data);
  std::uint32_t mask = 0;
  for (std::size_t i = 0; i < bits.size() && i < 32; ++i) mask |= std::uint32_t{bits[i]} << i;
  return mask;
}

Buffer Float(double value, bool wide) {
  std::array<std::uint8_t, 9> bytes{};
  ByteWriter out(bytes);
  wide ? out.u8(kDoubleExponent).f64be(value)
       : out.u8(kSingleExponent).f32be(static_cast<float>(value));
  return Wrap(kFloat, {{out.data(), out.size()}});
}

std::optional<double> NumberOf(const Element& data) {
  ByteReader in(data.body);
  const std::size_t size = data.body.size();
  if (data.tag == kBoolean && size == 1) return data.boolean() ? 1 : 0;
  if (data.tag == kInteger && size >= 1 && size <= 8) return static_cast<double>(data.integer());
  // Not every device puts a zero before a high first bit.
  if (data.tag == kUnsigned && size >= 1 && size <= 8)
    return static_cast<double>(in.number(size, true));
  if (data.tag == kFloat && size == 5 && in.u8() == kSingleExponent) return in.f32be();
  if (data.tag == kFloat && size == 9 && in.u8() == kDoubleExponent) return in.f64be();
  if (data.tag == kBits && size == 2) return data.body[1] >> 6;
  return std::nullopt;
}

Buffer UtcTime(double seconds) {
  const auto ticks = SaturatedTo<std::uint64_t>(std::round(seconds * kFractions));
  std::array<std::uint8_t, 8> bytes{};
  ByteWriter(bytes).number(ticks, 7, true).u8(ticks == 0 ? 0 : kTenBitsExact);
  return Wrap(kUtcTime, {bytes});
}

Buffer BinaryTime(double seconds) {
  const std::int64_t since = std::max(SaturatedTo<std::int64_t>(seconds * 1000), k1984) - k1984;
  std::array<std::uint8_t, 6> bytes{};
  ByteWriter(bytes).number(since % kDay, 4, true).number(since / kDay, 2, true);
  return Wrap(kBinaryTime, {bytes});
}

std::optional<double> TimeOf(const Element& data) {
  ByteReader in(data.body);
  if (data.tag == kUtcTime && data.body.size() == 8) {
    const double seconds = static_cast<double>(in.number(7, true)) / kFractions;
    if (seconds >= 1) return seconds;
  } else if (data.tag == kBinaryTime && data.body.size() == 6) {
    const std::int64_t ofDay = in.u32be(), days = in.u16be();
    if (days != 0) return static_cast<double>(k1984 + days * kDay + ofDay) / 1000;
  }
  return std::nullopt;
}

}  // namespace mms
