// What the drivers of gates, hoists and scanners and the cloud port that publishes for them agree
// on. The packets themselves travel in the rings of records/offlinedata.h.
#pragma once

#include <map>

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

}  // namespace kit
