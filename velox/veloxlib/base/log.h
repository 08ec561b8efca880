// The running log, /opt/app/veloxrunning.log, and the console.
//
// VLOG("CreateTcpServerSock: listen error=%d\n", errno) writes one line with the
// time, the process and thread, and the place it comes from. Messages bring their
// own line end. Secrets never go into a message.
#pragma once

#include <atomic>
#include <string_view>

// Log files stay below this; the run statistics lower it with the free space.
// Below 1024 nothing is logged.
extern std::atomic<int> dbglogfilesize;

void mylog1(const char* format, ...) __attribute__((format(printf, 1, 2)));
void mylog2(const char* format, ...) __attribute__((format(printf, 1, 2)));
void mylocklog2(const char* format, ...) __attribute__((format(printf, 1, 2)));

// A text and a line end on the console.
void DebugPrint(const char* szDebug);
// A formatted console text, printed as it stands.
void ConsolePrint(const char* format, ...) __attribute__((format(printf, 1, 2)));

// "/a/b/commport.cpp" -> "commport"
constexpr std::string_view SourceName(std::string_view path) {
  if (auto slash = path.rfind('/'); slash != path.npos) path.remove_prefix(slash + 1);
  return path.substr(0, path.find('.'));
}
int ProcessId();
int ThreadId();

#define VLOG(format, ...)                                                                      \
  mylog1("pid-%05d tid-%05d - [%.*s, %s, %d] " format, ProcessId(), ThreadId(),                \
         static_cast<int>(SourceName(__FILE__).size()), SourceName(__FILE__).data(), __func__, \
         __LINE__ __VA_OPT__(, ) __VA_ARGS__)
