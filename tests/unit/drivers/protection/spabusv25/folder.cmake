link_drivers(${target} lrworksprotect)
