// Points and set points as some clouds name them: by a Modbus device's register, or by their
// place in the memory of an S7 PLC. Ports, points and set points count from 0.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "driverkit/points/addresses.h"

namespace pubsub {

// The number of the port's first set point that is written there.
std::optional<int> get_modbus_yspoint_by_regaddr(int port, int device_id, int addr);
std::optional<int> get_yspoint_by_addr(int port, int datablock, int addr);
// The same on the first Modbus port that has a remote unit of that name, for any of its devices.
struct PortSetPoint {
  int port;
  int number;
};
std::optional<PortSetPoint> find_modbus_device_yspnt(std::string_view devicename, int addr);

// A point of a Modbus port. `unit` is its device's address, `area` the function code.
struct ModbusPoint : kit::FieldAddress {
  std::string devname;  // of its device's remote unit; empty without one
};
std::optional<ModbusPoint> get_modbus_devicename_and_fun(int port, int point, PNT_KIND kind);

}  // namespace pubsub
