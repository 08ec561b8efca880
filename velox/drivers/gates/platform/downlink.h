// Commands from the cloud to the turnstiles, one at a time and in their order, and the answers back
// up. Each goes to the turnstile of the gate that it names. A control leaves once, for an
// unanswered one may have opened the gate; face data that isn't taken leaves three times, or each
// second while its turnstile is busy and no control waits. The cloud gets a failure in place of an
// answer that says no or never comes, and for a control that has waited too long.
#pragma once

#include <string_view>

#include "drivers/gates/port.h"

namespace gates {

// In every tick, connected or not: leaves the oldest usable command in port.downlink.command.
void TakeCommand(Port& port, double now);
bool Rests(const Port& port, double now);                          // it leaves later
void MakeCPSBSMZZJMQTTOfflineDataPacket(Port& port);               // queues its request
void ProvCpsbSmzzjDataProcess(Port& port, std::string_view body);  // the turnstile has taken it
void CommandFailed(Port& port, const std::string& why, bool isBusy = false);  // or not
Server Called(const Port& port);
bool LeavesOnce(const Port& port, const Outgoing& request);

// The same three services, for the person of a gate record: 0 face data, 1 that person's control,
// any other the gate's.
void MakeSMZZJControlDataPacket(Port& port, int index, int controltype, int operationtype);

}  // namespace gates
