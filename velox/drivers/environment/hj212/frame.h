// A frame of HJ 212 is one line of text:
//
//     ##0101QN=20160801085857223;ST=32;CN=1062;PW=100000;MN=...;Flag=5;CP=&&RtdInterval=30&&1C80
//
// Between the length and the CRC stands the data segment, which both are about.
#pragma once

#include <string>
#include <string_view>

#include "drivers/environment/reportline.h"

namespace hj212 {

inline constexpr std::size_t kLongestSegment = 2036;

extern const environment::Framing kFraming;

std::string FrameOf(std::string_view segment);
std::string_view SegmentOf(kit::Bytes frame);  // of a sound one

}  // namespace hj212
