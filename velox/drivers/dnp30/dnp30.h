// DNP3: on a collecting port a master that polls outstations, on a forwarding port an
// outstation that answers a master.
//
// Bytes come in at the link layer (link.h), which hands user data to the transport layer
// (transport.h), which hands whole fragments to the application layer (application.h). From
// there a master's work goes on in master.h, an outstation's in outstation.h. What they send
// takes the same way down.
#pragma once

#include "base/types.h"

extern const char* const dnp30ProtocolInfo[130];

void Dnp30ReadProtocolConfig(int commid, char* configbuf, int len);
void Dnp30ReadConfig(int commid);
void Dnp30RecvData(int commid, unsigned char* buf, int len);
void Dnp30Exit(int commid);
