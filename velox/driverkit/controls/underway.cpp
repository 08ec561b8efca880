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

// Two steps that write the same, whatever their marks.
bool Alike(Bytes a, Bytes b) {
  return a.size() == b.size() && a[0] == b[0] &&
         std::ranges::equal(a.subspan(kMarkAt + 1), b.subspan(kMarkAt + 1));
}
}  // namespace

double ControlLife(int commid) {
  const int timeOut = IsVeloxPtr(commid) ? +SioParam[commid].m_psVelox->ProvYkYtMsg.m_iTimeOut : 0;
  return timeOut > 0 ? std::min<double>(timeOut, kLongestWait) : kLongestWait;
}

std::vector<ControlsUnderWay::Owed>& ControlsUnderWay::owes() const {
  return OfPair<std::vector<Owed>>(commid_, 0);
}

BYTE ControlsUnderWay::take(int commid, const Control& order, double now, int frames, int device) {
  const BYTE mark = last_ == kLastMark ? BYTE{1} : static_cast<BYTE>(last_ + 1);
  Entry& entry = entries_[mark];
  if (entry.state == Entry::kWaits && !Passed(now, entry.since, entry.life)) return 0;
  last_ = mark;
  commid_ = commid;
  const double life = IsControl(order) ? ControlLife(commid) : kLongestWait;
  entry = {.order = order,
           .device = device,
           .frames = frames,
           .since = now,
           .life = life,
           .state = Entry::kWaits};
  // Or both coils of a breaker would be on together.
  if (IsControl(order))
    for (Owed& owed : owes())
      if (owed.device == device && owed.mark == 0) leaveAgain(owed, kCommand);
  return mark;
}

void ControlsUnderWay::expect(BYTE mark, std::span<const ControlStep> steps) {
  Entry& entry = entries_[mark];
  entry.frames = std::max(static_cast<int>(steps.size()), 1);
  entry.releasing.emplace();
  for (std::size_t step = 0; step < steps.size(); ++step)
    (*entry.releasing)[steps.size() - step] = Releases(steps, step);
}

bool ControlsUnderWay::releases(BYTE mark) const {
  const Entry& entry = entries_[mark];
  return entry.releasing && (*entry.releasing)[entry.frames];
}

bool ControlsUnderWay::leaves(Command& command, BYTE mark, double now) {
  Entry& entry = entries_[mark];
  if (entry.state == Entry::kWaits && !Passed(now, entry.since, entry.life))
    entry.state = Entry::kLeaves;
  entry.left = now;
  command.once = entry.order.phase() == Control::kExecute || releases(mark);
  if (releases(mark)) {
    command.awaitsAnswer = true;
    command.brief = entry.missed;
  }
  return entry.state == Entry::kLeaves && (releases(mark) || !entry.missed || !entry.releasing);
}

void ControlsUnderWay::waitAnew(BYTE mark, double now) const {
  const Entry& entry = entries_[mark];
  if (IsControl(entry.order) && !Passed(now, entry.since, entry.life))
    WaitAnew(commid_, now, waits(mark));
}

bool ControlsUnderWay::frameOver(BYTE mark, bool taken) {
  Entry& entry = entries_[mark];
  if (entry.state == Entry::kOver) return false;
  const bool release = releases(mark);
  if (release) taken ? settle(mark) : owe(mark);
  // It isn't busy any more, and another coil may be on now.
  if (taken)
    for (Owed& owed : owes())
      if (owed.device == entry.device) owed.rest = 0;
  entry.missed |= !taken;
  entry.failed |= !taken && !release;
  return --entry.frames <= 0 && end(mark, !entry.failed);
}

// Telling may bring the next order, so the entry is over before.
bool ControlsUnderWay::end(BYTE mark, bool done) {
  Entry& entry = entries_[mark];
  // With only releases left, all has been taken that moves something.
  bool moved = entry.state == Entry::kLeaves && entry.frames > 0 && !entry.failed;
  for (; entry.frames > 0; --entry.frames) {
    moved = moved && releases(mark);
    if (releases(mark)) owe(mark);
  }
  if (std::exchange(entry.state, Entry::kOver) == Entry::kOver) return false;
  if (const Control order = entry.order; IsControl(order)) Ended(commid_, order, done || moved);
  return true;
}

