// Adding, finding, reading and writing nodes.
#include "stacks/opcua/nodes.h"

#include <algorithm>
#include <charconv>

#include "stacks/opcua/codec.h"

namespace ua {
namespace {

bool IsInstance(NodeClass nodeClass) {
  return nodeClass == NodeClass::kObject || nodeClass == NodeClass::kVariable;
}

bool IsMandatory(const Node& node) {
  return std::ranges::any_of(node.references, [](const Node::Reference& one) {
    return one.forward && one.type->id == id::kHasModellingRule && one.target->id == id::kMandatory;
  });
}

DataValue ValueOf(const Node& node) {
  if (!node.source.read) return {node.attributes.value, kGood, node.changed};
  DataValue value;
  const Status status = node.source.read(node.id, value);
  return status == kGood ? value : DataValue{.status = status};
}

std::optional<Variant> VariableAttribute(const Node& node, Attribute attribute) {
  const Attributes& has = node.attributes;
  if (attribute == Attribute::kDataType) return Variant::Of(has.dataType);
  if (attribute == Attribute::kValueRank) return Variant::Integer(Type::kInt32, has.valueRank);
  if (attribute == Attribute::kArrayDimensions)  // 0: of any length
    return has.valueRank == Attributes::kArray ? Variant{Type::kUInt32, 1, std::string(4, 0)}
                                               : Variant{};
  if (node.nodeClass != NodeClass::kVariable) return std::nullopt;
  if (attribute == Attribute::kAccessLevel || attribute == Attribute::kUserAccessLevel)
    return Variant::Integer(Type::kByte, has.accessLevel);
  if (attribute == Attribute::kMinimumSamplingInterval) return Variant::Double(0);
  if (attribute == Attribute::kHistorizing) return Variant::Boolean(false);
  return std::nullopt;
}

}  // namespace

bool Node::isA(const Node& other) const {
  const Node* step = this;
  while (step != nullptr && step != &other) step = step->type;
  return step != nullptr;
}

std::size_t NodeStore::Hash::operator()(const NodeId& id) const {
  return std::hash<std::string>{}(id.text) ^ id.number ^ std::size_t{id.space} << 20;
}

NodeStore::NodeStore() { addStandardNodes(); }

Node* NodeStore::find(const NodeId& id) {
  const auto found = nodes_.find(id);
  return found != nodes_.end() ? &found->second : nullptr;
}

Node& NodeStore::create(NodeClass nodeClass, const NodeId& id, QualifiedName name,
                        Attributes attributes) {
  NodeId chosen = id;
  while (chosen.null() || nodes_.contains(chosen)) chosen = {1, ++lastChosen_};
  if (attributes.displayName.text.empty()) attributes.displayName.text = name.name;
  return nodes_[chosen] = {chosen, nodeClass, std::move(name), std::move(attributes)};
}

void NodeStore::link(Node& from, const NodeId& type, Node& to) {
  from.references.push_back({find(type), &to, true});
  // A type doesn't list its instances.
  if (type == id::kHasTypeDefinition)
    from.type = &to;
  else
    to.references.push_back({find(type), &from, false});
  if (type == id::kHasSubtype && to.type == nullptr && !from.isA(to)) to.type = &from;
}

Status NodeStore::add(NodeClass nodeClass, Placement where, Attributes attributes, NodeId* made,
                      DataSource source) {
  Node* parent = find(where.parent);
  const Node* reference = find(where.reference);
  Node* type = IsInstance(nodeClass) ? find(where.typeDefinition) : nullptr;
  const auto wanted =
      nodeClass == NodeClass::kObject ? NodeClass::kObjectType : NodeClass::kVariableType;
  if (nodes_.contains(where.id)) return kBadNodeIdExists;
  if (parent == nullptr) return kBadParentNodeIdInvalid;
  if (reference == nullptr || reference->nodeClass != NodeClass::kReferenceType)
    return kBadReferenceTypeIdInvalid;
  if (IsInstance(nodeClass) && (type == nullptr || type->nodeClass != wanted))
    return kBadTypeDefinitionInvalid;

  Node& node = create(nodeClass, where.id, std::move(where.browseName), std::move(attributes));
  node.source = std::move(source);
  link(*parent, where.reference, node);
  if (made != nullptr) *made = node.id;
  if (type == nullptr) return kGood;
  link(node, id::kHasTypeDefinition, *type);
  if (nodeClass == NodeClass::kObject) instantiate(node);
  return type->constructor ? type->constructor(node.id) : kGood;
}

void NodeStore::instantiate(Node& object) {
  for (const Node* type = object.type; type != nullptr; type = type->type) {
    for (const Node::Reference& child : std::vector(type->references)) {
      const Node& model = *child.target;
      if (!child.forward || model.nodeClass != NodeClass::kVariable || !IsMandatory(model))
        continue;
      const auto overrides = [&](const Node::Reference& one) {
        return one.forward && one.target->browseName == model.browseName;
      };
      if (std::ranges::none_of(object.references, overrides))
        add(model.nodeClass, {{}, object.id, child.type->id, model.browseName, model.type->id},
            model.attributes);
    }
  }
}

Status NodeStore::addReference(const NodeId& from, const NodeId& type, const NodeId& to) {
  Node *source = find(from), *kind = find(type), *target = find(to);
  if (source == nullptr) return kBadSourceNodeIdInvalid;
  if (target == nullptr) return kBadTargetNodeIdInvalid;
  if (kind == nullptr || kind->nodeClass != NodeClass::kReferenceType)
    return kBadReferenceTypeIdInvalid;
  link(*source, type, *target);
  return kGood;
}

Status NodeStore::translate(const NodeId& start, std::span<const PathStep> path,
                            std::vector<NodeId>& found) {
  std::vector<const Node*> reached{find(start)};
  if (reached[0] == nullptr) return kBadNodeIdUnknown;
  if (path.empty()) return kBadNothingToDo;
  for (const PathStep& step : path) {
    if (step.name.name.empty()) return kBadBrowseNameInvalid;
    const Node* type = find(step.reference);
    if (type == nullptr && !step.reference.null()) return kBadNoMatch;
    std::vector<const Node*> next;
    for (const Node* node : reached)
      for (const Node::Reference& one : node->references)
        if (one.forward != step.inverse && one.target->browseName == step.name &&
            (type == nullptr || (step.subtypes ? one.type->isA(*type) : one.type == type)) &&
            std::ranges::count(next, one.target) == 0)
          next.push_back(one.target);
    reached = std::move(next);
  }
  for (const Node* node : reached) found.push_back(node->id);
  return reached.empty() ? kBadNoMatch : kGood;
}

DataValue NodeStore::read(const NodeId& id) {
  const Node* node = find(id);
  return node ? ReadAttribute(*node, Attribute::kValue) : DataValue{.status = kBadNodeIdUnknown};
}

Status NodeStore::write(const NodeId& id, const DataValue& value) {
  Node* node = find(id);
  if (node == nullptr) return kBadNodeIdUnknown;
  if (node->nodeClass != NodeClass::kVariable) return kBadAttributeIdInvalid;
  if (node->source.read) {
    if (!node->source.write) return kBadWriteNotSupported;
    return value.value.scalar() ? node->source.write(id, value) : kBadTypeMismatch;
  }
  // A subtype of a built-in type, such as a structure, is encoded as that type.
  const Node* wanted = find(node->attributes.dataType);
  const Node* given = find(static_cast<std::uint32_t>(value.value.type));
  if (wanted != nullptr && given != nullptr && !given->isA(*wanted) && !wanted->isA(*given))
    return kBadTypeMismatch;
  if (node->attributes.valueRank == Attributes::kScalar && value.value.length >= 0)
    return kBadTypeMismatch;
  node->attributes.value = value.value;
  node->changed = value.sourceTime != 0 ? value.sourceTime : UA_DateTime_now();
  return kGood;
}

DataValue ReadAttribute(const Node& node, Attribute attribute) {
  const bool hasValue =
      node.nodeClass == NodeClass::kVariable || node.nodeClass == NodeClass::kVariableType;
  const bool isReference = node.nodeClass == NodeClass::kReferenceType;
  switch (attribute) {
    case Attribute::kNodeId:
      return {Variant::Of(node.id)};
    case Attribute::kNodeClass:
      return {Variant::Integer(Type::kInt32, static_cast<int>(node.nodeClass))};
    case Attribute::kBrowseName:
      return {Variant::Of(node.browseName)};
    case Attribute::kDisplayName:
      return {Variant::Of(node.attributes.displayName)};
    case Attribute::kDescription:
      return {Variant::Of(node.attributes.description)};
    case Attribute::kWriteMask:
    case Attribute::kUserWriteMask:
      return {Variant::Integer(Type::kUInt32, 0)};
    case Attribute::kIsAbstract:
      if (!IsInstance(node.nodeClass)) return {Variant::Boolean(node.attributes.isAbstract)};
      break;
    case Attribute::kSymmetric:
      if (isReference) return {Variant::Boolean(node.id == id::kReferences)};
      break;
    case Attribute::kEventNotifier:
      if (node.nodeClass == NodeClass::kObject) return {Variant::Integer(Type::kByte, 0)};
      break;
    case Attribute::kValue:
      if (hasValue) return ValueOf(node);
      break;
    default:
      if (auto value = hasValue ? VariableAttribute(node, attribute) : std::nullopt)
        return {std::move(*value)};
  }
  return {.status = kBadAttributeIdInvalid};
}

Status CutToRange(Variant& value, std::string_view range) {
  const char* const end = range.data() + range.size();
  std::uint32_t first = 0;
  auto parsed = std::from_chars(range.data(), end, first);
  std::uint32_t last = first;
  if (parsed.ec == std::errc{} && parsed.ptr != end && *parsed.ptr == ':') {
    parsed = std::from_chars(parsed.ptr + 1, end, last);
    if (last <= first) return kBadIndexRangeInvalid;
  }
  if (parsed.ec != std::errc{}) return kBadIndexRangeInvalid;
  if (parsed.ptr != end) return *parsed.ptr == ',' ? kBadIndexRangeNoData : kBadIndexRangeInvalid;

  Decoder in(value.body);
  if (value.is(Type::kString) || value.is(Type::kByteString)) {
    const std::string_view text = in.view();
    if (first >= text.size()) return kBadIndexRangeNoData;
    value = Variant::String(text.substr(first, std::size_t{last} - first + 1), value.type);
    return kGood;
  }
  if (first >= std::int64_t{value.length}) return kBadIndexRangeNoData;
  last = std::min<std::uint32_t>(last, value.length - 1);
  std::size_t start = 0;
  for (std::uint32_t i = 0; i <= last; ++i) {
    if (i == first) start = in.position();
    in.skip(value.type);
  }
  value.body = value.body.substr(start, in.position() - start);
  value.length = static_cast<std::int32_t>(last - first + 1);
  return kGood;
}

}  // namespace ua
