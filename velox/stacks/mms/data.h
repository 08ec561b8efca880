// Values as MMS carries them. They are kept encoded everywhere: a report is then a row of copies,
// and a change is a difference of bytes.
#pragma once

#include "stacks/mms/ber.h"

namespace mms {

// The tags of Data; type descriptions have the same, but for floats.
enum Kind : Tag {
  kFailure = 0x80,  // in place of a value: a DataAccessError
  kArray = 0xA1,
  kStructure = 0xA2,
  kBoolean = 0x83,
  kBits = 0x84,
  kInteger = 0x85,
  kUnsigned = 0x86,
  kFloat = 0x87,
  kOctets = 0x89,
  kVisible = 0x8A,
  kBinaryTime = 0x8C,
  kUnicode = 0x90,
  kUtcTime = 0x91,
};

// In a mask, 1 is a bit string's first bit.
Buffer Bits(std::uint32_t mask, int count);
Buffer Bits(const std::vector<bool>& bits);
std::vector<bool> BitsOf(const Element& data);
std::uint32_t MaskOf(const Element& data);

// Of a quality's 13 bits, the first two say how valid the value is.
inline constexpr int kQualityBits = 13;
inline constexpr std::uint32_t kValidity = 3, kInvalid = 2;
// A double point or a step command, as a number: lower and higher are off and on.
inline constexpr int kPositionOff = 1, kPositionOn = 2;

Buffer Float(double value, bool wide = false);
// Booleans, integers, floats, and two bits as a number from 0 to 3.
std::optional<double> NumberOf(const Element& data);

// Times are seconds since 1970.
Buffer UtcTime(double seconds);
Buffer BinaryTime(double seconds);
std::optional<double> TimeOf(const Element& data);  // empty for a time that nobody has set

// Whether a wait is over.
inline bool HasPassed(double seconds, double since, double now) { return now - since >= seconds; }

}  // namespace mms
