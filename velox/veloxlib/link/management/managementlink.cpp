#include "link/management/managementlink.h"

int mqtt_local_init_connect() { return 0; }
void mqtt_localTimer() {}
void mqtt_local_ykytack_publish(const BYTE*) {}
void mqtt_local_destroy() {}
