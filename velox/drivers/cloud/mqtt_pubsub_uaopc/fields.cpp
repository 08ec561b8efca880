// A pass over the points lets go of the lock every few hundred, and writes its log then.
#include "drivers/cloud/mqtt_pubsub_uaopc/fields.h"

#include <algorithm>
#include <cstring>

#include "base/lock.h"
#include "base/log.h"
#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/text/textparse.h"
#include "driverkit/points/source.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/sample.h"
#include "point/eventqueue.h"
#include "point/known.h"
#include "point/pointimage_kinds.h"
#include "point/tables.h"

namespace uapubsub {
namespace {

constexpr int kFullRuns = 30;  // while a run's number is below it, every point is written
// After 199999 comes 0, so the full runs return: numbers 0 to 29, thirty in a row.
constexpr int kRunsModulo = 200000;
constexpr int kPointsUnderLock = 200;  // the main loop waits for so many at most
constexpr std::size_t kLongestName = 254;
constexpr std::size_t kMostWaiting = 128;  // events of a point: one leaves a run
constexpr int kEventHolds = 10;            // runs

struct KindNames {
  PNT_KIND kind;
  char letter;  // in the variable's id
  const char* builder;
  const char* record;
  const char* unnamed;
};
constexpr KindNames kNames[] = {
    {PNT_AI, 'a', "addDataSetAiDataField", "aipntmsg", "Telemeter"},
    {PNT_DI, 'd', "addDataSetDiDataField", "dipntmsg", "Telemeter"},
    {PNT_PI, 'p', "addDataSetPiDataField", "pipntmsg", "Telemeter"},
    {PNT_SAM, 's', "addDataSetSamDataField", "sampntmsg", "Telemeter"},
    {PNT_FIX, 'f', "addDataSetFixDataField", "fixpntmsg", "DefiniteValue"},
};
// The result of the search is used unchecked, so each kind in kKinds needs a row in the table.
const KindNames& NamesOf(PNT_KIND kind) {
  return *std::ranges::find(kNames, kind, &KindNames::kind);
}

// Called after the lock is released, so that slow log output doesn't hold up the main loop.
void Write(const std::vector<std::string>& log) {
  for (const std::string& line : log) VLOG("%s\n", line.c_str());
}

// With 128 waiting, the oldest is dropped for the new one. The order stays oldest first, which
// takeEvent() relies on when it takes the front.
void Keep(std::deque<SOE_DEF>& waiting, const SOE_DEF& event) {
  if (waiting.size() >= kMostWaiting) waiting.pop_front();
  waiting.push_back(event);
}

// Empties the port's one queue into a queue for each point, whichever device the point belongs to.
// What one device's worker finds here may therefore be for another, which then meets it in
// port.events. That map is shared, so the lock must be held.
void DealOutEvents(Port& port) {
  for (SOE_DEF event{};
       ProvHaveSoeData(port.commid) > 0 && ProvAndDelGetSoeData(port.commid, &event) > 0;)
    Keep(port.events[event.iPntNo], event);
}

// Some drivers leave events in the point's own ring, and most of those queue them as well.
void TakeRing(Port& port, int entry, SOE_DATA_BUFF_DEF* ring) {
  if (!ring || ring->iSoeNum <= 0) return;
  std::deque<SOE_DEF>& waiting = port.events[entry];
  // Ring events are compared with this copy, and not with the growing queue. Two of the ring with
  // the same time are thus both kept, and just those that were queued before are dropped. The time
  // alone decides, not the state.
  const std::deque<SOE_DEF> queued = waiting;
  for (SOE_DEF event{}; ring->iSoeNum > 0 && GetAndDelSoeDataFromBuff(ring, &event) > 0;)
    if (std::ranges::none_of(queued, [&](const SOE_DEF& one) {
          return std::memcmp(&one.SoeTime, &event.SoeTime, sizeof event.SoeTime) == 0;
        }))
      Keep(waiting, event);
}

// A time up to the start of 2000, such as that of a clock which was never set, is replaced by the
// present.
ua::DateTime FirstTime(const Sample& sample) {
  const ua::DateTime time = getdatetime(sample.time);
  return time > getdatetime({.Year = 2000, .Month = 1, .Day = 1}) ? time : UA_DateTime_now();
}

}  // namespace

// Many drivers have no events of their own, and show a trip by its state only.
bool HasNews(Port& port, const Device& device) {
  DealOutEvents(port);
  const Range own = device.points[PNT_DI];
  // The map is sorted by point, so one search is enough. With a device of points 40 to 49, a first
  // key of 45 is its own, while 52 belongs to another. A key means at least one event, because
  // takeEvent() erases a queue that it has emptied.
  const auto first = port.events.lower_bound(own.start);
  if (first != port.events.end() && first->first < own.start + own.count) return true;
  const PROV_DI_PNT* digitals = ProvDiTable(*port.m_psVelox) + own.start;
  return std::any_of(digitals, digitals + own.count,
                     [](const PROV_DI_PNT& one) { return one.ChangeFlag != 0; });
}

std::string StatesOf(const Port& port, const Device& device) {
  const Range own = device.points[PNT_DI];
  std::string states;
  for (int entry = own.start; entry < own.start + own.count; ++entry)
    states += static_cast<char>(kit::SourceOf(*port.m_psVelox, PNT_DI, entry).status);
  return states;
}

// What one pass carries from point to point. `now` is taken once, so points without a time of
// their own share the same one, however long the pass takes.
struct PointFields::Run {
  const char* who;
  bool events;
  bool ready = false;  // the source port is up; otherwise only qualities are followed
  bool full = false;
  bool told = false;  // the log has had every point once
  ua::DateTime now = UA_DateTime_now();
  std::vector<std::string> log;
};

void PointFields::add() {
  for (const PNT_KIND kind : kKinds) {
    const Range range = device_.points[kind];  // as configured
    const int end = range.start + range.count;
    // 450 points are added in rounds of 200, 200 and 50, and the lock is free between them.
    // `entry` moves on in the inner loop alone.
    for (int entry = range.start; entry < end;) {
      std::vector<std::string> log;
      {
        const VeloxLock lock;
        const int stop = std::min(entry + kPointsUnderLock, end);
        for (; entry < stop; ++entry) add(kind, entry, log);
      }
      Write(log);
    }
  }
}

void PointFields::add(PNT_KIND kind, int entry, std::vector<std::string>& log) {
  std::optional<Sample> sample = SampleOf(port_, kind, entry);
  if (!sample) return;
  const KindNames& names = NamesOf(kind);
  const Link& link = sample->link;
  const Reading& reading = sample->reading;
  getnewlogicname(sample->name, SioParam[link.port].m_psVelox->m_pSameDeviceIdx);
  std::string name = std::string(sample->name).substr(0, kLongestName);
  // A name needs both '/' and '$'. Otherwise one is made from the source: point index 4 of port
  // index 2 becomes "Port3Telemeter5", or "Port3DefiniteValue5" for a PNT_FIX.
  if (!std::strchr(sample->name, '/') || !std::strchr(sample->name, '$')) {
    name = Format("Port%d%s%d", link.port + 1, names.unnamed, link.point + 1);
    log.push_back(
        Format("%s: commid = %d, idevidx = %d, %s.name = %s 格式不正确，使用 descname = %s "
               "代替逻辑节点名称",
               names.builder, port_.commid + 1, device_.index + 1, names.record, sample->name,
               name.c_str()));
  }

  // Port index 0 with an analog source at port index 2, point index 4, gives "001_003a0005". The
  // letter is needed because different kinds may use the same point numbers.
  const ua::NodeId id{
      1, Format("%03d_%03d%c%04d", port_.commid + 1, link.port + 1, names.letter, link.point + 1)};
  // A point whose variable can't be added gets no field and no entry in points_, so later passes
  // don't touch it.
  if (AddVariable(server_, id, name, reading.kind, Encode(reading, FirstTime(*sample))) !=
      ua::kGood)
    return log.push_back(Format(
        "%s: Failed to add Publish-Node to the server. commid = %d, idevidx = %d, point = %d, "
        "pidname = %s, descname = %s",
        names.builder, port_.commid + 1, device_.index + 1, entry + 1, id.text.c_str(),
        name.c_str()));

  ua::pubsub::DataSet& set = IsEvent(reading.kind) ? events_ : timeSeries_;
  decltype(ua::uadp::FieldMetaData::properties) properties;
  if (!IsEvent(reading.kind))
    properties = {{{1, "Prefix"}, ua::Variant::String(ToUtf8(sample->Multiplier))},
                  {{1, "Unit"}, ua::Variant::String(ToUtf8(sample->Unit))}};
  // Both stored encodings have time 0, so later comparisons see the content and not the moment.
  // They start out equal, which means that no event is ahead of its source. The entry keeps a
  // pointer to its data set, by which update() tells events from time series.
  if (const auto field = server_.addField(set, id, name, std::move(properties)))
    points_.push_back(
        {kind, entry, id, &set, *field, Encode(reading, 0), Encode(reading, 0), reading.invalid});
}

// points_ is emptied first, so a second call has nothing to do. The fields go, while the variables
// that add() made stay on the server.
void PointFields::remove() {
  for (const Point& point : std::exchange(points_, {}))
    server_.removeField(*point.set, point.field);
}

void PointFields::valueUpdateCallbackForTimeSeries() { update(__func__, false, TimeSeriesCount); }

void PointFields::valueUpdateCallbackForEvent(std::uint16_t count) {
  // The exchange stands on the left so that it is carried out in any case: the flag is used up
  // even when the count alone would do.
  if (std::exchange(mqttpubsubuaopceventflushflag, false) || count >= 2)
    update(__func__, true, EventCount);
}

void PointFields::update(const char* who, bool events, int& counter) {
  Run run{who, events};
  {
    const VeloxLock lock;
    if (!port_.connected) return;
    // Without a channel this is false too. The pass still goes on, but then writes a point just
    // when its validity has changed.
    run.ready = device_.channel == UA_PUBSUB_CHANNEL_RDY;
  }
  if (run.ready) counter = (counter + 1) % kRunsModulo;
  run.full = run.ready && counter < kFullRuns;
  // The points are logged in run number 1, and a run gets a new number just when the channel is
  // ready. A run before that would otherwise use up the one complete listing.
  run.told = counter != 1;
  for (std::size_t next = 0; next < points_.size();) {
    {
      const VeloxLock lock;
      // Dealt out again in each round, since new events may have been queued while the lock was
      // free.
      if (events) DealOutEvents(port_);
      const std::size_t stop = std::min(next + kPointsUnderLock, points_.size());
      // Points of the other data set are passed over but count towards the 200, which keeps the
      // time under the lock bounded.
      for (; next < stop; ++next)
        if ((points_[next].set == &events_) == events) update(points_[next], run);
    }
    Write(std::exchange(run.log, {}));
  }
}

// A digital point's oldest event takes the place of its state.
bool PointFields::takeEvent(const Point& point, Sample& sample, Run& run) {
  // While the channel isn't ready, events stay queued. Afterwards a point gives one a run, so that
  // a trip and its return are published as two values and don't merge into the last.
  if (point.kind != PNT_DI || !run.ready) return false;
  TakeRing(port_, point.entry, ProvDiTable(*port_.m_psVelox)[point.entry].SoeDataBuff);
  const auto waiting = port_.events.find(point.entry);
  if (waiting == port_.events.end()) return false;
  const SOE_DEF event = waiting->second.front();
  waiting->second.pop_front();
  if (waiting->second.empty()) port_.events.erase(waiting);
  const DAY_TIME time = sample.time = event.SoeTime;
  sample.reading.invalid = event.bState == 0;
  sample.setState(event.bStatus);
  run.log.push_back(Format(
      "%s: commid = %d, devidx = %d, point = %d, diprovptr[%d].PortNo = %d, diprovptr[%d].PntNo = "
      "%d, name = %s, dipntmsg.DiState = %d, soemsg.bState = %d, dipntmsg.Status = %d, "
      "soemsg.bStatus = %d, dipntmsg.DataValueTime = %04d-%02d-%2d %02d:%02d:%02d.%03d",
      run.who, port_.commid + 1, device_.index + 1, point.entry + 1, point.entry, sample.link.port,
      point.entry, sample.link.point, sample.name, event.bState, event.bState, sample.status,
      event.bStatus, time.Year, time.Month, time.Day, time.Hour, time.Min, time.Sec, time.mSec));
  return true;
}

// Some states are read behind their events, and bring nothing new then. But of a short pick-up some
// relays tell the beginning only, and the state, back by then, is all that tells its end.
bool PointFields::eventHolds(Point& point, const Link& link, const std::string& source,
                             BYTE& changeFlag, const Run& run) {
  const bool ahead = point.kind == PNT_DI && IsEventAhead(link.port, link.point);
  // `told` is what was last published, and `seen` the last state of the source that was taken into
  // account. They differ after an event that the source doesn't show yet. When they are equal and
  // no event is ahead, there is nothing to hold back.
  if (!run.ready || (point.told == point.seen && !ahead)) return false;
  // The source has caught up with the event, so its state is old news and its change flag is
  // cleared unpublished.
  if (source == point.told) {
    point.seen = source;
    point.looks = 0;
    changeFlag = 0;
    return true;
  }
  // The source has moved to something that is neither the event nor its former state, or has
  // raised its flag. That is news and goes out at once.
  if (!ahead && (source != point.seen || changeFlag)) {
    point.looks = 0;
    return false;
  }
  // The source still shows its state from before the event. Looks 1 to 9 hold it back; the tenth
  // gives false, and update() then publishes it as late, with the time of the first look. While an
  // event is ahead, the hold has no limit.
  if (point.looks++ == 0) point.since = run.now;
  return ahead || point.looks < kEventHolds;
}

void PointFields::update(Point& point, Run& run) {
  std::optional<Sample> sample = SampleOf(port_, point.kind, point.entry);
  if (!sample || !sample->updated) return;
  const POINT_KIND& kind = *KindOf(point.kind);
  // A reference into the stored point itself, so setting it to 0 below clears the flag in the
  // table.
  BYTE& changeFlag = StoredPoint(kind, port_.commid, point.entry, 0)[kind.provChangeAt];
  // `reading` refers into the sample, and takeEvent() overwrites that with the event. `source`
  // therefore has to be encoded before the call, or the state of the source would be lost for the
  // comparisons.
  const Reading& reading = sample->reading;
  // Not every change raises the flag: a point's validity doesn't, nor a counter's long reading.
  const std::string source = Encode(reading, 0);
  const bool event = takeEvent(point, *sample, run);
  if (!event && eventHolds(point, sample->link, source, changeFlag, run)) return;
  const bool late = !event && point.looks >= kEventHolds;
  const bool changed = source != point.seen || late;
  // With a ready channel an event, a change, a raised flag or a full run is reason enough to
  // write. Without one, just a change of validity is.
  if (run.ready ? !event && !changed && !changeFlag && !run.full : reading.invalid == point.invalid)
    return;

  const bool ownTime = event || (point.kind != PNT_FIX && IsIec61850Client(sample->link.port));
  const ua::DateTime time = ownTime ? getdatetime(sample->time) : 0;  // 0: it doesn't know it
  // A late state gets the moment at which it was first seen behind its event, not that of the
  // tenth look.
  const ua::DateTime read = late ? point.since : run.now;
  if (server_.writeValue(point.variable, StructureOf(reading.kind),
                         Encode(reading, time != 0 ? time : read)) != ua::kGood)
    return run.log.push_back(
        Format("%s: Failed to update publish value. Node number: %d", run.who, point.entry + 1));
  // Reached after a successful write. When a changed state fails to be written, its flag and
  // `seen` stay as they were, so the next run finds it changed again.
  changeFlag = 0;
  point.invalid = reading.invalid;
  point.looks = 0;
  point.told = Encode(reading, 0);
  // A change of the source that its events haven't shown follows them.
  if (!event || source == point.told) point.seen = source;

  // Passes in run number 1 alone, where `full` is true and `told` false, so the points that it
  // writes are logged once with their values.
  if (!run.full || run.told) return;
  const char* record = NamesOf(point.kind).record;
  if (sample->CdcType.empty())
    run.log.push_back(Format("%s: %s[point = %d].CdcType = ", run.who, record, point.entry + 1));
  run.log.push_back(Format("%s: %s[point = %d], name = %s, quality = %d, value = %lld, %g", run.who,
                           record, point.entry + 1, sample->name, reading.invalid,
                           static_cast<long long>(reading.whole), double{reading.real}));
}

}  // namespace uapubsub
