// The five kinds of points as rows of one table, so that reading, writing and marking
// are written once. The records are packed and shared with loaded libraries; their
// members are therefore described by offset and width and copied, never referred to.
#pragma once

#include <cstddef>
#include <cstring>
#include <span>

#include "base/types.h"
#include "records/ports.h"

template <class T>
T LoadAt(const void* record, std::size_t at) {
  T value;
  std::memcpy(&value, static_cast<const BYTE*>(record) + at, sizeof value);
  return value;
}
template <class T>
void StoreAt(void* record, std::size_t at, T value) {
  std::memcpy(static_cast<BYTE*>(record) + at, &value, sizeof value);
}

struct MEMBER {
  WORD at;
  WORD width;
};
#define MEMBER_OF(record, member) \
  MEMBER { offsetof(record, member), sizeof(record::member) }

// What an attribute does to one member of a record.
enum FIELD_USE : BYTE {
  kRead = 1,
  kWrite = 2,
  kWriteQuietly = 4,  // written, and the caller is told 0 all the same
  kRaise = 8,         // a write of the attribute turns the member to 1
};

struct POINT_FIELD {
  BYTE attr;
  MEMBER member;
  BYTE text;  // at most so many characters; 0: not a text
  BYTE use;
};

// From a forwarding record into the collecting layout, which every reader asks in.
struct PROV_FIELD {
  BYTE attr;
  MEMBER from;  // no width: the attribute is served, and there is nothing to copy
  MEMBER to;
  BYTE text;
  bool inAll;  // PNT_ALL copies it too
};

struct POINT_KIND {
  PNT_KIND kind;
  // In the port's protocol block.
  WORD countAt;
  WORD tableAt;
  WORD changeAt;
  // In the collecting record; 0 where the kind has no such member.
  WORD recordSize;
  WORD linksAt;
  WORD stateAt;
  WORD valueAt;
  WORD rawAt;
  WORD factorAt;
  WORD secondAt;
  WORD deltaAt;
  WORD polarAt;
  WORD deadAt;  // 0: a value has moved when it differs by more than 0.001
  const char* secondText;
  std::span<const POINT_FIELD> fields;
  // The forwarding record.
  WORD provSize;
  WORD provChangeAt;
  std::span<const POINT_FIELD> provFields;
  std::span<const PROV_FIELD> provReads;
};

const POINT_KIND* KindOf(BYTE type);  // null for a kind that no table holds

// Every forwarding record starts with its name and its source.
inline constexpr std::size_t kSourcePortAt = offsetof(PROV_AI_PNT, PortNo);
inline constexpr std::size_t kSourcePointAt = offsetof(PROV_AI_PNT, PntNo);
inline constexpr std::size_t kProvEnableAt = offsetof(PROV_AI_PNT, Enable);

// Copy what the attribute names from one record to the other.
// Each answers 0 when the kind doesn't serve the attribute, and a quiet write does too.
int ReadFields(std::span<const POINT_FIELD> fields, BYTE attr, const void* from, void* to);
int WriteFields(std::span<const POINT_FIELD> fields, BYTE attr, const void* from, void* to);
int ReadProvFields(std::span<const PROV_FIELD> fields, BYTE attr, const void* from, void* to);

bool IsForwarding(int port);  // with its protocol block
bool IsCollecting(int port);

// The stored record of a point, in the layout of the port's side; null when the port's
// own table doesn't hold it. Settings lie group by group; other kinds ignore the group.
BYTE* StoredPoint(const POINT_KIND& kind, int port, int point, int group);
