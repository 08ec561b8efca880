// Finds frames that have no start mark of their own, as those of Modbus RTU.
//
//     finder.feed(buf, len,
//                 [](Bytes held) { return held.size() < 3 ? kMore : held[2] + 5; },
//                 [](Bytes frame) { return Judged(IsSealed(frame)); },
//                 [&](Bytes frame) { Use(frame); }, [&](Bytes bad) { Count(bad); });
//
// On such a line noise passes for the start of a long frame, and would hold up the good ones behind
// it. So a frame that has begun is given up when a whole one with a good check lies inside it.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "driverkit/line/collector.h"

namespace kit {

inline constexpr int kMore = Collector::kMore;
inline constexpr int kNoStart = Collector::kNoStart;

// kUnchecked: nothing in it proves it a frame. It isn't believed inside another one.
enum class Check { kBad, kGood, kUnchecked };
inline Check Judged(bool good) { return good ? Check::kGood : Check::kBad; }

class FrameFinder {
 public:
  explicit FrameFinder(std::size_t longest) : bytes_(longest), longest_(longest) {}

  void reset() {
    bytes_.reset();
    spoilt_ = 0;
    hunting_ = false;
  }
  // Forgets the bytes and the commands of a connection that has ended.
  void forgetEnded(int commid) {
    if (connection_.forgetEnded(commid, bytes_)) reset();
  }
  std::size_t size() const { return bytes_.size(); }
  bool hunting() const { return hunting_; }  // bytes were dropped since the last frame
  Bytes noise() const { return noise_; }     // what the last feed dropped outside bad frames

  // Where any byte may start a frame, chance finds one inside a long frame that is still coming.
  // Such a driver doesn't look inside until the line is quiet, and then feeds what is held again.
  void lookInside(bool look) { looksInside_ = look; }
  std::vector<BYTE> takeHeld() {
    if (size() == 0) held_.clear();
    bytes_.reset();
    return std::exchange(held_, {});
  }

  template <class Length, class Judge, class Use, class Bad>
  void feed(const BYTE* data, int len, Length&& lengthOf, Judge&& judge, Use&& use, Bad&& bad) {
    const auto whole = [&](Bytes held) {
      const int length = lengthOf(held);
      if (length > static_cast<int>(longest_)) return kNoStart;
      return length > static_cast<int>(held.size()) ? kMore : length;
    };
    const auto measure = [&](Bytes held) {
      int length = whole(held);
      if (!looksInside_ && length == kMore) held_.assign(held.begin(), held.end());
      for (std::size_t at = 1; looksInside_ && length == kMore && at < held.size(); ++at) {
        const int inner = whole(held.subspan(at));
        if (inner > 0 && judge(held.subspan(at, inner)) == Check::kGood) length = kNoStart;
      }
      if (length == kNoStart && spoilt_ == 0) noise_.push_back(held[0]);
      if (length == kNoStart) drop();
      return length;
    };
    noise_.clear();
    bytes_.feed(data, len, measure, [&](Bytes frame) {
      const Check check = judge(frame);
      if (check == Check::kGood || (check == Check::kUnchecked && spoilt_ == 0)) {
        spoilt_ = 0;
        hunting_ = false;
        use(frame);
        return Collector::kGood;
      }
      if (spoilt_ == 0) {
        spoilt_ = frame.size();
        bad(frame);
      }
      drop();
      return Collector::kBad;
    });
  }

 private:
  void drop() {
    spoilt_ -= std::min<std::size_t>(spoilt_, 1);
    hunting_ = true;
  }

  Collector bytes_;
  Connection connection_;
  std::size_t longest_;
  std::size_t spoilt_ = 0;  // bytes of a bad frame that are still to be looked through
  bool hunting_ = false;
  bool looksInside_ = true;
  std::vector<BYTE> noise_, held_;
};

}  // namespace kit
