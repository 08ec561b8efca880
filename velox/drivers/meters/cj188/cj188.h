// CJ/T 188: a master that reads water meters, and others of their kind, on a serial bus.
#pragma once

extern const char* const gpStrCJ188ConfigInfo[24];

void CJ188ReadProtocolConfig(int commid, char* configbuf, int len);
void CJ188ReadConfig(int commid);
void CJ188RecvData(int commid, unsigned char* buf, int len);
void CJ188Timer(int commid);
void CJ188YkYtProcess(int commid, unsigned char* buf, int len);
void CJ188SendSystemTime(int commid);
void CJ188Exit(int commid);
