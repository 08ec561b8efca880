// Many devices hear nothing for 30 to 200 ms behind each answer on their line, be it their own or
// any. What always leaves right behind one is always lost. So what was lost there a few times in a
// row leaves behind a silence next. If that helps, it goes on so, but for a test now and then. If
// it doesn't, the device is dead. That may come back, so it has a silence again each minute.
#pragma once

#include <cstddef>
#include <map>

namespace kit {

class Silences {
 public:
  // Whether the request waits for one. 0: a command. That leaves once and teaches nothing, so it
  // does as the requests of its line.
  bool help(std::size_t request, double now) const;
  bool isOne(double now) const;

  // Copies teach nothing, nor does what leaves in the request's place.
  void leaves(std::size_t request, bool teaches, double now);
  void ends(bool answered, double now);
  // Something was heard, and what is on the line leaves again. Returns how long it waits.
  double heard(double now);

 private:
  // A request that wasn't answered right behind an answer since it was lost there.
  struct Lost {
    unsigned turns = 5;   // when silences help, turns 8, 16, 32 and so on do without
    bool helped = false;  // by a silence
    double inVain = 0;    // the last silence that didn't help
    double left = 0;
  };

  std::map<std::size_t, Lost> lost_;
  double heard_ = 0;
  bool lastLost_ = false;  // whatever left last right behind an answer
  // On the line.
  std::size_t request_ = 0;
  bool waited_ = false;
  bool atOnce_ = false;
};

}  // namespace kit
