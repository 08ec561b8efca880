#include "link/twin/udpping.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "link/host/tcphost.h"
#include "link/host/tcphostmsg.h"
#include "link/twin/udppingright.h"
#include "point/known.h"
#include "point/pointimage.h"
#include "point/untold.h"
#include "port/iopass.h"
#include "port/netport.h"
#include "port/silence.h"
#include "port/unheard.h"
#include "records/state.h"

double dSendPingTime;

namespace {

// A ping, little-endian: filler(32) name(64) kind(1) number(2) network(4) address(4)
// status(4) start time(8). Hosts get and send all but the start time.
constexpr char kFiller[] = "KeepThisPairOfFrontEndsTogether.";
constexpr std::size_t kFillerBytes = 32;
constexpr std::size_t kNameBytes = 64;
constexpr std::size_t kPingBytes = 119;
constexpr std::size_t kStatusBytes = 111;
static_assert(sizeof kFiller - 1 == kFillerBytes);
enum NODE_TYPE : BYTE { NODE_FRONT_END = 1, NODE_HOST = 2 };

// A ping every seventh tick. The first one waits for the eighth: by then a twin that is at
// work has been heard, and its right isn't claimed.
constexpr double kPingSeconds = 3.25;
constexpr double kFirstPingSeconds = 3.75;
constexpr double kTickSeconds = 0.5;
constexpr double kLongestTick = 5;
constexpr double kJustNow = 8;  // behind a cut the twin's first ping may be lost
constexpr int kUntold = -1;     // the twin is to hear again who sends
constexpr std::size_t kReadBytes = 256;
constexpr int kMostReads = 16;  // datagrams in one pass
constexpr std::size_t kMostWatched = 250;

auto& fend = DsDedurizuvu.FendMsg;

// Seconds that this unit has worked. The twin's silence is measured in them: a halt of this unit is
// no silence.
class WorkingTime {
 public:
  double now() {
    const double clock = TimeEx2();
    const double since = clock - last_;
    last_ = clock;
    return worked_ += since < kLongestTick ? since : kTickSeconds;
  }

