// ISO 8583 messages: numbered fields behind a bitmap, turned into bytes and back by a layout.
//
//     DL_ISO8583_MSG reply;
//     reply.set(0, "1021").set(39, "00");
//     const auto bytes = DL_ISO8583_MSG_Pack(layout, reply);      // nothing: a value is too long
//
//     DL_ISO8583_MSG request;
//     if (DL_ISO8583_MSG_Unpack(layout, received, request)) Use(request.field[41]);
//
// There is no secondary bitmap.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct DL_ISO8583_FIELD_DEF {
  std::uint8_t fieldType = 0;  // 0, 2 hexadecimal digits; 3 to 7 text; 1, 8, 9 bytes; 10 the bitmap
  std::uint16_t len = 0;       // digits or bytes; of a variable field, the most that is read
  std::uint8_t varLen = 0;     // digits of its length prefix; 0: the length is fixed
};

using DL_ISO8583_HANDLER = std::array<DL_ISO8583_FIELD_DEF, 64>;  // a layout

struct DL_ISO8583_MSG {
  std::array<std::optional<std::string>, 65> field;  // 0 is the type, 1 stands for the bitmap

  // A number beyond 64 sets nothing.
  DL_ISO8583_MSG& set(std::size_t number, std::string_view value) {
    if (number < field.size()) field[number] = value;
    return *this;
  }
};

std::optional<std::vector<std::uint8_t>> DL_ISO8583_MSG_Pack(const DL_ISO8583_HANDLER& layout,
                                                             const DL_ISO8583_MSG& msg);
// False when the bytes end inside a field or go on behind the last one. The fields before that
// are in the message all the same.
bool DL_ISO8583_MSG_Unpack(const DL_ISO8583_HANDLER& layout, std::span<const std::uint8_t> bytes,
                           DL_ISO8583_MSG& msg);
// For the console: a line for each field.
std::string DL_ISO8583_MSG_Dump(const DL_ISO8583_MSG& msg, std::string_view lineEnd = "\n");
