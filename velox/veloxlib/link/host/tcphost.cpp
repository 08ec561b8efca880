/*
 * Keeps a TCP connection to each host and decides when the regular messages are due. The timer
 * opens connections, drops silent ones and queues messages, while the hooks of the I/O pass finish
 * connects, read and send. Both sides work on the same link records: InitFlag marks a connect
 * under way, InitOk a working link, and SocketId is -1 when there is none. InitHostWSAStartup has
 * to run first, since it loads the unit's place and joins the hooks.
 */
#include "link/host/tcphost.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

#include "base/log.h"
#include "base/text/text.h"
#include "base/time/xtime.h"
#include "link/host/hostdata.h"
#include "link/host/hostdatalog.h"
#include "link/host/tcphostmsg.h"
#include "link/twin/udpping.h"
#include "port/iopass.h"
#include "records/state.h"
#include "records/upward.h"

namespace {

constexpr int kSocketBuffer = 16600;
constexpr int kMostBlockedPasses = 6000;  // about a minute
constexpr double kSilentSeconds = 20;
constexpr int kMostLinkPeriods = 333;

auto& links = DsDedurizuvu.HostLink;
auto& fend = DsDedurizuvu.FendMsg;

// A late call starts the next period from that call, so missed periods are not made up.
struct Period {
  double length;
  double last = 0;
  bool ends(double now) {
    if (now - last < length) return false;
    last = now;
    return true;
  }
};

// The transfer of all data: it begins 10 s after the start and then every 55 s, and at once for a
// host that has come back, which nobody has told what changed meanwhile. A link that comes and goes
// begins it every 10 s at most. A unit that takes over begins as behind a start: hosts know what
// the twin has told, so a value that is the same here as ever may be news to them.
class AllData {
 public:
  void run(double now) {
    const bool sends = IsSendDatatoPort(-1);
    // A unit that begins to send goes through the 10 s wait again, unless it is already in it.
    if (sends && !sends_ && state_ != kStarting) state_ = kNew;
    sends_ = sends;
    const double since = now - began_;
    for (int host = 0; host < kHosts; ++host) {
      const bool known = links[host].RevHostStatusMsg == 1;
      // Only the change from unknown to known counts. It stays noted until a transfer begins, so a
      // host that returns in the middle of one still gets its own afterwards.
      returned_ |= known && !known_[host];
      known_[host] = known;
    }
    // This state lasts one call: it starts the clock, because the time in since still counts from
    // an older beginning.
    if (state_ == kNew) {
      state_ = kStarting;
      began_ = now;
    } else if (state_ == kStarting) {
      if (since < 10) return;
      began_ = now;
      step(true);
    } else {
      // If a host returns 4 s after the last beginning and that transfer is done, the next one
      // begins at 10 s; if it returns after 30 s, at once.
      const bool again = since >= 55 || (returned_ && state_ == kDone && since >= 10);
      if (again) began_ = now;
      step(again);
    }
  }

