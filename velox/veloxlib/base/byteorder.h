// Wire byte orders: "RTU" is little-endian, "Net" is big-endian. The names say which
// way a value crosses; the bytes are the same either way. New code reads frames with a
// ByteReader (base/bytes.h) and needs none of this.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/types.h"

void SwapByteSequence(char* pData, int ilen);  // reverses the bytes in place
inline void SwapByteSequence(BYTE* pData, int ilen) {
  SwapByteSequence(reinterpret_cast<char*>(pData), ilen);
}

constexpr BOOL IsNetSequence() { return std::endian::native == std::endian::big; }

template <class Value>
Value ReversedBytes(Value value) {
  char bytes[sizeof value];
  std::memcpy(bytes, &value, sizeof value);
  std::reverse(bytes, bytes + sizeof value);
  std::memcpy(&value, bytes, sizeof value);
  return value;
}
template <class Value>
Value RtuOrder(Value value) {
  return IsNetSequence() ? ReversedBytes(value) : value;
}
template <class Value>
Value NetOrder(Value value) {
  return IsNetSequence() ? value : ReversedBytes(value);
}

// In place, 0 to 32 bytes; FALSE for any other length, with the bytes left alone.
BOOL SequenceHostToRtu(char* pData, int ilen);
BOOL SequenceRtuToHost(char* pData, int ilen);
BOOL SequenceHostToNet(char* pData, int ilen);
BOOL SequenceNetToHost(char* pData, int ilen);

inline float SequenceHostToRtufloat(float v) { return RtuOrder(v); }
inline float SequenceRtuToHostfloat(float v) { return RtuOrder(v); }
inline WORD SequenceHostToRtuWord(WORD v) { return RtuOrder(v); }
inline WORD SequenceRtuToHostWord(WORD v) { return RtuOrder(v); }
inline std::int16_t SequenceHostToRtuShort(std::int16_t v) { return RtuOrder(v); }
inline std::int16_t SequenceRtuToHostShort(std::int16_t v) { return RtuOrder(v); }
inline DWORD SequenceHostToRtuDWord(DWORD v) { return RtuOrder(v); }
inline DWORD SequenceRtuToHostDWord(DWORD v) { return RtuOrder(v); }
inline std::int32_t SequenceHostToRtuInt(std::int32_t v) { return RtuOrder(v); }
inline std::int32_t SequenceRtuToHostInt(std::int32_t v) { return RtuOrder(v); }
inline std::int32_t SequenceHostToRtuLong(std::int32_t v) { return RtuOrder(v); }
inline std::int32_t SequenceRtuToHostLong(std::int32_t v) { return RtuOrder(v); }
inline double SequenceHostToRtuDouble(double v) { return RtuOrder(v); }
inline double SequenceRtuToHostDouble(double v) { return RtuOrder(v); }

inline WORD SequenceHostToNetWord(WORD v) { return NetOrder(v); }
inline WORD SequenceNetToHostWord(WORD v) { return NetOrder(v); }
inline std::int16_t SequenceHostToNetShort(std::int16_t v) { return NetOrder(v); }
inline std::int16_t SequenceNetToHostShort(std::int16_t v) { return NetOrder(v); }
inline DWORD SequenceHostToNetDWord(DWORD v) { return NetOrder(v); }
inline DWORD SequenceNetToHostDWord(DWORD v) { return NetOrder(v); }
inline std::int32_t SequenceHostToNetInt(std::int32_t v) { return NetOrder(v); }
inline std::int32_t SequenceNetToHostInt(std::int32_t v) { return NetOrder(v); }
inline float SequenceHostToNetFloat(float v) { return NetOrder(v); }
inline float SequenceNetToHostFloat(float v) { return NetOrder(v); }
