// The application layer: what both sides do with a fragment before its objects are looked at,
// and with one that leaves.
#pragma once

#include "drivers/dnp30/link/transport.h"

enum FUNCTION : BYTE {
  FUNC_CONFIRM = 0,
  FUNC_READ = 1,
  FUNC_WRITE = 2,
  FUNC_SELECT = 3,
  FUNC_OPERATE = 4,
  FUNC_DIRECT_OPERATE = 5,
  FUNC_DIRECT_OPERATE_NO_ACK = 6,
  FUNC_FREEZE = 7,
  FUNC_FREEZE_NO_ACK = 8,
  FUNC_FREEZE_CLEAR = 9,
  FUNC_FREEZE_CLEAR_NO_ACK = 10,
  FUNC_FREEZE_AT_TIME = 11,
  FUNC_FREEZE_AT_TIME_NO_ACK = 12,
  FUNC_ENABLE_UNSOLICITED = 20,
  FUNC_DISABLE_UNSOLICITED = 21,
  FUNC_ASSIGN_CLASS = 22,
  FUNC_DELAY_MEASUREMENT = 23,
  FUNC_RESPONSE = 129,
  FUNC_UNSOLICITED_RESPONSE = 130,
};

inline bool IsControl(BYTE function) {
  return function >= FUNC_SELECT && function <= FUNC_DIRECT_OPERATE_NO_ACK;
}

// The application control byte.
enum CONTROL : BYTE {
  CTRL_FIRST = 0x80,
  CTRL_LAST = 0x40,
  CTRL_CONFIRM = 0x20,   // the receiver is to confirm
  CTRL_SEQUENCE = 0x1F,  // with the bit of unsolicited responses, which count for themselves
};

void ProcessDataOfApplicationLayer(int commid, int device, kit::Bytes fragment);
