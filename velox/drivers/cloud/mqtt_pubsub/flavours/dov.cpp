// dov_auth: the gateway as a device of the dov platform. It asks to be registered until it has its
// identifiers; from then on it sends heartbeats and the properties that have changed.
#include "drivers/cloud/mqtt_pubsub/flavours/dov.h"

#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"

namespace pubsub {
namespace {

using dov::Request;

constexpr double kHeartbeatSeconds = 10;
constexpr int kRefused = 1;  // "code"

std::string TopicOf(const Device& device) { return "/" + device.productId + "/" + device.deviceId; }

std::string build_dov_device_register(const Port& port) {
  return dov::Stamped("deviceSn", port.m_szWgSn).formatted();
}

std::string build_dov_heartbeat(const Device& device) {
  return dov::Stamped("deviceId", device.deviceId).compact();
}

std::string build_dov_device_whole_properties(const Port& port, const Device& device) {
  Json properties = Json::Object();
  for (const DOV_PROPERTIES& property : port.dov_prop)
    if (property.changed) dov::AddProperty(properties, property);
  return dov::Stamped("deviceId", device.deviceId)
      .add("properties", std::move(properties))
      .formatted();
}

// Those of a report that has arrived late are reported again when they have changed since.
void CompareReported(Port& port, const std::vector<DOV_PROPERTIES>& reported) {
  for (std::size_t i = 0; i < reported.size(); ++i) {
    const DOV_PROPERTIES& old = reported[i];
    DOV_PROPERTIES& property = port.dov_prop[i];
    property.changed |=
        old.changed && (property.value != old.value || property.valuestring != old.valuestring);
  }
}

// Most properties are reported only once, so they wait until a report has left.
void ReportProperties(Port& port, const Device& device) {
  dov::calc_dov_properties_value(port);
  if (!port.outbox.send(port, TopicOf(device) + "/properties/report",
                        build_dov_device_whole_properties(port, device), nullptr,
                        [&port, reported = port.dov_prop] { CompareReported(port, reported); }))
    return;
  for (DOV_PROPERTIES& property : port.dov_prop) property.changed = false;
}

bool process_dov_devices_register_reply(Port& port, Device& device, JsonView reply) {
  if (reply["deviceSn"].text().value_or(device.deviceSn) != device.deviceSn) return false;
  dov::TakeIdentifiers(reply, port.productId, port.deviceId);
  if (!dov::TakeIdentifiers(reply, device.productId, device.deviceId)) return false;
  port.dov_register_flag = device.dov_register_flag = true;
  dov::Listen(port, device, 0, dov::RequestTopics(TopicOf(device)));
  return true;
}

Json process_dov_device_properties_write_and_reply(Port& port, JsonView request) {
  const JsonView properties = request["properties"];
  std::vector<JsonView> members;
  for (const JsonView group : properties.isArray() ? properties.items() : std::vector{properties})
    for (const JsonView member : group.members()) members.push_back(member);
  if (!dov::WriteProperties(port, members))
    return dov::Refusal(request, kRefused, "property not stored");
  return dov::ReplyHead(request).add("success", true);
}

// The gateway has no function that could be run.
Json process_dov_device_function_invoke_and_reply(JsonView request) {
  const auto shown = [](JsonView member) { return member.text().value_or("").data(); };
  for (const JsonView input : request["inputs"].items())
    ConsolePrint("invoke:%s(%s,%s)\n", shown(request["function"]), shown(input["name"]),
                 shown(input["value"]));
  return dov::Refusal(request, kRefused, "function not supported");
}

Json Answer(Port& port, const Device& device, Request kind, JsonView request) {
  if (request["deviceId"].text().value_or(device.deviceId) != device.deviceId)
    return dov::Refusal(request, kRefused, "not expected deviceId");
  if (kind == Request::kRead) return dov::ReadReply(request, port.dov_prop);
  if (kind == Request::kWrite) return process_dov_device_properties_write_and_reply(port, request);
  return process_dov_device_function_invoke_and_reply(request);
}

}  // namespace

void DovSetup(Port& port, Device& device) {
  constexpr std::size_t kLongestSerial = 32;
  device.deviceSn = port.m_szWgSn.substr(0, kLongestSerial);
  port.dov_register_flag = device.dov_register_flag = false;
  dov::init_dov_properties(port);
}

void DovTopics(Port& port, const Device& device) {
  AddTopic(port, "/" + port.m_szWgSn + "/register/reply");
  if (device.productId.empty() || device.deviceId.empty()) return;
  for (const std::string& topic : dov::RequestTopics(TopicOf(device))) AddTopic(port, topic);
}

void DovTick(Port& port, Device& device, double now) {
  if (port.delivers() && TakePeriod(now, device.dov_heartbeat_time, kHeartbeatSeconds) &&
      (port.dov_register_flag || device.dov_register_flag))
    Publish(port, TopicOf(device) + "/heartbeat", build_dov_heartbeat(device));
  if (!device.takeCycle(now)) return;
  if (port.dov_register_flag)
    ReportProperties(port, device);
  else
    Publish(port, "/" + port.m_szWgSn + "/register", build_dov_device_register(port));
}

void dov_subscribe_process(Port& port, Device& device, const Inbound& message) {
  ConsolePrint("got topic: %s\n", message.topic.c_str());
  const Request kind = dov::RequestOf(message.topic);
  if (kind == Request::kNone || dov::IsForChild(message.topic)) return;
  if (kind != Request::kRegistered)
    dov::Reply(port, message, Answer(port, device, kind, message.json));
  else if (process_dov_devices_register_reply(port, device, message.json))
    PUBSUB_INFO("devices register success");
  else
    PUBSUB_INFO("devices register faild");
}

void DovRefusal(Port& port, Device&, const Inbound& message) {
  const Request kind = dov::RequestOf(message.topic);
  if (kind != Request::kNone && kind != Request::kRegistered && !dov::IsForChild(message.topic))
    dov::Reply(port, message, dov::Refusal(message.json, kRefused, dov::kTooLarge));
}

}  // namespace pubsub
