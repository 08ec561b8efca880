#include "drivers/meters/meterbus.h"

#include <algorithm>

#include "base/text/text.h"
#include "port/portqueue.h"

namespace meters {

std::int64_t atoint64i(std::string_view text) {
  constexpr std::int64_t kDigitsKept = 100'000'000'000'000'000;  // more than any address has
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  std::int64_t number = 0;
  for (const char digit : text.substr(0, text.find_first_not_of("0123456789")))
    number = number % kDigitsKept * 10 + (digit - '0');
  return negative ? -number : number;
}

void LongToBCDAddr(std::int64_t num, BYTE* bcd_save, int len) {
  ByteWriter address(bcd_save, len);
  kit::PutBcd(address, std::abs(num), len, false);
}

void CloseFrame(ByteWriter& frame, std::size_t from) {
  frame.u8(CalcAllDataLpc(frame.data() + from, static_cast<int>(frame.size() - from))).u8(kEnd);
}

bool HasGoodSum(kit::Bytes frame) {
  const int summed = static_cast<int>(frame.size()) - 2;
  return summed > 0 && CalcAllDataLpc(frame.data(), summed) == frame[summed];
}

int FrameLength(kit::Bytes held, LengthRule rule) {
  if (const int length = rule(held); length != kit::Collector::kMore) return length;
  for (kit::Bytes rest = held.subspan(1); !rest.empty(); rest = rest.subspan(1)) {
    const int length = rule(rest);
    if (length > 0 && rest[length - 1] == kEnd && HasGoodSum(rest.first(length)))
      return kit::Collector::kNoStart;
  }
  return kit::Collector::kMore;
}

void ReadCommands(int commid, Settings& items, std::span<const DWORD> table, double unit,
                  Commands& commands) {
  for (std::size_t k = 0; k < std::max<std::size_t>(commands.size(), 1); ++k) {
    const int code = items.number().number();
    if (code < 1) return items.close();
    const double period = items.number().decimal();
    if (k >= commands.size()) return;
    if (!IsWithin(commid, "command code", code, static_cast<int>(table.size()))) continue;
    commands[k].identifier = table[code - 1];
    commands[k].period.ticks = SaturatedTo<DWORD>(period * unit / 30);
  }
}

void ValueList::add(DWORD identifier, int points) {
  entries_.push_back({identifier, static_cast<int>(entries_.size()), points_, points});
  points_ += points;
}

const ValueList::Entry* ValueList::find(DWORD identifier) const {
  const auto found = std::ranges::find(entries_, identifier, &Entry::identifier);
  // Blocks of no values leave fewer points than entries.
  return found != entries_.end() && found->index < points_ ? &*found : nullptr;
}

bool Bus::open(int commid) {
  if (connection.forgetEnded(commid, collector)) round.drop();
  return SioParam[commid].OpenFlag == kPortOpen;
}

}  // namespace meters
