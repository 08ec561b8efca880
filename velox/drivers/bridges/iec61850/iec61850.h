// IEC 61850 over MMS: the server of the point image, the client that collects from IEDs, and the
// pass-through that lets the server's clients talk to an IED behind the gateway.
#pragma once

#include "records/commands.h"

extern const char* const gpStrIEC61850ServerConfigInfo[];

extern const char* const gpStrIEC61850ClientConfigInfo[];
void MakeIEC61850CLIENTYkYtCommand(int commid, unsigned char* buf, int len);
void Iec61850ClientVeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL bUpData);

extern const char* const gpStrIEC61850CommClientConfigInfo[];
