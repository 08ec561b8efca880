#include "driverkit/line/lineecho.h"

#include <algorithm>
#include <utility>

#include "driverkit/line/collector.h"
#include "driverkit/line/frame.h"

namespace kit {
namespace {

// Behind a silent link all copies come at once, half a minute's of a port that waits 50 ms for each
// answer.
constexpr std::size_t kMostSent = 1000;
// One copy may be spoilt, or come behind a late answer. Behind so many answers the converter is
// another one.
constexpr int kPlain = 3;
constexpr int kSure = 10;  // copies

}  // namespace

void LineEcho::left(Bytes frame, bool tells) {
  if (!echoes_) {
    if (!tells) return;  // the other end may say the same
    sent_.clear();
  }
  if (sent_.size() == kMostSent) sent_.erase(sent_.begin());
  sent_.push_back({{frame.begin(), frame.end()}, tells});
  awaits_ = true;
}

int LineEcho::length(Bytes held, int theirs) const {
  bool begun = false;
  for (const Sent& one : sent_) {
    const std::size_t size = std::min(held.size(), one.frame.size());
    if (!std::ranges::equal(held.first(size), Bytes(one.frame).first(size))) continue;
    if (size == one.frame.size()) return static_cast<int>(size);
    begun = true;
  }
  const bool whole = theirs > 0 && theirs <= std::ssize(held) && IsSealed(held.first(theirs));
  return begun && !whole ? Collector::kMore : theirs;
}

bool LineEcho::isOwn(Bytes frame) {
  const auto own = std::ranges::find_if(
      sent_, [&](const Sent& one) { return std::ranges::equal(one.frame, frame); });
  if (own == sent_.end()) {
    if (isDue() && sent_.back().tells && ++without_ == kPlain) {
      echoes_ = false;
      sent_.clear();
    }
    return false;
  }
  if (own->tells) {
    echoes_ = true;
    without_ = 0;
  }
  sent_.erase(sent_.begin(), own + 1);
  awaits_ = false;
  copies_ = std::min(copies_ + 1, kSure);
  return true;
}

bool LineEcho::isSpoilt() {
  if (!std::exchange(awaits_, false)) return false;
  const bool spoilt = copies_ > kPlain;
  copies_ = std::max(copies_ - kPlain, 0);
  return spoilt;
}

}  // namespace kit
