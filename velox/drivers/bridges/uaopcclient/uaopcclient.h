// UAOPCCLIENT: the controls, outputs and set points of a port are written to nodes of remote OPC UA
// servers. Each device is one server, with a thread that keeps the connection and does the writes;
// the slots only look up the node and queue the value. Nothing is read.
#pragma once

extern const char* const gpStrUAOpcClientConfigInfo[];

void UAOpcClientReadProtocolConfig(int commid, char* configbuf, int len);
void UAOpcClientReadConfig(int commid);
void UAOpcClientExit(int commid);
void UAOpcClientProcessGlobalConfig();  // in no slot
