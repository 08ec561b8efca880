// The hardware address of a port's peer, from the kernel's ARP table.
#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>

#include "base/bytes.h"
#include "base/log.h"
#include "port/netport.h"
#include "records/state.h"

namespace {

// Finds the hardware address of an IPv4 peer by walking the machine's interfaces, keeping those
// that carry one of the front end's two configured addresses, and querying the ARP table for each
// kept one until an entry turns up. The caller's buffer is filled with 0xFF first, so a failed
// search leaves that pattern behind and returns -1. One datagram socket serves the queries and is
// closed after the walk.
constexpr int kMacBytes = 6;

// One of the front end's own configured addresses: only its networks have the peers.
bool IsOwnAddress(const char* interface, const in_addr& address) {
  const auto& front = DsDedurizuvu.FendMsg;
  char text[INET_ADDRSTRLEN] = "";
  inet_ntop(AF_INET, &address, text, sizeof text);
  for (int i = 0; i < 2; ++i) {
    const std::string own(TextOf(front.TcpIpAddr[i]));
    VLOG("from_ipaddr_get_mac: DsDedurizuvu.FendMsg.TcpIpAddr[%d]= %s, addr = %s\n", i, own.c_str(),
         text);
    if (own != text) continue;
    VLOG(
        "from_ipaddr_get_mac: ifPt->ifr_name = %s, DsDedurizuvu.FendMsg.AllIpAddr[%d]= 0x%04x, "
        "s_addr = 0x%04x\n",
        interface, i, front.AllIpAddr[i], address.s_addr);
    return true;
  }
  return false;
}

bool AskArp(int sock, const char* interface, DWORD peer, BYTE (&mac)[kMacBytes]) {
  arpreq request{};
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = peer;
  std::memcpy(&request.arp_pa, &address, sizeof address);
  // ARP entries belong to an interface, so the query names the one to search.
  SetText(request.arp_dev, interface);
  if (ioctl(sock, SIOCGARP, &request) != 0) return false;
  std::memcpy(mac, request.arp_ha.sa_data, sizeof mac);
  return true;
}

}  // namespace

int from_ipaddr_get_mac(int commid, DWORD netcommipaddr, void* mac, int maxmaclen) {
  // Bounds both the fill and the later copy: a maxmaclen of 4 gives 4 bytes, 10 gives 6, a
  // negative one gives none.
  const auto room = static_cast<std::size_t>(std::clamp(maxmaclen, 0, kMacBytes));
  std::memset(mac, 0xFF, room);
  VLOG("from_ipaddr_get_mac: netcommipaddr = 0x%04x\n", netcommipaddr);
  const int sock = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (sock < 0) {
    VLOG("from_ipaddr_get_mac: commid = %d, socket error1\n", commid);
    return -1;
  }
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) {
    VLOG("from_ipaddr_get_mac:　commid = %d, ioctl IFCONF Error:%s\n", commid,
         std::strerror(errno));
    // Without a list the loop makes no pass; the result stays -1 and the socket is still closed
    // below.
    list = nullptr;
  }
  int result = -1;
  for (const ifaddrs* card = list; card != nullptr && result != 0; card = card->ifa_next) {
    // An interface may have no address at all, and only an AF_INET one may be copied as
    // sockaddr_in.
    if (card->ifa_addr == nullptr || card->ifa_addr->sa_family != AF_INET) continue;
    sockaddr_in own;
    std::memcpy(&own, card->ifa_addr, sizeof own);
    if (!IsOwnAddress(card->ifa_name, own.sin_addr)) continue;
    BYTE found[kMacBytes];
    if (!AskArp(sock, card->ifa_name, netcommipaddr, found)) {
      VLOG("from_ipaddr_get_mac: commid = %d, ioctl SIOCGARP3, error = %s\n", commid,
           std::strerror(errno));
      continue;
    }
    // Any entry found ends the search, because the loop condition tests result. If it is all
    // zeroes the caller gets 0 with the 0xFF fill still in place.
    result = 0;
    if (std::all_of(std::begin(found), std::end(found), [](BYTE b) { return b == 0; })) continue;
    std::memcpy(mac, found, room);
    VLOG("from_ipaddr_get_mac: commid = %d, sock = %d, mac = %02x-%02x-%02x-%02x-%02x-%02x\n",
         commid, sock, found[0], found[1], found[2], found[3], found[4], found[5]);
  }
  freeifaddrs(list);
  close(sock);
  return result;
}
