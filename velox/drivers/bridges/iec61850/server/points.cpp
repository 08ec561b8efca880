#include "drivers/bridges/iec61850/server/points.h"

#include <cmath>
#include <ctime>

#include "base/time/xtime.h"
#include "drivers/bridges/iec61850/items.h"
#include "point/eventqueue.h"
#include "point/known.h"
#include "point/pointimage.h"
#include "point/pointimage_kinds.h"

namespace iec61850 {
namespace {

// Seconds.
constexpr double kEventHolds = 5;      // then the image is believed again
constexpr double kEventIsAwaited = 1;  // a device is asked for its events behind its states

constexpr std::pair<PNT_KIND, const char*> kKinds[] = {{PNT_AI, "analog"},
                                                       {PNT_DI, "digital"},
                                                       {PNT_PI, "counter"},
                                                       {PNT_SAM, "sample"},
                                                       {PNT_FIX, "setting"}};

// Of this thread's work: waiting for a processor doesn't count.
double WorkedSeconds() {
  timespec worked{};
  ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &worked);
  return static_cast<double>(worked.tv_sec) + static_cast<double>(worked.tv_nsec) / 1e9;
}

mms::Buffer Quality(bool valid) { return mms::Bits(valid ? 0 : mms::kInvalid, mms::kQualityBits); }

// What neither the file nor a point gives a value must not look like a good zero.
void Invalidate(mms::Node& leaf) {
  if (leaf.name != "q" || leaf.type.kind != mms::kBits) return;
  bool given = false;
  leaf.parent->forEachLeaf([&given](const mms::Node& other) { given |= other.given; });
  if (!given) leaf.value = Quality(false);
}

mms::Node* GroupsOf(const mms::Model& model, const mms::Node& leaf) {
  constexpr std::string_view kBlock = "LLN0$SP$SGCB";
  if (mms::Node* own = leaf.device().find(kBlock)) return own;
  for (const auto& device : model.devices)
    if (mms::Node* block = device->find(kBlock)) return block;
  return nullptr;
}

double StateFor(const mms::Node& leaf, int status) {
  const bool on = status % 2 == 1;
  if (leaf.type.kind == mms::kBits) return on ? mms::kPositionOn : mms::kPositionOff;
  return on ? 1 : 0;
}

std::optional<double> ValueOf(const Binding& binding, const kit::Source& source) {
  if (!source.valid) return std::nullopt;
  if (binding.kind == PNT_DI) return StateFor(*binding.leaf, source.status);
  if (binding.kind == PNT_FIX) {
    const Setting setting{source.port, source.point};
    const bool edited = binding.leaf->constraint() == "SE";
    const auto value = setting.read(
        edited ? setting.editedGroup()
               : setting.groupFor(binding.groups ? binding.groups->child("ActSG")->integer() : 1));
    return value && !IsStatusSetting(source.dataType) ? *value * source.factor : value;
  }
  if (std::isnan(source.scaled())) return std::nullopt;
  return binding.kind == PNT_PI ? source.scaledReading() : source.scaled();
}

std::int64_t MillisecondsOf(DAY_TIME time) {
  return time.Year == 0 ? 0 : SystemTimeToMillseconds(&time, 0);
}

FIX_DEF& SettingRecord(int group) {
  static thread_local FIX_DEF record;
  record.fixgroupno = static_cast<BYTE>(group);
  return record;
}

}  // namespace

int Setting::editedGroup() const {
  return IsVeloxPtr(port) ? SioParam[port].m_psVelox->FixGroupNum : 0;
}

int Setting::groupFor(std::int64_t number) const {
  return number >= 1 && number <= editedGroup() ? static_cast<int>(number - 1) : 0;
}

std::optional<double> Setting::read(int group) const {
  FIX_DEF& record = SettingRecord(group);
  if (!GetPntMsg(port, point, &record, PNT_FIX, PNT_SECOND_VALUE)) return std::nullopt;
  const tagFixDatavalue value = record.fixdatavalue;
  return IsStatusSetting(record.fixdatatype) ? static_cast<float>(value.bStatus) : value.fValue;
}

