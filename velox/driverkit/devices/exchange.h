// The exchange on a line, from the leaving of its request to its end. Many protocols don't say
// which request a reply answers, so a slow device's answer to an earlier one would pass for other
// registers, or for a breaker's confirmation; and the answer to this one for the next one's, for
// ever.
//
//     port.exchange.leaves(commid, command, {.device = i, ...}, now, offline);  // while wrapping
//     port.exchange.hears(commid, shown, now, [&] { Store(reply); });  // a good reply of device i
//     port.exchange.drop();                                            // the line is closed
//
// A device answers in order, or not at all. So of the requests that may still be answered, a reply
// settles the first one that it fits, and all before it. It is used when all that it fits ask for
// the same; else the reading leaves again at once.
//
// What a lost answer leaves behind ends with a rest: a device that has answered has no more to say
// when it has been quiet for three times what it takes. Its next request that would be answered
// alike holds the line until then. Controls don't wait.
#pragma once

#include <map>
#include <vector>

#include "base/functionref.h"
#include "driverkit/line/sender.h"
#include "driverkit/line/shown.h"

namespace kit {

class Exchange {
 public:
  struct Asked {
    int device = -1;       // -1: nobody
    int request = 0;       // as BroughtBy has it
    bool reads = false;    // the same points each time; they are lost when it brings them no more
    bool control = false;  // nothing but its answer ends it, and not once it was given up
    Shown shows;
    // The same for requests whose answers tell the same. 0: as the first six bytes of their frames,
    // which is where Modbus says what it reads or writes.
    std::uint64_t frame = 0;
  };

  explicit Exchange(bool anonymous = false) : anonymous_(anonymous) {}

  // `offline` is the silence that takes the device offline.
  void leaves(int commid, Command& command, const Asked& asked, double now, double offline);
  // `use` is called when the reply answers the request that left last. False: nothing has asked for
  // it, so the device reports by itself.
  bool hears(int commid, const Shown& reply, double now, FunctionRef<void()> use);
  void drop();

 private:
  // A copy of a request that may still be answered.
  struct Open {
    std::uint64_t frame = 0;  // 0: the last one, if another's answer has passed for its own
    Shown shows;
    double left = 0;
  };
  // A device, or all of a line whose replies name none.
  struct Source {
    std::vector<Open> open;  // oldest first
    double heard = 0;
    double pace = 0;        // seconds that an answer takes, the longest one lately
    bool repeated = false;  // what it answered last was a copy
  };

  Source& source() { return sources_[anonymous_ ? 0 : asked_.device]; }
  double quiet(int commid);
  double rest(int commid, double now);
  bool mayAnswer(int commid, const Shown& reply, const Open& one) const;

  bool anonymous_;
  Asked asked_;
  bool answered_ = true;
  bool rests_ = false;           // before it leaves
  double first_ = 0, left_ = 0;  // when it left, and its last copy
  double settled_ = 0;           // what left until then has had its time
  std::map<int, Source> sources_;
};

}  // namespace kit
