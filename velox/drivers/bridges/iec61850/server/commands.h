// Controls on their way from the server's clients to the collecting ports, and the answers back.
// A collecting port remembers one control, so it is given one at a time.
#pragma once

#include "driverkit/controls/controls.h"
#include "stacks/mms/plant.h"

namespace iec61850 {

class Commands {
 public:
  explicit Commands(int commid) : commid_(commid) {}

  // `point` is the forwarding digital point.
  void give(int point, mms::Plant::Step step, bool on, mms::Done<mms::Cause> done, double now);
  void hear(const kit::Control& answer);  // only notes it
  void tick(double now);

 private:
  struct Pending {
    int point;
    kit::Control::Phase phase;
    bool on;
    bool executeNext;
    mms::Done<mms::Cause> done;
    double since = 0;
    std::optional<bool> confirmed;
  };
  void pass(Pending pending, double now);

  int commid_;
  std::map<int, Pending> pending_;  // by collecting ports
};

}  // namespace iec61850
