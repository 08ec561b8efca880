/*
 * Builds the commands of a master as plain octets, a six-octet header followed by what the command
 * adds. Writes start in GenericWrite with a count of 0, which AddSet raises with each data set
 * that it appends. Execution instead repeats the sets of a relay's confirmation under a new
 * header.
 */
#include "stacks/iec103/asdu.h"

#include "stacks/iec103/times.h"

namespace iec103 {
namespace {

constexpr BYTE kOneObject = 0x81;
constexpr std::size_t kNgd = 7;

}  // namespace

Octets Interrogation(BYTE address, BYTE scan) {
  return {kInterrogation, kOneObject, kInterrogated, address, kGlobalFunction, 0, scan};
}

Octets ClockSync(BYTE address, const DAY_TIME& now) {
  Octets asdu{kClock, kOneObject, kTimeSync, address, kGlobalFunction, 0};
  for (const BYTE octet : SevenOctets(now)) asdu.push_back(octet);
  return asdu;
}

Octets GenericRead(BYTE address, BYTE inf, BYTE rii, BYTE group, BYTE entry, BYTE kod) {
  return {kGenericCommand, kOneObject, kRead, address, kGenericFunction, inf, rii, 1,
          group,           entry,      kod};
}

Octets GenericWrite(BYTE address, BYTE inf, BYTE rii) {
  return {kGenericData, kOneObject, kWrite, address, kGenericFunction, inf, rii, 0};
}

void AddSet(Octets& asdu, BYTE group, BYTE entry, BYTE dataType, Bytes value) {
  // The size goes into one octet, so a longer value is cut to 255.
  value = value.first(std::min<std::size_t>(value.size(), 255));
  // The count has the low six bits, so a caller must stop at kMostSets.
  ++asdu.at(kNgd);
  asdu.insert(asdu.end(),
              {group, entry, kActualValue, dataType, static_cast<BYTE>(value.size()), 1});
  asdu.insert(asdu.end(), value.begin(), value.end());
}

Octets WriteByte(BYTE address, BYTE inf, BYTE rii, BYTE group, BYTE entry, BYTE dataType,
                 BYTE value) {
  Octets asdu = GenericWrite(address, inf, rii);
  AddSet(asdu, group, entry, dataType, {&value, 1});
  return asdu;
}

Octets Execution(const Asdu& confirmation, BYTE rii) {
  Octets asdu = GenericWrite(confirmation.address(), kWriteExecute, rii);
  // Count and flag bits are copied together, to match the sets that follow.
  asdu[kNgd] = confirmation.ngd();
  const Bytes sets = confirmation.from(kNgd + 1);
  asdu.insert(asdu.end(), sets.begin(), sets.end());
  return asdu;
}

}  // namespace iec103
