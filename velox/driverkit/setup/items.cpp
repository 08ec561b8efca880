/*
 * Walks comma-separated text and turns its items into numbers. Each next() cuts one item off the
 * front of rest_ as a view, so the walked text must outlive the items. more_ tells an empty item
 * from none at all, and atEnd() is asked anew before each item, because freeText() can change
 * midway what "end" means.
 */
#include "driverkit/setup/items.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>

#include "base/text/text.h"

namespace kit {
namespace {

constexpr std::string_view kEnd = "end";

// The number readers want a terminated text; no number is longer than this.
struct Terminated {
  char text[64];
  explicit Terminated(std::string_view from) {
    const std::size_t n = std::min(from.size(), sizeof text - 1);
    std::memcpy(text, from.data(), n);
    text[n] = 0;
  }
};

}  // namespace

std::string_view Trimmed(std::string_view text) {
  constexpr std::string_view kBlanks = " \t";
  // In text of blanks alone both searches give npos: min() makes it the size here, and npos + 1 is
  // 0 below, so the result is empty.
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

int Item::number(int whenEmpty) const {
  if (text.empty()) return present ? whenEmpty : 0;
  return std::max(ATOI(Terminated(text).text), -INT_MAX);  // one more than the least, for "- 1"
}

int Item::digits(int whenEmpty) const {
  if (text.empty()) return present ? whenEmpty : 0;
  // Base 10 reads "0x10" as 0. The clamp keeps the cast in range where long is wider than int.
  const long value = std::strtol(Terminated(text).text, nullptr, 10);
  return static_cast<int>(std::clamp<long>(value, INT_MIN, INT_MAX));
}

double Item::decimal(double whenEmpty) const {
  if (text.empty()) return present ? whenEmpty : 0;
  return std::strtod(Terminated(text).text, nullptr);
}

Items Items::Protocol(const char* text, int len) {
  Items items(text == nullptr || len <= 0 ? std::string_view{}
                                          : std::string_view{text, ::strnlen(text, len)});
  // The name goes before the end rule is set, so even a name of "end" doesn't stop the walk.
  items.next();
  items.end_ = End::kWord;
  return items;
}

bool Items::atEnd() const {
  if (end_ == End::kNone || !rest_.starts_with(kEnd)) return false;
  const std::string_view behind = rest_.substr(kEnd.size());
  // At "end,1" a kWord walk stops and a kLast walk goes on; "end" and "end," stop both, "ending"
  // neither.
  return behind.empty() || (behind.front() == ',' && (end_ == End::kWord || behind.size() == 1));
}

bool Items::more() const { return more_ && !atEnd(); }

Item Items::next() {
  if (!more()) {
    more_ = false;
    return {};
  }
  const std::size_t comma = rest_.find(',');
  Item item{rest_.substr(0, comma), true, comma == std::string_view::npos};
  if (trims_) item.text = Trimmed(item.text);
  more_ = !item.last;
  // Behind a comma more_ stays set even when rest_ is empty: "a," gives "a" and then one present,
  // empty item.
  rest_ = item.last ? std::string_view{} : rest_.substr(comma + 1);
  return item;
}

void Items::skip(int items) {
  while (items-- > 0 && next()) {
  }
}

}  // namespace kit