// Only the first group is sure to know the setting's type and factor.
bool Setting::write(int group, double value) const {
  FIX_DEF& record = SettingRecord(0);
  if (!GetPntMsg(port, point, &record, PNT_FIX, PNT_ALL)) return false;
  record.fixgroupno = static_cast<BYTE>(group);
  if (IsStatusSetting(record.fixdatatype))
    record.fixdatavalue.bStatus = value != 0 ? 1 : 0;
  else
    record.fixdatavalue.fValue = static_cast<float>(value);
  SetPntMsg(port, point, &record, PNT_FIX, PNT_FACTOR);
  return SetPntMsg(port, point, &record, PNT_FIX, PNT_SECOND_VALUE) != 0;
}

ServedPoints::ServedPoints(int commid, mms::Model& model) : commid_(commid), model_(model) {
  for (const auto& device : model.devices) device->forEachLeaf(Invalidate);
  for (const auto& [kind, word] : kKinds) {
    for (int point = 0; point < kit::ServedCount(commid, kind); ++point) {
      const kit::Source source = kit::SourceOf(commid, kind, point);
      const std::string name(source.name.empty() ? source.sourceName : source.name);
      if (const char* why = bind(kind, point, Reference(name).in(model)))
        VLOG("port %d: %s %d \"%s\" isn't served: %s\n", commid + 1, word, point + 1, name.c_str(),
             why);
    }
  }
}

const char* ServedPoints::bind(PNT_KIND kind, int point, mms::Node* leaf) {
  if (leaf == nullptr) return "the model has no such attribute";
  static thread_local PROV_DI_PNT served;
  if (mms::Node* object = ControlObjectOf(*leaf);
      object != nullptr && kind == PNT_DI && GetPorvPntMsg(commid_, point, &served, PNT_DI) != 0 &&
      served.CtrlEnable != 0 && !controls_.emplace(object, point).second)
    return "another point controls its object";
  if (leaf->constraint() == "CO")
    return controlOf(*ControlObjectOf(*leaf)) == point ? nullptr : "it has no control";
  if (!leaf->leaf() || leaf->holding(0).empty() || leaf->object() == nullptr)
    return "the attribute holds no number or state";
  if (byLeaf_.contains(leaf)) return "another point has its attribute";

  mms::Node* twin = leaf->under(leaf->constraint() == "SG" ? "SE" : "SG");
  for (mms::Node* one : {leaf, kind == PNT_FIX ? twin : nullptr}) {
    if (one == nullptr) continue;
    Binding binding{kind, point, one, one->beside("q"), one->beside("t")};
    if (binding.quality && binding.quality->type.kind != mms::kBits) binding.quality = nullptr;
    if (binding.time && binding.time->type.kind != mms::kUtcTime) binding.time = nullptr;
    if (kind == PNT_FIX) binding.groups = GroupsOf(model_, *one);
    if (binding.quality != nullptr) {
      binding.quality->value = Quality(false);
      byQuality_.emplace(binding.quality, bindings_.size());
    }
    byLeaf_[one] = byPoint_[{kind, point}] = bindings_.size();
    bindings_.push_back(binding);
  }
  return nullptr;
}

const Binding* ServedPoints::bindingOf(const mms::Node& leaf) const {
  const auto found = byLeaf_.find(&leaf);
  return found != byLeaf_.end() ? &bindings_[found->second] : nullptr;
}

kit::Source ServedPoints::sourceOf(const Binding& binding) const {
  return kit::SourceOf(commid_, binding.kind, binding.point);
}

std::optional<int> ServedPoints::controlOf(const mms::Node& object) const {
  const auto found = controls_.find(&object);
  return found != controls_.end() ? std::optional(found->second) : std::nullopt;
}

// A value that isn't valid stays what it was. Attributes that share a quality are good together.
void ServedPoints::show(mms::Server& server, Binding& binding, std::optional<double> value,
                        double at, double now, bool event) {
  mms::Buffer encoded = value ? binding.leaf->holding(*value) : binding.leaf->value;
  if (binding.valid == value.has_value() && encoded == binding.leaf->value) return;
  event &= !binding.known || encoded != binding.leaf->value;
  binding.eventTime = 0;
  binding.valid = value.has_value();
  binding.onlyRead = binding.valid && !binding.known && !event;
  binding.known |= binding.valid;
  std::vector<mms::Change> changes{{binding.leaf, std::move(encoded)}};
  if (binding.quality != nullptr) {
    const auto [first, last] = byQuality_.equal_range(binding.quality);
    const auto valid = [this](const auto& one) { return bindings_[one.second].valid; };
    changes.push_back({binding.quality, Quality(std::all_of(first, last, valid))});
  }
  if (binding.time != nullptr) changes.push_back({binding.time, mms::UtcTime(at)});
  server.update(changes, now, event);
}

