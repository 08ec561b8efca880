/*
 * Keeps an IED's data as a tree of named nodes, finds nodes in it and translates between it and
 * MMS encodings. Each node owns its children and points back to its parent, so lookups walk down
 * by name, while full names and constraints are worked out by climbing. Leaves hold their values
 * already encoded; structures and arrays are put together from them on demand. `split` goes the
 * other way and takes a received value apart into changes, without storing them.
 */
#include "stacks/mms/model.h"

#include <algorithm>
#include <cmath>

#include "base/bytes.h"

namespace mms {
namespace {

constexpr std::size_t kMany = 32;  // children; fewer are found as fast one by one

bool IsWhole(Tag kind) { return kind == kInteger || kind == kUnsigned; }

std::pair<double, double> RangeOf(Type type) {
  const double count = std::ldexp(1, type.size);
  if (type.kind == kUnsigned) return {0, count - 1};
  return {-count / 2, count / 2 - 1};
}

// Structures and arrays hold nothing themselves, as `encoded` builds them from their children.
// Octets of a fixed size start at that length, those of a negative size empty.
Buffer Blank(Type type) {
  switch (type.kind) {
    case kStructure:
    case kArray:
      return {};
    case kBits:
      return Bits(0, std::abs(type.size));
    case kFloat:
      return Float(0, type.size == 64);
    case kUtcTime:
      return UtcTime(0);
    case kBinaryTime:
      return BinaryTime(0);
    case kOctets:
      return Wrap(kOctets, {Buffer(std::max(type.size, 0))});
    case kVisible:
    case kUnicode:
      return Wrap(type.kind);
    default:
      return Number(type.kind, 0);
  }
}

// One step of an alternate access leads to a component or an element, and may hold the next.
Node* Select(Node* node, const Element& access) {
  constexpr Tag kFurther = 0xA0;
  // Several steps side by side would select several things, which one node can't stand for.
  if (node == nullptr || access.at(1)) return nullptr;
  const Element step = access.at(0);
  const bool further = step.tag == kFurther;
  const Element selection = further ? step.at(0) : step;
  // The tags move up by one in the last step: a component is 0x80 and an index 0x81 where more
  // follows, 0x81 and 0x82 where nothing does.
  const Tag component = further ? 0x80 : 0x81, index = component + 1;
  if (selection.tag != (node->type.kind == kArray ? index : component)) return nullptr;
  node =
      node->find(selection.tag == index ? std::to_string(selection.integer()) : selection.text());
  return further ? Select(node, step.at(1)) : node;
}

}  // namespace

// The child stays at its address while others are added. It points back to this node, which
// therefore mustn't be moved.
Node& Node::add(std::string childName, Type childType) {
  children.push_back(std::make_unique<Node>(Node{
      .name = std::move(childName), .type = childType, .parent = this, .value = Blank(childType)}));
  Node& added = *children.back();
  // The index is built when the 32nd child comes and kept up from then on. Its keys point into the
  // children's names, so these mustn't change. Of equal names it keeps the first, as the search
  // one by one does.
  if (byName) {
    byName->emplace(added.name, &added);
  } else if (children.size() == kMany) {
    byName = std::make_unique<ByName>();
    for (const auto& one : children) byName->emplace(one->name, one.get());
  }
  return added;
}

// Needs at least one child. The index may lead to an earlier child of the same name, which has to
// stay. A key must go before the name it points into.
void Node::removeLast() {
  Node* last = children.back().get();
  if (byName && child(last->name) == last) byName->erase(last->name);
  children.pop_back();
}

Node* Node::child(std::string_view childName) const {
  if (byName) {
    const auto found = byName->find(childName);
    return found != byName->end() ? found->second : nullptr;
  }
  for (const auto& one : children)
    if (one->name == childName) return one.get();
  return nullptr;
}

Node* Node::find(std::string_view path) const {
  const std::size_t end = path.find('$');
  Node* next = child(path.substr(0, end));
  return next == nullptr || end == std::string_view::npos ? next : next->find(path.substr(end + 1));
}

void Node::forEachLeaf(const std::function<void(Node&)>& visit) {
  if (leaf()) visit(*this);
  for (const auto& one : children) one->forEachLeaf(visit);
}

const Node& Node::device() const { return parent != nullptr ? parent->device() : *this; }

Name Node::fullName() const {
  if (parent == nullptr) return {Name::kDomain, name, ""};
  Name full = parent->fullName();
  full.item += full.item.empty() ? name : '$' + name;
  return full;
}

// Devices and logical nodes have none. Two levels below the device the node's own name is the
// constraint; anything deeper asks its parent.
std::string_view Node::constraint() const {
  if (parent == nullptr || parent->parent == nullptr) return {};
  return parent->parent->parent == nullptr ? name : parent->constraint();
}

// Climbs to the level of the constraint, changes over there and comes back down by the same names.
// XCBR1$ST$Pos with "CO" leads to XCBR1$CO$Pos, or to null if a name is missing.
Node* Node::under(std::string_view other) const {
  if (constraint().empty()) return nullptr;
  if (parent->constraint().empty()) return parent->child(other);
  const Node* above = parent->under(other);
  return above != nullptr ? above->child(name) : nullptr;
}

Node* Node::object() const {
  if (!cdc.empty()) return const_cast<Node*>(this);
  return parent != nullptr ? parent->object() : nullptr;
}

Node* Node::beside(std::string_view attribute) const {
  const Node* holder = object();
  Node* found = holder != nullptr ? holder->child(attribute) : nullptr;
  return found != nullptr && found->leaf() && found != this ? found : nullptr;
}

Buffer Node::encoded() const {
  if (leaf()) return value;
  Buffer all;
  for (const auto& one : children) Append(all, one->encoded());
  return Wrap(type.kind, {all});
}

Buffer Node::typeDescription() const {
  switch (type.kind) {
    // One description serves all elements, so they must be alike and there must be at least one.
    case kArray:
      return Wrap(kArray, {Number(0x81, std::ssize(children)),
                           Wrap(0xA2, {children.front()->typeDescription()})});
    case kStructure: {
      Buffer components;
      for (const auto& one : children)
        Append(components,
               Wrap(kSequence, {Text(0x80, one->name), Wrap(0xA1, {one->typeDescription()})}));
      return Wrap(kStructure, {Wrap(0xA1, {components})});
    }
    case kFloat:
      return Wrap(0xA7,
                  {Number(kIntegerTag, type.size), Number(kIntegerTag, type.size == 64 ? 11 : 8)});
    case kBoolean:
    case kUtcTime:
      return Wrap(type.kind);
    case kBinaryTime:
      return Flag(kBinaryTime, true);
    default:
      return Number(type.kind, type.size);
  }
}

std::int64_t Node::integer() const {
  return SaturatedTo<std::int64_t>(NumberOf(data()).value_or(0));
}

Buffer Node::holding(double number) const {
  if (type.kind == kFloat) return Float(number, type.size == 64);
  if (type.kind == kBoolean) return Flag(kBoolean, number != 0);
  // Two bits carry a position with the higher bit first: 2 becomes 1, 0.
  if (type.kind == kBits && type.size == 2) {
    const int position = SaturatedTo<int>(number);
    return Bits({(position & 2) != 0, (position & 1) != 0});
  }
  if (!IsWhole(type.kind)) return {};
  const auto [least, most] = RangeOf(type);
  // A signed 8-bit leaf makes 127 of 200.4, an unsigned one 0 of -3.
  return Number(type.kind, SaturatedTo<std::int64_t>(std::clamp(std::round(number), least, most)));
}

// Devices aren't exact about the sign of an enumeration, so any whole number will do.
bool Node::split(const Element& data, std::vector<Change>& leaves) {
  if (data.tag != type.kind && !(IsWhole(data.tag) && IsWhole(type.kind))) return false;
  if (leaf()) {
    leaves.push_back({this, Wrap(data.tag, {data.body})});
    return true;
  }
  const std::vector<Element> parts = data.children();
  // Changes found before a mismatch stay in `leaves`, so the caller has to discard them on false.
  if (parts.size() != children.size()) return false;
  for (std::size_t i = 0; i < parts.size(); ++i)
    if (!children[i]->split(parts[i], leaves)) return false;
  return true;
}

bool Node::allows(const Element& data) const {
  if (data.tag != type.kind) return false;
  const auto most = static_cast<std::size_t>(std::abs(type.size));
  const std::optional<double> number = NumberOf(data);
  switch (type.kind) {
    case kInteger:
    case kUnsigned:
      return number && *number >= RangeOf(type).first && *number <= RangeOf(type).second;
    case kBoolean:
    case kFloat:
      return number && std::isfinite(*number);
    case kBits:
      // The first byte counts the unused bits at the end. Thus 13 bits take up to 1 + 20 / 8 = 3
      // bytes.
      return !data.body.empty() && data.body.size() <= 1 + (most + 7) / 8;
    case kUtcTime:
    case kBinaryTime:
      return data.body.size() == (type.kind == kUtcTime ? 8U : 6U);
    default:
      // A size of -65 takes up to 65 bytes, 65 takes exactly that many.
      return type.size < 0 ? data.body.size() <= most : data.body.size() == most;
  }
}

Node* Model::device(std::string_view domain) const {
  for (const auto& one : devices)
    if (one->name == domain) return one.get();
  return nullptr;
}

Node* Model::find(const Name& variable) const {
  const Node* holder = variable.scope == Name::kDomain ? device(variable.domain) : nullptr;
  return holder != nullptr ? holder->find(variable.item) : nullptr;
}

Node* Model::find(const Element& variable) const {
  Node* node = find(Name::OfVariable(variable));
  const Element access = variable.child(0xA5);
  return access ? Select(node, access) : node;
}

Buffer VariableOf(const Node& node) {
  // The last array met on the way up is the outermost one. It's named in full, and what lies below
  // goes into the alternate access.
  const Node* named = &node;
  for (const Node* above = node.parent; above != nullptr; above = above->parent)
    if (above->type.kind == kArray) named = above;
  Buffer access;
  // Built from the inside out, in the form that `Select` reads. For "mag" in element 3 it starts
  // as 81 "mag" and becomes A0 with 81 3 and a sequence around 81 "mag".
  for (const Node* step = &node; step != named; step = step->parent) {
    const Tag component = access.empty() ? 0x81 : 0x80;
    const Buffer selection = step->parent->type.kind == kArray
                                 ? Number(component + 1, std::stoi(step->name))
                                 : Text(component, step->name);
    access = access.empty() ? selection : Wrap(0xA0, {selection, Wrap(kSequence, {access})});
  }
  if (access.empty()) return node.fullName().variable();
  return Wrap(kSequence, {Wrap(0xA0, {named->fullName().encoded()}), Wrap(0xA5, {access})});
}

}  // namespace mms
