#include "stacks/mms/ber.h"

#include <cctype>
#include <charconv>

#include "base/bytes.h"

namespace mms {
namespace {

constexpr int kMostDepth = 48;
constexpr std::uint8_t kConstructed = 0x20, kLongTag = 0x1F, kMore = 0x80, kIndefinite = 0x80;

Element Take(Bytes& rest, int depth = 0);

// An indefinite length: the contents go up to two zeros that stand where an element would.
std::optional<std::size_t> LengthUpToEnd(Bytes contents, int depth) {
  for (Bytes rest = contents; rest.size() >= 2;) {
    if (rest[0] == 0 && rest[1] == 0) return contents.size() - rest.size();
    if (!Take(rest, depth + 1)) break;
  }
  return std::nullopt;
}

Element Take(Bytes& rest, int depth) {
  ByteReader in(rest);
  const std::uint8_t first = in.u8();
  Tag tag = first;
  if ((first & kLongTag) == kLongTag) {
    do tag = tag << 8 | in.u8();
    while ((tag & kMore) != 0 && in.pos() < sizeof tag && in.ok());
    if ((tag & kMore) != 0) return {};
  }
  std::size_t length = in.u8(), trailer = 0;
  if (!in.ok() || tag == 0 || depth > kMostDepth || length > kIndefinite + 4) return {};
  if (length == kIndefinite) {
    if ((first & kConstructed) == 0) return {};
    const auto found = LengthUpToEnd(rest.subspan(in.pos()), depth);
    if (!found) return {};
    length = *found;
    trailer = 2;
  } else if (length > kIndefinite) {
    length = in.number(length - kIndefinite, true);
  }
  const Bytes body = in.bytes(length);
  in.skip(trailer);
  if (!in.ok()) return {};
  const Element element{tag, body, rest.first(in.pos())};
  rest = rest.subspan(in.pos());
  return element;
}

bool IsSound(const Element& element, int depth) {
  if (!element) return false;
  if ((element.whole[0] & kConstructed) == 0) return true;
  for (Bytes rest = element.body; !rest.empty();)
    if (!IsSound(Take(rest, depth + 1), depth + 1)) return false;
  return true;
}

Bytes Inside(const Element& element) {
  return element && (element.whole[0] & kConstructed) != 0 ? element.body : Bytes{};
}

void AppendBigEndian(Buffer& to, std::uint64_t value, int bytes) {
  while (bytes-- > 0) to.push_back(static_cast<std::uint8_t>(value >> 8 * bytes));
}

int BytesOf(std::uint64_t value) { return (static_cast<int>(std::bit_width(value)) + 7) / 8; }

}  // namespace

Element Parse(Bytes bytes) {
  const Element element = Take(bytes);
  return bytes.empty() && IsSound(element, 0) ? element : Element{};
}

std::vector<Element> Element::children() const {
  std::vector<Element> all;
  Bytes rest = Inside(*this);
  while (const Element one = Take(rest)) all.push_back(one);
  return all;
}

Element Element::at(std::size_t index) const {
  Bytes rest = Inside(*this);
  Element one = Take(rest);
  for (; one && index > 0; --index) one = Take(rest);
  return one;
}

Element Element::child(Tag wanted) const {
  Bytes rest = Inside(*this);
  Element one = Take(rest);
  while (one && one.tag != wanted) one = Take(rest);
  return one;
}

std::int64_t Element::integer() const {
  if (body.empty() || body.size() > 8) return 0;
  std::uint64_t value = (body[0] & 0x80) != 0 ? ~std::uint64_t{0} : 0;
  for (const std::uint8_t byte : body) value = value << 8 | byte;
  return static_cast<std::int64_t>(value);
}

void Append(Buffer& to, Bytes more) { to.insert(to.end(), more.begin(), more.end()); }
Buffer Copy(Bytes bytes) { return {bytes.begin(), bytes.end()}; }

Buffer Wrap(Tag tag, std::initializer_list<Bytes> parts) {
  std::size_t length = 0;
  for (const Bytes part : parts) length += part.size();
  Buffer out;
  out.reserve(length + 8);
  AppendBigEndian(out, tag, BytesOf(tag));
  if (length >= kIndefinite) out.push_back(static_cast<std::uint8_t>(0x80 + BytesOf(length)));
  AppendBigEndian(out, length, std::max(BytesOf(length), 1));
  for (const Bytes part : parts) Append(out, part);
  return out;
}

Buffer Number(Tag tag, std::int64_t value) {
  const auto magnitude = static_cast<std::uint64_t>(value < 0 ? ~value : value);
  Buffer body;
  AppendBigEndian(body, static_cast<std::uint64_t>(value),
                  static_cast<int>(std::bit_width(magnitude)) / 8 + 1);
  return Wrap(tag, {body});
}

Buffer Flag(Tag tag, bool value) { return Number(tag, value ? 1 : 0); }

Buffer Text(Tag tag, std::string_view text) {
  return Wrap(tag, {{reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}});
}

Buffer ObjectIdentifier(std::string_view text) {
  std::vector<std::uint64_t> arcs;
  for (const char *at = text.data(), *end = at + text.size(); at != end;) {
    if (std::string_view(". ,\"").find(*at) != std::string_view::npos) {
      ++at;
      continue;
    }
    std::uint32_t arc = 0;
    const auto read = std::from_chars(at, end, arc);
    if (read.ec != std::errc{}) return {};
    arcs.push_back(arc);
    at = read.ptr;
  }
  if (arcs.size() < 2) return {};
  arcs[1] += 40 * arcs[0];
  Buffer out;
  for (const std::uint64_t arc : std::span(arcs).subspan(1)) {
    for (int shift = (static_cast<int>(std::bit_width(arc)) - 1) / 7 * 7; shift > 0; shift -= 7)
      out.push_back(static_cast<std::uint8_t>(arc >> shift | kMore));
    out.push_back(arc & 0x7F);
  }
  return out;
}

Buffer Selector(std::string_view text) {
  std::string digits;
  for (const char c : text)
    if (std::isxdigit(c) != 0) digits += c;
  if (digits.size() % 2 != 0) digits.insert(0, 1, '0');
  Buffer out(digits.size() / 2);
  for (std::size_t i = 0; i < out.size(); ++i)
    std::from_chars(&digits[2 * i], &digits[2 * i] + 2, out[i], 16);
  return out;
}

}  // namespace mms
