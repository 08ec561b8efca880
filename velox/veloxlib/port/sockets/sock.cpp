/*
 * Wraps the system's socket calls so that callers pass sizes as std::size_t and needn't care about
 * signals. Uninterrupted repeats a call that a signal broke off, and WithLength carries a length
 * in and out; the wrappers are built from these two where they apply. Failures are mostly reported
 * as the system does, by -1 and errno. Only sock_connect_2 has a course of its own: it starts a
 * connection without blocking, waits in sock_select and asks sock_getsockopt for the outcome.
 */
#include "port/sockets/sock.h"

#include <fcntl.h>
#include <netdb.h>
#include <unistd.h>

#include <cerrno>

namespace {
// The whole call runs again, so a `call` that changes its arguments must set them up anew each
// time, as sock_accept and sock_select do.
template <class Call>
auto Uninterrupted(Call call) {
  auto result = call();
  while (result == -1 && errno == EINTR) result = call();
  return result;
}

// Address lengths are sizes here and socklen_t there.
template <class Call>
auto WithLength(std::size_t* len, Call call) {
  // A null `len` is passed on as null, for callers that don't want the address.
  socklen_t length = len != nullptr ? static_cast<socklen_t>(*len) : 0;
  const auto result = call(len != nullptr ? &length : nullptr);
  // Written back after a failure, too.
  if (len != nullptr) *len = length;
  return result;
}

int SetFlags(sock_t s, int flags) {
  return Uninterrupted([&] { return fcntl(s, F_SETFL, flags); });
}
}  // namespace

// Programs that the process starts inherit no socket: one that runs on would keep a port taken.
sock_t sock_socket(int domain, int type, int protocol) {
  return socket(domain, type | SOCK_CLOEXEC, protocol);
}

sock_t sock_accept(sock_t s, sockaddr* addr, std::size_t* len) {
  return WithLength(len, [&](socklen_t* length) {
    const socklen_t room = length != nullptr ? *length : 0;
    return Uninterrupted([&] {
      if (length != nullptr) *length = room;
      // On Linux the new socket doesn't take over O_NONBLOCK from the listening one; who needs it
      // must set it.
      return accept4(s, addr, length, SOCK_CLOEXEC);
    });
  });
}

int sock_bind(sock_t s, const sockaddr* addr, std::size_t len) {
  return bind(s, addr, static_cast<socklen_t>(len));
}

int sock_connect(sock_t s, const sockaddr* addr, std::size_t len) {
  return Uninterrupted([&] { return connect(s, addr, static_cast<socklen_t>(len)); });
}

// Without a timeout, or with one of zero, it is a plain connect. Otherwise it returns 0 once
// connected, or -1 with the reason in errno.
int sock_connect_2(sock_t s, const sockaddr* addr, std::size_t len, const timeval* timeout) {
  if (timeout == nullptr || (timeout->tv_sec == 0 && timeout->tv_usec == 0))
    return sock_connect(s, addr, len);
  const int flags = Uninterrupted([&] { return fcntl(s, F_GETFL); });
  if (flags == -1 || SetFlags(s, flags | O_NONBLOCK) == -1) return -1;
  const int result = sock_connect(s, addr, len);
  const int reason = errno;
  // The socket gets its own mode back before the wait, so each later return leaves it as it was;
  // the attempt goes on regardless. fcntl may change errno, hence `reason`.
  SetFlags(s, flags);
  errno = reason;
  if (result == 0 || sock_toesock(reason) != eEINPROGRESS) return result;
  // FD_SET with such a number would write outside the set.
  if (s >= FD_SETSIZE) {
    errno = EINVAL;
    return -1;
  }
  fd_set writable, except;
  FD_ZERO(&writable);
  FD_SET(s, &writable);
  except = writable;
  const int ready = sock_select(s + 1, nullptr, &writable, &except, timeout);
  // select sets no errno when time runs out. The attempt may still be under way, so the caller
  // should close the socket.
  if (ready == 0) errno = ETIMEDOUT;
  if (ready <= 0) return -1;
  int pending = 0;
  std::size_t size = sizeof pending;
  // Writable means only that the attempt is over. SO_ERROR tells how: 0 when connected,
  // ECONNREFUSED, for instance, when refused.
  if (sock_getsockopt(s, SOL_SOCKET, SO_ERROR, &pending, &size) != 0) return -1;
  if (pending == 0) return 0;
  errno = pending;
  return -1;
}

