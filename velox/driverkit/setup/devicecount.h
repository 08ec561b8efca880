// The items of a port's line that nearly every driver has.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "driverkit/setup/items.h"

namespace kit {

inline constexpr int kMostDevices = 256;  // a queued command names its device in one byte

// The item that counts the port's devices; a warning tells when they are too many.
int DeviceCount(int commid, Item item);
// Logs when the line describes more devices than it counts. `items` stands behind the last one.
void LogUncounted(int commid, Items items, std::size_t devices);
// Logs which devices have one address: a reply goes to the first of them, and so does a control.
void LogSameAddresses(int commid, std::span<const std::string> addresses);
template <class Devices, class AddressOf>
void LogSameAddresses(int commid, const Devices& devices, AddressOf addressOf) {
  std::vector<std::string> addresses;
  for (const auto& device : devices) addresses.push_back(addressOf(device));
  LogSameAddresses(commid, addresses);
}
// The item that says after how many seconds a device is offline.
double OfflineTime(Item item, double whenEmpty);

}  // namespace kit
