// Texts that the flavours write, and numbers as clouds send them: each cloud has some that write
// 12 and some that write "12".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/log.h"
#include "base/text/json.h"
#include "base/time/daytime.h"
#include "base/time/xtime.h"
#include "mqtt/console.h"

namespace pubsub {

// Whether a subscription, which may hold the wildcards # and +, brings what comes on the topic.
bool Covers(std::string_view subscription, std::string_view topic);

std::string Printed(const char* format, ...) __attribute__((format(printf, 1, 2)));
inline bool Contains(std::string_view text, std::string_view word) {
  return text.find(word) != std::string_view::npos;
}

// A number for a document that is only printed. It reads as Json's own does, and is written four
// times as fast, which keeps a document of 10,000 points within one turn of the loop.
Json Figure(double value);
void AppendFigure(std::string& out, double value);

std::string SecondsText(const DAY_TIME& time = LocalNow());  // 2024-03-01 08:00:00
std::string MillisText(const DAY_TIME& time = LocalNow());   // 2024-03-01 08:00:00.030
std::int64_t EpochSeconds();

// What a configured name or id is as a number, 0 when it is none. Ids may have more than ten
// digits.
std::int64_t IdNumber(std::string_view text);

// A text as it is, a number's whole part in decimal.
std::optional<std::string> TextOrNumber(JsonView member);
// The whole number that a text begins with, decimal or behind "0x".
std::optional<std::int64_t> LeadingNumber(std::string_view text);
// The values of commands. Nothing for what is missing, is no number or doesn't fit: read as 0, it
// would open a breaker.
std::optional<float> DecimalOf(JsonView member);  // 12.5 or "12.5"
std::optional<int> WholeOf(JsonView member);      // 12.7 gives 12, "0x10" gives 16

// A console line behind the time and its place.
#define PUBSUB_INFO(line) [](const char* text) { MQTT_INFO("%s\n", text); }(line)

}  // namespace pubsub
