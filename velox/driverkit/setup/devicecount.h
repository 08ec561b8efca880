// The items of a port's line that nearly every driver has.
#pragma once

#include "driverkit/setup/items.h"

namespace kit {

inline constexpr int kMostDevices = 256;  // a queued command names its device in one byte

// The item that counts the port's devices; a warning tells when they are too many.
int DeviceCount(int commid, Item item);
// Logs when the line describes more devices than it counts. `items` stands behind the last one.
void LogUncounted(int commid, Items items, std::size_t devices);
// The item that says after how many seconds a device is offline.
double OfflineTime(Item item, double whenEmpty);

}  // namespace kit
