// What the transfer of IEC 60870-5-103 has collected, as a COMTRADE record.
#pragma once

#include "driverkit/disturbances/comtrade.h"
#include "stacks/iec103/disturbance.h"

namespace protection {

// Channels have the standard's names and units, tags their numbers for a name; both keep their
// order. Station, device, year, frequency and rates are left to the caller.
kit::comtrade::Record RecordOf(const iec103::Disturbance& disturbance, bool binary);

}  // namespace protection
