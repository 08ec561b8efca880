// ZXESI: the client of a station's HTTP service, which tells its devices' states and its alarms in
// JSON.
#pragma once

extern const char* const gpStrZXESIConfigInfo[17];

void ZXESIReadProtocolConfig(int commid, char* configbuf, int len);
void ZXESIReadConfig(int commid);
void ZXESIRecvData(int commid, unsigned char* buf, int len);
void ZXESITimer(int commid);
void ZXESIExit(int commid);
