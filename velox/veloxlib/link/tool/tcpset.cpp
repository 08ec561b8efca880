#include "link/tool/tcpset.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/log.h"
#include "link/syncframes.h"
#include "link/tool/toolservice.h"
#include "port/sockets/sock_util.h"

namespace {

constexpr int kSocketBuffer = 16384;
constexpr std::uint64_t kIdlePolls = 10000;   // in a row: then the client has gone
constexpr std::size_t kMostUnsent = 1 << 20;  // a client that leaves more unread is dropped

constexpr std::size_t kNoFrame = 1 << 16;

int sockfd = -1;
std::uint64_t _life_counter;
std::uint64_t _t_last_recved_some_bytes;
constexpr std::uint64_t _life_counter_unit_in_msec = 1;

// A head that another one follows at once is the rest of a broken frame: no port is called EB.
std::size_t DataLength(const BYTE* header) {
  return header[0] == kSyncHead[0] ? kNoFrame : std::size_t{header[3]} << 8 | header[4];
}

SyncFrames& Received() {
  static SyncFrames frames({.header = 5, .dataLength = DataLength, .mostData = kToolDataBytes});
  return frames;
}
std::string unsent;  // what the client's socket didn't take yet

void CloseClient() {
  if (DsDedurizuvu.SocketTcp >= 0) ::close(DsDedurizuvu.SocketTcp);
  DsDedurizuvu.SocketTcp = -1;
  unsent.clear();
}

short Events(int fd, short wanted) {
  pollfd entry{fd, wanted, 0};
  if (::poll(&entry, 1, 0) >= 0) return entry.revents;
  return errno == EINTR ? short{0} : short{POLLNVAL};
}

void tcpset_accept() {
  const short events = Events(sockfd, POLLIN | POLLPRI);
  if (events & (POLLPRI | POLLNVAL | POLLERR)) {
    ConsolePrint("close server socket %d ?\n", sockfd);
    ::close(sockfd);
    sockfd = -1;
    return;
  }
  if (!(events & POLLIN)) return;
  sockaddr_in peer{};
  std::size_t size = sizeof peer;
  const int sock = accept_tcp_connection(sockfd, reinterpret_cast<sockaddr*>(&peer), &size, 1,
                                         kSocketBuffer, kSocketBuffer, eNonBlock);
  if (sock < 0) return;
  if (DsDedurizuvu.SocketTcp >= 0) {
    ConsolePrint("close old socket %d\n", DsDedurizuvu.SocketTcp);
    CloseClient();
  }
  // What another client had asked for was his. One that only watches is dropped for its silence,
  // and goes on watching when it is back.
  Received().clear();
  UDP_SET_DEF& session = DsDedurizuvu.TcpsetParam;
  if (session.CommIp != peer.sin_addr.s_addr) session = {};
  session.RecvBuf.BufSize = kSocketBuffer;
  session.bVersion = 1;  // every frame on TCP has the sync head
  session.CommIp = peer.sin_addr.s_addr;
  char address[INET_ADDRSTRLEN] = "";
  ::inet_ntop(AF_INET, &peer.sin_addr, address, sizeof address);
  SetText(session.clientIp, address);
  DsDedurizuvu.SocketTcp = sock;
  _t_last_recved_some_bytes = _life_counter;
  ConsolePrint("server:(csock=%d) got connection from %s port %d\n", sock, address,
               ntohs(peer.sin_port));
}

bool check_sock_is_in_active() {
  const std::uint64_t idle = _life_counter - _t_last_recved_some_bytes;
  if (idle * _life_counter_unit_in_msec < kIdlePolls) return true;
  ConsolePrint("check_sock_is_in_active failed: counter: %lld no data recved\n",
               static_cast<long long>(idle));
  return false;
}

void Read() {
  static std::vector<BYTE> buffer(kSocketBuffer);
  for (;;) {
    // What doesn't fit stays in the socket until frames have been taken.
    const std::size_t most = std::min(buffer.size(), Received().room());
    if (most == 0) return;
    const ssize_t got = ::recv(DsDedurizuvu.SocketTcp, buffer.data(), most, 0);
    if (got < 0 && (errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR)) return;
    if (got <= 0) {
      CloseClient();
      return;
    }
    Received().append(buffer.data(), static_cast<std::size_t>(got));
    _t_last_recved_some_bytes = _life_counter;
    if (static_cast<std::size_t>(got) < most) return;
  }
}

void Flush() {
  while (!unsent.empty()) {
    const ssize_t sent =
        ::send(DsDedurizuvu.SocketTcp, unsent.data(), unsent.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    if (sent < 0 && errno == EINTR) continue;
    if (sent < 0 && (errno == EAGAIN || errno == EWOULDBLOCK)) return;
    if (sent < 0) {
      CloseClient();
      return;
    }
    unsent.erase(0, static_cast<std::size_t>(sent));
  }
}

}  // namespace

void tcpset_init_socket() {
  if (sockfd >= 0) return;
  StartToolService();
  sockfd = create_tcp_server(0, kToolTcpPort, 1, 1, kSocketBuffer, kSocketBuffer, eNonBlock, 1);
  if (sockfd < 0) {
    ConsolePrint("failed to create tcp server to listen on (%d) : os_err: %d, %s!\n", kToolTcpPort,
                 errno, std::strerror(errno));
    return;
  }
  DsDedurizuvu.SocketTcp = -1;
  _life_counter = _t_last_recved_some_bytes = 0;
}

void TcpSetCommProcess() {
  tcpset_init_socket();
  if (sockfd >= 0) tcpset_accept();
  if (DsDedurizuvu.SocketTcp < 0) return;
  const short events = Events(DsDedurizuvu.SocketTcp, POLLIN | POLLPRI);
  if (events & (POLLPRI | POLLNVAL))
    CloseClient();
  else if (events != 0)
    Read();
  else
    ++_life_counter;
  if (DsDedurizuvu.SocketTcp >= 0) Flush();
  if (DsDedurizuvu.SocketTcp >= 0 && !check_sock_is_in_active()) CloseClient();
}

void TcpsetRecvDataProcess() {
  if (DsDedurizuvu.SocketTcp < 0) return;
  const std::span<const BYTE> frame = Received().next();
  if (const auto loss = Received().loss();
      loss.why == SyncFrames::Loss::kTooLong && loss.length != kNoFrame)
    UdpSendDebugF(kDebugSystem, "recvfrom IP:%08x msglen = %d >= %d(sizeof(msg.msgdata))\n",
                  DsDedurizuvu.TcpsetParam.CommIp, static_cast<int>(loss.length), kRingBytes);
  if (frame.empty()) return;
  if (DsDedurizuvu.TcpsetParam.bSetVersionFlag == 0) {
    DsDedurizuvu.TcpsetParam.bSetVersionFlag = 1;
    for (int line : {1, 2})
      ConsolePrint("%d.pTcpParam->bSetVersionFlag=%d pTcpParam->bVersion=%d\n", line, 1, 1);
  }
  // The handler may close this client and its buffer with it.
  const std::vector<BYTE> own(frame.begin(), frame.end());
  ByteReader in(own);
  const BYTE port = in.u8();
  const WORD command = in.u16be();
  const WORD length = in.u16be();
  SetUdpCmdProcess({port, command, in.bytes(length), {0, 1}});
}

void SetTcpsetSend(std::span<const BYTE> frame) {
  if (DsDedurizuvu.SocketTcp < 0) return;
  if (unsent.size() + frame.size() > kMostUnsent) {
    CloseClient();
    return;
  }
  unsent.append(reinterpret_cast<const char*>(frame.data()), frame.size());
  Flush();
}
