// The files of an A101 port: fault waves and daily logs, on the one storage card if there is one.
// A card is slow and a wave has megabytes, so they are written beside the loop, in their order.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "driverkit/disturbances/comtrade.h"
#include "driverkit/jobs/worker.h"

namespace a101 {

class Storage {
 public:
  ~Storage();  // writes what still waits

  // To today's file of that kind.
  void log(const char* kind, std::string text);
  // The same for an entry of a device's own log, unless it has been written before.
  void entry(int port, int device, const char* kind, std::string text);
  // As <type>$<group>$<number>_<time>, with the next number of that type, unless it is there.
  void numberedWave(int port, int device, std::string type, int group, std::string time,
                    kit::comtrade::Record record);
  // Those of old units are neither counted nor pruned.
  void namedWave(std::string stem, kit::comtrade::Record record);
  void tick();

 private:
  void post(std::function<void()> write);

  std::vector<std::function<void()>> waiting_;
  kit::Worker worker_;
};

}  // namespace a101
