/*
 * Turns generic data sets into values and builds such sets from numbers or texts. Writing and
 * serving share one path: an element is encoded by its type and size, then put behind a six-byte
 * header, and the finished set can be appended to an ASDU. They differ before and after the
 * encoding: a served number is first brought into range and falls back to zeros, while a write
 * passes a failed encoding on as nothing.
 */
#include "drivers/protection/buban103/values.h"

#include <cmath>

#include "drivers/protection/settingswrite.h"

namespace buban103 {
namespace {

using iec103::Value;

bool IsInteger(BYTE type) {
  return type == iec103::kUnsignedInteger || type == iec103::kInteger ||
         type == iec103::kOtherInteger;
}

bool IsKnown(BYTE type) {
  return (type >= iec103::kAscii && type <= iec103::kSinglePoint) || type == iec103::kMeasurand ||
         type == iec103::kOtherInteger;
}

// The size of a bit string counts bits, that of other types bytes: 12 bits take (12 + 7) / 8 = 2
// bytes.
BYTE BytesOf(BYTE type, BYTE size) { return type == iec103::kBitString ? (size + 7) / 8 : size; }

std::optional<Octets> Element(BYTE type, BYTE size, double value) {
  if (!IsKnown(type) || (IsInteger(type) && size != 1 && size != 2 && size != 4))
    return std::nullopt;
  if (type == iec103::kBitString)
    return iec103::Encode(iec103::kUnsignedInteger, BytesOf(type, size), value);
  return iec103::Encode(type == iec103::kUnsignedReal ? BYTE{iec103::kReal} : type, size, value);
}

// The size goes into the header as given, so for a bit string it stays in bits though the value is
// in bytes.
Octets Set(const DBINFO& entry, BYTE size, Bytes value) {
  Octets set{entry.u8Group, entry.u8ItemNo, iec103::kActualValue, entry.u8DataType, size, 1};
  Append(set, value);
  return set;
}

}  // namespace

std::optional<Value> GetOneValueOfASDU10(const iec103::DataSet& set, int index) {
  if (!IsKnown(set.type)) return std::nullopt;
  iec103::DataSet read = set;
  if (set.type == iec103::kBitString) read.type = iec103::kUnsignedInteger;
  return iec103::Decode(read, index, kDialect, {});
}

float FloatOf(const Value& value) {
  if (value.iDataType == Value::kState) return static_cast<float>(value.uValue);
  return value.number().value_or(-1);
}

std::optional<Octets> PackOneValueIntoPackage(const DBINFO& entry, const kit::ProtectValue& value) {
  constexpr BYTE kTextFormat = 3;
  if (value.type == kTextFormat) {
    if (entry.u8DataType != iec103::kAscii) return std::nullopt;
    return Set(entry, static_cast<BYTE>(value.text.size()),
               {reinterpret_cast<const BYTE*>(value.text.data()), value.text.size()});
  }
  const auto element = Element(entry.u8DataType, entry.u8DataLen,
                               protection::SettingFor(entry.u8DataType, value.value));
  if (!element) return std::nullopt;
  return Set(entry, entry.u8DataLen, *element);
}

// Two bytes give a range of 65536, so unsigned values end at 65535 and signed ones run from -32768
// to 32767. A measurand keeps 13 bits: -1 becomes 0x1FFF, the same pattern as 8191.
Octets GetOneValueIntoPackage(BYTE type, BYTE size, double value) {
  const double range = std::ldexp(1.0, 8 * std::min<int>(size, 4));
  if (type == iec103::kUnsignedInteger)
    value = std::min(std::abs(value), range - 1);
  else if (IsInteger(type))
    value = std::clamp(value, -range / 2, range / 2 - 1);
  else if (type == iec103::kMeasurand)
    value = std::clamp(SaturatedTo<int>(value), -4096, 8191) & 0x1FFF;
  // The zeros fill as many bytes as the header's size announces, so the sets behind this one stay
  // readable.
  return Element(type, size, value).value_or(Octets(BytesOf(type, size)));
}

Octets ServedSet(const DBINFO& entry, double value) {
  return Set(entry, entry.u8DataLen,
             GetOneValueIntoPackage(entry.u8DataType, entry.u8DataLen, value));
}

void Append(Octets& to, Bytes bytes) {
  for (const BYTE byte : bytes) to.push_back(byte);
}

void AppendWord(Octets& to, DWORD word) {
  to.push_back(static_cast<BYTE>(word));
  to.push_back(static_cast<BYTE>(word >> 8));
}

// The count is the byte just before the first set, so the ASDU's head must already be there.
void AppendSet(Octets& asdu, Bytes set) {
  ++asdu.at(iec103::SetWalk::kFirstSet - 1);
  Append(asdu, set);
}

// The small addition lifts floats that lie just under a limit: 0.01 is stored slightly too low and
// would give 3, but as 0.0101 it gives 2. A precision of 1 becomes 1.0001 and gives 0.
int DecimalsOf(float precision) {
  const double q = double{precision} + 0.0001;
  if (precision == 0 || q > 1) return 0;
  if (q >= 0.1 && q < 1) return 1;
  if (q >= 0.01 && q < 0.1) return 2;
  return q >= 0.001 && q < 0.01 ? 3 : 4;
}

// Only when all three are zero does 0 to 100 in steps of 1 stand in; a single nonzero one keeps
// them as they are.
std::array<float, 3> RangeOf(const GROUPDATADEF& setting) {
  const std::array range{setting.m_fMinValue, setting.m_fMaxValue, setting.m_fStepValue};
  return range == std::array<float, 3>{} ? std::array<float, 3>{0, 100, 1} : range;
}

}  // namespace buban103
