// HJ212: reports to an environmental monitoring platform, and hears on-site data collectors, by
// HJ 212-2017.
#pragma once

extern const char* const gpStrHJ212ConfigInfo[18];

void HJ212ReadProtocolConfig(int commid, char* configbuf, int len);
void HJ212ReadConfig(int commid);
void HJ212RecvData(int commid, unsigned char* buf, int len);
void HJ212Timer(int commid);
void HJ212YkYtProcess(int commid, unsigned char* buf, int len);
void HJ212SendSystemTime(int commid);
void HJ212Exit(int commid);
