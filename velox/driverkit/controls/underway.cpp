#include "driverkit/controls/underway.h"

#include <algorithm>
#include <utility>

#include "base/time/xtime.h"
#include "driverkit/line/passed.h"
#include "driverkit/setup/pairmemory.h"
#include "port/portqueue.h"
#include "port/silence.h"
#include "port/unheard.h"
#include "records/state.h"
#include "route/askers.h"

namespace kit {
namespace {
constexpr double kLongestOwed = 600, kLongestRest = 60;  // seconds
constexpr double kInTime = 0.95;                         // answer times; ticks take the rest

constexpr std::size_t kMarkAt = 1;  // in a queued step

WORD TagOf(BYTE kind, BYTE mark) { return static_cast<WORD>(kind << 8 | mark); }
BYTE MarkIn(WORD tag) { return static_cast<BYTE>(tag); }

bool IsControl(const Control& order) { return order.phase() != Control::kNone; }

// Another value in place of 0 may be what carries out: some devices are told by one register what
// to choose and to do it.
bool Releases(std::span<const ControlStep> steps, int step) {
  return steps[step].code == 0 && std::ranges::any_of(steps.first(step), [&](const auto& earlier) {
           return earlier.address == steps[step].address && earlier.code != 0;
         });
}
}  // namespace

double ControlLife(int commid) {
  const int timeOut = IsVeloxPtr(commid) ? +SioParam[commid].m_psVelox->ProvYkYtMsg.m_iTimeOut : 0;
  return timeOut > 0 ? std::min<double>(timeOut, kLongestWait) : kLongestWait;
}

std::map<int, ControlsUnderWay::Owed>& ControlsUnderWay::owes() const {
  return OfPair<std::map<int, Owed>>(commid_, 0);
}

// Steps may write the same, whatever their marks.
void ControlsUnderWay::Owed::settle(Bytes step) {
  std::erase_if(releases, [&](Bytes release) {
    return release.size() == step.size() && release[0] == step[0] &&
           std::ranges::equal(release.subspan(kMarkAt + 1), step.subspan(kMarkAt + 1));
  });
}

// PLCs write their outputs in each cycle. Whatever the line doesn't take would keep everybody's
// orders waiting for too long.
bool ControlsUnderWay::joins(const Control& order, std::span<const WORD> queue, double now) {
  int alike = 0;
  BYTE last = 0;
  for (const WORD tag : queue) {
    const BYTE mark = MarkIn(tag);
    const Entry& one = entries_[mark];
    if (tag != TagOf(kind_, mark) || one.order.point != order.point || !IsControl(one.order))
      continue;
    const bool waits = one.state == Entry::kWaits && isAwaited(mark, now);
    if (waits && Repeats(order.given, one.order.given)) {
      if (mark != last) ++alike;
      last = mark;
    } else if (one.order.phase() != order.phase() || one.order.close() != order.close()) {
      alike = 0;  // the last order is the one in force, and an execution needs its own selection
    }
  }
  if (alike < kMostAlike) return false;
  // That one takes the new one's place and time: a breaker may have one control to close and
  // another to open, and the last order is the one in force.
  for (const Buffer buffer : {kAtOnce, kCommand}) PutCmdsLast(commid_, buffer, TagOf(kind_, last));
  entries_[last].since = now;
  WaitsFor(order.given, entries_[last].order.given);
  return true;
}

BYTE ControlsUnderWay::take(int commid, const Control& order, double now, int frames, int device) {
  commid_ = commid;
  std::vector<WORD> queue = TagsOfCmds(commid, kAtOnce);
  const std::vector<WORD> commands = TagsOfCmds(commid, kCommand);
  queue.insert(queue.end(), commands.begin(), commands.end());
  if (IsControl(order) && joins(order, queue, now)) return 0;
  // A frame that waits, or is on the line, keeps its mark: another order's would give it new life.
  // So does the last one, which may be about to be queued.
  BYTE mark = last_;
  do {
    mark = mark == kLastMark ? BYTE{1} : static_cast<BYTE>(mark + 1);
    if (mark == last_) return 0;
  } while (std::ranges::find(queue, mark, MarkIn) != queue.end());
  Entry& entry = entries_[mark];
  last_ = mark;
  const double life = IsControl(order) ? ControlLife(commid) : kLongestWait;
  entry = {.order = order,
           .device = device,
           .frames = frames,
           .moves = frames,
           .since = now,
           .life = life,
           .state = Entry::kWaits};
  if (IsControl(order)) {
    lastGiven_ = now;
    leaveAgain(device, kCommand);  // or both coils of a breaker would be on together
  }
  return mark;
}

void ControlsUnderWay::expect(BYTE mark, std::span<const ControlStep> steps) {
  Entry& entry = entries_[mark];
  entry.frames = entry.moves = std::max(static_cast<int>(steps.size()), 1);
  entry.releasedBy.assign(steps.size(), -1);
  for (int step = 0; step < std::ssize(steps); ++step) {
    if (!Releases(steps, step)) continue;
    --entry.moves;
    for (int i = 0; i <= step; ++i)
      if (steps[i].address == steps[step].address && entry.releasedBy[i] < 0)
        entry.releasedBy[i] = step;
  }
}

bool ControlsUnderWay::releases(BYTE mark) const {
  return entries_[mark].release() == entries_[mark].turn;
}

bool ControlsUnderWay::isAwaited(BYTE mark, double now) const {
  return !Passed(now, entries_[mark].since, entries_[mark].life);
}

bool ControlsUnderWay::leaves(Command& command, BYTE mark, double now, bool seemsDead) {
  Entry& entry = entries_[mark];
  // A gateway may still be at work on the one before it that was given up early.
  const double answer =
      entry.since < silent_ ? kInTime * SioParam[commid_].m_psVelox->RetryTime : 0;
  if (entry.state == Entry::kWaits && isAwaited(mark, now + answer) &&
      OrderMayLeave(entry.order.given))
    entry.state = Entry::kLeaves;
  entry.dead = seemsDead;
  command.once = entry.order.phase() == Control::kExecute || releases(mark) || seemsDead;
  command.brief = isBrief(mark);
  command.probes = seemsDead;  // whether the line is deaf behind an answer, it can't tell
  if (releases(mark)) command.awaitsAnswer = true;
  // Other breakers have waited for a dead relay's order, and don't wait for a reading besides.
  if (entry.turn + 1 >= entry.frames && !seemsDead)
    command.yieldsAfter = OrdersYield(now, lastGiven_);
  if (entry.state != Entry::kLeaves) return false;
  if (entry.missed && !releases(mark) && !entry.releasedBy.empty()) return false;
  entry.left = now;
  if (entry.release() < 0) return true;
  Owed& owed = owes()[entry.device];
  owed.settle(entry.steps[entry.release()]);  // the others come first the next time
  owed.releases.push_back(entry.steps[entry.release()]);
  if (!releases(mark)) {
    owed.since = owed.left = now;
    owed.rest = 0;
  }
  return true;
}

void ControlsUnderWay::waitAnew(BYTE mark, double now) const {
  if (!releases(mark) && isAwaited(mark, now)) WaitAnew(commid_, now, waits(mark));
}

bool ControlsUnderWay::frameOver(BYTE mark, bool taken) {
  Entry& entry = entries_[mark];
  if (entry.state == Entry::kOver) return false;
  SIO_PARAM_VELOX_DEF& line = *SioParam[commid_].m_psVelox;
  const double now = TimeEx2();
  const bool moves = !releases(mark);
  if (taken && entry.turn < std::ssize(entry.steps)) {
    Owed& owed = owes()[entry.device];
    owed.settle(entry.steps[entry.turn]);
    owed.rest = 0;  // it isn't busy any more, and another coil may be on now
    // A gateway may have held it back, and a pulse lasts until the next step.
    if (moves && IsDeviceOnNetwork(commid_)) {
      line.ForceWaitCnt = now;
      line.ForceWaitFlag = line.ForceWaittime > 0;
    }
  }
  // A gateway that is at work for others may yet pass on what TCP has delivered. So silence is no
  // word on that: the router tells "failed" when its time is over.
  const bool unanswered = line.RetryCnt > 0;
  if (unanswered && !taken && isBrief(mark)) silent_ = now;
  if (taken) silent_ = 0;  // the gateway passes them on again
  const bool arrived = CarriesStream(commid_) && !HasUnheard(commid_);
  entry.held |= unanswered && arrived && moves && entry.order.phase() == Control::kExecute;
  entry.missed |= !taken;
  entry.moved += taken && moves;
  // A silent device takes nothing else that is owed, and other breakers wait.
  const bool silent = Passed(now, entry.left, line.RetryTime);
  if (!taken && silent && !IsControl(entry.order)) entry.turn = entry.frames;
  return ++entry.turn >= entry.frames && end(mark);
}

// What follows may take the mark again, so the entry is over before.
bool ControlsUnderWay::end(BYTE mark, bool done) {
  if (std::exchange(entries_[mark].state, Entry::kOver) == Entry::kOver) return false;
  const Control order = entries_[mark].order;
  if (!IsControl(order)) return true;
  done |= entries_[mark].moved >= entries_[mark].moves;
  const int device = entries_[mark].device;
  const bool nextWaits = std::ranges::any_of(entries_, [&](const Entry& other) {
    return other.state == Entry::kWaits && other.device == device && IsControl(other.order);
  });
  if (entries_[mark].moved > 0 || nextWaits) leaveAgain(device, kAtOnce);
  if (done || !entries_[mark].held) Ended(commid_, order, done);
  return true;
}

// Unless the device has a control under way, which may yet release it.
void ControlsUnderWay::leaveAgain(int device, Buffer buffer) {
  Owed& owed = owes()[device];
  const bool leave = std::ranges::any_of(entries_, [&](const Entry& entry) {
    const bool waits = entry.state == Entry::kWaits && !IsControl(entry.order);
    return entry.device == device && (waits || entry.state == Entry::kLeaves);
  });
  if (owed.releases.empty() || leave || !IsInCharge(commid_)) return;
  owed.left = TimeEx2();
  owed.rest = std::clamp(2 * owed.rest, 1.0, kLongestRest);
  const auto frames = std::min<int>(std::ssize(owed.releases), ControlUnit::kMostSteps);
  const BYTE mark = take(commid_, {}, TimeEx2(), frames, device);
  if (mark == 0) return;
  for (int step = 0; step < frames; ++step) entries_[mark].releasedBy.push_back(step);
  entries_[mark].missed = true;
  const auto queue = [&](std::vector<BYTE>& release) {
    release[kMarkAt] = mark;
    queued(mark, release);
    const int size = static_cast<int>(release.size());
    return PutPollCmdToBuf(commid_, buffer, 0, release.data(), size, commid_);
  };
  const auto first = std::span(owed.releases).first(frames);
  if (!PutTogether(commid_, buffer, [&] { return std::ranges::all_of(first, queue); })) drop(mark);
}

void ControlsUnderWay::release(int commid, double now, FunctionRef<double(int device)> heard) {
  commid_ = commid;
  std::erase_if(owes(), [&](const auto& each) {
    return each.second.releases.empty() || Passed(now, each.second.since, kLongestOwed);
  });
  if (owes().empty() || !IsInCharge(commid)) return;
  const auto& waits = SioParam[commid].m_psVelox->PollCmd;
  // A new caller on the port has cleared what was under way.
  if (waits[kCommand].MsgCnt <= 0 && waits[kAtOnce].MsgCnt <= 0) endAll();
  for (const Entry& entry : entries_)
    if (entry.state != Entry::kOver) return;
  for (auto& [device, owed] : owes()) {
    if (heard(device) > owed.left && Passed(now, owed.left, owed.rest))
      return leaveAgain(device, kCommand);
  }
}

void ControlsUnderWay::endAll() {
  const int last = last_;  // what is owed may take the next marks meanwhile
  for (int i = 0; i < kLastMark; ++i) end(static_cast<BYTE>((last + i) % kLastMark + 1));
}

void ControlsUnderWay::cancel(int control) {
  for (int mark = 1; mark <= kLastMark; ++mark) {
    const Entry& entry = entries_[mark];
    if (entry.order.point == control && entry.state == Entry::kWaits &&
        entry.order.phase() != Control::kCancel)
      end(static_cast<BYTE>(mark));
  }
}

}  // namespace kit
