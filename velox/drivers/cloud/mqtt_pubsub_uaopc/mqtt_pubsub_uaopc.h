// The MQTTPUBSUBUAOPC driver: each device of a forwarding port publishes its values, its states
// and its record files as OPC UA PubSub messages, all through the port's one MQTT connection.
#pragma once

#include "base/types.h"

extern const char* const gpStrMQTT_PUBSUB_UAOPCConfigInfo[];

void MQTT_PUBSUBUAOPCReadProtocolConfig(int commid, char* configbuf, int len);
void MQTT_PUBSUBUAOPCReadConfig(int commid);
