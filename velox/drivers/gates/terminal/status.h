// "/ugs": a gate's signed status, the one request whose signature the gateway checks itself.
#pragma once

#include <string>

#include "drivers/gates/port.h"

namespace gates {

// The values are CPSBANDSMZZJ's error codes.
enum class Verdict { kBelieved = 0, kMalformed = 1, kForged = 4 };

// Only a status that is believed is stored. That of an unknown gate counts as forged.
Verdict TakeDeviceStatus(Port& port, const http::Message& request, std::string& gateNo);

}  // namespace gates
