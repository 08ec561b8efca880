#include "base/debugtext.h"

#include <cstdarg>
#include <cstdio>

TOOL_SINK ToolSink;

void UdpSendDebugF(int id, const char* format, ...) {
  if (!ToolSink.DebugText) return;
  char text[512];
  va_list args;
  va_start(args, format);
  vsnprintf(text, sizeof text, format, args);
  va_end(args);
  ToolSink.DebugText(text, id);
}
