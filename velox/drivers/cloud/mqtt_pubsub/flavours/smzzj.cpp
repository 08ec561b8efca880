// smzzj: real-name gates. Their driver's packets become the platform's messages, the platform's
// lists of persons become packets for that driver, and a heartbeat leaves each cycle.
#include <algorithm>
#include <cstdlib>

#include "base/bytes.h"
#include "base/time/xtime.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/packets.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"
#include "records/state.h"

namespace pubsub {
namespace {

constexpr std::size_t kMostEntries = 300;
constexpr int kSequenceNumbers = 10000;

std::string MessageId(int sensor, int sensorPort, int sequence) {
  const DAY_TIME t = LocalNow();
  return Printed("%04d%02d%02d%02d%02d%02d%03d%04d%04d%04d", t.Year, t.Month, t.Day, t.Hour, t.Min,
                 t.Sec, t.mSec, sensor, sensorPort, sequence);
}

Json Alive() { return Json::Array().push(Json::Object().add("status", "heart-Ok")); }

std::string Make_SMZZJ_Heart_JSonPacket() {
  return Json::Array()
      .push(Json::Object()
                .add("messageId", MessageId(1, 1, 1))
                .add("messageType", "R001")
                .add("pdata", Alive()))
      .compact();
}

bool IsTextOrNumber(JsonView member) { return member.text() || member.number(); }

// A member's text; `absent` without the member, and none when it is something else.
Json TextOr(JsonView member, const char* absent) {
  if (!member) return absent;
  return member.text() ? Json(*member.text()) : Json();
}

// "pdata" of each kind of packet; none when the packet lacks what it must have.

Json Answers(JsonView packet, bool withUser) {
  std::vector<JsonView> entries = packet.isArray() ? packet.items() : std::vector{packet};
  entries.resize(std::min(entries.size(), kMostEntries));
  Json list = Json::Array();
  for (JsonView entry : entries) {
    const auto code = entry["Code"].text();
    if (!code) return {};
    list.push(Json::Object()
                  .add("userId", withUser ? TextOr(entry["userId"], "") : Json())
                  .add("status", *code == "00000" ? "0" : "1"));
  }
  return list;
}

Json GateStatus(JsonView base) {
  return IsTextOrNumber(base["Status"]) && base["UpdateTime"] ? Alive() : Json();
}

Json PassRecord(JsonView base) {
  const std::string_view user = base["userId"].text().value_or("");
  const std::string_view time = base["time"].text().value_or("");
  if (!base["RecordId"] || user.empty() || time.empty() || !IsTextOrNumber(base["status"]))
    return {};
  return Json::Array().push(Json::Object()
                                .add("userId", user)
                                .add("time", time)
                                .add("status", TextOr(base["status"], ""))
                                .add("contrastValue", TextOr(base["contrastData"], "123"))
                                .add("picture", TextOr(base["pictureData"], "")));
}

Json DataOf(JsonView packet, int kind) {
  if (kind >= kAnswerTo101) return Answers(packet, kind != kAnswerTo401);
  const JsonView base = packet["BaseInfo"];
  if (!packet["Md5Info"].text() || !base["GateNo"].text()) return {};
  return kind == kGateStatus ? GateStatus(base) : PassRecord(base);
}

int NumberOf(JsonView member) {
  if (const auto text = member.text()) return kit::Item{*text, true}.digits();
  return member.integer().value_or(0);
}

int KindOf(JsonView messageType) {
  const auto type = TextOrNumber(messageType);
  return type == "101"   ? kAnswerTo101
         : type == "301" ? kAnswerTo301
         : type == "401" ? kAnswerTo401
                         : 0;
}

}  // namespace

Json Make_SMZZJ_subheart_endx_JSonPacket(Port& port, const Device& device,
                                         const CPSBSMZZJ_MQTT_PACKET_DEF& packet) {
  constexpr const char* kTypes[] = {"R003", "R002", "R008", "R009", "R010"};
  const int kind = packet.iDataType;
  if (kind < kPassRecord || kind > kAnswerTo401 || device.opts.publisher != 1) return {};
  const Json content = ContentOf(packet);
  Json data = content ? DataOf(content, kind) : Json();
  if (!data) return {};

  // An answer carries the id of what it answers.
  std::string id(TextOf(packet.szMessageId));
  if (kind < kAnswerTo101) {
    id = MessageId(packet.iSensor_device_id, packet.iPort_id, port.m_iSubWgSequenceNo);
    port.m_iSubWgSequenceNo = (port.m_iSubWgSequenceNo + 1) % kSequenceNumbers;
  }
  Json document = Json::Object()
                      .add("sensor_device_id", int{packet.iSensor_device_id})
                      .add("port_id", int{packet.iPort_id});
  if (!id.empty()) document.add("messageId", id);
  document.add("messageType", kTypes[kind - kPassRecord]);
  if (data.at(0)) document.add("pdata", std::move(data));
  return document;
}

void SmzzjTick(Port& port, Device& device, double now) {
  if (device.takeCycle(now) && !port.m_szWgSn.empty())
    Publish(port, GatewayTopic(port, device), Make_SMZZJ_Heart_JSonPacket());
}

// Which turnstile has a message's numbers shows only when they have registered.
std::vector<std::string> SmzzjObeyed(const Port& port, const Device& device) {
  if (device.opts.topic.empty() || !kit::downlinkPorts.contains(port.commid)) return {};
  return {"turnstiles on " + device.opts.topic};
}

void SmzzjMessage(Port& port, Device&, const Inbound& message) {
  int peer = port.m_iPeerPortNo;
  if (peer < 0 && kit::downlinkPorts.contains(port.commid))
    peer = kit::downlinkPorts[port.commid];
  else if (!HasPeerPort(port))
    return;
  if (!IsPort(peer) || std::string_view(DriverOf(peer).ProtocolName) != "CPSBANDSMZZJ")
    return ConsolePrint("process_message: peercommid = %d is not CPSBANDSMZZJ\n", peer + 1);

  // The last good entry ends the message: without an end, it would join the next one.
  std::vector<JsonView> entries = message.entries();
  std::erase_if(entries, [&message](JsonView entry) {
    const bool good = IsTextOrNumber(entry["sensor_device_id"]) &&
                      IsTextOrNumber(entry["port_id"]) && IsTextOrNumber(entry["messageType"]);
    if (!good) message.showFormatError();
    return !good;
  });
  for (const JsonView& entry : entries) {
    const std::string text = message.json.isArray() ? entry.compact() : message.text;
    const std::string id(entry["messageId"].text().value_or(""));
    if (!SetOfflineCpsbSmzzjMqttPacketData(
            port.commid, peer, &entry == &entries.back(), KindOf(entry["messageType"]),
            NumberOf(entry["sensor_device_id"]), NumberOf(entry["port_id"]), id.c_str(),
            text.data(), static_cast<int>(text.size())))
      ConsolePrint("process_message: SetOfflineCpsbSmzzjMqttPacketData[%d] over\n",
                   port.commid + 1);
  }
}

}  // namespace pubsub