int sock_listen(sock_t s, int backlog) { return listen(s, backlog); }

ssize_t sock_recv(sock_t s, void* data, std::size_t len, int flags) {
  return Uninterrupted([&] { return recv(s, data, len, flags); });
}

ssize_t sock_recvfrom(sock_t s, void* data, std::size_t len, int flags, sockaddr* from,
                      std::size_t* fromlen) {
  return WithLength(fromlen, [&](socklen_t* length) {
    return Uninterrupted([&] { return recvfrom(s, data, len, flags, from, length); });
  });
}

ssize_t sock_send(sock_t s, const void* data, std::size_t len, int flags) {
  return Uninterrupted([&] { return send(s, data, len, flags); });
}

ssize_t sock_sendto(sock_t s, const void* data, std::size_t len, int flags, const sockaddr* to,
                    std::size_t tolen) {
  return Uninterrupted(
      [&] { return sendto(s, data, len, flags, to, static_cast<socklen_t>(tolen)); });
}

int sock_select(int nfds, fd_set* readable, fd_set* writable, fd_set* except,
                const timeval* timeout) {
  // Linux counts the time down in the structure it is given. The copy spares the caller's, and a
  // repeated call waits only for the rest: of 5 s interrupted after 2, 3 remain.
  timeval left = timeout != nullptr ? *timeout : timeval{};
  return Uninterrupted([&] {
    return select(nfds, readable, writable, except, timeout != nullptr ? &left : nullptr);
  });
}

// Not tried again: on Linux the descriptor is gone even when close is interrupted, and a
// second call could close another thread's new one.
int sock_close(sock_t s) {
  // -1 stands for no socket, so closing one that was never opened succeeds.
  if (s == -1) return 0;
  const int result = close(s);
  return result == -1 && errno == EINTR ? 0 : result;
}

int sock_shutdown(sock_t s, int flag) {
  switch (flag) {
    case eSDRead:
      return shutdown(s, SHUT_RD);
    case eSDWrite:
      return shutdown(s, SHUT_WR);
    case eSDReadWrite:
      return shutdown(s, SHUT_RDWR);
  }
  errno = EINVAL;
  return -1;
}

int sock_setnonblock(sock_t s, block_t mode) {
  const int flags = Uninterrupted([&] { return fcntl(s, F_GETFL); });
  if (flags == -1) return -1;
  // The other flags are kept. Any mode but eNonBlock means blocking.
  return SetFlags(s, mode == eNonBlock ? flags | O_NONBLOCK : flags & ~O_NONBLOCK) == -1 ? -1 : 0;
}

int sock_setsockopt(sock_t s, int level, int name, const void* value, std::size_t len) {
  return setsockopt(s, level, name, value, static_cast<socklen_t>(len));
}

int sock_getsockopt(sock_t s, int level, int name, void* value, std::size_t* len) {
  return WithLength(len,
                    [&](socklen_t* length) { return getsockopt(s, level, name, value, length); });
}

int sock_getpeername(sock_t s, sockaddr* addr, std::size_t* len) {
  return WithLength(len, [&](socklen_t* length) { return getpeername(s, addr, length); });
}

int sock_getsockname(sock_t s, sockaddr* addr, std::size_t* len) {
  return WithLength(len, [&](socklen_t* length) { return getsockname(s, addr, length); });
}

// The result lies in storage that the next lookup overwrites, so copy what is needed.
hostent* sock_gethostbyaddr(const void* addr, std::size_t len, int type) {
  return gethostbyaddr(addr, static_cast<socklen_t>(len), type);
}

int sock_gethostname(char* name, std::size_t len) { return gethostname(name, len); }

// Unlike the others it returns 0 or an EAI code, which gai_strerror explains, not -1 and errno.
int sock_getnameinfo(const sockaddr* addr, std::size_t len, char* host, std::size_t hostlen,
                     char* service, std::size_t servicelen, int flags) {
  return getnameinfo(addr, static_cast<socklen_t>(len), host, static_cast<socklen_t>(hostlen),
                     service, static_cast<socklen_t>(servicelen), flags);
}

// Works in place on 2, 4 or 8 bytes, whatever the host's own byte order; another length gives -1
// and changes nothing.
int sock_swap(void* bytes, std::size_t len) {
  if (len != 2 && len != 4 && len != 8) return -1;
  SwapByteSequence(static_cast<char*>(bytes), static_cast<int>(len));
  return 0;
}
