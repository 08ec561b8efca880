#include "port/unheard.h"

#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include "port/netport.h"
#include "records/state.h"

bool DropUnheard(int commid) {
  if (!IsPort(commid)) return false;
  const SIO_PARAM_DEF& port = SioParam[commid];
  const bool stream = port.NetType == NET_TCP_CLIENT || IsServer(port.NetType);
  int unheard = 0;
  if (!stream || port.CommSock < 0 || ::ioctl(port.CommSock, SIOCOUTQ, &unheard) != 0 ||
      unheard == 0)
    return false;
  // An orderly end would wait for the network, too.
  const linger drop{.l_onoff = 1, .l_linger = 0};
  ::setsockopt(port.CommSock, SOL_SOCKET, SO_LINGER, &drop, sizeof drop);
  CloseNetPort(commid, 0, 0, 0, "unheard", __LINE__);
  return true;
}
