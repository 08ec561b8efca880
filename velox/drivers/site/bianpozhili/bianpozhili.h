// BIANPOZHILI: polls the sensors that watch a slope, or plays them for a master.
#pragma once

extern const char* const gpStrBianpoZhiliConfigInfo[6];

void BianpoZhiliReadProtocolConfig(int commid, char* configbuf, int len);
void BianpoZhiliReadConfig(int commid);
void BianpoZhiliRecvData(int commid, unsigned char* buf, int len);
void BianpoZhiliTimer(int commid);
void BianpoZhiliYkYtProcess(int commid, unsigned char* buf, int len);
void BianpoZhiliSendSystemTime(int commid);
void BianpoZhiliExit(int commid);
