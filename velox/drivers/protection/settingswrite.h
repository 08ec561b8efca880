// A host's write of settings to a relay that speaks IEC 60870-5-103, in as many frames as it takes.
// The relay confirms each of them. Then it executes them all or, after a refusal, none.
//
//     device.write.prepare(frames);                    // they are queued
//     switch (device.write.answered(asdu)) {           // or lost(), when a frame got no answer
//       case SettingsWrite::kExecute: ...              // all are confirmed: queue the executions,
//         device.write.execute(executions);            // which are awaited in the same way
//       case SettingsWrite::kAbort: ...                // the relay forgets what it has taken
//       case SettingsWrite::kDone: ...
//       case SettingsWrite::kFailed: ...               // part of it may have been executed
//     }
//
// Whatever fails, the relay is told to forget what it has taken: it would execute that with the
// next write. When it hasn't answered that, isHeld() says so, and it is told once more ahead of
// that one. A relay that has answered it the last time must do so again, or that write fails, too:
// it has perhaps not heard it.
//
// Some relays keep a control that is selected in the same place, and would operate it with the
// write. So none is selected while a write is under way, and isHeld() is true behind a selection,
// too, until its control has been carried out or cancelled. Both lines of a pair know of that:
//
//     device.write = {commid, device.index};
//     if (selects && !device.write.mayBegin()) return refuse();
//     ...
//     device.write.controls(control.point, mark, selects);     // queued
//     device.write.controlled(*answer);
//
// A relay that is slower than the answer time answers a frame as often as it was repeated. Only its
// first answer counts, or the second one would pass for the next frame's.
#pragma once

#include <vector>

#include "driverkit/line/sender.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/protection/controlorders.h"
#include "drivers/protection/selected.h"
#include "stacks/iec103/asdu.h"

namespace protection {

// A host's number as generic data of that type hold it: all but reals lose its fraction.
double SettingFor(BYTE type, float value);

class SettingsWrite {
 public:
  enum Next { kWait, kExecute, kAbort, kDone, kFailed };

  SettingsWrite() = default;
  SettingsWrite(int commid, int device) : commid_(commid), device_(device) {}

  void prepare(std::vector<iec103::Octets> frames);
  // None: the confirmation was the execution.
  Next execute(std::vector<iec103::Octets> frames);
  Next answered(const iec103::Asdu& answer);
  Next lost(const iec103::Asdu& frame);          // it has left in vain, or won't leave
  bool awaits(const iec103::Asdu& frame) const;  // this one's answer
  // Its host doesn't want it any more. What is being executed goes on.
  void giveUp() { refused_ |= !executes_; }
  void breakOff();  // nobody waits for its answers any more
  // The relay will be told to. A control that is selected from now on isn't forgotten with that.
  void forgets();

  void controls(int control, BYTE mark, bool selects) {
    held().controls.ordered(control, mark, selects);
  }
  void controlled(const ControlOrders::Answer& answer);
  bool isSelected() const;  // a control, whose execution may still come
  // Where a switch of the setting group waits, behind what the relay is to forget: among the
  // controls, or a breaker that is selected meanwhile would overtake it, and be forgotten or
  // operated. But a missing relay would hold those up, and a write that is under way goes before.
  kit::Buffer bufferOfSwitch(bool missing) const {
    return mayBegin() && !missing ? kit::kCommand : kit::kPoll;
  }

  bool underWay() const { return !frames_.empty(); }  // over this line
  bool mayBegin() const { return held().settings != Held::kUnderWay; }
  bool executes() const { return executes_; }
  bool isHeld() const { return held().settings != Held::kNone || held().controls.any(); }
  BYTE group() const { return group_; }  // of the settings
  // The relay's confirmations, in the order of their frames.
  const std::vector<iec103::Octets>& confirmations() const { return confirmations_; }

 private:
  // What the relay has perhaps, whichever line has brought it there.
  struct Held {
    enum { kNone, kLeft, kUnderWay } settings = kNone;
    SelectedControls controls;
    bool answersForget = false;  // it has answered the last one
  };
  Held& held() const { return kit::OfPair<Held>(commid_, device_); }

  struct Frame {
    iec103::Octets asdu;
    bool answered = false;
  };
  Next pass(Frame& frame, bool refused);
  std::vector<Frame>::const_iterator find(const iec103::Asdu& frame) const;

  int commid_ = 0;
  int device_ = 0;
  std::vector<Frame> frames_;
  std::vector<iec103::Octets> confirmations_;
  BYTE group_ = 0;
  bool executes_ = false;
  bool refused_ = false;
  bool forgets_ = false;  // it has yet to say so
};

}  // namespace protection
