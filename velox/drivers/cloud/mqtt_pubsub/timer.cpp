// Every 30 ms a port shows whether it has its broker, takes one message from it, and gives each
// of its devices a turn to publish.
#include <algorithm>
#include <array>
#include <utility>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/controls.h"
#include "drivers/cloud/brokeritems.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/inbound.h"
#include "drivers/cloud/mqtt_pubsub/mqtt_pubsub.h"
#include "drivers/cloud/mqtt_pubsub/packets.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "mqtt/console.h"
#include "mqtt/pool.h"
#include "records/drivertable.h"
#include "records/state.h"

namespace pubsub {
namespace {

void MakeDueAgain(Port& port) {
  for (Device& device : port.m_psDevices)
    for (double* last :
         {&device.alldatapublishTime, &device.zvq_getstatustime, &device.dov_heartbeat_time})
      if (*last > port.lostAt) *last = 0;
}

void ShowConnection(Port& port, double now) {
  rest_client(port.commid, cloud::LeavesBroker(port.commid));
  const bool before = std::exchange(port.connected, get_client_connect_status(port.commid) == 1);
  if (before && !port.connected) {
    port.lastFirst = !port.lastFirst;
    port.lostAt = now;
  }
  if (!before && port.connected) MakeDueAgain(port);
  SIO_PARAM_DEF& line = SioParam[port.commid];
  line.Status = port.connected;
  if (port.connected && IsPort(line.CurrentPort)) SioParam[line.CurrentPort].dLineCommTime = now;
  for (const Device& device : port.m_psDevices) {
    port.status.show(device.index, port.connected);
    if (UnitOf(port, device) != nullptr)
      port.m_psVelox->rtumeasurePtr[device.index].rtu_status = port.connected;
  }
}

// What its documents show of its points has been read, or they say what hasn't.
bool IsHeard(const Port& port, Device& device, double now) {
  if (!device.flavour->bare) return true;
  if (device.flavour->wholePort) return device.firstValues.there(port.commid, now);
  return device.firstValues.there(
      port.commid, now,
      std::array{kit::PointRun{PNT_AI, device.aipntstart, device.ai_num},
                 kit::PointRun{PNT_DI, device.dipntstart, device.di_num},
                 kit::PointRun{PNT_PI, device.pipntstart, device.pi_num}});
}

// True when its cycle is over, and those of the others leave it room. On a line that ends again and
// again its waits add up.
bool MayBegin(const Port& port, Device& device, double now) {
  constexpr double kTick = 0.03;
  if (!device.ready || !kit::Passed(now, device.alldatapublishTime, device.publish_cycle))
    return false;
  const bool isLet = port.cycles.lets(now, device.waited, device.publish_cycle);
  device.waited = isLet ? 0 : device.waited + kTick;
  return isLet;
}

void GiveTurn(Port& port, Device& device, double now) {
  device.ready = IsHeard(port, device, now) && port.delivers();
  device.mayBegin = MayBegin(port, device, now);
  const double before = device.alldatapublishTime;
  device.flavour->tick(port, device, now);
  if (device.alldatapublishTime != before)
    port.cycles.begun(now, device.publish_cycle / static_cast<double>(port.m_psDevices.size()));
}

// The client takes a hundred documents at a time, and so does the outbox. Whoever comes when one of
// them is full, or has to wait for the cycles of others, has the first turn in the next tick. What
// has left behind a document with which the broker ends the connection is lost, so after each loss
// the turns go the other way.
void GiveTurns(Port& port, double now) {
  constexpr int kRoomForReplies = 10;
  const auto known = std::ranges::find(port.m_psDevices, nullptr, &Device::flavour);
  const int devices = static_cast<int>(known - port.m_psDevices.begin());
  const auto isFull = [&port] { return port.connected && !port.outbox.takes(port); };
  bool full = isFull();
  int next = full ? port.turn : -1;
  for (int n = 0; n < devices; ++n) {
    const int i = (port.turn + n) % devices;
    Device& device = port.m_psDevices[port.lastFirst ? devices - 1 - i : i];
    if (device.flavour->tick == nullptr || device.flavour->wholePort || !device.publishes())
      continue;
    if (port.connected && get_client_room(port.commid) <= kRoomForReplies) {
      next = i;
      break;
    }
    GiveTurn(port, device, now);
    if (next < 0 && device.waited > 0) next = i;
    if (!full && isFull()) {
      full = true;
      next = (i + 1) % devices;
    }
  }
  port.turn = std::max(next, 0);
}

void ProvFindNextMQTT_SUBCommand(Port& port, double now) {
  port.outbox.tick(port, now);
  port.announcements.tick(port, now);
  PublishPackets(port);
  if (port.m_psDevices.empty()) return;
  Device& first = port.m_psDevices.front();
  if (first.flavour != nullptr && first.flavour->wholePort) return GiveTurn(port, first, now);
  for (const MQTTDEVTYPE& flavour : gMqttDevType)
    if (flavour.beforeTicks) flavour.beforeTicks(port);
  GiveTurns(port, now);
}

// A port that doesn't forward publishes nothing.
void FindNextMQTT_SUBCommand(Port& port, double now) {
  for (Device& device : port.m_psDevices) {
    if (device.m_iOnlineFlag != 1) continue;
    const double silence = now - device.donlinetime;
    if (silence > 2 * port.dofflinetime)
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
  const double now = TimeEx2();
  ShowConnection(*port, now);
  if (const auto message = get_mqtt_message_recived(commid)) process_message(*port, *message);
  port->uploads.tick(commid);
  if (port->m_psVelox->PortType != PORT_FORWARDING)
    FindNextMQTT_SUBCommand(*port, now);
  else if (IsSendDatatoPort(commid))
    ProvFindNextMQTT_SUBCommand(*port, now);
  else  // the twin speaks to the clouds, and behind it the points are awaited anew
    for (Device& device : port->m_psDevices) device.firstValues = {};
}

void MQTT_SUBExit(int commid) {
  MQTT_INFO("mqtt pubsub exit\n");
  if (!IsPort(commid)) return;
  delete pubsub::PortOf(commid);
  SioParam[commid].ExtInfo = nullptr;
}

// The port has no line of its own and no controls to carry out.
void MQTT_SUBRecvData(int, BYTE*, int) {}
void MQTT_SUBYkYtProcess(int commid, BYTE* buf, int len) {
  const auto control = kit::Control::Read(buf, len);
  const pubsub::Port* port = pubsub::PortOf(commid);
  if (port != nullptr && port->m_psVelox->PortType == PORT_COLLECTING && control &&
      !control->confirmation)
    kit::RefuseControl(commid, *control);
}

extern constinit const FUNCTION_CALL MQTT_SUBDriver = {
    .Account = "MQTT_PUBSUB protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrMQTT_SUBConfigInfo,
    .ReadProtocolConfig = MQTT_SUBReadProtocolConfig,
    .ReadConfig = MQTT_SUBReadConfig,
    .RecvData = MQTT_SUBRecvData,
    .Timer = MQTT_SUBTimer,
    .YkYtProcess = MQTT_SUBYkYtProcess,
    .ProtocolExit = MQTT_SUBExit,
    .Connections = CONNECTIONS_OWN_ALWAYS_OPEN,
};
