/*
 * Turns the object part of a DNP3 fragment into plain structs and back, driven by a table that
 * gives the size of each part of an object. TypeOf finds the row, ReadHeader works out how many
 * objects follow and how they are numbered, and ObjectReader takes them one at a time. Headers and
 * objects share one ByteReader, so the objects of a header must be read to the end before the next
 * header is. The Put functions write the same layout in the same order.
 */
#include "drivers/dnp30/objects.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace dnp3 {
namespace {

using enum Kind;

// Sorted by group and variation.
constexpr ObjectType kTypes[] = {
    {1, 1, kState, 0, 0, 0},         {1, 2, kState, 1, 0, 0},
    {2, 1, kState, 1, 0, 0},         {2, 2, kState, 1, 0, 6},
    {2, 3, kState, 1, 0, 2},

    {3, 1, kOtherPairs, 0, 0, 0},    {3, 2, kOther, 1, 0, 0},
    {4, 1, kOther, 1, 0, 0},         {4, 2, kOther, 1, 0, 6},
    {4, 3, kOther, 1, 0, 2},

    {10, 1, kOutput, 0, 0, 0},       {10, 2, kOutput, 1, 0, 0},
    {11, 1, kOther, 1, 0, 0},        {11, 2, kOther, 1, 0, 6},
    {12, 1, kControl, 0, 11, 0},     {12, 2, kControl, 0, 11, 0},
    {13, 1, kOther, 1, 0, 0},        {13, 2, kOther, 1, 0, 6},

    {20, 1, kCounter, 1, 4, 0},      {20, 2, kCounter, 1, 2, 0},
    {20, 3, kCounterStep, 1, 4, 0},  {20, 4, kCounterStep, 1, 2, 0},
    {20, 5, kCounter, 0, 4, 0},      {20, 6, kCounter, 0, 2, 0},
    {20, 7, kCounterStep, 0, 4, 0},  {20, 8, kCounterStep, 0, 2, 0},

    {21, 1, kCounter, 1, 4, 0},      {21, 2, kCounter, 1, 2, 0},
    {21, 3, kCounterStep, 1, 4, 0},  {21, 4, kCounterStep, 1, 2, 0},
    {21, 5, kCounter, 1, 4, 6},      {21, 6, kCounter, 1, 2, 6},
    {21, 7, kCounterStep, 1, 4, 6},  {21, 8, kCounterStep, 1, 2, 6},
    {21, 9, kCounter, 0, 4, 0},      {21, 10, kCounter, 0, 2, 0},
    {21, 11, kCounterStep, 0, 4, 0}, {21, 12, kCounterStep, 0, 2, 0},

    {22, 1, kCounter, 1, 4, 0},      {22, 2, kCounter, 1, 2, 0},
    {22, 3, kCounterStep, 1, 4, 0},  {22, 4, kCounterStep, 1, 2, 0},
    {22, 5, kCounter, 1, 4, 6},      {22, 6, kCounter, 1, 2, 6},
    {22, 7, kCounterStep, 1, 4, 6},  {22, 8, kCounterStep, 1, 2, 6},

    {23, 1, kCounter, 1, 4, 0},      {23, 2, kCounter, 1, 2, 0},
    {23, 3, kCounterStep, 1, 4, 0},  {23, 4, kCounterStep, 1, 2, 0},
    {23, 5, kCounter, 1, 4, 6},      {23, 6, kCounter, 1, 2, 6},
    {23, 7, kCounterStep, 1, 4, 6},  {23, 8, kCounterStep, 1, 2, 6},

    {30, 1, kAnalog, 1, 4, 0},       {30, 2, kAnalog, 1, 2, 0},
    {30, 3, kAnalog, 0, 4, 0},       {30, 4, kAnalog, 0, 2, 0},
    {30, 5, kOther, 1, 4, 0},        {30, 6, kOther, 1, 8, 0},

    {31, 1, kOther, 1, 4, 0},        {31, 2, kOther, 1, 2, 0},
    {31, 3, kOther, 1, 4, 6},        {31, 4, kOther, 1, 2, 6},
    {31, 5, kOther, 0, 4, 0},        {31, 6, kOther, 0, 2, 0},
    {31, 7, kOther, 1, 4, 0},        {31, 8, kOther, 1, 8, 0},

    {32, 1, kAnalog, 1, 4, 0},       {32, 2, kAnalog, 1, 2, 0},
    {32, 3, kAnalog, 1, 4, 6},       {32, 4, kAnalog, 1, 2, 6},
    {32, 5, kOther, 1, 4, 0},        {32, 6, kOther, 1, 8, 0},
    {32, 7, kOther, 1, 4, 6},        {32, 8, kOther, 1, 8, 6},

    {33, 1, kOther, 1, 4, 0},        {33, 2, kOther, 1, 2, 0},
    {33, 3, kOther, 1, 4, 6},        {33, 4, kOther, 1, 2, 6},
    {33, 5, kOther, 1, 4, 0},        {33, 6, kOther, 1, 8, 0},
    {33, 7, kOther, 1, 4, 6},        {33, 8, kOther, 1, 8, 6},

    {40, 1, kOther, 1, 4, 0},        {40, 2, kOther, 1, 2, 0},
    {40, 3, kOther, 1, 4, 0},        {40, 4, kOther, 1, 8, 0},

    {42, 1, kOther, 1, 4, 0},        {42, 2, kOther, 1, 2, 0},
    {42, 3, kOther, 1, 4, 6},        {42, 4, kOther, 1, 2, 6},
    {42, 5, kOther, 1, 4, 0},        {42, 6, kOther, 1, 8, 0},
    {42, 7, kOther, 1, 4, 6},        {42, 8, kOther, 1, 8, 6},

    {43, 1, kOther, 1, 4, 0},        {43, 2, kOther, 1, 2, 0},
    {43, 3, kOther, 1, 4, 6},        {43, 4, kOther, 1, 2, 6},
    {43, 5, kOther, 1, 4, 0},        {43, 6, kOther, 1, 8, 0},
    {43, 7, kOther, 1, 4, 6},        {43, 8, kOther, 1, 8, 6},

    {50, 1, kTime, 0, 0, 6},         {50, 2, kTime, 0, 4, 6},
    {51, 1, kCommonTime, 0, 0, 6},   {51, 2, kCommonTime, 0, 0, 6},
    {52, 1, kDelay, 0, 2, 0},        {52, 2, kDelayMs, 0, 2, 0},
    {80, 1, kIndications, 0, 0, 0},
};

// Strings, whose variation is their size, and their events.
constexpr BYTE kFirstString = 110;
constexpr BYTE kLastString = 113;
// One row for each possible size, so that TypeOf can hand out a lasting pointer here as it does
// for kTypes. The rows all carry group 110; which of the four groups was received stands only in
// the ObjectHeader.
constexpr auto kStrings = [] {
  std::array<ObjectType, 256> types{};
  for (int size = 0; size < 256; ++size)
    types[size] = {kFirstString, static_cast<BYTE>(size), kOther, 0, static_cast<BYTE>(size), 0};
  return types;
}();

// The group fills the high byte, so rows sort by group first: {20, 5} gives 20 * 256 + 5 = 5125.
constexpr int KeyOf(const ObjectType& type) { return type.group << 8 | type.variation; }
// TypeOf searches by halves and would miss rows that are out of order, so a misplaced one stops
// the build.
static_assert(std::ranges::is_sorted(kTypes, {}, KeyOf));

// By the qualifier's low four bits: how many range fields, and their width.
struct RANGE_FORM {
  // 2: first and last index, 1: a count, 0: nothing follows.
  BYTE fields;
  BYTE width;
};
// Entries 10 and 12 to 15 are zero like entry 6, but ReadHeader accepts no range only for
// ALL_OBJECTS and refuses the others.
constexpr RANGE_FORM kRangeForms[16] = {{2, 1}, {2, 2}, {2, 4}, {2, 1}, {2, 2}, {2, 4},
                                        {0, 0}, {1, 1}, {1, 2}, {1, 4}, {},     {1, 1}};
// By its next three: the width of the index in front of an object.
constexpr int kPrefixes[8] = {0, 1, 2, 4, 1, 2, 4, -1};

}  // namespace

