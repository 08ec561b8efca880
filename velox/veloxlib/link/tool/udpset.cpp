#include "link/tool/udpset.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <vector>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "device/netcard.h"
#include "link/syncframes.h"
#include "link/tool/toolservice.h"
#include "port/iopass.h"

namespace {

constexpr int kServingTick = 9;  // a new socket serves when it is older than this many 0.5 s
constexpr int kOldestTick = 1000;
constexpr int kSocketBuffer = 16384;
constexpr int kFailuresToClose = 1000;
constexpr int kSendTries = 5;
constexpr int kMostFullReads = 8;
constexpr std::size_t kHeader = 5;  // port, command, length
constexpr DWORD kLoopback = 0x7F000001;

bool Serving() { return DsDedurizuvu.SocketUdp >= 0 && DsDedurizuvu.SocketCntUdp > kServingTick; }

// Forgets who has been silent for too long.
void ExpireClients() {
  constexpr double kSession = 30, kLock = 10;  // seconds
  const double now = TimeEx2();
  for (UDP_SET_DEF& session : std::span(DsDedurizuvu.UdpParam).first(kUdpSessions))
    if (session.CommIp != 0 && now - session.dlocktime > kSession) session = {};
  if (now - DsDedurizuvu.dUdplocktime > kLock) DsDedurizuvu.LockCommIpUdp = 0;
}

void OpenSocket() {
  for (UDP_SET_DEF& session : std::span(DsDedurizuvu.UdpParam).first(kUdpSessions))
    std::memset(session.WatchPort, 0, sizeof session.WatchPort);
  const int sock = ::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (sock < 0) return;
  const int on = 1;
  ::setsockopt(sock, SOL_SOCKET, SO_RCVBUF, &kSocketBuffer, sizeof kSocketBuffer);
  ::setsockopt(sock, SOL_SOCKET, SO_SNDBUF, &kSocketBuffer, sizeof kSocketBuffer);
  for (int option : {SO_KEEPALIVE, SO_REUSEADDR, SO_BROADCAST})
    ::setsockopt(sock, SOL_SOCKET, option, &on, sizeof on);
  sockaddr_in local{};
  local.sin_family = AF_INET;
  local.sin_port = htons(DsDedurizuvu.PortNumberUdp);
  if (::bind(sock, reinterpret_cast<sockaddr*>(&local), sizeof local) != 0) {
    VLOG("TIP_(%04d): CloseUdpSetSocket with bind %d error %d(%s)\n", ProcessId(),
         DsDedurizuvu.PortNumberUdp, errno, std::strerror(errno));
    ::close(sock);
    return;
  }
  DsDedurizuvu.iNoUdpSendNum = 0;
  DsDedurizuvu.SocketUdp = sock;
}

// The session of a sender; a new one is admitted from the networks of cards 0 and 1 only.
int SessionFor(DWORD address) {
  if (address == 0) return -1;  // the mark of a free session
  for (int i = 0; i < kUdpSessions; ++i)
    if (DsDedurizuvu.UdpParam[i].CommIp == address) return i;
  const auto third = [](DWORD ip) { return ip >> 8 & 255; };
  const DWORD sender = ntohl(address);
  if (third(sender) != third(HostIpAddr.AllIpAddr[0]) &&
      third(sender) != third(HostIpAddr.AllIpAddr[1]))
    return -1;
  for (int i = 0; i < kUdpSessions; ++i)
    if (DsDedurizuvu.UdpParam[i].CommIp == 0) {
      DsDedurizuvu.UdpParam[i].CommIp = address;
      return i;
    }
  return -1;
}

void HandleDatagram(int idx, std::span<const BYTE> datagram) {
  UDP_SET_DEF& session = DsDedurizuvu.UdpParam[idx];
  session.dlocktime = TimeEx2();
  if (datagram.size() < kHeader) return;  // no frame, so it says nothing about the framing
  const bool synced = datagram.size() >= sizeof kSyncHead &&
                      std::memcmp(datagram.data(), kSyncHead, sizeof kSyncHead) == 0;
  if (session.bSetVersionFlag == 0) {
    session.bVersion = synced;
    session.bSetVersionFlag = 1;
  }
  if (session.bVersion == 1) {
    if (!synced) return;
    datagram = datagram.subspan(sizeof kSyncHead);
  }
  ByteReader in(datagram);
  const BYTE port = in.u8();
  const WORD command = in.u16be();
  const WORD length = in.u16be();
  if (!in.ok()) return;
  if (session.bVersion == 0 && port >= MaxPortNum && (port < 200 || port > 202)) {
    ConsolePrint("UdpSetCommProcess: rtumsg->PortIdx = %d\n", port);
    return;
  }
  // A frame whose end is missing is no request.
  if (length > in.left()) {
    ConsolePrint("UdpSetCommProcess: rtumsg->MsgLen = %d\n", length);
    return;
  }
  SetUdpCmdProcess({port, command, in.bytes(length), {idx, 0}});
}

}  // namespace

