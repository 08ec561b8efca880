// The names of a station service's devices, and the numbers of requests to it.
#pragma once

#include <string>
#include <string_view>

#include "base/time/daytime.h"

namespace zxesi {

struct ZXESIDEVDEF {
  int deviceid = 0;
  std::string deviceName;
};
// Names the device by the second item of the text.
void ZXESIDevParam(std::string_view text, ZXESIDEVDEF& device);

std::string SequenceNumber(const DAY_TIME& now);  // "sn", the time and five random digits
// {"seqNo":"sn..."}; empty when it can't be made.
std::string build_seqNo_data();

}  // namespace zxesi
