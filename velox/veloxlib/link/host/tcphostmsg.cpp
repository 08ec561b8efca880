/*
 * Turns messages into frames for each host and frames from the hosts back into messages. Ordinary
 * messages go straight into the host's send queue, while events are first kept in a list and
 * copied to the queue from there, so that they outlive a broken connection. The I/O pass moves
 * bytes between queue and socket, and hands each good frame that came in to its handler. The byte
 * counts that tell which events have arrived hold for one connection only, so ClearSendBuffer has
 * to run when one ends and before another is used.
 */
#include "link/host/tcphostmsg.h"

#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <deque>
#include <iterator>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/text/text.h"
#include "base/time/xtime.h"
#include "link/host/hostdata.h"
#include "link/host/hostdatalog.h"
#include "link/host/tcphost.h"
#include "link/syncframes.h"
#include "port/unheard.h"
#include "records/state.h"

namespace {

constexpr std::size_t kHeaderBytes = 4;
constexpr std::size_t kSumBytes = 2;
constexpr std::size_t kMostReceived = 16380;
constexpr std::size_t kReadBytes = 16600;
// Room that a frame needs beside its data.
constexpr std::size_t kFrameRoom = 23;
// What is said only once (changes, events, answers) waits until a slow host takes it. What
// comes again by itself doesn't: it would only make the rest late.
constexpr std::size_t kMostWaiting = 1 << 20;
// That is 66400 bytes. Behind a longer queue repeated messages are dropped, while changes and
// answers still find room up to 1048576.
constexpr std::size_t kMostRepeated = 4 * 16600;
// Events wait for a host that is away, too: the oldest ones go first. Most have the day of the
// month only, so in time they would pass for others.
constexpr std::size_t kMostEvents = 1000;  // messages of them
constexpr double kLongestKept = 7 * 24 * 3600;
constexpr WORD kSingleValue = 6;  // bytes of a change; the image's messages are longer or repeat it
constexpr int kToolSessions = 6;

// The types accepted from a host; kToHost does the same for the other way. A new type has to be
// entered in its list, or its messages are dropped with a line in the log.
constexpr WORD kFromHost[] = {21, 27, 44, 53, 61, 80, 130, 131, 133, 134, 135, 240, 244};
constexpr WORD kEvents[] = {MSG_SOE, MSG_SOA, MSG_SOE_DATED};
constexpr WORD kToHost[] = {44, 49, 50, 51, 52, 53,  54,  55,  56,  57,  62,  64,  65, 66,
                            69, 70, 71, 80, 81, 129, 130, 131, 132, 134, 171, 239, 240};

template <std::size_t N>
bool IsOneOf(const WORD (&types)[N], WORD type) {
  return std::find(std::begin(types), std::end(types), type) != std::end(types);
}

bool ComesAgain(const HOSTMSG& msg) {
  switch (msg.MsgType) {
    case MSG_TIME:
    case MSG_ALL_AI_WORD:
    case MSG_ALL_DI:
    case MSG_ALL_PI:
    case MSG_ALL_AI:
    case MSG_PORT_STATUS:
    case MSG_NAMEPLATE:
    case MSG_LINK_ACTIVE:
      return true;
    case MSG_AI_VALUE:
    case MSG_PI_VALUE:
      // A message with one value is a point number of 2 bytes and a value of 4, so 6 in all, and
      // counts as a change. With two values it has 10 and counts as part of the image.
      return msg.MsgLen > kSingleValue;
    default:
      return false;
  }
}

// Bytes on their way to a host. Frames are added behind; the socket takes from the front.
class SendQueue {
 public:
  std::size_t waiting() const { return bytes_.size() - begin_; }
  const BYTE* front() const { return bytes_.data() + begin_; }
  void clear() {
    bytes_.clear();
    begin_ = 0;
    congested = false;
  }
  BYTE* grow(std::size_t count) {
    // Sent bytes are cut off only when they outnumber the waiting ones: with 16000 sent and 4000
    // waiting, 4000 are moved; the other way round nothing is. So moving never costs more than
    // what was sent. The pointer returned holds only until the queue changes again.
    if (begin_ > waiting()) {
      bytes_.erase(bytes_.begin(), bytes_.begin() + static_cast<std::ptrdiff_t>(begin_));
      begin_ = 0;
    }
    bytes_.resize(bytes_.size() + count);
    return bytes_.data() + bytes_.size() - count;
  }
  void drop(std::size_t count) {
    begin_ += count;
    // An empty queue also resets congested, so the next jam is logged again.
    if (waiting() == 0) clear();
  }

