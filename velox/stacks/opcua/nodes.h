// The address space: nodes, their references and their values. It knows nothing of connections
// and sessions, and belongs to one thread.
//
//     ua::NodeStore nodes;   // with the standard's folders and types
//     nodes.add(ua::NodeClass::kVariable, {{1, "flow"}, ua::id::kObjectsFolder, ua::id::kOrganizes,
//               {1, "Flow"}, ua::id::kBaseDataVariableType}, {.value = ua::Variant::Float(2)});
//     nodes.write({1, "flow"}, {ua::Variant::Float(3)});
//
// Nodes are never removed, so pointers to them last as long as the store.
#pragma once

#include <functional>
#include <span>
#include <unordered_map>
#include <vector>

#include "stacks/opcua/ids.h"
#include "stacks/opcua/types.h"

namespace ua {

enum class NodeClass : std::uint32_t {
  kObject = 1,
  kVariable = 2,
  kObjectType = 8,
  kVariableType = 16,
  kReferenceType = 32,
  kDataType = 64,
};

// A variable without a value of its own. `write` gets scalars of every type and judges them
// itself; without it writes are refused.
struct DataSource {
  std::function<Status(const NodeId&, DataValue&)> read;
  std::function<Status(const NodeId&, const DataValue&)> write;
};

struct Attributes {
  enum : std::uint8_t { kRead = 1, kWrite = 2 };
  enum : std::int32_t { kAnyRank = -2, kScalar = -1, kArray = 1 };

  LocalizedText displayName;  // empty: the browse name
  LocalizedText description;
  bool isAbstract = false;
  // Of variables
  Variant value;
  NodeId dataType = id::kBaseDataType;
  std::int32_t valueRank = kAnyRank;
  std::uint8_t accessLevel = kRead;
};

// Where a new node goes.
struct Placement {
  NodeId id;  // null: the store chooses one in namespace 1
  NodeId parent;
  NodeId reference;
  QualifiedName browseName;
  NodeId typeDefinition;  // of objects and variables
};

struct Node {
  struct Reference {
    const Node* type;
    Node* target;
    bool forward;
  };
  bool isA(const Node& type) const;  // it is that type or one of its subtypes

  NodeId id;
  NodeClass nodeClass;
  QualifiedName browseName;
  Attributes attributes;
  DateTime changed = 0;  // its own value
  DataSource source;
  std::function<Status(const NodeId& made)> constructor;  // of an object type
  Node* type = nullptr;                                   // its definition, or a type's supertype
  std::vector<Reference> references;
};

struct PathStep {
  NodeId reference;  // null: any
  bool inverse = false;
  bool subtypes = false;
  QualifiedName name;
};

class NodeStore {
 public:
  NodeStore();
  NodeStore(const NodeStore&) = delete;
  NodeStore& operator=(const NodeStore&) = delete;

  // A refused node leaves nothing behind. An object gets the mandatory children of its type, and
  // then the type's constructor runs.
  Status add(NodeClass nodeClass, Placement where, Attributes attributes, NodeId* made = nullptr,
             DataSource source = {});
  Status addReference(const NodeId& from, const NodeId& type, const NodeId& to);
  Node* find(const NodeId& id);
  Status translate(const NodeId& start, std::span<const PathStep> path, std::vector<NodeId>& found);

  // The application's own access to values, which access levels don't restrict.
  DataValue read(const NodeId& id);
  Status write(const NodeId& id, const DataValue& value);

 private:
  struct Hash {
    std::size_t operator()(const NodeId& id) const;
  };
  Node& create(NodeClass nodeClass, const NodeId& id, QualifiedName name, Attributes attributes);
  void link(Node& from, const NodeId& type, Node& to);
  void instantiate(Node& object);
  void addStandardNodes();

  std::unordered_map<NodeId, Node, Hash> nodes_;
  std::uint32_t lastChosen_ = 50000;
};

DataValue ReadAttribute(const Node& node, Attribute attribute);
// The part "3" or "2:5" of an array or a text.
Status CutToRange(Variant& value, std::string_view range);

}  // namespace ua
