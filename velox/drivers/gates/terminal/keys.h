// Key requests that the gateway answers itself.
#pragma once

#include "drivers/gates/port.h"

namespace gates {

// With the port's own key. "GateType" must be that of the first gate record's entry or exit.
void CpsbSmzzjGetSecretKeyCmdProcess(Port& port, const http::Message& request, bool turnstile);
// With the key that the peer has fetched for itself. CPSB passes key requests on instead.
void CpsbGetSecretKeyCmdProcess(Port& port, const Port& peer, const http::Message& request);
// For a gate that hasn't registered. CPSBANDSMZZJ leaves such a gate without an answer instead.
void CpsbSmzzjUnsupportedSecretKeyDataProcess(Port& port);

}  // namespace gates
