// SL651: a hydrological telemetry station that reports to its centre, in the HEX/BCD encoding.
#pragma once

extern const char* const gpStrSL651ConfigInfo[1];

void Sl651ReadProtocolConfig(int commid, char* configbuf, int len);
void Sl651ReadConfig(int commid);
void Sl651RecvData(int commid, unsigned char* buf, int len);
void Sl651Timer(int commid);
void Sl651YkYtProcess(int commid, unsigned char* buf, int len);
void Sl651SendSystemTime(int commid);
void Sl651Exit(int commid);
