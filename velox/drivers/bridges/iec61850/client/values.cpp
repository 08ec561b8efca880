// The IED's values on their way into the points, and the reading of those that no report tells.
#include <algorithm>
#include <cmath>
#include <ctime>
#include <set>
#include <unordered_set>

#include "base/bytes.h"
#include "base/time/xtime.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "drivers/bridges/iec61850/client/port.h"
#include "point/pointimage.h"
#include "process/drivercalls.h"

namespace iec61850 {
namespace {

using mms::Node;

constexpr std::size_t kMostAtOnce = 32;  // variables of a request; small IEDs take no more

// Without a zone of its own, the port has the gateway's.
DAY_TIME LocalTime(const ClientPort& port, double seconds) {
  const auto milliseconds = SaturatedTo<std::int64_t>(std::round(seconds * 1000));
  std::time_t whole = milliseconds / 1000;
  std::tm here{};
  if (port.timezone != 0 && ::localtime_r(&whole, &here) != nullptr)
    whole += std::time_t{port.timezone} * 3600 - here.tm_gmtoff;
  DAY_TIME time{};
  LocalTimeOf(whole, static_cast<int>(milliseconds % 1000), &time);
  return time;
}

// A value that is no number makes its point invalid.
template <class Record>
void ShowMeasured(int commid, PNT_KIND kind, int point, double value, const DAY_TIME& time) {
  if (point < 0) return;
  if (!std::isfinite(value)) return kit::MarkInvalid(commid, kind, point, 1);
  static thread_local Record record;
  record.DataValueTime = time;
  SetPntMsg(commid, point, &record, kind, PNT_DATA_TIME);
  if (kind == PNT_PI) kit::WriteCounter(commid, point, SaturatedTo<std::int64_t>(value));
  kit::WriteValue(commid, kind, point,
                  static_cast<float>(value * kit::FactorOf(commid, kind, point)));
}

// A double point between its positions, or in both, has none.
std::optional<BYTE> StatusOf(const ALLDATAVALUE& row, double value) {
  if (!std::isfinite(value)) return std::nullopt;
  if (row.leaf->type.kind != mms::kBits) return value != 0;
  if (value != mms::kPositionOff && value != mms::kPositionOn) return std::nullopt;
  return value == mms::kPositionOn;
}

// What a block is going to tell has its events from there alone: behind an outage a read would be
// ahead of them.
void ShowState(const ClientPort& port, ALLDATAVALUE& row, double value, double at, From from) {
  const std::optional<BYTE> status = StatusOf(row, value);
  if (!status) {
    if (std::isfinite(value) && row.status < 0) row.status = row.kNoPosition;
    return kit::MarkInvalid(port.commid, PNT_DI, row.DiPointNo, 1);
  }
  const DAY_TIME time = LocalTime(port, at);
  static thread_local DI_DEF record;
  record.DiState = 1;
  record.Status = *status;
  record.DataValueTime = time;
  SetPntMsg(port.commid, row.DiPointNo, &record, PNT_DI, PNT_STATUS);
  if (from == From::kGlance || (from == From::kRead && row.reported && row.interrogated)) return;
  const int before = std::exchange(row.status, *status);
  // Behind a start the state has been read, and then come the changes that have led to it.
  const bool past = row.onlyRead && from == From::kReport && row.kept;
  // Only a block that tells qualities, too, tells a first reading from a change.
  const bool first = before == row.kUnknown && from == From::kReport && row.reported;
  // An IED may hear of a change behind its own first reading, and dates it before that.
  const bool late = from == From::kReport && row.changed && before == *status && at < row.firstAt;
  const bool changed = late || (past || first ? row.changed : before >= 0 && before != *status);
  if (changed || past || before == row.kUnknown) row.firstAt = changed ? 0 : at;
  row.onlyRead = from == From::kRead && (before == row.kUnknown || (row.onlyRead && !changed));
  if (changed) kit::WriteEvent(port.commid, row.DiPointNo, *status, time, kit::kByItself);
}

void Invalidate(ClientPort& port, ALLDATAVALUE& row) {
  row.heard = row.intPointValid = false;
  if (row.isLive()) ShowRow(port, row, TimeOfDay());
}

struct Reading {
  IEC61850DEVICEDEF& device;
  std::vector<Node*> nodes;
  OnRead each;
  Then then;
};

// Half of a message is left for values that are longer than ours, such as texts.
void ReadFrom(const std::shared_ptr<Reading>& reading, std::size_t first, std::size_t most) {
  if (first == reading->nodes.size()) return reading->then();
  const std::size_t room = reading->device.link.client->association.terms().mostPdu / 2;
  mms::Buffer variables;
  std::size_t end = first;
  for (std::size_t values = 0; end < reading->nodes.size() && end - first < most; ++end) {
    const mms::Buffer variable = mms::VariableOf(*reading->nodes[end]);
    values += reading->nodes[end]->encoded().size();
    if (end > first && std::max(variables.size() + variable.size(), values) > room) break;
    mms::Append(variables, variable);
  }
  ClientPort::Ask(reading->device, mms::ReadRequest(variables), [=](const mms::Reply& reply) {
    const std::vector<mms::Element> values = reply.values();
    // An IED may refuse a whole request for its length, or for one of its names.
    if (values.size() != end - first && end - first > 1)
      return ReadFrom(reading, first, (end - first) / 2);
    for (std::size_t i = first; i < end; ++i) {
      std::vector<mms::Change> leaves;
      if (values.size() != end - first || !reading->nodes[i]->split(values[i - first], leaves))
        leaves.clear();
      reading->each(*reading->nodes[i], leaves, IsRefusedForNow(reply, i - first));
    }
    ReadFrom(reading, end, most);
  });
}

template <class IsDue>
void PollRows(ClientPort& port, IsDue isDue, From from, bool tellsFailures, Then then) {
  std::vector<Node*> nodes;
  std::unordered_set<const Node*> listed;
  for (const ALLDATAVALUE& row : port.szAllDataValue)
    if (!row.isSetting() && row.leaf->constraint() != "CO" && isDue(row) &&
        listed.insert(row.readAs()).second)
      nodes.push_back(row.readAs());
  const auto each = [&port, from, tellsFailures](Node& node, const std::vector<mms::Change>& leaves,
                                                 bool refusedForNow) {
    if (leaves.empty() && tellsFailures)
      VLOG("port %d: the IED doesn't give %s as its file tells it\n", port.commid + 1,
           node.fullName().reference().c_str());
    node.forEachLeaf([&](const Node& leaf) {
      for (auto [at, end] = port.rowsOf.equal_range(&leaf); at != end; ++at) {
        ALLDATAVALUE& row = port.szAllDataValue[at->second];
        if (leaves.empty()) Invalidate(port, row);
        row.refused = refusedForNow;
      }
    });
    if (!leaves.empty()) Deliver(port, leaves, from);
  };
  ReadNodes(port.current(), std::move(nodes), each, std::move(then));
}

}  // namespace

void ShowRow(ClientPort& port, ALLDATAVALUE& row, double time, From from) {
  const double value = row.intPointValid ? mms::NumberOf(row.leaf->data()).value_or(NAN) : NAN;
  const DAY_TIME local = LocalTime(port, time);
  ShowMeasured<AI_DEF>(port.commid, PNT_AI, row.AiPointNo, value, local);
  ShowMeasured<PI_DEF>(port.commid, PNT_PI, row.PiPointNo, value, local);
  ShowMeasured<SAM_DEF>(port.commid, PNT_SAM, row.SamPointNo, value, local);
  if (row.DiPointNo >= 0) ShowState(port, row, value, time, from);
}

// Only the first group is sure to know the setting's type and factor.
void StoreSetting(int commid, int point, int group, double value) {
  static thread_local FIX_DEF record;
  record.fixgroupno = 0;
  if (GetPntMsg(commid, point, &record, PNT_FIX, PNT_ALL) == 0) return;
  record.fixgroupno = static_cast<BYTE>(group);
  if (record.fixdatatype != 0)
    record.fixdatavalue.bStatus = SaturatedTo<BYTE>(value);
  else
    record.fixdatavalue.fValue = static_cast<float>(value * record.fFactor);
  SetPntMsg(commid, point, &record, PNT_FIX, PNT_SECOND_VALUE);
}

void Deliver(ClientPort& port, const std::vector<mms::Change>& leaves, From from,
             std::optional<double> time) {
  std::unordered_set<const Node*> fresh;
  std::set<std::size_t> rows;
  for (const mms::Change& change : leaves) {
    change.leaf->value = change.value;
    fresh.insert(change.leaf);
    for (auto [at, end] = port.rowsOf.equal_range(change.leaf); at != end; ++at)
      rows.insert(at->second);
  }
  for (const std::size_t index : rows) {
    ALLDATAVALUE& row = port.szAllDataValue[index];
    const Node *quality = row.leaf->beside("q"), *stamp = row.leaf->beside("t");
    row.heard |= fresh.contains(row.leaf);
    row.exists |= row.heard;
    row.intPointValid =
        row.heard && (quality == nullptr || (mms::MaskOf(quality->data()) & mms::kValidity) == 0);
    // A time that didn't come with the value is an earlier change's.
    const auto own = fresh.contains(stamp) ? mms::TimeOf(stamp->data()) : std::nullopt;
    if (row.isLive()) ShowRow(port, row, own.value_or(time.value_or(TimeOfDay())), from);
  }
  if (!rows.empty()) sendreport_now(port.commid);
}

void NoteKnown(ClientPort& port, const std::vector<mms::Change>& leaves) {
  for (const mms::Change& one : leaves)
    for (auto [at, end] = port.rowsOf.equal_range(one.leaf); at != end; ++at) {
      ALLDATAVALUE& row = port.szAllDataValue[at->second];
      if (row.leaf != one.leaf || !row.onlyRead) continue;
      const double value = mms::NumberOf(mms::Parse(one.value)).value_or(NAN);
      if (const auto status = StatusOf(row, value)) row.status = *status;
    }
}

void InvalidateAll(ClientPort& port) {
  for (ALLDATAVALUE& row : port.szAllDataValue) Invalidate(port, row);
}

bool IsRefusedForNow(const mms::Reply& reply, std::size_t index) {
  if (reply.pdu == mms::kError) {
    constexpr int kOther = 0, kDenied = 3;
    const mms::Element error = mms::Parse(reply.rest).child(0xA0).at(0);
    if (error.tag != mms::kAccessError) return error.tag != mms::kDefinitionError;
    return error.integer() == kOther || error.integer() == kDenied;
  }
  const mms::Element value = reply.service().child(0xA1).at(index);
  const auto why = static_cast<mms::Access>(value.integer());
  return value.tag == mms::kFailure && why >= mms::Access::kHardwareFault &&
         why <= mms::Access::kDenied;
}

void ReadNodes(IEC61850DEVICEDEF& device, std::vector<Node*> nodes, OnRead each, Then then) {
  ReadFrom(std::make_shared<Reading>(
               Reading{device, std::move(nodes), std::move(each), std::move(then)}),
           0, kMostAtOnce);
}

void Poll(ClientPort& port, bool everything, Then then) {
  const auto isDue = [everything](const ALLDATAVALUE& row) {
    if (!everything && row.configures) return false;
    return !row.reported || !row.heard || (everything && !row.interrogated);
  };
  PollRows(port, isDue, From::kRead, everything, std::move(then));
}

void PollMissing(ClientPort& port, Then then) {
  PollRows(port, std::mem_fn(&ALLDATAVALUE::isMissing), From::kRead, false, std::move(then));
}

void PollLost(ClientPort& port, From from, Then then) {
  PollRows(port, std::mem_fn(&ALLDATAVALUE::isLost), from, false, std::move(then));
}

}  // namespace iec61850
