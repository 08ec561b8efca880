// TRDP: the process data that the train networks of vehicles send (IEC 61375-2-3). It only listens.
#pragma once

extern const char* const gpStrTRDPConfigInfo[1];

void TRDPReadProtocolConfig(int commid, char* configbuf, int len);
void TRDPReadConfig(int commid);
void TRDPRecvData(int commid, unsigned char* buf, int len);
void TRDPTimer(int commid);
void TRDPSendSystemTime(int commid);
void TRDPExit(int commid);
