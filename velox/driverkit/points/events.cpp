/*
 * Takes a device's event for a digital point, sorts out repeats and stale ones, and writes the
 * rest into the image. WriteEvent first copies the stored point, and its comparisons go against
 * that copy, the state before this event. Only undated events that were asked for are sorted out:
 * a repeat changes nothing, and an old one goes to NoteOldEvent, which still stores its time.
 */
#include "driverkit/points/events.h"

#include <tuple>

#include "base/time/xtime.h"
#include "driverkit/points/brought.h"
#include "point/known.h"
#include "point/pointimage.h"
#include "point/pointimage_writes.h"
#include "point/tables.h"
#include "records/state.h"

namespace kit {
namespace {

constexpr int kFreshSeconds = 600;

auto TimeOfDay(const DAY_TIME& time) {
  return std::tuple(+time.Hour, +time.Min, +time.Sec, +time.mSec);
}
auto Date(const DAY_TIME& time) { return std::tuple(+time.Year, +time.Month, +time.Day); }

BYTE Shown(const DI_DEF& point, BYTE status) {
  // Only the lowest bit turns: 1 becomes 0, and 2 becomes 3.
  return point.bInvertFlag != 0 ? status ^ 1 : status;
}

bool IsLastEvent(const DI_DEF& point, BYTE shown, const DAY_TIME& time) {
  // There is one time for state 0 and one that 1 to 3 share; month 0 marks an empty one.
  const DAY_TIME last = point.SoeTime[shown != 0];
  return last.Month != 0 && TimeOfDay(last) == TimeOfDay(time);
}

bool IsBefore(const DAY_TIME& time, double seconds) {
  DAY_TIME moment{};
  LocalTimeOf(static_cast<std::time_t>(seconds), 0, &moment);
  // The date is compared first, so 23:59 of yesterday is before 00:01 of today.
  return std::pair(Date(time), TimeOfDay(time)) < std::pair(Date(moment), TimeOfDay(moment));
}

bool IsKnown(int port, int point, const DI_DEF& stored) {
  return IsStateKnown(port, point) || stored.SoeTime[0].Month != 0 || stored.SoeTime[1].Month != 0;
}

// As an event does, but nobody is told of one.
void NoteOldEvent(int port, int point, BYTE shown, const DAY_TIME& time) {
  DI_DEF& stored = DiTable(*SioParam[port].m_psVelox)[point];
  stored.SoeTime[shown != 0] = time;
  NoteEvent(point);
  NoteEventTold(port, point);
  if (stored.Status != shown) return;  // what stands there is another state
  DI_DEF valid{};
  valid.DiState = 1;
  SetPntMsg(port, point, &valid, PNT_DI, PNT_STATE_NOTIFY);
}

}  // namespace

bool MayBeOld(int commid, const DAY_TIME& time, bool known) {
  const double now = ::TimeOfDay(), sinceThen = TimeEx2() - TakenOverAt(commid);
  // The time since the change-over is taken off the wall clock, which gives its moment there. At
  // 12:00, with a change-over at 11:00, a known point's event of 11:30 is news and one of 10:50 is
  // old. For an unknown point 11:30 is old too, and 11:55 is news.
  return (!known || IsBefore(time, now - sinceThen)) && IsBefore(time, now - kFreshSeconds);
}

bool WriteEvent(int commid, int point, BYTE status, const EventTime& time, Told told,
                const EventDetails& details) {
  static thread_local DI_DEF stored;
  const int master = MasterOf(commid);
  if (GetPntMsg(master, point, &stored, PNT_DI, PNT_ALL) == 0) return false;
  const BYTE shown = Shown(stored, status);
  if (told == kWhenAsked && !time.dated) {
    if (IsLastEvent(stored, shown, time.time)) return false;
    if (MayBeOld(commid, time.time, IsKnown(master, point, stored))) {
      NoteOldEvent(master, point, shown, time.time);
      return false;
    }
  }
  SOE_DEF event{.iPntNo = point,
                .bStatus = shown,
                .bState = details.valid,
                .u8Type = details.type,
                .u8ProvFun = details.fun,
                .u8ProvInf = details.inf,
                .wRelativeTime = details.relativeTime,
                .wFaultNo = details.faultNo,
                .SoeTime = time.time};
  if (SetPntMsg(commid, point, &event, PNT_DI, PNT_SOE_TIME_EX) == 0) return false;
  // The device's own status decides, not the shown one: on an inverted point 0 is shown as 1 and
  // is still the end.
  if (status == 0 && details.valid) NoteEnd(master, point);
  NoteWithoutEnd(master, point, !details.ends);
  // A log is read behind the states: what they show already isn't ahead of them.
  if (told == kWhenAsked && stored.Status == shown) ForgetEventsAhead(master, point);
  // Reached only when the image took the event, so a failed write leaves nothing in the book.
  NoteEvent(point);
  if (details.ring) {
    event.bStatus = status;  // this way the image inverts it
    SetPntMsg(commid, point, &event, PNT_DI, PNT_SOE_RING);
  }
  return true;
}

}  // namespace kit
