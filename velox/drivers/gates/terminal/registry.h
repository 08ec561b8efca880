// The gates that have registered, on any CPSBANDSMZZJ port. The list is kept in one file for the
// next start, and shown in another to the cloud driver, which introduces the gates to its platform.
#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "drivers/gates/port.h"

namespace gates {

struct REG_PARAM_CTRL {
  int commid = 0;
  std::string GateNo;
  int GateType = 0, GateDirection = 0, GatePort = 0, GateChannel = 0;
  int HttpServerPort = 0;  // of the terminal's own server; 0: as the downlink port is configured
};

inline constexpr std::size_t kMostRegistered = 1024;

void LoadRegisteredGates();
const REG_PARAM_CTRL* RegisteredGate(std::string_view gateNo);  // valid until the list changes

// "/reg". Answers the terminal.
void CpsbSmzzjGetRegCmdProcess(Port& port, const http::Message& request);
// Plate gates don't register: a relayed key request does it for them, and so does a record.
void CpsbSmzzjSubRegProcess(Port& port, const http::Message& request);
void RegisterByRecord(Port& port, JsonView baseInfo);

// Commands from the cloud go to the terminal that is connected to this port from now on.
void DirectDownlink(const Port& port, int serverPort = 0);

}  // namespace gates
