#include "driverkit/controls/underway.h"

#include <algorithm>
#include <utility>

#include "driverkit/devices/watch.h"
#include "records/state.h"

namespace kit {
namespace {
// A release is tried so many times more, also on a port without repeats.
constexpr unsigned kReleaseRepeats = 2;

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
  command.once = entry.order.phase() == Control::kExecute && !releases(mark);
  if (releases(mark)) command.repeats = kReleaseRepeats;
  return entry.state == Entry::kLeaves && (releases(mark) || !entry.missed || !entry.releasing);
}

bool ControlsUnderWay::frameOver(BYTE mark, bool taken) {
  Entry& entry = entries_[mark];
  entry.missed |= !taken;
  return entry.state != Entry::kOver && --entry.frames <= 0 && end(mark, !entry.missed);
}

// Telling may bring the next order, so the entry is over before.
bool ControlsUnderWay::end(BYTE mark, bool done) {
  Entry& entry = entries_[mark];
  if (std::exchange(entry.state, Entry::kOver) == Entry::kOver) return false;
  if (const Control order = entry.order; IsControl(order)) Ended(commid_, order, done);
  return true;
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
