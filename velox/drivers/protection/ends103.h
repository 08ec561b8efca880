// Whether a relay of IEC 60870-5-103 tells that a signal has gone, too. Many tell of a general trip
// or a pick-up only that it comes, and no interrogation tells these. So a signal has no end until
// one has told its state, or an "off" comes after all.
//
//     // with all that it tells
//     const bool ends = protection::TellsEnd(commid, point, on, isState);
//
// `isState`: it was asked for, and is no list of what has happened.
#pragma once

#include <set>

#include "driverkit/setup/pairmemory.h"

namespace protection {

struct SignalsWithEnd {
  std::set<int> points;
};

inline bool TellsEnd(int commid, int point, bool on, bool isState) {
  std::set<int>& known = kit::OfPair<SignalsWithEnd>(commid, -1).points;
  if (!on || isState) known.insert(point);
  return known.contains(point);
}

}  // namespace protection
