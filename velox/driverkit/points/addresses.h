// Where a collecting port's points and set points lie in its devices. Some clouds name a point by
// its Modbus register or its place in a PLC's memory, and their driver knows neither of those
// drivers. The collecting driver says it once, when it has read its templates:
//
//     kit::PortAddresses all{.system = kit::AddressSystem::kS7};
//     all.analogs[point] = {.device = i, .area = dataBlock, .address = byte};
//     all.setPoints.push_back({.device = i, .area = dataBlock, .address = byte});
//     kit::OfferAddresses(commid, std::move(all));     // and at its exit: WithdrawAddresses
#pragma once

#include <map>
#include <vector>

#include "records/points.h"

namespace kit {

enum class AddressSystem { kModbus, kS7 };

struct FieldAddress {
  int device = -1;  // its place on the port, from 0; -1: a set point that no device carries out
  int unit = 0;     // that device's address on its bus
  int area = 0;     // Modbus: the function code. S7: the data block
  int address = 0;  // the register or bit; the byte
};

struct PortAddresses {
  AddressSystem system = AddressSystem::kModbus;
  std::map<int, FieldAddress> analogs, digitals, counters;  // by the port's point, from 0
  std::vector<FieldAddress> setPoints;                      // by their number, from 0
};

// Main thread, or under a VeloxLock.
void OfferAddresses(int commid, PortAddresses addresses);
void WithdrawAddresses(int commid);

// Null for a port that offers none of this system, and for a point that no request brings.
const PortAddresses* AddressesOf(int commid, AddressSystem system);
const FieldAddress* AddressOf(int commid, AddressSystem system, PNT_KIND kind, int point);

}  // namespace kit
