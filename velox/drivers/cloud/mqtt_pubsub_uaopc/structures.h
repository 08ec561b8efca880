// The eleven structures in which values, events and files travel, and their bytes.
#pragma once

#include <string>

#include "base/time/daytime.h"
#include "stacks/opcua/pubsub/publisher.h"

namespace uapubsub {

// clang-format off
enum StructureKind {
  kSPSValue, kDPSValue, kMeasuredValue, kCounterValue, kIntegerValue,
  kSPSEvent, kDPSEvent, kMVEvent, kStepPosEvent, kIntegerEvent, kFile,
};
// clang-format on
const ua::uadp::Structure& StructureOf(StructureKind kind);
constexpr bool IsEvent(StructureKind kind) { return kind >= kSPSEvent && kind <= kIntegerEvent; }

// What a point's structure holds beside its time.
struct Reading {
  StructureKind kind = kMeasuredValue;
  bool invalid = false;
  std::int64_t whole = 0;  // a state, a count or an integer
  float real = 0;          // a measured value, or what one count is worth
};
std::string Encode(const Reading& reading, ua::DateTime time);
std::string EncodeFile(std::string_view content, std::string_view path, ua::DateTime time,
                       std::string_view type);

void addAllCustomedDataType(ua::pubsub::Publisher& server);
// A variable of the Objects folder with its first value.
ua::Status AddVariable(ua::pubsub::Publisher& server, const ua::NodeId& id, const std::string& name,
                       StructureKind kind, std::string body);
// For objects of the type ns=1;i=1001: their component "Status" becomes true.
ua::Status ZovIvarTypeConstructor(ua::NodeStore& nodes, const ua::NodeId& object);

// Of a local time; 0 for what is no date.
ua::DateTime getdatetime(const DAY_TIME& time);
ua::DateTime FromUnixTime(std::int64_t seconds);

}  // namespace uapubsub
