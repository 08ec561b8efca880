#include "driverkit/points/brought.h"

#include <algorithm>

#include "driverkit/points/image.h"

namespace kit {

thread_local NotedPoints* noted = nullptr;

namespace {

// Of what is asked once in ten minutes a single reply may get lost, and the next one is on its way.
constexpr int kMostInVain = 2;

}  // namespace

bool NotedPoints::empty() const {
  return std::ranges::all_of(runs_, [](const auto& runs) { return runs.empty(); });
}

void NotedPoints::clear() {
  for (auto& runs : runs_) runs.clear();
}

void NotedPoints::markInvalid(int commid) const {
  for (const PNT_KIND kind : {PNT_AI, PNT_DI, PNT_PI})
    for (const auto& [first, end] : runs_[Place(kind)])
      MarkInvalid(commid, kind, first, end - first);
}

BroughtPoints::Storing::Storing(Request& request) : request_(request) {
  static thread_local NotedPoints room;
  room.clear();
  noted = &room;
}

// A refusal brings none.
BroughtPoints::Storing::~Storing() {
  NotedPoints& brought = *std::exchange(noted, nullptr);
  if (brought.empty()) return;
  std::swap(request_.points, brought);
  request_.tries = 0;
  request_.valid = true;
}

void BroughtPoints::asked(int commid, int request, double now, double silence) {
  Request& one = requests_[request];
  if (one.tries == 0 || now < one.since) one.since = now;
  const int inVain = one.tries++;
  if (!one.valid || inVain < kMostInVain || now - one.since <= silence) return;
  one.valid = false;
  one.points.markInvalid(commid);
}

}  // namespace kit
