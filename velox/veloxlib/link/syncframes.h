// Messages after the sync head EB 90 EB 90 EB 90 in a stream of bytes. The tool's TCP
// link, the host link and the protection link differ only in the header behind it.
//
//     SyncFrames frames{{.header = 4, .dataLength = LengthOfHeader, .mostData = 16380}};
//     frames.append(bytes, count);
//     while (!(frame = frames.next()).empty())
//       if (!Good(frame)) frames.reject();
//
// What stands before a head is skipped. A head whose length can't be, or whose frame was
// rejected, was no head: the search goes on right behind its first byte, in the bytes
// that are here already, so a broken frame costs no good one after it.
#pragma once

#include <cstddef>
#include <span>
#include <utility>
#include <vector>

#include "base/types.h"

inline constexpr BYTE kSyncHead[6] = {0xEB, 0x90, 0xEB, 0x90, 0xEB, 0x90};

class SyncFrames {
 public:
  struct Rule {
    std::size_t header;                             // bytes between the sync head and the data
    std::size_t (*dataLength)(const BYTE* header);  // how many data bytes follow them
    std::size_t mostData;                           // a longer frame is none
    // A sync head among the data means that the frame broke off there and a new one began.
    bool headEndsFrame = false;
  };
  // A frame that next() gave up by itself.
  struct Loss {
    enum { kNone, kTooLong, kBrokenOff } why = kNone;
    std::size_t length = 0;  // that its header claimed
  };
  explicit SyncFrames(const Rule& rule);

  // Takes what fits and says how much; there is always room for a frame's remainder once
  // next() has come back empty.
  std::size_t append(const void* bytes, std::size_t count);
  std::size_t room() const;
  // Header and data of the next whole frame, without its sync head; empty when there is
  // none yet. Valid until the next call of any operation.
  std::span<const BYTE> next();
  // What the last next() left behind on its way: noise, and heads that were none; no byte of
  // a frame given out. Valid as long as its frame.
  std::span<const BYTE> skipped() const;
  void reject();
  void clear();
  // The last such frame since this was asked.
  Loss loss() { return std::exchange(loss_, Loss{}); }
  std::size_t held() const { return end_ - begin_; }

 private:
  Rule rule_;
  std::vector<BYTE> buffer_;
  std::size_t begin_ = 0;  // first byte not yet consumed
  std::size_t end_ = 0;
  std::size_t from_ = 0;  // where the last next() began
  std::size_t used_ = 0;  // end of the last frame given out; begin_ may lie before it
  std::size_t head_ = 0;  // where the last frame given out began
  bool given_ = false;
  Loss loss_;
};
