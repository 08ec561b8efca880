// A source point of any kind, as the structure in which it travels. The caller holds velox_mutex.
#pragma once

#include <optional>

#include "drivers/cloud/mqtt_pubsub_uaopc/links.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/structures.h"

namespace uapubsub {

struct Sample {
  Link link;
  Reading reading;
  DAY_TIME time{};       // none for a setting
  BYTE status = 0;       // a digital point's
  bool updated = true;   // a setting of an unknown type keeps its first value
  char name[256 + 8]{};  // with room to become a logical name
  std::string CdcType, Multiplier, Unit;

  void setState(BYTE state);  // of a digital point
};

// Nothing when the forwarding point has no source that can be read.
std::optional<Sample> SampleOf(const Port& port, PNT_KIND kind, int entry);

}  // namespace uapubsub
