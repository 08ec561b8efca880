#include "drivers/bridges/iec61850/server/writes.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/bytes.h"
#include "base/time/xtime.h"
#include "drivers/bridges/iec61850/items.h"
#include "point/pointimage.h"
#include "records/state.h"
#include "route/bysource.h"
#include "route/commands.h"
#include "route/executing.h"

namespace iec61850 {
namespace {

using mms::Access;

enum Command {
  kUnasked = 0,
  kSendSettings = 1,
  kChooseGroup = 2,
  kAskGroup = 3,
  kStoreWord = 4,  // has no answer
  kSendCoefficients = 6,
  kSendConfiguration = 7,
  kReadSettings = 8,
  kReadCoefficients = 9,
  kReadConfiguration = 10,
};

// In seconds: how long what was asked stays good, and how long a client waits for it.
constexpr double kFresh = 10, kReadPatience = 3;

bool IsRead(int command) {
  return command == kAskGroup || command == kReadCoefficients || command == kReadConfiguration;
}

bool InGroupControl(const mms::Node& leaf) {
  return leaf.parent->name == "SGCB" && leaf.object() == nullptr;
}

// Settings that nobody has read stay unknown, and drivers don't send those.
void BeginEditing(int port, int number) {
  static thread_local FIX_DEF record;
  for (int point = 0; point < SioParam[port].m_psVelox->FixNum; ++point) {
    const Setting setting{port, point};
    const int group = setting.groupFor(number);
    record.fixgroupno = static_cast<BYTE>(group);
    if (GetPntMsg(port, point, &record, PNT_FIX, PNT_ALL) != 0 && record.ChangeFlag != 0)
      setting.write(setting.editedGroup(), setting.read(group).value_or(0));
  }
}

// A point doesn't follow its device within its dead band.
bool ShowsWord(int port, int point, int word) {
  static thread_local AI_DEF record;
  if (GetPntMsg(port, point, &record, PNT_AI, PNT_ALL) == 0) return false;
  const float away = static_cast<std::int16_t>(record.RawValue - static_cast<DWORD>(word));
  return away == 0 || std::abs(away * record.fFactor) < record.fAiDead;
}

}  // namespace

bool PassWriteOperation(int server, int port, int command, int value, int point,
                        std::string_view device, void* parameter) {
  if (!IsVeloxPtr(port)) return false;
  PROV_WRITEOPERATION_DEF& pending = SioParam[port].m_psVelox->ProvWriteOperationMsg;
  pending.m_iCmdFrom = CMD_FROM_PROV_PORT;
  pending.m_iProvPortIdx = server;
  pending.m_iWriteOperateCommand = command;
  pending.OperationValue = value;
  pending.m_pParamter = parameter;
  SetText(pending.m_strLDevicename, device);
  WRITEOPERATION_PARAM order{command, point, value, kTowardsDevice};
  return SendWriteOperationCommand(port, &order) != 0;
}

void ForgetWriteOperation(int port) {
  for (const int one : {port, ExecutingPort(port)}) {
    if (!IsVeloxPtr(one)) continue;
    PROV_WRITEOPERATION_DEF& pending = SioParam[one].m_psVelox->ProvWriteOperationMsg;
    pending.m_iCmdFrom = pending.m_iWriteOperateCommand = 0;
    pending.m_pParamter = nullptr;
  }
}

Writes::Writes(int commid, const ServedPoints& points, mms::Server& server)
    : commid_(commid), points_(points), server_(server), readers_(PortsOf("A101")) {}

// A port has one edited group for all its devices. Filling it would spoil another block's edit.
bool Writes::sharesEditedPort(const mms::Node* groups, int port) const {
  return std::ranges::any_of(points_.bindings(), [&](const Binding& binding) {
    return binding.groups != groups && editors_.contains(binding.groups) &&
           points_.sourceOf(binding).port == port;
  });
}

bool Writes::edits(const mms::Peer& peer, const mms::Node* groups) const {
  const auto editor = editors_.find(groups);
  return editor != editors_.end() && editor->second == &peer;
}

void Writes::planShow(mms::Node& leaf, mms::Buffer value) {
  planned_.push_back({.then = [this, change = mms::Change{&leaf, std::move(value)}] {
    server_.update({change}, now_);
  }});
}

// For each device that has settings under the control block.
void Writes::planForAll(const mms::Node& groups, int command, int group) {
  std::set<std::pair<int, std::string>> devices;
  for (const Binding& binding : points_.bindings())
    if (binding.groups == &groups)
      devices.emplace(points_.sourceOf(binding).port, binding.leaf->device().name);
  for (const auto& [port, device] : devices) {
    planned_.push_back({port, command, group, 0, device});
    if (command == kReadSettings)
      planned_.back().then = [port = port, group] { BeginEditing(port, group); };
  }
}

Access Writes::planGroups(const mms::Peer& peer, mms::Node& leaf, int value) {
  mms::Node& groups = *leaf.parent;
  const bool known = value >= 1 && value <= groups.child("NumOfSG")->integer();
  if (leaf.name == "ActSG") {
    if (!known) return Access::kWrongValue;
    planForAll(groups, kChooseGroup, value);
    if (planned_.empty()) return Access::kDenied;
    planShow(leaf, leaf.holding(value));
    planShow(*groups.child("LActTm"), mms::UtcTime(TimeOfDay()));
  } else if (leaf.name == "EditSG") {
    if (!known && value != 0) return Access::kWrongValue;
    if (editors_.contains(&groups) && !edits(peer, &groups)) return Access::kUnavailable;
    editors_.erase(&groups);
    server_.update({{&leaf, leaf.holding(0)}}, now_);
    if (value == 0) return Access::kDone;
    planForAll(groups, kReadSettings, value);
    if (planned_.empty()) return Access::kDenied;
    for (const Operation& one : planned_)
      if (sharesEditedPort(&groups, one.port)) return Access::kUnavailable;
    planShow(leaf, leaf.holding(value));
    editors_[&groups] = &peer;
    undo_ = [this, &groups] { editors_.erase(&groups); };
  } else if (leaf.name == "CnfEdit" && edits(peer, &groups)) {
    if (value == 0) return Access::kDone;
    mms::Node& edited = *groups.child("EditSG");
    planForAll(groups, kSendSettings, static_cast<int>(edited.integer()));
    planShow(edited, edited.holding(0));
    planned_.push_back({.then = [this, &groups] { editors_.erase(&groups); }});
  } else {
    return Access::kDenied;
  }
  return Access::kDone;
}

Access Writes::planSetting(const mms::Peer& peer, const Binding& binding, double value) {
  const kit::Source source = points_.sourceOf(binding);
  if (!source.exists || source.factor == 0) return Access::kDenied;
  const Setting setting{source.port, source.point};
  const auto store = [setting, value = value / source.factor] {
    setting.write(setting.editedGroup(), value);
  };
  if (binding.leaf->constraint() == "SE") {
    if (!edits(peer, binding.groups)) return Access::kUnavailable;
    planned_.push_back({.then = store});
    return Access::kDone;
  }
  if (editors_.contains(binding.groups) || sharesEditedPort(binding.groups, source.port))
    return Access::kUnavailable;
  const int group =
      binding.groups ? static_cast<int>(binding.groups->child("ActSG")->integer()) : 1;
  const std::string& device = binding.leaf->device().name;
  planned_.push_back({source.port, kReadSettings, group, 0, device, [=] {
                        BeginEditing(setting.port, group);
                        store();
                      }});
  planned_.push_back({source.port, kSendSettings, group, 0, device});
  return Access::kDone;
}

// The device gets a word of 16 bits. Its answer sets the point to what it has then.
Access Writes::planAnalog(const Binding& binding, double value) {
  static thread_local AI_DEF record;
  const kit::Source source = points_.sourceOf(binding);
  if (!source.valid || GetPntMsg(source.port, source.point, &record, PNT_AI, PNT_ALL) == 0)
    return Access::kUnavailable;
  const double word = std::round((value / source.factor - record.EuValueDelta) / record.fFactor);
  if (!(word >= (record.Polar ? INT16_MIN : 0) && word <= (record.Polar ? INT16_MAX : UINT16_MAX)))
    return Access::kWrongValue;
  const int raw = static_cast<int>(word), port = source.port, point = source.point;
  const std::string& device = binding.leaf->device().name;
  // The driver would send a word that failed along with the next one.
  const auto takeBack = [this, &binding, port, point, device] {
    const auto own = static_cast<WORD>(points_.sourceOf(binding).raw);
    PassWriteOperation(commid_, port, kStoreWord, own, point, device);
    ForgetWriteOperation(port);
  };
  planned_.push_back(
      {port, kStoreWord, raw, point, device, [this, takeBack] { undo_ = takeBack; }});
  const bool coefficient = binding.leaf->constraint() == "SP";
  planned_.push_back({port, coefficient ? kSendCoefficients : kSendConfiguration, raw, 0, device});
  planned_.back().holds = [=] { return ShowsWord(port, point, raw); };
  return Access::kDone;
}

Access Writes::plan(const mms::Peer& peer, mms::Node& leaf, double value) {
  if (InGroupControl(leaf)) return planGroups(peer, leaf, SaturatedTo<int>(value));
  const Binding* binding = points_.bindingOf(leaf);
  if (binding != nullptr && binding->kind == PNT_FIX) return planSetting(peer, *binding, value);
  if (binding != nullptr && binding->kind == PNT_AI && leaf.constraint() != "SE")
    return planAnalog(*binding, value);
  return Access::kDenied;
}

void Writes::write(const mms::Peer& peer, const std::vector<mms::Change>& leaves,
                   mms::Done<Access> done, double now) {
  if (done_) return done(Access::kUnavailable);
  now_ = now;
  done_ = std::move(done);
  // A structure is written only when one value is all that it holds.
  const auto value = leaves.size() == 1 ? mms::NumberOf(mms::Parse(leaves[0].value)) : std::nullopt;
  const Access planned = value ? plan(peer, *leaves[0].leaf, *value) : Access::kDenied;
  planned == Access::kDone ? go() : end(planned);
}

void Writes::planRead(const Binding& binding, int command) {
  const int port = points_.sourceOf(binding).port;
  const std::string& device = binding.leaf->device().name;
  if (std::ranges::count(readers_, port) == 0) return;
  double& asked = readAt_[{port, device, command}];
  if (!mms::HasPassed(kFresh, asked, now_)) return;
  asked = now_;
  planned_.push_back({port, command, 0, 0, device});
  if (command != kAskGroup) return;
  planned_.back().then = [this, active = binding.groups->child("ActSG")] {
    server_.update({{active, active->holding(told_)}}, now_);
  };
}

bool Writes::planReads(mms::Node& node, double now) {
  const std::string_view constraint = node.constraint();
  const bool word = constraint == "SP" || constraint == "CF";
  if (done_ || readers_.empty() || (!word && constraint != "SG")) return false;
  now_ = now;
  node.forEachLeaf([&](const mms::Node& leaf) {
    const Binding* binding = points_.bindingOf(leaf);
    if (leaf.name == "ActSG" && InGroupControl(leaf)) {
      const auto first = std::ranges::find(points_.bindings(), leaf.parent, &Binding::groups);
      if (first != points_.bindings().end()) binding = &*first;
    }
    if (binding != nullptr && binding->groups != nullptr)
      planRead(*binding, kAskGroup);
    else if (binding != nullptr && binding->kind == PNT_AI && word)
      planRead(*binding, constraint == "SP" ? kReadCoefficients : kReadConfiguration);
  });
  return !planned_.empty();
}

void Writes::read(mms::Done<Access> done) {
  done_ = std::move(done);
  go();
}

// Up to the first operation that has to wait for its answer.
void Writes::go() {
  for (; !planned_.empty(); planned_.pop_front()) {
    const Operation& next = planned_.front();
    if (next.command != kUnasked) {
      if (!IsVeloxPtr(next.port) || !DriverOf(next.port).WriteOperationProcess)
        return end(Access::kDenied);
      if (GetFendTxdFlag() == 0 || !HasOpenLine(next.port)) return end(Access::kUnavailable);
      answer_.reset();
      since_ = now_;
      SetWriteOperationFlag(TRUE);
      if (!PassWriteOperation(commid_, next.port, next.command, next.value, next.point,
                              next.device))
        return end(Access::kDenied);
      if (next.command != kStoreWord) return;
    }
    if (next.then) next.then();
  }
  end(Access::kDone);
}

void Writes::end(Access result) {
  if (!planned_.empty() && IsVeloxPtr(planned_.front().port))
    ForgetWriteOperation(planned_.front().port);
  planned_.clear();
  SetWriteOperationFlag(FALSE);
  if (const auto undo = std::exchange(undo_, {}); undo && result != Access::kDone) undo();
  std::exchange(done_, {})(result);
}

void Writes::hear(int command, int value, bool failed) {
  const int asked = planned_.empty() ? -1 : planned_.front().command;
  if (command == asked || (command == kSendCoefficients && asked == kSendConfiguration)) {
    answer_ = !failed;
    told_ = value;
    return;
  }
  // A device tells its group by itself, and the answer doesn't say which device.
  std::set<mms::Node*> blocks;
  for (const Binding& binding : points_.bindings())
    if (binding.groups != nullptr) blocks.insert(binding.groups);
  if ((command != kUnasked && command != kAskGroup) || failed || blocks.size() != 1) return;
  mms::Node* active = (*blocks.begin())->child("ActSG");
  server_.update({{active, active->holding(value)}}, now_);
}

void Writes::tick(double now) {
  now_ = now;
  if (planned_.empty()) return;
  const Operation& asked = planned_.front();
  const double timeOut = IsRead(asked.command)
                             ? kReadPatience
                             : SioParam[asked.port].m_psVelox->ProvWriteOperationMsg.m_iTimeOut;
  if (!answer_ && !mms::HasPassed(timeOut, since_, now)) return;
  if (!answer_.value_or(false) || (asked.holds && !asked.holds()))
    return end(Access::kHardwareFault);
  if (asked.then) asked.then();
  planned_.pop_front();
  go();
}

void Writes::leave(const mms::Peer& peer) {
  std::erase_if(editors_, [&](const auto& editor) {
    if (editor.second != &peer) return false;
    mms::Node* edited = editor.first->child("EditSG");
    server_.update({{edited, edited->holding(0)}}, now_);
    return true;
  });
}

}  // namespace iec61850
