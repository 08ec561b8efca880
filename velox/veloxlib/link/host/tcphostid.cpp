// Which of the two front ends this unit is: what its own interfaces say, and when they say
// nothing, its host name.
#include <arpa/inet.h>
#include <ifaddrs.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/log.h"
#include "base/text/text.h"
#include "device/netcard.h"
#include "link/host/tcphost.h"
#include "records/state.h"

namespace {

constexpr int kOwnAddresses = 2;
auto& fend = DsDedurizuvu.FendMsg;
bool isPlaceSure = false;  // a card has one of the pair's addresses; a stored one may be the twin's

// The mask follows the old address classes: a first octet of 150 gives 0xFFFF0000, so the
// broadcast address keeps two octets and ends in 255.255. From 224 on it is 0, and the caller
// leaves network and broadcast at 0.
DWORD ClassMask(DWORD addr) {
  const DWORD first = addr >> 24;
  if (first < 128) return 0xFF000000;
  if (first < 192) return 0xFFFF0000;
  return first < 224 ? 0xFFFFFF00 : 0;
}

void TakeOwnAddresses(std::span<const DWORD> addresses) {
  for (auto& text : fend.TcpIpAddr) SetText(text, "");
  std::memset(fend.AllIpAddr, 0, sizeof fend.AllIpAddr);
  std::memset(fend.HostIpAddr, 0, sizeof fend.HostIpAddr);
  std::memset(fend.BroadCastAddr, 0, sizeof fend.BroadCastAddr);
  int slot = 0;
  for (const DWORD addr : addresses) {
    if (addr == 0 || !CheckIsFendIpAddr(addr) || slot == kOwnAddresses) continue;
    U32ToIPString(fend.TcpIpAddr[slot], addr);
    fend.AllIpAddr[slot] = addr;
    if (const DWORD mask = ClassMask(addr)) {
      fend.HostIpAddr[slot] = addr & mask;
      fend.BroadCastAddr[slot] = addr | ~mask;
    }
    ++slot;
  }
}

// Entries 0 and 1 belong to unit 0, entries 2 and 3 to unit 1: index 3 gives 3 / 2 = 1. An empty
// entry reads as 0, so 0 is no address to ask for.
int FendOfAddress(DWORD addr) {
  for (int i = 0; i < 4; ++i)
    if (IPStringToU32(fend.SetTcpIpAddr[i]) == addr) return i / 2;
  return -1;
}

// The pair's addresses that this unit's cards have, whatever they are called.
std::vector<DWORD> LiveAddresses() {
  std::vector<DWORD> found;
  ifaddrs* cards = nullptr;
  if (getifaddrs(&cards) != 0) return found;
  for (const ifaddrs* card = cards; card != nullptr; card = card->ifa_next) {
    // An interface may have no address at all, and then the pointer is null.
    if (card->ifa_addr == nullptr || card->ifa_addr->sa_family != AF_INET) continue;
    sockaddr_in own;
    std::memcpy(&own, card->ifa_addr, sizeof own);
    const DWORD addr = ntohl(own.sin_addr.s_addr);
    if (FendOfAddress(addr) != -1) found.push_back(addr);
  }
  freeifaddrs(cards);
  return found;
}

// Expects capitals, which InitFendMsg sees to. Apart from the four full names the last letter
// decides: a name ending in A is unit 0, anything else, even an empty name, unit 1.
int FendOfName() {
  const char* name = fend.Name;
  if (CmpString(name, "HOSTA") || CmpString(name, "FENDA")) return 0;
  if (CmpString(name, "HOSTB") || CmpString(name, "FENDB")) return 1;
  const std::size_t length = std::strlen(name);
  return length != 0 && name[length - 1] == 'A' ? 0 : 1;
}

}  // namespace

BOOL InitFendMsg() {
  InitSetTcpIpAddr();
  char name[sizeof fend.Name] = "";
  // The last byte is held back and stays 0, so a name that is cut off still ends.
  gethostname(name, sizeof name - 1);
  StringToUpper(name);
  SetText(fend.Name, name);
  TakeOwnAddresses(HostIpAddr.AllIpAddr);
  isPlaceSure = false;
  return TRUE;
}

bool FindOwnAddresses() {
  if (isPlaceSure) return false;
  const std::vector<DWORD> live = LiveAddresses();
  if (live.empty()) return false;
  // From here on the cards are not asked again until InitFendMsg clears the flag.
  isPlaceSure = true;
  // If a live address belongs to the unit that the stored ones already name, they stay. A result
  // of -1 matches nothing, because LiveAddresses returns only addresses of the pair.
  if (std::ranges::find(live, FindFendIdx(), FendOfAddress) != live.end()) return false;
  TakeOwnAddresses(live);
  // FendIdx is still the old one here; FindCurrentFend works it out anew.
  return true;
}

void InitSetTcpIpAddr() {
  for (int i = 0; i < 4; ++i) {
    const char* text = fend.SetTcpIpAddr[i];
    if (*text != 0 && !CheckTcpIpAddr(text))
      ConsolePrint("前置机%c地址%d = %s 错误!!!\n", LetterOf(i / 2), i % 2 + 1, text);
  }
}

int FindFendIdx() {
  for (const auto& own : fend.TcpIpAddr) {
    // An empty slot would otherwise match an empty entry of the pair.
    if (*own == 0) continue;
    for (int i = 0; i < 4; ++i)
      if (CmpString(own, fend.SetTcpIpAddr[i])) return i / 2;
  }
  return -1;
}

void FindCurrentFend() {
  fend.FendIdx = FindFendIdx();
  if (fend.FendIdx == -1) fend.FendIdx = FendOfName();
}

FEND_DEF* GetFendMsgPtr() { return &fend; }
TCP_LINK_DEF* GetHostLinkPtr() { return DsDedurizuvu.HostLink; }

char* U32ToIPString(char* text, DWORD addr) {
  const in_addr wire{htonl(addr)};
  *text = 0;
  if (addr != 0) inet_ntop(AF_INET, &wire, text, INET_ADDRSTRLEN);
  ConsolePrint("%s\n", text);
  return text;
}

DWORD IPStringToU32(const char* text) {
  in_addr wire{};
  return inet_aton(text, &wire) != 0 ? ntohl(wire.s_addr) : 0;
}
