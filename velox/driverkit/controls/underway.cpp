#include "driverkit/controls/underway.h"

#include <algorithm>
#include <utility>

#include "base/time/xtime.h"
#include "driverkit/line/passed.h"
#include "driverkit/setup/pairmemory.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace kit {
namespace {
constexpr double kLongestOwed = 600, kLongestRest = 60;  // seconds

constexpr std::size_t kMarkAt = 1;  // in a queued step

bool IsControl(const Control& order) { return order.phase() != Control::kNone; }

// Another value in place of 0 may be what carries out: some devices are told by one register what
// to choose and to do it.
bool Releases(std::span<const ControlStep> steps, std::size_t step) {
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

void ControlsUnderWay::Owed::add(const std::vector<BYTE>& release) {
  settle(release);  // an earlier control may have left the same
  releases.push_back(release);
}

// Steps may write the same, whatever their marks.
void ControlsUnderWay::Owed::settle(Bytes step) {
  std::erase_if(releases, [&](Bytes release) {
    return release.size() == step.size() && release[0] == step[0] &&
           std::ranges::equal(release.subspan(kMarkAt + 1), step.subspan(kMarkAt + 1));
  });
}

BYTE ControlsUnderWay::take(int commid, const Control& order, double now, int frames, int device) {
  const BYTE mark = last_ == kLastMark ? BYTE{1} : static_cast<BYTE>(last_ + 1);
  Entry& entry = entries_[mark];
  if (entry.state == Entry::kWaits && isAwaited(mark, now)) return 0;
  last_ = mark;
  commid_ = commid;
  const double life = IsControl(order) ? ControlLife(commid) : kLongestWait;
  entry = {.order = order,
           .device = device,
           .frames = frames,
           .moves = frames,
           .since = now,
           .life = life,
           .state = Entry::kWaits};
  // Or both coils of a breaker would be on together.
  if (IsControl(order)) leaveAgain(device, kCommand);
  return mark;
}

void ControlsUnderWay::expect(BYTE mark, std::span<const ControlStep> steps) {
  Entry& entry = entries_[mark];
  entry.frames = std::max(static_cast<int>(steps.size()), 1);
  entry.releasing.emplace();
  for (std::size_t step = 0; step < steps.size(); ++step)
    (*entry.releasing)[steps.size() - step] = Releases(steps, step);
  entry.moves = entry.frames - static_cast<int>(entry.releasing->count());
}

bool ControlsUnderWay::releases(BYTE mark) const {
  const Entry& entry = entries_[mark];
  return entry.releasing && (*entry.releasing)[entry.frames];
}

bool ControlsUnderWay::isAwaited(BYTE mark, double now) const {
  return !Passed(now, entries_[mark].since, entries_[mark].life);
}

bool ControlsUnderWay::leaves(Command& command, BYTE mark, double now) {
  Entry& entry = entries_[mark];
  if (entry.state == Entry::kWaits && isAwaited(mark, now)) {
    entry.state = Entry::kLeaves;
    if (IsControl(entry.order) && entry.releasing) begin(entry, now);
  }
  entry.left = now;
  command.once = entry.order.phase() == Control::kExecute || releases(mark);
  if (releases(mark)) {
    command.awaitsAnswer = true;
    command.brief = entry.missed;
  }
  return entry.state == Entry::kLeaves && (releases(mark) || !entry.missed || !entry.releasing);
}

void ControlsUnderWay::waitAnew(BYTE mark, double now) const {
  if (!releases(mark) && isAwaited(mark, now)) WaitAnew(commid_, now, waits(mark));
}

void ControlsUnderWay::begin(const Entry& entry, double now) {
  Owed& owed = owes()[entry.device];
  const std::size_t steps = entry.steps.size();
  for (std::size_t step = 0; step < steps; ++step)
    if ((*entry.releasing)[steps - step]) owed.add(entry.steps[step]);
  owed.since = owed.left = now;
  owed.rest = 0;
}

bool ControlsUnderWay::frameOver(BYTE mark, bool taken) {
  Entry& entry = entries_[mark];
  if (entry.state == Entry::kOver) return false;
  const bool release = releases(mark);
  const auto turn = std::ssize(entry.steps) - entry.frames;
  if (entry.state == Entry::kLeaves && turn >= 0 && (taken || release)) {
    Owed& owed = owes()[entry.device];
    if (taken) {
      // A second pulse of the same coil owes it once more.
      const auto later = std::span(entry.steps).subspan(turn + 1);
      if (std::ranges::count(later, entry.steps[turn]) == 0) owed.settle(entry.steps[turn]);
      owed.rest = 0;  // it isn't busy any more, and another coil may be on now
    } else {
      owed.add(entry.steps[turn]);  // the others come first the next time
      owed.left = entry.left;
    }
  }
  entry.missed |= !taken;
  if (taken && !release) --entry.moves;
  // A silent device takes nothing else that is owed, and other breakers wait.
  const bool silent = Passed(TimeEx2(), entry.left, SioParam[commid_].m_psVelox->RetryTime);
  if (!taken && silent && !IsControl(entry.order)) entry.frames = 1;
  return --entry.frames <= 0 && end(mark);
}

// What follows may take the mark again, so the entry is over before.
bool ControlsUnderWay::end(BYTE mark, bool done) {
  if (std::exchange(entries_[mark].state, Entry::kOver) == Entry::kOver) return false;
  const Control order = entries_[mark].order;
  if (!IsControl(order)) return true;
  done |= entries_[mark].moves <= 0;
  const int device = entries_[mark].device;
  const bool nextWaits = std::ranges::any_of(entries_, [&](const Entry& other) {
    return other.state == Entry::kWaits && other.device == device && IsControl(other.order);
  });
  if (nextWaits) leaveAgain(device, kAtOnce);
  Ended(commid_, order, done);
  return true;
}

// Unless the device has a control under way, which may yet release it.
void ControlsUnderWay::leaveAgain(int device, Buffer buffer) {
  std::vector<std::vector<BYTE>>& releases = owes()[device].releases;
  const bool leave = std::ranges::any_of(entries_, [&](const Entry& entry) {
    const bool waits = entry.state == Entry::kWaits && !IsControl(entry.order);
    return entry.device == device && (waits || entry.state == Entry::kLeaves);
  });
  if (releases.empty() || leave || !IsInCharge(commid_)) return;
  const auto frames = std::min<int>(std::ssize(releases), ControlUnit::kMostSteps);
  const BYTE mark = take(commid_, {}, TimeEx2(), frames, device);
  if (mark == 0) return;
  entries_[mark].releasing.emplace().set();
  entries_[mark].missed = true;
  const auto queue = [&](std::vector<BYTE>& release) {
    release[kMarkAt] = mark;
    queued(mark, release);
    const int size = static_cast<int>(release.size());
    return PutPollCmdToBuf(commid_, buffer, 0, release.data(), size, commid_);
  };
  const auto first = std::span(releases).first(frames);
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
    if (heard(device) <= owed.left || !Passed(now, owed.left, owed.rest)) continue;
    owed.rest = std::clamp(2 * owed.rest, 1.0, kLongestRest);
    return leaveAgain(device, kCommand);
  }
}

void ControlsUnderWay::endAll() {
  for (int mark = 1; mark <= kLastMark; ++mark) end(static_cast<BYTE>(mark));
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
