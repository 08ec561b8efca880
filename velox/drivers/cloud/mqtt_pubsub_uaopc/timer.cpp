// The main loop's share: every 30 ms a port shows which of its devices can publish. The
// publishing itself is the workers'.
#include <vector>

#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/controls.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/connection.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/links.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/mqtt_pubsub_uaopc.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/netfile.h"
#include "port/iopass.h"
#include "records/drivertable.h"

using namespace uapubsub;

namespace {

constexpr WORD kDeviceStates = 0x8314;
constexpr int kToolSessions = 6;

void TellTool(int commid, const std::vector<BYTE>& states) {
  if (states.empty()) return;
  const auto tell = [&](int session, int overTcp) {
    FillUdpSetBuf(static_cast<BYTE>(commid), kDeviceStates, states.data(),
                  static_cast<int>(states.size()), session, overTcp);
  };
  for (int session = 0; session < kToolSessions; ++session) tell(session, 0);
  if (DsDedurizuvu.SocketTcp > 0) tell(0, 1);
}

}  // namespace

void MQTT_PUBSUBUAOPCTimer(int commid) {
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  FollowConnection(*port);
  SIO_PARAM_DEF& line = SioParam[commid];
  line.Status = port->connected;
  SetPortOpen(commid, port->connected);
  if (port->connected && IsPort(line.CurrentPort))
    SioParam[line.CurrentPort].dLineCommTime = TimeEx2();

  std::vector<BYTE> states;
  states.reserve(port->m_psDevices.size());
  for (Device& device : port->m_psDevices) {
    const int source = findProvPortNo(*port, device.index);
    const bool ready = port->connected && (source < 0 || SioParam[source].Status != 0);
    if (SetChannel(device, ready)) LogChannel(__func__, commid + 1, device.index, ready);
    port->status.show(device.index, ready);
    states.push_back(ready);
  }
  TellTool(commid, states);
  TakeMessage(*port);
}

void MQTT_PUBSUBUAOPCExit(int commid) {
  VLOG("MQTT_PUBSUBUAOPCExit: mqtt pubsub exit\n");
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  // Each worker looks at its neighbours, so all end before any device goes.
  for (Device& device : port->m_psDevices) device.worker.requestStop();
  for (Device& device : port->m_psDevices) device.worker.stop();
  SioParam[commid].ExtInfo = nullptr;
  delete port;
}

void MQTT_PUBSUBUAOPCProcessGlobalConfig() { GetAndDeleteUnusedNetfileSubDir(); }

// The port has no line of its own and no controls to carry out.
void MQTT_PUBSUBUAOPCRecvData(int, BYTE*, int) {}
void MQTT_PUBSUBUAOPCYkYtProcess(int commid, BYTE* buf, int len) {
  const auto control = kit::Control::Read(buf, len);
  const Port* port = PortOf(commid);
  if (port != nullptr && port->m_psVelox->PortType == PORT_COLLECTING && control &&
      !control->confirmation)
    kit::RefuseControl(commid, *control);
}

extern constinit const FUNCTION_CALL MQTT_PUBSUBUAOPCDriver = {
    .Account = "MQTT_PUBSUB_UAOPC protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrMQTT_PUBSUB_UAOPCConfigInfo,
    .ReadProtocolConfig = MQTT_PUBSUBUAOPCReadProtocolConfig,
    .ReadConfig = MQTT_PUBSUBUAOPCReadConfig,
    .RecvData = MQTT_PUBSUBUAOPCRecvData,
    .Timer = MQTT_PUBSUBUAOPCTimer,
    .YkYtProcess = MQTT_PUBSUBUAOPCYkYtProcess,
    .ProtocolExit = MQTT_PUBSUBUAOPCExit,
    .ProcessGlobalConfig = MQTT_PUBSUBUAOPCProcessGlobalConfig,
    .Connections = CONNECTIONS_OWN,
    .Role = ROLE_FILES_CLOUD,
};
