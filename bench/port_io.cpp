// One I/O pass over open TCP ports: idle, and with a message in and a frame out on each.
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <memory>
#include <vector>

#include "port/iopass.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace {

// Fills the shared port tables with loopback TCP connections, one for each port, and resets them
// at its end. Since those tables belong to the whole process, two Sites must not be alive at once.
class Site {
 public:
  explicit Site(int ports) : blocks_(static_cast<std::size_t>(ports)) {
    ResetSharedState();
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(listener, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener, ports);
    // The port number was left at 0, so the kernel chose one at the bind. This reads it back for
    // the connects below.
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);

    MaxPortNum = static_cast<WORD>(ports);
    for (int i = 0; i < ports; ++i) {
      SIO_PARAM_DEF& port = SioParam[i];
      blocks_[static_cast<std::size_t>(i)] = std::make_unique<SIO_PARAM_VELOX_DEF>();
      // The port only borrows the block. blocks_ frees it after the destructor's body has reset
      // the tables.
      port.m_psVelox = blocks_[static_cast<std::size_t>(i)].get();
      port.ProtocolIdx = 8;
      port.NetType = NET_TCP_CLIENT;
      port.LiSock = port.ReceiveLiSock = port.ReceiveCommSock = -1;
      port.CommSock = socket(AF_INET, SOCK_STREAM, 0);
      connect(port.CommSock, reinterpret_cast<sockaddr*>(&address), sizeof address);
      // After the connect, since a connect on a non-blocking socket may return before the
      // connection stands.
      fcntl(port.CommSock, F_SETFL, O_NONBLOCK);
      // Accepting in the same turn as connecting makes peers_[i] the far end of port i.
      peers_.push_back(accept4(listener, nullptr, nullptr, SOCK_NONBLOCK));
      ValidPort[iValidPortNum++] = i;
    }
    close(listener);
    PollAllPort();  // opens them
  }
  ~Site() {
    for (const int peer : peers_) close(peer);
    for (int i = 0; i < MaxPortNum; ++i) {
      close(SioParam[i].CommSock);
      PortWriteDataFree(i);
    }
    ResetSharedState();
  }
  const std::vector<int>& peers() const { return peers_; }

 private:
  std::vector<std::unique_ptr<SIO_PARAM_VELOX_DEF>> blocks_;
  std::vector<int> peers_;
};

void Idle(benchmark::State& state) {
  const Site site(static_cast<int>(state.range(0)));
  for (auto _ : state) PollAllPort();
}
BENCHMARK(Idle)->Arg(10)->Arg(40)->Arg(160)->Unit(benchmark::kMicrosecond);

void Busy(benchmark::State& state) {
  const Site site(static_cast<int>(state.range(0)));
  char message[100] = {};
  for (auto _ : state) {
    state.PauseTiming();
    for (int i = 0; i < MaxPortNum; ++i) {
      const int peer = site.peers()[static_cast<std::size_t>(i)];
      // Takes the frame of the pass before, else the socket buffers would fill over the
      // iterations. The peer is non-blocking, so recv returns -1 once nothing is left.
      while (recv(peer, message, sizeof message, 0) > 0) {
      }
      if (send(peer, message, sizeof message, 0) != sizeof message) state.SkipWithError("peer");
      SioParam[i].RecvBuf.MsgCnt = 0;
      AddNode(i, message, sizeof message);
    }
    state.ResumeTiming();
    PollAllPort();
    state.PauseTiming();
    // Untimed as well. A pass that leaves a port out must not count as a fast one, so each port
    // needs its 100 bytes in and its queue empty.
    for (int i = 0; i < MaxPortNum; ++i)
      if (SioParam[i].RecvBuf.MsgCnt != sizeof message || SioParam[i].WriteData != nullptr)
        state.SkipWithError("a port wasn't served");
    state.ResumeTiming();
  }
}
BENCHMARK(Busy)->Arg(10)->Arg(40)->Arg(160)->Unit(benchmark::kMicrosecond);

}  // namespace
