// qrlm_v2: lists of names and values. The device's topic says when: "factory/warning" at changes
// of values and never else, "factory/onoff" at changes of states and each cycle, any other each
// cycle.
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/rows.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"

namespace pubsub {
namespace {

bool Warns(const Device& device) { return Contains(device.opts.topic, "factory/warning"); }
bool ShowsStates(const Device& device) {
  return !Warns(device) && Contains(device.opts.topic, "factory/onoff");
}

std::string build_json_data_v2(const Port& port, const Device& device,
                               const std::vector<Point>& points) {
  Rows items;
  for (const Point& point : points)
    items.push({{"n", point.nameOrLabel(port)}, {"v", point.number()}});
  return Json::Object()
      .add("fId", IdNumber(UnitNameOrId(port, device)))
      .add("time", EpochSeconds())
      .add("items", items.json())
      .compact();
}

// False when they wait for the broker.
bool SendChanges(Port& port, Device& device) {
  if (!port.outbox.takes(port)) return false;
  std::vector<Point> points = PointsOf(port, device);
  std::erase_if(points, [&port](const Point& point) { return !HasChanged(port, point); });
  if (points.empty()) return true;
  if (!port.outbox.send(
          port, device.opts.topic, build_json_data_v2(port, device, points), nullptr,
          [&port, &device, said = Said(points)] { device.changesWait |= said.changeAgain(port); }))
    return false;
  for (const Point& point : points) ForgetChange(port, point);
  return true;
}

}  // namespace

// The change flags are the port's. Each device keeps the word until its changes have left.
void QrlmBeforeTicks(Port& port) {
  SIO_PARAM_VELOX_DEF& tables = ServedTables(port);
  const bool values = tables.AiChange || tables.PiChange, states = tables.DiChange != 0;
  for (Device& device : port.m_psDevices) {
    if (!Is(device, kQrlmV2) || !device.publishes()) continue;
    if (Warns(device)) tables.AiChange = tables.PiChange = 0;
    if (ShowsStates(device)) tables.DiChange = 0;
    device.changesWait |= Warns(device) ? values : ShowsStates(device) && states;
  }
}

void QrlmTick(Port& port, Device& device, double now) {
  if (device.changesWait) device.changesWait = !SendChanges(port, device);
  if (!Warns(device) && device.takeCycle(now))
    Publish(port, device.opts.topic, build_json_data_v2(port, device, PointsOf(port, device)));
}

}  // namespace pubsub
