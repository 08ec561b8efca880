// A terminal's request on its way to the platform: written anew, with the gateway's header lines,
// and queued on the forwarding port.
#pragma once

#include "drivers/gates/port.h"

namespace gates {

// `type` is the packet type by which the peer will know the reply; 0: the peer finds it itself. A
// terminal that has lost patience sends its request again: while the first one waits, the two are
// one, and its answer goes to the newer connection.

// A turnstile's request gets the gateway's number into its query.
void RelayKeyRequest(const Port& port, Port& peer, const http::Message& request, bool turnstile,
                     int type = 0);
// Records and pictures. They also show the peer that the terminals are there again. False for one
// that was sent again.
bool RelayPost(const Port& port, Port& peer, const http::Message& request, const char* suffix,
               int type = 0);

}  // namespace gates
