// CHARGINGPILE: answers the ISO 8583 requests of charging piles for electric vehicles.
#pragma once

extern const char* const gpStrChargingPileConfigInfo[12];

void CHARGINGPILEReadProtocolConfig(int commid, char* configbuf, int len);
void CHARGINGPILEReadConfig(int commid);
void CHARGINGPILERecvData(int commid, unsigned char* buf, int len);
void CHARGINGPILETimer(int commid);
void CHARGINGPILEYkYtProcess(int commid, unsigned char* buf, int len);
void CHARGINGPILESendSystemTime(int commid);
void CHARGINGPILEExit(int commid);
