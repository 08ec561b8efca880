// Two flavours for sites with S7 PLCs: snap7_birchby knows analogs and set points by data block
// and byte, snap7_jvd by name. A set point keeps its fraction only inside an array.
#include "drivers/cloud/mqtt_pubsub/byaddress.h"
#include "drivers/cloud/mqtt_pubsub/fieldaddresses.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"

namespace pubsub {
namespace {

Json Document(const Port& port, int count, const std::string& time, const Rows& data) {
  return Json::Object()
      .add("dev", port.m_szWgSn)
      .add("count", count)
      .add("time", time)
      .add("data", data.json());
}

void PushPlaced(Rows& rows, const Point& point, const std::string& time) {
  const kit::FieldAddress* place =
      kit::AddressOf(point.port, kit::AddressSystem::kS7, PNT_AI, point.point);
  rows.push({{"block", place != nullptr ? place->area : -1.0},
             {"addr", place != nullptr ? place->address : -1.0},
             {"time", time},
             {"name", point.nameOrNumbered()},
             {"value", point.number()}});
}

std::string build_snap7_birchby_json_data(const Port& port, const Device& device) {
  const std::string time = MillisText();
  Rows data(Rows::kIndented);
  for (const Point& point : PointsOf(port, device)) {
    if (point.kind == PNT_AI)
      PushPlaced(data, point, time);
    else
      PushAddressed(data, device, point);
  }
  return Document(port, device.ai_num, time, data).formatted();
}

std::string build_snap7_jvd_json_data(const Port& port, const Device& device) {
  Rows data;
  for (const Point& point : PointsOf(port, device))
    data.push({{"name", point.nameOrNumbered()},
               {"value", point.number()},
               {point.byKind("status", "status", "state"), point.state()}});
  const int count = device.ai_num + device.di_num + device.pi_num;
  return Document(port, count, MillisText(), data).compact();
}

bool SetByName(const Port& port, const Inbound& message, JsonView entry) {
  const std::string_view name = entry["name"].text().value_or("");
  const auto value = ValueOf(entry, message.json.isArray());
  if (name.empty() || !value) {
    message.showFormatError();
    return false;
  }
  const auto point = PointMeant(
      port, name, PNT_AI,
      [&message](const Device& device) {
        return Is(device, kSnap7Jvd) && message.cameBy(device.devId) ? 1 : 0;
      },
      message.orders);
  return point && message.orders.setPoint(*point, *value);
}

}  // namespace

void BirchbyTick(Port& port, Device& device, double now) {
  if (device.takeCycle(now))
    Publish(port, device.opts.topic, build_snap7_birchby_json_data(port, device));
}

void snap7_subscribe_process(Port& port, Device& device, const Inbound& message) {
  if (!message.cameBy(device.opts.topic)) return;
  SetByAddress(port, message, {"block", get_yspoint_by_addr, message.json.isArray()});
}

void JvdTopics(Port& port, const Device& device) {
  if (!port.m_szWgSn.empty()) AddTopic(port, device.devId);
}

std::vector<std::string> JvdObeyed(const Port& port, const Device& device) {
  return CommandsByName(port, device, {PNT_AI}, device.devId);
}

void JvdTick(Port& port, Device& device, double now) {
  if (device.takeCycle(now))
    Publish(port, device.opts.topic, build_snap7_jvd_json_data(port, device));
}

// Only the elements of an array are answered one by one.
void snap7_jvd_subscribe_process(Port& port, Device& device, const Inbound& message) {
  if (!message.cameBy(device.devId)) return;
  Json reply = Json::Array();
  for (JsonView entry : message.entries()) {
    const bool done = SetByName(port, message, entry);
    if (!message.json.isArray()) break;
    Json answer = Json::Object().add("dev", port.m_szWgSn);
    if (const auto name = entry["name"].text()) answer.add("name", *name);
    reply.push(std::move(answer).add("flag", done ? 1 : 0));
  }
  mypublish(port, message.topic + "/ret", reply.compact());
}

void JvdRefusal(Port& port, Device& device, const Inbound& message) {
  if (!message.cameBy(device.devId)) return;
  const Json reply = Json::Array().push(Json::Object().add("dev", port.m_szWgSn).add("flag", 0));
  mypublish(port, message.topic + "/ret", reply.compact());
}

}  // namespace pubsub
