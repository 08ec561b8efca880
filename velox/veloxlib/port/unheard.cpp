#include "port/unheard.h"

#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include "port/netport.h"
#include "records/state.h"

namespace {

bool HasStream(int commid) {
  if (!IsPort(commid) || SioParam[commid].CommSock < 0) return false;
  const auto type = SioParam[commid].NetType;
  return type == NET_TCP_CLIENT || IsServer(type);
}

}  // namespace

// An orderly end would wait for the network, too.
void ResetWhenClosed(int commid, bool on) {
  const linger drop{.l_onoff = on, .l_linger = 0};
  if (HasStream(commid))
    ::setsockopt(SioParam[commid].CommSock, SOL_SOCKET, SO_LINGER, &drop, sizeof drop);
}

bool HasUnheard(int commid) {
  int unheard = 0;
  return HasStream(commid) && ::ioctl(SioParam[commid].CommSock, SIOCOUTQ, &unheard) == 0 &&
         unheard != 0;
}

bool DropUnheard(int commid) {
  if (!HasUnheard(commid)) return false;
  ResetWhenClosed(commid, true);
  CloseNetPort(commid, 0, 0, 0, "unheard", __LINE__);
  return true;
}
