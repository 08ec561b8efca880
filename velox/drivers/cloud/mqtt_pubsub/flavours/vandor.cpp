// vandor: a device's points by address, and whole-numbered set points for the registers of the
// peer port's Modbus devices.
#include "drivers/cloud/mqtt_pubsub/byaddress.h"
#include "drivers/cloud/mqtt_pubsub/fieldaddresses.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"

namespace pubsub {
namespace {

std::string build_vandor_json_data(const Port& port, const Device& device) {
  Rows data(Rows::kIndented);
  for (const Point& point : PointsOf(port, device)) PushAddressed(data, device, point);
  return Json::Object()
      .add("count", device.ai_num + device.di_num + device.pi_num)
      .add("time", MillisText())
      .add("device_id", device.devId)
      .add("data", data.json())
      .formatted();
}

}  // namespace

void VandorTick(Port& port, Device& device, double now) {
  if (device.takeCycle(now)) Publish(port, device.opts.topic, build_vandor_json_data(port, device));
}

void VandorMessage(Port& port, Device& device, const Inbound& message) {
  if (!message.cameBy(device.opts.topic)) return;
  SetByAddress(port, message, {"device_id", get_modbus_yspoint_by_regaddr, false});
}

}  // namespace pubsub
