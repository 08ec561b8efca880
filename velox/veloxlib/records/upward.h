// What the point image and the command routing report upward: changes and events
// for the hosts, results for whoever gave a command. The links above put their
// functions in here when the process starts; an empty slot means nobody listens.
#pragma once

#include "records/events.h"

struct UPWARD_CALLS {
  // Host link. `record` is the point's own AI_DEF, DI_DEF or PI_DEF (kind 0, 1, 3).
  void (*WriteChangeData)(int commid, int point, const void* record, BYTE kind) = nullptr;
  void (*SetSoeData)(int commid, const SOE_DEF* event) = nullptr;
  void (*SetSoeData_EX)(int commid, const SOE_DEF* event) = nullptr;
  void (*SetSoaData_EX)(int commid, const SOA_DEF* event) = nullptr;
  void (*SetYkYtAckData)(int hostport, const BYTE* ack3) = nullptr;
  void (*SendWuFangDataToHost)(int hostport, const BYTE* data8) = nullptr;
  // Configuration tool: the result of a control, to the session that has given it; 0: a host has.
  void (*ToolControlResult)(int commid, int point, BYTE result, int session) = nullptr;
  // Management link: port, control number (2 bytes, little-endian), result.
  void (*mqtt_local_ykytack_publish)(const BYTE* ack4) = nullptr;
};
extern UPWARD_CALLS Upward;
