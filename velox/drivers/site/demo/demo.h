// DEMO1 and DEMO2: Modbus RTU across a link on which the payload is enciphered. Each end is two
// neighbouring ports, the collecting one first:
//
//     master -- DEMO2 forwarding | DEMO2 collecting == link == DEMO1 forwarding | DEMO1 -- slaves
#pragma once

extern const char* const gpStrDEMO1ConfigInfo[7];
extern const char* const gpStrDEMO2ConfigInfo[6];

void Demo1ReadProtocolConfig(int commid, char* configbuf, int len);
void Demo2ReadProtocolConfig(int commid, char* configbuf, int len);
void DemoReadConfig(int commid);
void DemoRecvData(int commid, unsigned char* buf, int len);
void DemoTimer(int commid);
void DemoYkYtProcess(int commid, unsigned char* buf, int len);
void DemoSendSystemTime(int commid);
void DemoExit(int commid);
void DemoCloseSocket(int commid);