const ObjectType* TypeOf(BYTE group, BYTE variation) {
  if (group >= kFirstString && group <= kLastString && variation > 0) return &kStrings[variation];
  // The search stops at the first row that isn't smaller, which may be another type: {20, 9} lands
  // on {21, 1}. Hence the comparison of both fields behind it.
  const auto* type = std::ranges::lower_bound(kTypes, group << 8 | variation, {}, KeyOf);
  return type != std::end(kTypes) && type->group == group && type->variation == variation ? type
                                                                                          : nullptr;
}

bool TellsChanges(BYTE group) {
  // Must stay in ascending order for the binary search.
  constexpr BYTE kEvents[] = {2, 4, 11, 13, 22, 23, 32, 33, 42, 43};
  return std::ranges::binary_search(kEvents, group);
}

bool ReadHeader(ByteReader& in, ObjectHeader& header) {
  // Callers reuse one header in a loop, and a count or first index of the previous one must not
  // remain.
  header = {};
  header.group = in.u8();
  header.variation = in.u8();
  header.qualifier = in.u8();
  const RANGE_FORM form = kRangeForms[header.qualifier & 15];
  // The count stays 0 here, so ReadObjects reads nothing and still reports success.
  header.all = (header.qualifier & 15) == ALL_OBJECTS;
  header.prefix = kPrefixes[header.qualifier >> 4 & 7];
  if (header.prefix < 0 || (form.fields == 0 && !header.all)) return false;
  if (form.fields == 2) {
    header.first = static_cast<std::uint32_t>(in.number(form.width, false));
    const std::uint64_t last = in.number(form.width, false);
    // A reversed range would wrap around in the subtraction below and give an enormous count.
    if (last < header.first) return false;
    // Both ends belong to the range: 3 to 7 is 5 objects. In 64 bits even 0 to 0xFFFFFFFF can be
    // counted.
    header.count = last - header.first + 1;
  } else if (form.fields == 1) {
    header.count = in.number(form.width, false);
  }
  return in.ok();
}

