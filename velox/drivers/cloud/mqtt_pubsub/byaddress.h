// What vandor and snap7_birchby share: points that the cloud knows by an address, and set points
// for the peer port that name a register or a place in a PLC.
#pragma once

#include <optional>

#include "drivers/cloud/mqtt_pubsub/inbound.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "drivers/cloud/mqtt_pubsub/rows.h"

namespace pubsub {

// "addr" counts on from the device's start address for the point's kind.
void PushAddressed(Rows& rows, const Device& device, const Point& point);

struct Addressing {
  const char* where;  // the member that says which device or data block "addr" lies in
  std::optional<int> (*find)(int port, int where, int addr);  // the set point's number
  bool fractions;                                             // values keep theirs
};
// Writes each entry of the message, and replies whether all were written.
void SetByAddress(const Port& port, const Inbound& message, const Addressing& addressing);

// A set point's value, with or without its fraction.
std::optional<float> ValueOf(JsonView entry, bool fractions);

}  // namespace pubsub
