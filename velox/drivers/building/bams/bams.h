// BAMS: battery storage, polled or served. Its other handlers are those of the building drivers.
#pragma once

extern const char* const gpStrBAMSConfigInfo[];

void BAMSReadProtocolConfig(int commid, char* configbuf, int len);
void BAMSReadConfig(int commid);
