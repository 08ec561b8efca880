// What a line gives back of what was sent over it, as many converters for RS-485 do. There a
// written coil comes twice: first the line's own copy, then what the relay confirms, or the master
// orders again.
//
//     echo.left(frame, NobodyElseSaysSo(frame));
//     ...
//     collector.feed(buf, len,
//         [&](kit::Bytes held) { return echo.length(held, finder.onSerial(held)); },
//         [&](kit::Bytes frame) {
//           if (echo.isOwn(frame)) return kit::Collector::kGood;
//           ...
//
// Such a line shows itself by what nobody at its other end would say: a reading, and on a slave's
// line the answer to one. Before it has, a written coil's copy passes for its confirmation.
#pragma once

#include <vector>

#include "driverkit/line/values.h"

namespace kit {

class LineEcho {
 public:
  // `tells`: nobody at the other end says the same.
  void left(Bytes frame, bool tells);
  // How long is the frame that begins with `held`, as a Collector asks? `theirs` is the answer if
  // it comes from the other end.
  int length(Bytes held, int theirs) const;
  // Whether a frame with a good check is a copy. Each copy is one only once.
  bool isOwn(Bytes frame);
  // Whether a frame without a check that isn't equal to a copy is a spoilt one: the first that
  // comes behind a request, where nearly all are given back. Devices may repeat a request that they
  // don't know, but not most of them.
  bool isSpoilt();
  bool isDue() const { return echoes_ && !sent_.empty(); }
  void forget() { sent_.clear(); }  // the connection has ended, and the copies with it

 private:
  struct Sent {
    std::vector<BYTE> frame;
    bool tells;
  };

  // Oldest first, and so they come back. Of a line that isn't known to, the last one that tells.
  std::vector<Sent> sent_;
  bool echoes_ = false;
  int without_ = 0;      // frames in a row that came in place of a copy
  int copies_ = 0;       // up to kSure; what comes in place of one takes kPlain away
  bool awaits_ = false;  // the copy of the last frame
};

}  // namespace kit
