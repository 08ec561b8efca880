// Who waits for a control. Each order is kept, with whoever gave it, until he has been told how it
// has ended: once, done or failed.
//
//     if (!Asks(port, order, asker)) return;  // before the driver hears of it
//     Ended(port, order, true);               // the driver's word, which goes to that order's asker
//
// A driver names the order that it speaks of: control, step and direction. What it needn't mind:
// - A second word on an order is ignored, and so is one on an order that nobody has given.
// - When the time of a control is over (m_iTimeOut of its port, 10 s) without a word, its asker is
//   told "failed".
// - A refused selection selects nothing, and the port is free for the next one at once.
#pragma once

#include "records/state.h"

struct ControlOrder {
  int control;    // as the port's driver counts
  int step;       // 1 or 4 select, 3 or 6 cancel, others execute
  int operation;  // 1 closes, anything else opens
};

// False, and the asker is told "failed", when too many are waiting.
bool Asks(int port, const ControlOrder& order, const PROV_YKYT_DEF& asker);
// False when nobody waits for it.
bool Ended(int port, const ControlOrder& order, bool done);
// Tells those whose time is over. On every tick of the main loop.
void ExpireControls();
