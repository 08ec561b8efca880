// IEC 60870-5-103 over a network link, as a master: NET103 for the relays of several makers, many
// on one port, and SIPROTECT4NET103 for one relay a port. They are one driver; port.h lists how
// they differ and says which file does what.
#pragma once

#include "base/types.h"
#include "records/commands.h"

extern const char* const gpStrNet103ConfigInfo[35];
inline constexpr const char* const* gpStrSiNet103ConfigInfo = gpStrNet103ConfigInfo;

void Net103ReadProtocolConfig(int commid, char* configbuf, int len);
void Net103ReadConfig(int commid);
void SiNet103ReadProtocolConfig(int commid, char* configbuf, int len);
void SiNet103ReadConfig(int commid);

// For both: the port's block knows which of the two it is.
void Net103RecvData(int commid, unsigned char* buf, int len);
void Net103YkYtProcess(int commid, unsigned char* buf, int len);
void Net103Exit(int commid);
void Net103VeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL bUpData);
