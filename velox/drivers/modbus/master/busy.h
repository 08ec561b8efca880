// Set points that their device was too busy to take. Whoever gave them has heard that they are
// written, so they leave again, until they are taken or out of date.
//
//     port.busy.leaves(command, isSetPoint);             // each frame
//     port.busy.answered(commid, now, saysThatItIsBusy);
//     port.busy.repeat(commid, now);                     // on every tick
#pragma once

#include <map>
#include <vector>

#include "driverkit/line/sender.h"

class BusyDevices {
 public:
  void leaves(const kit::Command& command, bool setPoint);
  void answered(int commid, double now, bool busy);
  void repeat(int commid, double now);

 private:
  struct Write {
    std::vector<BYTE> entry;  // as it was queued; empty: the frame is no set point
    int written = -1;         // its register
    int repeats = 0;
    double since = 0;  // its device has said that it is busy, or it was queued again
    unsigned connection = 0;
  };
  struct Busy {
    double since = 0, last = 0;
  };

  Write onLine_;
  std::vector<Write> refused_;
  std::vector<BYTE> again_;  // of these, the entry that is under way
  // Those that have taken none since. A device may take some and be busy for others for good.
  std::map<int, Busy> registers_;
};
