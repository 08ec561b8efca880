// What the data of a fragment is made of: one row for each group and variation, by which
// objects are read from a response and written into one.
//
//     ByteReader in(fragment);
//     ObjectHeader header;
//     while (in.left() > 0 && ReadHeader(in, header)) {
//       const ObjectType* type = TypeOf(header.group, header.variation);
//       if (!type || !ReadObjects(in, header, *type, [&](const Object& object) { ... })) break;
//     }
//
// No count or range can lead past the bytes that are there.
#pragma once

#include <cstdint>

#include "base/bytes.h"
#include "base/types.h"
#include "driverkit/line/values.h"

namespace dnp3 {

enum class Kind : BYTE {
  kState,
  kOutput,   // of a control point
  kControl,  // control relay output block
  kCounter,
  kCounterStep,  // what a counter has moved by
  kAnalog,
  kTime,
  kCommonTime,  // that the relative times of events count from
  kDelay,       // seconds
  kDelayMs,
  kIndications,
  kOther,       // known by its size alone, so that what follows it is found
  kOtherPairs,  // the same, packed with two bits each
};

// Bytes of each part, in the order in which they stand. Only a time comes before its value.
struct ObjectType {
  BYTE group;
  BYTE variation;
  Kind kind;
  BYTE flags;
  BYTE value;
  BYTE time;  // 6: milliseconds since 1970, 2: milliseconds

  constexpr int size() const { return flags + value + time; }
  constexpr bool packed() const { return size() == 0; }  // a bit for each object
};

const ObjectType* TypeOf(BYTE group, BYTE variation);  // null when it isn't spoken
bool TellsChanges(BYTE group);  // its objects come once, when something has changed

enum FLAG : BYTE {
  FLAG_ONLINE = 0x01,
  FLAG_RESTART = 0x02,
  FLAG_COMM_LOST = 0x04,
  FLAG_OVER_RANGE = 0x20,
  FLAG_STATE = 0x80
};

struct Object {
  std::uint32_t index = 0;
  BYTE flags = FLAG_ONLINE;
  DWORD value = 0;  // analog values in two's complement
  std::uint64_t time = 0;
  kit::Bytes bytes;  // as it was received

  bool online() const { return (flags & FLAG_ONLINE) != 0; }
  // The outstation has no value to tell. Being offline alone doesn't say so: some set no flags.
  bool unknown() const { return !online() && (flags & (FLAG_RESTART | FLAG_COMM_LOST)) != 0; }
  BYTE state() const { return (flags & FLAG_STATE) != 0 ? 1 : 0; }
};

enum QUALIFIER : BYTE {
  RANGE_16 = 0x01,  // start and stop
  ALL_OBJECTS = 0x06,
  COUNT_8 = 0x07,
  COUNT_16 = 0x08,
  INDEXED_16 = 0x28,  // count, and an index in front of each object
};

struct ObjectHeader {
  BYTE group = 0;
  BYTE variation = 0;
  BYTE qualifier = 0;
  bool all = false;  // no range: whatever there is
  std::uint32_t first = 0;
  std::uint64_t count = 0;
  int prefix = 0;  // bytes of the index in front of each object
};

// False when the header is cut short or its qualifier isn't spoken.
bool ReadHeader(ByteReader& in, ObjectHeader& header);

// One object behind another; states that are packed come as flags like others.
class ObjectReader {
 public:
  ObjectReader(ByteReader& in, const ObjectHeader& header, const ObjectType& type)
      : in_(in), header_(header), type_(type) {}
  bool next(Object& object);  // false behind the last one, or when one is cut short
  bool whole() const { return done_ == header_.count; }

 private:
  ByteReader& in_;
  const ObjectHeader& header_;
  const ObjectType& type_;
  std::uint64_t done_ = 0;
  BYTE states_ = 0;
};

// False when an object is cut short; those before it were used.
template <class Use>
bool ReadObjects(ByteReader& in, const ObjectHeader& header, const ObjectType& type, Use&& use) {
  ObjectReader objects(in, header, type);
  for (Object object; objects.next(object);) use(object);
  return objects.whole();
}

void PutHeader(ByteWriter& out, const ObjectType& type, QUALIFIER qualifier);
// The header of one object alone, in the form that `like` has.
void PutHeaderLike(ByteWriter& out, const ObjectHeader& like, std::uint32_t index);
void PutObject(ByteWriter& out, const ObjectType& type, const Object& object);  // not packed

}  // namespace dnp3
