// The master for protection devices on a CAN 2.0A bus behind a converter to Ethernet. The driver
// table has no row for it; a program that wants it gives it one with these slots.
#pragma once

#include "records/commands.h"

extern const char* const gpStrCAN20AConfigInfo[4];

void CAN20AReadProtocolConfig(int commid, char* configbuf, int len);
void CAN20AReadConfig(int commid);
void CAN20ARecvData(int commid, unsigned char* buf, int len);
void CAN20ATimer(int commid);
void CAN20AYkYtProcess(int commid, unsigned char* buf, int len);
void CAN20ASendSystemTime(int commid);
void CAN20AExit(int commid);
void CAN20AVeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL bUpData);
