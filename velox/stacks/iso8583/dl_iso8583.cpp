/*
 * Packs, unpacks and prints messages whose fields are described by a layout table, where an
 * entry's index is the field number. Packing and unpacking both go through the table in rising
 * order. The bitmap entry writes or reads 64 presence bits, and on unpacking these decide which
 * later fields are expected. A field is an optional length followed by its value, and the packing
 * kind settles whether lengths count digits or bytes.
 */
#include "stacks/iso8583/dl_iso8583.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "base/bytes.h"

namespace {

using Packed = std::vector<std::uint8_t>;

enum Packing { ASCHEX, BINARY, ASCII, BITMAP, UNKNOWN };

Packing PackingOf(const DL_ISO8583_FIELD_DEF& def) {
  constexpr Packing fieldTypeArr[] = {ASCHEX, BINARY, ASCHEX, ASCII,  ASCII, ASCII,
                                      ASCII,  ASCII,  BINARY, BINARY, BITMAP};
  // A type outside the table maps to UNKNOWN, which makes the packing or unpacking of that field
  // fail.
  return def.fieldType < std::size(fieldTypeArr) ? fieldTypeArr[def.fieldType] : UNKNOWN;
}

// Field 2 is bit 62 and field 64 is bit 0. Fields 0 and 1 have no bit, so behind the bitmap they
// are skipped.
constexpr std::uint64_t BitOf(std::size_t field) {
  return field < 2 ? 0 : std::uint64_t{1} << (64 - field);
}

// Right-aligned in `digits` nibbles. What is no hexadecimal digit counts as 0.
void PutDigits(Packed& out, std::string_view text, std::size_t digits) {
  // The new bytes start as zeros, since the nibbles are OR-ed in from the right: "123" in four
  // digits gives 01 23. `text` must not be longer than `digits`, or it would run into bytes
  // written before.
  out.resize(out.size() + (digits + 1) / 2);
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char* at = &text[text.size() - 1 - i];
    int nibble = 0;
    std::from_chars(at, at + 1, nibble, 16);
    out[out.size() - 1 - i / 2] |= static_cast<std::uint8_t>(nibble << (i % 2 * 4));
  }
}

// The length of the field's value on the wire; nothing when a value of `size` doesn't fit.
std::optional<std::size_t> VarLen_Put(const DL_ISO8583_FIELD_DEF& def, std::size_t size,
                                      Packed& out) {
  // A fixed field always takes its full length, and the caller pads the value up to it.
  if (def.varLen == 0) return size <= def.len ? std::optional<std::size_t>(def.len) : std::nullopt;
  const std::string digits = std::to_string(size);
  if (def.varLen < 2 || def.varLen > 4 || digits.size() > def.varLen) return std::nullopt;
  // Decimal digits put into nibbles make a packed decimal length: 45 with a `varLen` of 3 becomes
  // 00 45.
  PutDigits(out, digits, def.varLen);
  return size;
}

// Three digits are written in two bytes, but read from three: the piles do the opposite.
std::size_t VarLen_Get(const DL_ISO8583_FIELD_DEF& def, ByteReader& in) {
  if (def.varLen == 0) return def.len;
  std::size_t length = 0;
  if (def.varLen == 3) {
    // The low nibble is the digit both for a character '7' and for a plain 7.
    for (const std::uint8_t digit : in.bytes(3)) length = length * 10 + (digit & 15);
  } else {
    for (const std::uint8_t pair : in.bytes((def.varLen + 1) / 2))
      length = length * 100 + std::size_t{10} * (pair >> 4) + (pair & 15);
  }
  return std::min<std::size_t>(length, def.len);
}

