// A terminal's request on its way to the platform: written anew, with the gateway's header lines,
// and queued on the forwarding port.
#pragma once

#include "drivers/gates/port.h"

namespace gates {

// A turnstile's request gets the gateway's number into its query.
void RelayKeyRequest(const Port& port, Port& peer, const http::Message& request, bool turnstile);
// Records and pictures. They also show the peer that the terminals are there again.
void RelayPost(const Port& port, Port& peer, const http::Message& request, const char* suffix);

}  // namespace gates
