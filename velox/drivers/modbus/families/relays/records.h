// What the relays' disturbance records share on their way to the protection hosts: their names,
// their messages, and the hosts' commands.
#pragma once

#include <compare>
#include <string>

#include "drivers/modbus/families/relays/reply.h"

// Seconds without progress after which a transfer is given up. It moves on by one request in each
// round of the send sequence, and a round of a crowded line is long.
inline constexpr double kRecordPatience = 300;
// While a relay is busy for the next step of a transfer it tells no events. Whether it has been for
// too long. `moved`: when the transfer got on last; `since`: when the relay was busy first.
bool IsBusyForLong(double moved, double& since);

// When a relay made a record, which is all that it knows it by.
struct RECORDTIME {
  WORD year = 0;  // as the relay counts them
  BYTE month = 0, day = 0, hour = 0, minute = 0;
  WORD milliseconds = 0;  // of the minute

  static RECORDTIME At(const RelayReply& reply, std::size_t at);  // eight bytes
  static RECORDTIME Of(const DAY_TIME& time);
  auto operator<=>(const RECORDTIME&) const = default;
};

// "0201$00240315_103030250": port (the first line of a pair), device and time.
std::string RecordName(int commid, int device, const RECORDTIME& time, int yearDigits);

// For every host, under the group and the CPU that were named last.
struct RecordMessage : kit::ProtectMessage {
  RecordMessage(int commid, const MODBUSDEVDEF& relay);
};

// A host wants the list, or the record of a name.
struct RECORDORDER {
  explicit RECORDORDER(const kit::ProtectCommand& command);

  enum { kNothing, kList, kRecord } wants = kNothing;
  std::string name;
};
bool AskRecordList(int commid, MODBUSPORTPARAM& port, int device);
// The reply is what the host's command waited for, if one did: its data follow by themselves.
void RecordOrderMet(int commid, MODBUSPORTPARAM& port, int device);
