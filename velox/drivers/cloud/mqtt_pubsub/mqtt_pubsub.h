// The MQTTPUBSUB driver: a forwarding port publishes its points to a cloud, in the flavour that
// the cloud reads, and carries the cloud's commands to the devices.
#pragma once

#include "base/types.h"

extern const char* const gpStrMQTT_SUBConfigInfo[];

void MQTT_SUBReadProtocolConfig(int commid, char* configbuf, int len);
void MQTT_SUBReadConfig(int commid);
void MQTT_SUBTimer(int commid);
void MQTT_SUBExit(int commid);
