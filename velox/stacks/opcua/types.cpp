// Values into variants and out of them, names of status codes, clocks and the console line.
#include "stacks/opcua/types.h"

#include <bit>
#include <chrono>
#include <cstdarg>
#include <cstdio>

#include "base/log.h"
#include "base/time/xtime.h"
#include "stacks/opcua/codec.h"

namespace ua {

int WidthOf(Type type) {
  constexpr int kWidths[] = {0, 1, 1, 1, 2, 2, 4, 4, 8, 8, 4, 8, 0, 8, 16, 0, 0, 0, 0, 4};
  const auto index = static_cast<std::size_t>(type);
  return index < std::size(kWidths) ? kWidths[index] : 0;
}

Variant Variant::Integer(Type type, std::int64_t value) {
  return {type, -1, Encoder().number(static_cast<std::uint64_t>(value), WidthOf(type)).take()};
}
Variant Variant::Float(float value) {
  return Integer(Type::kFloat, std::bit_cast<std::uint32_t>(value));
}
Variant Variant::Double(double value) { return {Type::kDouble, -1, Encoder().f64(value).take()}; }
Variant Variant::String(std::string_view text, Type type) {
  return {type, -1, Encoder().count(text.size()).raw(text).take()};
}
Variant Variant::Strings(const std::vector<std::string>& texts) {
  Variant array{Type::kString, static_cast<std::int32_t>(texts.size())};
  for (const std::string& text : texts) array.body += String(text).body;
  return array;
}
Variant Variant::Of(const NodeId& value) {
  return {Type::kNodeId, -1, Encoder().nodeId(value).take()};
}
Variant Variant::Of(const QualifiedName& value) {
  return {Type::kQualifiedName, -1, Encoder().name(value).take()};
}
Variant Variant::Of(const LocalizedText& value) {
  return {Type::kLocalizedText, -1, Encoder().text(value).take()};
}
Variant Variant::Of(const ExtensionObject& value) {
  return {Type::kExtensionObject, -1, Encoder().object(value).take()};
}

std::optional<bool> Variant::boolean() const {
  if (!is(Type::kBoolean)) return std::nullopt;
  return Decoder(body).boolean();
}

std::optional<double> Variant::number() const {
  if (!scalar() || type < Type::kSByte || type > Type::kDouble) return std::nullopt;
  const int unused = 64 - 8 * WidthOf(type);
  const std::uint64_t bits = Decoder(body).number(WidthOf(type));
  if (type == Type::kFloat) return std::bit_cast<float>(static_cast<std::uint32_t>(bits));
  if (type == Type::kDouble) return std::bit_cast<double>(bits);
  const bool hasSign = static_cast<int>(type) % 2 == 0;
  if (hasSign) return static_cast<double>(static_cast<std::int64_t>(bits << unused) >> unused);
  return static_cast<double>(bits);
}

double Milliseconds() {
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  return std::chrono::duration<double, std::milli>(now).count();
}

}  // namespace ua

const char* UA_StatusCode_name(ua::Status status) {
  constexpr struct {
    unsigned code;
    const char* name;
  } kNames[] = {
#define UA_NAME_STATUS(name, code) {code, #name},
      {0, "Good"}, UA_BAD_STATUSES(UA_NAME_STATUS)};
  for (const auto& known : kNames)
    if (known.code == status >> 16) return known.name;
  static thread_local char number[12];
  std::snprintf(number, sizeof number, "0x%08X", status);
  return number;
}

ua::DateTime UA_DateTime_now() {
  constexpr ua::DateTime k1970 = 116444736000000000;
  return k1970 + SaturatedTo<std::int64_t>(TimeOfDay() * 1e6) * 10;
}

void UA_Log_Stdout(ua::LogLevel level, const char* category, const char* format, ...) {
  if (level == ua::LogLevel::kDebug) return;
  constexpr const char* kLevels[] = {"debug", "info", "error", "fatal"};
  char text[512];
  va_list args;
  va_start(args, format);
  std::vsnprintf(text, sizeof text, format, args);
  va_end(args);
  char time[32];
  ConsolePrint("[%s] %s/%s\t%s\n", cur_tm_string(time), kLevels[static_cast<int>(level)], category,
               text);
}
