#include "link/syncframes.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

const std::string_view kHead(reinterpret_cast<const char*>(kSyncHead), sizeof kSyncHead);

// Where another frame begins inside a frame of `size` bytes, or 0. One that ends with a head,
// or in front of one, is whole; of that one only the start may be here.
std::size_t BreakOf(std::string_view frame, std::size_t size) {
  const std::size_t next = frame.find(kHead, 1);
  if (next >= size || next + kHead.size() == size) return 0;
  const bool isWhole =
      next + kHead.size() > size && kHead.starts_with(frame.substr(size, kHead.size()));
  return isWhole ? 0 : next;
}

// How many of the last bytes may be the start of a head.
std::size_t StartOfHead(std::string_view bytes) {
  std::size_t count = kHead.size() - 1;
  while (!bytes.ends_with(kHead.substr(0, count))) --count;
  return count;
}

}  // namespace

SyncFrames::SyncFrames(const Rule& rule)
    : rule_(rule), buffer_(2 * (sizeof kSyncHead + rule.header + rule.mostData)) {}

std::size_t SyncFrames::room() const { return buffer_.size() - (end_ - begin_); }

std::size_t SyncFrames::append(const void* bytes, std::size_t count) {
  given_ = false;
  count = std::min(count, room());
  if (buffer_.size() - end_ < count) {
    std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
    end_ -= begin_;
    used_ -= std::min(used_, begin_);
    begin_ = 0;
  }
  if (count != 0) std::memcpy(buffer_.data() + end_, bytes, count);
  end_ += count;
  from_ = begin_;
  return count;
}

std::span<const BYTE> SyncFrames::next() {
  given_ = false;
  from_ = std::max(begin_, used_);
  for (;;) {
    const std::string_view held(reinterpret_cast<const char*>(buffer_.data()) + begin_,
                                end_ - begin_);
    const std::size_t at = held.find(kHead);
    if (at == held.npos) {
      // The last bytes may be the start of a head.
      begin_ = end_ - std::min(held.size(), kHead.size() - 1);
      return {};
    }
    begin_ += at;
    const std::size_t have = end_ - begin_;
    const std::size_t front = kHead.size() + rule_.header;
    if (have < front) return {};
    const std::size_t length = rule_.dataLength(buffer_.data() + begin_ + kHead.size());
    if (length > rule_.mostData) {
      loss_ = {Loss::kTooLong, length};
      ++begin_;
      continue;
    }
    const std::size_t next =
        rule_.headEndsFrame ? BreakOf(held.substr(at), front + length) : std::size_t{0};
    if (next != 0) {
      loss_ = {Loss::kBrokenOff, length};
      begin_ += next;
      continue;
    }
    if (have < front + length) return {};
    head_ = begin_;
    begin_ += front + length;
    used_ = begin_;
    // A frame that broke off shortly before its end has swallowed the start of the next head.
    if (rule_.headEndsFrame) begin_ -= StartOfHead(held.substr(at + front, length));
    given_ = true;
    return {buffer_.data() + head_ + kHead.size(), rule_.header + length};
  }
}

std::span<const BYTE> SyncFrames::skipped() const {
  const std::size_t to = std::max(given_ ? head_ : begin_, from_);
  return {buffer_.data() + from_, to - from_};
}

void SyncFrames::reject() {
  if (given_) begin_ = used_ = head_ + 1;
  given_ = false;
}

void SyncFrames::clear() {
  begin_ = end_ = from_ = used_ = 0;
  given_ = false;
}
