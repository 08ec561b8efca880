// The sockets of network ports.
#pragma once

#include "base/types.h"

void OpenNetPort(int commid);
// closetype 0: closed by this side (errors included), 1: by the peer.
void CloseNetPort(int commid, int closetype, int retlen, int sockerrno, const char* filename,
                  int lineno);
void CloseNetListenPort(int commid);
void CloseOnePort(int commid);
