// BUBAN103: IEC 60870-5-103 on a serial line. A collecting port is the master of protection relays
// and brings them the protection host's commands; a forwarding port is a relay to a master station.
#pragma once

#include "records/commands.h"

extern const char* const gpStrBuban103ConfigInfo[];

void Buban103ReadProtocolConfig(int commid, char* configbuf, int len);
void Buban103ReadConfig(int commid);
void Buban103Timer(int commid);
void Buban103Exit(int commid);
