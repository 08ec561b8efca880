/*
 * Takes generic data apart into sets, elements and typed values, and packs single numbers into
 * elements for the way back. A walk hands out a set after checking that all of it is there, and
 * has by then fitted its count and size to the dialect, so decoding needs the same dialect. Values
 * asks Decode for one index after another, and each call starts a fresh reader at its own element,
 * so what one element leaves unread can't shift the next. Encode shares no state with the walk: it
 * picks the form by type and yields nothing if the number doesn't fit.
 */
#include "stacks/iec103/generic.h"

#include <cmath>
#include <cstdio>

namespace iec103 {
namespace {

// The cut counts bytes, not characters, so it may fall inside a character of several bytes.
constexpr std::size_t kLongestText = 127;

Value Unsigned(DWORD number) { return {.iDataType = Value::kUnsigned, .uValue = number}; }
Value Signed(int number) { return {.iDataType = Value::kSigned, .iValue = number}; }
Value Float(float number) { return {.iDataType = Value::kFloat, .fValue = number}; }
Value State(DWORD state, int bits) {
  return {.iDataType = Value::kState, .uValue = state, .iBinaryNum = bits};
}

// Ends before the first zero byte, or at the cut when there is none, so padding behind a short
// text is dropped.
Value Text(Bytes bytes) {
  bytes = bytes.first(std::min(bytes.size(), kLongestText));
  return {.iDataType = Value::kText,
          .szValue = std::string(bytes.begin(), std::ranges::find(bytes, 0))};
}

// Of more than four bytes the low ones count.
DWORD Whole(ByteReader& in, BYTE size) {
  // Bytes beyond the fourth stay unread, which does no harm because Decode finds the next element
  // by its index.
  return static_cast<DWORD>(in.number(std::min<std::size_t>(size, 4), false));
}

int Integer(ByteReader& in, const DataSet& set, const Dialect& dialect) {
  const DWORD number = Whole(in, set.size);
  const bool narrow = set.size == 1 || set.size == 3;
  // Two bytes always carry a sign, one and three only if the dialect says so, and an enumeration
  // of one or three never does. Four bytes need no extension, as they fill the int.
  const bool extend =
      set.size == 2 || (narrow && dialect.everyWidthSigned && set.type != kEnumeration);
  // Moving the sign bit to the top and back copies it into the free bits: one byte 0xFE goes up by
  // 24 bits to 0xFE000000 and comes back as -2.
  const int unused = extend ? 32 - 8 * set.size : 0;
  return static_cast<int>(number << unused) >> unused;
}

// Only the standard's form has quality bits: overflow, error and a spare one.
Value MeasurandOf(WORD word, Measurand form) {
  constexpr WORD kError = 2;
  if (form == Measurand::kLow13Bits) return Signed(word & 0x1FFF);
  if (form == Measurand::kSignMagnitude)
    return Signed(word & 0x1000 ? -(word & 0x0FFF) : word & 0x0FFF);
  // The signed shift drops the quality bits and keeps the sign: 0xFFFA gives -1, and its bit of
  // value 2 sets the error.
  Value value = Signed(static_cast<std::int16_t>(word) >> 3);
  value.error = (word & kError) != 0;
  return value;
}

// Converting a double beyond the range of float is undefined, so such numbers become infinities
// first. NaN fails the comparison and passes through the cast.
float Narrowed(double number) {
  constexpr float kInfinite = std::numeric_limits<float>::infinity();
  if (std::abs(number) > std::numeric_limits<float>::max())
    return number < 0 ? -kInfinite : kInfinite;
  return static_cast<float>(number);
}

// A fault report of several parts; the second may be the distance to the fault.
std::string FaultDistance(Bytes element, Value& event) {
  constexpr std::size_t kDistance = 13;
  if (element.size() < kDistance + 4 || element[0] <= 1 || element[kDistance] != 2) return {};
  event.fValue = ByteReader{element.subspan(kDistance)}.f32le();
  char text[96];
  std::snprintf(text, sizeof text, "(短路位置=%1.2fKm)", double{event.fValue});
  return text;
}

// The reads follow the order of the octets: the state, then the relative time and fault number if
// the type has them, then the time tag. A structure keeps its whole state octet, the others just
// the two bits of a double point.
Value Event(ByteReader& in, Bytes element, BYTE type, const DAY_TIME& now) {
  Value event{.iDataType = Value::kEvent, .dated = type == kDateTagged};
  if (type == kStructure) {
    in.skip(4);
    event.uValue = in.u8();
    event.szValue = FaultDistance(element, event);
  } else {
    event.uValue = in.u8() & 3;
  }
  if (type == kRelativeTimeTagged) {
    const int relative = in.u16le();
    const int fault = in.u16le();
    char text[64];
    std::snprintf(text, sizeof text, "(相对时间=%dms, 故障序号=%d)", relative, fault);
    event.szValue = text;
  }
  // Must come before the tag is read: it looks ahead on a copy of the reader, which leaves `in` at
  // the start of the tag.
  event.doubted = IsDoubted(in);
  event.systime = event.dated ? ReadDateAndTime(in) : Dated(ReadTimeOfDay(in), now);
  return event;
}

std::optional<Value> Read(ByteReader& in, Bytes element, const DataSet& set, const Dialect& dialect,
                          const DAY_TIME& now) {
  // These three types are private ones, and a dialect has one of them. The other two are refused
  // here, although the switch below could read them.
  const bool own = set.type == kStructure || set.type == kOtherInteger || set.type == kDateTagged;
  if (own && set.type != dialect.ownType) return std::nullopt;
  switch (set.type) {
    case kNoData:
      return Value{};
    case kAscii:
    case kBitString:
      return Text(in.bytes(set.size));
    case kUnsignedInteger:
      return Unsigned(Whole(in, set.size));
    case kInteger:
    case kEnumeration:
    case kOtherInteger:
      return Signed(Integer(in, set, dialect));
    case kUnsignedReal:
      return Float(std::abs(in.f32le()));
    case kReal:
    case kShortReal:
      return Float(in.f32le());
    case kLongReal:
      return Float(Narrowed(in.f64le()));
    case kDoublePoint:
      return State(in.u8() & 3, 2);
    case kSinglePoint:
      return State(in.u8() & 1, 1);
    case kMeasurand:
      return MeasurandOf(in.u16le(), dialect.measurand);
    case kTimeTagged:
    case kRelativeTimeTagged:
    case kStructure:
    case kDateTagged:
      return Event(in, element, set.type, now);
    default:
      return std::nullopt;
  }
}

// Writes the whole part of `value` when it lies from `least` to below `beyond`.
bool PutWhole(ByteWriter& out, std::size_t width, double value, double least, double beyond) {
  // The fraction goes before the range is tested, so -0.5 still counts as 0 for an unsigned type.
  // The test must precede the cast, which is undefined for numbers that int64 can't hold.
  const double whole = std::trunc(value);
  if (width == 0 || whole < least || whole >= beyond) return false;
  const auto bits = static_cast<std::uint64_t>(static_cast<std::int64_t>(whole));
  out.number(bits, std::min<std::size_t>(width, 8), false);
  return true;
}

bool PutMeasurand(ByteWriter& out, double value, Measurand form) {
  const bool signs = form == Measurand::kSignMagnitude;
  // The bounds are open because the cast below cuts towards zero: -4096.5 becomes -4096 and still
  // fits, -4097 doesn't.
  if (value <= (signs ? -0x1000 : -0x1001) || value >= (signs ? 0x1000 : 0x2000)) return false;
  // With a separate sign, -5 becomes 0x1000 + 5 = 0x1005, which MeasurandOf reads back as -5 in
  // the same form.
  const int whole = static_cast<int>(value);
  return out.u16le((signs && whole < 0 ? 0x1000 - whole : whole) & 0x1FFF).ok();
}

bool Write(ByteWriter& out, BYTE type, BYTE size, double value, Measurand measurand) {
  // Sizes above four count as four. For two bytes the range is 65536, so the signed types below
  // take -32768 to 65535.
  const double range = std::ldexp(1.0, 8 * std::min<int>(size, 4));
  switch (type) {
    case kUnsignedInteger:
      return PutWhole(out, size, value, 0, range);
    // Some relays mean these without a sign, so the upper half is theirs to judge.
    case kInteger:
    case kEnumeration:
    case kOtherInteger:
      return PutWhole(out, size, value, -range / 2, range);
    case kUnsignedReal:
      return value >= 0 && out.f32le(static_cast<float>(std::abs(value))).ok();
    case kReal:
    case kShortReal:
      return out.f32le(static_cast<float>(value)).ok();
    case kLongReal:
      return out.f64le(value).ok();
    case kDoublePoint:
      // Off and on are 1 and 2 in a double point, hence the shift by one. The bounds keep out 0
      // and 3, which are neither.
      return PutWhole(out, 1, value + 1, 1, 3);
    case kSinglePoint:
      return PutWhole(out, 1, value, 0, 2);
    case kMeasurand:
      return PutMeasurand(out, value, measurand);
    default:
      return false;
  }
}

}  // namespace

// A cut is final: later calls return false at once, as the start of a following set can't be
// known.
bool SetWalk::next(DataSet& set) {
  if (cut_ != kWhole || given_ >= sets()) return false;
  ByteReader head{asdu_.from(end())};
  // Braces evaluate their entries from left to right, so the order of the fields is the order of
  // the octets. The set is overwritten even when the head turns out to be short.
  set = {.group = head.u8(),
         .entry = head.u8(),
         .kod = head.u8(),
         .type = head.u8(),
         .size = head.u8(),
         .number = head.u8() & dialect_.numberMask,
         .offset = offset_};
  if (!head.ok()) {
    cut_ = kInHead;
    return false;
  }
  if (dialect_.noneIsOne) set.number = std::max(set.number, 1);
  // Has to happen before the length is worked out: 12 bits become (12 + 7) / 8 = 2 bytes.
  if (dialect_.bitsCounted && set.type == kBitString) set.size = (set.size + 7) / 8;
  const bool packed = dialect_.shortGroup34 && set.group == 34 && asdu_.firstGroup() == 24;
  const std::size_t data = static_cast<std::size_t>(set.number) * (packed ? 1 : set.size);
  set.length = kSetHead + data;
  if (data > head.left()) {
    cut_ = kInData;
    return false;
  }
  set.data = asdu_.from(end() + kSetHead);
  // Moves on only past a complete set, so after a cut end() still tells where the last good one
  // stopped. The data above had to be taken from the old offset.
  offset_ += set.length;
  ++given_;
  return true;
}

std::optional<float> Value::number() const {
  // A float is exact for whole numbers up to 16777216; larger ones may be rounded.
  if (iDataType == kUnsigned) return static_cast<float>(uValue);
  if (iDataType == kSigned) return static_cast<float>(iValue);
  if (iDataType == kFloat) return fValue;
  return std::nullopt;
}

std::optional<Value> Decode(const DataSet& set, int index, const Dialect& dialect,
                            const DAY_TIME& now) {
  if (index < 0 || index >= set.number) return std::nullopt;
  // Reaches to the end of the ASDU, not of the element. The type decides how many bytes are read,
  // the size where the next element starts.
  const Bytes element = Asdu{set.data}.from(static_cast<std::size_t>(index) * set.size);
  ByteReader in{element};
  std::optional<Value> value = Read(in, element, set, dialect, now);
  if (!value || !in.ok()) return std::nullopt;
  value->index = index;
  return value;
}

std::vector<Value> Values(const DataSet& set, const Dialect& dialect, const DAY_TIME& now,
                          const std::optional<Silence>& news) {
  std::vector<Value> values;
  // The count of values so far is the next index, so the loop stops at the set's number or at the
  // first failure, and no gap can arise.
  while (auto value = Decode(set, static_cast<int>(values.size()), dialect, now)) {
    if (news && value->doubted) value->systime = Undoubted(value->systime, now, *news);
    values.push_back(std::move(*value));
  }
  return values;
}

std::optional<Octets> Encode(BYTE type, BYTE size, double value, Measurand measurand) {
  Octets element(size);
  ByteWriter out{element};
  // The test for finite numbers comes first because NaN would slip through the range checks, where
  // each comparison with it is false.
  if (!std::isfinite(value) || !Write(out, type, size, value, measurand) || !out.ok())
    return std::nullopt;
  return element;
}

}  // namespace iec103
