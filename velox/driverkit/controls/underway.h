// Controls on their way to the devices, each from its order to the last word on it. A breaker must
// move once, and not when nobody expects it any more; and whoever gave the control must hear how it
// ended, once: from here, or from the router where no word has come. Its frames carry its mark:
//
//     if (!kit::IsInCharge(commid) || !roll.takesCommand(device, watch)) return refuse();
//     const BYTE mark = underWay.take(commid, control, now, frames);  // 0: refuse it
//     ...
//     if (!underWay.leaves(command, mark, now, roll.seemsDead(device, watch)))  // write nothing
//       underWay.frameOver(mark, false);
//     ...
//     underWay.frameOver(mark, answered);
//     underWay.end(mark);                                             // the device refuses a frame
//
// An execution isn't repeated, but its answer is awaited for as long as its repeats would take.
// What was refused or cancelled doesn't leave any more: the next step might execute what an earlier
// control has chosen. Other commands that must not leave late take a mark with an empty control.
// The tag of each frame is the kind that the driver gives to controls, which is 0 if it says none,
// and the mark.
//
// Where the frames are steps that write values, `expect` tells which, and `queued` how they leave.
// One that puts back to 0 what an earlier one has written releases a relay: it moves nothing anew,
// so it leaves behind a lost or refused step, too: there `frameOver` tells of a refusal, not `end`.
// No other does, for it might carry out what an earlier control has chosen.
//
// A release leaves once, like any step. But it is owed from the step that it undoes until its
// device takes it, or the relay's coil stays under power. What is still owed behind a control
// leaves again at once, if that has moved something or the device's next one waits. Later it does
// when the device is heard again and no control is under way, then more and more seldom. So a relay
// that is dead, or busy with moving, holds up nobody else's:
//
//     underWay.release(commid, now, [&](int device) { return watch(device).heard; });  // each tick
#pragma once

#include <array>
#include <iterator>
#include <map>
#include <span>
#include <vector>

#include "base/functionref.h"
#include "driverkit/controls/controls.h"
#include "driverkit/line/sender.h"

namespace kit {

// How long a control of that port may wait for its turn: until its asker has given it up.
double ControlLife(int commid);
// Relays confirm a control later than they answer readings: after as many answer times at most.
inline constexpr int kControlWaits = 3;
// Of what one asker repeats while the line is busy, so many wait: who raises a tap changer twice
// wants two steps.
inline constexpr int kMostAlike = 2;

class ControlsUnderWay {
 public:
  // `kind`: the first byte of its frames' tags, by which they are found while they wait.
  explicit ControlsUnderWay(BYTE kind) : kind_(kind) {}

  static constexpr int kLastMark = 255;  // and 1 is the first
  struct Entry {
    Control order;
    int device = 0;
    int frames = 0;
    int turn = 0;         // of the first one that has yet to leave or to be answered
    int moves = 0;        // frames that aren't releases
    int moved = 0;        // of these, that were taken
    bool missed = false;  // a frame, so no other may move anything
    bool held = false;    // one stayed without a word, and a gateway may yet pass it on
    // Where its frames are steps that write values: the turn of the one that releases what each has
    // switched on. A release has its own, and what needs none -1.
    std::vector<int> releasedBy = {};
    std::vector<std::vector<BYTE>> steps = {};  // as they were queued
    double left = 0;                            // the last one
    double since = 0, life = 0;                 // when it was given, and for how long it may wait
    bool dead = false;                          // its device seems so
    enum State : BYTE { kOver, kWaits, kLeaves } state = kOver;

    int release() const { return turn < std::ssize(releasedBy) ? releasedBy[turn] : -1; }
  };

  // 0, too, for what the same asker has said twice while the line is busy: he hears how these end,
  // whatever is said of this one.
  BYTE take(int commid, const Control& order, double now, int frames = 1, int device = 0);
  // False when its first frame has waited too long; the others follow that one, however late. Or
  // when this one mustn't follow a lost one. In SendNext.
  bool leaves(Command& command, BYTE mark, double now, bool seemsDead = false);
  bool releases(BYTE mark) const;               // the frame whose turn it is
  bool isAwaited(BYTE mark, double now) const;  // its asker hasn't given it up
  // The answer times that it has. What may be for a dead relay has one, for other breakers wait
  // behind it: so has a release behind a lost step.
  int waits(BYTE mark) const { return isBrief(mark) ? 1 : kControlWaits; }
  // The device was at work on something older, and only now comes to this one. Some gateways tell
  // what others have asked for, too, so it has no more time than its asker gives it. A release
  // needs none: it leaves again.
  void waitAnew(BYTE mark, double now) const;
  // One of its frames was taken, or stayed without an answer. With the last one its asker hears
  // whether all were taken that move something. True once, when it is over.
  bool frameOver(BYTE mark, bool taken);
  // Its asker hears so, and nothing of it leaves any more. True once.
  bool end(BYTE mark, bool done = false);
  void endAll();  // they have failed
  // It never got into the buffers: nobody hears of it.
  void drop(BYTE mark) { entries_[mark].state = Entry::kOver; }
  // What hasn't left yet won't, and its asker hears so. One that has begun goes on: its next step
  // may be the one that releases the relay.
  void cancel(int control);

  // Its frames are these steps. Each is told when it is queued, behind two bytes of tag of which
  // the mark is the second.
  void expect(BYTE mark, std::span<const ControlStep> steps);
  void queued(BYTE mark, Bytes step) {
    entries_[mark].steps.emplace_back(step.begin(), step.end());
  }
  // What is owed leaves again in its time. `heard` is when a device was heard last; of one that
  // nobody asks, `now`.
  void release(int commid, double now, FunctionRef<double(int device)> heard);
  // What the device's answer to `first` calls for has no more time than its order had.
  void goesOn(BYTE mark, BYTE first) { entries_[mark].since = entries_[first].since; }
  const Entry& operator[](BYTE mark) const { return entries_[mark]; }

 private:
  bool isBrief(BYTE mark) const {
    return entries_[mark].dead || (releases(mark) && entries_[mark].missed);
  }
  bool joins(const Control& order, std::span<const WORD> queue, double now);
  // The releases that a device has yet to take. They leave again as a control of their own.
  struct Owed {
    std::vector<std::vector<BYTE>> releases;
    double since = 0;  // when a step that they undo left last
    double left = 0;   // the same, or when they left again
    double rest = 0;   // seconds until they may

    void settle(Bytes step);
  };
  std::map<int, Owed>& owes() const;  // by device, whichever line of a pair has left them
  void leaveAgain(int device, Buffer buffer);

  BYTE kind_;
  BYTE last_ = kLastMark;
  int commid_ = -1;
  // When one was given up last behind a single answer time, and none has been answered since.
  double silent_ = 0;
  double lastGiven_ = 0;  // when the last order came
  std::array<Entry, kLastMark + 1> entries_{};
};

}  // namespace kit
