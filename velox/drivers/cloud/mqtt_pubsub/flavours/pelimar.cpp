// pelimar: raw register values, grouped by the Modbus device and the function code that bring
// them. No topic is known for this document, so it is made each cycle and published nowhere.
#include <algorithm>

#include "drivers/cloud/mqtt_pubsub/fieldaddresses.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"

namespace pubsub {
namespace {

// Groups stand in the order in which their first point was met.
template <class Key, class Value>
using Groups = std::vector<std::pair<Key, Value>>;

template <class Key, class Value>
Value& GroupOf(Groups<Key, Value>& groups, const Key& key) {
  const auto found = std::ranges::find(groups, key, &std::pair<Key, Value>::first);
  return found != groups.end() ? found->second : groups.emplace_back(key, Value{}).second;
}

using Cache = Groups<std::string, Groups<int, Json>>;  // units, their functions, their registers

// A point that no Modbus request brings has no place in it.
Cache composition_data(const Port& port, const Device& device) {
  Cache cache;
  for (const Point& point : PointsOf(port, device, {PNT_AI, PNT_DI})) {
    const auto place = get_modbus_devicename_and_fun(point.port, point.point, point.kind);
    if (!place) continue;
    Json& registers = GroupOf(GroupOf(cache, place->devname), place->area);
    if (!registers) registers = Json::Array();
    registers.push(Json::Object()
                       .add("code", static_cast<WORD>(place->address))
                       .add("data", static_cast<WORD>(point.digital() ? point.status : point.raw)));
  }
  return cache;
}

}  // namespace

std::string build_pelimar_json_data(const Port& port, const Device& device, bool keyed) {
  Json data = Json::Array();
  for (auto& [name, groups] : composition_data(port, device)) {
    Json functions = keyed ? Json::Object() : Json::Array();
    for (auto& [code, registers] : groups) {
      const std::string function = Printed("%02d", code);
      if (keyed)
        functions.add(function, std::move(registers));
      else
        functions.push(
            Json::Object().add("function", function).add("funcdata", std::move(registers)));
    }
    data.push(keyed ? Json::Object().add(name, std::move(functions))
                    : Json::Object().add("devid", name).add("devdata", std::move(functions)));
  }
  return Json::Object().add("timestamp", MillisText()).add("data", std::move(data)).formatted();
}

void PelimarTick(Port& port, Device& device, double now) {
  if (device.takeCycle(now)) build_pelimar_json_data(port, device);
}

}  // namespace pubsub
