// How network ports come by their sockets and lose them: creating, accepting, closing.
// Bytes move in netio.cpp.
#include "port/netport.h"

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/time/xtime.h"
#include "port/netsocket.h"
#include "port/portqueue.h"
#include "port/serialport.h"
#include "port/unheard.h"
#include "records/state.h"

namespace {

unsigned Ended[kMaxPorts];
bool HungUp[kMaxPorts];

// A caller that is refused may call again at once, for ever.
struct REFUSALS {
  double logged = 0;
  unsigned count = 0;  // since then
};
REFUSALS Refusals[kMaxPorts];

// Whoever has a port's place, on either side of it.
struct CALLER {
  double called = 0, heard = 0;
  bool speaks = false;
  int owner = -1;  // the port whose listener he called
};
CALLER Callers[kMaxPorts][2];
constexpr double kMuteSeconds = 10, kHangingSeconds = 120;
double Turns[kMaxPorts];  // 0: the port's callers take none
bool ByFrames[kMaxPorts];
DWORD Named[kMaxPorts];  // by the port's line; NetCommIpAddr is whoever called last
int Service[kMaxPorts];

void Hear(CALLER& caller) {
  caller.heard = TimeEx2();
  caller.speaks = true;
}

// One that has never said anything keeps nobody else out, and one that hangs not for long: it may
// be the one that calls again.
bool GivesWay(int commid, bool second = false) {
  const CALLER& caller = Callers[commid][second];
  const double now = TimeEx2();
  if (Turns[commid] > 0) return now - caller.called >= Turns[commid];
  return now - caller.heard >= (caller.speaks ? kHangingSeconds : kMuteSeconds);
}

bool HasHungUp(int sock) {
  pollfd entry{sock, POLLRDHUP, 0};
  return sock >= 0 && poll(&entry, 1, 0) > 0;
}

void LogCaller(int commid, const std::string& address) {
  VLOG("TcpAccept: TcpAccept[commid = %d]: %s\n", commid + 1, address.c_str());
}

// True once a minute for each port, after a line with the count.
bool CountRefusal(int commid) {
  REFUSALS& refusals = Refusals[commid];
  ++refusals.count;
  const double now = TimeEx2();
  if (now - refusals.logged < 60) return false;
  VLOG("TcpAccept: Port = %d, callers refused since the last such line: %u\n", commid + 1,
       refusals.count);
  refusals = {now, 0};
  return true;
}

bool IsNetPort(int commid) {
  return SioParam[commid].ProtocolIdx != 0 && SioParam[commid].NetType != NET_SERIAL;
}

void ShareListener(int sock, DWORD netport) {
  for (int i = 0; i < MaxPortNum; ++i) {
    SIO_PARAM_DEF& port = SioParam[i];
    if (!IsNetPort(i)) continue;
    if (IsServer(port.NetType) && port.NetPort == netport) {
      port.LiSock = sock;
      VLOG("OpenNetPort: 端口%d netport=%u lisock=%d\n", i + 1, netport, sock);
    }
    if (IsServer(port.ReceiveNetType) && port.ReceiveNetPort == netport) port.ReceiveLiSock = sock;
  }
}

void LookUpPeerMac(int commid, DWORD address) {
  BYTE mac[sizeof(SIO_PARAM_DEF::NetCommMacAddr)];
  std::memcpy(mac, SioParam[commid].NetCommMacAddr, sizeof mac);
  if (std::any_of(std::begin(mac), std::end(mac), [](BYTE b) { return b != 0; })) return;
  from_ipaddr_get_mac(commid, address, mac, 6);
  std::memcpy(SioParam[commid].NetCommMacAddr, mac, sizeof mac);
}

void OpenMainSide(int commid) {
  SIO_PARAM_DEF& port = SioParam[commid];
  int listener = port.LiSock;
  int sock = port.CommSock;
  int made = CREATE_FAILED;
  switch (port.NetType) {
    case NET_UDP:
    case NET_UDP_PEER_NEXT:
      made = CreateUdpSock(commid, &sock, port.NetPort, port.NetCommIpAddr);
      if (made == CREATED) port.OpenFlag = kPortOpen;
      break;
    case NET_TCP_SERVER:
    case NET_TCP_SERVER_SHARED:
      made = CreateTcpServerSock(commid, &listener, port.NetPort);
      if (made == CREATED) ShareListener(listener, port.NetPort);
      break;
    case NET_TCP_CLIENT:
      if (port.OpenFlag != kPortOpen)
        made = CreateTcpClientSock(commid, &sock, port.NetPort, port.NetCommIpAddr);
      break;
    case NET_MULTICAST:
      made = CreateUdpMuticastClientSock(&sock, port.NetPort, port.NetCommIpAddr);
      if (made != CREATED) break;
      VLOG("OpenNetPort: commid=%d create udp multicast client sussed!,socke=%d\n", commid, sock);
      port.OpenFlag = kPortOpen;
      break;
    default:
      return;
  }
  port.LiSock = listener;
  port.CommSock = sock;
  if (made == CREATED) LookUpPeerMac(commid, port.NetCommIpAddr);
}

void OpenSecondSide(int commid) {
  SIO_PARAM_DEF& port = SioParam[commid];
  int listener = port.ReceiveLiSock;
  int sock = port.ReceiveCommSock;
  int made = CREATE_FAILED;
  switch (port.ReceiveNetType) {
    case NET_UDP:
    case NET_UDP_PEER_NEXT:
      if (port.OpenFlag == kPortOpen) return;
      made = CreateUdpSock(commid, &sock, port.ReceiveNetPort, port.ReceiveNetCommIpAddr);
      if (made == CREATED) port.OpenFlag = kPortOpen;
      break;
    case NET_TCP_SERVER:
    case NET_TCP_SERVER_SHARED:
      made = CreateTcpServerSock(commid, &listener, port.ReceiveNetPort);
      if (made == CREATED) ShareListener(listener, port.ReceiveNetPort);
      break;
    case NET_TCP_CLIENT:
      if (port.OpenFlag == kPortOpen) return;
      made = CreateTcpClientSock(commid, &sock, port.ReceiveNetPort, port.ReceiveNetCommIpAddr);
      break;
    case NET_MULTICAST:
      made = CreateUdpMuticastServerSock(&sock, port.ReceiveNetPort, port.ReceiveNetCommIpAddr);
      if (made != CREATED) break;
      VLOG("OpenNetPort: commid=%d create udp multicast server sussed!,socke=%d\n", commid, sock);
      port.OpenFlag = kPortOpen;
      break;
    default:
      return;
  }
  port.ReceiveLiSock = listener;
  port.ReceiveCommSock = sock;
  if (made == CREATED) LookUpPeerMac(commid, port.ReceiveNetCommIpAddr);
}

struct OWNER {
  int commid = -1;
  bool second = false;  // on its second side
};

// The first port that listens there and, unless it takes any client, expects this peer.
OWNER FindOwner(int listener, DWORD peer) {
  for (int i = 0; i < MaxPortNum; ++i) {
    const SIO_PARAM_DEF& port = SioParam[i];
    if (!IsNetPort(i)) continue;
    const bool any = port.NetType == NET_TCP_SERVER_SHARED;
    if (port.LiSock == listener && (any || port.NetCommIpAddr == peer)) return {i, false};
    if (port.ReceiveLiSock == listener && (any || port.ReceiveNetCommIpAddr == peer))
      return {i, true};
  }
  return {};
}

bool IsForwarding(int commid) {
  return IsVeloxPtr(commid) && SioParam[commid].m_psVelox->PortType == PORT_FORWARDING;
}

bool SharesListener(int commid, int owner) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  return port.NetType == NET_NONE ||
         (port.NetType == NET_TCP_SERVER_SHARED &&
          (port.NetPort == 0 || port.NetPort == SioParam[owner].NetPort));
}

