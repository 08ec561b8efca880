// Three numberings of requests, which stay apart: CPSB's, those that CPSBANDSMZZJ gives to what
// terminals ask and to its own requests, and the latter plus kRelayed for what it passes on.
#pragma once

#include <span>
#include <string_view>

#include "drivers/gates/port.h"

namespace gates {

struct Service {
  const char* suffix;
  int type;
};

// The first service that the path names; null for none.
const Service* ServiceOf(std::span<const Service> services, std::string_view path,
                         std::string_view interface);

namespace cpsb {

enum Type {
  kUnsupported,
  kRegistration,
  kEntryKey,
  kExitKey,
  kEntryRecord,
  kExitRecord,
  kImage,
  kSuppledRecord,
  kPassRecord,
  kSuppledPicture,
  kMessageStatus,
  kDeviceStatus,  // of what is sent: everything else
  kRelayed = 11,  // added to the first nine
  kRelayedOther = 21,
};

// A key request is kEntryKey here; KeyLane tells which it is.
const Service* ServiceOf(const Port& port, const http::Message& request);
Lane KeyLane(const Gate& gate, const http::Message& request);

}  // namespace cpsb

namespace smzzj {

enum Type {
  kRegistration = 1,  // plus the Lane
  kKey = 6,           // plus the Lane
  kEntryRecord = 11,
  kEntryRecordV2,
  kExitRecord,
  kExitRecordV2,
  kEntryImage,
  kExitImage,
  kSuppledRecord,
  kManualRecord,
  kSuppledPicture,
  kEntryPass,
  kExitPass,
  kEntryPhoto,
  kExitPhoto,
  kFaceData,
  kPersonControl,
  kGateControl,
  kMessageStatus,
  kDeviceStatus,
  kGatewayStatus,
  kHttpAnswer,
  kRelayed = 39,  // added to the types up to kExitPhoto
  kRelayedStatus = 63,
  kUnknown,
  kUnsupported,
};

// A path gives the first type of its service: kRegistration, kKey, kEntryImage, kEntryPass.
const Service* ServiceOf(std::string_view path, std::string_view interface);
const Service* DownlinkServiceOf(const Port& port, std::string_view path);
// Where gates register: by "GateType" for plate gates, by "GateDirection" for turnstiles.
std::optional<Lane> LaneOf(const http::Message& request);
Topic TopicOf(int type);  // kEntryRecord to kExitPhoto
void LogType(const char* function, int type);

}  // namespace smzzj

const char* dov_cpsb_packagetype(int type);

// The type of a request that a forwarding port sends, by which its reply is routed.
int SentType(const Port& port, const Outgoing& request);

}  // namespace gates
