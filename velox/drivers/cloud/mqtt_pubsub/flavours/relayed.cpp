// shengjiangjiandtaji (hoists and tower cranes) and erweima_shaoma (QR scanners): their drivers'
// packets leave as they came, under the id by which the platform knows the device.
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/packets.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"

namespace pubsub {
namespace {

constexpr char kSensor[] = "sensor_device_id";

// With a tag, none when an element names another sensor.
Json Renamed(const CPSBSMZZJ_MQTT_PACKET_DEF& packet, const Device& device,
             std::optional<std::int64_t> tag) {
  Json content = ContentOf(packet);
  for (JsonView element : content.isArray() ? content.items() : content.members()) {
    if (!element[kSensor]) continue;
    if (tag && element[kSensor].integer64().value_or(0) != *tag) return {};
    if (!device.devId.empty()) content.set(element, kSensor, IdNumber(device.devId));
  }
  return content;
}

}  // namespace

Json Make_SHENGJIANGJIANDTAJI_JSonPacket(Port&, const Device& device,
                                         const CPSBSMZZJ_MQTT_PACKET_DEF& packet) {
  if (packet.iDataType != kHoistData && packet.iDataType != kCraneData) return {};
  return Renamed(packet, device, IdNumber(device.m_szDeviceTag));
}

Json Make_ERWEIMA_SHAOMA_JSonPacket(Port&, const Device& device,
                                    const CPSBSMZZJ_MQTT_PACKET_DEF& packet) {
  return packet.iDataType == kQrScan ? Renamed(packet, device, std::nullopt) : Json();
}

}  // namespace pubsub
