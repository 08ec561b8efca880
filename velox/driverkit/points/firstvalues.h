// Behind a start, and when the other front end has collected until now, nobody has heard the
// devices yet, and their points read 0. A report that has no sign for that waits for the first
// values, a minute at most, or until a long line has been read for the first time:
//
//     kit::FirstValues firstValues;                          // a member of the port
//     if (!port.firstValues.there(commid, now)) return;      // on every tick
//
// A point is there when it has a valid value, and when it was told that it has none: its device has
// gone silent, or calls it no number. Who serves several devices asks for the points of each, so
// that a slow one holds up its own report only. A collecting port is asked about its own points.
#pragma once

#include <initializer_list>
#include <span>

#include "records/points.h"

namespace kit {

// Points that follow each other in a port's table.
struct PointRun {
  PNT_KIND kind;
  int first, count;
};

class FirstValues {
 public:
  // What was there once stays there until this front end takes over again.
  bool there(int commid, double now, std::span<const PointRun> points);
  // All points of the port that are of these kinds.
  bool there(int commid, double now,
             std::initializer_list<PNT_KIND> kinds = {PNT_AI, PNT_DI, PNT_PI});

 private:
  bool over_ = false, collects_ = false;
  double since_ = 0, takenOver_ = 0;
  std::size_t known_ = 0;  // so many of the points are there, from the first one on
};

}  // namespace kit
