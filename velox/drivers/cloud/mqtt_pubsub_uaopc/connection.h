// The port's one MQTT connection, which all its devices share. No thread of the MQTT library
// touches the port: whoever holds velox_mutex asks the client what has happened.
#pragma once

#include "drivers/cloud/mqtt_pubsub_uaopc/port.h"

namespace uapubsub {

// Makes the client, unless the port has one or is about to. It reads and writes files and takes
// the lock itself. The client then connects, and connects again, on its own.
void mqtt_uaopc_init_connect(Port& port, int deviceidx);

// The others are called under the lock.
void FollowConnection(Port& port);            // `connected`, and the channels when that changes
bool SetChannel(Device& device, bool ready);  // true when it has one, and this changed it
void LogChannel(const char* who, int port, int device, bool ready);
// Nothing is subscribed to. What a broker delivers all the same is decoded, and does nothing.
void TakeMessage(Port& port);

}  // namespace uapubsub