bool ObjectReader::next(Object& object) {
  if (done_ == header_.count) return false;
  object = {};
  // Without a prefix, objects are numbered on from the first index, or from 0 when the header has
  // only a count.
  object.index = header_.prefix != 0 ? static_cast<std::uint32_t>(in_.number(header_.prefix, false))
                                     : static_cast<std::uint32_t>(header_.first + done_);
  if (type_.packed()) {
    const unsigned inByte = type_.kind == kOtherPairs ? 4 : 8;
    // Bits are counted from the first object, not from its index: in the range 8 to 17, index 8 is
    // bit 0 of the first byte, and index 16 begins the second. With a prefix, each object has a
    // byte to itself.
    const int bit = header_.prefix != 0 ? 0 : static_cast<int>(done_ % inByte);
    // Kept in the reader, since the following calls take their bits from the same byte.
    if (bit == 0) states_ = in_.u8();
    const bool on = header_.prefix != 0 ? states_ != 0 : (states_ >> bit & 1) != 0;
    if (on) object.flags |= FLAG_STATE;
  } else {
    // Taken whole, so the next object is found even when some parts aren't decoded.
    object.bytes = in_.bytes(type_.size());
    ByteReader parts(object.bytes);
    if (type_.flags != 0) object.flags = parts.u8();
    if (type_.kind == kTime) object.time = parts.number(type_.time, false);
    // Wider ones, such as control blocks and doubles, don't fit a DWORD and are left to the caller
    // in `bytes`.
    if (type_.value <= 4) object.value = static_cast<DWORD>(parts.number(type_.value, false));
    if (type_.kind != kTime) object.time = parts.number(type_.time, false);
    // Extends the sign: 0xFFFE becomes 0xFFFFFFFE, which is -2 in both widths.
    if (type_.kind == kAnalog && type_.value == 2)
      object.value = static_cast<DWORD>(static_cast<std::int16_t>(object.value));
  }
  // Checked before counting, so that whole() stays false for an object that was cut short.
  if (!in_.ok()) return false;
  ++done_;
  return true;
}

// Writes three bytes only; the caller adds the range or count that the qualifier calls for.
void PutHeader(ByteWriter& out, const ObjectType& type, QUALIFIER qualifier) {
  out.u8(type.group).u8(type.variation).u8(qualifier);
}

// Needs a header that ReadHeader has accepted, as a refused one may have a prefix of -1. For index
// 5, qualifier 0x28 gives a count of 1 and then the index 5, while 0x00 gives the range 5 to 5.
// The object itself is to follow.
void PutHeaderLike(ByteWriter& out, const ObjectHeader& like, std::uint32_t index) {
  const RANGE_FORM form = kRangeForms[like.qualifier & 15];
  out.u8(like.group).u8(like.variation).u8(like.qualifier);
  if (form.fields == 2) out.number(index, form.width, false).number(index, form.width, false);
  if (form.fields == 1) out.number(1, form.width, false);
  out.number(index, like.prefix, false);
}

// Mirrors the order in which ObjectReader::next takes the parts. {2, 2} becomes one byte of flags
// and six of time.
void PutObject(ByteWriter& out, const ObjectType& type, const Object& object) {
  if (type.flags != 0) out.u8(object.flags);
  if (type.kind == kTime) out.number(object.time, type.time, false);
  out.number(object.value, type.value, false);
  if (type.kind != kTime) out.number(object.time, type.time, false);
}

}  // namespace dnp3
