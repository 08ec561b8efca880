#include "drivers/bridges/iec61850/server/commands.h"

#include "base/log.h"
#include "driverkit/points/source.h"
#include "records/state.h"
#include "route/bysource.h"

namespace iec61850 {
namespace {

using kit::Control;
using mms::Cause;
using Step = mms::Plant::Step;

constexpr int kDirectStep = 7;

Cause CauseOf(SendResult result) {
  switch (result) {
    case SendResult::kNoSendRight:
      return Cause::kBlockedByHierarchy;
    case SendResult::kLineClosed:
      return Cause::kBlockedByHealth;
    case SendResult::kSelectedByAnother:
      return Cause::kOneOfN;
    case SendResult::kRefusedByDriver:
      return Cause::kBlockedByProcess;
    default:
      return Cause::kNotSupported;
  }
}

}  // namespace

// Many devices execute only what was selected, so a direct control selects first.
void Commands::give(int point, Step step, bool on, mms::Done<Cause> done, double now) {
  const int port = kit::SourceOf(commid_, PNT_DI, point).port;
  if (!IsVeloxPtr(port)) return done(Cause::kNotSupported);
  const auto before = pending_.find(port);
  if (before != pending_.end() && before->second.phase != Control::kCancel)
    return done(Cause::kAlreadyInExecution);
  // Another's control may be under way there by now.
  if (step == Step::kGiveUp && !IsSelecting(port)) return done(Cause::kDone);
  if (before != pending_.end()) pending_.extract(before).mapped().done(Cause::kUnknown);
  const Control::Phase phase = step == Step::kExecute                           ? Control::kExecute
                               : step == Step::kCancel || step == Step::kGiveUp ? Control::kCancel
                                                                                : Control::kSelect;
  pass({point, phase, on, step == Step::kSelectAndExecute, std::move(done)}, now);
}

void Commands::pass(Pending pending, double now) {
  const kit::Source source = kit::SourceOf(commid_, PNT_DI, pending.point);
  pending.since = now;
  pending.confirmed.reset();
  const Pending& kept = pending_[source.port] = std::move(pending);
  const SendResult result =
      ControlSourcePoint(source.port, source.point, kept.on, kept.phase, {commid_, kept.point});
  if (result == SendResult::kSent) return;
  VLOG("port %d: the control of digital %d is refused: %s\n", commid_ + 1, kept.point + 1,
       ReasonOf(result));
  pending_.extract(source.port).mapped().done(CauseOf(result));
}

// Drivers word every refusal as a selection's, so its step says nothing.
void Commands::hear(const Control& answer) {
  const bool refused = answer.operation == 3 || answer.operation == 4;
  for (auto& [port, pending] : pending_) {
    const bool fits = answer.step == kDirectStep
                          ? pending.phase == Control::kExecute
                          : answer.step == pending.phase &&
                                (answer.confirmation || pending.phase != Control::kSelect);
    if (pending.point == answer.point && (refused || (fits && !pending.confirmed)))
      pending.confirmed = !refused;
  }
}

void Commands::tick(double now) {
  for (auto at = pending_.begin(); at != pending_.end();) {
    const int port = at->first;
    const int timeOut = SioParam[port].m_psVelox->ProvYkYtMsg.m_iTimeOut;
    const bool late = mms::HasPassed(timeOut, at->second.since, now);
    if (!at->second.confirmed && !late) {
      ++at;
      continue;
    }
    Pending pending = std::move(pending_.extract(at).mapped());
    const bool confirmed = pending.confirmed.value_or(false) && !(late && pending.executeNext);
    if (confirmed && pending.executeNext) {
      pending.phase = Control::kExecute;
      pending.executeNext = false;
      pass(std::move(pending), now);
    } else {
      const bool selects = pending.phase == Control::kSelect;
      if (selects && !confirmed)
        give(
            pending.point, Step::kGiveUp, pending.on, [](Cause) {}, now);
      pending.done(confirmed ? Cause::kDone
                   : late    ? Cause::kTimeLimitOver
                   : selects ? Cause::kSelectFailed
                             : Cause::kBlockedByProcess);
    }
    at = pending_.upper_bound(port);
  }
}

}  // namespace iec61850
