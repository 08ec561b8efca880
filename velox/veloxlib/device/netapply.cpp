// Puts the addresses, masks and default routes of the parameter store on the interfaces,
// with the system's own commands. For the gateway's start scripts and tools; the process
// never waits for a command.
#include <arpa/inet.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <new>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/log.h"
#include "base/paths.h"
#include "device/netcard.h"
#include "device/paramstore.h"

namespace {

constexpr int kSetCards = 2;
constexpr int kNotStarted = 127;

std::string Dotted(DWORD ip) {
  char text[16];
  std::snprintf(text, sizeof text, "%d.%d.%d.%d", ip >> 24, ip >> 16 & 255, ip >> 8 & 255,
                ip & 255);
  return text;
}

bool IsSet(DWORD value) { return value != 0 && value != 0xFFFFFFFF; }

void PrintOutcome(int result) {
  if (result != 0)
    ConsolePrint("failed, errno: %d.(%s)\n", errno, std::strerror(errno));
  else
    ConsolePrint("ok.\n");
}

void SetInterface(const std::string& command, int net) {
  eeprom_u32_t ip = 0;
  eeprom_u32_t mask = 0;
  read_ip_addr(net, &ip);
  read_net_mask(net, &mask);
  if (!IsSet(ip)) return;
  if (!IsSet(mask)) {
    ConsolePrint("ifconfig %s %s ...", NetCardName(net).c_str(), Dotted(ip).c_str());
    if (const int result = ifconfig(net, ip))
      ConsolePrint("failed, errno: %d.\n", result);
    else
      ConsolePrint("ok.\n");
    return;
  }
  const std::string name = NetCardName(net);
  const std::string address = Dotted(ip);
  const std::string netmask = Dotted(mask);
  const std::string broadcast = Dotted(ip | ~mask);
  ConsolePrint("ifconfig %s %s netmask %s broadcast %s ...", name.c_str(), address.c_str(),
               netmask.c_str(), broadcast.c_str());
  PrintOutcome(execute(1, command.c_str(), name.c_str(), address.c_str(), "netmask",
                       netmask.c_str(), "broadcast", broadcast.c_str(), nullptr));
}

void SetDefaultRoute(const std::string& command, int net) {
  eeprom_u32_t ip = 0;
  eeprom_u32_t gateway = 0;
  read_ip_addr(net, &ip);
  read_gateway(net, &gateway);
  if (!IsSet(ip) || !IsSet(gateway)) return;
  const std::string name = NetCardName(net);
  const std::string via = Dotted(gateway);
  ConsolePrint("route add -net 0.0.0.0 netmask 0.0.0.0 gw %s dev %s ......", via.c_str(),
               name.c_str());
  PrintOutcome(execute(1, command.c_str(), "add", "-net", "0.0.0.0", "netmask", "0.0.0.0", "gw",
                       via.c_str(), "dev", name.c_str(), nullptr));
}

}  // namespace

int SetCurNetIpAddr() { return SDSSetIpAddr(); }

int SDSSetIpAddr() {
  const bool sbin = access(FilePath(paths::kIfconfig).c_str(), F_OK) == 0;
  const std::string setter = FilePath(sbin ? paths::kIfconfig : paths::kBinIfconfig);
  const std::string router = FilePath(sbin ? paths::kRouteTool : paths::kBinRouteTool);
  for (int net = 0; net < kSetCards; ++net) SetInterface(setter, net);
  for (int net = 0; net < kSetCards; ++net) SetDefaultRoute(router, net);
  // Multicast leaves through the second interface.
  return execute(1, router.c_str(), "add", "-net", "224.0.0.0", "netmask", "224.0.0.0", "dev",
                 NetCardName(1).c_str(), nullptr);
}

int ifconfig(int iNet, DWORD ip) {
  const std::string name = NetCardName(iNet);
  return execute(1, FilePath(paths::kBinIfconfig).c_str(), name.c_str(), Dotted(ip).c_str(),
                 "netmask", "255.255.255.0", "broadcast", Dotted(ip | 255).c_str(), nullptr);
}

int ifconfig_setip(const char* szName, const char* szIp) {
  const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (fd < 0) {
    ConsolePrint("TIP_(%04d): Create socket error.\n", ProcessId());
    return -1;
  }
  int result = -1;
  ifreq request{};
  SetText(request.ifr_name, szName);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  const bool valid = inet_pton(AF_INET, szIp, &address.sin_addr) == 1;
  std::memcpy(&request.ifr_addr, &address, sizeof address);
  if (!valid) errno = EINVAL;
  if (!valid || ioctl(fd, SIOCSIFADDR, &request) != 0) {
    ConsolePrint("TIP_(%04d): set %s %s is failed(errno=%d).\n", ProcessId(), szName, szIp, errno);
  } else {
    ConsolePrint("TIP_(%04d): set %s %s is success.\n", ProcessId(), szName, szIp);
    if (ioctl(fd, SIOCGIFFLAGS, &request) != 0) {
      ConsolePrint("TIP_(%04d): ioctl(SIOCGIFFLAGS) if failed.\n", ProcessId());
    } else {
      request.ifr_flags |= IFF_UP | IFF_RUNNING;
      result = ioctl(fd, SIOCSIFFLAGS, &request) == 0 ? 0 : -1;
      if (result != 0) ConsolePrint("TIP(%04d): ioctl(SIOCSIFFLAGS) if failed.\n", ProcessId());
    }
  }
  close(fd);
  return result;
}

int execute(int iWait, const char* szPath, ...) {
  std::vector<char*> arguments;
  try {
    arguments.push_back(const_cast<char*>(szPath));
    va_list list;
    va_start(list, szPath);
    do arguments.push_back(va_arg(list, char*));
    while (arguments.back() != nullptr);
    va_end(list);
  } catch (const std::bad_alloc&) {
    errno = ENOMEM;
    return -1;
  }
  const pid_t child = fork();
  if (child < 0) return -1;
  if (child == 0) {
    // Nobody waits for a program that runs on its own, so it gets another parent.
    if (!iWait && fork() != 0) _exit(0);
    execv(szPath, arguments.data());
    _exit(kNotStarted);
  }
  int status = 0;
  while (waitpid(child, &status, 0) < 0)
    if (errno != EINTR) return -1;
  if (!iWait) return 0;
  if (!WIFEXITED(status)) {
    errno = EINVAL;
    return -1;
  }
  errno = WEXITSTATUS(status);
  return 0;
}
