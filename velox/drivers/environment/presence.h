// Whether an instrument is worth asking. One that is offline rests for a number of ticks, so that
// it doesn't keep the line from its neighbours.
#pragma once

#include "base/bytes.h"
#include "base/types.h"
#include "driverkit/items.h"

namespace environment {

inline int TicksOf(double seconds) { return SaturatedTo<int>(seconds * 1000 / 30); }
inline int RestTicks(kit::Item seconds) { return TicksOf(seconds.decimal(30)); }

struct Presence {
  enum State : BYTE { kUnheard = 0, kOnline = 1, kOffline = 2 };

  State m_u8Online = kUnheard;
  int m_iRetryTimeCntOffline = 0;

  bool offline() const { return m_u8Online == kOffline; }
  void become(State state) { *this = {state}; }
  void rest(int ticks) {
    if (offline() && ++m_iRetryTimeCntOffline >= ticks) become(kUnheard);
  }
};

}  // namespace environment
