// What a gate-relay port is told at the start.
#pragma once

#include "drivers/gates/port.h"

namespace gates {

void ReadProtocolText(Port& port, const char* text, int len);
// The key that a collecting port hands to turnstiles where no platform does.
void ReadDefaultKey(Port& port);

}  // namespace gates
