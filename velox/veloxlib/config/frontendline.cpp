// The front end's own settings: its links upward, its twin, its ports for tools and pings.
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/bytes.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "config/config.h"
#include "config/items.h"
#include "records/state.h"

namespace {

constexpr double kConfigVersion = 2.07;
constexpr std::size_t kAddressText = 30;

// Port records and drivers read a configuration of this version only, so any other one
// ends the process before a later line is read.
void CheckConfigVersion(const char* item) {
  char text[20];
  SetText(text, item);
  const double version = std::strtod(text + 1, nullptr);  // "V2.07"
  VLOG("DsDedurizuvu.fConfigKernelVersion = %9.4f, m_szConfigKernelVersion = %s\n",
       DsDedurizuvu.fConfigKernelVersion, text);
  if (std::fabs(version - kConfigVersion) <= 0.0001) return;  // never true for a NaN
  VLOG("ReadFendHostConfigFile: KernelVersion[newconfig = %9.4f, qm7310b = %9.4f] Incontient\n",
       kConfigVersion, version);
  DsDedurizuvu.fConfigKernelVersion = static_cast<float>(version);
  std::exit(1);
}

void SetFrontEndAddress(int i, const char* item) {
  static constexpr const char* kNames[] = {"A地址1", "A地址2", "B地址1", "B地址2"};
  auto& address = DsDedurizuvu.FendMsg.SetTcpIpAddr[i];
  SetText(address, item, kAddressText);
  VLOG("前置机%s:%s\n", kNames[i], address);
}

void SetFirstStation(const char* item) {
  const int station = ATOI(item);
  VLOG("起始厂站号:%d\n", station);
  DsDedurizuvu.FendMsg.iPortOffset = station > 0 ? station - 1 : 0;
}

void SetManagementLink(const char* item) {
  const long switches = std::strtol(item, nullptr, 10);
  DsDedurizuvu.mqtt_local_enabled = switches & 1 ? 1 : switches & 4 ? 2 : 0;
  DsDedurizuvu.rt_logic_enabled = switches & 2 ? 1 : 0;
}

int Within(int value, int low, int high, int otherwise) {
  return value >= low && value <= high ? value : otherwise;
}

using Apply = void (*)(const char* item);
auto& fend = DsDedurizuvu.FendMsg;
auto& host = DsDedurizuvu.HostLink;

// By item number. Empty items change nothing and don't come here.
constexpr std::array<Apply, 26> kItems = {{
    [](const char* t) {
      MaxNetPortNum = static_cast<WORD>(Within(ATOI(t), 0, kMostNetPorts, MaxNetPortNum));
    },
    [](const char* t) { DsDedurizuvu.Host_Socket_Port = ATOI(t); },
    [](const char* t) { DsDedurizuvu.gUdpPingReadPort = ATOI(t); },
    [](const char* t) { DsDedurizuvu.gUdpPingWritePort = ATOI(t); },
    [](const char* t) { SetText(host[0].TcpIpAddr[0], t, kAddressText); },
    [](const char* t) { SetText(host[0].TcpIpAddr[1], t, kAddressText); },
    [](const char* t) {
      if (std::strlen(t) < kAddressText) SetText(host[1].TcpIpAddr[0], t);
    },
    [](const char* t) { SetText(host[1].TcpIpAddr[1], t, kAddressText); },
    [](const char* t) { SetFrontEndAddress(0, t); },
    [](const char* t) { SetFrontEndAddress(1, t); },
    [](const char* t) { SetFrontEndAddress(2, t); },
    [](const char* t) { SetFrontEndAddress(3, t); },
    [](const char* t) { fend.EnableLink = ATOI(t); },
    [](const char* t) { fend.LinkFlag = ATOI(t); },
    SetFirstStation,
    [](const char* t) { fend.iRunMode = ATOI(t); },
    [](const char* t) { fend.iPortMask = ATOI(t); },
    [](const char* t) { fend.iSendAiMode = Within(ATOI(t), 1, 3, 3); },
    [](const char* t) { fend.iSendPiMode = Within(ATOI(t), 1, 2, 1); },
    [](const char* t) { fend.iWuFangPort = ATOI(t); },
    [](const char* t) { DsDedurizuvu.SystemTimeMode = ATOI(t); },
    [](const char* t) { DsDedurizuvu.PortNumberUdp = static_cast<WORD>(ATOI(t)); },
    [](const char*) {},
    [](const char*) {},
    CheckConfigVersion,
    SetManagementLink,
}};

}  // namespace

bool IsOlderLayout() { return DsDedurizuvu.fConfigKernelVersion == 0; }

void FendHostConfigInit() {
  VLOG("entry FendHostConfigInit\n");
  std::memset(&DsDedurizuvu, 0, sizeof DsDedurizuvu);
  DsDedurizuvu.SystemTimeMode = 1;
  DsDedurizuvu.gUdpPingReadPort = 8124;
  DsDedurizuvu.gUdpPingWritePort = 8123;
  DsDedurizuvu.Host_Socket_Port = 7119;
  DsDedurizuvu.PortNumberUdp = 65024;
  DsDedurizuvu.SocketUdp = -1;
  for (TCP_LINK_DEF& link : DsDedurizuvu.HostLink) {
    link.Status = 2;
    link.dStatusTime = TimeEx2();
    link.SocketId = -1;
  }
  fend.EnableLink = 1;
  fend.LinkFlag = 2;
  fend.iSendAiMode = 2;
  fend.iSendPiMode = 1;
  fend.iWuFangPort = -1;
  std::fill(std::begin(ValidPort), std::end(ValidPort), -1);
  iValidPortNum = 0;
  VLOG("leave FendHostConfigInit\n");
}

void ReadFendHostConfigFile(char* ptrSour, int* infcnt, int* fieldflag) {
  DsDedurizuvu.fConfigKernelVersion = static_cast<float>(kConfigVersion);
  ItemWalk items(ptrSour);
  while (*infcnt >= 0 && *infcnt < static_cast<int>(kItems.size())) {
    const char* item = items.Next();
    if (item == nullptr) return;
    if (IsEnd(item)) {
      VLOG("ReadFendHostConfigFile end\n");
      *fieldflag = *infcnt = 0;
      return;
    }
    if (*item != 0) kItems[static_cast<std::size_t>(*infcnt)](item);
    ++*infcnt;
  }
}