  bool congested = false;  // said already that the host doesn't take everything

 private:
  std::vector<BYTE> bytes_;
  std::size_t begin_ = 0;
};

// It is kept until the host's end has confirmed it: a dead link takes what is sent for 20 s.
struct KEPT_EVENTS {
  WORD type, port;
  std::vector<BYTE> data;
  double since;
  std::uint64_t end = 0;  // where its frame ends in what the connection has been given; 0: not yet
};

struct LINK_BUFFERS {
  // The length stands in bytes 2 and 3 of the header, low byte first: 0x2C, 0x01 means 300.
  SyncFrames received{{.header = kHeaderBytes,
                       .dataLength = [](const BYTE* h) { return std::size_t{h[2]} | h[3] << 8U; },
                       .mostData = kMostReceived,
                       .headEndsFrame = true}};
  SendQueue queue;
  bool overflown = false;  // said already that the queue is full
  std::deque<KEPT_EVENTS> events;
  std::uint64_t given = 0;  // bytes, since the connection began
};
std::array<LINK_BUFFERS, kHosts> Buffers;

TCP_LINK_DEF& Link(int host) { return DsDedurizuvu.HostLink[host]; }
bool HasSum(int host) { return Link(host).VersionFalgByte & 1; }

// The flags of the host links follow those of the ports, so host B is at MaxPortNum + 1.
bool IsWatched(int link, int session) {
  return DsDedurizuvu.UdpParam[session].WatchPort[MaxPortNum + link] == 1;
}

// The main host's time, when this unit takes its time from above.
void TakeTime(int host, const HOSTMSG& msg) {
  const TCP_LINK_DEF* links = DsDedurizuvu.HostLink;
  // Nobody's time is taken while both hosts claim to be the main one, nor that of a host whose
  // status isn't 0.
  if ((links[0].Status == 0 && links[1].Status == 0) || links[host].Status != 0 ||
      DsDedurizuvu.SystemTimeMode != 1)
    return;
  ByteReader in(msg.MsgData, msg.MsgLen);
  DAY_TIME t{};
  t.Year = in.u16le();
  const WORD month = in.u16le(), weekday = in.u16le(), day = in.u16le(), hour = in.u16le(),
             minute = in.u16le(), second = in.u16le();
  t.mSec = in.u16le();
  const std::chrono::year_month_day date{std::chrono::year{t.Year}, std::chrono::month{month},
                                         std::chrono::day{day}};
  // All of it is checked before the clock or a narrower field is touched. Month and day need their
  // own limits beside date.ok(), since chrono need not hold more than a byte: a month of 257 could
  // pass as 1.
  if (!in.ok() || t.Year < 1970 || t.Year > 2099 || month > 12 || day > 31 || !date.ok() ||
      hour > 23 || minute > 59 || second > 59 || t.mSec > 999)
    return;
  t.Month = static_cast<BYTE>(month);
  t.WeekDay = static_cast<BYTE>(weekday);
  t.Day = t.MonthDay = static_cast<BYTE>(day);
  t.Hour = static_cast<BYTE>(hour);
  t.Min = static_cast<BYTE>(minute);
  t.Sec = static_cast<BYTE>(second);
  const DAY_TIME before = LocalNow();
  SetLocalTimeEx(&t);
  VLOG(
      "ReadDataFormHost: sCurrTime = %04d-%02d-%02d %02d:%02d:%02d.%03d, "
      "DateTime = %04d-%02d-%02d %02d:%02d:%02d.%03d\n",
      before.Year, before.Month, before.Day, before.Hour, before.Min, before.Sec, before.mSec,
      t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec, t.mSec);
}

void TakeHostStatus(int host, const HOSTMSG& msg) {
  ByteReader in(msg.MsgData, msg.MsgLen);
  const DWORD a = in.u32le(), b = in.u32le();
  if (!in.ok()) return;
  // Behind a cut it may come before the host's datagram, which asks for check sums. What has waited
  // for the host leaves now, and without them it would take none of it.
  if (Link(host).RevHostStatusMsg != 1 && in.left() == kSumBytes &&
      in.u16le() == CalCheckout(msg.MsgData, msg.MsgLen - static_cast<int>(kSumBytes)))
    Link(host).VersionFalgByte = 1;
  // Each host reports the state of both, A first; the remainder keeps it within 0 to 2.
  Link(0).Status = static_cast<BYTE>(a % 3);
  Link(1).Status = static_cast<BYTE>(b % 3);
  // This opens the link for ordinary messages and events, which SendNameplateFirst holds back
  // until now.
  Link(host).RevHostStatusMsg = 1;
}

void Handle(int host, const HOSTMSG& msg) {
  switch (msg.MsgType) {
    case MSG_LINK_ACTIVE:
      return;
    case MSG_HOST_STATUS:
      return TakeHostStatus(host, msg);
    case MSG_TIME:
      return TakeTime(host, msg);
    default:
      // Two hosts that both claim to be the main one command nothing.
      if (Link(0).Status != 0 || Link(1).Status != 0) HostDataProce(msg);
  }
}

bool ReadHost(int host) {
  TCP_LINK_DEF& link = Link(host);
  if (link.InitOk != 1) return false;
  BYTE bytes[kReadBytes];
  SyncFrames& received = Buffers[host].received;
  // No more is read than the frame buffer can take; the rest stays in the socket for the next
  // pass.
  const std::size_t room = std::min(sizeof bytes, received.room());
  const ssize_t got = ::recv(link.SocketId, bytes, room, MSG_DONTWAIT);
  // Nothing to read just now is no fault, and the link stays.
  if (got < 0 && (errno == EAGAIN || errno == EINTR)) return true;
  // 0 means that the host has closed its end. False makes the caller close ours.
  if (got <= 0) {
    const int error = got < 0 ? errno : 0;
    TELL_LINK("recv(HostLink[%d].SocketId=%d) = %d(errno=%d)\n", host, +link.SocketId,
              static_cast<int>(got), error);
    return false;
  }
  received.append(bytes, static_cast<std::size_t>(got));
  // Whatever arrives counts as a sign of life, even if no good frame comes of it.
  link.dStatusTime = TimeEx2();
  return true;
}

enum class Fault { kNone, kType, kSum };

Fault TakeMessage(int host, std::span<const BYTE> frame, HOSTMSG& msg) {
  ByteReader in(frame);
  msg.MsgType = in.u8();
  msg.PortNumber = in.u8();
  msg.MsgLen = in.u16le();
  msg.EMsgLen = 0;
  if (!IsOneOf(kFromHost, msg.MsgType)) return Fault::kType;
  // Passes without a look at its sum, and MsgData stays unfilled; Handle doesn't read it for this
  // type.
  if (msg.MsgType == MSG_LINK_ACTIVE) return Fault::kNone;
  std::span<const BYTE> data = frame.subspan(kHeaderBytes);
  if (HasSum(host)) {
    if (data.size() < kSumBytes) return Fault::kSum;
    ByteReader sum(data.last(kSumBytes));
    data = data.first(data.size() - kSumBytes);
    if (sum.u16le() != CalCheckout(data.data(), static_cast<int>(data.size()))) return Fault::kSum;
    // The length on the wire includes the sum: 10 there become 8 here, so handlers see the data
    // alone.
    msg.MsgLen = static_cast<WORD>(data.size());
  }
  ByteWriter(msg.MsgData, sizeof msg.MsgData).bytes(data);
  return Fault::kNone;
}

// Each kind of fault is said once a read, however often it happened.
void TellFaults(int host, bool types, bool sums) {
  const char letter = LetterOf(host);
  if (types) TELL_LINK("接收主机%c数据格式错误!!!\n", letter);
  if (sums) TELL_LINK("接收主机%c信息校验码错误!!!\n", letter);
  const SyncFrames::Loss loss = Buffers[host].received.loss();
  if (loss.why == SyncFrames::Loss::kTooLong)
    TELL_LINK("接收主机%c信息包超长 Len = %d!\n", letter, static_cast<int>(loss.length));
  if (loss.why == SyncFrames::Loss::kBrokenOff) TELL_LINK("接收主机%c 信息包失步! \n", letter);
}

void WatchFrame(int host, std::span<const BYTE> frame) {
  // Frames with a bare header are not shown to the watchers. The others get back the sync head,
  // which the received frame no longer has.
  if (frame.size() == kHeaderBytes) return;
  BYTE whole[sizeof kSyncHead + kHeaderBytes + kMostReceived];
  ByteWriter copy(whole, sizeof whole);
  copy.bytes(kSyncHead, sizeof kSyncHead).bytes(frame);
  WatchHostLink(host, kWatchReceived, whole, static_cast<int>(copy.size()));
}

// False until the host has said what it is. The nameplate goes with flag 1, which keeps
// SendDataToHostSendBuf from calling this method again.
bool SendNameplateFirst(int host) {
  TCP_LINK_DEF& link = Link(host);
  if (link.RevHostStatusMsg != 1) return false;
  if (link.NetNameplateFalg != 0) return true;
  link.NetNameplateFalg = 1;
  HOSTMSG nameplate;
  MakeNetNameplateMsgToHost(&nameplate);
  SendDataToHostSendBuf(host, &nameplate, nameplate.MsgLen, 1);
  return true;
}

// Asks whether the host is meant to be connected, not whether it is: events are kept for one that
// is away, but not for one that is never linked.
bool IsLinked(int host) {
  const FEND_DEF& fend = DsDedurizuvu.FendMsg;
  const auto& addresses = Link(host).TcpIpAddr;
  return fend.EnableLink != 0 && (fend.LinkFlag == host || fend.LinkFlag == 2) &&
         (addresses[0][0] != 0 || addresses[1][0] != 0);
}

void ForgetTakenEvents(int host) {
  LINK_BUFFERS& buffers = Buffers[host];
  if (buffers.events.empty() || Link(host).InitOk != 1) return;
  // What the host has confirmed is all that was given, less what still waits in the queue and what
  // the socket has not had confirmed: 1000 given, 200 waiting and 300 unheard leave 500. If the
  // socket can't tell, all events stay.
  const int unheard = UnheardBytes(Link(host).SocketId);
  if (unheard >= 0)
    ForgetHeard(buffers.events,
                buffers.given - buffers.queue.waiting() - static_cast<unsigned>(unheard));
}

// False when the host doesn't take it now.
bool Queue(int host, WORD type, WORD port, std::span<const BYTE> data, std::size_t most) {
  LINK_BUFFERS& buffers = Buffers[host];
  // Full is logged once, then not again until the socket has taken something or the queue is
  // cleared.
  if (buffers.queue.waiting() + data.size() + kFrameRoom >= most) {
    if (!buffers.overflown) TELL_LINK("主机%c发送缓冲区溢出!!!\n", LetterOf(host));
    buffers.overflown = true;
    return false;
  }
  // The sum covers the data only, but counts in the length: 6 bytes of data go out with a length
  // of 8.
  const std::size_t sum = HasSum(host) ? kSumBytes : 0;
  const std::size_t size = sizeof kSyncHead + kHeaderBytes + data.size() + sum;
  BYTE* frame = buffers.queue.grow(size);
  buffers.given += size;
  ByteWriter out(frame, size);
  out.bytes(kSyncHead, sizeof kSyncHead)
      .u8(static_cast<BYTE>(type))
      .u8(static_cast<BYTE>(port))
      .u16le(static_cast<WORD>(data.size() + sum))
      .bytes(data);
  if (sum != 0) out.u16le(CalCheckout(data.data(), static_cast<int>(data.size())));
  WatchHostLink(host, kWatchSent, frame, static_cast<int>(size));
  return true;
}

}  // namespace

