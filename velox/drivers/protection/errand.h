// For masters whose replies don't say what they answer. Each queued request carries its errand in
// front of its frame, so the request on the line knows its device and who waits for it, whatever
// has been queued since.
//
//     protection::Queue(commid, kit::kPoll, {.device = 2}, frame);
//     protection::GiveControl(commid, port.controls, {.device = 2, .control = control},
//                             [&](const Errand& errand) {
//                               return protection::Queue(commid, kit::kCommand, errand, frame);
//                             });
//
//     protection::SendErrands(commid, now, port.controls, [&](const Errand& errand, auto&) {
//       port.asked = errand;
//       return true;                                  // false drops it
//     });
//     ...
//     port.controls.end(port.asked.mark, done);         // its answer
#pragma once

#include "base/functionref.h"
#include "driverkit/controls/underway.h"

namespace protection {

inline constexpr BYTE kErrand = 0;  // what controls under way know its frames by

struct Errand {
  int device = -1;       // from 0; -1: all, or nobody
  int kind = 0;          // the driver's own
  int item = 0;          // the driver's own
  kit::Control control;  // point 0: it is none
  BYTE mark = 0;         // the control's, among those under way
  BYTE unit = 0;         // of the device; the driver's own
  double queued = 0;

  bool stale(double now) const;  // nobody expects it any more
};

// False when there is no room. `pause`: ms that the line rests after the frame.
bool Queue(int commid, kit::Buffer buffer, Errand errand, kit::Bytes frame, WORD pause = 0);

// False when it is to be refused.
bool GiveControl(int commid, kit::ControlsUnderWay& controls, Errand errand,
                 FunctionRef<bool(const Errand&)> queue);

// One tick of the sender. A control that has waited too long, gets no answer or loses its line is
// refused; an execution leaves once. `timedOut` hears of each wait that ran out, and whether it was
// the last.
void SendErrands(int commid, double now, kit::ControlsUnderWay& controls,
                 FunctionRef<bool(const Errand&, kit::Command&)> leaves,
                 FunctionRef<void(bool last)> timedOut = {});

}  // namespace protection
