// Redundant pairs of ports and double channels.
#pragma once

void AlterPortSel();
inline constexpr int kPairSilentMilliseconds = 10999;  // more, and the other line takes over

// How many of a port's digital points are set and valid: the votes of its channel. Filled
// when the configuration is read, since ports don't know their points; until then nobody votes.
extern int (*CountSetPoints)(int port, const int* points, int count);
// Whether a control waits for its device's word on that port. Filled with the first control.
extern bool (*AwaitsControl)(int port);
