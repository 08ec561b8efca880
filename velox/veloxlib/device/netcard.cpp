#include "device/netcard.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <vector>

#include "base/bytes.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text/text.h"
#include "device/paramstore.h"
#include "records/state.h"

HOST_IP_ADDR HostIpAddr;
char NetCardMacCode[kNetCards][6];

namespace {

constexpr int kIpText = 20;

DWORD LiveIpAddr[kNetCards];  // as the card had it when it was read; 0: it had none

class Socket {
 public:
  Socket() : fd_(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {}
  ~Socket() {
    if (fd_ >= 0) close(fd_);
  }
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;
  bool ok() const { return fd_ >= 0; }
  bool Ask(const char* name, unsigned long what, ifreq* answer) const {
    std::memset(answer, 0, sizeof *answer);
    SetText(answer->ifr_name, name);
    return ioctl(fd_, what, answer) == 0;
  }

 private:
  int fd_;
};

void AddressText(const sockaddr& address, char* text) {
  sockaddr_in in;
  std::memcpy(&in, &address, sizeof in);
  inet_ntop(AF_INET, &in.sin_addr, text, kIpText);
}

// "default via 10.0.0.1 dev eth0 metric 5"
bool GatewayOfLine(char* line, const char* name, char* gateway) {
  const char* words[5] = {};
  int count = 0;
  for (char* at = line; count < 5; ++count) {
    words[count] = at;
    char* space = std::strchr(at, ' ');
    if (space == nullptr) break;
    *space = '\0';
    at = space + 1;
  }
  if (count < 4 || !CmpString2(words[0], "default") || !CmpString2(words[4], name)) return false;
  std::snprintf(gateway, kIpText, "%s", words[2]);
  return true;
}

bool ReadGateway(const char* name, char* gateway) {
  const std::string command = FilePath(paths::kIpTool) + " route";
  FILE* routes = popen(command.c_str(), "re");
  if (routes == nullptr) {
    std::fprintf(stderr, "failed to open %s ", command.c_str());
    return false;
  }
  char line[80];
  bool found = false;
  while (!found && std::fgets(line, sizeof line, routes) != nullptr) {
    line[std::strcspn(line, "\n")] = '\0';
    found = GatewayOfLine(line, name, gateway);
  }
  pclose(routes);
  return true;
}

DWORD AddressOf(const sockaddr& address) {
  sockaddr_in in;
  std::memcpy(&in, &address, sizeof in);
  return ntohl(in.sin_addr.s_addr);
}

void PrintMac(const char* text, int number, const void* mac) {
  const auto* b = static_cast<const BYTE*>(mac);
  ConsolePrint("%s%d:%02x-%02x-%02x-%02x-%02x-%02x\n", text, number, b[0], b[1], b[2], b[3], b[4],
               b[5]);
}

void PrintCard(int net) {
  const DWORD ip = HostIpAddr.AllIpAddr[net];
  ConsolePrint("Net%d:%d.%d.%d.%d\n", net, ip >> 24, ip >> 16 & 255, ip >> 8 & 255, ip & 255);
  PrintMac("Mac", net, NetCardMacCode[net]);
}

// False, and nothing changes, when the card has no address or can't be asked.
bool ReadCard(int net) {
  char text[kIpText] = "", mac[6];
  in_addr live;
  if (!get_net_info(NetCardName(net).c_str(), text, mac, nullptr, nullptr) ||
      inet_pton(AF_INET, text, &live) != 1)
    return false;
  HostIpAddr.AllIpAddr[net] = LiveIpAddr[net] = ntohl(live.s_addr);
  std::memcpy(NetCardMacCode[net], mac, sizeof mac);
  return true;
}

}  // namespace

std::string NetCardName(int net) {
  std::vector<std::string> others;
  bool isEth = false;
  struct if_nameindex* const cards = if_nameindex();
  for (const auto* card = cards; card != nullptr && card->if_name != nullptr; ++card) {
    const std::string name = card->if_name;
    isEth |= name.starts_with("eth");
    const bool isVlan = name.find('.') != std::string::npos;  // called after its card, as end0.5
    if (name.starts_with("en") && !isVlan) others.push_back(name);
  }
  if (cards != nullptr) if_freenameindex(cards);  // null without a free descriptor
  const auto index = static_cast<std::size_t>(net);
  if (isEth || index >= others.size()) return "eth" + std::to_string(net);
  std::ranges::sort(others);
  return others[index];
}

int get_net_info(const char* szName, char* szIp, void* pMac, char* szMask, char* szGateway) {
  if (szName == nullptr) return 0;
  const Socket query;
  if (!query.ok()) {
    std::fprintf(stderr, "(%s) failed to open socket! ", __func__);
    return 0;
  }
  const auto failed = [] {
    std::fprintf(stderr, "(%s) IOCTL is failed!", "get_net_info");
    return 0;
  };
  ifreq answer;
  if (szIp != nullptr) {
    if (!query.Ask(szName, SIOCGIFADDR, &answer)) return failed();
    AddressText(answer.ifr_addr, szIp);
    ConsolePrint("%s:%s\n", szName, szIp);
  }
  if (pMac != nullptr) {
    if (!query.Ask(szName, SIOCGIFHWADDR, &answer)) return failed();
    std::memcpy(pMac, answer.ifr_hwaddr.sa_data, 6);
  }
  if (szMask != nullptr) {
    if (!query.Ask(szName, SIOCGIFNETMASK, &answer)) return failed();
    AddressText(answer.ifr_netmask, szMask);
  }
  return szGateway == nullptr || ReadGateway(szName, szGateway);
}

void NetCardInit() {
  HostIpAddr = {};
  for (int net = 0; net < kNetCards; ++net) {
    LiveIpAddr[net] = 0;
    std::memset(NetCardMacCode[net], 0, 6);
    if (!ReadCard(net)) {
      read_mac_addr(net, NetCardMacCode[net]);
      read_ip_addr(net, &HostIpAddr.AllIpAddr[net]);
    }
    PrintCard(net);
  }
}

void NetCardUpdate() {
  const Socket query;
  if (!query.ok()) return;
  for (int net = 0; net < kNetCards; ++net) {
    ifreq answer;
    if (query.Ask(NetCardName(net).c_str(), SIOCGIFADDR, &answer) &&
        AddressOf(answer.ifr_addr) != LiveIpAddr[net] && ReadCard(net))
      PrintCard(net);
  }
}

void WriteNetCardIpAddr() {
  for (int net = 0; net < kNetCards; ++net) {
    const DWORD ip = HostIpAddr.AllIpAddr[net];
    if (ip == 0) continue;
    save_ip_addr(net, ip);
    ConsolePrint("Net%d:%08x\n", net + 1, ip);
  }
}

void WriteNetMacCode() {
  static constexpr char none[6] = {};
  for (int net = 0; net < 2; ++net) {
    const char* mac = NetCardMacCode[net];
    if (std::memcmp(mac, none, sizeof none) == 0) continue;
    save_mac_addr(net, mac);
    PrintMac("Mac", net + 1, mac);
  }
}

int read_net_carrier_status(const char* szName, int* pStatus) {
  if (szName == nullptr || pStatus == nullptr) return -1;
  char path[128];
  std::snprintf(path, sizeof path, paths::kCarrier, szName);
  const std::string file = FilePath(path);
  FILE* fp = std::fopen(file.c_str(), "re");
  if (fp == nullptr) {
    VLOG("read_net_carrier_status: failed to open file (%s), errno: %d\n", path, errno);
    return -1;
  }
  char text[128];
  const std::size_t got = std::fread(text, 1, sizeof text - 1, fp);
  std::fclose(fp);
  if (got == 0) {
    VLOG("read_net_carrier_status: read nothing from file (%s).\n", path);
    return -1;
  }
  *pStatus = text[0] == '1';
  return 0;
}

int get_nb_port_status() {
  for (int i = 0; i < GetValidPortNum(); ++i) {
    const int commid = GetValidPort(i);
    if (commid < 0 || commid >= kMaxPorts) continue;
    const SIO_PARAM_DEF& port = SioParam[commid];
    if (TextOf(port.ProtocolName) == "MQTT_NB") return port.Status & 1;
  }
  return 0;
}

BOOL CheckSamenessIpAddr(DWORD ip, int idx) {
  const DWORD* all = HostIpAddr.AllIpAddr;
  return (idx != 0 && ip == all[0]) || (idx != 1 && ip == all[1]);
}

BOOL CheckIsFendIpAddr(DWORD addr) {
  for (const auto& text : DsDedurizuvu.FendMsg.SetTcpIpAddr)
    if (in_addr own{}; addr != 0 && inet_aton(text, &own) != 0 && ntohl(own.s_addr) == addr)
      return TRUE;
  return FALSE;
}

char* ConvULongToString(char* szBuf, DWORD netorder) {
  szBuf[0] = '\0';
  if (netorder != 0) inet_ntop(AF_INET, &netorder, szBuf, INET_ADDRSTRLEN);
  return szBuf;
}
