// What both transports of the tool's service share: framing, and the streams that reach
// the tool without a request.
#include "link/tool/toolservice.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <vector>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/log.h"
#include "base/text/text.h"
#include "base/time/xtime.h"
#include "link/syncframes.h"
#include "link/tool/toolviews.h"
#include "link/tool/transfer/tooltransfer.h"
#include "link/tool/udpset.h"
#include "port/iopass.h"
#include "records/upward.h"

namespace {

constexpr std::size_t kDebugTextBytes = 479;
constexpr int kMostShown = 65000;  // a message has 16 bits of length, and must fit a datagram
constexpr int kMonitorLines = 10;  // of either direction, in the life of the process

void SendDebug(const char* text, int id) {
  if (text == nullptr || *text == '\0') return;
  struct Wanted {
    ToolClient client;
    WORD cmd;
  };
  std::vector<Wanted> wanted;
  ForEachToolClient([&](ToolClient client, const UDP_SET_DEF& session) {
    if (session.bAllDebugFlag == 1) wanted.push_back({client, kDebugAll});
    if ((id == kDebugProtocol && session.bProtocolDebugFlag == 1) ||
        (id == kDebugSystem && session.bSysDebugFlag == 1) ||
        (id == kDebugControl && session.bYkytDebugFlag == 1))
      wanted.push_back({client, static_cast<WORD>(id)});
  });
  if (wanted.empty()) return;

  const DAY_TIME now = LocalNow();
  char stamp[64];
  const int length =
      std::snprintf(stamp, sizeof stamp, "%04d-%02d-%02d %02d:%02d:%02d.%03d\t ", now.Year,
                    now.Month, now.Day, now.Hour, now.Min, now.Sec, now.mSec);
  std::string message = ToolText(text);
  if (message.size() > kDebugTextBytes) {
    message.resize(kDebugTextBytes);
    message += '\n';
  }
  message.insert(0, stamp, static_cast<std::size_t>(length));
  for (const Wanted& w : wanted)
    SendToolMessage(0, w.cmd, {reinterpret_cast<const BYTE*>(message.c_str()), message.size() + 1},
                    w.client);
}

void SendTraffic(int port, WORD type, const void* bytes, int len) {
  if (bytes == nullptr || len < 1 || port < 0 || port >= kWatchPorts) return;
  len = std::min(len, kMostShown);
  const std::span data(static_cast<const BYTE*>(bytes), static_cast<std::size_t>(len));
  ForEachToolClient([&](ToolClient client, const UDP_SET_DEF& session) {
    if (session.WatchPort[port] == 0) return;
    static int lines[2];
    const bool sent = type == kWatchSent;
    if (lines[sent] < kMonitorLines) {
      ++lines[sent];
      ConsolePrint(sent ? "端口%d watchport = %d 发送报文\n" : "端口%d watchport = %d 接收报文\n",
                   port + 1, session.WatchPort[port]);
    }
    SendToolMessage(static_cast<BYTE>(port), type, data, client);
  });
}

void SendMessage(BYTE port, WORD cmd, const void* data, int len, int idx, int typeflag) {
  if (data != nullptr && len > 0 && idx >= 0 && idx < kUdpSessions)
    SendToolMessage(port, cmd, {static_cast<const BYTE*>(data), static_cast<std::size_t>(len)},
                    {idx, typeflag});
}

}  // namespace

UDP_SET_DEF& ToolSession(ToolClient client) {
  return client.typeflag == 1 ? DsDedurizuvu.TcpsetParam : DsDedurizuvu.UdpParam[client.idx];
}

void StartToolService() {
  if (ToolSink.Message == SendMessage) return;
  ToolSink = {SendDebug, SendTraffic, SendMessage};
  Upward.ToolControlResult = ToolControlResult;
  JoinIoPass({[](PollSet& set) {
                FinishUpload();
                AddUdpSetFdToSet(set);
              },
              UdpSetCommProcess});
}

void SendToolMessage(BYTE port, WORD cmd, std::span<const BYTE> data, ToolClient client) {
  // Sending may report something, and the report is a message too: it isn't sent on.
  static bool busy = false;
  if (busy || data.empty()) return;
  busy = true;
  std::vector<BYTE> frame(sizeof kSyncHead + 5 + data.size());
  ByteWriter out(frame);
  if (ToolSession(client).bVersion == 1) out.bytes(kSyncHead);
  out.u8(port).u16be(cmd).u16be(static_cast<WORD>(data.size())).bytes(data);
  const std::span<const BYTE> bytes(frame.data(), out.size());
  if (client.typeflag == 1)
    SetTcpsetSend(bytes);
  else
    SetUdpSend(client.idx, bytes);
  busy = false;
}

void Reply(const ToolRequest& request, std::span<const BYTE> data) {
  SendToolMessage(request.port, request.command | 0x8000, data, request.client);
}

void Refuse(const ToolRequest& request, std::span<const BYTE> data) {
  SendToolMessage(request.port, request.command | 0x4000, data, request.client);
}

std::string ToolText(std::string_view utf8) {
  const std::string source(utf8);
  const bool plain =
      std::all_of(source.begin(), source.end(), [](char c) { return static_cast<BYTE>(c) < 0x80; });
  if (plain || !isStrUtf8(source.c_str())) return source;
  std::string gb(source.size() + 1, 0);
  if (u2g(source.c_str(), static_cast<int>(source.size()), gb.data(), static_cast<int>(gb.size())))
    return source;
  return gb.c_str();
}
