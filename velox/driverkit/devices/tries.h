// Whose try is next. A device that doesn't answer takes the line for a whole wait, and for its
// repeats. So behind each try those that answer come first:
//
//  1. Each of them has a turn.
//  2. Together they have the line for as long as the try held it up.
//  3. Then the one is tried whose last try was the longest ago.
//
// One that answered until now may have missed a frame or two: its first try waits for 1 alone.
//
// The roll call (rollcall.h) says what happens on the line, and how many devices answer. `DNP3.0`
// and `BUBAN103` keep 1 alone, in schedules of their own.
#pragma once

#include <optional>

#include "driverkit/devices/watch.h"

namespace kit {

class Tries {
 public:
  // On each tick. `wait`: for an answer.
  void pass(double seconds, bool busy, double wait);
  // For a device that doesn't answer and has rested, while no answer is awaited.
  bool mayBegin(double now, int i, const DeviceWatch& watch, int answering);
  void begin(int i);
  void end(int answering);  // another request is about to leave
  bool underWay() const { return tried_ >= 0; }

  void asked();  // one of those that answer
  void heard(int i);
  void nobodyWaits();  // those that answer have nothing to be asked
  void lineCloses();

 private:
  struct Next {
    int device;
    double lastTry;
    double wanted;  // when it had to wait last
  };
  void waits(double now, int i, const DeviceWatch& watch);

  int tried_ = -1;            // whose try is under way
  int turns_ = 0;             // 1: that those that answer have yet to get
  double seconds_ = 0;        // 2: likewise
  std::optional<Next> next_;  // 3: of those that had to wait
  bool heldUp_ = false;       // by the last try, until another answer comes or is given up
  double unanswered_ = 0;     // seconds since the last answer, while the line was busy
};

}  // namespace kit
