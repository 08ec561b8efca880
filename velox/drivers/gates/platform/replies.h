// The platform answers {"Code","Message","Content"}. What that means depends on the request: it
// may bring a key, accept a record, call for new keys, or belong to a terminal.
#pragma once

#include "drivers/gates/port.h"

namespace gates {

void RouteReply(Port& port, const Outgoing& request, int type, const http::Message& reply);

}  // namespace gates