// The next passes read to the end what a client has sent before it hung up, and then its port is
// free.
bool SomebodyIsLeaving(int listener) {
  for (int i = 0; i < MaxPortNum; ++i) {
    const SIO_PARAM_DEF& port = SioParam[i];
    if (!IsNetPort(i)) continue;
    const bool serves = port.LiSock == listener || (IsServer(port.NetType) && port.NetPort == 0);
    if (serves && HasHungUp(port.CommSock)) return true;
    if (port.ReceiveLiSock == listener && HasHungUp(port.ReceiveCommSock)) return true;
  }
  return false;
}

struct CALL {
  int owner;                  // the port whose listener is called
  std::optional<DWORD> peer;  // not known before the call is accepted
  std::vector<int> ports;     // the owner, and those that serve its callers like it
  int end = kMaxPorts;        // idle, with another protocol: a newcomer gets no idle one behind it
  int held = -1;              // one that a master at this address has
};

// A port with a peer or a listener of its own is never taken away from it, since its points are
// others', and a master station never gets a port that polls devices.
CALL CallOf(int owner, std::optional<DWORD> peer = {}) {
  CALL call{owner, peer, {owner}};
  const bool shared = SioParam[owner].NetType == NET_TCP_SERVER_SHARED;
  for (int i = owner + 1; shared && i < MaxPortNum; ++i) {
    if (!IsNetPort(i) || !SharesListener(i, owner) || IsForwarding(i) != IsForwarding(owner))
      continue;
    if (SioParam[i].ProtocolIdx == SioParam[owner].ProtocolIdx)
      call.ports.push_back(i);
    else if (SioParam[i].CommSock < 0)
      call.end = std::min(call.end, i);
  }
  // Devices at one address have points of their own.
  for (const int i : call.ports)
    if (call.held < 0 && IsForwarding(i) && SioParam[i].CommSock >= 0 &&
        peer == +SioParam[i].NetCommIpAddr && Callers[i][0].owner == owner)
      call.held = i;
  return call;
}

