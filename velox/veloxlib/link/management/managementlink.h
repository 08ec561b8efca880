// The management link to a local or a cloud broker. Not built yet: every operation
// accepts its call and does nothing.
#pragma once

#include "base/types.h"

int mqtt_local_init_connect();
void mqtt_localTimer();
// Port, control number (2 bytes, little-endian), result.
void mqtt_local_ykytack_publish(const BYTE* ack4);
void mqtt_local_destroy();
