// The configuration tool's service. The tool talks to the front end over UDP (up to six
// sessions) and over TCP (one client); both carry the same frames:
//
//     [EB 90 EB 90 EB 90] port(1) command(2) length(2) data      big-endian
//
// A session's first frame decides whether its frames carry the sync head. Requests go to
// one table of commands (toolcommands.cpp); a reply repeats the command with bit 15 set.
// Texts leave in GB2312, converted in one place.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/types.h"
#include "records/state.h"

inline constexpr int kUdpSessions = 6;
inline constexpr int kToolTcpPort = 65025;
inline constexpr int kToolDataBytes = 16391;  // most data bytes of a frame

// Who asked: a UDP session (0 to 5), or the TCP client.
struct ToolClient {
  int idx = 0;
  int typeflag = 0;  // 1: the TCP client
  bool operator==(const ToolClient&) const = default;
};
UDP_SET_DEF& ToolSession(ToolClient client);

// Calls f(client, session) for every session that has a client, UDP first.
template <class F>
void ForEachToolClient(F f) {
  for (int i = 0; i < kUdpSessions; ++i)
    if (ToolSession({i, 0}).CommIp != 0) f(ToolClient{i, 0}, ToolSession({i, 0}));
  if (DsDedurizuvu.SocketTcp > 0) f(ToolClient{0, 1}, ToolSession({0, 1}));
}

// Puts the service behind ToolSink and Upward, and its UDP socket into the I/O pass. Both
// transports call it when they start; once is enough.
void StartToolService();

void SendToolMessage(BYTE port, WORD cmd, std::span<const BYTE> data, ToolClient client);

// A request as it came: `data` is what the frame really carried.
struct ToolRequest {
  BYTE port;
  WORD command;
  std::span<const BYTE> data;
  ToolClient client;
};
void SetUdpCmdProcess(const ToolRequest& request);
void Reply(const ToolRequest& request, std::span<const BYTE> data);   // bit 15 set
void Refuse(const ToolRequest& request, std::span<const BYTE> data);  // bit 14 set

// One framed message onto a transport.
void SetUdpSend(int idx, std::span<const BYTE> frame);
void SetTcpsetSend(std::span<const BYTE> frame);

// A UTF-8 text as the tool reads it; other bytes stay as they are.
std::string ToolText(std::string_view utf8);
