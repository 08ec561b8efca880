// The gates that have registered, on any CPSBANDSMZZJ port. The list is kept in one file for the
// next start, and shown in another to the cloud driver, which introduces the gates to its platform.
// The next start reads both.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/text/json.h"
#include "drivers/gates/port.h"

namespace gates {

struct REG_PARAM_CTRL {
  int commid = 0;
  std::string GateNo;
  int GateType = 0, GateDirection = 0, GatePort = 0, GateChannel = 0;
  // Of the terminal's own server.
  int HttpServerPort = 0;  // 0: as the downlink port is configured
  DWORD HttpServerIp = 0;  // whence the gate spoke last; kept where a cloud commands it
  unsigned heard = 0;      // which of the gates' words its last one was; 0: none since the start
};

inline constexpr std::size_t kMostRegistered = 1024;

void LoadRegisteredGates();
void TendGateLists();    // in every tick: the files follow the list
void FinishGateLists();  // returns when they show all of it
// Does it when the cloud driver can see all gates, which may be at once. It throws away the
// passages of those that it doesn't find.
void WhenGatesAreShown(std::function<void()> then);
// The gate that speaks on this port. Valid until the list changes.
REG_PARAM_CTRL* RegisteredGate(const Port& port, std::string_view gateNo);

// "/reg". Answers the terminal.
void CpsbSmzzjGetRegCmdProcess(Port& port, const http::Message& request);
// Plate gates don't register: a relayed key request does it for them, and so does a record.
void CpsbSmzzjSubRegProcess(Port& port, const http::Message& request);
void RegisterByRecord(Port& port, JsonView baseInfo);

// The gate has spoken on this port, so it is there that the cloud's commands for it go. Between
// commands the downlink port stays connected to the gate that spoke last.
void DirectDownlink(const Port& port, REG_PARAM_CTRL& gate);
// Turns a downlink port to the gate that its present command names; of several, to the one that
// spoke last. One that isn't known is taken to be at the only server there is. When there are
// several, the command would open another gate: then this says why it can't leave. Not while a
// command is in flight.
std::string DialGate(Port& downlink);
// Its gates have more than one server. Without a port: those of all.
bool CallsSeveral(const Port* downlink);

}  // namespace gates
