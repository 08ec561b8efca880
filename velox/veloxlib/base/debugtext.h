// What any part of the process may tell the configuration tool without asking who
// listens: debug texts, and copies of a port's traffic. The tool's service puts
// itself behind these when it starts; until then they go nowhere.
#pragma once

#include "base/types.h"

inline constexpr int kDebugAll = 0x0240;  // only for clients that take every text
inline constexpr int kDebugSystem = 0x0241;
inline constexpr int kDebugControl = 0x0242;
inline constexpr int kDebugProtocol = 0x0243;
inline constexpr WORD kWatchReceived = 0x0141;
inline constexpr WORD kWatchSent = 0x0142;

struct TOOL_SINK {
  void (*DebugText)(const char* text, int id) = nullptr;
  void (*Traffic)(int port, WORD type, const void* bytes, int len) = nullptr;
  // One message to the tool's sessions: the driver reports its devices with it.
  void (*Message)(BYTE port, WORD cmd, const void* data, int len, int idx, int typeflag) = nullptr;
};
extern TOOL_SINK ToolSink;

inline void UdpSendDebug(const char* text, int id) {
  if (ToolSink.DebugText) ToolSink.DebugText(text, id);
}
inline void WatchDataPutDispBuf(int port, WORD type, const void* bytes, int len) {
  if (ToolSink.Traffic) ToolSink.Traffic(port, type, bytes, len);
}
inline void FillUdpSetBuf(BYTE port, WORD cmd, const void* data, int len, int idx, int typeflag) {
  if (ToolSink.Message) ToolSink.Message(port, cmd, data, len, idx, typeflag);
}
// UdpSendDebug with a format.
void UdpSendDebugF(int id, const char* format, ...) __attribute__((format(printf, 2, 3)));
