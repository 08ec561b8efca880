// TN103: the master for up to 128 protection relays behind one network link. They speak the
// generic services of IEC 60870-5-103 in a frame of their own, and send disturbance records
// sample by sample.
#pragma once

#include "records/commands.h"

extern const char* const gpStrTn103ConfigInfo[14];

void Tn103ReadProtocolConfig(int commid, char* configbuf, int len);
void Tn103ReadConfig(int commid);
void Tn103RecvData(int commid, unsigned char* buf, int len);
void Tn103YkYtProcess(int commid, unsigned char* buf, int len);
void Tn103SendSystemTime(int commid);
void Tn103Exit(int commid);
void Tn103VeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL bUpData);
