#include "route/protection.h"

#include "records/state.h"

BOOL (*ProtectListIsFull)(int commid);

namespace {
bool IsProtectLink(int commid) { return DriverOf(commid).Role == ROLE_PROTECTION_HOST; }
bool IsOpen(int commid) { return SioParam[commid].OpenFlag == kPortOpen; }

// What is lost to a host who is away is for his link to say.
void HandOver(int commid, RTUMSG* rtumsg, BOOL toScada) {
  if (!IsPort(commid) || rtumsg == nullptr || SioParam[commid].ProtocolIdx == 0) return;
  if (!IsOpen(commid) && !(toScada && IsProtectLink(commid))) return;
  if (const auto process = DriverOf(commid).VeloxCmdProcess) process(commid, rtumsg, toScada);
}

}  // namespace

void SendProtectCmdToDev(int commid, RTUMSG* rtumsg) { HandOver(commid, rtumsg, FALSE); }
void PutVeloxDataToPortEx(int commid, RTUMSG* rtumsg) { HandOver(commid, rtumsg, TRUE); }

void PutVeloxDataToPort(RTUMSG* rtumsg) {
  if (rtumsg != nullptr) HandOver(rtumsg->PortIdx, rtumsg, TRUE);
}

void SendDataToAllLrworksProtectPort(RTUMSG* rtumsg) {
  if (rtumsg == nullptr) return;
  for (int port = 0; port < MaxPortNum; ++port) {
    if (!IsProtectLink(port)) continue;
    rtumsg->PortIdx = static_cast<BYTE>(port);
    PutVeloxDataToPort(rtumsg);
  }
}

// Records wait for a protection host that comes back, but not for one while another one is there.
BOOL LrworksProtectDataIsFull() {
  bool closed = false;
  for (int port = 0; port < MaxPortNum; ++port) {
    if (!IsProtectLink(port)) continue;
    closed |= !IsOpen(port);
    if (IsOpen(port) && ProtectListIsFull && ProtectListIsFull(port)) return TRUE;
  }
  return closed && !bLinkLrworksprotect();
}

BOOL bLinkLrworksprotect() {
  for (int port = 0; port < MaxPortNum; ++port)
    if (IsProtectLink(port) && IsOpen(port)) return TRUE;
  return FALSE;
}
