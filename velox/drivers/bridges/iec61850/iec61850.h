// IEC 61850 over MMS: the server of the point image, the client that collects from IEDs, and the
// pass-through that lets the server's clients talk to an IED behind the gateway.
#pragma once

#include "records/commands.h"

extern const char* const gpStrIEC61850ServerConfigInfo[];
void IEC61850ServerReadGlobalConfig();
void IEC61850ServerReadProtocolConfig(int commid, char* configbuf, int len);
void IEC61850ServerReadConfig(int commid);
void IEC61850ServerProcessGlobalConfig();
void IEC61850ServerTimer(int commid);
void IEC61850YkYtProcess(int commid, unsigned char* buf, int len);
void IEC61850ServerWriteOperationProcess(int commid, int writeoperation, int datavalue,
                                         int operationresult);
void IEC61850SendReportControlBlock(int commid);
void IEC61850SERVERExit(int commid);
void IEC61850ServerReleaseGlobalConfig();

extern const char* const gpStrIEC61850ClientConfigInfo[];
void IEC61850ClientReadGlobalConfig();
void IEC61850ClientReadProtocolConfig(int commid, char* configbuf, int len);
void IEC61850ClientReadConfig(int commid);
void IEC61850ClientProcessGlobalConfig();
void IEC61850ClientTimer(int commid);
void MakeIEC61850CLIENTYkYtCommand(int commid, unsigned char* buf, int len);
void Iec61850ClientVeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL bUpData);
void IEC61850ClientExit(int commid);
void IEC61850ClientReleaseGlobalConfig();

extern const char* const gpStrIEC61850CommClientConfigInfo[];
void IEC61850CommClientReadGlobalConfig();
void IEC61850CommClientReadProtocolConfig(int commid, char* configbuf, int len);
void IEC61850CommClientReadConfig(int commid);
void IEC61850CommClientProcessGlobalConfig();
void IEC61850CommClientTimer(int commid);
void IEC61850CommClientWriteOperationProcess(int commid, int writeoperation, int datavalue,
                                             int operationresult);
void IEC61850CommClientExit(int commid);
void IEC61850CommClientReleaseGlobalConfig();
