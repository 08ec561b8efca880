#include "port/unheard.h"

#include "ports.h"

namespace {

// Its window closes after a few kilobytes, as a relay's does that the network has lost.
class DeafPeer {
 public:
  DeafPeer() : listener_(::socket(AF_INET, SOCK_STREAM, 0)) {
    const int room = 2048;
    ::setsockopt(listener_, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    sockaddr_in here{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof here;
    ::bind(listener_, reinterpret_cast<sockaddr*>(&here), size);
    ::listen(listener_, 1);
    ::getsockname(listener_, reinterpret_cast<sockaddr*>(&here), &size);
    port = ntohs(here.sin_port);
  }
  ~DeafPeer() {
    ::close(line_);
    ::close(listener_);
  }
  void accept() { line_ = ::accept(listener_, nullptr, nullptr); }
  // All that still arrives, until the connection ends.
  std::string hears() {
    std::string all;
    char some[4096];
    for (ssize_t count; (count = ::recv(line_, some, sizeof some, 0)) > 0;) all.append(some, count);
    return all;
  }

  DWORD port = 0;

 private:
  int listener_, line_ = -1;
};

TEST_F(Ports, WhatThePeerHasNotHeardIsDroppedWithItsConnection) {
  for (const bool closedByItsDriver : {false, true}) {
    DeafPeer peer;
    const int port = add(NET_TCP_CLIENT, peer.port);
    ASSERT_TRUE(opens(port));
    peer.accept();
    EXPECT_FALSE(DropUnheard(port)) << "nothing has left";
    const std::string poll(8000, 'p'), control = "move";
    SendDataToPort(port, poll.data(), static_cast<int>(poll.size()));
    SendDataToPort(port, control.data(), static_cast<int>(control.size()));
    for (int i = 0; i < 20; ++i) pass();
    ResetWhenClosed(port, closedByItsDriver);
    if (closedByItsDriver)
      CloseNetPort(port, 0, 0, 0, "test", __LINE__);
    else
      EXPECT_TRUE(DropUnheard(port));
    EXPECT_NE(SioParam[port].OpenFlag, kPortOpen);
    EXPECT_EQ(peer.hears().find(control), std::string::npos) << closedByItsDriver;
  }
}

}  // namespace
