// The link to the protection host, the station that manages protection relays. It brings the
// host's commands to the relays' drivers, one at a time for each port, and takes back answers,
// relay data, time-stamped events and the values of its forwarding points.
#pragma once

#include "records/commands.h"

extern const char* const gpStrLrworksProtectConfigInfo[4];

void LrworksProtectReadProtocolConfig(int commid, char* configbuf, int len);
void LrworksProtectReadConfig(int commid);
void LrworksProtectRecvData(int commid, unsigned char* buf, int len);
void LrworksProtectTimer(int commid);
void LrworksProtectYkYtProcess(int commid, unsigned char* buf, int len);
void LrworksProtectVeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL bUpData);
void LrworksProtectExit(int commid);
