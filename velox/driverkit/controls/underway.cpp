#include "driverkit/controls/underway.h"

#include <algorithm>
#include <utility>

#include "driverkit/devices/watch.h"
#include "records/state.h"

namespace kit {
namespace {
bool IsControl(const Control& order) { return order.phase() != Control::kNone; }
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
  entry = {order, device, frames, false, now, life, Entry::kWaits};
  return mark;
}

bool ControlsUnderWay::leaves(Command& command, BYTE mark, double now) {
  Entry& entry = entries_[mark];
  if (entry.state == Entry::kWaits && !Passed(now, entry.since, entry.life))
    entry.state = Entry::kLeaves;
  command.once = entry.order.phase() == Control::kExecute;
  return entry.state == Entry::kLeaves;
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
