// What an ASDU of IEC 60870-5-103 brings, in the book of a relay's points (points/brought.h): a
// group that was read, all that an interrogation tells, or a report that comes again and again.
//
//     port.roll.asked(now, i, watch, group);                                 // or kAllGroups
//     const auto storing = protection::Brings(commid, device.index, asdu);   // while it is stored
#pragma once

#include "driverkit/points/brought.h"
#include "stacks/iec103/asdu.h"

namespace protection {

inline constexpr int kAllGroups = 0x100;  // of an interrogation: behind the numbers of the groups

inline kit::BroughtPoints::Storing Brings(int commid, int relay, const iec103::Asdu& asdu) {
  kit::BroughtPoints& book = kit::BroughtBy(commid, relay);
  if (asdu.type() != iec103::kGenericData) {
    // Of its states a relay may leave those out of an interrogation that aren't raised.
    const int kind = asdu.type() << 16 | asdu.fun() << 8 | asdu.inf();
    return asdu.cot() == iec103::kCyclic ? book.told(kind, asdu.from(6)) : book.changes();
  }
  switch (asdu.cot()) {
    case iec103::kCyclic:
      return book.told(asdu.firstGroup(), asdu.from(8));
    case iec103::kInterrogated:
      return book.by(kAllGroups);
    case iec103::kRead:
      return book.by(asdu.firstGroup());
    default:
      return book.changes();
  }
}

// Of what it was interrogated for. A busy relay may end that without a word.
inline bool TellsStates(const iec103::Asdu& asdu) {
  return asdu.cot() == iec103::kInterrogated &&
         (asdu.type() != iec103::kGenericData || (asdu.ngd() & 0x3F) != 0);
}

}  // namespace protection
