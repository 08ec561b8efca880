// What the drivers of gates, hoists and scanners and the cloud port that publishes for them agree
// on. The packets themselves travel in the rings of records/offlinedata.h.
#pragma once

#include <algorithm>
#include <map>

#include "base/text/charset.h"

namespace kit {

// iDataType of a packet.
enum PACKET_KIND {
  kPlateRecord = 0,  // no flavour publishes it, but it ends a message like any other
  kPassRecord = 1,
  kGateStatus = 2,
  kAnswerTo101 = 3,  // the platform's messages of these types, and a gate's answers to them
  kAnswerTo301 = 4,
  kAnswerTo401 = 5,
  kHoistData = 6,
  kCraneData = 7,
  kQrScan = 8,
};

// By cloud port: the port that takes its commands to the turnstiles. No item of a cloud port names
// that one, so it enters itself here for as long as it lives.
inline std::map<int, int> downlinkPorts;

// Gates and scanners send GB2312 or UTF-8. The packets' documents are UTF-8: no more bytes of it
// than that, and whole characters.
inline std::string DocumentText(std::string_view text, std::size_t most) {
  std::string utf8 = ToUtf8(text);
  std::size_t size = std::min(utf8.size(), most);
  while (size > 0 && (utf8[size] & 0xC0) == 0x80) --size;
  return utf8.substr(0, size);
}

}  // namespace kit
