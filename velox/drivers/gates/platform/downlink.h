// Commands from the cloud to the turnstiles, one at a time and in their order, and the answers back
// up. Face data is sent until the turnstile takes it. A control is refused when it has waited too
// long or its repeats stayed unanswered: the cloud then gets a failure in place of the answer.
#pragma once

#include <string_view>

#include "drivers/gates/port.h"

namespace gates {

// In every tick, connected or not: leaves the oldest usable command in port.downlink.command.
void TakeCommand(Port& port, double now);
void MakeCPSBSMZZJMQTTOfflineDataPacket(Port& port);               // queues its request
void ProvCpsbSmzzjDataProcess(Port& port, std::string_view body);  // the turnstile said 200
void CommandLost(Port& port);                                      // its request was given up

// The same three services, for the person of a gate record: 0 face data, 1 that person's control,
// any other the gate's.
void MakeSMZZJControlDataPacket(Port& port, int index, int controltype, int operationtype);

}  // namespace gates
