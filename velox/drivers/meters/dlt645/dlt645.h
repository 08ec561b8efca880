// DL/T 645, editions 1997 and 2007: on a collecting port a master that reads electricity meters,
// on a forwarding port a set of meters that a master reads.
//
// QZ645 is the same driver for one site's meters. Their addresses have one byte, and all of a port
// share one list of commands. Silent ones turn invalid, but nothing is derived from their values.
#pragma once

extern const char* const gpStrDLT645ConfigInfo[114];
extern const char* const gpStrQZ645ConfigInfo[114];

void DLT645ReadProtocolConfig(int commid, char* configbuf, int len);
void QZ645ReadProtocolConfig(int commid, char* configbuf, int len);

// For both: the port knows which one it is.
void DLT645ReadConfig(int commid);
void DLT645SendSystemTime(int commid);
