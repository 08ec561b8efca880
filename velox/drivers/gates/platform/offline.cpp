#include "drivers/gates/platform/offline.h"

#include <cstring>
#include <map>

#include "base/log.h"
#include "drivers/gates/line.h"
#include "drivers/gates/terminal/answers.h"
#include "drivers/gates/texts.h"
#include "records/offlinedata.h"

namespace gates {
namespace {

std::map<int, std::deque<CPSB_PACKET_DEF>> offlineCpsbPacketDataBuf;  // by port

}  // namespace

int WriteOfflineCpsbPacketDataBuf(Port& port, CPSB_PACKET_DEF packet) {
  auto& ring = offlineCpsbPacketDataBuf[port.commid];
  const bool full = ring.size() >= kOfflineEntries;
  if (full) {
    ring.pop_front();
    ConsolePrint("WARN(%04d): CPSB PACKET buffer data is overflow(max=%d).\n", ProcessId(),
                 kOfflineEntries);
  }
  ring.push_back(std::move(packet));
  MakeCPSBPostDataResponsePacket(port, "", !full);
  return static_cast<int>(ring.size());
}

std::optional<CPSB_PACKET_DEF> DelGetOfflineCpsbPacketData(int commid) {
  if (ProvHaveOfflineCpsbPacketData(commid) == 0) return std::nullopt;
  auto& ring = offlineCpsbPacketDataBuf[commid];
  CPSB_PACKET_DEF oldest = std::move(ring.front());
  ring.pop_front();
  return oldest;
}

int ProvHaveOfflineCpsbPacketData(int commid) {
  const auto ring = offlineCpsbPacketDataBuf.find(commid);
  return ring == offlineCpsbPacketDataBuf.end() ? 0 : static_cast<int>(ring->second.size());
}

void ReleaseOfflineCpsbPacketData(int commid) { offlineCpsbPacketDataBuf.erase(commid); }

void MakeCPSBOfflineDataPacket(Port& port, const CPSB_PACKET_DEF& packet) {
  if (packet.iPortNo != port.m_iPeerPortNo)
    return ConsolePrint(
        "MakeSMZZJOfflineDataPacket[peerport not configed], ptrOfflineSmzzjPacketDef->iPortNo = "
        "%d, pPortParam->m_iPeerPortNo = %d\n",
        packet.iPortNo + 1, port.m_iPeerPortNo + 1);
  std::string text = packet.request;
  const char* host = strcasestr(text.c_str(), "HOST:");
  if (const char* end = host != nullptr ? std::strstr(host, "\r\n") : nullptr)
    text.replace(host - text.c_str(), end - host, "Host:" + HostOf(port, port));
  QueueOwn(port, text, __func__);
}

}  // namespace gates
