// CPSB passes keys, records and pictures on to the platform, and answers the rest itself.
#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/gates/packettypes.h"
#include "drivers/gates/terminal/answers.h"
#include "drivers/gates/terminal/dispatch.h"
#include "drivers/gates/terminal/learning.h"
#include "drivers/gates/terminal/relay.h"
#include "drivers/gates/terminal/status.h"
#include "records/state.h"

namespace gates {

Port* CheckedPeer(const Port& port) {
  Port* peer = ForwarderOf(port);
  if (peer == nullptr)
    ConsolePrint("%sPortDataProcess[%s]: commid = %d, peercommid = %d\n", port.name(),
                 IsPort(port.m_iPeerPortNo) ? "pPeerPortParam is empty" : "UnConfiged PeerCommid",
                 port.commid + 1, port.m_iPeerPortNo + 1);
  return peer;
}

void CPSBPortDataProcess(Port& port, const http::Message& request) {
  port.heard(TimeEx2());
  Port* peer = CheckedPeer(port);
  if (peer == nullptr || port.gates.empty()) return;
  const Service* service = cpsb::ServiceOf(port, request);
  if (service == nullptr) return MakeCPSBPostDataResponsePacket(port, "使用了不支持的接口", false);
  switch (service->type) {
    case cpsb::kRegistration:
      return;
    case cpsb::kEntryKey:
      Learn(port, peer, request, Occasion::kKeyRequest, cpsb::KeyLane(port.gates.front(), request));
      return RelayKeyRequest(port, *peer, request, false);
    case cpsb::kMessageStatus:
      return MakeCPSBPostDataResponsePacket(port, "", true);
    case cpsb::kDeviceStatus: {
      std::string gateNo;
      const bool good = TakeDeviceStatus(port, request, gateNo) == Verdict::kBelieved;
      return MakeCPSBPostDataResponsePacket(port, good ? "设备状态接收成功" : "设备状态接收失败",
                                            good);
    }
    default:
      RelayPost(port, *peer, request, service->suffix);
  }
}

}  // namespace gates
