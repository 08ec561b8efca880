#include "port/sockets/sock_util.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/log.h"
#include "base/time/xtime.h"

namespace {
// A console line that leaves errno alone.
#define NOTE(level, format, ...)                                                       \
  do {                                                                                 \
    const int reason_ = errno;                                                         \
    char time_[32];                                                                    \
    ConsolePrint("%s,,," level "@[sock_util, %d]: " format "\n", cur_tm_string(time_), \
                 __LINE__ __VA_OPT__(, ) __VA_ARGS__);                                 \
    errno = reason_;                                                                   \
  } while (false)
#define WARN(...) NOTE("warning", __VA_ARGS__)
#define INFO(...) NOTE("info", __VA_ARGS__)
#define OCTETS(ip) (ip) >> 24, (ip) >> 16 & 0xFF, (ip) >> 8 & 0xFF, (ip)&0xFF

sock_t CloseKeepingErrno(sock_t s) {
  const int reason = errno;
  sock_close(s);
  errno = reason;
  return -1;
}

sockaddr_in AddressOf(std::uint32_t ip, std::uint16_t port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = sock_htoni(ip);
  address.sin_port = sock_htons(port);
  return address;
}

int Bind(sock_t s, std::uint32_t ip, std::uint16_t port) {
  const sockaddr_in address = AddressOf(ip, port);
  return sock_bind(s, reinterpret_cast<const sockaddr*>(&address), sizeof address);
}

int Connect(sock_t s, std::uint32_t ip, std::uint16_t port, const timeval* timeout) {
  const sockaddr_in address = AddressOf(ip, port);
  return sock_connect_2(s, reinterpret_cast<const sockaddr*>(&address), sizeof address, timeout);
}

void SetNumber(sock_t s, int option, int value) {
  sock_setsockopt(s, SOL_SOCKET, option, &value, sizeof value);
}

sock_t StreamSocket() {
  const sock_t s = sock_socket(AF_INET, SOCK_STREAM, 0);
  if (s == -1) WARN("sock(AF_INET, SOCK_STREAM) failed, errno: %d.", errno);
  return s;
}
}  // namespace

int set_sock_option(sock_t s, int keepalive, int rcvbuf, int sndbuf, block_t mode) {
  SetNumber(s, SO_KEEPALIVE, keepalive);
  SetNumber(s, SO_RCVBUF, rcvbuf);
  SetNumber(s, SO_SNDBUF, sndbuf);
  if (sock_setnonblock(s, mode) == 0) return 0;
  WARN("sock_setnonblock(%d) failed, err: %s", mode, sock_errstring());
  return -1;
}

int set_sock_tcp_nodelay(sock_t s, int value) {
  if (sock_setsockopt(s, IPPROTO_TCP, TCP_NODELAY, &value, sizeof value) == 0) return 0;
  WARN("sock_setsockopt(IPPROTO_TCP, TCP_NODELAY, %d) failed, %s", value, sock_errstring());
  return -1;
}

sock_t create_tcp_server(std::uint32_t ip, std::uint16_t port, int reuseaddr, int keepalive,
                         int rcvbuf, int sndbuf, block_t mode, int backlog) {
  const sock_t s = StreamSocket();
  if (s == -1) return -1;
  SetNumber(s, SO_REUSEADDR, reuseaddr);
  set_sock_option(s, keepalive, rcvbuf, sndbuf, mode);
  if (Bind(s, ip, port) != 0) {
    WARN("bind(%u.%u.%u.%u, %u) failed, errno: %d.", OCTETS(ip), port, errno);
    return CloseKeepingErrno(s);
  }
  if (sock_listen(s, backlog) != 0) {
    WARN("listen(%u.%u.%u.%u, %u, %u) failed, errno: %d.", OCTETS(ip), port,
         static_cast<unsigned>(backlog), errno);
    return CloseKeepingErrno(s);
  }
  INFO("ok, created a tcp server socket(%d), which is listening on (%d.%d.%d.%d, %d).", s,
       OCTETS(ip), port);
  return s;
}

sock_t create_tcp_client(std::uint32_t localip, std::uint16_t localport, std::uint32_t ip,
                         std::uint16_t port, int keepalive, int rcvbuf, int sndbuf, block_t mode,
                         const timeval* timeout) {
  const sock_t s = StreamSocket();
  if (s == -1) return -1;
  if ((localip != 0 || localport != 0) && Bind(s, localip, localport) != 0) {
    WARN("bind(%u.%u.%u.%u, %u) failed, errno: %d.", OCTETS(localip), localport, errno);
    return CloseKeepingErrno(s);
  }
  if (Connect(s, ip, port, timeout) != 0) return CloseKeepingErrno(s);
  if (set_sock_option(s, keepalive, rcvbuf, sndbuf, mode) != 0) {
    WARN("set_sock_option failed, so close the socket!");
    return CloseKeepingErrno(s);
  }
  return s;
}

sock_t accept_tcp_connection(sock_t listener, sockaddr* addr, std::size_t* len, int keepalive,
                             int rcvbuf, int sndbuf, block_t mode) {
  const sock_t s = sock_accept(listener, addr, len);
  if (s == -1) {
    if (sock_err() != eEAGAIN)
      WARN("accept tmsoure client connection failed, errno: %d.", sock_err());
    return -1;
  }
  return set_sock_option(s, keepalive, rcvbuf, sndbuf, mode) == 0 ? s : CloseKeepingErrno(s);
}

