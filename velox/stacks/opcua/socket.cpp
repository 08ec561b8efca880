/*
 * Makes and uses TCP sockets that never block: Listen and accept for a server, Call for a client.
 * A socket that couldn't be made comes back empty, so callers test it before use. Incoming bytes
 * are appended to the caller's string, and outgoing ones are erased from it as the kernel takes
 * them, so the rest waits there for the next send.
 */
#include "stacks/opcua/socket.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

namespace ua {
namespace {

constexpr int kFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;

void SwitchOn(const Socket& socket, int level, int option) {
  const int on = 1;
  ::setsockopt(socket.fd(), level, option, &on, sizeof on);
}

bool NotNow() { return errno == EAGAIN || errno == EINTR; }

}  // namespace

Socket::~Socket() {
  if (fd_ >= 0) ::close(fd_);
}

Socket Socket::Listen(int port) {
  Socket made(::socket(AF_INET, SOCK_STREAM | kFlags, 0));
  if (!made) return made;
  SwitchOn(made, SOL_SOCKET, SO_REUSEADDR);
  SwitchOn(made, IPPROTO_TCP, TCP_NODELAY);  // its connections inherit both
  SwitchOn(made, SOL_SOCKET, SO_KEEPALIVE);
  const sockaddr_in any{.sin_family = AF_INET, .sin_port = htons(static_cast<in_port_t>(port))};
  if (::bind(made.fd_, reinterpret_cast<const sockaddr*>(&any), sizeof any) != 0 ||
      ::listen(made.fd_, SOMAXCONN) != 0)
    return Socket();
  return made;
}

Socket Socket::Call(const addrinfo& address) {
  Socket made(::socket(address.ai_family, SOCK_STREAM | kFlags, 0));
  if (!made) return made;
  SwitchOn(made, IPPROTO_TCP, TCP_NODELAY);
  // What hasn't left when the connection is given up must not arrive when the line is back.
  const linger drop{.l_onoff = 1, .l_linger = 0};
  ::setsockopt(made.fd_, SOL_SOCKET, SO_LINGER, &drop, sizeof drop);
  // EINPROGRESS is the usual result here, as the handshake goes on in the background.
  if (::connect(made.fd_, address.ai_addr, address.ai_addrlen) != 0 && errno != EINPROGRESS)
    return Socket();
  return made;
}

Socket Socket::accept() const { return Socket(::accept4(fd_, nullptr, nullptr, kFlags)); }

// A socket without a peer makes getpeername fail, which tells a failed Call from a finished one.
bool Socket::connected() const {
  sockaddr_storage peer{};
  socklen_t size = sizeof peer;
  return ::getpeername(fd_, reinterpret_cast<sockaddr*>(&peer), &size) == 0;
}

bool Socket::receive(std::string& input) const {
  char bytes[65536];
  const ssize_t count = ::recv(fd_, bytes, sizeof bytes, 0);
  if (count > 0) input.append(bytes, count);
  // Zero bytes mean that the peer has closed; EAGAIN and EINTR only mean to try later.
  return count > 0 || (count < 0 && NotNow());
}

bool Socket::send(std::string& output) const {
  if (output.empty()) return true;
  const ssize_t count = ::send(fd_, output.data(), output.size(), MSG_NOSIGNAL);
  if (count > 0) output.erase(0, count);
  return count >= 0 || NotNow();
}

}  // namespace ua
