// The drivers of building and audio-visual equipment, for the driver table. Each reads its
// protocol text as the member that it is; all other handlers are the same.
#pragma once

#include "records/drivertable.h"

extern const char* const gpStrDOOYA3ConfigInfo[];
extern const char* const gpStrADSAudioConfigInfo[];
extern const char* const gpStrSHIMEILEConfigInfo[];
extern const char* const gpStrMR368ConfigInfo[];
extern const char* const gpStrJINGSHIConfigInfo[];
extern const char* const gpStrMATRIXConfigInfo[];
extern const char* const gpStrORVELConfigInfo[];

void DOOYA3ReadProtocolConfig(int commid, char* configbuf, int len);
void ADSAudioReadProtocolConfig(int commid, char* configbuf, int len);
void SHIMEILEReadProtocolConfig(int commid, char* configbuf, int len);
void MR368ReadProtocolConfig(int commid, char* configbuf, int len);
void JINGSHIReadProtocolConfig(int commid, char* configbuf, int len);
void MATRIXReadProtocolConfig(int commid, char* configbuf, int len);
void ORVELReadProtocolConfig(int commid, char* configbuf, int len);

void BuildingReadConfig(int commid);
void BuildingRecvData(int commid, unsigned char* buf, int len);
void BuildingTimer(int commid);
void BuildingYkYtProcess(int commid, unsigned char* buf, int len);
void BuildingSendSystemTime(int commid);
void BuildingExit(int commid);
void BuildingVeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL bUpData);
void BuildingAoCtrlProcess(int commid, unsigned char* buf, int len);
