// For masters whose replies don't say what they answer. Each queued request carries its errand in
// front of its frame, so the request on the line knows its device and who waits for it, whatever
// has been queued since.
//
//     protection::Queue(commid, kit::kCommand, {.device = 2, .control = control}, frame);
//
//     protection::SendErrands(commid, now, [&](const Errand& errand, kit::Bytes frame) {
//       port.asked = errand;
//       return true;                                  // false drops it
//     });
#pragma once

#include "base/functionref.h"
#include "driverkit/controls/underway.h"

namespace protection {

struct Errand {
  int device = -1;       // from 0; -1: all, or nobody
  int kind = 0;          // the driver's own
  int item = 0;          // the driver's own
  kit::Control control;  // point 0: it is none
  double queued = 0;

  // Nobody expects it any more. A control is over with its port's time-out.
  bool stale(int commid, double now) const;
};

// False when there is no room. `pause`: ms that the line rests after the frame.
bool Queue(int commid, kit::Buffer buffer, Errand errand, kit::Bytes frame, WORD pause = 0);

// One tick of the sender. A control that has waited too long, or gets no answer, is refused; an
// execution leaves once. `timedOut` hears of each wait that ran out, and whether it was the last.
void SendErrands(int commid, double now, FunctionRef<bool(const Errand&, kit::Bytes frame)> leaves,
                 FunctionRef<void(bool last)> timedOut = {});

// With the control's own step: 3 refuses a closing, 4 an opening.
void Refuse(int commid, const kit::Control& control);

}  // namespace protection
