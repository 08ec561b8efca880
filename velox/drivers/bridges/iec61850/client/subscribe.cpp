// Enabling the IED's report control blocks, and taking their reports.
//
// The IED itself is asked what a block's data set holds, since its file may be out of date. Of a
// block's instances the first free one is taken. A dynamic block is first given a data set of
// what no other block tells.
#include <algorithm>
#include <cmath>
#include <limits>
#include <unordered_set>

#include "base/time/xtime.h"
#include "drivers/bridges/iec61850/client/port.h"

namespace iec61850 {
namespace {

using mms::Buffer;
using mms::Node;
using mms::Reply;

constexpr std::uint32_t kEveryTrigger = 0x3E;
constexpr int kIntegrityMilliseconds = 108000, kReservedSeconds = 5;
constexpr std::uint32_t kOptions =
    mms::kSequenceNumber | mms::kTimeStamp | mms::kReasons | mms::kDataSetName | mms::kRevision;
constexpr std::size_t kMostMembers = 100, kFewestMembers = 5;  // of a data set of our own

class Subscriber : public std::enable_shared_from_this<Subscriber> {
 public:
  Subscriber(ClientPort& port, std::vector<const mms::ReportControl*> controls, Then then)
      : port_(port), controls_(std::move(controls)), then_(std::move(then)) {}

  void look();

 private:
  using Step = void (Subscriber::*)(const Reply&);

  const mms::ReportControl& control() const { return *controls_[control_]; }
  const Node& block() const { return *control().instances[instance_]; }
  bool dynamic() const { return control().dataSet.empty(); }
  Buffer variable(const char* field) const;
  mms::Name ownSet(bool whole) const;  // that we give a dynamic block
  void ask(Buffer service, Step step);
  void nextInstance();
  void nextControl();

  void takeState(const Reply& reply);
  void compareSet(const Reply& reply);
  void giveUpSet();
  void clearSet(const Reply&);
  void deleteSet();
  void defineSet(const Reply&);
  void takeDefined(const Reply& reply);
  void defineLess(const Reply& reply);
  void askMembers(Step step);
  void takeMembers(const Reply& reply);
  void enable();
  void takeEnabled(const Reply& reply);
  std::vector<ALLDATAVALUE*> rowsIn(const std::vector<Node*>& members) const;
  std::vector<Node*> unreported() const;

