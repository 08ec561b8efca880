// Talking to a port on the bench, in hex or in text.
#pragma once

#include <cstdlib>
#include <ctime>

#include "unit/drivers/site/line.h"

inline std::string NextText(PortBench& bench, int commid = 0,
                            std::chrono::milliseconds within = 3s) {
  return TextOfHex(Next(bench, commid, within));
}

inline void SetSendRight(bool held) {
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = held;
}

// The bench begins on 1 March 2024, at 16:00 there.
inline void LiveInChina() {
  setenv("TZ", "CST-8", 1);
  tzset();
}
