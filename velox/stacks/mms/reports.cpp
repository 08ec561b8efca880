/*
 * Turns changes of values into reports and sends them to the client that holds a report block.
 * `Reports` keeps one block per instance. A block gathers changes in `gathered_`, moves them as
 * one entry to the queue `entries_` when the buffer time is over or a member changes again, and
 * sends from index `next_` on. `tick` has to be called again and again, as nothing else sends. It
 * relies on an enabled block having both a data set and an owner.
 */
#include "stacks/mms/reports.h"

#include <algorithm>
#include <array>

#include "base/bytes.h"
#include "base/time/xtime.h"

namespace mms {
namespace {

constexpr std::size_t kMostBytes = 256 * 1024;  // of one block's entries
constexpr std::size_t kItemBytes = 96;          // what an item takes beside its value
constexpr std::string_view kOnlyRead[] = {"ConfRev", "SqNum", "TimeofEntry"};

Buffer EntryId(std::uint64_t id) {
  std::array<std::uint8_t, 8> bytes{};
  ByteWriter(bytes).u64be(id);
  return Wrap(kOctets, {bytes});
}

// A set may name a large node again and again.
class EncodedOnce {
 public:
  // The reference stays good while more nodes come in, as an unordered map doesn't move its
  // elements. Encodings go stale, so an object should serve a single call.
  const Buffer& operator()(const Node* node) {
    const auto [value, isNew] = values_.try_emplace(node);
    if (isNew) value->second = node->encoded();
    return value->second;
  }

