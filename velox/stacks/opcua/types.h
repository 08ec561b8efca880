// OPC UA's built-in types as ordinary values: they own what they hold, and are copied and freed
// by the language. Texts are UTF-8; byte strings are std::string too. An empty text is the
// standard's null.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "stacks/opcua/status.h"

namespace ua {

// clang-format off
enum class Type : std::uint8_t {
  kNull, kBoolean, kSByte, kByte, kInt16, kUInt16, kInt32, kUInt32, kInt64, kUInt64, kFloat,
  kDouble, kString, kDateTime, kGuid, kByteString, kXmlElement, kNodeId, kExpandedNodeId,
  kStatusCode, kQualifiedName, kLocalizedText, kExtensionObject, kDataValue, kVariant,
  kDiagnosticInfo,
};
// clang-format on

using DateTime = std::int64_t;  // 100 ns since 1601; 0: none

struct NodeId {
  enum Kind : std::uint8_t { kNumeric = 2, kString = 3, kGuid = 4, kOpaque = 5 };  // as encoded

  NodeId(std::uint32_t standard = 0) : number(standard) {}
  NodeId(std::uint16_t space, std::uint32_t number) : space(space), number(number) {}
  NodeId(std::uint16_t space, std::string text, Kind kind = kString)
      : space(space), kind(kind), text(std::move(text)) {}
  bool operator==(const NodeId&) const = default;
  bool null() const { return space == 0 && number == 0 && text.empty(); }
  std::uint32_t standard() const { return space == 0 ? number : 0; }  // its number in namespace 0

  std::uint16_t space = 0;
  Kind kind = kNumeric;
  std::uint32_t number = 0;
  std::string text;  // of all other kinds
};

struct QualifiedName {
  std::uint16_t space = 0;
  std::string name;
  bool operator==(const QualifiedName&) const = default;
};

struct LocalizedText {
  std::string locale;
  std::string text;
};

// A structure, as its binary encoding.
struct ExtensionObject {
  NodeId encoding;
  std::string body;
};

// A value of any built-in type, or an array of them. It is kept as it is encoded, so all types
// are compared and passed on alike, and a number needs no allocation.
struct Variant {
  static Variant Boolean(bool value) { return Integer(Type::kBoolean, value); }
  static Variant Integer(Type type, std::int64_t value);  // also a DateTime or a status code
  static Variant Float(float value);
  static Variant Double(double value);
  static Variant String(std::string_view text, Type type = Type::kString);
  static Variant Strings(const std::vector<std::string>& texts);
  static Variant Of(const NodeId& value);
  static Variant Of(const QualifiedName& value);
  static Variant Of(const LocalizedText& value);
  static Variant Of(const ExtensionObject& value);

  bool operator==(const Variant&) const = default;
  bool scalar() const { return type != Type::kNull && length < 0; }
  bool is(Type wanted) const { return type == wanted && scalar(); }
  std::optional<bool> boolean() const;
  std::optional<double> number() const;  // of a scalar from SByte to Double

  Type type = Type::kNull;
  std::int32_t length = -1;  // of an array
  std::string body;          // the value, or the elements one after the other: for a Decoder
};

struct DataValue {
  Variant value;
  Status status = kGood;
  DateTime sourceTime = 0;
  DateTime serverTime = 0;
};

int WidthOf(Type type);  // bytes of its encoding; 0 where that depends on the value
double Milliseconds();   // of a clock that nobody sets

enum class LogLevel { kDebug, kInfo, kError, kFatal };

}  // namespace ua

inline ua::NodeId UA_NODEID_NUMERIC(std::uint16_t space, std::uint32_t number) {
  return {space, number};
}
inline ua::NodeId UA_NODEID_STRING(std::uint16_t space, std::string text) {
  return {space, std::move(text)};
}
ua::DateTime UA_DateTime_now();
// A line on the console, with its time. The category is "server", "client" or "userland". Lines
// of the debug level aren't shown.
void UA_Log_Stdout(ua::LogLevel level, const char* category, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