 private:
  double last_ = 0;
  double worked_ = 0;
} work;

struct {
  int rSocket = -1;
  int sSocket[2] = {-1, -1};  // one for each network
  bool ready = false;         // has been set up since the start
  int sends = 0;              // what the last ping said
  double first = 0;           // when the first one is due
  double heard = 0;           // when the twin was heard
  double cutOff = 0;          // when neither it nor a device on the network was heard last
  bool isBack = false;        // from a cut, and the drivers don't know it yet
} UdpPing;

void Close(int& sock) {
  if (sock >= 0) ::close(sock);
  sock = -1;
}

int OpenSocket(int port) {
  int sock = ::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (sock < 0) return -1;
  const int on = 1;
  ::setsockopt(sock, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in any{};
  any.sin_family = AF_INET;
  any.sin_port = htons(static_cast<WORD>(port));
  if (::bind(sock, reinterpret_cast<sockaddr*>(&any), sizeof any) != 0) Close(sock);
  return sock;
}

void Send(int network, const char* address, int port, const BYTE* datagram, std::size_t size) {
  const DWORD to = IPStringToU32(address);
  if (to == 0) return;
  sockaddr_in peer{};
  peer.sin_family = AF_INET;
  peer.sin_port = htons(static_cast<WORD>(port));
  peer.sin_addr.s_addr = htonl(to);
  if (::sendto(UdpPing.sSocket[network], datagram, size, MSG_DONTWAIT,
               reinterpret_cast<sockaddr*>(&peer), sizeof peer) < 0)
    return;
  BYTE copy[10 + kPingBytes];
  ByteWriter out(copy, sizeof copy);
  out.u16be(static_cast<WORD>(port))
      .u32le(to)
      .u32be(fend.AllIpAddr[network])
      .bytes(datagram, kPingBytes);
  WatchHostLink(kPingWatch, kWatchSent, copy, sizeof copy);
}

const char* TwinAddress(int network) {
  return fend.SetTcpIpAddr[(fend.FendIdx == 0 ? 2 : 0) + network];
}
bool HasTwin() { return IPStringToU32(TwinAddress(0)) != 0 || IPStringToU32(TwinAddress(1)) != 0; }

// To the other front end and to both hosts, on one of the two networks.
void Ping(int network) {
  const int own = fend.FendIdx;
  BYTE ping[kPingBytes];
  char name[kNameBytes] = "FENDA";
  name[4] = LetterOf(own);
  double started = dSendPingTime;
  std::uint64_t start;
  std::memcpy(&start, &started, sizeof start);
  ByteWriter(ping, sizeof ping)
      .bytes(kFiller, kFillerBytes)
      .bytes(name, sizeof name)
      .u8(NODE_FRONT_END)
      .u16le(static_cast<WORD>(own))
      .u32le(fend.HostIpAddr[network])
      .u32le(fend.AllIpAddr[network])
      .u32le(PingStatus())
      .u64le(start);
  Send(network, TwinAddress(network), DsDedurizuvu.gUdpPingReadPort, ping, kPingBytes);
  for (const TCP_LINK_DEF& host : DsDedurizuvu.HostLink)
    Send(network, host.TcpIpAddr[network], DsDedurizuvu.gUdpPingWritePort, ping, kStatusBytes);
}

// The twin has taken over from a unit that has halted for so long. What has come in here meanwhile
// is as old: a control that waits would move a breaker behind the twin's back. So this unit begins
// anew, and hears the twin first. A twin that had been silent before is off: nobody has taken over.
void LeaveRightAfterHalt() {
  const double silent = TimeEx2() - fend.dSendPingTime;
  if (UdpPing.sends == 0 || GetFendTxdFlag() == 0 || silent <= kTakeOverSeconds || !HasTwin())
    return;
  if (work.now() - UdpPing.heard > kTakeOverSeconds) return;
  VLOG("this unit has halted for %.0f s and asks its twin who sends\n", silent);
  ForgetSendRights();
  UdpPingClose();
}

// The twin hears at once that the right has moved, and that this unit is back on the network.
void UdpPingSendDataP2P() {
  LeaveRightAfterHalt();  // this ping would hide it
  if (!UdpPing.ready) return;
  const double now = TimeEx2(), working = work.now();
  const bool alone = GetFendTxdFlag() != 0 && working - UdpPing.heard > kTakeOverSeconds;
  if (alone && HasTwin() && IsCutOff(fend.dRevFendPingTime)) UdpPing.cutOff = now;
  const double pause = now - UdpPing.cutOff < kJustNow ? 0 : kPingSeconds;
  const bool due = working >= UdpPing.first && now - fend.dSendPingTime >= pause;
  if (!due && UdpPing.sends == GetFendTxdFlag()) return;
  fend.dSendPingTime = now;
  ReviewSendRight(working - UdpPing.heard, UdpPing.rSocket >= 0 || !HasTwin());
  for (int network = 0; network < 2; ++network)
    if (UdpPing.sSocket[network] >= 0) Ping(network);
  UdpPing.sends = GetFendTxdFlag();
}

// While this unit was cut off the twin has served. It goes on sending, but takes over the devices
// on the network like any other. With their connections goes what was asked over them in vain: the
// answers would all come now. A device whose first word came since is as it should be: it was out
// of reach because the twin, which has hung, held its only connection.
void TakeOverDevices(double cutOff) {
  for (int i = 0; i < iValidPortNum; ++i) {
    const int commid = ValidPort[i];
    const double firstWord = HearingOf(commid).firstWord;
    if (!IsDeviceOnNetwork(commid) || firstWord >= cutOff) continue;
    UdpPing.isBack |= firstWord != 0;
    ClearPntValidFlag(commid);
    if (DriverOf(commid).Connections != CONNECTIONS_FRAMEWORK) continue;
    ResetWhenClosed(commid, true);
    CloseNetPort(commid, 0, 0, 0, "udpping", __LINE__);
  }
  ListenAnew();
  CallWithoutRests();
}

// By its word alone nobody knows whether it has served: it gives the right back before it answers.
// And the first devices may answer before it does.
void HearTwin(DWORD status) {
  UdpPing.heard = work.now();
  TakePing(1 - fend.FendIdx, status);
  // One that starts beside a unit in reserve pings, too, and has told nothing.
  if ((status & PING_SENDS) != 0 && GetFendTxdFlag() == 0) TwinSentAt = TimeEx2();
  const double cutOff = std::exchange(UdpPing.cutOff, 0);
  if (TimeEx2() - cutOff < kJustNow && GetFendTxdFlag() != 0) TakeOverDevices(cutOff);
  // The one that gives way tells it before its ports close and its masters call the other one,
  // which tells at once that it goes on.
  if (!UdpPing.ready) return;
  if ((status & PING_SENDS) != 0 && GetFendTxdFlag() != 0) UdpPing.sends = kUntold;
  if (UdpPing.sends != GetFendTxdFlag()) UdpPingSendDataP2P();
}

bool IsAddressOf(int unit, DWORD sender) {
  if (sender == 0) return false;  // what isn't configured reads so too
  const bool own = unit == fend.FendIdx;
  for (int i = 0; i < 2; ++i)
    if (IPStringToU32(own ? fend.TcpIpAddr[i] : fend.SetTcpIpAddr[2 * unit + i]) == sender)
      return true;
  return false;
}

// Says when two hosts claim to be the main one, and when that is over.
void WatchRoles(int host) {
  static bool two = false;
  const bool a = DsDedurizuvu.HostLink[0].Status == 0, b = DsDedurizuvu.HostLink[1].Status == 0;
  if (a && b && !two)
    ConsolePrint("接收服务器状态为双主机状态错误!!! 当前处理服务器 %c 状态包。\n", LetterOf(host));
  if (two && a != b) ConsolePrint("接收服务器状态 %c 服务器为主机!!!\n", a ? 'A' : 'B');
  if (a || b) two = a && b;
}

void TakeHostStatus(int host, DWORD sender, DWORD status) {
  TCP_LINK_DEF& link = DsDedurizuvu.HostLink[host];
  if (sender == 0) return;
  if (IPStringToU32(link.TcpIpAddr[0]) != sender && IPStringToU32(link.TcpIpAddr[1]) != sender)
    return;
  link.RevHostStatusMsg = 1;
  link.VersionFalgByte = static_cast<BYTE>(status >> 24);
  link.Status = static_cast<BYTE>((status & 0xFF) - 1);
  WatchRoles(host);
}

void WatchReceived(DWORD sender, const BYTE* data, std::size_t size) {
  BYTE copy[6 + kMostWatched];
  ByteWriter out(copy, sizeof copy);
  out.u16be(static_cast<WORD>(DsDedurizuvu.gUdpPingReadPort))
      .u32le(sender)
      .bytes(data, std::min(size, kMostWatched));
  WatchHostLink(kPingWatch, kWatchReceived, copy, static_cast<int>(out.size()));
}

// By its name this unit may have taken itself for its twin, and heard nobody. What it does it goes
// on with; a unit that only begins hears the twin first.
void TakePlace() {
  const int before = fend.FendIdx, sends = GetFendTxdFlag();
  FindCurrentFend();
  if (fend.FendIdx == before) return;
  VLOG("this unit has the address %s: it is front end %c\n", fend.TcpIpAddr[0],
       LetterOf(fend.FendIdx));
  fend.FendExistFlag[before] = 0;
  fend.SendTxdDataFlag[fend.FendIdx] = sends;
  fend.SendTxdDataFlag[before] = 0;
  if (sends == 0) UdpPing.ready = false;
}

}  // namespace

BOOL UdpPingInit() {
  for (int& sock : UdpPing.sSocket)
    if (sock < 0) sock = OpenSocket(0);
  if (UdpPing.rSocket >= 0) return TRUE;
  UdpPing.rSocket = OpenSocket(DsDedurizuvu.gUdpPingReadPort);
  if (UdpPing.rSocket < 0) return FALSE;
  UdpPing.heard = work.now();  // nobody was silent while nobody listened
  return TRUE;
}

// Without a twin there is nobody to hear first.
void UdpPingTimer() {
  if (HasTwin() && FindOwnAddresses()) TakePlace();
  const BOOL gUdpPingInitOk = UdpPingInit();
  if (!UdpPing.ready) {
    if (!gUdpPingInitOk && HasTwin()) return;
    ConsolePrint("gUdpPingInitOk %d\n", gUdpPingInitOk);
    fend.FendExistFlag[fend.FendIdx] = 1;
    UdpPing.ready = true;
    UdpPing.first = work.now() + (HasTwin() ? kFirstPingSeconds : 0);
    fend.dSendPingTime = 0;
  }
  UdpPingSendDataP2P();
}

void UdpPingClose() {
  Close(UdpPing.rSocket);
  for (int& sock : UdpPing.sSocket) Close(sock);
  UdpPing.ready = false;
  UdpPing.sends = 0;
}

void AddUdpPingFdToSet(PollSet& set) {
  LeaveRightAfterHalt();
  set.add(UdpPing.rSocket, false);
}

void UdpPingCommProcess(const PollSet& set) {
  int& sock = UdpPing.rSocket;
  if (sock < 0) return;
  if (set.invalid(sock)) {
    sock = -1;  // not ours any more; the timer opens another one
  } else if (set.failed(sock)) {
    Close(sock);
  } else if (set.readable(sock)) {
    for (int i = 0; i < kMostReads; ++i) {
      BYTE data[kReadBytes];
      sockaddr_in from{};
      socklen_t size = sizeof from;
      const ssize_t got = ::recvfrom(sock, data, sizeof data, MSG_DONTWAIT,
                                     reinterpret_cast<sockaddr*>(&from), &size);
      if (got < 0) return;
      const DWORD sender = ntohl(from.sin_addr.s_addr);
      WatchReceived(sender, data, static_cast<std::size_t>(got));
      UdpPingReaddata(sender, data, static_cast<int>(got));
    }
  }
}

bool IsBackFromCut() { return std::exchange(UdpPing.isBack, false); }

void UdpPingReaddata(DWORD sender, const BYTE* data, int len) {
  for (int at = 0; at < len; at += static_cast<int>(kPingBytes)) {
    ByteReader in(data + at, static_cast<std::size_t>(len - at));
    in.skip(kFillerBytes + kNameBytes);
    const BYTE kind = in.u8();
    const WORD number = in.u16le();
    in.skip(8);
    const DWORD status = in.u32le();
    if (!in.ok() || number > 1) continue;
    if (kind == NODE_FRONT_END && IsAddressOf(number, sender)) {
      if (number != fend.FendIdx)
        HearTwin(status);
      else
        TakePing(number, status);
    } else if (kind == NODE_HOST) {
      TakeHostStatus(number, sender, status);
    }
  }
}
