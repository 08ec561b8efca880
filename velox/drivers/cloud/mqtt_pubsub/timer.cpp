// Every 30 ms a port shows whether it has its broker, takes one message from it, and gives each
// of its devices a turn to publish.
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/controls.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/inbound.h"
#include "drivers/cloud/mqtt_pubsub/mqtt_pubsub.h"
#include "drivers/cloud/mqtt_pubsub/packets.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "mqtt/console.h"
#include "mqtt/pool.h"
#include "records/state.h"

namespace pubsub {
namespace {

void ShowConnection(Port& port, double now) {
  port.connected = get_client_connect_status(port.commid) == 1;
  SIO_PARAM_DEF& line = SioParam[port.commid];
  line.Status = port.connected;
  if (port.connected && IsPort(line.CurrentPort)) SioParam[line.CurrentPort].dLineCommTime = now;
  for (const Device& device : port.m_psDevices) {
    port.status.show(device.index, port.connected);
    if (UnitOf(port, device) != nullptr)
      port.m_psVelox->rtumeasurePtr[device.index].rtu_status = port.connected;
  }
}

void ProvFindNextMQTT_SUBCommand(Port& port, double now) {
  port.outbox.tick(port, now);
  PublishPackets(port);
  for (Device& device : port.m_psDevices) {
    const MQTTDEVTYPE* flavour = device.flavour;
    if (flavour == nullptr) break;
    if (flavour->tick == nullptr) continue;
    if (flavour->wholePort && device.index == 0) return flavour->tick(port, device, now);
    if (!flavour->wholePort && device.publishes()) flavour->tick(port, device, now);
  }
  for (const MQTTDEVTYPE& flavour : gMqttDevType)
    if (flavour.afterTicks) flavour.afterTicks(port);
}

// A port that doesn't forward publishes nothing.
void FindNextMQTT_SUBCommand(Port& port, double now) {
  for (Device& device : port.m_psDevices) {
    if (device.m_iOnlineFlag != 1) continue;
    const double silence = now - device.donlinetime;
    if (silence > 2 * port.dofflinetime || silence < 0)
      device.donlinetime = now;
    else if (silence > port.dofflinetime)
      device.m_iOnlineFlag = 2;
  }
}

}  // namespace
}  // namespace pubsub

void MQTT_SUBTimer(int commid) {
  using namespace pubsub;
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  ShowConnection(*port, TimeEx2());
  if (const auto message = get_mqtt_message_recived(commid)) process_message(*port, *message);
  port->uploads.tick(commid);
  const double now = TimeEx2();  // the message may have set the clock
  if (port->m_psVelox->PortType != PORT_FORWARDING)
    FindNextMQTT_SUBCommand(*port, now);
  else if (IsSendDatatoPort(commid))  // else the other unit of the pair speaks to the clouds
    ProvFindNextMQTT_SUBCommand(*port, now);
}

void MQTT_SUBExit(int commid) {
  MQTT_INFO("mqtt pubsub exit\n");
  if (!IsPort(commid)) return;
  delete pubsub::PortOf(commid);
  SioParam[commid].ExtInfo = nullptr;
}

// The port has no line of its own, no clocks to set and no controls to carry out.
void MQTT_SUBRecvData(int, BYTE*, int) {}
void MQTT_SUBSendSystemTime(int) {}
void MQTT_SUBYkYtProcess(int commid, BYTE* buf, int len) {
  const auto control = kit::Control::Read(buf, len);
  const pubsub::Port* port = pubsub::PortOf(commid);
  if (port != nullptr && port->m_psVelox->PortType == PORT_COLLECTING && control &&
      !control->confirmation)
    kit::RefuseControl(commid, *control);
}