// Drops the kept events too, which ClearSendBuffer does not.
void ForgetHost(int host) { Buffers[host] = {}; }
void ClearSendBuffer(int host) {
  // Comes first, because it needs the old counts and the queue that are cleared below.
  ForgetTakenEvents(host);
  LINK_BUFFERS& buffers = Buffers[host];
  buffers.queue.clear();
  buffers.overflown = false;
  buffers.given = 0;
  // Whatever the host has not confirmed counts as unsent again. It may have arrived all the same,
  // so a host can get an event twice.
  for (KEPT_EVENTS& event : buffers.events) event.end = 0;
}
void ClearRecvBuffer(int host) { Buffers[host].received.clear(); }
bool IsHostDataWaiting(int host) { return Buffers[host].queue.waiting() != 0; }

void SendEventsToHost(int host) {
  LINK_BUFFERS& buffers = Buffers[host];
  ForgetTakenEvents(host);
  const double now = TimeEx2();
  // Events are added in order of time, so the search ends at the first one young enough.
  while (!buffers.events.empty() && now - buffers.events.front().since > kLongestKept)
    buffers.events.pop_front();
  if (buffers.events.empty() || Link(host).InitOk != 1 || !IsSendDatatoPort(-1) ||
      !SendNameplateFirst(host))
    return;
  for (KEPT_EVENTS& event : buffers.events) {
    // It is already in this connection's queue and only waits to be confirmed.
    if (event.end != 0) continue;
    // Stops at the first event without room instead of trying the next, so their order is kept.
    if (!Queue(host, event.type, event.port, event.data, kMostWaiting)) return;
    event.end = buffers.given;
  }
}

