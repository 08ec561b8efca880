// DL/T 719 (IEC 60870-5-102): a master that reads totals, analogs, events and the clock of energy
// meters. A forwarding port only answers a master's link frames; it serves no points.
#pragma once

extern const char* const gpStrDlt719ConfigInfo[19];

void DLT719ReadProtocolConfig(int commid, char* configbuf, int len);
void Dlt719ReadConfig(int commid);
void Dlt719SendSystemTime(int commid);
void Dlt719Exit(int commid);
