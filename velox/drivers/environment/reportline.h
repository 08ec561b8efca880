// The line of a driver that reports to a platform by itself and hardly listens: HJ212, SL651,
// XMLSW.
//
//     ReportLine line{kFraming};
//
//     line.receive(commid, buf, len, [&](kit::Bytes frame) { ... });     // RecvData
//
//     line.tick(commid);                                                  // Timer
//     if (MayReport(commid) && cycle.due(now)) QueueReport(commid, frame, pause);
//     line.send(commid, now, kRules);
#pragma once

#include <algorithm>
#include <functional>
#include <string_view>
#include <vector>

#include "driverkit/line/collector.h"
#include "driverkit/line/frame.h"
#include "driverkit/line/sender.h"
#include "driverkit/setup/items.h"

namespace environment {

struct Framing {
  BYTE first;             // of every frame
  std::size_t longest;    // frame
  std::size_t mostNoise;  // bytes between frames that count as one error; 0: they aren't counted
  int (*measure)(kit::Bytes held);  // the length rule of a kit::Collector; held[0] is `first`
  bool (*sound)(kit::Bytes frame);  // its check value is right
};

class ReportLine {
 public:
  explicit ReportLine(const Framing& framing) : framing_(framing), collector_(framing.longest) {}

  // Keeps the port's books, shows the traffic to the tool, and hands over the sound frames.
  void receive(int commid, const BYTE* buf, int len,
               const std::function<void(kit::Bytes frame)>& use = {});
  void tick(int commid);
  void send(int commid, double now, const kit::SenderRules& rules);

 private:
  int measure(int commid, kit::Bytes held);
  void countNoise(int commid);
  void restart();

  const Framing& framing_;
  kit::Collector collector_;
  kit::Connection connection_;
  std::vector<BYTE> noise_;
  std::size_t counted_ = 0;  // bytes of a bad frame that are being searched for a good one
};

// Something that is done at once, and then every so many seconds.
struct ReportCycle {
  double seconds = 0;
  double last = 0;

  bool due(double now);  // and if so, begun anew
};

// The port forwards and is open, this front end has the right to send, and nothing waits to leave.
bool MayReport(int commid);
// It leaves once and awaits no answer; the line then rests for `pause` milliseconds.
inline bool QueueReport(int commid, kit::Bytes frame, WORD pause) {
  return kit::Queue(commid, kit::kAtOnce, {}, frame, pause);
}

// The item that counts a port's devices.
inline int DevicesIn(kit::Item item) { return std::clamp(item.number(), 0, 4096); }

inline std::string_view CharactersOf(kit::Bytes bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

}  // namespace environment
