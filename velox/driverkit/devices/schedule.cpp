/*
 * Picks what a polling master sends next: the next request of a list, what to read after a
 * control, and whether a request may go between commands. PollCycle::tick first drops waiting
 * commands, then asks letRequestIn, and only then reads a control's effect or gives a device its
 * turn.
 */
#include "driverkit/devices/schedule.h"

#include "driverkit/line/sender.h"
#include "driverkit/points/image.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace kit {
namespace {

constexpr double kReadBackSeconds = 3.0;

}  // namespace

int NextRequest(const RequestList& list, int& cursor) {
  const auto pass = [&] {
    while (list.at(cursor) != nullptr && list.at(cursor)->refused) ++cursor;
  };
  if (list.empty()) return -1;
  if (list.at(cursor) == nullptr) cursor = 0;
  pass();
  const int next = cursor++;
  // Requests 0 to 2 with 1 refused: after 0 the cursor already stands on 2; after 2 it is behind
  // the end, where the next call wraps to 0.
  pass();
  return next;
}

void ReadBack::arm(double now, int device, int point, int operation) {
  active_ = true;
  statesNext_ = false;
  before_ = static_cast<BYTE>(operation - 1);  // close: open until now, and the other way round
  device_ = device;
  point_ = point;
  since_ = now;
}

ReadBack::What ReadBack::next(int commid, double now, bool events, bool states) {
  if (point_ < 0 || StateOf(commid, point_) != before_) return kOver;
  if (Passed(now, since_, kReadBackSeconds)) return kOver;
  if (!events && !states) return kOver;
  if (!events || !states) return events ? kEvents : kStates;
  // arm() leaves the flag false, so the first turn with both on offer reads events and the second
  // reads states.
  statesNext_ = !statesNext_;
  return statesNext_ ? kEvents : kStates;
}

bool CommandsFirst::letRequestIn(int commid, double now) {
  const auto& waits = SioParam[commid].m_psVelox->PollCmd;
  const bool commands = waits[kCommand].MsgCnt > 0 || waits[kAtOnce].MsgCnt > 0;
  // A single tick without commands restarts both clocks, so only an unbroken run of them counts.
  if (!since_ || !commands) since_ = turn_ = now;
  if (Passed(now, turn_, 2 * kOrdersYield)) turn_ = now;
  return CheckPollCmdBufEmpty(commid) || LetsRequestIn(commid, now, turn_);
}

void PollCycle::DropWaiting(int commid) {
  if (IsVeloxPtr(commid) && !IsInCharge(commid)) ClearAllCmdFromPollCmdBuf(commid);
}

}  // namespace kit