  ClientPort& port_;
  std::vector<const mms::ReportControl*> controls_;
  Then then_;
  std::size_t control_ = 0, instance_ = 0;
  bool taken_ = false;  // an instance of this block is another client's, or refused for now
  bool gap_ = false;    // a block gives no interrogation: what changed before it began is unknown
  bool kept_ = false;   // a data set of our own is still there
  std::size_t most_ = kMostMembers;  // members that the IED takes in a set
  bool takesNone_ = false;           // however few they are
  bool askedTwice_ = false;
  bool configured_ = false;  // as we would
  Subscription found_{};
  std::uint32_t triggers_ = 0;
  std::int64_t integrity_ = 0;                 // milliseconds
  std::size_t triggersAt_ = 0, enableAt_ = 0;  // in the write
};

// By name: the IED's block may have other attributes than its file lets us expect.
Buffer Subscriber::variable(const char* field) const {
  mms::Name name = block().fullName();
  name.item += std::string("$") + field;
  return name.variable();
}

void Subscriber::ask(Buffer service, Step step) {
  port_.ask(std::move(service),
            [self = shared_from_this(), step](const Reply& reply) { (*self.*step)(reply); });
}

void Subscriber::nextControl() {
  ++control_;
  instance_ = 0;
  taken_ = false;
  look();
}

void Subscriber::nextInstance() {
  ++instance_;
  look();
}

void Subscriber::look() {
  if (control_ == controls_.size()) return gap_ ? Poll(port_, true, then_) : then_();
  if (dynamic() && unreported().empty()) {
    // What the IED hasn't given yet may be left for this block.
    if (std::ranges::any_of(port_.szAllDataValue, &ALLDATAVALUE::isMissing))
      port_.session.occupied.push_back(&control());
    return nextControl();
  }
  if (instance_ == control().instances.size()) {
    if (taken_) port_.session.occupied.push_back(&control());
    return nextControl();
  }
  if (std::ranges::count(port_.ForbidlistOfReportControlBlockInstanstList, instance_ + 1) != 0)
    return nextInstance();
  Buffer variables;
  for (const char* field : {"RptEna", "RptID", "DatSet", "TrgOps", "IntgPd"})
    mms::Append(variables, variable(field));
  ask(mms::ReadRequest(variables), &Subscriber::takeState);
}

void Subscriber::takeState(const Reply& reply) {
  const std::vector<mms::Element> values = reply.values();
  const bool known =
      values.size() == 5 && values[0].tag == mms::kBoolean && values[2].tag != mms::kFailure;
  taken_ |= known ? values[0].boolean() : IsRefusedForNow(reply) || IsRefusedForNow(reply, 2);
  if (!known || values[0].boolean()) return nextInstance();
  const std::string id = values[1].text();
  found_ = {&block(), id.empty() ? block().fullName().reference() : id, values[2].text()};
  triggers_ = mms::MaskOf(values[3]);
  kept_ = false;
  integrity_ = values[4].integer();
  configured_ = triggers_ == kEveryTrigger && integrity_ == kIntegrityMilliseconds;
  if (!dynamic())
    return found_.dataSet.empty() ? nextInstance() : askMembers(&Subscriber::takeMembers);
  if (found_.dataSet != ownSet(true).reference() && found_.dataSet != ownSet(false).reference())
    return giveUpSet();
  askMembers(&Subscriber::compareSet);
}

// One that the IED takes no larger has another name. So whoever finds it, behind a restart or as
// the other unit, leaves it as it is.
mms::Name Subscriber::ownSet(bool whole) const {
  return {mms::Name::kDomain, block().device().name,
          (whole ? "LLN0$ds" : "LLN0$dp") + block().name};
}

// An IED empties a block's buffer when its data set changes, and with it the events of the time
// without a connection. So a set that an earlier one has left stays when it has all that we want.
void Subscriber::compareSet(const Reply& reply) {
  for (const mms::Element& member : reply.service().child(0xA1).children())
    found_.members.push_back(port_.remote_vmd_ctrl->find(member));
  if (found_.dataSet == ownSet(false).reference() && !found_.members.empty())
    most_ = found_.members.size();
  kept_ = std::ranges::all_of(unreported(), [this](const Node* object) {
    return std::ranges::count(found_.members, object) != 0;
  });
  if (kept_) return enable();
  found_.members.clear();
  giveUpSet();
}

void Subscriber::giveUpSet() {
  ask(mms::WriteRequest(variable("DatSet"), mms::Text(mms::kVisible, "")), &Subscriber::clearSet);
}

// States go to buffered blocks. An unbuffered one takes whatever is left.
std::vector<Node*> Subscriber::unreported() const {
  std::size_t size = 0;
  std::vector<Node*> objects;
  std::unordered_set<const Node*> listed;
  const std::size_t room = port_.current().link.client->association.terms().mostPdu / 2;
  for (const ALLDATAVALUE& row : port_.szAllDataValue) {
    const std::string_view constraint = row.leaf->constraint();
    if (!row.isLive() || row.reported || !row.exists ||
        (row.leaf->triggers & mms::kDataChange) == 0 ||
        (constraint != "ST" && (constraint != "MX" || control().buffered)))
      continue;
    if (listed.size() == most_ || size > room) break;
    if (!listed.insert(row.leaf->object()).second) continue;
    objects.push_back(row.leaf->object());
    size += mms::VariableOf(*objects.back()).size();
  }
  return objects;
}

void Subscriber::clearSet(const Reply& reply) {
  if (!reply.written()) {
    taken_ = true;
    return nextInstance();
  }
  deleteSet();
}

// What is left under that name may hold other members.
void Subscriber::deleteSet() {
  Buffer names = ownSet(true).encoded();
  if (most_ < kMostMembers) mms::Append(names, ownSet(false).encoded());
  ask(mms::Wrap(mms::kDeleteList, {mms::Number(0x80, 0), mms::Wrap(0xA1, {names})}),
      &Subscriber::defineSet);
}

void Subscriber::defineSet(const Reply&) {
  const std::vector<Node*> objects = unreported();
  const mms::Name name = ownSet(most_ == kMostMembers || objects.size() < most_);
  found_.dataSet = name.reference();
  Buffer variables;
  for (const Node* object : objects) mms::Append(variables, mms::VariableOf(*object));
  ask(mms::Wrap(mms::kDefineList, {name.encoded(), mms::Wrap(0xA0, {variables})}),
      &Subscriber::takeDefined);
}

// An IED that takes a smaller set may only have been busy before. So it gets the whole once more.
void Subscriber::takeDefined(const Reply& reply) {
  if (reply.pdu != mms::kResponse) return askMembers(&Subscriber::defineLess);
  if (found_.dataSet == ownSet(true).reference() || std::exchange(askedTwice_, true))
    return askMembers(&Subscriber::takeMembers);
  deleteSet();
  most_ = kMostMembers;
}

// Many IEDs take fewer than a hundred. The next block tells what is left, and what no block tells
// is polled. One that takes no set at all is asked for each block once.
void Subscriber::defineLess(const Reply& reply) {
  if (takesNone_ || reply.pdu == mms::kResponse) return takeMembers(reply);
  const std::size_t half = unreported().size() / 2;
  takesNone_ = half < kFewestMembers;
  most_ = takesNone_ ? kMostMembers : half;
  takesNone_ ? takeMembers(reply) : deleteSet();
}

void Subscriber::askMembers(Step step) {
  ask(mms::Wrap(mms::kGetListAttributes, {mms::Name::OfReference(found_.dataSet).encoded()}), step);
}

// Those that no block tells yet.
std::vector<ALLDATAVALUE*> Subscriber::rowsIn(const std::vector<Node*>& members) const {
  std::vector<ALLDATAVALUE*> rows;
  for (Node* member : members) {
    if (member == nullptr) continue;
    member->forEachLeaf([&](const Node& leaf) {
      for (auto [at, end] = port_.rowsOf.equal_range(&leaf); at != end; ++at)
        if (ALLDATAVALUE& row = port_.szAllDataValue[at->second];
            row.leaf == &leaf && row.isLive() && !row.reported)
          rows.push_back(&row);
    });
  }
  return rows;
}

void Subscriber::takeMembers(const Reply& reply) {
  if (IsRefusedForNow(reply)) {
    port_.session.occupied.push_back(&control());
    return nextControl();
  }
  for (const mms::Element& member : reply.service().child(0xA1).children())
    found_.members.push_back(port_.remote_vmd_ctrl->find(member));
  rowsIn(found_.members).empty() ? nextControl() : enable();
}

// An IED may refuse any of these and still report. Only RptEna counts.
void Subscriber::enable() {
  Buffer variables, values;
  std::size_t count = 0;
  const auto write = [&](const char* field, const Buffer& value) {
    mms::Append(variables, variable(field));
    mms::Append(values, value);
    return count++;
  };
  const bool buffered = control().buffered;
  if (!buffered) write("Resv", mms::Flag(mms::kBoolean, true));
  if (block().child("ResvTms")) write("ResvTms", mms::Number(mms::kInteger, kReservedSeconds));
  if (dynamic() && !kept_) write("DatSet", mms::Text(mms::kVisible, found_.dataSet));
  write("OptFlds",
        mms::Bits(kOptions | (buffered ? mms::kOverflow | mms::kEntryId : 0), mms::kOptionBits));
  triggersAt_ = 0;
  if (!configured_ && (dynamic() || port_.reporttrgoptreconfigflag)) {
    triggersAt_ = write("TrgOps", mms::Bits(kEveryTrigger, mms::kTriggerBits));
    write("IntgPd", mms::Number(mms::kUnsigned, kIntegrityMilliseconds));
  }
  if (const auto last = port_.dblEntryId.find(&block()); last != port_.dblEntryId.end())
    write("EntryID", mms::Wrap(mms::kOctets, {last->second}));
  enableAt_ = write("RptEna", mms::Flag(mms::kBoolean, true));
  write("GI", mms::Flag(mms::kBoolean, true));
  found_.enabledAt = port_.now;
  found_.fresh = !buffered || (dynamic() && !kept_);
  found_.begins = !found_.fresh;
  if (buffered)
    found_.heardTo = &port_.heardTo.try_emplace(found_.members, port_.heardFromTwin).first->second;
  // The first report may be ahead of the answer.
  port_.session.subscriptions.push_back(found_);
  ask(mms::WriteRequest(variables, values), &Subscriber::takeEnabled);
}

void Subscriber::takeEnabled(const Reply& reply) {
  if (!reply.written(enableAt_)) {
    port_.session.subscriptions.pop_back();
    taken_ = true;
    return nextInstance();
  }
  VLOG("port %d: %s reports\n", port_.commid + 1, block().fullName().reference().c_str());
  if (triggersAt_ != 0 && reply.written(triggersAt_)) triggers_ = kEveryTrigger;
  if (triggersAt_ != 0 && reply.written(triggersAt_ + 1)) integrity_ = kIntegrityMilliseconds;
  if ((triggers_ & mms::kIntegrity) != 0)
    port_.session.subscriptions.back().integrity = static_cast<double>(integrity_) / 1000;
  port_.session.subscriptions.back().heardAt = port_.now;
  const bool interrogated = (triggers_ & mms::kInterrogation) != 0 && reply.written(enableAt_ + 1);
  gap_ |= !interrogated;
  const std::unordered_set<const Node*> members(found_.members.begin(), found_.members.end());
  const auto tells = [&](const Node* leaf, std::uint32_t trigger) {
    if ((leaf->triggers & triggers_ & trigger) == 0) return false;
    while (leaf != nullptr && !members.contains(leaf)) leaf = leaf->parent;
    return leaf != nullptr;
  };
  for (ALLDATAVALUE* row : rowsIn(found_.members)) {
    const Node* quality = row->leaf->beside("q");
    row->reported = tells(row->leaf, mms::kDataChange | mms::kDataUpdate) &&
                    (quality == nullptr || tells(quality, mms::kQualityChange));
    row->interrogated = interrogated;
  }
  nextControl();
}

// Blocks may share their RptID. Without the data set's name that must be one block's alone.
Subscription* SubscriptionOf(Session& session, const mms::Report& report, bool byId) {
  Subscription* found = nullptr;
  for (Subscription& one : session.subscriptions) {
    if (byId ? one.id != report.id : one.dataSet != report.dataSet) continue;
    if (one.members.size() != report.members) continue;
    if (found != nullptr && found->dataSet != one.dataSet) return nullptr;
    if (found == nullptr || one.id == report.id) found = &one;
  }
  return found;
}

template <class Visit>
void ForEachRow(ClientPort& port, Node& member, Visit visit) {
  member.forEachLeaf([&](const Node& leaf) {
    for (auto [at, end] = port.rowsOf.equal_range(&leaf); at != end; ++at)
      visit(port.szAllDataValue[at->second]);
  });
}

template <class Visit>
void ForEachRow(ClientPort& port, const Subscription& block, Visit visit) {
  for (Node* member : block.members)
    if (member != nullptr) ForEachRow(port, *member, visit);
}

void PollAgain(ClientPort& port, Node& member) {
  ForEachRow(port, member, [](ALLDATAVALUE& row) { row.reported = false; });
}

// A block without an interrogation doesn't say when it has told all that it had kept. Some IEDs
// take minutes for that. They tell what happens now when their reports' times go on as ours does.
bool MayTellKept(const ClientPort& port, const Subscription& block) {
  constexpr double kKeptFollows = 10, kLongest = 180;  // seconds
  const bool repeats = block.repeats && !mms::HasPassed(kKeptFollows, block.aheadSince, port.now);
  return !mms::HasPassed(repeats ? kLongest : kKeptFollows, block.enabledAt, port.now);
}

// An entry brings its whole data object and doesn't say which of its states has changed. Of general
// and phases those that are on have; the others may never have moved.
void NoteChanges(ClientPort& port, const Subscription& block, std::span<const mms::Change> leaves,
                 std::uint32_t reasons) {
  const bool begins = MayTellKept(port, block);
  const auto isState = [](const mms::Change& one) {
    return (one.leaf->triggers & mms::kDataChange) != 0;
  };
  const bool alone = std::ranges::count_if(leaves, isState) == 1;
  for (const mms::Change& one : leaves) {
    const bool told =
        alone || one.leaf->name == "stVal" || mms::NumberOf(mms::Parse(one.value)).value_or(0) != 0;
    for (auto [at, end] = port.rowsOf.equal_range(one.leaf); at != end; ++at)
      if (ALLDATAVALUE& row = port.szAllDataValue[at->second]; row.leaf == one.leaf) {
        row.changed = told && (reasons & mms::kDataChange) != 0;
        row.kept = !block.fresh && reasons != 0 && (row.interrogated || begins);
      }
  }
}

// An instance of a buffered block begins with all that it has kept: behind a cut, when the IED
// still holds the former one for the lost connection, or when it doesn't know the last entry.
// Masters know what is older than the last entry that they have heard.
bool IsKnown(const ClientPort& port, const Subscription& block, const mms::Report& report) {
  constexpr double kClockStartsAnew = 5 * 365 * 86400.0;  // so far back, in seconds
  if (!block.begins || !MayTellKept(port, block) || block.heardTo == nullptr || !report.time)
    return false;
  const double older = *block.heardTo - *report.time;
  return older > 0 && older < kClockStartsAnew;
}

// How things stand may be ahead of what was kept.
void NoteNews(Subscription& block, const mms::Report& report) {
  constexpr std::uint32_t kStanding = mms::kInterrogation | mms::kIntegrity;
  if (block.heardTo == nullptr || !report.time ||
      std::ranges::all_of(report.items, [](const mms::Report::Item& item) {
        return item.reasons != 0 && (item.reasons & ~kStanding) == 0;
      }))
    return;
  block.begins = false;
  *block.heardTo = *report.time;
}

void ReadBlock(ClientPort& port, const Subscription& block, From from, Then then) {
  std::unordered_set<Node*> nodes;
  ForEachRow(port, block, [&nodes](ALLDATAVALUE& row) { nodes.insert(row.readAs()); });
  const auto each = [&port, from](Node&, const std::vector<mms::Change>& leaves, bool) {
    Deliver(port, leaves, from);
  };
  ReadNodes(port.current(), {nodes.begin(), nodes.end()}, each, std::move(then));
}

// The points are read meanwhile. A slow IED has answered before it is asked again.
void PassOver(ClientPort& port, Subscription& block, const mms::Report& report) {
  constexpr double kLineVaries = 1, kReadAgain = 5;  // seconds
  constexpr double kNotYet = std::numeric_limits<double>::infinity();
  const double ahead = *report.time - port.now;
  if (!std::exchange(block.repeats, true) || std::abs(ahead - block.ahead) > kLineVaries) {
    block.ahead = ahead;
    block.aheadSince = port.now;
  }
  double& readAt = port.session.readAt[block.block];
  if (mms::HasPassed(kReadAgain, readAt, port.now)) {
    readAt = kNotYet;
    ReadBlock(port, block, From::kGlance, [&port, &readAt] { readAt = port.now; });
  }
  for (const mms::Report::Item& item : report.items) {
    std::vector<mms::Change> leaves;
    Node* member = block.members[item.place];
    if (member != nullptr && member->split(item.value, leaves)) NoteKnown(port, leaves);
  }
}

// From a clock that is slow or was set back news looks old, too, and was passed over.
void LookForNews(ClientPort& port, const Subscription& block) {
  ForEachRow(port, block, [](ALLDATAVALUE& row) { row.onlyRead = false; });
  mms::Name interrogation = block.block->fullName();
  interrogation.item += "$GI";
  port.ask(mms::WriteRequest(interrogation.variable(), mms::Flag(mms::kBoolean, true)),
           [](const Reply&) {});
  ReadBlock(port, block, From::kRead, [] {});  // not every block has an interrogation
}

}  // namespace

// Buffered blocks lose nothing, so they come first; dynamic ones take what is left.
std::vector<const mms::ReportControl*> AllReportControls(const ClientPort& port) {
  std::vector<const mms::ReportControl*> controls;
  const REPORTDEF& dynamic = port.szReportDef;
  for (const mms::ReportControl& control : port.remote_vmd_ctrl->reportControls) {
    const auto& names =
        control.buffered ? dynamic.dblBufferedReportName : dynamic.dblUnBufferedReportName;
    if (!control.dataSet.empty() ||
        std::ranges::count(names, control.instances.front()->fullName().reference()) != 0)
      controls.push_back(&control);
  }
  std::ranges::stable_sort(controls, {}, [](const mms::ReportControl* control) {
    return std::pair(control->dataSet.empty(), !control->buffered);
  });
  return controls;
}

void Subscribe(ClientPort& port, std::vector<const mms::ReportControl*> controls, Then then) {
  std::make_shared<Subscriber>(port, std::move(controls), std::move(then))->look();
}

void TakeReport(ClientPort& port, const mms::Report& report) {
  Subscription* subscription = SubscriptionOf(port.session, report, false);
  if (subscription == nullptr) subscription = SubscriptionOf(port.session, report, true);
  if (subscription == nullptr) {
    // Whatever it told is read instead, from now on.
    for (ALLDATAVALUE& row : port.szAllDataValue) row.reported = false;
    return;
  }
  subscription->heardAt = port.now;
  if (report.overflow)
    VLOG("port %d: the IED has lost entries of %s\n", port.commid + 1, subscription->id.c_str());
  if (!report.entryId.empty()) port.dblEntryId[subscription->block] = mms::Copy(report.entryId);
  if (IsKnown(port, *subscription, report)) return PassOver(port, *subscription, report);
  NoteNews(*subscription, report);
  std::vector<mms::Change> leaves;
  for (const mms::Report::Item& item : report.items) {
    Node* member = subscription->members[item.place];
    const std::size_t before = leaves.size();
    if (member == nullptr) continue;
    if (member->split(item.value, leaves)) {
      NoteChanges(port, *subscription, std::span(leaves).subspan(before), item.reasons);
      continue;
    }
    leaves.resize(before);
    PollAgain(port, *member);
  }
  // What has become known with its quality is the IED's own first reading, and not a change.
  for (const mms::Report::Item& item : report.items)
    if (Node* member = subscription->members[item.place];
        member != nullptr && (item.reasons & mms::kQualityChange) != 0)
      ForEachRow(port, *member, [](ALLDATAVALUE& row) { row.changed = false; });
  Deliver(port, leaves, From::kReport, report.time);
}

void WatchReports(ClientPort& port) {
  constexpr double kPause = 2;  // seconds; what was kept comes without one
  for (Subscription& one : port.session.subscriptions) {
    const bool pauses = mms::HasPassed(kPause, one.heardAt, port.now);
    if (one.repeats && (pauses || !MayTellKept(port, one))) {
      one.begins = one.repeats = false;
      LookForNews(port, one);
    }
    if (one.integrity <= 0 || !mms::HasPassed(2 * one.integrity, one.heardAt, port.now)) continue;
    VLOG("port %d: %s no longer reports\n", port.commid + 1, one.id.c_str());
    one.integrity = 0;
    for (Node* member : one.members)
      if (member != nullptr) PollAgain(port, *member);
  }
}

// What a block tells next is newer than what was read, unless it has yet to tell what it had kept.
void GiveUpReports(ClientPort& port) {
  for (const Subscription& one : port.session.subscriptions)
    if (!MayTellKept(port, one))
      ForEachRow(port, one, [](ALLDATAVALUE& row) { row.onlyRead &= row.interrogated; });
  for (ALLDATAVALUE& row : port.szAllDataValue) {
    row.reported = false;
    row.firstAt = 0;  // the IED may have started anew, and its clock isn't set yet
  }
}

void LeaveToTwin(ClientPort& port) {
  constexpr double kIedClocksErr = 600;  // seconds
  port.heardFromTwin = TimeOfDay() - kIedClocksErr;
  for (auto& [members, time] : port.heardTo) time = std::max(time, port.heardFromTwin);
  // What this unit has told last is no longer what masters know.
  for (ALLDATAVALUE& row : port.szAllDataValue) row.onlyRead = true;
}

}  // namespace iec61850