 private:
  std::unordered_map<const Node*, Buffer> values_;
};

}  // namespace

ReportBlock::ReportBlock(Model& model, Node& node)
    : model_(model), node_(node), buffered_(node.constraint() == "BR"), triggers_(mask("TrgOps")) {
  const auto set = model.dataSets.find(field("DatSet").data().text());
  if (set != model.dataSets.end()) use(&set->second);
}

// The block keeps a pointer, so the set must outlive its use here. `places_` allows a node several
// places, since a set may list it twice.
void ReportBlock::use(const DataSet* set) {
  set_ = set;
  places_.clear();
  for (std::size_t i = 0; set != nullptr && i < set->members.size(); ++i)
    places_.emplace(set->members[i], i);
}

void ReportBlock::purge() {
  gathered_.clear();
  entries_.clear();
  bytes_ = next_ = 0;
  overflow_ = false;
}

Access ReportBlock::enable(bool on, double now) {
  if (on && set_ == nullptr) return Access::kUnavailable;
  if (on && !enabled_) {
    integritySince_ = now;
    field("SqNum").value = Number(kUnsigned, 0);
  }
  enabled_ = on;
  interrogated_ &= on;
  field("RptEna").value = Flag(kBoolean, on);
  if (!on && !buffered_) purge();
  return Access::kDone;
}

// Zero asks for all that is kept.
Access ReportBlock::resume(Bytes entryId) {
  const std::uint64_t id = ByteReader(entryId).u64be();
  const auto seen = std::ranges::find(entries_, id, &Entry::id);
  if (id != 0 && seen == entries_.end()) return Access::kWrongValue;
  next_ = id == 0 ? 0 : static_cast<std::size_t>(seen - entries_.begin()) + 1;
  // Dropped entries were older than all that are kept, so whoever has seen a kept one lacks
  // nothing after it.
  overflow_ = id == 0 && overflow_;
  field("EntryID").value = EntryId(id);
  return Access::kDone;
}

// What may be written only while the block is off.
Access ReportBlock::configure(Peer& peer, Node& leaf, const Element& value) {
  if (enabled_) return Access::kUnavailable;
  if (leaf.name == "EntryID") return resume(value.body);
  if (leaf.name == "PurgeBuf") {
    if (value.boolean()) purge();
    return Access::kDone;
  }
  Buffer written = leaf.type.kind == kBits ? Bits(MaskOf(value), -leaf.type.size)
                                           : Wrap(leaf.type.kind, {value.body});
  // A client that comes back and writes the same settings must not lose what was kept, so this
  // stands before the purge.
  if (leaf.value == written) return Access::kDone;
  if (leaf.name == "DatSet") {
    const std::string reference = value.text();
    const DataSet* set = peer.dataSet(model_, reference);
    // An empty reference takes the set away. Sets with '@' belong to the peer and go with it,
    // while a buffered block goes on collecting.
    if (!reference.empty() && (set == nullptr || (buffered_ && reference.starts_with('@'))))
      return Access::kWrongValue;
    use(set);
    field("ConfRev").value = Number(kUnsigned, (field("ConfRev").integer() + 1) & 0xFFFFFFFF);
  }
  leaf.value = std::move(written);
  triggers_ = mask("TrgOps");
  // Kept items are numbered by their places in the data set and were chosen by the old settings.
  // After a change of `DatSet`, `segment` would look them up in the wrong set.
  if (leaf.name != "OptFlds" && !leaf.name.starts_with("Resv")) purge();
  return Access::kDone;
}

// Whoever writes to a block has it until he gives it back or is gone.
Access ReportBlock::write(const std::shared_ptr<Peer>& peer, Node& leaf, const Element& value,
                          double now) {
  if (std::ranges::count(kOnlyRead, leaf.name) != 0) return Access::kDenied;
  if (owner_ && owner_ != peer) return Access::kUnavailable;
  Access result = Access::kDone;
  // `GI` only leaves a mark for `tick`. Without the trigger for it, the write succeeds and does
  // nothing.
  if (leaf.name == "RptEna")
    result = enable(value.boolean(), now);
  else if (leaf.name != "GI")
    result = configure(*peer, leaf, value);
  else if (value.boolean() && !enabled_)
    result = Access::kUnavailable;
  else if (value.boolean() && (triggers_ & kInterrogation) != 0)
    interrogated_ = true;
  if (result != Access::kDone) return result;

  owner_ = peer;
  if (!buffered_) field("Resv").value = Flag(kBoolean, true);
  // An unbuffered block that is turned off stays with its owner until `Resv` is written false. A
  // buffered one without a time in `ResvTms` is free as soon as it's off.
  const bool reserved = !buffered_ || (node_.child("ResvTms") && field("ResvTms").integer() != 0);
  const bool zero = NumberOf(value) == 0;
  if (zero && (leaf.name.starts_with("Resv") || (leaf.name == "RptEna" && !reserved)))
    leave(*peer, now);
  return result;
}

void ReportBlock::leave(const Peer& peer, double now) {
  if (owner_.get() != &peer) return;
  // Off first, then no owner, as `tick` uses the owner of an enabled block.
  enable(false, now);
  owner_.reset();
  if (Node* reservation = node_.child(buffered_ ? "ResvTms" : "Resv"))
    reservation->value = reservation->holding(0);
  if (field("DatSet").data().text().starts_with('@')) {
    use(nullptr);
    field("DatSet").value = Text(kVisible, "");
  }
}

// A first reading changes a point's quality with its state. An event of a point that was unknown is
// a change of its state alone, so that it can be told from that.
void ReportBlock::notice(const std::vector<const Node*>& changed, double now, bool event) {
  if (!enabled_ && !buffered_) return;
  Items items;
  for (const Node* leaf : changed) {
    // A value that was updated to another one has changed, too.
    std::uint32_t reasons = leaf->triggers & triggers_;
    if (event && reasons != 0) reasons |= triggers_ & kDataChange;
    // Data change outweighs the rest. An event on a leaf with 8 in a block with 10 gives 8 | 2 =
    // 10, which counts as 2.
    const std::uint32_t reason = (reasons & kDataChange) != 0 ? kDataChange : reasons;
    // A set may name the leaf or a structure above it, so every level is looked up. A structure
    // collects the reasons of its leaves.
    for (const Node* node = leaf; reason != 0 && node != nullptr; node = node->parent)
      for (auto [at, end] = places_.equal_range(node); at != end; ++at)
        items[at->second].reasons |= reason;
  }
  if (items.empty()) return;
  // A second change of a member doesn't wait, or the first would be lost.
  if (std::ranges::any_of(items, [this](auto& item) { return gathered_.contains(item.first); }))
    flush();
  if (gathered_.empty()) gatheredSince_ = now;
  // Members are encoded here, so the leaves must hold their new values already.
  EncodedOnce encoded;
  for (auto& [place, item] : items)
    gathered_[place] = {item.reasons, encoded(set_->members[place])};
}

void ReportBlock::flush() {
  if (!gathered_.empty()) enter(std::exchange(gathered_, {}));
}

void ReportBlock::enterAll(Trigger reason) {
  // Changes gathered before go in first, or they would follow the newer values.
  flush();
  Items items;
  EncodedOnce encoded;
  for (std::size_t place = 0; place < set_->members.size(); ++place)
    items[place] = {reason, encoded(set_->members[place])};
  enter(std::move(items));
  if (reason == kInterrogation) lastInterrogation_ = lastId_;
}

void ReportBlock::enter(Items items) {
  std::size_t bytes = 0;
  for (const auto& [place, item] : items) bytes += item.value.size() + kItemBytes;
  // Ids begin at the time, so that a client's id from before a restart means no other entry.
  const double time = TimeOfDay();
  // The first id holds the time in its upper half and 1 in the lower; later ones count up. It
  // can't be 0, which `resume` takes as the start.
  lastId_ = lastId_ != 0 ? lastId_ + 1 : std::uint64_t{SaturatedTo<std::uint32_t>(time)} << 32 | 1;
  entries_.push_back({lastId_, time, gatheredSince_, std::move(items), bytes});
  // Above 256 KiB, entries that were already passed by `next_` are dropped. Unsent ones go only
  // above 1 MiB, and that is marked as an overflow. The newest entry stays whatever its size.
  bytes_ += bytes;
  while (bytes_ > kMostBytes && entries_.size() > 1 && next_ > 0) dropOldest();
  // Those that nobody has seen yet get more room.
  while (bytes_ > 4 * kMostBytes && entries_.size() > 1) {
    dropOldest();
    overflow_ = true;
  }
}

void ReportBlock::dropOldest() {
  bytes_ -= entries_.front().bytes;
  entries_.pop_front();
  if (next_ > 0) --next_;
}

// No client has been told any of these.
void ReportBlock::forget(double after, double until) {
  // Takes out the entries whose `since` lies after `after` and up to `until`: of 1, 5 and 9 with
  // the bounds 1 and 5, only 5. `next_` isn't moved, so they must all be unsent.
  const auto behind = [this](double time) {
    return std::ranges::find_if(entries_, [=](const Entry& one) { return one.since > time; });
  };
  const auto first = behind(after), last = behind(until);
  if (first >= last) return;
  for (auto entry = first; entry != last; ++entry) bytes_ -= entry->bytes;
  entries_.erase(first, last);
}

Buffer ReportBlock::segment(const Entry& entry, Items::const_iterator from,
                            Items::const_iterator to, std::optional<int> number) const {
  std::uint32_t options = (mask("OptFlds") & ~kSegments) | (number ? +kSegments : 0);
  if (!buffered_) options &= ~(kOverflow | kEntryId);
  const std::string id = field("RptID").data().text();
  Buffer out = Text(kVisible, id.empty() ? node_.fullName().reference() : id);
  const auto add = [&](Option option, const Buffer& value) {
    if ((options & option) != 0) Append(out, value);
  };
  Append(out, Bits(options, kOptionBits));
  add(kSequenceNumber, field("SqNum").value);
  add(kTimeStamp, BinaryTime(entry.time));
  add(kDataSetName, field("DatSet").value);
  add(kOverflow, Flag(kBoolean, overflow_));
  add(kEntryId, EntryId(entry.id));
  add(kRevision, field("ConfRev").value);
  add(kSegments, Number(kUnsigned, number.value_or(0)));
  add(kSegments, Flag(kBoolean, to != entry.items.end()));

  // The bits cover the whole set, even in a segment: items 1 and 3 of five members give 01010.
  // References, values and reasons follow in that same order, by which the client matches them.
  std::vector<bool> included(set_->members.size());
  for (auto at = from; at != to; ++at) included[at->first] = true;
  Append(out, Bits(included));
  for (auto at = from; at != to && (options & kReferences) != 0; ++at)
    Append(out, Text(kVisible, set_->members[at->first]->fullName().reference()));
  for (auto at = from; at != to; ++at) Append(out, at->second.value);
  for (auto at = from; at != to; ++at) add(kReasons, Bits(at->second.reasons, kTriggerBits));
  return InformationReport(Wrap(kListName, {Text(Name::kVmd, "RPT")}), out);
}

void ReportBlock::send(const Entry& entry) {
  constexpr std::size_t kLonger = 16;  // the lengths in front grow with what they hold
  Association& association = owner_->association;
  const auto end = entry.items.end();
  auto from = entry.items.begin();
  if (association.send(segment(entry, from, end, std::nullopt))) from = end;
  for (int number = 0; from != end; ++number) {
    const std::size_t head = segment(entry, from, from, number).size();
    auto to = from;
    // Each item counts with what it adds to an empty report. With a head of 60, items of 500 and a
    // limit of 1000, the size runs 76, 576, 1076, so one item goes into each segment.
    for (std::size_t size = head + kLonger; to != end; ++to) {
      size += segment(entry, to, std::next(to), number).size() - head;
      // At least one item goes in, or the loop would never end.
      if (size > association.terms().mostPdu && to != from) break;
    }
    // A client that is left without a value must not believe that it has them all.
    if (!association.send(segment(entry, from, to, number)))
      return association.abort("a member of a report is longer than a message");
    from = to;
  }
  overflow_ = false;
  Node& sequence = field("SqNum");
  // Moves on only after the last segment, so all segments of a report share a number. With 8 bits,
  // 0 follows 255.
  sequence.value = Number(kUnsigned, (sequence.integer() + 1) % (1 << sequence.type.size));
  if (!buffered_) return;
  field("EntryID").value = EntryId(entry.id);
  field("TimeofEntry").value = BinaryTime(entry.time);
}

void ReportBlock::tick(double now) {
  const auto seconds = [this](const char* name) {
    return static_cast<double>(field(name).integer()) / 1000;
  };
  // This comes before the test for an enabled block, since a buffered one collects without a
  // client, too.
  if (!gathered_.empty() && HasPassed(seconds("BufTm"), gatheredSince_, now)) flush();
  // All values are much work. They wait for a client that has yet to take what it was told.
  if (!enabled_ || owner_->congested()) return;
  if (std::exchange(interrogated_, false)) enterAll(kInterrogation);
  const double period = seconds("IntgPd");
  if ((triggers_ & kIntegrity) != 0 && period > 0 && HasPassed(period, integritySince_, now)) {
    // Keeps a steady beat: with a period of 10 from 100, a tick at 113 goes on from 110. At 125
    // two periods have passed, so it starts anew from there instead of catching up.
    integritySince_ = HasPassed(2 * period, integritySince_, now) ? now : integritySince_ + period;
    enterAll(kIntegrity);
  }
  // Of the interrogations only the last one tells how things stand.
  while (next_ < entries_.size() && owner_->association.open() && !owner_->congested()) {
    const Entry& entry = entries_[next_++];
    const auto first = entry.items.begin();
    // All items of an interrogation have the same reason, so the first one tells.
    const bool old = first != entry.items.end() && first->second.reasons == kInterrogation &&
                     entry.id != lastInterrogation_;
    if (!old) send(entry);
  }
}

Reports::Reports(Model& model) {
  for (const ReportControl& control : model.reportControls)
    for (Node* instance : control.instances) blocks_.try_emplace(instance, model, *instance);
}

Access Reports::write(const std::shared_ptr<Peer>& peer, Node& field, const Element& value,
                      double now) {
  const auto block = blocks_.find(field.parent);
  return block != blocks_.end() ? block->second.write(peer, field, value, now) : Access::kDenied;
}

void Reports::notice(const std::vector<const Node*>& changed, double now, bool event) {
  for (auto& [node, block] : blocks_) block.notice(changed, now, event);
}

void Reports::tick(double now) {
  for (auto& [node, block] : blocks_) block.tick(now);
}

void Reports::leave(const Peer& peer, double now) {
  for (auto& [node, block] : blocks_) block.leave(peer, now);
}

void Reports::forget(double after, double until) {
  for (auto& [node, block] : blocks_) block.forget(after, until);
}

bool Reports::uses(const DataSet& set) const {
  // Blocks keep pointers to their sets, so the address decides, whether a block is on or off.
  return std::ranges::any_of(blocks_, [&set](auto& one) { return one.second.dataSet() == &set; });
}

}  // namespace mms
