// The MQTTPUBSUBUAOPC driver: each device of a forwarding port publishes its values, its states
// and its record files as OPC UA PubSub messages, all through the port's one MQTT connection.
// These are its slots in the driver table.
#pragma once

#include "base/types.h"

extern const char* const gpStrMQTT_PUBSUB_UAOPCConfigInfo[];

void MQTT_PUBSUBUAOPCReadProtocolConfig(int commid, char* configbuf, int len);
void MQTT_PUBSUBUAOPCReadConfig(int commid);
void MQTT_PUBSUBUAOPCRecvData(int commid, BYTE* buf, int len);
void MQTT_PUBSUBUAOPCTimer(int commid);
void MQTT_PUBSUBUAOPCYkYtProcess(int commid, BYTE* buf, int len);
void MQTT_PUBSUBUAOPCSendSystemTime(int commid);
void MQTT_PUBSUBUAOPCExit(int commid);
void MQTT_PUBSUBUAOPCReadGlobalConfig();
void MQTT_PUBSUBUAOPCProcessGlobalConfig();
