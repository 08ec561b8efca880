#include "drivers/gates/line.h"

#include "base/debugtext.h"
#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/text/text.h"
#include "device/localio.h"
#include "driverkit/devices/watch.h"
#include "drivers/gates/packettypes.h"
#include "drivers/gates/platform/downlink.h"
#include "drivers/gates/platform/replies.h"
#include "drivers/gates/terminal/dispatch.h"
#include "drivers/gates/texts.h"
#include "mqtt/console.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "port/unheard.h"
#include "records/state.h"

namespace gates {
namespace {

constexpr double kQuiet = 0.5;  // seconds that end a message which doesn't tell its length
constexpr double kUnheard = 5;  // seconds after which a pair's line counts as cut
constexpr int kLinesOfPair = 2;
constexpr double kTickJitter = 0.005;  // or a tick that comes early would cost a whole one
constexpr int kReceived = 0, kSent = 1;

bool IsOpen(const Port& port) { return SioParam[port.commid].OpenFlag == kPortOpen; }

void CountLostSync(const Port& port, int count = 1) {
  SioParam[port.commid].LostSyncCnt = SioParam[port.commid].LostSyncCnt + count;
}

std::string_view HeadOf(std::string_view text) { return text.substr(0, text.find("\r\n\r\n")); }

void LogPacket(const Port& port, int other, int direction, const std::string& note,
               std::string_view text) {
  WriteCpsbSmzzjLogDataToFile(port.commid, other, direction, note.c_str(), text.data(),
                              static_cast<int>(text.size()));
}

void PrintFirstLine(const Port& port, const char* what, std::string_view text, std::size_t most) {
  if (!port.smzzj) return;
  const std::string line = ToUtf8(text.substr(0, std::min(text.find_first_of("\r\n"), most)));
  PrintTimed(Format("端口%d%s数据: %s", port.commid + 1, what, line.c_str()));
}

// What answers a key request holds a key, and so may what answers nothing.
bool MayBringKey(const Port& port) {
  const Line& line = port.line;
  return port.forwarding && (!line.inFlight || Contains(HeadOf(line.waiting.front().text), "/gsk"));
}

std::string ReaderName(const Port& port) {
  return Format("%s%sRecvData", port.forwarding ? "Prov" : "", port.name());
}

Outgoing TakeFirst(Line& line) {
  Outgoing first = std::move(line.waiting.front());
  line.waiting.pop_front();
  line.inFlight = false;
  return first;
}

void GiveUpFirst(Port& port) {
  NoteAndPrint(port.commid, "ClearCmdFormPollCmdBufEx",
               Format("清空端口%d的轮训命令缓冲区", port.commid + 1));
  if (TakeFirst(port.line).command) CommandFailed(port, "the turnstile hasn't answered it");
}

void HandOn(Port& port, const http::Message& message) {
  Line& line = port.line;
  int other = line.inFlight ? line.waiting.front().from : port.m_iPeerPortNo;
  if (port.smzzj && (Contains(message.path, "/msgsts") || Contains(message.path, "/ugs")))
    other = port.commid;
  LogPacket(port, other, kReceived, ReaderName(port),
            MayBringKey(port) ? message.head : message.raw);
  PrintFirstLine(port, "接收", message.head, 240);
  WatchDataPutDispBuf(port.commid, kWatchReceived, message.raw.data(),
                      static_cast<int>(message.raw.size()));

  const double now = TimeEx2();
  if (!port.forwarding) {
    (port.smzzj ? CPSBSMZZJPortDataProcess : CPSBPortDataProcess)(port, message);
  } else {
    port.heard(now);
    if (port.smzzj) port.m_dHeartTime = now;
    if (line.inFlight) RouteReply(port, TakeFirst(line), line.m_iSendCmdIdx, message);
  }

  SIO_PARAM_DEF& own = SioParam[port.commid];
  own.Status = 1;
  if (IsPort(own.CurrentPort)) SioParam[own.CurrentPort].dLineCommTime = now;
  const int shown = own.SendHostPort - DsDedurizuvu.FendMsg.iPortOffset;
  if (own.DoubleChannelFlag == 0 || !IsPort(shown)) return;
  SioParam[shown].Status = 1;
  SioParam[shown].dLineCommTime = now;
}

void CountLoss(Port& port) {
  const http::Loss loss = port.line.reader.takeLoss();
  if (loss.bytes == 0) return;
  SioParam[port.commid].ErrMsgNum = SioParam[port.commid].ErrMsgNum + loss.bytes;
  CountLostSync(port, loss.syncs);
  WatchDataPutDispBuf(port.commid, kWatchReceived, loss.shown.data(),
                      static_cast<int>(loss.shown.size()));
  if ((port.smzzj || port.forwarding) && !MayBringKey(port))
    LogPacket(port, port.m_iPeerPortNo, kReceived, ReaderName(port), loss.shown);
  // A reply that is too long is an answer all the same, and its rest must answer nothing.
  if (loss.oversized == 0 || !port.line.inFlight) return;
  GiveUpFirst(port);
  CloseNetPort(port.commid, 0, 0, 0, "gates", __LINE__);
}

void FinishMessage(Port& port) {
  if (const auto message = port.line.reader.finish()) HandOn(port, *message);
  CountLoss(port);
}

// The timer may never see the port closed between two connections. Most platforms close one behind
// each reply, so an end alone changes nothing that the port knows.
void FollowConnection(Port& port) {
  Line& line = port.line;
  const unsigned ended = EndedConnections(port.commid);
  const bool over = ended != line.ended || (!IsOpen(port) && !port.InitFlag);
  port.InitFlag = !IsOpen(port);
  if (!over) return;
  line.ended = ended;
  FinishMessage(port);
  ++line.connection;
  if (!port.forwarding) line.waiting.clear();
  line.reader.reset();
  port.dLastOnlineTime = TimeEx2();
  if (!std::exchange(line.inFlight, false)) return;
  CountLostSync(port);
  if (LeavesOnce(port, line.waiting.front()) ||
      ++line.waiting.front().failedTries > SioParam[port.commid].m_psVelox->Retry)
    GiveUpFirst(port);
  InitCommandBuffer(port);
}

// Nothing of the request has arrived, and the other line of the pair may carry it. On a slow line a
// part has.
bool IsCut(Port& port, double now) {
  const Outgoing& request = port.line.waiting.front();
  if (!kit::Passed(now, port.line.lastSend, kUnheard) || request.command ||
      request.linesLeft >= kLinesOfPair)
    return false;
  const Port& other = *LinesOf(port).back();
  return &other != &port && IsOpen(other) && HasUnheard(port.commid) &&
         UnheardBytes(SioParam[port.commid].CommSock) >= std::ssize(request.text);
}

// What terminals ask leaves over the other line of the pair, until that one fails. Each keeps to
// its own while it works: behind the other one may be a server in reserve, which says nothing.
void LeaveLine(Port& port) {
  Port& other = *LinesOf(port).back();
  if (&other == &port || !IsOpen(other)) return;
  port.line.isLeft = true;
  other.line.isLeft = false;
}

// The platform hasn't had the request yet, so this is no failed try.
void EndCutLine(Port& port) {
  LeaveLine(port);
  port.line.waiting.front().linesLeft += 1;
  port.line.inFlight = false;
  DropUnheard(port.commid);
}

void HandOver(Port& port, double now) {
  Line& own = port.line;
  if (!port.forwarding) return;
  if (IsOpen(port))
    own.lastOpen = now;
  else if (kit::Passed(now, own.lastOpen, kUnheard))
    LeaveLine(port);
  if (!own.isLeft) return;
  Line& inUse = LinesOf(port).back()->line;
  for (auto next = own.waiting.begin() + (own.inFlight ? 1 : 0); next != own.waiting.end();) {
    if (next->from == port.commid || inUse.waiting.size() >= kMostWaiting) {
      ++next;
      continue;
    }
    inUse.waiting.push_back(std::move(*next));
    next = own.waiting.erase(next);
  }
}

// A request that followed such a reply would be lost in the server's close.
bool EndsConnection(const http::Message& reply) {
  const std::string wish(reply.header("Connection").value_or(""));
  if (reply.head.starts_with("HTTP/1.0")) return !CmpString(wish.c_str(), "keep-alive");
  return CmpString(wish.c_str(), "close");
}

void NoteOverflow(const Port& port, const Outgoing& outgoing, const std::string& maker) {
  const std::string mapped =
      outgoing.from == port.commid ? "" : Format("端口%d映射过来的", outgoing.from + 1);
  NoteAndPrint(
      port.commid, maker,
      Format("端口%d的%s命令队列轮询缓冲区接收%s报文[iCommandLen = %zu]时溢出", port.commid + 1,
             port.forwarding ? "普通" : "快速", mapped.c_str(), outgoing.text.size()));
}

}  // namespace

bool Queue(Port& port, Outgoing outgoing, const std::string& maker) {
  if (outgoing.text.size() > kLongestText || port.line.waiting.size() >= kMostWaiting) {
    NoteOverflow(port, outgoing, maker);
    return false;
  }
  port.line.waiting.push_back(std::move(outgoing));
  return true;
}

bool QueueOwn(Port& port, std::string text, const std::string& maker, int gate) {
  return Queue(port, {.text = std::move(text), .from = port.commid, .gate = gate}, maker);
}

void Receive(Port& port, std::string_view bytes) {
  FollowConnection(port);
  if (port.smzzj && port.forwarding && !MayBringKey(port))
    MQTT_INFO("%s %d :%.*s\n", "ProvCPSBSMZZJRecvData", __LINE__, static_cast<int>(bytes.size()),
              bytes.data());
  port.line.lastBytes = TimeEx2();
  port.line.reader.receive(bytes);
  while (const auto message = port.line.reader.next()) {
    HandOn(port, *message);
    if (port.forwarding && EndsConnection(*message)) return CloseLine(port);
  }
  CountLoss(port);
}

void WatchLine(Port& port, double now) {
  FollowConnection(port);
  if (port.line.reader.openEnded() && kit::Passed(now, port.line.lastBytes, kQuiet))
    FinishMessage(port);
}

void SendNext(Port& port, double now) {
  HandOver(port, now);
  Line& line = port.line;
  const SIO_PARAM_VELOX_DEF& timing = *SioParam[port.commid].m_psVelox;
  if (!IsOpen(port) || line.waiting.empty()) return;
  if (line.inFlight) {
    // What leaves once is awaited as long as its repeats would take.
    const double waits = LeavesOnce(port, line.waiting.front()) ? 1.0 + timing.Retry : 1;
    if (IsCut(port, now)) {
      EndCutLine(port);
    } else if (kit::Passed(now, line.lastSend, waits * timing.RetryTime)) {
      LeaveLine(port);
      CloseLine(port);
    }
    return;
  }
  if (!kit::Passed(now, line.lastSend, timing.WaitTime - kTickJitter)) return;

  const Outgoing& next = line.waiting.front();
  const int size = static_cast<int>(next.text.size());
  if ((port.forwarding && port.gates.empty()) ||
      SendDataToPort(port.commid, next.text.data(), size) == 0)
    return GiveUpFirst(port);
  line.lastSend = now;
  LogPacket(port, next.from, kSent, "SendCPSBCmdFormPollCmdBuf",
            next.secret ? HeadOf(next.text) : next.text);
  PrintFirstLine(port, "发送", next.text, 511);
  if (!port.forwarding) return line.waiting.pop_front();
  if (next.failedTries > 0) CountLostSync(port);
  line.m_iSendCmdIdx = SentType(port, next);
  line.inFlight = true;
}

void CloseLine(Port& port) {
  // Or the network may deliver a command long after it was told as failed.
  if (port.line.inFlight && port.line.waiting.front().command) DropUnheard(port.commid);
  CloseNetPort(port.commid, 0, 0, 0, "gates", __LINE__);
  FollowConnection(port);
}

void Redial(Port& port) {
  port.line.waiting.clear();
  port.line.inFlight = false;
  CloseLine(port);
  SioParam[port.commid].iCreateFailCnt = 0;  // no rest before the call
}

}  // namespace gates
