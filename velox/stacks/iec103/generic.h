// Generic data (ASDU 10): the walk over its data sets, and their values in both directions.
// Where relay families read the standard differently, a Dialect says how.
//
//     iec103::SetWalk walk{asdu, dialect};
//     for (iec103::DataSet set; walk.next(set);)
//       for (const iec103::Value& value : iec103::Values(set, dialect, now))
//         use(set.group, set.entry + value.index, value);
//     if (walk.cut() != iec103::SetWalk::kWhole) complain();
#pragma once

#include <optional>
#include <string>

#include "stacks/iec103/asdu.h"
#include "stacks/iec103/times.h"

namespace iec103 {

// Data types of the generic data description (GDD).
enum DataType : BYTE {
  kNoData = 0,
  kAscii = 1,
  kBitString = 2,
  kUnsignedInteger = 3,
  kInteger = 4,
  kUnsignedReal = 5,
  kReal = 6,
  kShortReal = 7,
  kLongReal = 8,
  kDoublePoint = 9,
  kSinglePoint = 10,
  kMeasurand = 12,
  kTimeTagged = 18,
  kRelativeTimeTagged = 19,
  kStructure = 23,
  kEnumeration = 24,
  kOtherInteger = 36,
  kDateTagged = 203,
};

enum class Measurand : BYTE {
  kStandard,       // two's complement above three quality bits
  kLow13Bits,      // never negative
  kSignMagnitude,  // 12 bits, and the sign above them
};

struct Dialect {
  BYTE setsMask = 0x3F;          // the bits of the NGD that count the sets
  BYTE numberMask = 0x7F;        // the bits of a set's number that count its elements
  bool noneIsOne = false;        // a number of 0 stands for one element
  bool shortGroup34 = false;     // behind a first set of group 24 its elements take one byte each
  bool bitsCounted = false;      // the size of a bit string counts bits
  bool everyWidthSigned = true;  // false: integers of one and of three bytes have no sign
  Measurand measurand = Measurand::kStandard;
  // The one private type that the family has: kStructure, kOtherInteger or kDateTagged.
  BYTE ownType = kDateTagged;
};

struct DataSet {
  BYTE group = 0;
  BYTE entry = 0;
  BYTE kod = 0;
  BYTE type = 0;
  BYTE size = 0;           // bytes from one element to the next
  int number = 0;          // elements
  std::size_t offset = 0;  // the lengths of the sets before it
  std::size_t length = 0;  // its head included
  Bytes data;              // from its first element to the end of the ASDU
};

class SetWalk {
 public:
  enum Cut { kWhole, kInHead, kInData };
  static constexpr std::size_t kFirstSet = 8;
  static constexpr std::size_t kSetHead = 6;

  SetWalk(const Asdu& asdu, const Dialect& dialect) : asdu_(asdu), dialect_(dialect) {}

  // False behind the last set, and at one that isn't all there. Of one that is cut in its data,
  // `set` has the head and the length.
  bool next(DataSet& set);
  Cut cut() const { return cut_; }
  int sets() const { return asdu_.ngd() & dialect_.setsMask; }  // as announced
  std::size_t end() const { return kFirstSet + offset_; }       // of the sets given so far

 private:
  Asdu asdu_;
  Dialect dialect_;
  std::size_t offset_ = 0;
  int given_ = 0;
  Cut cut_ = kWhole;
};

struct Value {
  enum Kind { kNone, kUnsigned, kSigned, kFloat, kText, kState, kEvent };

  Kind iDataType = kNone;
  DWORD uValue = 0;  // also the state of kState, and the double point of kEvent
  int iValue = 0;
  float fValue = 0;
  std::string szValue;  // a text in the relay's bytes; an event's remark in UTF-8
  DAY_TIME systime{};
  bool dated = false;    // by the relay; else the receiver has supplied the day
  bool doubted = false;  // the relay says that the time is invalid
  int iBinaryNum = 0;    // kState: 1 single point, 2 double point
  int index = 0;         // in its set
  bool error = false;    // of a measurand that says so

  std::optional<float> number() const;  // of the three numeric kinds
  bool on() const { return iBinaryNum == 1 ? uValue != 0 : (uValue & 3) == 2; }
  // Of a state: false for a double point that is neither off nor on, in mid-travel or faulty.
  bool known() const { return iBinaryNum == 1 || (uValue & 3) == 1 || (uValue & 3) == 2; }
};

// Nothing for a type that the dialect doesn't have, or an element that passes the ASDU's end.
// `now` is local time and dates the tags.
std::optional<Value> Decode(const DataSet& set, int index, const Dialect& dialect,
                            const DAY_TIME& now);
// The elements up to the first that doesn't decode. `news`: the relay tells them by itself, so what
// has a time that it doubts may have happened now, or in its last silence.
std::vector<Value> Values(const DataSet& set, const Dialect& dialect, const DAY_TIME& now,
                          const std::optional<Silence>& news = std::nullopt);

// A number as an element of `size` bytes. Integers lose their fraction; points take 0 for off
// and 1 for on. Nothing when the type holds no numbers, or not this one.
std::optional<Octets> Encode(BYTE type, BYTE size, double value,
                             Measurand measurand = Measurand::kLow13Bits);

}  // namespace iec103
