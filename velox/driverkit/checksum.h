#pragma once

#include "driverkit/values.h"

namespace kit {

// The check of Modbus on serial lines, which many other protocols have taken over. It leaves with
// its low byte first.
WORD ModbusCRC(Bytes frame);

}  // namespace kit
