// Parts of the machine that a test has for itself, so that neither tests that run side by side
// nor a gateway on this machine meet.
#pragma once

#include <fcntl.h>
#include <net/if.h>
#include <net/route.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <fstream>

// CLONE_NEWIPC, CLONE_NEWNET. Ordinary users need a user namespace for it.
inline bool MakePrivate(int spaces) {
  const uid_t uid = geteuid();
  const gid_t gid = getegid();
  if (unshare(spaces) == 0) return true;
  if (unshare(CLONE_NEWUSER | spaces) != 0) return false;
  std::ofstream("/proc/self/setgroups") << "deny";
  std::ofstream("/proc/self/uid_map") << uid << ' ' << uid << " 1";
  std::ofstream("/proc/self/gid_map") << gid << ' ' << gid << " 1";
  return true;
}

// A loopback of its own: a port number that was free stays free. Where that isn't allowed, the
// test keeps the machine's.
inline bool MakeLoopbackPrivate() {
  const int before = open("/proc/self/ns/net", O_RDONLY | O_CLOEXEC);
  if (!MakePrivate(CLONE_NEWNET)) return close(before), false;
  const int any = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  ifreq loopback{};
  std::strcpy(loopback.ifr_name, "lo");
  loopback.ifr_flags = IFF_UP;
  sockaddr_in groups{}, bits{};
  groups.sin_family = bits.sin_family = AF_INET;
  groups.sin_addr.s_addr = htonl(0xE0000000);
  bits.sin_addr.s_addr = htonl(0xF0000000);
  rtentry multicast{};
  std::memcpy(&multicast.rt_dst, &groups, sizeof groups);
  std::memcpy(&multicast.rt_genmask, &bits, sizeof bits);
  multicast.rt_flags = RTF_UP;
  multicast.rt_dev = loopback.ifr_name;
  const bool up =
      ioctl(any, SIOCSIFFLAGS, &loopback) == 0 && ioctl(any, SIOCADDRT, &multicast) == 0;
  close(any);
  if (!up) setns(before, CLONE_NEWNET);
  close(before);
  return up;
}
