// What a port does by itself in a tick: it watches for silence, and a forwarding port whose queue
// is empty chooses its next requests.
#pragma once

#include "drivers/gates/port.h"

namespace gates {

void FindNextCommand(Port& port, double now);

}  // namespace gates
