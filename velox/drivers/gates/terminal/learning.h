// Terminals know their numbers better than the configuration does. What they say when they register
// or ask for a key replaces what the port, and its forwarding peer, have for their first gate.
#pragma once

#include "drivers/gates/port.h"

namespace gates {

enum class Occasion { kRegistration, kKeyRequest };

// `peer` is null where there is no platform.
void Learn(Port& port, Port* peer, const http::Message& request, Occasion occasion, Lane lane);
// From a pass record: the entry gate's number, or that the two gates were taken for each other.
void CheckPersonDirection(Port& port, const http::Message& request);

}  // namespace gates
