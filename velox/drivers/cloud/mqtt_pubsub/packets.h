// The drivers of gates, hoists and scanners put packets of JSON into the ring of the port that
// publishes them (records/offlinedata.h). The packets of one message leave as one array, and stay
// in the ring until the port's outbox has taken it.
#pragma once

#include <string_view>

#include "base/text/json.h"
#include "driverkit/messages/packets.h"
#include "drivers/cloud/mqtt_pubsub/port.h"
#include "records/offlinedata.h"

namespace pubsub {

using enum kit::PACKET_KIND;

// The packet's text, parsed; none when it is no JSON.
Json ContentOf(const CPSBSMZZJ_MQTT_PACKET_DEF& packet);

void PublishPackets(Port& port);

}  // namespace pubsub
