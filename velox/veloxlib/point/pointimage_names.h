// Points found by the name that clouds and tools know them by: device, underscore, point.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "records/points.h"

struct NamedPoint {
  int port;  // a collecting one
  PNT_KIND kind;
  int point;

  // Both lines of a pair have the same points.
  bool isSame(const NamedPoint& other) const;
};

// All that bear the name, by port, then by device. In a device that has an analog and a digital one
// of that name, the analog one is meant.
std::vector<NamedPoint> FindNamedPoints(std::string_view name);

// The first analog or digital point of that name, by port, then by device, analogs first.
std::optional<NamedPoint> FindNamedPoint(std::string_view name);
