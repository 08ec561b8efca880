// Whether a relay lives that shares its link: a converter answers for it, or the others do. One
// whose feeder is opened may have no more to tell than a dead one, but answers an interrogation. As
// one of these may get lost, a relay is dead when two in a row have brought nothing.
//
//     if (presence.tells(measurands)) ...                  // its word; it was taken for dead
//     presence.interrogated();                             // for whatever reason
//     switch (presence.passes(seconds, silence)) { ... }   // without a word
#pragma once

#include <algorithm>
#include <utility>

namespace buban103 {

// Some need a minute to begin with their states. Asked again, they would begin anew.
inline constexpr double kLongestStart = 90;  // seconds

// Some never answer one, and keep their points. Either line of a pair may have heard it.
struct Interrogable {
  bool answers = false;
};

class Presence {
 public:
  enum Step { kNothing, kAsk, kDead };

  bool tells(bool measurands) {
    const bool wasDead = std::exchange(inVain_, 0) > kMostInVain;
    if (wasDead) pause_ = 0;
    if (measurands) {
      usual_ = std::max(pause_, usual_ * 7 / 8);
      pause_ = 0;
      reports_ = true;
    }
    silent_ = 0;
    return wasDead;
  }
  // On a busy line its turn may come late.
  void interrogated() {
    if (inVain_ == 0 || (inVain_ < kMostInVain && silent_ > kLongestStart)) begin(inVain_ + 1);
  }
  // It could be heard for so many seconds more. It may say nothing for `silence` anyway.
  Step passes(double seconds, double silence) {
    silent_ += seconds;
    pause_ += seconds;
    const bool judged = inVain_ <= kMostInVain && (reports_ || inVain_ > 0);
    if (!judged || silent_ <= (inVain_ > 0 ? kLongestStart : std::max(3 * usual_, silence)))
      return kNothing;
    const Step step = inVain_ < kMostInVain ? kAsk : kDead;
    if (step == kDead) begin(kMostInVain + 1);
    return step;
  }
  void forget() { begin(0); }

 private:
  static constexpr int kMostInVain = 2;

  void begin(int inVain) {
    inVain_ = inVain;
    silent_ = 0;
    reports_ = false;
  }

  bool reports_ = false;  // its measurands came since it was interrogated
  int inVain_ = 0;        // interrogations since its last word
  double silent_ = 0;     // seconds since then, or since the last of these
  // From its measurands to the next ones, whatever it tells between them: where many are asked for
  // their states, the others' come later.
  double pause_ = 0, usual_ = 60;
};

}  // namespace buban103
