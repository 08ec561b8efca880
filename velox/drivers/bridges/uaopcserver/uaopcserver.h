// UAOPCSERVER: the points of a forwarding port as variables of an OPC UA server. Each device of the
// port is one server, on a thread of its own. A client's write changes the point image and
// reaches no device.
#pragma once

void UAOpcServerReadConfig(int commid);
void UAOpcServerExit(int commid);
// In no slot.
void UAOpcServerProcessGlobalConfig();
void UAOpcServerYkYtProcess(int commid, unsigned char* buf, int len);
