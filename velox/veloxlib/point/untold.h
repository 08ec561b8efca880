// What a unit in reserve hears is its twin's to tell. But that one may die before it has. So it
// waits here until the twin is heard to send later than it needs to tell it. When this unit takes
// over, the rest leaves, before anything newer:
//
//   if (!tells || !untold.empty()) untold.keep(event, 30);  // the twin needs 30 s
//   ...
//   for (; const SOE_DEF* event = untold.next(tells); untold.drop()) queue.put(*event);
#pragma once

#include <algorithm>
#include <cstddef>
#include <deque>
#include <iterator>
#include <utility>

#include "base/time/xtime.h"

// When this unit, in reserve, was last told by its twin that it sends, by TimeEx2(); 0: never.
inline double TwinSentAt = 0;

template <class What>
class Untold {
 public:
  bool empty() const { return waiting_.empty(); }
  std::size_t size() const { return waiting_.size(); }
  void keep(What what, double seconds) {
    forgetTold();
    if (waiting_.size() >= kMost) waiting_.pop_front();
    waiting_.push_back({std::move(what), TimeEx2() + seconds});
  }

  // `tells`: this unit does, and not its twin.
  const What* next(bool tells) {
    if (!tells || waiting_.empty()) return nullptr;
    forgetTold();
    return waiting_.empty() ? nullptr : &waiting_.front().what;
  }
  void drop() { waiting_.pop_front(); }
  void take(Untold& other) {
    std::ranges::move(other.waiting_, std::back_inserter(waiting_));
    other.waiting_.clear();
  }
  // Whoever is to take it has made no room for so long that he loses the oldest, as ever.
  bool isOverdue() const { return TimeEx2() - waiting_.front().toldBy > kLongest; }

 private:
  static constexpr std::size_t kMost = 32768;
  static constexpr double kLongest = 600;  // seconds

  struct Waiting {
    What what;
    double toldBy;  // by the twin, if it lives
  };

  void forgetTold() {
    while (!waiting_.empty() && waiting_.front().toldBy <= TwinSentAt) waiting_.pop_front();
  }

  std::deque<Waiting> waiting_;
};
