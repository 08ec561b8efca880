// ZLAQJG: reports hoists, tower cranes, distribution boxes and environment monitors to the
// platform that supervises a construction site's safety.
#pragma once

extern const char* const gpStrZlaqjgConfigInfo[15];

void ZLAQJGReadProtocolConfig(int commid, char* configbuf, int len);
void ZLAQJGReadConfig(int commid);
void ZLAQJGRecvData(int commid, unsigned char* buf, int len);
void ZLAQJGTimer(int commid);
void ZLAQJGExit(int commid);