// What a port can be to a caller, the best last.
enum PLACE {
  kNotHis,
  kHangs,         // its client makes room
  kMute,          // so does one that has never spoken, and before a slow master
  kIdle,          // nobody has it
  kCalled,        // idle, and the very one whose listener he calls
  kHadLast,       // idle, and he had it last
  kOwnStrangers,  // the port's line names him: a stranger makes room
  kOwnTaken,      // who has a port puts no stranger out of another
  kOwnHangs,      // his old connection makes room
  kOwnIdle,
};

struct RANK {
  PLACE place = kNotHis;
  double silence = 0;  // the longest makes room first
  auto operator<=>(const RANK&) const = default;
};

RANK RankOf(int commid, const CALL& call) {
  const CALLER& client = Callers[commid][0];
  const bool idle = SioParam[commid].CommSock < 0;
  const bool his = call.peer == +SioParam[commid].NetCommIpAddr;  // he has it, or had it last
  // A master whose cable was out calls again while his old connection hangs, and nothing tells him
  // from a second one on his computer. So whoever calls gets no other breakers than that one has.
  const bool otherBreakers = call.held >= 0 && ServiceOf(commid) != ServiceOf(call.held);
  // Other ports have others' breakers, so whom a line names gets that port and no other.
  if (call.peer == Named[commid]) {
    if (otherBreakers) return {kOwnTaken};
    if (idle) return {kOwnIdle};
    if (his) return {GivesWay(commid) ? kOwnHangs : kOwnTaken};
    if (call.ports.size() > 1) return {kOwnStrangers};  // an only port isn't kept for anybody
  }
  if (otherBreakers) return {kNotHis};
  if (idle && his) return {kHadLast};
  if (idle && commid == call.owner) return {kCalled};
  if (idle) return {commid < call.end ? kIdle : kNotHis};
  if (!GivesWay(commid)) return {kNotHis};
  return {client.speaks ? kHangs : kMute, -client.heard};
}

struct CHOICE {
  int commid = -1;
  RANK rank;
};

CHOICE FindPort(const CALL& call) {
  CHOICE best;
  for (const int i : call.ports)
    if (const RANK rank = RankOf(i, call); rank > best.rank) best = {i, rank};
  return best;
}

// Whether the next caller has to wait until another's turn is over.
bool TurnLasts(int commid, int listener) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  return Turns[commid] > 0 && port.LiSock == listener && port.CommSock >= 0 &&
         FindPort(CallOf(commid)).commid < 0;
}

int Refuse(int owner, DWORD peer, int protocol) {
  if (CountRefusal(owner))
    VLOG("TIP_(%04d): TcpAccept: Refuse connect, Port = %d, peer address = %s, ProtocolIdx = %d\n",
         ProcessId(), owner + 1, Dotted(peer).c_str(), protocol);
  return -1;
}

// The port that a client of this one's listener gets, or -1 when no port is left. A second master
// on the computer that a port names gets one that is nobody's. A device waits for its own.
int PortForClient(int owner, DWORD peer) {
  CALL call = CallOf(owner, peer);
  CHOICE best = FindPort(call);
  if (best.rank.place == kOwnTaken) {
    if (call.held < 0) return Refuse(owner, peer, 0);
    std::erase_if(call.ports, [](int i) { return Named[i] != 0; });
    best = FindPort(call);
  }
  if (best.commid < 0)
    return Refuse(owner, peer, call.end < kMaxPorts ? SioParam[call.end].ProtocolIdx : 0);
  SIO_PARAM_DEF& port = SioParam[best.commid];
  if (port.NetType == NET_NONE) {
    port.NetType = NET_TCP_SERVER_SHARED;
    port.NetPort = 0;  // it never opens a listener of its own
  }
  return best.commid;
}

