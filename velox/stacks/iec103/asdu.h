// The application messages of IEC 60870-5-103, without any link layer: a view of one that has
// come, and the commands that a master sends.
//
//     const iec103::Asdu asdu{bytes};
//     if (asdu.type() == iec103::kGenericData && asdu.inf() == iec103::kReadGroup) ...
//     queue(iec103::GenericRead(asdu.address(), iec103::kReadGroup, rii, group));
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/time/daytime.h"
#include "base/types.h"

namespace iec103 {

using Bytes = std::span<const BYTE>;
using Octets = std::vector<BYTE>;

enum Type : BYTE {
  kIdentification = 5,
  kClock = 6,
  kInterrogation = 7,
  kInterrogationEnd = 8,
  kGenericData = 10,
  kGenericDirectory = 11,
  kGeneralCommand = 20,
  kGenericCommand = 21,
  kRecordList = 23,
  kRecordOrder = 24,
  kRecordAcknowledgement = 25,
  kRecordReady = 26,
  kChannelReady = 27,
  kTagsReady = 28,
  kTags = 29,
  kSamples = 30,
  kTransferEnd = 31,
};

enum Cause : BYTE {
  kSpontaneous = 1,
  kCyclic = 2,
  kTimeSync = 8,
  kInterrogated = 9,
  kInterrogationOver = 10,
  kDisturbanceData = 31,
  kWrite = 40,  // from the relay: done
  kWriteRefused = 41,
  kRead = 42,  // from the relay: the valid answer
  kReadRefused = 43,
  kWriteConfirmed = 44,
};

inline constexpr BYTE kGenericFunction = 254;
inline constexpr BYTE kGlobalFunction = 255;
inline constexpr BYTE kEveryRelay = 255;

// Information numbers of the generic services.
enum Service : BYTE {
  kReadHeadings = 240,
  kReadGroup = 241,
  kReadDirectory = 243,
  kReadEntry = 244,
  kReadAllGroups = 245,
  kWriteEntry = 248,
  kWritePrepare = 249,  // with confirmation
  kWriteExecute = 250,
  kWriteAbort = 251,
};

// Kinds of description (KOD).
enum Description : BYTE {
  kActualValue = 1,
  kRange = 3,
  kPrecision = 5,
  kDimension = 9,
  kName = 10,
};

// Looks at bytes that the caller owns. What lies beyond their end reads 0.
class Asdu {
 public:
  explicit Asdu(Bytes bytes) : bytes_(bytes) {}

  Bytes bytes() const { return bytes_; }
  std::size_t size() const { return bytes_.size(); }
  BYTE operator[](std::size_t at) const { return at < size() ? bytes_[at] : 0; }
  WORD word(std::size_t at) const { return static_cast<WORD>((*this)[at] | (*this)[at + 1] << 8); }
  Bytes from(std::size_t at) const { return bytes_.subspan(std::min(at, size())); }

  BYTE type() const { return (*this)[0]; }
  BYTE vsq() const { return (*this)[1]; }
  BYTE cot() const { return (*this)[2]; }
  BYTE address() const { return (*this)[3]; }
  BYTE fun() const { return (*this)[4]; }
  BYTE inf() const { return (*this)[5]; }

  // Generic data only.
  BYTE rii() const { return (*this)[6]; }
  BYTE ngd() const { return (*this)[7]; }
  bool continues() const { return (ngd() & 0x80) != 0; }
  BYTE firstGroup() const { return (*this)[8]; }
  BYTE firstEntry() const { return (*this)[9]; }
  BYTE firstKod() const { return (*this)[10]; }

 private:
  Bytes bytes_;
};

Octets Interrogation(BYTE address, BYTE scan);
Octets ClockSync(BYTE address, const DAY_TIME& now);
Octets GenericRead(BYTE address, BYTE inf, BYTE rii, BYTE group, BYTE entry = 0,
                   BYTE kod = kActualValue);

// A write without data sets; AddSet appends an actual value and counts it in the NGD.
inline constexpr int kMostSets = 63;
Octets GenericWrite(BYTE address, BYTE inf, BYTE rii);
void AddSet(Octets& asdu, BYTE group, BYTE entry, BYTE dataType, Bytes value);
// A write of one byte to one entry: a control, the setting group, a reset.
Octets WriteByte(BYTE address, BYTE inf, BYTE rii, BYTE group, BYTE entry, BYTE dataType,
                 BYTE value);
// The execution of the data sets that a relay has confirmed.
Octets Execution(const Asdu& confirmation, BYTE rii);

}  // namespace iec103
