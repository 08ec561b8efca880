#include "drivers/cloud/mqtt_pubsub/packets.h"

#include <cstdlib>
#include <span>

#include "base/bytes.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"

namespace pubsub {
namespace {

using Packet = CPSBSMZZJ_MQTT_PACKET_DEF;

// After an outage the ring may hold thousands of messages, and the loop has other ports to serve.
constexpr int kMostGroupsATick = 100;

struct Taken {
  Json document;
  const Device* device = nullptr;
};

// The first device that makes a document of the packet takes it.
Taken Make_All_BufferedData_JSonPacket(Port& port, const Packet& packet) {
  for (const Device& device : port.m_psDevices) {
    if (device.flavour == nullptr) break;
    if (device.flavour->packet == nullptr) continue;
    if (Json document = device.flavour->packet(port, device, packet))
      return {std::move(document), &device};
  }
  return {};
}

// The array of a group's documents, for the device that took the last of them.
Taken Gathered(Port& port, std::span<const Packet> group) {
  const std::string_view id = TextOf(group.back().szMessageId);
  Taken all{Json::Array()};
  for (const Packet& packet : group) {
    Taken taken = Make_All_BufferedData_JSonPacket(port, packet);
    if (!taken.document || (!id.empty() && TextOf(packet.szMessageId) != id)) continue;
    all.device = taken.device;
    for (JsonView element : taken.document.items()) all.document.push(Json::Copy(element));
    if (!taken.document.isArray()) all.document.push(std::move(taken.document));
  }
  return all;
}

void Remove(int commid, int packets) {
  Packet packet{};
  while (packets-- > 0 && DelGetOfflineCpsbSmzzjMqttPacketData(commid, &packet) > 0)
    std::free(packet.ptrCpsbSmzzjMqttPacketData);
}

}  // namespace

Json ContentOf(const Packet& packet) {
  const char* text = packet.ptrCpsbSmzzjMqttPacketData;
  if (text == nullptr || packet.packetdatalen <= 0) return {};
  return Json::Parse({text, ::strnlen(text, packet.packetdatalen)});
}

void PublishPackets(Port& port) {
  static std::vector<Packet> front;  // views of the ring's oldest packets
  for (int groups = 0; groups < kMostGroupsATick; ++groups) {
    const int held = ProvHaveOfflineCpsbSmzzjMqttPacketData(port.commid);
    if (held > std::ssize(front)) front.resize(held);
    const int count =
        GetOfflineCpsbSmzzjMqttPacketArrayDataUntilLastFlag(port.commid, front.data());
    if (count == 0) return;
    const Taken group = Gathered(port, std::span(front).first(count));
    if (group.device == nullptr || !group.document.at(0)) return Remove(port.commid, 1);
    if (!port.outbox.takes(port)) return;
    if (!port.outbox.send(port, GatewayTopic(port, *group.device), group.document.compact()))
      return;
    Remove(port.commid, count);
  }
}

}  // namespace pubsub
