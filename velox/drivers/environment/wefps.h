// WEFPS: the detector loops of electrical-fire monitors, behind a peer that registers.
#pragma once

extern const char* const gpStrWEFPSConfigInfo[29];

void WEFPSReadProtocolConfig(int commid, char* configbuf, int len);
void WEFPSReadConfig(int commid);
void WEFPSRecvData(int commid, unsigned char* buf, int len);
void WEFPSTimer(int commid);
void WEFPSYkYtProcess(int commid, unsigned char* buf, int len);
void WEFPSSendSystemTime(int commid);
void WEFPSExit(int commid);

void WEFPSCloseConnect(int commid);
