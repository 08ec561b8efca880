// SPA-bus 2.5: the master for protection relays and bay controllers that talk in lines of text.
#pragma once

#include "records/commands.h"

extern const char* const gpStrSpaBusV25ConfigInfo[14];

void SpaBusV25ReadProtocolConfig(int commid, char* configbuf, int len);
void SpaBusV25ReadConfig(int commid);
void SpaBusV25RecvData(int commid, unsigned char* buf, int len);
void SpaBusV25YkYtProcess(int commid, unsigned char* buf, int len);
void SpaBusV25SendSystemTime(int commid);
void SpaBusV25Exit(int commid);
void SpaBusV25VeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL bUpData);
