// The MQTTPUBSUB driver: a forwarding port publishes its points to a cloud, in the flavour that
// the cloud reads, and carries the cloud's commands to the devices. These are its slots in the
// driver table.
#pragma once

#include "base/types.h"

extern const char* const gpStrMQTT_SUBConfigInfo[];

void MQTT_SUBReadProtocolConfig(int commid, char* configbuf, int len);
void MQTT_SUBReadConfig(int commid);
void MQTT_SUBRecvData(int commid, BYTE* buf, int len);
void MQTT_SUBTimer(int commid);
void MQTT_SUBYkYtProcess(int commid, BYTE* buf, int len);
void MQTT_SUBSendSystemTime(int commid);
void MQTT_SUBExit(int commid);
