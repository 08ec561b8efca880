// The gate relay: between the licence-plate gates and real-name turnstiles of a building site and
// the platform that supervises them. CPSB and CPSBANDSMZZJ are one machine with two sets of tables.
//
//     terminal -> collecting port -> terminal/ -+-> its peer, a forwarding port -> platform
//                                               +-> the ring of an MQTT port
//     MQTT port -> the ring of a forwarding port -> platform/downlink -> the turnstile's own server
//
// A forwarding port without a peer plays the gates itself, from its configuration.
#pragma once

extern const char* const gpStrCpsbConfigInfo[17];
extern const char* const gpStrCpsbSmzzjConfigInfo[17];

void CPSBSMZZJReadGlobalConfig();
void CPSBSMZZJExit(int commid);
