#include "driverkit/line/silences.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "driverkit/line/passed.h"

namespace kit {
namespace {

constexpr double kEnough = 0.3;       // seconds
constexpr double kForgotten = 600;    // some requests never leave again
constexpr unsigned kTest = 7;         // turns, and the next one is a test
constexpr unsigned kSure = 12;        // the test was lost, and four silences have helped since
constexpr unsigned kMostTurns = 256;  // from one test to the next: another device may be there
constexpr double kSeldom = 60;        // seconds until a dead device has a silence again

}  // namespace

bool Silences::help(std::size_t request, double now) const {
  if (request == 0)
    return std::ranges::any_of(
        lost_, [](const auto& one) { return one.second.helped && one.second.turns >= kSure; });
  const auto found = lost_.find(request);
  if (found == lost_.end()) return false;
  const Lost& one = found->second;
  if (!one.helped) return one.turns >= kTest && Passed(now, one.inVain, kSeldom);
  return !std::has_single_bit(one.turns + 1) && (one.turns + 1) % kMostTurns != 0;
}

bool Silences::isOne(double now) const { return Passed(now, heard_, kEnough); }

void Silences::leaves(std::size_t request, bool teaches, double now) {
  std::erase_if(lost_, [now](const auto& one) { return Passed(now, one.second.left, kForgotten); });
  atOnce_ = !isOne(now);
  waited_ = help(request, now);
  request_ = teaches ? request : 0;
  const auto one = lost_.find(request_);
  if (one == lost_.end()) return;
  one->second.left = now;
  if (atOnce_ || waited_) ++one->second.turns;
}

void Silences::ends(bool answered, double now) {
  if (answered) heard_ = now;
  const std::size_t request = std::exchange(request_, 0);
  if (request == 0 || (!atOnce_ && !waited_)) return;
  if (atOnce_ && answered) {
    lost_.erase(request);
  } else if (Lost& one = lost_[request]; atOnce_) {
    one.left = now;
    if (lastLost_) one.turns = std::max(one.turns, kTest);
  } else if (one.helped != answered) {
    one.helped = answered;
    one.turns = kTest;
  } else if (!answered) {
    one.inVain = now;
  }
  if (atOnce_) lastLost_ = !answered;
}

double Silences::heard(double now) {
  heard_ = now;
  return waited_ ? kEnough : 0;
}

}  // namespace kit
