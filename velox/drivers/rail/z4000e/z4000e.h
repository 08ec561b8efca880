// Z4000E: a display panel on a forwarding port. It gets the points' values, warning texts and the
// time, and sends controls.
#pragma once

extern const char* const gpStrZ4000EConfigInfo[5];

void Z4000EReadProtocolConfig(int commid, char* configbuf, int len);
void Z4000EReadConfig(int commid);
void Z4000ESendSystemTime(int commid);
