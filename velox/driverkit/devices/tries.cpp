#include "driverkit/devices/tries.h"

#include <algorithm>

namespace kit {

void Tries::pass(double seconds, bool busy, double wait) {
  unanswered_ = busy ? unanswered_ + seconds : 0;
  heldUp_ &= busy || underWay();
  // Where replies name nobody, the next request waits for silence behind a try. That isn't theirs,
  // nor is the time for which one of them owes an answer beyond the usual wait.
  if (heldUp_ && busy)
    seconds_ += seconds;
  else if (unanswered_ <= wait)
    seconds_ = std::max(seconds_ - seconds, 0.0);
}

bool Tries::mayBegin(double now, int i, const DeviceWatch& watch, int answering) {
  constexpr double kForgotten = 30;  // seconds; nobody asks for it any more
  end(answering);
  if (next_ && Passed(now, next_->wanted, kForgotten)) next_.reset();
  const bool othersHaveTheLine = seconds_ > 0 && answering > 0;
  const bool isNext = !next_ || next_->device == i;
  const bool may = turns_ == 0 && (!watch.gone || (!othersHaveTheLine && isNext));
  if (!may)
    waits(now, i, watch);
  else if (isNext)
    next_.reset();
  return may;
}

void Tries::waits(double now, int i, const DeviceWatch& watch) {
  if (!next_ || watch.silentSince < next_->lastTry) next_ = {i, watch.silentSince, now};
  if (next_->device == i) next_->wanted = now;
}

void Tries::begin(int i) {
  tried_ = i;
  heldUp_ = true;
  seconds_ = 0;
}

void Tries::end(int answering) {
  if (!underWay()) return;
  tried_ = -1;
  turns_ = answering;
}

void Tries::asked() {
  if (turns_ > 0) --turns_;
}

void Tries::heard(int i) {
  unanswered_ = 0;
  if (next_ && next_->device == i) next_.reset();
  if (underWay() && tried_ != i) return;  // a late answer
  tried_ = -1;
  heldUp_ = false;
}

void Tries::nobodyWaits() {
  turns_ = 0;
  seconds_ = 0;
}

void Tries::lineCloses() {
  tried_ = -1;
  turns_ = 0;
  next_.reset();
}

}  // namespace kit