bool ServedPoints::hasNoEnd(const Binding& binding) const {
  const kit::Source source = sourceOf(binding);
  return binding.kind == PNT_DI && IsWithoutEnd(source.port, source.point);
}

void ServedPoints::takeEvent(mms::Server& server, Binding& binding, double value, DAY_TIME time,
                             double now) {
  const std::int64_t milliseconds = MillisecondsOf(time);
  const double at = milliseconds != 0 ? static_cast<double>(milliseconds) / 1000 : TimeOfDay();
  // The point comes again, and the device doesn't tell that it had gone. But that has been read, or
  // it never tells that of this one.
  const bool again = binding.eventTime != 0 && binding.eventTime < milliseconds;
  const bool stands = binding.leaf->holding(value) == binding.leaf->value;
  if (stands && again && binding.readAt) {
    show(server, binding, binding.read, std::min(at, TimeOfDay() - (now - *binding.readAt)), now);
    binding.seen = binding.read;
  } else if (stands && binding.known && (again || !binding.valid) && hasNoEnd(binding)) {
    show(server, binding, StateFor(*binding.leaf, value == StateFor(*binding.leaf, 0)), at, now);
  }
  show(server, binding, value, at, now, true);
  binding.eventTime = milliseconds;
  // When the image was first with the value, only the better time is left to take. But a first
  // reading has told of no change.
  const bool untold = std::exchange(binding.onlyRead, false);
  std::vector<mms::Change> left;
  if (untold) left.push_back({binding.leaf, binding.leaf->value});
  if (binding.time != nullptr) left.push_back({binding.time, mms::UtcTime(at)});
  server.update(left, now, untold);
  binding.eventAt = now;
  binding.readAt.reset();
  binding.eventless = false;
  binding.told = value;
}

// Events come first: they have the devices' own times, and what passed between two scans.
void ServedPoints::takeEvents(mms::Server& server, double now) {
  for (SOE_DEF event{}; ProvHaveSoeData(commid_) > 0 && ProvAndDelGetSoeData(commid_, &event) > 0;)
    if (const auto found = byPoint_.find({PNT_DI, +event.iPntNo}); found != byPoint_.end()) {
      Binding& binding = bindings_[found->second];
      takeEvent(server, binding, StateFor(*binding.leaf, event.bStatus), event.SoeTime, now);
      queued_.emplace(&binding, MillisecondsOf(event.SoeTime));
    }
  for (SOA_DEF event{}; ProvHaveSoaData(commid_) > 0 && ProvAndDelGetSoaData(commid_, &event) > 0;)
    if (const auto found = byPoint_.find({PNT_AI, +event.iPntNo}); found != byPoint_.end()) {
      Binding& binding = bindings_[found->second];
      takeEvent(server, binding, event.fValue * sourceOf(binding).factor, event.SoaTime, now);
      queued_.emplace(&binding, MillisecondsOf(event.SoaTime));
    }
}

// Some drivers leave their events with the collecting point, and most of those queue them as well.
void ServedPoints::takeRing(mms::Server& server, Binding& binding, const kit::Source& source,
                            double now) {
  if (!source.exists) return;
  const auto isNew = [&](DAY_TIME time) {
    return !queued_.contains({&binding, MillisecondsOf(time)});
  };
  SOE_DEF state;
  while (binding.kind == PNT_DI && HaveSoeDataFromBuff1(1, source.port, source.point) > 0 &&
         GetAndDelSoeDataFromBuff1(source.port, source.point, &state) > 0)
    if (isNew(state.SoeTime))
      takeEvent(server, binding, StateFor(*binding.leaf, state.bStatus), state.SoeTime, now);
  SOA_DEF analog;
  while (binding.kind == PNT_AI && HaveSoaDataFromBuff1(1, source.port, source.point) > 0 &&
         GetAndDelSoaDataFromBuff1(source.port, source.point, &analog) > 0)
    if (isNew(analog.SoaTime))
      takeEvent(server, binding, analog.fValue * source.factor, analog.SoaTime, now);
}

