#include "drivers/cloud/mqtt_pubsub/texts.h"

#include <algorithm>
#include <cfloat>
#include <charconv>
#include <climits>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "base/time/xtime.h"

namespace pubsub {

bool Covers(std::string_view subscription, std::string_view topic) {
  for (;;) {
    const std::size_t own = subscription.find('/'), its = topic.find('/');
    const std::string_view level = subscription.substr(0, own);
    if (level == "#") return true;
    if (level != "+" && level != topic.substr(0, its)) return false;
    if (its == topic.npos) return own == its || subscription.substr(own) == "/#";
    if (own == subscription.npos) return false;
    subscription.remove_prefix(own + 1);
    topic.remove_prefix(its + 1);
  }
}

std::string Printed(const char* format, ...) {
  va_list values;
  va_start(values, format);
  char* printed = nullptr;
  const int size = vasprintf(&printed, format, values);
  va_end(values);
  if (size < 0) return {};
  std::string text(printed, static_cast<std::size_t>(size));
  std::free(printed);
  return text;
}

// With 15 digits, or with 17 when those don't give the number back.
void AppendFigure(std::string& out, double value) {
  if (!std::isfinite(value)) {
    out += "null";
    return;
  }
  char text[32];
  const auto write = [&](int digits) {
    return std::to_chars(text, std::end(text), value, std::chars_format::general, digits).ptr;
  };
  char* end = write(15);
  double read = 0;
  std::from_chars(text, end, read);
  if (std::fabs(read - value) > std::max(std::fabs(read), std::fabs(value)) * DBL_EPSILON)
    end = write(17);
  out.append(text, end);
}

Json Figure(double value) {
  std::string text;
  AppendFigure(text, value);
  return Json::Raw(text);
}

std::string SecondsText(const DAY_TIME& t) {
  return Printed("%d-%02d-%02d %02d:%02d:%02d", t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec);
}

std::string MillisText(const DAY_TIME& time) {
  return SecondsText(time) + Printed(".%03d", time.mSec);
}

std::int64_t EpochSeconds() { return TimeMillisconds() / 1000; }

std::int64_t IdNumber(std::string_view text) { return LeadingNumber(text).value_or(0); }

std::optional<std::string> TextOrNumber(JsonView member) {
  if (const auto text = member.text()) return std::string(*text);
  if (const auto number = member.integer64()) return std::to_string(*number);
  return std::nullopt;
}

std::optional<std::int64_t> LeadingNumber(std::string_view text) {
  if (text.starts_with("0x") || text.starts_with("0X")) {
    std::uint32_t bits = 0;
    const char* end = text.data() + text.size();
    const auto read = std::from_chars(text.data() + 2, end, bits, 16);
    if (read.ec != std::errc{} || read.ptr != end) return std::nullopt;
    return static_cast<int>(bits);
  }
  const std::string digits(text);
  char* end = nullptr;
  const std::int64_t number = std::strtoll(digits.c_str(), &end, 10);
  return end == digits.c_str() ? std::nullopt : std::optional(number);
}

std::optional<float> DecimalOf(JsonView member) {
  std::optional<double> number = member.number();
  if (const auto text = member.text()) {
    const std::string digits(*text);
    char* end = nullptr;
    number = std::strtod(digits.c_str(), &end);
    if (end == digits.c_str()) return std::nullopt;
  }
  if (!number || !(std::fabs(*number) <= FLT_MAX)) return std::nullopt;
  return static_cast<float>(*number);
}

std::optional<int> WholeOf(JsonView member) {
  const auto text = member.text();
  const auto number = text ? LeadingNumber(*text) : member.integer64();
  if (!number || *number < INT_MIN || *number > INT_MAX) return std::nullopt;
  return static_cast<int>(*number);
}

}  // namespace pubsub
