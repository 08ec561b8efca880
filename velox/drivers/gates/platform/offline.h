// CPSB's ring of stored requests: a collecting port could keep what its terminals post, answer for
// itself, and have its peer send it later. No request is stored at present; all are passed on.
#pragma once

#include <optional>
#include <string>

#include "drivers/gates/port.h"

namespace gates {

struct CPSB_PACKET_DEF {
  int iPortNo = 0;
  std::string request;
};

// Answers the terminal, with a failure when the oldest packet had to go. The count after it.
int WriteOfflineCpsbPacketDataBuf(Port& port, CPSB_PACKET_DEF packet);
std::optional<CPSB_PACKET_DEF> DelGetOfflineCpsbPacketData(int commid);
int ProvHaveOfflineCpsbPacketData(int commid);
void ReleaseOfflineCpsbPacketData(int commid);

// Queues it on a forwarding port, with that port's host in place of the one it names.
void MakeCPSBOfflineDataPacket(Port& port, const CPSB_PACKET_DEF& packet);

}  // namespace gates