// A report can't be taken back, and masters keep its time as that of the trip. So a state that was
// read before its event waits for it, behind an outage or a start as well. One that has gone again
// by the time that no event has come is reported late, as of when it was read. The first one
// without an event tells nothing of the next: most breakers haven't moved before a start.
bool ServedPoints::awaitsEvent(mms::Server& server, Binding& binding, std::optional<double> value,
                               double now) {
  const bool mayHaveOne = binding.kind == PNT_DI && (!binding.eventless || value == binding.told);
  const bool isNew =
      value && (!binding.known || binding.leaf->holding(*value) != binding.leaf->value);
  if (!value || !(binding.readAt || (mayHaveOne && isNew))) {
    binding.readAt.reset();
    return false;
  }
  if (!binding.readAt) {
    binding.readAt = now;
    binding.read = value;
  }
  const bool over = mms::HasPassed(kEventIsAwaited, *binding.readAt, now);
  binding.eventless = over && binding.known;
  if (binding.eventless && binding.read == binding.told) binding.told.reset();
  if (over && value != binding.read) {
    show(server, binding, binding.read, TimeOfDay() - (now - *binding.readAt), now);
    binding.seen = binding.read;
    binding.readAt.reset();
    return awaitsEvent(server, binding, value, now);  // the newer state may have one, too
  }
  return !over;
}

// Events don't wait for the scan: a disturbance would overflow their queue.
bool ServedPoints::look(mms::Server& server, double now, bool news) {
  takeEvents(server, now);
  if (!pace_.due(now, news)) return false;
  const double before = WorkedSeconds();
  scan(server, now);
  pace_.looked(now, WorkedSeconds() - before);
  return true;
}

void ServedPoints::scan(mms::Server& server, double now) {
  takeEvents(server, now);
  for (Binding& binding : bindings_) {
    const kit::Source source = sourceOf(binding);
    takeRing(server, binding, source, now);
    const std::optional<double> value = ValueOf(binding, source);
    const bool ahead = binding.kind == PNT_DI && IsEventAhead(source.port, source.point);
    // Data concentrators tell a trip and its reclosing at once, and their states show both later.
    if (binding.eventAt && ahead) continue;
    if ((value != binding.seen || binding.readAt) && awaitsEvent(server, binding, value, now))
      continue;
    const bool overruled = binding.eventAt && mms::HasPassed(kEventHolds, *binding.eventAt, now);
    if (value == binding.seen && !overruled) continue;
    binding.seen = value;
    binding.eventAt.reset();
    // A time that the collecting driver hasn't renewed belongs to an earlier value.
    const std::int64_t stamp = MillisecondsOf(source.time);
    const bool stamped = std::exchange(binding.seenTime, stamp) != stamp && stamp != 0 && value;
    const double age = now - std::exchange(binding.readAt, std::nullopt).value_or(now);
    show(server, binding, value, stamped ? static_cast<double>(stamp) / 1000 : TimeOfDay() - age,
         now);
  }
  queued_.clear();
}

// They go to the name plates of the logical devices that show the port's points.
void ServedPoints::showVersions(mms::Server& server, int port, const char* hardware,
                                const char* software, double now) const {
  std::set<const mms::Node*> devices;
  for (const Binding& binding : bindings_)
    if (IsPort(port) && sourceOf(binding).port == SioParam[port].MasterPort)
      devices.insert(&binding.leaf->device());
  for (const mms::Node* device : devices)
    for (const auto& node : device->children)
      for (const auto& [path, text] :
           {std::pair{"DC$PhyNam$hwRev", hardware}, {"DC$PhyNam$swRev", software}})
        if (mms::Node* leaf = node->find(path); leaf && text && leaf->type.kind == mms::kVisible)
          server.update({{leaf, mms::Text(mms::kVisible, std::string_view(text).substr(
                                                             0, std::abs(leaf->type.size)))}},
                        now);
}

}  // namespace iec61850
