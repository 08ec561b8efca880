link_drivers(${target} lrworksprotect buban103 net103 tn103 spabusv25 modbus)
