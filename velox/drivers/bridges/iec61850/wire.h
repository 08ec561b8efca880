// The sockets of these drivers, and the thread that each driver has for all its ports.
//
// The thread waits for its sockets without the lock, and makes each pass with it. Nothing in a
// pass waits. So the slots, which come with the lock, share everything with the passes, and only
// queue their work and wake the thread.
#pragma once

#include <poll.h>

#include "driverkit/jobs/worker.h"
#include "drivers/bridges/iec61850/items.h"
#include "stacks/mms/client.h"

namespace iec61850 {

class Socket {
 public:
  Socket() = default;
  explicit Socket(int fd) : fd_(fd) {}
  Socket(Socket&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  Socket& operator=(Socket&& other) noexcept;
  ~Socket();

  // Without a descriptor when it failed; errno says why.
  static Socket Call(const Route& route);
  static Socket Listen(const Route& route);
  Socket accept(std::string& from) const;

  explicit operator bool() const { return fd_ >= 0; }
  int fd() const { return fd_; }
  void keepAlive(int seconds) const;  // at most: 30 s, as for 0

  // A socket that fails ends the association.
  void receive(int commid, mms::Association& association) const;
  void send(int commid, mms::Association& association) const;

 private:
  int fd_ = -1;
};

class Loop {
 public:
  // `pass` gets the time. It comes when a socket has news, when it is woken, and at least every
  // `rest` milliseconds: what a pass leaves undone wakes the next one.
  void start(void (*pass)(double now), int rest);
  void stop() { worker_.stop(); }
  void wake() const;
  // In a pass: what the next one is to wait for.
  void watch(const Socket& socket, bool read, bool write);

 private:
  Socket bell_;
  std::vector<pollfd> watched_;
  kit::Worker worker_;
};

// A connection to an IED.
struct Link {
  Socket socket;
  std::shared_ptr<mms::Client> client;  // none between a connection's end and the next call

  bool open() const { return client && client->association.open(); }
  bool ended() const { return client && client->association.closed(); }
  void call(const Route& route, double timeOut, int heartbeat, double now);
  void serve(int commid, Loop& loop, double now);
  void hangUp(int commid);  // requests that wait are forgotten
};

}  // namespace iec61850