sock_t create_udp_socket(std::uint32_t localip, std::uint16_t localport, int reuseaddr,
                         std::uint32_t peerip, std::uint16_t peerport, int rcvbuf, int sndbuf,
                         block_t mode) {
  const sock_t s = sock_socket(AF_INET, SOCK_DGRAM, 0);
  if (s == -1) {
    WARN("sock(AF_INET, SOCK_DGRAM) failed, errno: %d.", errno);
    return -1;
  }
  if (localip != 0 || localport != 0) {
    if (Bind(s, localip, localport) != 0) {
      WARN("sock_bind(%u.%u.%u.%u, %u) failed, %s!", OCTETS(localip), localport, sock_errstring());
      return CloseKeepingErrno(s);
    }
    if (localport != 0) SetNumber(s, SO_REUSEADDR, reuseaddr);
  }
  if (peerip != 0 && peerport != 0 && Connect(s, peerip, peerport, nullptr) != 0) {
    WARN("sock_connect(%u.%u.%u.%u, %u) failed, %s!", OCTETS(peerip), peerport, sock_errstring());
    return CloseKeepingErrno(s);
  }
  SetNumber(s, SO_RCVBUF, rcvbuf);
  SetNumber(s, SO_SNDBUF, sndbuf);
  if (sock_setnonblock(s, mode) != 0) {
    WARN("sock_setnonblock(%d) failed, err: %s", mode, sock_errstring());
    return CloseKeepingErrno(s);
  }
  return s;
}

sock_t create_udp_server(std::uint32_t ip, std::uint16_t port, int reuseaddr, int rcvbuf,
                         int sndbuf, block_t mode) {
  const sock_t s = create_udp_socket(ip, port, reuseaddr, 0, 0, rcvbuf, sndbuf, mode);
  if (s != -1)
    INFO("ok, created a udp server socket(%d), which is listening on (%d.%d.%d.%d, %d).", s,
         OCTETS(ip), port);
  return s;
}

sock_t create_udp_client(int rcvbuf, int sndbuf, block_t mode) {
  return create_udp_socket(0, 0, 0, 0, 0, rcvbuf, sndbuf, mode);
}

int sock_send_buffer(sock_t s, buffer_t* ring, std::size_t* count) {
  const std::size_t most = *count;
  *count = 0;
  while (*count < most && buffer_len(ring) != 0) {
    const std::size_t start = (ring->h + 1) % ring->qsize;
    const std::size_t piece = std::min({buffer_len(ring), ring->qsize - start, most - *count});
    const ssize_t sent = sock_send(s, ring->data + start, piece, MSG_NOSIGNAL);
    if (sent < 0) {
      if (sock_err() == eEAGAIN) return 0;
      WARN("sock_send(%d, %d) failed, errno: %d.", s, static_cast<int>(piece), errno);
      return errno;
    }
    ring->h = (ring->h + static_cast<std::size_t>(sent)) % ring->qsize;
    *count += static_cast<std::size_t>(sent);
  }
  return 0;
}

int sock_recv_buffer(sock_t s, buffer_t* ring, std::size_t* count, int* shut) {
  const std::size_t most = *count;
  *count = 0;
  *shut = 0;
  while (*count < most && buffer_len(ring) < ring->qsize - 1) {
    const std::size_t start = (ring->t + 1) % ring->qsize;
    const std::size_t room = ring->qsize - 1 - buffer_len(ring);
    const std::size_t piece = std::min({room, ring->qsize - start, most - *count});
    const ssize_t received = sock_recv(s, ring->data + start, piece, 0);
    if (received < 0) return sock_err() == eEAGAIN ? 0 : -1;
    if (received == 0) {
      *shut = 1;
      return 0;
    }
    ring->t = (ring->t + static_cast<std::size_t>(received)) % ring->qsize;
    *count += static_cast<std::size_t>(received);
  }
  return 0;
}

int sock_send_buf(sock_t s, std::size_t* length, void* data, std::size_t* count) {
  auto* bytes = static_cast<BYTE*>(data);
  const std::size_t most = std::min(*count, *length);
  int result = 0;
  *count = 0;
  while (*count < most) {
    const ssize_t sent = sock_send(s, bytes + *count, most - *count, MSG_NOSIGNAL);
    if (sent < 0) {
      if (sock_err() == eEAGAIN) break;
      result = errno;
      WARN("sock_send(%d, %d) failed, err: %s.", s, static_cast<int>(most - *count),
           sock_errstring());
      break;
    }
    *count += static_cast<std::size_t>(sent);
  }
  *length -= *count;
  std::memmove(bytes, bytes + *count, *length);
  return result;
}

int sock_recv_buf(sock_t s, void* data, std::size_t* count, int* shut) {
  const std::size_t most = *count;
  *count = 0;
  *shut = 0;
  const ssize_t received = sock_recv(s, data, most, 0);
  if (received < 0) return sock_err() == eEAGAIN ? 0 : -1;
  if (received == 0 && most != 0) *shut = 1;
  *count = static_cast<std::size_t>(received);
  return 0;
}
