#include "drivers/environment/hj212/frame.h"

#include <charconv>

#include "base/log.h"
#include "base/text/format.h"
#include "driverkit/line/checksum.h"

namespace hj212 {
namespace {

using environment::CharactersOf;
using kit::Collector;

constexpr std::size_t kHead = 6;  // ## and the length
constexpr std::size_t kTail = 6;  // the CRC, CR LF

bool IsSound(kit::Bytes frame) {
  if (frame.size() < kHead + kTail) return false;
  const char* digits = CharactersOf(frame.last(kTail)).data();
  WORD crc = 0;
  return std::from_chars(digits, digits + 4, crc, 16).ptr == digits + 4 &&
         crc == kit::Hj212CRC16(kit::BytesOf(SegmentOf(frame)));
}

int Measure(kit::Bytes held) {
  const std::string_view text = CharactersOf(held);
  if (text.size() > 1 && text[1] != '#') return Collector::kNoStart;
  if (text.size() < kHead) return Collector::kMore;
  int declared = 0;
  for (const char digit : text.substr(2, 4)) declared = declared * 10 + (digit - '0');
  if (declared > static_cast<int>(kLongestSegment)) return Collector::kNoStart;
  const std::size_t end = text.find("\r\n", kHead);
  if (end == text.npos) return Collector::kMore;
  // The line's end counts, since a peer may miscount. But a frame that was cut off must not take
  // the next one's values for its own: the CRC has only 256 values, and would let some pass.
  const int length = static_cast<int>(end + 2);
  const std::size_t next = text.rfind("##", end);
  if (next == 0) return length;
  const bool counted = length == declared + static_cast<int>(kHead + kTail);
  return counted && !IsSound(held.first(length).subspan(next)) ? length : Collector::kNoStart;
}

}  // namespace

const environment::Framing kFraming{'#', kHead + kLongestSegment + kTail, 1024, Measure, IsSound};

std::string FrameOf(std::string_view segment) {
  const WORD crc = kit::Hj212CRC16(kit::BytesOf(segment));
  ConsolePrint("wCRC=%d\n", crc);
  return Format("##%04zu", segment.size()).append(segment) + Format("%04X\r\n", crc);
}

std::string_view SegmentOf(kit::Bytes frame) {
  return CharactersOf(frame.subspan(kHead, frame.size() - kHead - kTail));
}

}  // namespace hj212
