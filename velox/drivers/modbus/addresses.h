// Tells the clouds' driver which register each point and set point of a port is.
#pragma once

#include "drivers/modbus/device.h"

void OfferModbusAddresses(int commid, const MODBUSPORTPARAM& port);
