// Headers and frames, in the order in which their bytes leave.
#include "stacks/opcua/pubsub/uadp.h"

#include <algorithm>

#include "stacks/opcua/codec.h"

namespace ua::uadp {
namespace {

// The network message's three bytes of flags, and those of its group header.
enum { kVersion = 1, kPublisherId = 0x10, kGroupHeader = 0x20, kPayloadHeader = 0x40 };
enum { kMoreFlags = 0x80 };
enum { kIdIsString = 4 };
enum { kChunk = 1, kDiscoveryResponse = 8 };
enum { kWriterGroupId = 1 };
// The data-set message's two.
enum { kValid = 1, kRawFields = 2, kSequence = 8, kMajorVersion = 0x20, kMinorVersion = 0x40 };
enum { kKeyFrame = 0, kDeltaFrame = 1, kTimestamp = 0x10 };

constexpr std::uint8_t kMetaDataResponse = 2;
constexpr std::uint32_t kScalar = 0xFFFFFFFF, kNoArray = 0xFFFFFFFF;

Encoder Begin(const DataSetHeader& header, int type) {
  Encoder out;
  out.u8(kValid | kRawFields | kSequence | kMajorVersion | kMinorVersion | kMoreFlags);
  out.u8(type | kTimestamp).u16(header.sequence).time(header.time);
  out.u32(header.version).u32(header.version);
  return out;
}

void Describe(Encoder& out, const Structure& type) {
  out.nodeId(type.id).name({type.id.space, type.name}).nodeId(type.encoding).nodeId(kStructure);
  out.u32(0).count(type.members.size());  // a plain structure: no options, no union
  for (const Structure::Member& member : type.members) {
    out.string(member.name).text({}).nodeId(static_cast<std::uint32_t>(member.type));
    out.u32(kScalar).u32(kNoArray).u32(0).u8(0);  // of any length, not optional
  }
}

void Describe(Encoder& out, const FieldMetaData& field, std::uint16_t writer, std::size_t index) {
  out.string(field.name).text({}).u16(0).u8(kStructure).nodeId(field.type->id);
  out.u32(kScalar).u32(kNoArray).u32(0);
  out.count(index + 1).u16(writer).u16(0).number(0, 8);  // a GUID that no other field has
  out.count(field.properties.size());
  for (const auto& [key, value] : field.properties) out.name(key).variant(value);
}

Encoder Begin(const Origin& origin, bool chunk) {
  const int third = (chunk ? kChunk : 0) | (origin.discovery ? kDiscoveryResponse : 0);
  Encoder out;
  out.u8(kVersion | kPublisherId | kMoreFlags | (origin.discovery ? 0 : kGroupHeader) |
         (origin.discovery && !chunk ? 0 : kPayloadHeader));
  out.u8(kIdIsString | (third != 0 ? kMoreFlags : 0));
  if (third != 0) out.u8(third);
  out.string(origin.publisherId);
  if (!origin.discovery) out.u8(kWriterGroupId).u16(origin.writerGroupId);
  if (chunk)
    out.u16(origin.dataSetWriterId);
  else if (!origin.discovery)
    out.u8(1).u16(origin.dataSetWriterId);  // one message, so no list of sizes follows
  return out;
}

}  // namespace

std::string KeyFrame(const DataSetHeader& header, std::span<const std::string_view> values) {
  Encoder out = Begin(header, kKeyFrame);  // raw fields aren't counted
  for (const std::string_view value : values) out.raw(value);
  return out.take();
}

std::string DeltaFrame(const DataSetHeader& header, std::span<const Change> changes) {
  Encoder out = Begin(header, kDeltaFrame);
  out.number(changes.size(), 2);
  for (const Change& change : changes) out.u16(change.field).raw(change.value);
  return out.take();
}

std::string MetaFrame(const DataSetHeader& header, std::uint16_t dataSetWriterId,
                      std::string_view dataSet, std::span<const FieldMetaData* const> fields) {
  std::vector<const Structure*> types;
  for (const FieldMetaData* field : fields)
    if (std::ranges::count(types, field->type) == 0) types.push_back(field->type);

  Encoder out;
  out.u8(kMetaDataResponse).u16(header.sequence).u16(dataSetWriterId);
  out.count(0).count(types.size());  // no names of namespaces
  for (const Structure* type : types) Describe(out, *type);
  out.count(0).count(0);  // no enumerations, no simple types
  out.string(dataSet).text({}).count(fields.size());
  for (std::size_t i = 0; i < fields.size(); ++i) Describe(out, *fields[i], dataSetWriterId, i);
  out.number(0, 8).number(0, 8);  // of no class
  return out.u32(header.version).u32(header.version).u32(kGood).take();
}

std::vector<std::string> NetworkMessages(const Origin& origin, std::uint16_t sequence,
                                         std::string_view payload) {
  if (payload.size() <= kChunkBytes) return {Begin(origin, false).raw(payload).take()};
  std::vector<std::string> chunks;
  for (std::size_t at = 0; at < payload.size(); at += kChunkBytes) {
    Encoder out = Begin(origin, true);
    out.u16(sequence).count(at).count(payload.size()).string(payload.substr(at, kChunkBytes));
    chunks.push_back(out.take());
  }
  return chunks;
}

}  // namespace ua::uadp
