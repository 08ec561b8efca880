/*
 * Bounds a port line's device count and offline time, and logs lines that go on behind their
 * devices or repeat an address; those checks change nothing.
 */
#include "driverkit/setup/devicecount.h"

#include <algorithm>

#include "base/log.h"

namespace kit {

int DeviceCount(int commid, Item item) {
  if (item.number() > kMostDevices)
    VLOG("port %d: serves the first %d of %d devices\n", commid + 1, kMostDevices, item.number());
  return std::clamp(item.number(), 0, kMostDevices);
}

void LogUncounted(int commid, Items items, std::size_t devices) {
  while (const Item item = items.next()) {
    const std::string_view text = Trimmed(item.text);
    if (text.empty() || text == "end") continue;
    VLOG("port %d: its line counts %zu devices, but goes on behind them\n", commid + 1, devices);
    return;
  }
}

void LogSameAddresses(int commid, std::span<const std::string> addresses) {
  // Each address is held against the first equal one, so equal addresses at devices 1, 2 and 3
  // give two messages, both naming device 1.
  for (std::size_t i = 1; i < addresses.size(); ++i) {
    const auto first = std::ranges::find(addresses, addresses[i]) - addresses.begin();
    if (static_cast<std::size_t>(first) < i)
      VLOG("port %d: devices %d and %zu both have address %s\n", commid + 1,
           static_cast<int>(first) + 1, i + 1, addresses[i].c_str());
  }
}

double OfflineTime(Item item, double whenEmpty) {
  const double seconds = item.decimal(whenEmpty);
  // Less than 5 seconds, an absent item's 0 included, gives 30, not 5.
  return seconds >= 5 ? seconds : 30;
}

}  // namespace kit
