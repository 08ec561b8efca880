// TDS100: ultrasonic flow meters on a bus, which answer a code with one value.
#pragma once

extern const char* const gpStrTDS100ConfigInfo[17];

void TDS100ReadProtocolConfig(int commid, char* configbuf, int len);
void TDS100ReadConfig(int commid);
void TDS100RecvData(int commid, unsigned char* buf, int len);
void TDS100Timer(int commid);
void TDS100YkYtProcess(int commid, unsigned char* buf, int len);
void TDS100SendSystemTime(int commid);
void TDS100Exit(int commid);
