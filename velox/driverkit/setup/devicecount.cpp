#include "driverkit/setup/devicecount.h"

#include <algorithm>

#include "base/log.h"

namespace kit {

int DeviceCount(int commid, Item item) {
  if (item.number() > kMostDevices)
    ConsolePrint("WARN(%04d): commid_%02d serves the first %d of %d devices.\n", ProcessId(),
                 commid + 1, kMostDevices, item.number());
  return std::clamp(item.number(), 0, kMostDevices);
}

double OfflineTime(Item item, double whenEmpty) {
  const double seconds = item.decimal(whenEmpty);
  return seconds >= 5 ? seconds : 30;
}

}  // namespace kit
