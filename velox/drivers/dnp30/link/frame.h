// A frame of the link layer: 05 64, length, control, destination, source, a check sum over
// these eight bytes, then the user data in blocks of 16 bytes with a check sum behind each.
#pragma once

#include <array>

#include "base/bytes.h"
#include "base/types.h"
#include "driverkit/line/values.h"

namespace dnp3 {

inline constexpr BYTE kStart1 = 0x05;
inline constexpr BYTE kStart2 = 0x64;
inline constexpr int kHeaderBytes = 10;
inline constexpr int kMostUserData = 250;
inline constexpr int kLongestFrame = 292;

struct Frame {
  BYTE control = 0;
  WORD destination = 0;
  WORD source = 0;
  kit::Bytes data;

  BYTE function() const { return control & 0x0F; }
  bool primary() const { return (control & 0x40) != 0; }
  bool busy() const { return (control & 0x10) != 0; }  // of a secondary frame
};

WORD CheckCRC16(kit::Bytes bytes);

// The length of the frame that `bytes` begin with, once it is complete and sound. 0: sound as
// far as it goes; -1: no frame. A wrong byte is found as soon as its block is complete.
int SoundFrame(kit::Bytes bytes);

// User data of a sound frame is put together in `room`.
Frame UnPacked(kit::Bytes frame, std::array<BYTE, kMostUserData>& room);
// Nothing is written when the user data is too long.
void Packed(ByteWriter& out, const Frame& frame);

}  // namespace dnp3
