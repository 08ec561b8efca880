#include "driverkit/line/silences.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "driverkit/line/passed.h"

namespace kit {
namespace {

constexpr double kEnough = 0.3;       // seconds
constexpr double kForgotten = 600;    // some requests never leave again
constexpr double kSeldom = 60;        // seconds until a dead device has a silence again
constexpr unsigned kFirstTest = 16;   // turns
constexpr unsigned kMostTurns = 256;  // from one test to the next: another device may be there
constexpr unsigned kSure = 20;        // turns, and commands wait as the reading does

}  // namespace

bool Silences::Lost::needsSilence(double now) const {
  const unsigned next = turns + 1;
  const bool test = next % kMostTurns == 0 || (next >= kFirstTest && std::has_single_bit(next));
  return waits && !test && Passed(now, inVain, kSeldom);
}

bool Silences::help(std::size_t request, bool command, double now) const {
  const auto own = lost_.find(request), orders = lost_.find(kOrder);
  if (request != kOrder && own != lost_.end() && own->second.waits)
    return own->second.needsSilence(now);
  if (!command || std::ranges::count(hears_, request) != 0) return false;
  return (orders != lost_.end() && orders->second.needsSilence(now)) ||
         std::ranges::any_of(lost_, [](const auto& one) {
           return one.first != kOrder && one.second.helped && one.second.turns >= kSure;
         });
}

bool Silences::isOne(double now) const { return Passed(now, heard_, kEnough); }

void Silences::leaves(std::size_t request, bool command, bool teaches, double now) {
  std::erase_if(lost_, [now](const auto& one) { return Passed(now, one.second.left, kForgotten); });
  atOnce_ = !isOne(now);
  waited_ = help(request, command, now);
  request_ = teaches ? request : 0;
  command_ = command;
  const auto one = lost_.find(request_);
  if (one == lost_.end()) return;
  one->second.left = now;
  if (one->second.waits && (atOnce_ || waited_)) ++one->second.turns;
}

void Silences::ends(bool answered, double now) {
  if (answered) heard_ = now;
  const std::size_t request = std::exchange(request_, 0);
  if (request == 0) return;
  if (atOnce_) {
    const bool lastLost = std::exchange(lastLost_, !answered);
    if (answered && request == kOrder) {
      Lost& orders = lost_[kOrder];  // the next one may be for a dead device, as before
      orders = {.inVain = orders.inVain, .left = now};
      return;
    }
    if (answered) {
      if (command_ && std::ranges::count(hears_, request) == 0)
        hears_[nextHears_++ % hears_.size()] = request;
      lost_.erase(request);
      return;
    }
    // What isn't an order is tested behind its first silence: its answer may only have been lost.
    const auto [one, first] =
        lost_.try_emplace(request, Lost{.turns = request == kOrder ? 0 : kFirstTest - 2});
    one->second.waits |= request == kOrder || lastLost || !first;
    one->second.left = now;
  } else if (const auto one = lost_.find(request); one != lost_.end()) {
    one->second.helped |= answered;
    if (waited_ && !answered) one->second.inVain = now;
  }
}

double Silences::heard(double now) {
  heard_ = now;
  return waited_ ? kEnough : 0;
}

}  // namespace kit
