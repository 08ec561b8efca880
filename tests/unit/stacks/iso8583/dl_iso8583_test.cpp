/*
 * Checks packing and unpacking of ISO 8583 messages by the layout kChargingPile. Wire builds the
 * bytes of a message with one field, so each case shows just that field's coding. Packing gives
 * nothing if a value doesn't fit; unpacking reports a fault but keeps the fields read before it.
 */
#include <gtest/gtest.h>

#include "stacks/iso8583/dl_iso8583_defs_chargingpile.h"

namespace {

using namespace std::string_literals;
using iso8583::kChargingPile;

// Type 1021, the bitmap of one field, and its bytes.
std::vector<std::uint8_t> Wire(int field, const std::string& bytes) {
  std::string text = "1021" + std::string(8, 0) + bytes;
  // Fields count from one at the top bit: field 41 sets 0x80 in the sixth byte of the bitmap.
  text[4 + (field - 1) / 8] = static_cast<char>(0x80 >> (field - 1) % 8);
  return {text.begin(), text.end()};
}

TEST(Iso8583, FieldsArePackedByTheirKind) {
  const std::tuple<int, std::string, std::optional<std::string>> cases[] = {
      {41, "001", "001         "},
      {19, "7", "\0\x07"s},
      {13, "aB1", "\x0A\xB1"},
      {52, "x", "x\0\0\0\0\0\0\0"s},
      {56, "123", "\x03\x01\x23"},
      {34, std::string(142, 'c'), "\x01\x42" + std::string(142, 'c')},
      {31, std::string(100, 'c'), std::nullopt},
      {39, "000", std::nullopt},
  };
  for (const auto& [field, value, bytes] : cases) {
    const auto packed =
        DL_ISO8583_MSG_Pack(kChargingPile, DL_ISO8583_MSG().set(0, "1021").set(field, value));
    EXPECT_EQ(packed, bytes ? std::optional(Wire(field, *bytes)) : std::nullopt) << field;
  }
}

TEST(Iso8583, UnpackingKeepsWhatCameBeforeAFault) {
  // Field 34 may also have its length as three text digits. A set bit with no bytes left is no
  // fault, but a byte left over, as in 00!, is one.
  const std::tuple<int, std::string, std::optional<std::string>, bool> cases[] = {
      {19, "\0\x07"s, "007", true},       {34, "002ab", "ab", true},
      {32, "\x09no", "no", true},  // no longer than its layout allows
      {34, "999ab", std::nullopt, false}, {39, "0", std::nullopt, false},
      {39, "00!", "00", false},           {39, "", std::nullopt, true},
  };
  for (const auto& [field, bytes, value, whole] : cases) {
    DL_ISO8583_MSG message;
    EXPECT_EQ(DL_ISO8583_MSG_Unpack(kChargingPile, Wire(field, bytes), message), whole) << bytes;
    EXPECT_EQ(message.field[0], "1021");
    EXPECT_EQ(message.field[field], value) << bytes;
  }
}

}  // namespace
