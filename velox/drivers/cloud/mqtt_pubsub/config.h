// The other form of a port's configuration: JSON objects whose members are texts, each read like
// the item of its name. An absent member leaves its field as it is.
#pragma once

#include "base/text/json.h"

// The port, with a device for each of its remote units.
void MQTT_SUBReadJsonConfig(int commid, JsonView message);
// One device; the port's devices are then set up.
void MQTT_SUBReadRtuJson(int commid, int devidx, JsonView rtu_protocol_cfg, JsonView csvContent);