void TakeClient(int commid, int sock, DWORD peer, int owner) {
  SIO_PARAM_DEF& port = SioParam[commid];
  // The rest of a control for another one might move this one's breaker.
  if (port.NetCommIpAddr != peer) ClearAllCmdFromPollCmdBuf(commid);
  if (port.CommSock >= 0) {
    // What the old one has asked, and what is left of a frame for it, isn't for the new one.
    NoteConnectionEnds(commid);
    close(port.CommSock);
    PortWriteDataFree(commid);
    port.RecvBuf.MsgCnt = 0;
    ++Ended[commid];
  }
  port.CommSock = sock;
  port.NetCommIpAddr = peer;
  Callers[commid][0] = {TimeEx2(), TimeEx2(), false, owner};
}

// False when the port's second side keeps the client that it has.
bool TakeSecondClient(int commid, int sock, DWORD peer) {
  SIO_PARAM_DEF& port = SioParam[commid];
  if (port.ReceiveCommSock >= 0) {
    if (!GivesWay(commid, true)) return false;
    close(port.ReceiveCommSock);
  }
  port.ReceiveCommSock = sock;
  port.ReceiveNetCommIpAddr = peer;
  Callers[commid][1] = {TimeEx2(), TimeEx2()};
  return true;
}

}  // namespace

void NoteCallerSpeaks(int commid, int fds) {
  if (!IsPort(commid)) return;
  const bool second = fds != SioParam[commid].CommSock;
  if (second || !ByFrames[commid]) Hear(Callers[commid][second]);
}

void JudgeCallersByFrames(int commid, bool byFrames) {
  if (IsPort(commid)) ByFrames[commid] = byFrames;
}

void NoteGoodFrame(int commid) {
  if (IsPort(commid)) Hear(Callers[commid][0]);
}

void NameCaller(int commid, DWORD address) {
  if (IsPort(commid)) Named[commid] = address;
}

void SetService(int commid, int service) {
  if (IsPort(commid)) Service[commid] = service;
}

int ServiceOf(int commid) { return IsPort(commid) ? Service[commid] : -1; }

void LetCallersTakeTurns(int commid, double seconds) {
  if (IsPort(commid)) Turns[commid] = seconds;
}

void OpenNetPort(int commid) {
  if (!IsPort(commid) || SioParam[commid].NetType == NET_SERIAL) return;
  OpenMainSide(commid);
  OpenSecondSide(commid);
}

void TcpAccept(int commid, int lisfds) {
  if (SomebodyIsLeaving(lisfds) || TurnLasts(commid, lisfds)) return;
  sockaddr_in from{};
  socklen_t size = sizeof from;
  const int sock =
      accept4(lisfds, reinterpret_cast<sockaddr*>(&from), &size, SOCK_NONBLOCK | SOCK_CLOEXEC);
  if (sock < 0) {
    // Another port on the same listener may have been quicker.
    if (errno != EAGAIN && errno != EINTR && errno != ECONNABORTED)
      VLOG("TcpAccept: accept error=%d ::%s ,%d\n", errno, std::strerror(errno), commid + 1);
    return;
  }
  const DWORD peer = from.sin_addr.s_addr;
  const std::string address = Dotted(peer);
  const OWNER owner = FindOwner(lisfds, peer);
  if (owner.commid < 0) {
    close(sock);
    if (!CountRefusal(commid)) return;
    LogCaller(commid, address);
    const DWORD expected = SioParam[commid].NetCommIpAddr;
    VLOG("TcpAccept: &^%%^%%TcpAccept:::i==MaxPortNum [%08x][%08x]\n", expected, peer);
    return;
  }
  const int taker = owner.second ? owner.commid : PortForClient(owner.commid, peer);
  if (taker < 0 || (owner.second && !TakeSecondClient(taker, sock, peer))) {
    if (taker >= 0) CountRefusal(taker);
    close(sock);
    return;
  }
  LogCaller(commid, address);
  VLOG("TcpAccept: %ssockport = %d\n", owner.second ? "Recv " : "", owner.commid + 1);
  if (!owner.second) TakeClient(taker, sock, peer, owner.commid);
  LogSocket(taker, "TcpAccept",
            "端口%d的TcpAccpet接收SOCKET成功, SOCKET类型 = %d, SOCKET值 = %d, SOCKET网络端口号 = "
            "%u, 对端IP地址 = %s",
            taker + 1, SioParam[taker].NetType, sock, SioParam[taker].NetPort, address.c_str());
  SetCommonOptions(sock);
  set_keepalive(sock, 1, 5, 3, 3);
}