// Returns len when the message is queued or, for an event, kept, and 0 when it is dropped. With
// insertflag not 0 it needs no word from the host first.
int SendDataToHostSendBuf(int host, const HOSTMSG* msg, int len, int insertflag) {
  const TCP_LINK_DEF& link = Link(host);
  const bool event = IsOneOf(kEvents, msg->MsgType);
  // An event only needs a host that is meant to be linked; the rest needs a connection that
  // stands.
  if (event ? !IsLinked(host) : link.InitOk != 1 || link.SocketId < 0) return 0;
  if (!event && insertflag == 0 && !SendNameplateFirst(host)) return 0;

  const std::size_t length = msg->MsgLen;
  if (len < msg->MsgLen || length > sizeof msg->MsgData) {
    TELL_LINK("发送到主机%c缓冲区数据帧格式错误：帧长度：%d 字节\n", LetterOf(host), msg->MsgLen);
    return 0;
  }
  if (!IsOneOf(kToHost, msg->MsgType)) {
    TELL_LINK("向主机%c发送数据格式错误!!!\n", LetterOf(host));
    return 0;
  }
  const std::span data(msg->MsgData, length);
  if (event) {
    std::deque<KEPT_EVENTS>& events = Buffers[host].events;
    // With 1000 kept, the oldest makes room for the new one.
    if (events.size() == kMostEvents) events.pop_front();
    events.push_back({msg->MsgType, msg->PortNumber, {data.begin(), data.end()}, TimeEx2()});
    // Sends older events that still wait first, then this one if it can go now.
    SendEventsToHost(host);
    return len;
  }
  const std::size_t most = ComesAgain(*msg) ? kMostRepeated : kMostWaiting;
  return Queue(host, msg->MsgType, msg->PortNumber, data, most) ? len : 0;
}

