// A TCP peer whose window closes after a few kilobytes, as a relay's does that the network has
// lost.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>

class DeafPeer {
 public:
  DeafPeer() : listener_(::socket(AF_INET, SOCK_STREAM, 0)) {
    const int room = 2048;
    ::setsockopt(listener_, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    here_ = {.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof here_;
    ::bind(listener_, reinterpret_cast<sockaddr*>(&here_), size);
    ::listen(listener_, 1);
    ::getsockname(listener_, reinterpret_cast<sockaddr*>(&here_), &size);
    port = ntohs(here_.sin_port);
  }
  ~DeafPeer() {
    ::close(line_);
    ::close(listener_);
  }
  DeafPeer(const DeafPeer&) = delete;
  DeafPeer& operator=(const DeafPeer&) = delete;

  void accept() { line_ = ::accept(listener_, nullptr, nullptr); }
  // All that still arrives, until the connection ends.
  std::string hears() {
    std::string all;
    char some[4096];
    for (ssize_t count; (count = ::recv(line_, some, sizeof some, 0)) > 0;) all.append(some, count);
    return all;
  }
  // A caller's socket, on which nothing arrives any more.
  int deadLine() const {
    const int caller = ::socket(AF_INET, SOCK_STREAM, 0);
    ::connect(caller, reinterpret_cast<const sockaddr*>(&here_), sizeof here_);
    const char some[4096] = {};
    while (::send(caller, some, sizeof some, MSG_DONTWAIT) > 0) {
    }
    return caller;
  }

  unsigned port = 0;

 private:
  int listener_, line_ = -1;
  sockaddr_in here_{};
};
