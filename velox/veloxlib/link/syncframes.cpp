#include "link/syncframes.h"

#include <algorithm>
#include <cstring>
#include <string_view>

SyncFrames::SyncFrames(const Rule& rule)
    : rule_(rule), buffer_(2 * (sizeof kSyncHead + rule.header + rule.mostData)) {}

std::size_t SyncFrames::room() const { return buffer_.size() - (end_ - begin_); }

std::size_t SyncFrames::append(const void* bytes, std::size_t count) {
  given_ = false;
  count = std::min(count, room());
  if (buffer_.size() - end_ < count) {
    std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
  }
  if (count != 0) std::memcpy(buffer_.data() + end_, bytes, count);
  end_ += count;
  return count;
}

std::span<const BYTE> SyncFrames::next() {
  given_ = false;
  const std::string_view head(reinterpret_cast<const char*>(kSyncHead), sizeof kSyncHead);
  for (;;) {
    const std::string_view held(reinterpret_cast<const char*>(buffer_.data()) + begin_,
                                end_ - begin_);
    const std::size_t at = held.find(head);
    if (at == held.npos) {
      // The last bytes may be the start of a head.
      begin_ = end_ - std::min(held.size(), head.size() - 1);
      return {};
    }
    begin_ += at;
    const std::size_t have = end_ - begin_;
    const std::size_t front = head.size() + rule_.header;
    if (have < front) return {};
    const std::size_t length = rule_.dataLength(buffer_.data() + begin_ + head.size());
    if (length > rule_.mostData) {
      ++begin_;
      continue;
    }
    if (have < front + length) return {};
    head_ = begin_;
    begin_ += front + length;
    given_ = true;
    return {buffer_.data() + head_ + head.size(), rule_.header + length};
  }
}

void SyncFrames::reject() {
  if (given_) begin_ = head_ + 1;
  given_ = false;
}

void SyncFrames::clear() {
  begin_ = end_ = 0;
  given_ = false;
}