bool PackField(const DL_ISO8583_FIELD_DEF& def, std::string_view value, Packed& out) {
  const Packing packing = PackingOf(def);
  const auto length = VarLen_Put(def, value.size(), out);
  // The length may already stand in `out` at this point, so on failure the buffer is of no use;
  // the caller drops it whole.
  if (!length || packing == UNKNOWN) return false;
  if (packing == ASCHEX) {
    PutDigits(out, value, *length);
  } else {
    out.insert(out.end(), value.begin(), value.end());
    // Adds something to fixed fields only, as a variable one is exactly as long as its value. "AB"
    // in an ASCII field of 8 gets six spaces, a binary one zeros.
    out.resize(out.size() + *length - value.size(), packing == ASCII ? ' ' : 0);
  }
  return true;
}

// Looks at the whole message, since the bits announce fields that are packed later. The high byte
// goes first: fields 3 and 11 give 20 20 and six zero bytes.
void PackBitmap(const DL_ISO8583_MSG& msg, Packed& out) {
  std::uint64_t bits = 0;
  for (std::size_t number = 0; number < msg.field.size(); ++number)
    if (msg.field[number]) bits |= BitOf(number);
  for (int shift = 56; shift >= 0; shift -= 8)
    out.push_back(static_cast<std::uint8_t>(bits >> shift));
}

std::optional<std::string> UnpackField(const DL_ISO8583_FIELD_DEF& def, ByteReader& in) {
  const Packing packing = PackingOf(def);
  const std::size_t length = VarLen_Get(def, in);
  // The length of an ASCHEX field counts digits, two to a byte, so an odd one takes half a byte
  // more.
  const auto bytes = in.bytes(packing == ASCHEX ? (length + 1) / 2 : length);
  if (!in.ok() || packing == UNKNOWN) return std::nullopt;
  if (packing != ASCHEX) return std::string(bytes.begin(), bytes.end());
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string digits;
  for (const std::uint8_t pair : bytes) digits += {kDigits[pair >> 4], kDigits[pair & 15]};
  // An odd number of digits has a filler nibble in front: 01 23 with a length of 3 gives "123".
  return digits.substr(length % 2);
}

}  // namespace

std::optional<Packed> DL_ISO8583_MSG_Pack(const DL_ISO8583_HANDLER& layout,
                                          const DL_ISO8583_MSG& msg) {
  Packed out;
  for (std::size_t number = 0; number < layout.size(); ++number) {
    const auto& value = msg.field[number];
    if (PackingOf(layout[number]) == BITMAP) {
      PackBitmap(msg, out);
    } else if (value && !PackField(layout[number], *value, out)) {
      return std::nullopt;
    }
  }
  return out;
}

bool DL_ISO8583_MSG_Unpack(const DL_ISO8583_HANDLER& layout, std::span<const std::uint8_t> bytes,
                           DL_ISO8583_MSG& msg) {
  // Clears what an earlier message left. After a failure the fields read until then remain in it.
  msg = {};
  ByteReader in(bytes);
  std::optional<std::uint64_t> bitmap;  // the fields in front of it are always there
  for (std::size_t number = 0; number < layout.size() && in.ok() && in.left() > 0; ++number) {
    if (bitmap && (*bitmap & BitOf(number)) == 0) continue;
    if (PackingOf(layout[number]) == BITMAP) {
      bitmap = in.u64be();
      continue;
    }
    msg.field[number] = UnpackField(layout[number], in);
    if (!msg.field[number]) return false;
  }
  // Bytes left over behind the last field of the layout make the message fail.
  return in.ok() && in.left() == 0;
}

std::string DL_ISO8583_MSG_Dump(const DL_ISO8583_MSG& msg, std::string_view lineEnd) {
  const std::string end(lineEnd);
  std::string text = end + "--------------- ISO8583 MSG DUMP ---------------" + end;
  for (int number = 0; number < 64; ++number) {
    const auto& value = msg.field[number];
    if (!value) continue;
    char label[16];
    std::snprintf(label, sizeof label, "[%03d] ", number);
    // Shows a value up to its first zero byte, so the zeros that pad a binary field don't get into
    // the text.
    text += label + value->substr(0, value->find('\0')) + end;
  }
  return text + "------------------------------------------------" + end + end;
}
