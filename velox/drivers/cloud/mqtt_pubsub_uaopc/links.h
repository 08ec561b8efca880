// Where a device's points come from: the collecting port and point behind each forwarding point,
// and the port and remote unit that count as the device's source. The caller holds velox_mutex.
#pragma once

#include <set>

#include "drivers/cloud/mqtt_pubsub_uaopc/port.h"

namespace uapubsub {

struct Link {
  enum State { kNone, kNoDriver, kUsable };
  State state = kNone;
  int port = -1;
  int point = -1;
};
Link LinkOf(const Port& port, PNT_KIND kind, int entry);

// The points of a remote unit, as far as the port has them; none for a unit that it hasn't.
Range UnitRange(const SIO_PARAM_VELOX_DEF& tables, PNT_KIND kind, int unit);

// The collecting port behind the device's first usable link, or -1.
int findProvPortNo(const Port& port, int idx);
// All collecting ports that the device has points of.
std::set<int> SourcePortsOf(const Port& port, const Device& device);
// The remote unit of that port which holds the linked point, or -1.
int findProvDeviceNo(const Port& port, int devidx, int provport);

bool IsIec61850Client(int commid);

// One JSON object with the device's analog, digital and counter values.
std::string build_pubsubuaopc_json_data(const Port& port, int deviceid);

}  // namespace uapubsub
