// The points that a relay has set. The items of most relays tell where their points begin and not
// how many there are, so what is to become invalid with the relay is learnt from what it says:
//
//     kit::OfPair<protection::WrittenPoints>(commid, relay).add(PNT_AI, point);
//     kit::OfPair<protection::WrittenPoints>(commid, relay).markInvalid(commid);
#pragma once

#include <array>
#include <vector>

#include "driverkit/points/image.h"
#include "driverkit/setup/pairmemory.h"
#include "records/points.h"

namespace protection {

class WrittenPoints {
 public:
  void add(PNT_KIND kind, int point) {
    if (point < 0) return;
    std::vector<bool>& points = points_[kind];
    if (points.size() <= static_cast<std::size_t>(point)) points.resize(point + 1);
    points[point] = true;
  }
  void markInvalid(int commid) const {
    for (const PNT_KIND kind : {PNT_AI, PNT_DI, PNT_PI})
      for (std::size_t point = 0; point < points_[kind].size(); ++point)
        if (points_[kind][point]) kit::MarkInvalid(commid, kind, static_cast<int>(point), 1);
  }

 private:
  std::array<std::vector<bool>, PNT_PI + 1> points_;
};

}  // namespace protection
