// TCP for the threads that run a server or a client. Nothing here waits.
#pragma once

#include <string>
#include <utility>

struct addrinfo;

namespace ua {

class Socket {
 public:
  explicit Socket(int fd = -1) : fd_(fd) {}
  Socket(Socket&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  Socket& operator=(Socket&& other) noexcept {
    std::swap(fd_, other.fd_);
    return *this;
  }
  ~Socket();

  static Socket Listen(int port);
  static Socket Call(const addrinfo& address);  // writable when it is through, or has failed
  Socket accept() const;
  bool connected() const;

  explicit operator bool() const { return fd_ >= 0; }
  int fd() const { return fd_; }
  // Both are false when the connection is gone.
  bool receive(std::string& input) const;  // appends what has come
  bool send(std::string& output) const;    // takes away what has left

 private:
  int fd_;
};

}  // namespace ua
