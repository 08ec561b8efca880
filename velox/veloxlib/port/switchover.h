// Redundant pairs of ports and double channels.
#pragma once

void AlterPortSel();

// How many of a port's digital points are set and valid: the votes of its channel. The
// point image puts itself in here when the process starts; until then nobody votes.
extern int (*CountSetPoints)(int port, const int* points, int count);
