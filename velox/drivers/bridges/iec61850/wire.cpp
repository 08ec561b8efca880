#include "drivers/bridges/iec61850/wire.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/debugtext.h"
#include "base/lock.h"
#include "base/time/xtime.h"
#include "driverkit/line/collector.h"
#include "port/netsocket.h"

namespace iec61850 {
namespace {

constexpr int kLongestIdle = 30, kBacklog = 16;
constexpr int kFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;
constexpr std::size_t kAtOnce = 16 * 1024;

bool Reach(int (*how)(int, const sockaddr*, socklen_t), const Socket& socket,
           const std::string& address, std::uint16_t port) {
  sockaddr_in to{.sin_family = AF_INET, .sin_port = htons(port)};
  errno = EINVAL;
  return ::inet_pton(AF_INET, address.c_str(), &to.sin_addr) == 1 &&
         (how(socket.fd(), reinterpret_cast<sockaddr*>(&to), sizeof to) == 0 ||
          errno == EINPROGRESS);
}

void SwitchOn(const Socket& socket, int level, int option) {
  const int on = 1;
  ::setsockopt(socket.fd(), level, option, &on, sizeof on);
}

const char* Failure() { return ::strerrordesc_np(errno); }
bool OnlyWaits() { return errno == EAGAIN || errno == EINTR; }

}  // namespace

Socket& Socket::operator=(Socket&& other) noexcept {
  std::swap(fd_, other.fd_);
  return *this;
}

Socket::~Socket() {
  const int before = errno;
  if (fd_ >= 0) ::close(fd_);
  errno = before;
}

Socket Socket::Call(const Route& route) {
  Socket socket(::socket(AF_INET, SOCK_STREAM | kFlags, 0));
  // What hasn't arrived when the connection is given up must not arrive when the line is back.
  const linger drop{.l_onoff = 1, .l_linger = 0};
  ::setsockopt(socket.fd(), SOL_SOCKET, SO_LINGER, &drop, sizeof drop);
  // An address that this unit doesn't have may be its twin's.
  if (socket) Reach(::bind, socket, route.from, 0);
  return socket && Reach(::connect, socket, route.address, route.port) ? std::move(socket)
                                                                       : Socket{};
}

Socket Socket::Listen(const Route& route) {
  Socket socket(::socket(AF_INET, SOCK_STREAM | kFlags, 0));
  if (!socket) return {};
  SwitchOn(socket, SOL_SOCKET, SO_REUSEADDR);
  const bool listens =
      Reach(::bind, socket, route.address, route.port) && ::listen(socket.fd_, kBacklog) == 0;
  return listens ? std::move(socket) : Socket{};
}

Socket Socket::accept(std::string& from) const {
  sockaddr_in peer{};
  socklen_t size = sizeof peer;
  Socket socket(::accept4(fd_, reinterpret_cast<sockaddr*>(&peer), &size, kFlags));
  if (socket) from = Dotted(peer.sin_addr.s_addr);
  return socket;
}

void Socket::keepAlive(int seconds) const {
  constexpr int kInterval = 2, kProbes = 5;
  SwitchOn(*this, IPPROTO_TCP, TCP_NODELAY);
  set_keepalive(fd_, 1, seconds > 0 ? std::min(seconds, kLongestIdle) : kLongestIdle, kInterval,
                kProbes);
}

void Socket::receive(int commid, mms::Association& association) const {
  BYTE bytes[kAtOnce];
  const ssize_t count = ::recv(fd_, bytes, sizeof bytes, 0);
  if (count == 0) return association.abort("the peer has hung up");
  if (count < 0) return OnlyWaits() ? void() : association.abort(Failure());
  const mms::Bytes got(bytes, static_cast<std::size_t>(count));
  association.transport().receive(got);
  SIO_PARAM_DEF& port = SioParam[commid];
  port.RecvCharNum += got.size();
  port.PortRecvDataTime = TimeEx2();
  kit::CountGoodFrame(commid, got);
}

void Socket::send(int commid, mms::Association& association) const {
  isotcp::Connection& transport = association.transport();
  while (!transport.output().empty()) {
    const mms::Bytes bytes = transport.output();
    const ssize_t count = ::send(fd_, bytes.data(), std::min(bytes.size(), kAtOnce), MSG_NOSIGNAL);
    if (count < 0) return OnlyWaits() ? void() : association.abort(Failure());
    WatchDataPutDispBuf(commid, kWatchSent, bytes.data(), static_cast<int>(count));
    SioParam[commid].SendCharNum += static_cast<std::size_t>(count);
    transport.taken(static_cast<std::size_t>(count));
  }
}

void Loop::start(void (*pass)(double now), int rest) {
  stop();
  bell_ = Socket(::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC));
  const auto body = [this, pass, rest](kit::Stop& stop) {
    bool busy = false;
    do {
      busy = ::poll(watched_.data(), watched_.size(), rest) != 0;
      eventfd_t rung = 0;
      ::eventfd_read(bell_.fd(), &rung);
      const VeloxLock lock;
      watched_.assign(1, {bell_.fd(), POLLIN, 0});
      if (!stop.requested()) pass(TimeEx2());
      // The pause lets the main loop have the lock, however busy the peers keep us.
    } while (busy ? stop.sleep(std::chrono::milliseconds(1)) : !stop.requested());
  };
  watched_.clear();
  if (!worker_.start(body, [this] { wake(); }))
    VLOG("there is no thread for the IEC 61850 ports\n");
}

void Loop::wake() const {
  if (bell_) ::eventfd_write(bell_.fd(), 1);
}

void Loop::watch(const Socket& socket, bool read, bool write) {
  watched_.push_back(
      {socket.fd(), static_cast<short>((read ? POLLIN : 0) | (write ? POLLOUT : 0)), 0});
}

void Link::call(const Route& route, double timeOut, int heartbeat, double now) {
  client = std::make_shared<mms::Client>(route.terms, timeOut, heartbeat, now);
  socket = Socket::Call(route);
  socket ? socket.keepAlive(heartbeat) : client->association.abort(Failure());
}

void Link::serve(int commid, Loop& loop, double now) {
  if (!client) return;
  mms::Association& association = client->association;
  if (socket) socket.receive(commid, association);
  client->serve(now);
  if (!socket) return;
  socket.send(commid, association);
  if (association.closed()) return client->serve(now);
  loop.watch(socket, true, !association.transport().output().empty());
}

void Link::hangUp(int commid) {
  if (open()) {
    client->association.abort("released");
    socket.send(commid, client->association);
  }
  *this = {};
}

}  // namespace iec61850
