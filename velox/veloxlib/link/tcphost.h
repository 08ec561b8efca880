// The links to the two host computers.
#pragma once

#include "base/types.h"

BOOL InitHostWSAStartup();  // start, or restart
void TcpHostTimer();        // every 0.5 s
void CloseHost();

// flag 0: the regular report; 1: the main loop's, which also looks for silent lines.
void SendPortStatusToHost(int flag);
