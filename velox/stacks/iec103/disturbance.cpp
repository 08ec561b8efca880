/*
 * Fetches one disturbance record from a relay, answering what arrives with the order for the next
 * part. select() names the record, and take() checks that an ASDU belongs to it and suits the
 * phase before a step for its type handles it. Channels and samples go straight into record_,
 * while tags and their changes are gathered apart and become states per row when the record ends.
 * A step that fails, or too long a silence, leads back to idle.
 */
#include "stacks/iec103/disturbance.h"

#include "base/log.h"
#include "stacks/iec103/times.h"

namespace iec103 {
namespace {

constexpr BYTE kInstantaneous = 1;  // the one type of disturbance values (TOV) there is

// Where the fields stand in ASDUs 26 to 31.
constexpr std::size_t kToo = 6;
constexpr std::size_t kTov = 7;
constexpr std::size_t kAcc = 10;
// Tags have the number at octet 6, where the other types put TOO and TOV first.
WORD FanOf(const Asdu& asdu) { return asdu.word(asdu.type() == kTags ? 6 : 8); }

// The octets without which ASDUs 26 to 31 say nothing.
constexpr std::size_t kShortest[] = {21, 23, 10, 11, 14, 11};

}  // namespace

Octets RecordOrder(const Recorder& to, BYTE too, BYTE tov, WORD fan, BYTE acc) {
  Octets asdu(11);
  ByteWriter out{asdu};
  // The type follows from the order code: those from kRecordGood on are acknowledgements.
  out.u8(too >= kRecordGood ? kRecordAcknowledgement : kRecordOrder).u8(0x81).u8(kDisturbanceData);
  out.u8(to.address).u8(to.fun).u8(to.inf).u8(too).u8(tov).u16le(fan).u8(acc);
  return asdu;
}

std::vector<ListedRecord> RecordList(const Asdu& list, std::size_t most) {
  std::vector<ListedRecord> entries;
  // An entry takes 10 octets, so one cut short at the end is left out. The braces read the fields
  // from left to right, in the order they were sent.
  for (ByteReader in{list.from(6)}; in.left() >= 10 && entries.size() < most;)
    entries.push_back({in.u16le(), in.u8(), ReadDateAndTime(in)});
  return entries;
}

void Transfer::reset() { *this = Transfer{rules_}; }

Octets Transfer::select(const Recorder& recorder, const ListedRecord& entry, double now) {
  // Only the rules outlive a selection. recordReady() passes this object's own members in by
  // reference, so they must be copied into the new transfer before it replaces the old one.
  Transfer next{rules_};
  next.phase_ = kSelected;
  next.recorder_ = recorder;
  next.entry_ = entry;
  next.heard_ = now;
  *this = std::move(next);
  return RecordOrder(recorder_, kSelectFault, kInstantaneous, entry_.fan);
}

bool Transfer::expired(double now) {
  // The silence counts from the selection or the last accepted ASDU; refused ones do not prolong
  // it.
  if (phase_ == kIdle || now - heard_ < rules_.silence) return false;
  giveUp({});
  return true;
}

Transfer::Step Transfer::take(const Asdu& asdu, double now) {
  const BYTE type = asdu.type();
  // The range is tested first, since the type is the index into kShortest: tags, type 29, use
  // entry 3 and need 11 octets.
  if (type < kRecordReady || type > kTransferEnd || asdu.cot() != kDisturbanceData ||
      asdu.size() < kShortest[type - kRecordReady])
    return {};
  const bool ours = asdu.address() == recorder_.address && FanOf(asdu) == entry_.fan;
  if (!ours || phase_ == kIdle || (phase_ == kSelected && type != kRecordReady))
    return {refusal(asdu, ours)};
  heard_ = now;
  switch (type) {
    case kRecordReady:
      return recordReady(asdu);
    case kChannelReady:
      return channelReady(asdu);
    case kTagsReady:
      return tagsReady(asdu);
    case kTags:
      return tags(asdu);
    case kSamples:
      return samples(asdu);
    default:
      return ended(asdu);
  }
}

Octets Transfer::reply(const Asdu& asdu, BYTE too, BYTE tov, BYTE acc) const {
  // Address and record number come from the ASDU, so that a refusal names the record that the
  // relay is speaking of, not the selected one.
  return RecordOrder({asdu.address(), recorder_.fun, recorder_.inf}, too, tov, FanOf(asdu), acc);
}

// A relay that isn't answered stays in its transfer.
Octets Transfer::refusal(const Asdu& asdu, bool ours) const {
  if (asdu.type() == kRecordReady && rules_.abortsOthers)
    return reply(asdu, kAbortRecord, asdu[kTov]);
  const BYTE too = asdu[kToo];
  if (asdu.type() != kTransferEnd || too < kRecordEnd || too > kTagsEnd + 2) return {};
  if (!ours && !rules_.abortsOthers) return {};
  // The codes are tested from the highest down, because each test only sets a lower bound.
  const BYTE bad = too >= kTagsEnd ? kTagsBad : too >= kChannelEnd ? kChannelBad : kRecordBad;
  return reply(asdu, bad, asdu[kTov], asdu[kAcc]);
}

Transfer::Step Transfer::giveUp(Octets answer, End end) {
  // recorder_ and entry_ stay, so late ASDUs of this record are still recognised by take().
  phase_ = kIdle;
  record_ = {};
  return {std::move(answer), end};
}

void Transfer::say(const char* text) const {
  if (rules_.talks) DebugPrint(text);
}

Transfer::Step Transfer::recordReady(const Asdu& asdu) {
  // A record announced again starts over: this clears what had been gathered. The order that it
  // returns is not sent.
  select(recorder_, entry_, heard_);
  ByteReader in{asdu.from(12)};
  const std::size_t channels = in.u8();
  record_ = {
      .address = asdu.address(), .fan = entry_.fan, .noe = in.u16le(), .interval = in.u16le()};
  // Tested before anything is allocated: 255 channels of 65535 rows would be over 16 million
  // samples.
  if (channels * record_.noe > kMostSamples) return giveUp(reply(asdu, kAbortRecord, asdu[kTov]));

  const DAY_TIME time = ReadTimeOfDay(in);
  // The ASDU gives a time of day without a date, which is filled in from the list entry.
  record_.first = time;
  record_.first.Year = entry_.time.Year;
  record_.first.Month = entry_.time.Month;
  record_.first.Day = entry_.time.Day;
  // The record of a fault just after midnight begins the day before.
  const bool midnight = entry_.time.Hour == 0 && entry_.time.Min == 0 && time.Hour == 23 &&
                        time.Min == 59 && entry_.time.Day != 0;
  if (midnight) record_.first = Dated(time, entry_.time);
  // A protection host that names a record tells its time in whole seconds.
  const bool before = SecondsOf(entry_.time) < SecondsOf(record_.first);
  // The later of the two times is taken, so the trigger does not lie before the first sample.
  record_.trigger = before ? record_.first : entry_.time;
  // With its full length from the start, a channel can take samples by row in any order, and rows
  // that never come read 0.
  record_.channels.assign(channels, {.samples = std::vector<std::int16_t>(record_.noe)});
  phase_ = kRunning;
  return {reply(asdu, kRequestRecord, asdu[kTov])};
}

Transfer::Step Transfer::tagsReady(const Asdu& asdu) {
  if (record_.noe == 0) return giveUp(reply(asdu, kAbortTags, kInstantaneous));
  // whole_ is set anew for each part, tags or channel. Whatever gets lost clears it, and the end
  // of that part is then answered as bad.
  whole_ = tagsAsked_ = true;
  tags_.clear();
  changes_.clear();
  say("状态量初始值：");
  return {reply(asdu, kRequestTags, kInstantaneous)};
}

Transfer::Step Transfer::tags(const Asdu& asdu) {
  if (!tagsAsked_) return giveUp({});
  // The two layouts differ in length, but for one tag, where they are the same.
  const std::size_t count = asdu[8];
  // With own positions n tags take 9 + 5n octets, with a shared one 11 + 3n: 19 against 17 for two
  // tags, but 14 both ways for one, which therefore leaves the earlier finding as it is.
  if (rules_.tagPositions && count > 1) ownPositions_ = asdu.size() == 9 + 5 * count;

  ByteReader in{asdu.from(9)};
  WORD row = 0;
  for (std::size_t i = 0; i < count; ++i) {
    if (i == 0 || ownPositions_) {
      row = in.u16le();
      if (row != 0 && rules_.talks) ConsolePrint("wTap=%d\n", row);
    }
    const BYTE fun = in.u8();
    const BYTE inf = in.u8();
    // Only the value 2 in the low two bits means on; 0, 1 and 3 count as off.
    const bool on = (in.u8() & 3) == 2;
    // Tested after the last field, so that a tag cut short is not stored.
    if (!in.ok()) {
      whole_ = false;
      break;
    }
    // Row 0 gives an initial state, any other row a change from there on.
    if (row != 0)
      changeTag(row, fun, inf, on);
    else if (!addTag(fun, inf, on))
      break;
  }
  if (row != 0 && row < record_.noe) showTags();
  if (row != 0 || !ownPositions_) say("");
  return {ownPositions_ ? reply(asdu, kRequestTags, kInstantaneous) : Octets{}};
}

bool Transfer::addTag(BYTE fun, BYTE inf, bool on) {
  const auto same = [&](const TagState& tag) { return tag.fun == fun && tag.inf == inf; };
  if (rules_.repeatsReplace && std::ranges::any_of(tags_, same)) return true;
  // Each tag will take a state for every row of the record, so the product is limited as well as
  // the number of tags.
  if (tags_.size() >= kMostTags || (tags_.size() + 1) * record_.noe > kMostStates) {
    if (rules_.talks)
      ConsolePrint("上送的所有状态量初始化数据的点数>=%d！！！",
                   static_cast<int>(tags_.size() + 1));
    whole_ = false;
    return false;
  }
  tags_.push_back({fun, inf, on, on});
  if (rules_.talks)
    ownPositions_ ? ConsolePrint("%02X %02X %d,\n", fun, inf, on) : ConsolePrint("%d,", on);
  return true;
}

void Transfer::changeTag(WORD row, BYTE fun, BYTE inf, bool on) {
  hasRows_ = true;
  const auto tag = std::ranges::find_if(
      tags_, [&](const TagState& known) { return known.fun == fun && known.inf == inf; });
  // A change needs the tag's initial state, so an unknown tag means that something was lost.
  if (tag == tags_.end() || changes_.size() >= kMostChanges) {
    say("送所有状态量初始化数据的时候，丢了帧！！！");
    whole_ = false;
    return;
  }
  tag->now = on;
  // From its row on a change shows all states as they are by now.
  for (auto later = changes_.rbegin(); later != changes_.rend() && later->row > row; ++later)
    later->row = row;
  // The rows stay in ascending order, which spreadTags() relies on: after changes at rows 10 and
  // 20, one at row 15 first pulls the 20 back to 15 and then joins the end.
  changes_.push_back({row, static_cast<WORD>(tag - tags_.begin()), on});
}

void Transfer::showTags() const {
  if (!rules_.talks) return;
  std::string states;
  for (const TagState& tag : tags_) states += tag.now ? "1," : "0,";
  ConsolePrint("%s", states.c_str());
}

void Transfer::spreadTags() {
  for (const TagState& tag : tags_)
    record_.tags.push_back({tag.fun, tag.inf, std::vector<bool>(record_.noe, tag.first)});
  // Backwards, so that every state is written once however many changes there are.
  std::vector<WORD> until(tags_.size(), record_.noe);
  // In 100 rows, with a tag going on at 40 and off at 70, rows 70 to 99 are written off, then 40
  // to 69 on, and 0 to 39 keep the initial state. A row beyond the record writes nothing.
  for (auto change = changes_.rbegin(); change != changes_.rend(); ++change) {
    WORD& end = until[change->tag];
    for (; end > change->row; --end) record_.tags[change->tag].states[end - 1] = change->on;
  }
}

Disturbance::Channel* Transfer::channel(BYTE acc) {
  for (Disturbance::Channel& known : record_.channels)
    if (known.announced && known.acc == acc) return &known;
  return nullptr;
}

Transfer::Step Transfer::channelReady(const Asdu& asdu) {
  const BYTE acc = asdu[kAcc];
  Disturbance::Channel* slot = rules_.repeatsReplace ? channel(acc) : nullptr;
  if (slot == nullptr) {
    const auto free = std::ranges::find(record_.channels, false, &Disturbance::Channel::announced);
    // No free slot means more channels than the record announced.
    if (free == record_.channels.end()) return giveUp(reply(asdu, kAbortChannel, asdu[kTov], acc));
    slot = &*free;
  }
  ByteReader in{asdu.from(11)};
  slot->announced = true;
  slot->acc = acc;
  slot->rpv = in.f32le();
  slot->rsv = in.f32le();
  slot->rfa = in.f32le();
  whole_ = hasRows_ = true;
  return {reply(asdu, kRequestChannel, asdu[kTov], acc)};
}

Transfer::Step Transfer::samples(const Asdu& asdu) {
  Disturbance::Channel* slot = channel(asdu[kAcc]);
  if (slot == nullptr) return {};
  ByteReader in{asdu.from(11)};
  const std::size_t count = rules_.wideCount ? in.u16le() : in.u8();
  const std::size_t first = in.u16le();
  // A first row of 100 and a count of 20 fill rows 100 to 119. The sum is a size_t, so it does not
  // wrap at 65536.
  for (std::size_t row = first; row < first + count; ++row) {
    const auto sample = static_cast<std::int16_t>(in.u16le());
    if (!in.ok() || row >= record_.noe) {
      if (in.ok()) say("开辟存储*.dat文件的空间不够！！");
      whole_ = false;
      break;
    }
    slot->samples[row] = sample;
  }
  return {};
}

Transfer::Step Transfer::ended(const Asdu& asdu) {
  const auto answer = [&](BYTE too) { return reply(asdu, too, asdu[kTov], asdu[kAcc]); };
  const BYTE too = asdu[kToo];
  if (too < kRecordEnd || too > kTagsEnd + 2) return {};
  if (too >= kTagsEnd) return {answer(too == kTagsEnd && whole_ ? kTagsGood : kTagsBad)};
  // A bad channel or bad tags do not end the transfer; the phase stays as it was.
  if (too >= kChannelEnd)
    return {answer(too == kChannelEnd && whole_ ? kChannelGood : kChannelBad)};
  // A record needs rows and at least one channel or tag change to be complete.
  if (too != kRecordEnd || !hasRows_ || record_.noe == 0)
    return giveUp(answer(kRecordBad), too == kRecordEnd + 1 ? kAbortedByMaster : kFailed);
  spreadTags();
  // Unlike giveUp(), this keeps record_, which now holds the result.
  phase_ = kIdle;
  return {answer(kRecordGood), kComplete};
}

}  // namespace iec103
