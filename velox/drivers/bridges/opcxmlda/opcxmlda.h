// OPC XML-DA 1.0, which is SOAP over HTTP. Each device of a port has a thread of its own.
//
// OPCXMLDASERVER: clients browse a forwarding port's points, read them, subscribe to them and
// write them. A write changes the point image; it doesn't travel to a device.
// OPCXMLDACLIENT: the items of remote servers are subscribed and become the port's points;
// controls, outputs and set points are written to items.
#pragma once

void OpcXmlDaServerReadConfig(int commid);
void OpcXmlDaServerExit(int commid);
void OpcXmlDaServerProcessGlobalConfig();  // in no slot

extern const char* const gpStrOpcXmlDaClientConfigInfo[];

void OpcXmlDaClientReadProtocolConfig(int commid, char* configbuf, int len);
void OpcXmlDaClientExit(int commid);
void OpcXmlDaClientProcessGlobalConfig();  // in no slot
