// ZOZ305: instruments that answer a short request with one line of values.
#pragma once

extern const char* const gpStrZOZ305ConfigInfo[12];

void ZOZ305ReadProtocolConfig(int commid, char* configbuf, int len);
void ZOZ305ReadConfig(int commid);
void ZOZ305RecvData(int commid, unsigned char* buf, int len);
void ZOZ305Timer(int commid);
void ZOZ305YkYtProcess(int commid, unsigned char* buf, int len);
void ZOZ305SendSystemTime(int commid);
void ZOZ305Exit(int commid);