void CloseNetPort(int commid, int closetype, int retlen, int sockerrno, const char* filename,
                  int lineno) {
  if (!IsPort(commid)) return;
  SIO_PARAM_DEF& port = SioParam[commid];
  NoteConnectionEnds(commid);
  if (port.NetType != NET_NONE && port.NetType != NET_SERIAL) {
    if (port.CommSock >= 0) {
      LogSocket(commid, "CloseNetPort",
                "端口%d的打开标志 = %d, SOCKET类型 = %d, SOCKET值 = %d, SOCKET网络端口号 = %u, "
                "SOCKET返回值 = %d, SOCKET错误号 = %d, SOCKET错误信息 = %s, 文件名称: %s, "
                "文件内行号: %d, %s",
                commid + 1, port.OpenFlag, port.NetType, port.CommSock, port.NetPort, retlen,
                sockerrno, std::strerror(sockerrno), filename ? filename : "", lineno,
                closetype == 0 ? "本端主动关闭(含错误关闭)" : "对端主动关闭");
      close(port.CommSock);
      HungUp[commid] = closetype != 0 || sockerrno == ECONNRESET;
    }
    port.CommSock = -1;
    port.OpenFlag = 0;
  }
  if (port.ReceiveNetType != NET_NONE && port.ReceiveNetType != NET_SERIAL) {
    if (port.ReceiveCommSock >= 0) {
      LogSocket(commid, "CloseReceiveNetPort",
                "端口%d的打开标志 = %d, SOCKET类型 = %d, SOCKET值 = %d, SOCKET网络端口号 = %u, "
                "被关闭",
                commid + 1, port.OpenFlag, port.NetType, port.ReceiveCommSock, port.ReceiveNetPort);
      close(port.ReceiveCommSock);
    }
    port.ReceiveCommSock = -1;
    port.OpenFlag = 0;
  }
  PortWriteDataFree(commid);
  ++Ended[commid];
}

unsigned EndedConnections(int commid) {
  return commid >= 0 && commid < kMaxPorts ? Ended[commid] : 0;
}

bool HasPeerHungUp(int commid) {
  return IsPort(commid) && SioParam[commid].CommSock < 0 && HungUp[commid];
}

void ForgetListener(int fd) {
  if (fd < 0) return;
  for (int i = 0; i < MaxPortNum; ++i) {
    if (!IsNetPort(i)) continue;
    if (SioParam[i].LiSock == fd) SioParam[i].LiSock = -1;
    if (SioParam[i].ReceiveLiSock == fd) SioParam[i].ReceiveLiSock = -1;
  }
}

void CloseListener(int commid, int fd) {
  if (fd < 0) return;
  LogSocket(commid, "CloseNetPort",
            "端口%d的打开标志 = %d, SOCKET类型 = %d, SOCKET值 = %d, SOCKET网络端口号 = %u 被关闭",
            commid + 1, SioParam[commid].OpenFlag, SioParam[commid].NetType, fd,
            SioParam[commid].NetPort);
  close(fd);
  ForgetListener(fd);
}

void CloseNetListenPort(int commid) {
  if (!IsPort(commid) || !IsServer(SioParam[commid].NetType)) return;
  CloseListener(commid, SioParam[commid].LiSock);
  SioParam[commid].LiSock = -1;
}

void CloseOnePort(int commid) {
  if (!IsPort(commid)) return;
  SIO_PARAM_DEF& port = SioParam[commid];
  if (port.NetType == NET_SERIAL) {
    CloseSerialPort(commid);
  } else {
    CloseNetPort(commid, 0, 0, 0, "netport", __LINE__);
    CloseNetListenPort(commid);
    if (IsServer(port.ReceiveNetType)) CloseListener(commid, port.ReceiveLiSock);
  }
  PortWriteDataFree(commid);
}
