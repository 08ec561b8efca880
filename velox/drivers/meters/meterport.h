// What the ports of meters and clocks have in common: the life of their block, their part in
// keeping time, and the walk over their line of the configuration.
#pragma once

#include <chrono>
#include <new>

#include "base/daytime.h"
#include "driverkit/items.h"
#include "driverkit/watch.h"
#include "records/state.h"

namespace meters {

template <class Block>
Block* BlockOf(int commid) {
  return IsExtInfoPtr(commid) && IsVeloxPtr(commid) ? static_cast<Block*>(SioParam[commid].ExtInfo)
                                                    : nullptr;
}

template <class Block>
void DeleteBlock(int commid) {
  if (!IsPort(commid)) return;
  delete static_cast<Block*>(SioParam[commid].ExtInfo);
  SioParam[commid].ExtInfo = nullptr;
}

void TellNoBlock(int commid, int size);

// Takes the place of the port's earlier block. Null when there can be none.
template <class Block>
Block* NewBlock(int commid) {
  if (!IsVeloxPtr(commid)) return nullptr;
  DeleteBlock<Block>(commid);
  auto* block = new (std::nothrow) Block;
  if (block == nullptr) TellNoBlock(commid, sizeof(Block));
  SioParam[commid].ExtInfo = block;
  return block;
}

// Of ports that have a block.
inline bool Forwards(int commid) { return SioParam[commid].m_psVelox->PortType == PORT_FORWARDING; }
inline bool TakesTime(int commid) { return SioParam[commid].m_psVelox->CheckTime == 1; }
bool GivesTime(int commid);  // collects, and sets its devices' clocks

// Calendar arithmetic that knows no zone.
std::chrono::year_month_day DateOf(const DAY_TIME& time);
DAY_TIME Shifted(DAY_TIME time, std::chrono::minutes by);

// The items of a port's line. "end" and an empty number close it; what comes behind is absent.
class Settings {
 public:
  Settings(const char* text, int len) : items_(kit::Items::Protocol(text, len)) {}

  kit::Item text() { return over_ ? kit::Item{} : items_.next(); }
  kit::Item number();
  kit::StatusPoints statusPoints();
  void close() { over_ = true; }

 private:
  kit::Items items_;
  bool over_ = false;
};

// False, after a warning on the console, for a number of the configuration that is too high.
bool IsWithin(int commid, const char* what, int number, int most);

}  // namespace meters
