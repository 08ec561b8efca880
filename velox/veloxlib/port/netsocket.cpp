// How each kind of socket is made, and what is logged about it.
#include "port/netsocket.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "base/bytes.h"
#include "base/log.h"
#include "device/localio.h"
#include "records/state.h"

namespace {

constexpr int kReceiveBuffer = 32768;
constexpr int kSendBuffer = 16384;
constexpr int kBacklog = 4;
constexpr int kCallRepeats = 2;     // behind 1 and 3 s; after 7 s the call is given up
constexpr int kOtherOperation = 2;  // direction of an entry that carries no traffic

void LogCreated(int commid, const char* kind, const char* event, int sock, DWORD netport) {
  LogSocket(commid, event,
            "端口%d的%s创建成功, SOCKET类型 = %d, SOCKET值 = %d, SOCKET网络端口号 = %u", commid + 1,
            kind, SioParam[commid].NetType, sock, netport);
}

void SetOption(int fd, int level, int option, int value) {
  setsockopt(fd, level, option, &value, sizeof value);
}

int NewSocket(int type) {
  const int fd = socket(AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (fd >= 0) SetCommonOptions(fd);
  return fd;
}

bool BindAny(int fd, DWORD netport) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<WORD>(netport));
  return bind(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

// Who only listens to a peer that has lost its power would wait for ever. One that has been
// restarted answers with a reset, and a router between them remembers who asks. But a cable may be
// dead for an hour: a serial server that takes one connection would refuse the next one.
void AskPatiently(int fd) {
  constexpr int kSeconds = 30, kMostInVain = 127;  // the system allows no more
  SetOption(fd, SOL_SOCKET, SO_KEEPALIVE, 1);
  SetOption(fd, IPPROTO_TCP, TCP_KEEPIDLE, kSeconds);
  SetOption(fd, IPPROTO_TCP, TCP_KEEPINTVL, kSeconds);
  SetOption(fd, IPPROTO_TCP, TCP_KEEPCNT, kMostInVain);
}

int GiveUp(int* sock) {
  if (*sock >= 0) close(*sock);
  *sock = -1;
  return CREATE_FAILED;
}

}  // namespace

std::string Dotted(DWORD address) {
  char text[INET_ADDRSTRLEN] = "";
  inet_ntop(AF_INET, &address, text, sizeof text);
  return text;
}

void LogSocket(int commid, const char* event, const char* format, ...) {
  char text[1024];
  va_list args;
  va_start(args, format);
  const int len = std::vsnprintf(text, sizeof text, format, args);
  va_end(args);
  if (len > 0)
    WriteCpsbSmzzjLogDataToFile(commid, commid, kOtherOperation, event, text,
                                std::min<int>(len, sizeof text - 1));
}

void SetCommonOptions(int fd) {
  SetOption(fd, SOL_SOCKET, SO_RCVBUF, kReceiveBuffer);
  SetOption(fd, SOL_SOCKET, SO_SNDBUF, kSendBuffer);
  SetOption(fd, SOL_SOCKET, SO_REUSEADDR, 1);
}

void set_keepalive(int fd, int keep_alive, int keep_idle, int keep_interval, int keep_count) {
  if (keep_alive == 0) return;
  const struct {
    int level, option, value;
    const char* name;
  } options[] = {
      {SOL_SOCKET, SO_KEEPALIVE, keep_alive, "SOL_SOCKET::SO_KEEPALIVE"},
      {IPPROTO_TCP, TCP_KEEPIDLE, keep_idle, "IPPROTO_TCP::TCP_KEEPIDLE"},
      {IPPROTO_TCP, TCP_KEEPINTVL, keep_interval, "IPPROTO_TCP::TCP_KEEPINTVL"},
      {IPPROTO_TCP, TCP_KEEPCNT, keep_count, "IPPROTO_TCP::TCP_KEEPCNT"},
      // Probes go out only while nothing is on its way. A master that loses power in the middle
      // of an answer must not keep its port for longer than one that was idle.
      {IPPROTO_TCP, TCP_USER_TIMEOUT, 1000 * (keep_idle + keep_interval * keep_count),
       "IPPROTO_TCP::TCP_USER_TIMEOUT"},
  };
  for (const auto& o : options)
    if (setsockopt(fd, o.level, o.option, &o.value, sizeof o.value) != 0)
      VLOG("set_keepalive: setsockopt %s failed, %s\n", o.name, std::strerror(errno));
}

int CreateUdpSock(int commid, int* sock, DWORD netport, DWORD address) {
  if (*sock >= 0) return ALREADY_THERE;
  if (netport == 0 && address == 0) return CREATE_FAILED;
  *sock = NewSocket(SOCK_DGRAM);
  if (*sock < 0) return GiveUp(sock);
  SetOption(*sock, SOL_SOCKET, SO_KEEPALIVE, 1);
  SetOption(*sock, IPPROTO_IP, IP_PKTINFO, 1);  // whom a datagram was sent to
  if (ntohl(address) >> 24 == 255) SetOption(*sock, SOL_SOCKET, SO_BROADCAST, 1);
  if (!BindAny(*sock, netport)) {
    VLOG("CreateUdpSock: port_%d bind errno = %d::%s\n", commid + 1, errno, std::strerror(errno));
    return GiveUp(sock);
  }
  LogCreated(commid, "UdpSocket", "CreateUdpSock", *sock, netport);
  return CREATED;
}

int CreateTcpClientSock(int commid, int* sock, DWORD netport, DWORD address) {
  if (*sock >= 0) return ALREADY_THERE;
  if (netport == 0 && address == 0) return CREATE_FAILED;
  *sock = NewSocket(SOCK_STREAM);
  if (*sock < 0) return GiveUp(sock);
  const std::string peer = Dotted(address);
  const FUNCTION_CALL& driver = DriverOf(commid);
  if (driver.CallsFrom != 0) {
    if (!BindAny(*sock, driver.CallsFrom)) {
      VLOG(
          "CreateTcpClientSock: NetCommIpAddr = %s, %s createTcpclient bind() failed . errno= "
          "%d(%s)\n",
          peer.c_str(), driver.ProtocolName, errno, std::strerror(errno));
      return GiveUp(sock);
    }
    VLOG("\nCreateTcpClientSock: %s create tcp client socket bind local port to %d.... ok\n",
         driver.ProtocolName, driver.CallsFrom);
  }
  // The system would repeat it ever more seldom, and a router that has started meanwhile bring none
  // for up to a minute.
  SetOption(*sock, IPPROTO_TCP, TCP_SYNCNT, kCallRepeats);
  // A protection host hears of trips over one line of his pair, until that one is given up.
  const bool isPair = SioParam[commid].MasterPort != SioParam[commid].SlavePort;
  if (driver.Role == ROLE_PROTECTION_HOST && isPair)
    set_keepalive(*sock, 1, 5, 3, 3);
  else
    AskPatiently(*sock);
  sockaddr_in to{};
  to.sin_family = AF_INET;
  to.sin_port = htons(static_cast<WORD>(netport));
  to.sin_addr.s_addr = address;
  if (connect(*sock, reinterpret_cast<const sockaddr*>(&to), sizeof to) != 0 &&
      errno != EINPROGRESS) {
    VLOG(
        "CreateTcpClientSock: NetPort = %u, NetCommIpAddr = %s, connect error errno= %d, "
        "EINPROGRESS=%d\n",
        netport, peer.c_str(), errno, EINPROGRESS);
    return GiveUp(sock);
  }
  LogCreated(commid, "TcpClientSock", "CreateTcpClientSock", *sock, netport);
  VLOG("CreateTcpClientSock: port_%d  connectto (%s:%u), %s succed,socket=%d\n", commid + 1,
       peer.c_str(), netport, "CreateTcpClientSock", *sock);
  return CREATED;
}

int CreateTcpServerSock(int commid, int* sock, DWORD netport) {
  if (*sock >= 0) return ALREADY_THERE;
  if (netport == 0) return CREATE_FAILED;
  *sock = NewSocket(SOCK_STREAM);
  if (*sock < 0) {
    VLOG("CreateTcpServerSock: socket error=%d::%s ,%d\n", errno, std::strerror(errno), commid + 1);
    return GiveUp(sock);
  }
  set_keepalive(*sock, 1, 5, 3, 3);
  if (!BindAny(*sock, netport)) {
    const int error = errno;
    VLOG("TIP_(%04d): CreateTcpServerSock: Port = %u, connect(%08x)\n", ProcessId(), netport,
         INADDR_ANY);
    VLOG("CreateTcpServerSock: bind errno = %d::%s\n", error, std::strerror(error));
    return GiveUp(sock);
  }
  if (listen(*sock, kBacklog) != 0) {
    VLOG("CreateTcpServerSock: listen error=%d ,%d\n", errno, commid + 1);
    return GiveUp(sock);
  }
  LogCreated(commid, "TcpServerSock", "CreateTcpServerSock", *sock, netport);
  return CREATED;
}

int CreateUdpMuticastClientSock(int* sock, DWORD netport, DWORD address) {
  if (*sock >= 0) return ALREADY_THERE;
  if (netport == 0 && address == 0) return CREATE_FAILED;
  *sock = NewSocket(SOCK_DGRAM);
  return *sock >= 0 && BindAny(*sock, netport) ? CREATED : GiveUp(sock);
}

int CreateUdpMuticastServerSock(int* sock, DWORD netport, DWORD group) {
  if (*sock >= 0) return ALREADY_THERE;
  *sock = NewSocket(SOCK_DGRAM);
  if (*sock < 0) {
    VLOG("CreateUdpMuticastServerSock: socketfd = %d", *sock);
    return GiveUp(sock);
  }
  VLOG("CreateUdpMuticastServerSock: socket created success!!!\n");
  // Only its own group, not every group that some port of the gateway has joined.
  SetOption(*sock, IPPROTO_IP, IP_MULTICAST_ALL, 0);
  ip_mreq membership{};
  membership.imr_multiaddr.s_addr = group;
  membership.imr_interface.s_addr = htonl(INADDR_ANY);
  if (setsockopt(*sock, IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership, sizeof membership) != 0) {
    VLOG("CreateUdpMuticastServerSock: setsockopt\n");
    return GiveUp(sock);
  }
  if (!BindAny(*sock, netport)) {
    VLOG("CreateUdpMuticastServerSock: Binded failure\n");
    return GiveUp(sock);
  }
  VLOG("CreateUdpMuticastServerSock: binded success!!!\n");
  return CREATED;
}
