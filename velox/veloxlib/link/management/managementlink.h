// The management link: a web page behind a broker on the gateway (mode 1), or a platform behind
// the cloud's broker (mode 2), reads the gateway's state and points as JSON and sends commands.
// It is the client of owner -1 in the MQTT pool, and has no thread: the main loop calls its step.
#pragma once

#include <string>
#include <string_view>

#include "base/types.h"
#include "mqtt/client.h"
#include "records/events.h"

inline constexpr int kManagementLink = -1;

int getopts_local(mqt_opts* opts);  // 1 when there is no link, and so no base topic
int mqtt_local_init_connect();
// One request at most, and every five seconds the gateway's state and all points.
void mqtt_localTimer();
void mqtt_local_destroy();
void mqtt_local_process_message(const MqttMessage& message);

// Publishers. The topics are the base topic, or lie below it. Ports and points count from 0.

void mqtt_local_mypublish(const std::string& topic, std::string_view data);
int mqtt_local_core_publish(int msgType);  // -1 for a code that names no status document
bool mqtt_local_portalldata_publish();     // the next few points; true when all ports are out
void mqtt_local_portstate_publish();
// Port, the control's number as its driver counts (2 bytes, little-endian), result.
void mqtt_local_ykytack_publish(const BYTE* ack4);
void mqtt_local_heartbeat_publish();
// For ten seconds after a request to watch the port.
void mqtt_local_watchdata_publish(int port, WORD type, const BYTE* buf, int len);
void mqtt_local_changedata_publish(int port, int point, const void* pntmsg, int pnttype);
void mqtt_local_soedata_publish(int port, const SOE_DEF* soeData);
void mqtt_local_soadata_publish(int port, const SOA_DEF* soaData);
void mqtt_local_resp_not_found(int cId);