 private:
  enum : BYTE { kDone = 0, kRunning = 1, kNew = 3, kStarting = 5 };
  void step(bool begin) {
    if (begin) {
      state_ = kRunning;
      returned_ = false;
    }
    // One call sends only a part. When the last port is through, SendPortAllDataToHost sets the
    // state to 0 through the pointer, which is why kDone has to be 0.
    if (state_ == kRunning) SendPortAllDataToHost(&state_);
  }
  BYTE state_ = kNew;
  double began_ = 0;
  bool known_[kHosts] = {};  // the host has said what it is, and is told everything since
  bool returned_ = false;
  bool sends_ = false;
};

struct Timers {
  Period connect{2}, active{1}, nameplate{3}, ports{3}, time{60};
  AllData all;
} timers;

// Links without a socket all hold -1, so without the test for a negative number -1 would find a
// host.
int HostOfSocket(int sock) {
  for (int host = 0; host < kHosts; ++host)
    if (sock >= 0 && links[host].SocketId == sock) return host;
  return -1;
}

const char* AddressOf(const TCP_LINK_DEF& link) { return link.TcpIpAddr[link.CurLinkIdx & 1]; }

// Every address gets its turn, as long as there are two.
void TurnToOtherAddress(TCP_LINK_DEF& link) {
  // The index moves only to a good address; with a single one the link keeps trying that.
  const int other = link.CurLinkIdx & 1 ? 0 : 1;
  if (CheckTcpIpAddr(link.TcpIpAddr[other])) link.CurLinkIdx = static_cast<char>(other);
}

int NewSocket() {
  const int sock = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (sock < 0) return -1;
  const int on = 1;
  ::setsockopt(sock, SOL_SOCKET, SO_RCVBUF, &kSocketBuffer, sizeof kSocketBuffer);
  ::setsockopt(sock, SOL_SOCKET, SO_SNDBUF, &kSocketBuffer, sizeof kSocketBuffer);
  ::setsockopt(sock, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
  ::setsockopt(sock, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  // Each pass sends all that has gathered: waiting for more would only delay answers.
  ::setsockopt(sock, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  return sock;
}

// Returns 0 also while the connect is still under way; FinishConnect learns the outcome. Otherwise
// it returns an error number.
int Connect(int sock, const char* address) {
  sockaddr_in peer{};
  peer.sin_family = AF_INET;
  peer.sin_port = htons(static_cast<WORD>(DsDedurizuvu.Host_Socket_Port));
  if (::inet_aton(address, &peer.sin_addr) == 0) return EINVAL;
  const bool done = ::connect(sock, reinterpret_cast<sockaddr*>(&peer), sizeof peer) == 0;
  return done || errno == EINPROGRESS ? 0 : errno;
}

// InitOk has to be set and the buffers cleared before the nameplates are queued: without the first
// they would be refused, and clearing later would wipe them out. Their flag 1 passes the test that
// the host has said what it is, which it can't have done yet.
void HostConnect(int host) {
  TCP_LINK_DEF& link = links[host];
  link.InitFlag = 0;
  link.InitOk = 1;
  link.iNoWriteNum = 0;
  TELL_LINK("与主机%c(%s:%d)网络连接成功 !!!\n", LetterOf(host), AddressOf(link),
            +DsDedurizuvu.Host_Socket_Port);
  ClearSendBuffer(host);
  ClearRecvBuffer(host);
  SendNetNameplateMsgToHost(1);
  SendNetNameplateMsgToHost(1);
}

// A socket turns writable when its connect ends, well or badly; SO_ERROR tells which.
void FinishConnect(int host) {
  TCP_LINK_DEF& link = links[host];
  const int sock = link.SocketId;
  int error = 0;
  socklen_t size = sizeof error;
  const int result = ::getsockopt(sock, SOL_SOCKET, SO_ERROR, &error, &size);
  if (result == 0 && error == 0) {
    HostConnect(host);
    return;
  }
  TELL_LINK("【socket=%d】前置机初始化连接主机%c(%s:%d)错误!!!retval = %d, _err = %d\n", sock,
            LetterOf(host), AddressOf(link), +DsDedurizuvu.Host_Socket_Port, result, error);
  CloseHostSocket(sock, HOST_CLOSE_ERROR);
}

// Counts the passes in which data waits; the socket's turning writable ends the count.
void AddHostFdToSet(int host, PollSet& set) {
  TCP_LINK_DEF& link = links[host];
  if (link.SocketId < 0) return;
  const bool waits = link.InitOk == 1 && IsHostDataWaiting(host);
  if (waits) link.iNoWriteNum = link.iNoWriteNum + 1;
  if (link.iNoWriteNum > kMostBlockedPasses) {
    TELL_LINK("主机%c SOCKET不可写标记累计超过限值\n", LetterOf(host));
    CloseHostSocket(link.SocketId, HOST_CLOSE_SILENT);
    // CloseHostSocket leaves this count alone. If it stayed above the limit, the next connect
    // would be closed in its first pass.
    link.iNoWriteNum = 0;
    return;
  }
  // Writability is asked for only with data waiting or a connect under way, as an idle connection
  // is nearly always writable and would keep ending the wait.
  set.add(link.SocketId, waits || link.InitFlag == 1);
}

void HostTcpIpCommProcess(int host, const PollSet& set) {
  TCP_LINK_DEF& link = links[host];
  const int sock = link.SocketId;
  if (sock < 0) return;
  if (set.failed(sock) || set.invalid(sock)) {
    CloseHostSocket(sock, HOST_CLOSE_ERROR);
  } else if (link.InitOk == 1) {
    // After a good read the same pass may also send, so answers to what was just read can leave at
    // once.
    if (set.readable(sock) && !ReadDataFormHost(host)) {
      CloseHostSocket(sock, HOST_CLOSE_BY_HOST);
    } else if (set.writable(sock)) {
      link.iNoWriteNum = 0;
      if (!SendHostSendBuf(host)) CloseHostSocket(sock, HOST_CLOSE_ERROR);
    }
  } else if (link.InitFlag == 1 && set.writable(sock)) {
    FinishConnect(host);
  }
}

// True when nothing was heard for all periods that the count holds.
bool Ages(int& periods) {
  // LinkToHost runs every 2 s by the timer, so 333 counts are about 11 minutes.
  if (periods >= kMostLinkPeriods) return true;
  ++periods;
  return false;
}

void AgeFrontEnds() {
  for (int unit = 0; unit < 2; ++unit) {
    int link = fend.LinkCnt[unit], ping = fend.FendExistCnt[unit];
    if (Ages(link)) fend.LinkStatus[unit] = 0;
    if (Ages(ping)) fend.FendExistFlag[unit] = 0;
    fend.LinkCnt[unit] = link;
    fend.FendExistCnt[unit] = ping;
  }
}

// No address, no link.
void CheckHostAddresses() {
  bool any = false;
  for (int host = 0; host < kHosts; ++host)
    for (int i = 0; i < 2; ++i) {
      const char* text = links[host].TcpIpAddr[i];
      const bool good = *text != 0 && CheckTcpIpAddr(text);
      if (*text != 0 && !good)
        ConsolePrint("主机%c地址%d = %s 错误!!!\n", LetterOf(host), i + 1, text);
      any = any || good;
    }
  // One good address among the four is enough. With EnableLink at 0 no connection is opened, and
  // IsLinked keeps events from piling up for hosts that can't be reached.
  if (!any) fend.EnableLink = 0;
}

// What the lower layers report goes to the hosts from now on, and the I/O pass serves the
// links and then the ping.
void JoinProcess() {
  // A restart comes here again; the pointer shows that the hooks are in place, so they aren't
  // joined twice.
  if (Upward.WriteChangeData == WriteChangeData) return;
  Upward.WriteChangeData = WriteChangeData;
  Upward.SetSoeData = SetSoeData;
  Upward.SetSoeData_EX = SetSoeData_EX;
  Upward.SetSoaData_EX = SetSoaData_EX;
  Upward.SetYkYtAckData = SetYkYtAckData;
  Upward.SendWuFangDataToHost = SendWuFangDataToHost;
  JoinIoPass({[](PollSet& set) {
                WriteHostLogs();
                AddHostFdToSet(0, set);
              },
              [](const PollSet& set) { HostTcpIpCommProcess(0, set); }});
  JoinIoPass({[](PollSet& set) { AddHostFdToSet(1, set); },
              [](const PollSet& set) { HostTcpIpCommProcess(1, set); }});
  JoinIoPass({AddUdpPingFdToSet, UdpPingCommProcess});
}

}  // namespace

// The order matters: the old sockets are closed while the links still know them, and
// FindCurrentFend needs the name and addresses that InitFendMsg has loaded. Fresh timers make the
// transfer of all data begin as behind a start.
BOOL InitHostWSAStartup() {
  CloseHost();
  InitFendMsg();
  for (int host = 0; host < kHosts; ++host) ForgetHost(host);
  CheckHostAddresses();
  FindCurrentFend();
  timers = {};
  JoinProcess();
  return TRUE;
}

void CloseHost() {
  for (TCP_LINK_DEF& link : links) CloseHostSocket(link.SocketId, HOST_CLOSE_BY_US);
  WriteHostLogs();
}

// The aging comes before the test of EnableLink, so the state of the pair also ages when no host
// is configured. LinkFlag 0 or 1 picks one host, 2 picks both.
void LinkToHost() {
  AgeFrontEnds();
  if (fend.EnableLink == 0) return;
  for (int host = 0; host < kHosts; ++host)
    if (fend.LinkFlag == host || fend.LinkFlag == 2) LinkOneHost(host);
}

void LinkOneHost(int host) {
  TCP_LINK_DEF& link = links[host];
  if (link.InitOk == 1 || link.InitFlag == 1) return;
  if (!CheckTcpIpAddr(AddressOf(link))) {
    // A bad address is emptied and uses up this call; the other one is tried at the next.
    link.TcpIpAddr[link.CurLinkIdx & 1][0] = 0;
    TurnToOtherAddress(link);
    return;
  }
  const int sock = NewSocket();
  if (sock < 0) return;
  // The link is filled in before Connect, because CloseHostSocket finds the host by its socket and
  // must be able to clean up after a connect that fails at once. The time set here starts the 20 s
  // that the connect may take.
  link.InitLinkCnt = 0;
  link.InitFlag = 1;
  link.SocketId = sock;
  link.dStatusTime = TimeEx2();
  // Kept for the messages below: CloseHostSocket may turn the link to its other address.
  const char* address = AddressOf(link);
  const int port = DsDedurizuvu.Host_Socket_Port;
  TELL_LINK("【socket=%d】前置机连接主机%c(%s:%d)!!!\n", sock, LetterOf(host), address, port);
  if (const int error = Connect(sock, address)) {
    CloseHostSocket(sock, HOST_CLOSE_OTHER);
    TELL_LINK("与主机%c(%s:%d)网络连接错误，错误号 = %d !!!\n", LetterOf(host), address, port,
              error);
  }
}

void CloseHostSocket(int sock, int reason) {
  static constexpr const char* kReasons[] = {
      "【socket=%d】其他情况关闭与主机 %c 的网络连接!!!\n",
      "【socket=%d】主机主动关闭与主机 %c 的网络连接!!!\n",
      "【socket=%d】网络定时超时关闭与主机 %c 的网络连接!!!\n",
      "【socket=%d】前置机关闭与主机 %c 的网络连接!!!\n",
      "【socket=%d】网络错误后关闭与主机 %c 的网络连接!!!\n",
  };
  const int host = HostOfSocket(sock);
  if (host < 0) return;
  TCP_LINK_DEF& link = links[host];
  // This has to come before the socket is closed and InitOk is reset: it asks the open socket how
  // much the host has confirmed, and forgets those events. The others are sent again on the next
  // connection.
  ClearSendBuffer(host);
  ::close(sock);
  link.SocketId = -1;
  link.InitOk = link.InitFlag = 0;
  link.ExistFlag = 0;
  link.CommFlag = 0;
  // Any value but 0 will do for Handle and TakeTime, which look for 0 to find the main host.
  link.Status = 2;
  link.dStatusTime = TimeEx2();
  link.VersionFalgByte = 0;
  link.RevHostStatusMsg = 0;
  TurnToOtherAddress(link);
  if (reason < 0 || reason > HOST_CLOSE_ERROR) reason = HOST_CLOSE_OTHER;
  TELL_LINK(kReasons[reason], sock, LetterOf(host));
}

// A host says something at least every 20 s, and no connect takes longer.
void CheckFendHostLinkStatus() {
  const double now = TimeEx2();
  // The time is renewed by each read that brings bytes. For a link already closed the socket is
  // -1, and the call does nothing.
  for (TCP_LINK_DEF& link : links)
    if (now - link.dStatusTime >= kSilentSeconds) CloseHostSocket(link.SocketId, HOST_CLOSE_SILENT);
}

void TcpHostTimer() {
  const double now = TimeEx2();
  if (timers.connect.ends(now)) LinkToHost();
  if (timers.active.ends(now)) SendNetActiveMsgToHost();
  if (timers.nameplate.ends(now)) SendNetNameplateMsgToHost(0);
  CheckFendHostLinkStatus();
  // Runs on every call, not only when an event arises, so that events held back by a lost link or
  // a full queue get out.
  for (int host = 0; host < kHosts; ++host) SendEventsToHost(host);
  SendRtuChangeDataToHost();
  if (timers.ports.ends(now)) SendPortStatusToHost(0);
  if (timers.time.ends(now)) SendSystemTimeToHost();
  // Comes last, so the changes and events of this call are queued ahead of the bulk data.
  timers.all.run(TimeEx2());
}
