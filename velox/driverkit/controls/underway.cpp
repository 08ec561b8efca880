#include "driverkit/controls/underway.h"

#include <algorithm>
#include <utility>

#include "driverkit/devices/watch.h"
#include "records/state.h"

namespace kit {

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
  const double life = order.point != 0 ? ControlLife(commid) : kLongestWait;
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

std::optional<bool> ControlsUnderWay::passed(BYTE mark, bool taken) {
  Entry& entry = entries_[mark];
  entry.missed |= !taken;
  if (entry.state == Entry::kOver || --entry.frames > 0) return std::nullopt;
  entry.state = Entry::kOver;
  return !entry.missed;
}

bool ControlsUnderWay::end(BYTE mark) {
  return std::exchange(entries_[mark].state, Entry::kOver) != Entry::kOver;
}

void ControlsUnderWay::cancel(int control) {
  for (Entry& entry : entries_) {
    if (entry.order.point != control || entry.state != Entry::kWaits ||
        entry.order.phase() == Control::kCancel)
      continue;
    entry.state = Entry::kOver;
    Ended(commid_, entry.order, false);
  }
}

}  // namespace kit
