// The exchange on a line, from the leaving of its request to its end. Many protocols don't say
// which request a reply answers, so a slow device's answer to an earlier one would pass for other
// registers, or for a breaker's confirmation.
//
//     if (port.exchange.rests(i, shown, now)) continue;                  // while choosing
//     port.exchange.leaves(commid, command, {.device = i, ...}, now, offline);  // while wrapping
//     port.exchange.hears(commid, shown, now, [&] { Store(reply); });  // a good reply of device i
//     port.exchange.drop();                                            // the line is closed
//
// A device has three answer times to answer. The line waits for the first. During the other two
// nothing leaves for this device that would be answered alike; its other requests, its controls and
// the other devices go on. So it is known what a late reply answers: it counts when nothing else
// was asked since. Where replies name no device, and while a device's answers take longer than one
// answer time, the line waits for all three.
//
// What stays away for longer may still come. It would pass for the answer to the next reading, that
// one's for the next one's, and so on for ever. So the first answer behind a silence isn't used:
// when nothing more has come for a while, the reading leaves again.
#pragma once

#include <bitset>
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

  // True while an earlier request may still get an answer that would pass for this one's.
  bool rests(int device, const Shown& request, double now) const;
  // `offline` is the silence that takes the device offline.
  void leaves(int commid, Command& command, const Asked& asked, double now, double offline);
  // `use` is called when the reply answers the request that left last. False: nothing has asked for
  // it, so the device reports by itself.
  bool hears(int commid, const Shown& reply, double now, FunctionRef<void()> use);
  void drop();

  // The number in the TCP header of requests: 0 until one goes unanswered. Some devices answer with
  // 0 whatever they are sent, so no number is demanded of a reply, and each is refused only once;
  // but a control's answer never, when no earlier request can have brought it.
  WORD number() const { return number_; }
  bool isOverdue(WORD number, const Shown& reply);

 private:
  static constexpr int kAnswerTimes = 3;

  // A copy of a request that may still be answered.
  struct Open {
    int device = 0;
    std::uint64_t frame = 0;
    Shown shows;
    double since = 0;
    int answers = 1;  // that may come since then, its own among them
  };
  struct Pace {
    double usual = 0;  // seconds that an answer takes
    int inVain = 0;    // readings in a row
    double late = 0;   // when an answer took longer than the answer time
    Asked last;
    bool owes = false;  // an answer to that
    Asked silent;       // an earlier one that may be answered as well; several have no frame
  };

  double longest() const { return kAnswerTimes * answerTime_; }
  bool over(const Open& one, double now) const;
  void noteSilence(Pace& pace, bool repeat);
  bool isEarlier(const Open& one) const {
    return one.device == asked_.device && one.frame != asked_.frame;
  }

  bool anonymous_;
  Asked asked_;
  bool answered_ = true;
  bool unsure_ = false;          // what comes may answer an earlier one
  bool again_ = false;           // so it leaves again
  double first_ = 0, left_ = 0;  // when it left, and its last repeat
  double answerTime_ = 0;
  std::vector<Open> open_;  // oldest first
  std::map<int, Pace> paces_;
  WORD number_ = 0;
  bool numbered_ = false;  // replies repeat it, so none passes for another
  std::bitset<0x10000> overdue_;
};

}  // namespace kit
