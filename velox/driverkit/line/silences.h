// Many devices hear nothing for 30 to 250 ms behind each answer on their line, be it their own or
// any. What always leaves right behind one is always lost. So what was lost there leaves behind a
// silence from then on: an order at once, and all else when it, or what left before it, was lost
// there, too. Now and then it is tested whether that is still needed. What a silence doesn't help
// is for a dead device. That may come back, so it has a silence again each minute.
#pragma once

#include <array>
#include <cstddef>
#include <map>

namespace kit {

class Silences {
 public:
  // All orders are one request: each leaves once, and the next one may be for another breaker.
  static constexpr std::size_t kOrder = 1;

  // Whether the request waits for one. An order, and a command of which nothing is known, does so
  // when orders or readings need it.
  bool help(std::size_t request, bool command, double now) const;
  bool isOne(double now) const;

  // Copies teach nothing, nor does what leaves in the request's place.
  void leaves(std::size_t request, bool command, bool teaches, double now);
  void ends(bool answered, double now);
  // Something was heard, and what is on the line leaves again. Returns how long it waits.
  double heard(double now);

 private:
  // A request that wasn't answered right behind an answer since it was lost there.
  struct Lost {
    bool waits = false;
    bool helped = false;  // by a silence
    double inVain = 0;    // the last silence that didn't help
    unsigned turns = 0;   // 16, 32, 64 and so on are tests
    double left = 0;

    bool needsSilence(double now) const;
  };

  std::map<std::size_t, Lost> lost_;
  // Commands that were answered right behind an answer, but no orders.
  std::array<std::size_t, 256> hears_{};
  std::size_t nextHears_ = 0;
  double heard_ = 0;
  bool lastLost_ = false;  // whatever left last right behind an answer
  // On the line.
  std::size_t request_ = 0;
  bool command_ = false;
  bool waited_ = false;
  bool atOnce_ = false;
};

}  // namespace kit
