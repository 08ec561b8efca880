// The services that look at the address space, and Write.
#include <algorithm>

#include "stacks/opcua/server/engine.h"

namespace ua {
namespace {

constexpr std::uint32_t kMostReferences = 1000;  // of a node, in one answer
constexpr std::size_t kLongestPath = 32;
constexpr std::size_t kLongestRange = 64;

// With kBoth neither direction is the opposite, so both pass. A class mask of 0 lets all classes
// through, and a null type all references; TakeCursor lets the type be null only if the client
// named none.
bool Matches(const BrowseCursor& cursor, const Node::Reference& reference) {
  const auto opposite = reference.forward ? BrowseCursor::kInverse : BrowseCursor::kForward;
  if (cursor.direction == opposite) return false;
  if (cursor.classes != 0 && !(cursor.classes & static_cast<unsigned>(reference.target->nodeClass)))
    return false;
  if (cursor.type == nullptr) return true;
  return cursor.subtypes ? reference.type->isA(*cursor.type) : reference.type == cursor.type;
}

// Fields that weren't asked for are still written, but empty, since the layout on the wire is
// fixed. A mask of 9, for example, is 1 + 8 and fills in only the reference type and the browse
// name, besides the target's id.
void PutReference(Encoder& out, const Node::Reference& reference, std::uint32_t fields) {
  enum { kType = 1, kForward = 2, kClass = 4, kName = 8, kDisplayName = 16, kDefinition = 32 };
  const Node& target = *reference.target;
  // Only objects and variables have a type definition; for other classes a null id is written.
  const bool defined = target.type != nullptr && target.nodeClass <= NodeClass::kVariable;
  out.nodeId(fields & kType ? reference.type->id : NodeId{});
  out.u8((fields & kForward) && reference.forward).nodeId(target.id);
  out.name(fields & kName ? target.browseName : QualifiedName{});
  out.text(fields & kDisplayName ? target.attributes.displayName : LocalizedText{});
  out.u32(fields & kClass ? static_cast<std::uint32_t>(target.nodeClass) : 0);
  out.nodeId((fields & kDefinition) && defined ? target.type->id : NodeId{});
}

// Has the same shape as a result of PutReferences: a status, an empty continuation point and no
// references.
void PutNothing(Encoder& out, Status status) { out.u32(status).string("").count(0); }

// The next references; what is left over waits behind a continuation point. The points of earlier
// requests, up to `stale`, give way to it.
void PutReferences(Call& call, BrowseCursor cursor, std::uint32_t stale) {
  const std::vector<Node::Reference>& all = cursor.node->references;
  // Collected apart, because the status, the point and the count come before the references and
  // are known only after the loop.
  Encoder found;
  std::uint32_t count = 0;
  for (; cursor.next < all.size(); ++cursor.next) {
    if (!Matches(cursor, all[cursor.next])) continue;
    // Tested only once a further match is found, so a continuation point always leads to at least
    // one more reference. The first match goes out whatever its size, or a large one would never
    // get through.
    if (count == cursor.most || (count > 0 && found.size() > call.connection.channel.room() / 2))
      break;
    PutReference(found, all[cursor.next], cursor.fields);
    ++count;
  }
  Encoder point;
  if (cursor.next < all.size()) {
    auto& waiting = call.session->continuations;
    if (waiting.size() >= most::kContinuations) {
      // Points made by the same request have ids above `stale` and must stay, as the client is
      // about to receive them. If `stale` is 40, point 38 may go but 41 may not. BrowseNext passes
      // 0 and evicts nothing; taking out its own point has made a place.
      if (waiting.begin()->first > stale) return PutNothing(call.out, kBadNoContinuationPoints);
      waiting.erase(waiting.begin());
    }
    waiting[call.server.nextId()] = cursor;
    // Reads the id that nextId has just given out, so no other may be drawn in between.
    point.u32(call.server.lastId);
  }
  call.out.u32(kGood).string(point.bytes()).count(count).raw(found.bytes());
}

// Reads all fields before it judges any. A refused entry thus leaves the decoder at the start of
// the next one, and the rest of the list can still be answered.
Status TakeCursor(Decoder& in, NodeStore& nodes, BrowseCursor& cursor) {
  cursor.node = nodes.find(in.nodeId());
  cursor.direction = BrowseCursor::Direction{in.u32()};
  const NodeId type = in.nodeId();
  cursor.type = nodes.find(type);
  cursor.subtypes = in.boolean();
  cursor.classes = in.u32();
  cursor.fields = in.u32();
  if (cursor.node == nullptr) return kBadNodeIdUnknown;
  // The cast above takes any number, so values outside the enumeration are caught here.
  if (cursor.direction > BrowseCursor::kBoth) return kBadBrowseDirectionInvalid;
  const bool known = cursor.type != nullptr && cursor.type->nodeClass == NodeClass::kReferenceType;
  return known || type.null() ? kGood : kBadReferenceTypeIdInvalid;
}

struct WriteOrder {
  NodeId node;
  Attribute attribute;
  // Set when the client gave an index range, to write just a part of an array; WriteOne refuses
  // these.
  bool partial;
  DataValue value;
};

Status WriteOne(NodeStore& nodes, const WriteOrder& order) {
  const Node* node = nodes.find(order.node);
  if (node == nullptr) return kBadNodeIdUnknown;
  // Only the value of a variable can be written. For anything else a trial read tells an attribute
  // that the node lacks from one that it has but doesn't let clients change.
  if (order.attribute != Attribute::kValue || node->nodeClass != NodeClass::kVariable)
    return IsBad(ReadAttribute(*node, order.attribute).status) ? kBadAttributeIdInvalid
                                                               : kBadNotWritable;
  if (!(node->attributes.accessLevel & Attributes::kWrite)) return kBadNotWritable;
  // No quality is kept, and a value that its writer calls bad must not pass for good.
  if (order.partial || order.value.status >> 30 != 0) return kBadWriteNotSupported;
  // Just whole values of good severity get here. The top two bits of the status are the severity,
  // so an uncertain 0x40000000 shifts to 1 and was refused as well.
  return nodes.write(order.node, order.value);
}

// The lists are counted before their entries are written, and a loop that stops on overflow leaves
// fewer than it announced. The overflow therefore outranks the verdict.
Status EndList(Call& call) {
  call.out.count(0);  // diagnostics
  return call.overflows() ? kBadResponseTooLarge : call.verdict();
}

}  // namespace

Status Browse(Call& call) {
  const NodeId view = call.in.nodeId();
  call.in.raw(12);  // its time and version
  // `stale` must be read before the loop makes points of its own, or PutReferences couldn't tell
  // them from older ones.
  const std::uint32_t asked = call.in.u32(), stale = call.server.lastId;
  std::size_t left = call.operations(most::kBrowsed);
  if (!view.null()) return kBadViewIdUnknown;
  for (call.out.count(left); left > 0 && call.in.ok() && !call.overflows(); --left) {
    // Zero leaves the limit to the server. The result is at least 1, so each answer makes
    // progress.
    BrowseCursor cursor{.most = asked == 0 ? kMostReferences : std::min(asked, kMostReferences)};
    if (const Status status = TakeCursor(call.in, call.server.nodes, cursor); status != kGood)
      PutNothing(call.out, status);
    else
      PutReferences(call, cursor, stale);
  }
  return EndList(call);
}

Status BrowseNext(Call& call) {
  const bool release = call.in.boolean();
  std::size_t left = call.operations(most::kBrowsed);
  for (call.out.count(left); left > 0 && call.in.ok() && !call.overflows(); --left) {
    // The point is taken out whether it is continued or released, so it works once; if references
    // still remain, PutReferences files the cursor under a new id. A point that isn't 4 bytes long
    // is looked up as 0.
    const std::string_view point = call.in.view();
    const auto waiting =
        call.session->continuations.extract(point.size() == 4 ? Decoder(point).u32() : 0);
    if (waiting.empty() || release)
      PutNothing(call.out, waiting.empty() ? kBadContinuationPointInvalid : kGood);
    else
      PutReferences(call, waiting.mapped(), 0);
  }
  return EndList(call);
}

Status TranslateBrowsePaths(Call& call) {
  Decoder& in = call.in;
  std::size_t left = call.operations(most::kBrowsed);
  for (call.out.count(left); left > 0 && in.ok(); --left) {
    const NodeId start = in.nodeId();
    std::vector<PathStep> path;
    for (std::size_t n = in.count(); n > 0 && in.ok(); --n) {
      PathStep step{in.nodeId(), in.boolean(), in.boolean(), in.name()};
      // Keeps up to 33 steps, one over the limit, which is enough to show that the path is too
      // long. The remaining steps are read and dropped to reach the next path.
      if (path.size() <= kLongestPath) path.push_back(std::move(step));
    }
    std::vector<NodeId> found;
    call.out.u32(path.size() > kLongestPath ? kBadQueryTooComplex
                                            : call.server.nodes.translate(start, path, found));
    // `found` is filled by the translation above, so its size can't be written any earlier.
    call.out.count(found.size());
    for (const NodeId& target : found) call.out.nodeId(target).u32(UINT32_MAX);  // the whole path
  }
  return EndList(call);
}

// Some clients do this before they read. A node's own id is as quick as any other.
Status RegisterNodes(Call& call) {
  std::size_t left = call.operations();
  for (call.out.count(left); left > 0; --left) call.out.nodeId(call.in.nodeId());
  return call.verdict();
}

Status UnregisterNodes(Call& call) {
  // Nothing was registered, so there is nothing to undo and the ids themselves aren't read.
  call.operations();
  return call.verdict();
}

// Like TakeCursor, reads the whole entry before any check, so that one bad entry doesn't upset
// those after it. A failure travels in the target's status.
ReadTarget TakeReadTarget(Decoder& in, NodeStore& nodes) {
  ReadTarget target{kGood, nodes.find(in.nodeId()), Attribute{in.u32()}, in.string()};
  const QualifiedName encoding = in.name();
  if (target.node == nullptr) return {kBadNodeIdUnknown};
  if (target.range.size() > kLongestRange) return {kBadIndexRangeInvalid};
  if (encoding.name.empty()) return target;
  if (target.attribute != Attribute::kValue) return {kBadDataEncodingInvalid};
  return encoding.name == "Default Binary" ? target : ReadTarget{kBadDataEncodingUnsupported};
}

DataValue Sample(const ReadTarget& target) {
  // The node may be null in a failed target, so the status is tested before it is used.
  if (target.status != kGood) return {.status = target.status};
  DataValue value = ReadAttribute(*target.node, target.attribute);
  if (target.range.empty() || IsBad(value.status)) return value;
  const Status cut = CutToRange(value.value, target.range);
  // A range that can't be cut yields the bare status, without the uncut value.
  return cut == kGood ? value : DataValue{.status = cut};
}

// Zero stands for no time. Only the value attribute carries a source time, and a value that came
// without one gets the time of this read.
void Stamp(DataValue& value, Attribute attribute, Timestamps wanted, DateTime now) {
  const bool source = wanted == Timestamps::kSource || wanted == Timestamps::kBoth;
  if (!source || attribute != Attribute::kValue)
    value.sourceTime = 0;
  else if (value.sourceTime == 0)
    value.sourceTime = now;
  value.serverTime = wanted == Timestamps::kServer || wanted == Timestamps::kBoth ? now : 0;
}

Status Read(Call& call) {
  const double oldest = call.in.f64();
  const Timestamps wanted{call.in.u32()};
  std::size_t left = call.operations();
  if (oldest < 0) return kBadMaxAgeInvalid;
  if (wanted > Timestamps::kNeither) return kBadTimestampsToReturnInvalid;
  // Taken once, so that all values of one answer bear the same server time.
  const DateTime now = UA_DateTime_now();
  for (call.out.count(left); left > 0 && call.in.ok() && !call.overflows(); --left) {
    const ReadTarget target = TakeReadTarget(call.in, call.server.nodes);
    DataValue value = Sample(target);
    Stamp(value, target.attribute, wanted, now);
    call.out.dataValue(value);
  }
  return EndList(call);
}

Status Write(Call& call) {
  Decoder& in = call.in;
  std::vector<WriteOrder> orders(call.operations());
  for (WriteOrder& order : orders)
    order = {in.nodeId(), Attribute{in.u32()}, !in.view().empty(), in.dataValue()};
  // Everything is decoded and checked before the first write, so a malformed request changes
  // nothing. After that each order stands alone: one that fails doesn't stop the next, and of two
  // for the same node the later one wins.
  if (call.verdict() != kGood) return call.verdict();
  std::vector<Status> results;
  results.reserve(orders.size());
  for (const WriteOrder& order : orders) results.push_back(WriteOne(call.server.nodes, order));
  return call.results(results);
}

}  // namespace ua
