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
  // Whether nothing has come back since the last frame left. Older copies may be lost.
  bool isDue() const { return echoes_ && due_; }
  void forget() {  // the connection has ended, and the copies with it
    sent_.clear();
    due_ = false;
  }

 private:
  struct Sent {
    std::vector<BYTE> frame;
    bool tells;
  };

  // Oldest first, and so they come back. Of a line that isn't known to, the last one that tells.
  std::vector<Sent> sent_;
  bool echoes_ = false;
  bool due_ = false;
  int without_ = 0;  // frames in a row that came in place of a copy
};

}  // namespace kit
