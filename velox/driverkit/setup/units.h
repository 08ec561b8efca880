// The remote units of a port's points, as rtubegin lists them: how many points each has, and its
// name. Whichever of two lines leads to the devices, the units are where the points are, and need
// stand nowhere else.
#pragma once

#include <span>

#include "records/ports.h"

namespace kit {

std::span<const RTUMEASUREDEF> UnitsOf(int commid);

}  // namespace kit