void SendDataToAllHostSendBuf(const HOSTMSG* msg, int len) {
  for (int host = 0; host < kHosts; ++host) SendDataToHostSendBuf(host, msg, len, 0);
}

void SendToHosts(WORD type, int hostport, const ByteWriter& data) {
  HOSTMSG msg;
  msg.MsgType = type;
  msg.PortNumber = static_cast<WORD>(hostport);
  msg.MsgLen = static_cast<WORD>(data.size());
  msg.EMsgLen = 0;
  ByteWriter(msg.MsgData, sizeof msg.MsgData).bytes(data.data(), data.size());
  SendDataToAllHostSendBuf(&msg, msg.MsgLen);
}

bool SendHostSendBuf(int host) {
  SendQueue& queue = Buffers[host].queue;
  const int sock = Link(host).SocketId;
  const std::size_t waiting = queue.waiting();
  if (waiting == 0) return true;
  // MSG_NOSIGNAL turns a broken connection into an error result; without it the signal SIGPIPE
  // could end the program.
  const ssize_t sent = ::send(sock, queue.front(), waiting, MSG_NOSIGNAL | MSG_DONTWAIT);
  if (sent < 0) {
    if (errno == EAGAIN || errno == EINPROGRESS || errno == EINTR) {
      if (!queue.congested)
        TELL_LINK("【socket=%d】发送主机%c网络可能阻塞\n", sock, LetterOf(host));
      queue.congested = true;
      return true;
    }
    // Copied at once, as logging may change errno.
    const int error = errno;
    TELL_LINK("发送主机%c缓冲区网络出错：%d，请求：%d 字节\n", LetterOf(host), error,
              static_cast<int>(waiting));
    return false;
  }
  if (sent == 0) return true;

  const DAY_TIME t = LocalNow();
  char line[80];
  const int length = std::snprintf(line, sizeof line,
                                   "%04d-%02d-%02d %02d:%02d:%02d.%03d: SendDataToHostSendBuf\n",
                                   t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec, t.mSec);
  AddToHostLog(HOST_LOG_SEND, 0, {line, static_cast<std::size_t>(length)});
  // Only the bytes that the socket took are logged, and before drop(), which moves the front past
  // them.
  AddToHostLog(HOST_LOG_SEND, 0,
               {reinterpret_cast<const char*>(queue.front()), static_cast<std::size_t>(sent)});
  const auto taken = static_cast<std::size_t>(sent);
  // A short send is normal for a slow host: with 5000 waiting and 3000 taken, 2000 stay at the
  // front for the next pass. It is logged once for each jam.
  if (taken < waiting && !queue.congested) {
    TELL_LINK("【socket=%d】发送主机%c缓冲区出错! 剩余：%d 字节，发送：%d 字节\n", sock,
              LetterOf(host), static_cast<int>(waiting - taken), static_cast<int>(taken));
    queue.congested = true;
  }
  queue.drop(taken);
  Buffers[host].overflown = false;
  return true;
}

int ReadDataFormHost(int host) {
  if (!ReadHost(host)) return 0;
  SyncFrames& received = Buffers[host].received;
  bool types = false, sums = false;
  HOSTMSG msg;
  // One read may bring several frames, and a part of one stays for the next read. Each frame is
  // handled before the next is checked, because a host status can turn on check sums for those
  // behind it.
  for (auto frame = received.next(); !frame.empty(); frame = received.next()) {
    WatchFrame(host, frame);
    const Fault fault = TakeMessage(host, frame, msg);
    types = types || fault == Fault::kType;
    sums = sums || fault == Fault::kSum;
    if (fault == Fault::kNone)
      Handle(host, msg);
    else
      received.reject();
  }
  TellFaults(host, types, sums);
  return 1;
}

// Gives each tool session that watches this link a copy of the frame. Links are numbered from 200
// there, so host A is 200 and host B 201.
void WatchHostLink(int link, WORD type, const void* bytes, int len) {
  constexpr BYTE kFirstLink = 200;
  for (int session = 0; session < kToolSessions; ++session)
    if (IsWatched(link, session))
      FillUdpSetBuf(static_cast<BYTE>(kFirstLink + link), type, bytes, len, session, 0);
}
