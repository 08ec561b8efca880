// UADP, the binary mapping of OPC UA PubSub, as a publisher writes it. A payload is made first,
// then the network messages that carry it: one, or a row of chunks.
//
//     const std::string payload = uadp::KeyFrame(header, values);
//     for (const std::string& message : uadp::NetworkMessages(origin, sequence, payload)) ...
//
// Fields are raw: a structure's members follow one another without type or length, so a
// subscriber needs the meta frame of the same version to read them.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "stacks/opcua/types.h"

namespace ua::uadp {

inline constexpr std::size_t kChunkBytes = 65535;  // of a payload in one network message
inline constexpr std::uint32_t kStructure = 22;    // the data type, and its built-in form

// A data type whose members are built-in scalars.
struct Structure {
  struct Member {
    const char* name;
    Type type;
  };
  const char* name;
  NodeId id;
  NodeId encoding;
  std::vector<Member> members;
};

struct FieldMetaData {
  std::string name;
  const Structure* type = nullptr;
  std::vector<std::pair<QualifiedName, Variant>> properties;
};

struct DataSetHeader {
  std::uint16_t sequence = 0;
  DateTime time = 0;
  std::uint32_t version = 0;  // major and minor: every change of the fields is a major one
};

// Who sends. A discovery response, which a meta frame is, belongs to no group and no writer.
struct Origin {
  std::string_view publisherId;
  bool discovery = false;
  std::uint16_t writerGroupId = 0;
  std::uint16_t dataSetWriterId = 0;
};

struct Change {
  std::uint16_t field;
  std::string_view value;
};

std::string KeyFrame(const DataSetHeader& header, std::span<const std::string_view> values);
std::string DeltaFrame(const DataSetHeader& header, std::span<const Change> changes);
std::string MetaFrame(const DataSetHeader& header, std::uint16_t dataSetWriterId,
                      std::string_view dataSet, std::span<const FieldMetaData* const> fields);

// `sequence` is the payload's: it tells a subscriber which chunks belong together.
std::vector<std::string> NetworkMessages(const Origin& origin, std::uint16_t sequence,
                                         std::string_view payload);

}  // namespace ua::uadp
