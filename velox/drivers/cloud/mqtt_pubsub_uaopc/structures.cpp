#include "drivers/cloud/mqtt_pubsub_uaopc/structures.h"

#include <algorithm>
#include <chrono>

#include "base/time/xtime.h"
#include "stacks/opcua/codec.h"

namespace uapubsub {
namespace {

using enum ua::Type;
using ua::uadp::Structure;
using Members = std::vector<Structure::Member>;

constexpr ua::DateTime kMillisecond = 10'000;
constexpr std::int64_t kSecondsTo1970 = 11'644'473'600;
constexpr int kFirstYear = 1971, kLastYear = 9999;

Members Value(ua::Type type) {
  return {{"Value_qc", kUInt32}, {"_time", kDateTime}, {"Value", type}};
}
Members Event(ua::Type type) {
  return {{"ValueQc", kUInt32}, {"originalTimestamp", kDateTime}, {"Value", type}};
}
Members With(Members members, Structure::Member last) {
  members.push_back(last);
  return members;
}

}  // namespace

const Structure& StructureOf(StructureKind kind) {
  static const Structure kStructures[] = {
      {"SPSValue", {1, 43}, {1, 1}, Value(kBoolean)},
      {"DPSValue", {1, 53}, {1, 2}, Value(kByte)},
      {"MeasuredValue", {1, 63}, {1, 3}, Value(kFloat)},
      {"CounterValue", {1, 73}, {1, 5}, With(Value(kInt64), {"QTY", kFloat})},
      {"IntegerValue", {1, 83}, {1, 11}, Value(kInt32)},
      {"SPSEvent", {1, 93}, {1, 6}, Event(kBoolean)},
      {"DPSEvent", {1, 103}, {1, 7}, Event(kByte)},
      {"MVEvent", {1, 113}, {1, 8}, Event(kFloat)},
      {"StepPosEvent", {1, 123}, {1, 9}, With(Event(kInt32), {"Transient", kBoolean})},
      {"IntegerEvent", {1, 133}, {1, 12}, Event(kInt32)},
      {"File",
       {1, 173},
       {2, "File"},
       {{"Content", kByteString}, {"Path", kString}, {"Timestamp", kDateTime}, {"Type", kString}}},
  };
  return kStructures[kind];
}

std::string Encode(const Reading& reading, ua::DateTime time) {
  ua::Encoder out;
  out.u32(reading.invalid).time(time);
  for (const Structure::Member& member : std::span(StructureOf(reading.kind).members).subspan(2)) {
    if (member.type == kFloat)
      out.u32(std::bit_cast<std::uint32_t>(reading.real));
    else  // no step position is ever on its way
      out.number(std::string_view(member.name) == "Value" ? reading.whole : 0,
                 ua::WidthOf(member.type));
  }
  return out.take();
}

std::string EncodeFile(std::string_view content, std::string_view path, ua::DateTime time,
                       std::string_view type) {
  return ua::Encoder().string(content).string(path).time(time).string(type).take();
}

void addAllCustomedDataType(ua::pubsub::Publisher& server) {
  for (int kind = kSPSValue; kind <= kFile; ++kind) {
    const Structure& type = StructureOf(static_cast<StructureKind>(kind));
    server.addDataType(type);
    server.nodes().add(ua::NodeClass::kDataType,
                       {type.id, ua::uadp::kStructure, ua::id::kHasSubtype,
                        ua::QualifiedName{type.encoding.space, type.name}},
                       {.displayName = {"en-US", std::string(type.name) + " Type"}});
  }
}

ua::Status AddVariable(ua::pubsub::Publisher& server, const ua::NodeId& id, const std::string& name,
                       StructureKind kind, std::string body) {
  const Structure& type = StructureOf(kind);
  return server.nodes().add(
      ua::NodeClass::kVariable,
      {id,
       ua::id::kObjectsFolder,
       ua::id::kOrganizes,
       {id.space, name},
       ua::id::kBaseDataVariableType},
      {.displayName = {"en-US", name},
       .description = {"en-US", name},
       .value = ua::Variant::Of(ua::ExtensionObject{type.encoding, std::move(body)}),
       .dataType = type.id,
       .valueRank = ua::Attributes::kScalar,
       .accessLevel = ua::Attributes::kRead | ua::Attributes::kWrite});
}

ua::Status ZovIvarTypeConstructor(ua::NodeStore& nodes, const ua::NodeId& object) {
  UA_Log_Stdout(ua::LogLevel::kInfo, "userland", "New netgate created");
  const ua::PathStep path[] = {{.reference = ua::id::kHasComponent, .name = {1, "Status"}}};
  std::vector<ua::NodeId> found;
  const ua::Status status = nodes.translate(object, path, found);
  if (status == ua::kGood) nodes.write(found[0], {ua::Variant::Boolean(true)});
  return status;
}

ua::DateTime FromUnixTime(std::int64_t seconds) {
  constexpr std::int64_t kLast = 253'402'300'799;  // of the year 9999
  return (std::clamp(seconds, -kSecondsTo1970, kLast) + kSecondsTo1970) * 1000 * kMillisecond;
}

ua::DateTime getdatetime(const DAY_TIME& time) {
  using namespace std::chrono;
  const year_month_day date{year(time.Year), month(time.Month), day(time.Day)};
  if (time.Year < kFirstYear || time.Year > kLastYear || !date.ok()) return 0;
  DAY_TIME local = time;
  const std::int64_t milliseconds = SystemTimeToMillseconds(&local, 0);
  return FromUnixTime(milliseconds / 1000) + milliseconds % 1000 * kMillisecond;
}

}  // namespace uapubsub
