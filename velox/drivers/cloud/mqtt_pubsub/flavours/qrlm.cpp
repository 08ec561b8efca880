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

std::string build_json_data_v2(const Port& port, const Device& device, bool changedOnly) {
  Rows items;
  for (const Point& point : PointsOf(port, device))
    if (!changedOnly || TakeChange(port, point))
      items.push({{"n", point.nameOrLabel(port)}, {"v", point.number()}});
  if (changedOnly && items.empty()) return {};
  return Json::Object()
      .add("fId", IdNumber(UnitNameOrId(port, device)))
      .add("time", EpochSeconds())
      .add("items", items.json())
      .compact();
}

}  // namespace

void QrlmTick(Port& port, Device& device, double now) {
  const SIO_PARAM_VELOX_DEF& tables = ServedTables(port);
  if (Warns(device) ? tables.AiChange || tables.PiChange : ShowsStates(device) && tables.DiChange)
    Publish(port, device.opts.topic, build_json_data_v2(port, device, true));
  if (!Warns(device) && device.takeCycle(now))
    Publish(port, device.opts.topic, build_json_data_v2(port, device, false));
}

// The flags are the port's: they stand until every device has seen them.
void QrlmAfterTicks(Port& port) {
  SIO_PARAM_VELOX_DEF& tables = ServedTables(port);
  for (const Device& device : port.m_psDevices) {
    if (!Is(device, kQrlmV2) || !device.publishes()) continue;
    if (Warns(device)) tables.AiChange = tables.PiChange = 0;
    if (ShowsStates(device)) tables.DiChange = 0;
  }
}

}  // namespace pubsub
