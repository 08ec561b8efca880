// What a forwarding port asks and reports about its gates, apart from passages. `index` is that of
// the gate record, and the lane one of its gates.
#pragma once

#include "drivers/gates/port.h"

namespace gates {

void AskForKey(Port& port, int index, Lane lane);     // "/gsk"; kPersonBoth uses the person exit
void RegisterGate(Port& port, int index, Lane lane);  // "/reg", of a turnstile
// "/iotugs": for how long the terminals have been silent.
void ReportGatewayStatus(Port& port, int index, Lane lane);
void PostGateStatus(Port& port, int index, Lane lane);  // "/ugs"

}  // namespace gates
