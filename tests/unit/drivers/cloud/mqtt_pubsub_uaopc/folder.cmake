link_drivers(${target} modbus)
