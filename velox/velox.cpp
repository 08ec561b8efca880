// The gateway's process. It takes no arguments: everything it does stands in the
// configuration archive.
#include <sys/stat.h>

#include <cstdio>
#include <cstdlib>

#include "base/lock.h"
#include "base/log.h"
#include "base/paths.h"
#include "functioncall.h"
#include "process/exceptions.h"
#include "process/libmain.h"
#include "records/state.h"

namespace {

constexpr int kNetworkPorts = 128;

// Fixed with a release.
constexpr int g_nSvnVersion = 6154;
constexpr char g_nSvnDate[11] = "2024-07-15";
constexpr char g_nSvnTime[9] = "17:29:58";

void NameTheDevice() {
  std::snprintf(DeviceName, sizeof DeviceName, "VT4100");
  std::snprintf(Version, sizeof Version, "%s.S.%d", "V2.07", g_nSvnVersion);
  ConsolePrint("Version = %s\n", Version);
  std::snprintf(VersionDate, sizeof VersionDate, "%s %s", g_nSvnDate, g_nSvnTime);
  ConsolePrint("VersionDate = %s\n", VersionDate);
  std::snprintf(Manufacturer, sizeof Manufacturer, "Amber Harbor (doublechannel)");
}

// Whoever makes this folder wants to see what the MQTT library does.
void TraceMqtt() {
  struct stat info;
  if (::stat(FilePath(paths::kMqttFolder).c_str(), &info) != 0 || !S_ISDIR(info.st_mode)) return;
  ::setenv("MQTT_C_CLIENT_TRACE", FilePath(paths::kMqttTrace).c_str(), 1);
  ::setenv("MQTT_C_CLIENT_TRACE_LEVEL", "MAXIMUM", 1);
  ::setenv("MQTT_C_CLIENT_TRACE_MAX_LINES", "100000", 1);
}

}  // namespace

int main() {
  // A console that goes to a file or a pipe gets its lines as they are printed.
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
  uaopcclientexceptionlable = {};
  uaopcserverexceptionlable = {};
  ntyExceptionInit();
  if (!InitVeloxMutex()) return 1;
  FunCallPtr = FunctionCall;
  NameTheDevice();
  TraceMqtt();
  LibMain(kNetworkPorts);
}
