// What a collecting port does with a terminal's complete request.
#pragma once

#include "drivers/gates/port.h"

namespace gates {

void CPSBPortDataProcess(Port& port, const http::Message& request);
void CPSBSMZZJPortDataProcess(Port& port, const http::Message& request);

// The forwarding peer; null, after a console line, when there is none to pass requests to.
Port* CheckedPeer(const Port& port);
// Answers whether a pass record has all its members. Records are passed on without this check.
void Smzzj_inandout_cJson_to_struct(Port& port, const http::Message& request);

}  // namespace gates
