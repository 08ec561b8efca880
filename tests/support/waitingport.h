// A forwarding port that waits to hear how its controls ended, as the IEC 61850 server does.
//
//     PortBench bench{{device, WaitingPort()}};
//     Order(0, true);  // closes what digital point 0 of port 0 shows
//     ...
//     EXPECT_EQ(Told(), "0+");
#pragma once

#include <gtest/gtest.h>

#include <utility>

#include "route/bysource.h"
#include "support/portbench.h"

inline std::string toldToWaitingPort;

// Port 1 of its bench.
inline BenchPort WaitingPort() {
  static const FUNCTION_CALL kRow{.YkYtProcess = [](int, unsigned char* message, int) {
    toldToWaitingPort += std::to_string(message[4]) + ((message[9] & 0x7F) <= 2 ? "+" : "-");
  }};
  toldToWaitingPort.clear();
  return {.protocol = "bypass", .forwarding = true, .driver = &kRow};
}

inline void Order(int point, bool close, int step = 2) {
  EXPECT_EQ(ControlSourcePoint(0, point, close, step, {1, point}), SendResult::kSent);
}

// Since the last call: "2+" for point 2 done, "2-" for refused.
inline std::string Told() { return std::exchange(toldToWaitingPort, {}); }
