// VARNEL: the gateway's own I/O boards and modules, polled and switched over Modbus.
#pragma once

extern const char* const gpStrVarnelConfigInfo[12];

void VarnelReadProtocolConfig(int commid, char* configbuf, int len);
void VarnelReadConfig(int commid);
void VarnelYkYtProcess(int commid, unsigned char* buf, int len);
void VarnelExit(int commid);
void VarnelAoCtrlProcess(int commid, unsigned char* buf, int len);
