// What the ports of meters and clocks have in common: their part in keeping time,
// and the walk over their line of the configuration.
#pragma once

#include <chrono>

#include "base/time/daytime.h"
#include "driverkit/devices/watch.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/items.h"
#include "records/state.h"

namespace meters {

using kit::BlockOf;
using kit::DeleteBlock;
using kit::Forwards;
using kit::NewBlock;

// Of ports that have a block.
inline bool TakesTime(int commid) { return SioParam[commid].m_psVelox->CheckTime == 1; }
bool GivesTime(int commid);  // collects, and sets its devices' clocks

// Calendar arithmetic that knows no zone.
std::chrono::year_month_day DateOf(const DAY_TIME& time);
DAY_TIME Shifted(DAY_TIME time, std::chrono::minutes by);

// The items of a port's line. "end" and an empty number close it; what comes behind is absent.
class Settings {
 public:
  Settings(int commid, const char* text, int len)
      : commid_(commid), items_(kit::Items::Protocol(text, len)) {}

  kit::Item text() { return over_ ? kit::Item{} : items_.next(); }
  kit::Item number();
  kit::StatusPoints statusPoints();
  void close() { over_ = true; }

 private:
  int commid_;
  kit::Items items_;
  bool over_ = false;
};

// False, and the log says so, for a number of the configuration that is too high.
bool IsWithin(int commid, const char* what, int number, int most);

}  // namespace meters