Bytes ControlsUnderWay::step(BYTE mark) const {
  const Entry& entry = entries_[mark];
  const auto turn = std::ssize(entry.steps) - entry.frames;
  return turn >= 0 ? Bytes(entry.steps[turn]) : Bytes();
}

// The release whose turn it is was taken. An earlier control may owe the same.
void ControlsUnderWay::settle(BYTE mark) {
  std::erase_if(owes(), [&](const Owed& owed) { return Alike(owed.step, step(mark)); });
}

// It wasn't, or won't leave.
void ControlsUnderWay::owe(BYTE mark) {
  const Entry& entry = entries_[mark];
  auto owed = std::ranges::find(owes(), mark, &Owed::mark);
  const bool again = owed != owes().end();
  if (!again) {
    const Bytes release = step(mark);
    if (entry.state != Entry::kLeaves || release.empty()) return;
    settle(mark);
    owes().push_back(
        {.device = entry.device, .step = {release.begin(), release.end()}, .since = entry.left});
    owed = owes().end() - 1;
  }
  owed->left = entry.left;
  owed->mark = 0;
  // A silent device takes none of what it owes. Other breakers would wait behind each of them.
  if (Passed(TimeEx2(), entry.left, SioParam[commid_].m_psVelox->RetryTime))
    for (Owed& other : owes())
      if (other.device == entry.device) {
        drop(std::exchange(other.mark, BYTE{0}));
        other.left = entry.left;
        other.rest = std::max(other.rest, owed->rest);
      }
  // It has its turn before the device's next control, if it hasn't had it since that was given.
  const bool next = std::ranges::any_of(entries_, [&](const Entry& other) {
    return other.state == Entry::kWaits && other.device == entry.device && IsControl(other.order) &&
           (!again || other.since > entry.left);
  });
  if (next && IsInCharge(commid_)) leaveAgain(*owed, kAtOnce);
  std::rotate(owed, owed + 1, owes().end());  // the others come first the next time
}

void ControlsUnderWay::leaveAgain(Owed& owed, Buffer buffer) {
  const BYTE mark = take(commid_, {}, TimeEx2(), 1, owed.device);
  if (mark == 0) return;
  owed.step[kMarkAt] = mark;
  const int size = static_cast<int>(owed.step.size());
  if (!PutPollCmdToBuf(commid_, buffer, 0, owed.step.data(), size, commid_)) return drop(mark);
  queued(mark, owed.step);
  entries_[mark].releasing.emplace().set(1);
  entries_[mark].missed = true;
  owed.mark = mark;
}

void ControlsUnderWay::release(int commid, double now, FunctionRef<double(int device)> heard) {
  commid_ = commid;
  std::vector<Owed>& all = owes();
  std::erase_if(all, [&](const Owed& owed) { return Passed(now, owed.since, kLongestOwed); });
  if (all.empty() || !IsInCharge(commid)) return;
  const auto& waits = SioParam[commid].m_psVelox->PollCmd;
  const auto isUnderWay = [](const Entry& entry) { return entry.state != Entry::kOver; };
  if (waits[kCommand].MsgCnt <= 0 && waits[kAtOnce].MsgCnt <= 0)
    endAll();  // a new caller on the port has cleared what was under way
  else if (std::ranges::any_of(entries_, isUnderWay))
    return;
  const auto due = std::ranges::find_if(all, [&](const Owed& owed) {
    return heard(owed.device) > owed.left && Passed(now, owed.left, owed.rest);
  });
  if (due == all.end()) return;
  due->rest = std::clamp(2 * due->rest, 1.0, kLongestRest);
  leaveAgain(*due, kCommand);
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