void CreatUdpSetSock() {
  StartToolService();
  NetCardUpdate();  // a card may get its address behind the start
  ExpireClients();
  if (DsDedurizuvu.SocketUdp < 0)
    OpenSocket();
  else if (DsDedurizuvu.SocketCntUdp < kOldestTick)
    ++DsDedurizuvu.SocketCntUdp;
}

void CloseUdpSetSock() {
  if (DsDedurizuvu.SocketUdp >= 0) ::close(DsDedurizuvu.SocketUdp);
  DsDedurizuvu.SocketUdp = -1;
  DsDedurizuvu.SocketCntUdp = 0;
  DsDedurizuvu.iNoUdpSendNum = 0;
}

void AddUdpSetFdToSet(PollSet& set) { set.add(DsDedurizuvu.SocketUdp, false); }

void UdpSetCommProcess(const PollSet& set) {
  if (!Serving()) return;
  const int sock = DsDedurizuvu.SocketUdp;
  if (set.failed(sock) || set.invalid(sock)) {
    CloseUdpSetSock();
    return;
  }
  if (!set.readable(sock)) return;
  static std::vector<BYTE> buffer(kSocketBuffer);
  ssize_t got = kSocketBuffer;
  for (int i = 0; i < kMostFullReads && got == kSocketBuffer; ++i) {
    sockaddr_in from{};
    socklen_t size = sizeof from;
    got = ::recvfrom(sock, buffer.data(), buffer.size(), 0, reinterpret_cast<sockaddr*>(&from),
                     &size);
    if (got < 0) return;
    if (CheckIsMySelftIpAddr(ntohl(from.sin_addr.s_addr))) continue;
    const int idx = SessionFor(from.sin_addr.s_addr);
    if (idx >= 0) HandleDatagram(idx, {buffer.data(), static_cast<std::size_t>(got)});
    if (DsDedurizuvu.SocketUdp != sock) return;
  }
}

BOOL CheckIsMySelftIpAddr(DWORD addr) {
  if (addr == kLoopback) return TRUE;
  for (DWORD own : HostIpAddr.AllIpAddr)
    if (own == addr) return TRUE;
  return CheckIsFendIpAddr(addr);
}

void SetUdpSend(int idx, std::span<const BYTE> frame) {
  if (!Serving() || idx < 0 || idx >= kUdpSessions || DsDedurizuvu.UdpParam[idx].CommIp == 0)
    return;
  sockaddr_in to{};
  to.sin_family = AF_INET;
  to.sin_addr.s_addr = DsDedurizuvu.UdpParam[idx].CommIp;
  to.sin_port = htons(DsDedurizuvu.PortNumberUdp);  // the tool listens on the same number
  // A full socket gets a moment to drain, but not for every message: a tool that was
  // unplugged would hold up the loop.
  const int tries = DsDedurizuvu.iNoUdpSendNum == 0 ? kSendTries : 1;
  for (int i = 0; i < tries; ++i) {
    if (i > 0) ::usleep(1000);
    if (::sendto(DsDedurizuvu.SocketUdp, frame.data(), frame.size(), 0,
                 reinterpret_cast<sockaddr*>(&to),
                 sizeof to) == static_cast<ssize_t>(frame.size())) {
      DsDedurizuvu.iNoUdpSendNum = 0;
      return;
    }
    DsDedurizuvu.iNoUdpSendNum = DsDedurizuvu.iNoUdpSendNum + 1;
    if (DsDedurizuvu.iNoUdpSendNum > kFailuresToClose || errno == ENETUNREACH) {
      CloseUdpSetSock();
      return;
    }
  }
}

void ByPassRecvData(int commid, unsigned char* buf, int len) {
  if (len <= 0) return;
  const std::span<const BYTE> bytes(buf, static_cast<std::size_t>(len));
  const BYTE port = static_cast<BYTE>(commid);
  for (int i = 0; i < kUdpSessions; ++i) SendToolMessage(port, kWatchReceived, bytes, {i, 0});
  // The TCP client watches the port like any other.
  if (DsDedurizuvu.SocketTcp > 0 && DsDedurizuvu.TcpsetParam.WatchPort[port] != 0)
    SendToolMessage(port, kWatchReceived, bytes, {0, 1});
}
