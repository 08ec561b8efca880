/*
 * Sends nothing unless the port has a second link with an open socket; the link's address is taken
 * as it stands, in network byte order, while its port number is converted here.
 */
#include "port/secondsocket.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include "records/state.h"

void SendOnSecondSocket(int commid, const void* bytes, std::size_t count) {
  if (!IsPort(commid)) return;
  const SIO_PARAM_DEF& port = SioParam[commid];
  if (port.ReceiveNetType == NET_NONE || port.ReceiveCommSock < 0) return;
  sockaddr_in to{};
  to.sin_family = AF_INET;
  to.sin_addr.s_addr = port.ReceiveNetCommIpAddr;
  to.sin_port = htons(static_cast<WORD>(port.ReceiveNetPort));
  sendto(port.ReceiveCommSock, bytes, count, MSG_DONTWAIT | MSG_NOSIGNAL,
         reinterpret_cast<const sockaddr*>(&to), sizeof to);
}
