// A101: the master for a family of feeder protection and terminal units. It reads their values,
// events, settings and coefficients, keeps their logs and fault waves as files, and carries out
// the write operations of the IEC 61850 server.
#pragma once

extern const char* const gpStrA101ConfigInfo[44];

void A101ReadProtocolConfig(int commid, char* configbuf, int len);
void A101ReadConfig(int commid);
void A101RecvData(int commid, unsigned char* buf, int len);
void A101YkYtProcess(int commid, unsigned char* buf, int len);
void A101SendSystemTime(int commid);
void A101Exit(int commid);
void A101WriteOperationProcess(int commid, int writeoperation, int datavalue, int operationresult);
