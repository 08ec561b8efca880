// What the IEC 61850 server and the interlock requests of the hosts need of other ports.
#include <cstdint>

#include "base/bytes.h"
#include "base/log.h"
#include "records/state.h"
#include "records/upward.h"
#include "route/commands.h"

namespace {
using VersionCallback = int (*)(int commid, int serverport, char* hw, char* sw);
VersionCallback Iec61850ServerVersionMessage;

unsigned Address(VersionCallback callback) {
  return static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(callback));
}

template <class Count>
void EachCommClient(Count count) {
  for (int i = 0; i < GetValidPortNum(); ++i) {
    const int port = GetValidPort(i);
    if (DriverOf(port).Role == ROLE_IEC61850_PASS_THROUGH) count(SioParam[port]);
  }
}
}  // namespace

void SetIec61850ServerVersionMessage(VersionCallback callback) {
  VLOG(
      "entry SetIec61850ServerVersionMessage: Iec61850ServerVersionMessage = 0x%x, "
      "bIec61850ServerVersionMessage = 0x%x\n",
      Address(Iec61850ServerVersionMessage), Address(callback));
  Iec61850ServerVersionMessage = callback;
  VLOG("leave SetIec61850ServerVersionMessage\n");
}

BOOL SendBackVersionMessageToIec61850Server(int commid, char* hwVersion, char* swVersion) {
  if (!IsVeloxPtr(commid) || !Iec61850ServerVersionMessage) return FALSE;
  Iec61850ServerVersionMessage(commid, iec61850servercommid, hwVersion, swVersion);
  return TRUE;
}

int GetCommClientPortNum() {
  if (iec61850servercommid < 0) {
    VLOG("iec61850servercommid = %d\n", iec61850servercommid + 1);
    return 0;
  }
  int ports = 0;
  EachCommClient([&](const SIO_PARAM_DEF&) { ++ports; });
  return ports;
}

BOOL IsCommClientconnected() {
  int ports = 0;
  int open = 0;
  EachCommClient([&](const SIO_PARAM_DEF& port) {
    ++ports;
    open += port.OpenFlag == kPortOpen;
  });
  return ports == 0 || open != 0;
}

void SendWuFangCommand(int commid, unsigned char* buf, int len) {
  if (!IsPort(commid) || !DriverOf(commid).MakeWuFangCommand) return;
  DriverOf(commid).MakeWuFangCommand(commid, buf, len);
}

void ReplyWuFangCommand(int commid, unsigned char* buf) {
  if (!IsPort(commid) || buf == nullptr) return;
  const int hostport = SioParam[commid].SendHostPort;
  ByteWriter(buf, 2).u16le(static_cast<WORD>(hostport));
  if (Upward.SendWuFangDataToHost) Upward.SendWuFangDataToHost(hostport, buf);
}
