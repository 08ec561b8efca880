// SZY 206, for water resources: a central station that asks, or a remote one that reports.
#pragma once

extern const char* const gpStrSZY206ConfigInfo[1];

void Szy206ReadProtocolConfig(int commid, char* configbuf, int len);
void Szy206ReadConfig(int commid);
void Szy206RecvData(int commid, unsigned char* buf, int len);
void Szy206Timer(int commid);
void Szy206YkYtProcess(int commid, unsigned char* buf, int len);
void Szy206SendSystemTime(int commid);
void Szy206Exit(int commid);

void SetSzy206Addr(int commid);  // asks every station, with the control byte 0Ah
