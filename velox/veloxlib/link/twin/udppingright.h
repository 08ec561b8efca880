// Who of the two front ends, A (0) and B (1), sends.
//
// Each unit says in its ping whether it sends. One that hears nothing of a sender for 10 s
// takes over. When both send, or neither does, A is the one: so two units that can hear each
// other agree after one ping.
#pragma once

#include "base/types.h"

enum PING_STATUS : DWORD {
  PING_HOST_A = 1,  // the link to that host is up
  PING_HOST_B = 2,
  PING_SENDS = 4,
  PING_MAKE_A_SEND = 0x10,
  PING_MAKE_B_SEND = 0x20,
  PING_FORCED = 0x30,
  PING_FRONT_END = 0x30000,
};

inline constexpr double kTakeOverSeconds = 10;  // of a sender's silence

// Nobody sends, as far as this unit knows.
void ForgetSendRights();
// Before this unit pings; `silent`: seconds since the other one was heard. A unit that can't
// listen knows nothing of that and claims nothing.
void ReviewSendRight(double silent, bool listens);
// What this unit's ping says; a forced switch that is pending takes effect here.
DWORD PingStatus();
// What the ping of a unit says.
void TakePing(int unit, DWORD status);
