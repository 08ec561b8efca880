// Assembles frames from the bytes of a line, in whatever pieces they come, and finds the next
// good frame by itself after a bad one.
//
//     kit::Collector collector{260};
//
//     collector.feed(buf, len,
//         [&](kit::Bytes held) -> int {                 // how long is the frame that starts here?
//           if (held[0] != address) return kit::Collector::kNoStart;
//           return held.size() < 3 ? kit::Collector::kMore : held[2] + 5;
//         },
//         [&](kit::Bytes frame) {                       // is it whole? then use it
//           if (!GoodCheck(frame)) return kit::Collector::kBad;
//           process(frame);
//           return kit::Collector::kGood;
//         });
//
// After a bad frame only its first byte is dropped, so a good frame that began inside it is
// still found. Nothing is held beyond the size given at the start.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>

#include "base/types.h"
#include "driverkit/line/values.h"

namespace kit {

class Collector {
 public:
  // What the length rule answers beside a length above 0.
  enum Length : int {
    kMore = 0,      // not yet to be told
    kNoStart = -1,  // no frame starts with this byte
    kDropAll = -2,  // nothing in this piece can be trusted: wait for the next one
  };
  enum Verdict {
    kGood,    // used, or somebody else's: the next frame starts behind it
    kBad,     // look again, one byte further
    kLonger,  // may still become good with the next byte
  };

  explicit Collector(std::size_t longest)
      : room_(2 * std::max<std::size_t>(longest, 1)),
        longest_(room_ / 2),
        held_(std::make_unique<BYTE[]>(room_)) {}

  // Forgets a frame that has begun; a master does so before each request. Allowed while a
  // frame is being used.
  void reset() {
    begin_ = end_ = want_ = 0;
    ++resets_;
  }
  std::size_t size() const { return end_ - begin_; }  // bytes of a frame that has begun

  template <class Measure, class Accept>
  void feed(const BYTE* data, int len, Measure&& measure, Accept&& accept) {
    while (len > 0) {
      if (begin_ != 0) {
        std::memmove(held_.get(), held_.get() + begin_, size());
        end_ -= begin_;
        begin_ = 0;
      }
      const std::size_t part = std::min<std::size_t>(len, room_ - end_);
      std::memcpy(held_.get() + end_, data, part);
      end_ += part;
      data += part;
      len -= static_cast<int>(part);
      if (!scan(measure, accept)) return;
    }
  }

 private:
  // False when the rest of the piece is to be dropped.
  template <class Measure, class Accept>
  bool scan(Measure& measure, Accept& accept) {
    while (begin_ < end_) {
      const Bytes held{held_.get() + begin_, size()};
      if (want_ == 0) {
        const int length = measure(held);
        if (length == kDropAll) {
          begin_ = end_ = 0;
          return false;
        }
        if (length == kMore && held.size() < longest_) break;
        if (length <= 0 || static_cast<std::size_t>(length) > longest_) {
          ++begin_;
          continue;
        }
        want_ = length;
      }
      if (held.size() < want_) break;
      const unsigned resets = resets_;
      const Verdict verdict = accept(held.first(want_));
      if (resets != resets_) return true;
      if (verdict == kLonger && want_ < longest_) {
        ++want_;
        continue;
      }
      begin_ += verdict == kGood ? want_ : 1;
      want_ = 0;
    }
    return true;
  }

  std::size_t room_;
  std::size_t longest_;
  std::unique_ptr<BYTE[]> held_;
  std::size_t begin_ = 0;
  std::size_t end_ = 0;
  std::size_t want_ = 0;
  unsigned resets_ = 0;
};

// What is held for a connection isn't for the next one: half a request would be completed by
// another master, and a control would move a breaker long after it was given.
class Connection {
 public:
  // To be called before anything else is done for the port. True when it is closed or has another
  // connection than at the last call: the bytes and commands of the ended one are dropped.
  bool forgetEnded(int commid, Collector& bytes);

 private:
  unsigned ended_ = 0;
};

// The port's books: a frame came in good order (the line lives), or with a wrong check. Good ones
// are shown to whoever watches the port.
void CountGoodFrame(int commid, Bytes shown = {});
void CountBadFrame(int commid, int len);

}  // namespace kit
