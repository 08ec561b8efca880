// Points found by the name that clouds and tools know them by: device, underscore, point.
#pragma once

#include <optional>
#include <string_view>

#include "records/points.h"

struct NamedPoint {
  int port;  // a collecting one
  PNT_KIND kind;
  int point;
};

// The first analog or digital point of that name, by port, then by device, analogs first.
std::optional<NamedPoint> FindNamedPoint(std::string_view name);
