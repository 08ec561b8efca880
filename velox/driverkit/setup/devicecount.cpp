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

double OfflineTime(Item item, double whenEmpty) {
  const double seconds = item.decimal(whenEmpty);
  return seconds >= 5 ? seconds : 30;
}

}  // namespace kit
