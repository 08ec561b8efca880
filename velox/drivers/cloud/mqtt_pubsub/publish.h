// Everything that a port sends to its cloud passes its cipher here.
#pragma once

#include <string>
#include <string_view>

#include "drivers/cloud/mqtt_pubsub/port.h"
#include "mqtt/client.h"

namespace pubsub {

// True when the port's client took the payload; only then may what it was made of be given up. The
// unit in reserve sends nothing, unless the port is forced to.
// A port with `reback` stores every refused payload in the offline folder, so one who tries again
// at each tick tries only while the port is connected.
bool mypublish(const Port& port, const std::string& topic, std::string_view data,
               MqttReceipt* receipt = nullptr);

// The same for what a device publishes on its turn. An empty document is none, and the topic is
// cut to 255 bytes.
bool Publish(const Port& port, const std::string& topic, std::string_view document,
             MqttReceipt* receipt = nullptr);

// The topic of the flavours that name the gateway behind the device's own.
inline std::string GatewayTopic(const Port& port, const Device& device) {
  return device.opts.topic + "/" + port.m_szWgSn;
}

}  // namespace pubsub
