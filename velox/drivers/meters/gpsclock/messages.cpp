// Finds, reads and writes a message by its layout.
#include <algorithm>
#include <functional>
#include <optional>

#include "driverkit/line/checksum.h"
#include "driverkit/line/collector.h"
#include "drivers/meters/gpsclock/layouts.h"
#include "drivers/meters/meterport.h"

namespace gpsclock {
namespace {

constexpr int kMore = kit::Collector::kMore;
constexpr int kNoStart = kit::Collector::kNoStart;

// Calls use(letter, first byte, bytes) for each run of a body.
template <class Use>
void ForEachRun(std::string_view body, Use&& use) {
  for (std::size_t at = 0; at < body.size();) {
    const std::size_t end = std::min(body.find_first_not_of(body[at], at), body.size());
    use(body[at], at, end - at);
    at = end;
  }
}

// --- finding ---

bool FitsHead(std::span<const Layout> layouts, const Layout& layout, std::size_t at, BYTE byte) {
  if (layout.head[at] != '?') return layout.head[at] == byte;
  return std::ranges::any_of(layouts, [&](const Layout& other) {
    return !other.is(kWrongHead) && other.head[at] == byte;
  });
}

// The bytes that the head takes on the line.
int HeadLength(std::span<const Layout> layouts, const Layout& layout, kit::Bytes held) {
  std::size_t at = 0;
  for (std::size_t matched = 0; matched < layout.head.size(); ++at) {
    if (at == held.size()) return kMore;
    if (FitsHead(layouts, layout, matched, held[at]))
      ++matched;
    else if (matched == 0 || !layout.is(kLooseHead))
      return kNoStart;
  }
  while (layout.is(kSkipsLf) && at < held.size() && held[at] == '\n') ++at;
  return static_cast<int>(at);
}

// --- reading ---

std::optional<int> Number(Coding coding, kit::Bytes bytes) {
  int value = 0;
  for (const BYTE byte : bytes) {
    if (coding == Coding::kBinary) {
      value = value << 8 | byte;
    } else if (coding == Coding::kText) {
      if (byte < '0' || byte > '9') return std::nullopt;
      value = value * 10 + (byte - '0');
    } else {
      if (byte >> 4 > 9 || (byte & 15) > 9) return std::nullopt;
      value = value * 100 + (byte >> 4) * 10 + (byte & 15);
    }
  }
  return value;
}

void SetField(DAY_TIME& time, char letter, int value) {
  const auto byte = static_cast<BYTE>(value);
  const auto word = static_cast<WORD>(value);
  switch (letter) {  // clang-format off
    case 'Y': time.Year = word; break;
    case 'y': time.Year = word + (word < 70 ? 2000 : 1900); break;
    case 'M': time.Month = byte; break;
    case 'D': time.Day = time.MonthDay = byte; break;
    case 'h': time.Hour = byte; break;
    case 'm': time.Min = byte; break;
    case 's': time.Sec = byte; break;
    case 'f': time.mSec = word; break;
    case 'c': time.mSec = word * 10; break;
    default:  time.mSec = static_cast<WORD>(word * 65536U / 1000000); break;
  }  // clang-format on
}

// One of two clocks passes New Year first. A year that went wrong then would stay wrong.
int YearsAhead(const DAY_TIME& time, const DAY_TIME& local) {
  const auto first = [](const DAY_TIME& t) { return t.Month == 1 && t.Day == 1; };
  const auto last = [](const DAY_TIME& t) { return t.Month == 12 && t.Day == 31; };
  if (first(time) && last(local)) return 1;
  return last(time) && first(local) ? -1 : 0;
}

// One of two clocks passes midnight first, too: a time without a date belongs to the nearest day.
int DaysAhead(const DAY_TIME& time, const DAY_TIME& local) {
  constexpr int kHalfADay = 12 * 3600;
  const int ahead = SecondOfDay(time) - SecondOfDay(local);
  return ahead > kHalfADay ? -1 : ahead < -kHalfADay ? 1 : 0;
}

bool IsPossible(const DAY_TIME& time) {
  return meters::DateOf(time).ok() && time.Year >= 1970 && time.Year < 2100 && time.Hour < 24 &&
         time.Min < 60 && time.Sec < 60;
}

// --- writing ---

std::optional<int> FieldOf(const DAY_TIME& time, char letter) {
  switch (letter) {  // clang-format off
    case 'Y': case 'X': return +time.Year;
    case 'y': return time.Year % 100;
    case 'M': return time.Month;
    case 'D': return time.Day;
    case 'h': return time.Hour;
    case 'm': return time.Min;
    case 's': return time.Sec;
    case 'f': case 'u': return +time.mSec;
    case 'c': return time.mSec / 10;
    default: return std::nullopt;
  }  // clang-format on
}

void PutNumber(ByteWriter& out, Coding coding, int value, std::size_t width) {
  if (coding == Coding::kBcd) return kit::PutBcd(out, value, static_cast<int>(width));
  if (coding == Coding::kBinary) {
    out.number(value, width, true);
    return;
  }
  constexpr int kPlaces[] = {1, 10, 100, 1000};
  while (width-- > 0) out.u8(static_cast<BYTE>('0' + value / kPlaces[width] % 10));
}

}  // namespace

Found Find(std::span<const Layout> layouts, kit::Bytes held) {
  for (const Layout& layout : layouts) {
    const int head = layout.is(kNotHeard) ? kNoStart : HeadLength(layouts, layout, held);
    if (head == kNoStart) continue;
    if (head == kMore || held.size() <= layout.mark.at) return {.length = kMore};
    if ((held[layout.mark.at] & layout.mark.mask) != layout.mark.value) continue;
    std::size_t length = head + layout.length - layout.head.size();
    if (layout.is(kSentence)) {
      const auto end = std::ranges::find(held, '\n');
      if (end != held.end()) length = std::min<std::size_t>(length, end - held.begin() + 1);
    }
    if (held.size() < length) return {.length = kMore};
    return {&layout, static_cast<std::size_t>(head), static_cast<int>(length)};
  }
  return {.length = kNoStart};
}

Reading Read(const Layout& layout, kit::Bytes body, const DAY_TIME& local) {
  constexpr std::string_view kFields = "YyMDhmsfcn";
  Reading reading{.time = local, .possible = body.size() >= layout.body.size()};
  if (!reading.possible) return reading;
  DAY_TIME& time = reading.time;
  time.mSec = layout.is(kWholeSecond) ? 0 : 500;
  ForEachRun(layout.body, [&](char letter, std::size_t at, std::size_t width) {
    if (letter == 'q') reading.synchronised = body[at] == '0';
    if (kFields.find(letter) == kFields.npos) return;
    const std::optional<int> value = Number(layout.coding, body.subspan(at, width));
    if (!value) reading.possible = false;
    SetField(time, letter, value.value_or(0));
  });
  if (layout.body.find('X') != layout.body.npos)
    time.Year = static_cast<WORD>(time.Year + YearsAhead(time, local));
  reading.possible = reading.possible && IsPossible(time);
  if (reading.possible && layout.is(kUtc)) time = meters::Shifted(time, std::chrono::hours{8});
  if (reading.possible && !layout.says('D'))
    time = meters::Shifted(time, std::chrono::hours{24 * DaysAhead(time, local)});
  return reading;
}

bool HasGoodCheck(const Layout& layout, kit::Bytes message) {
  constexpr char kHex[] = "0123456789ABCDEF";
  const auto [from, at] = layout.check;
  if (at == 0) return true;
  const BYTE check = kit::Check_CalXor(message.subspan(from, at - from));
  if (layout.coding != Coding::kText) return message[at] == check;
  return message[at] == kHex[check >> 4] && message[at + 1] == kHex[check & 15];
}

void Write(ByteWriter& out, const Layout& layout, const DAY_TIME& time, BYTE headCharacter,
           int length) {
  const std::size_t start = out.size();
  if (layout.written == kByLength)
    out.u8(headCharacter);
  else
    out.bytes(layout.head.data(), layout.head.size());
  ForEachRun(layout.body, [&](char letter, std::size_t at, std::size_t width) {
    const kit::Bytes before{out.data() + start, out.size() - start};
    if (const std::optional<int> value = FieldOf(time, letter))
      PutNumber(out, layout.coding, *value, width);
    else if (letter == '!')  // over the body
      out.u8(~kit::Check_CalXor(before.last(at)));
    else if (letter == '~')  // over the message, as far as the port's length says
      out.u8(
          ~kit::Check_CalXor(before.first(std::clamp<long>(length - 1L, 0, std::ssize(before)))));
    else
      out.fill(letter == '@' ? headCharacter : letter == '_' ? 0 : letter, width);
  });
  out.fill(0, layout.length - layout.head.size() - layout.body.size());
}

}  // namespace gpsclock
