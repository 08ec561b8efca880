// Logs what the port's line says of its points and the templates don't bear out. Masters would read
// wrong values, or learn that a set point doesn't exist only when they write it.
#pragma once

#include "drivers/modbus/device.h"

void LogModbusSlips(int commid, const MODBUSPORTPARAM& port);
// The same of what masters and clouds take for a device, once all ports are read.
void LogModbusUnits();
