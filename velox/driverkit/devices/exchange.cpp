#include "driverkit/devices/exchange.h"

#include <algorithm>
#include <utility>

#include "driverkit/line/passed.h"
#include "driverkit/points/brought.h"
#include "records/state.h"

namespace kit {
namespace {

constexpr int kAnswerTimes = 3;  // in which every device answers
constexpr double kQuiet = 3;     // times what a device takes; nothing more comes behind that
constexpr double kEases = 0.03;  // answer times a second: it counts as slow for half a minute
constexpr double kStep = 60;     // seconds; so long a pause may be a step of the clock
constexpr std::size_t kMostOpen = 100;  // of a device that is gone
constexpr std::size_t kTold = 6;        // bytes

double AnswerTime(int commid) { return SioParam[commid].m_psVelox->RetryTime; }

// What is left of a wait.
double Left(double now, double start, double span) {
  return Passed(now, start, span) ? 0 : start + span - now;
}

}  // namespace

// Where others wait for their turns, it takes no more of the line than one that doesn't answer.
double Exchange::quiet(int commid) {
  const int most = sources_.size() > 1 ? kAnswerTimes : 2 * kAnswerTimes;
  return std::min(kQuiet * source().pace, most * AnswerTime(commid));
}

// Seconds until nothing comes any more that would pass for the answer to this one. What has had no
// answer since the device was heard last may come at any time, so a reading doesn't wait for it.
double Exchange::rest(int commid, double now) {
  const Source& from = source();
  double rest = 0;
  for (const Open& one : from.open) {
    if (one.frame == asked_.frame || !one.shows.like(asked_.shows)) continue;
    if (one.left <= from.heard)
      rest = std::max(rest, Left(now, from.heard, quiet(commid)));
    else if (!asked_.reads)
      rest = std::max(rest, Left(now, one.left, kAnswerTimes * AnswerTime(commid)));
  }
  return rest;
}

void Exchange::leaves(int commid, Command& command, const Asked& asked, double now,
                      double offline) {
  const bool rested = std::exchange(rests_, false) && command.repeat;
  asked_ = asked;
  if (anonymous_) {
    asked_.shows = {Shown::kAny};
    asked_.frame = std::uint64_t(asked.device) << 32 | (asked.request + 1);
  } else if (asked.frame == 0) {
    asked_.frame =
        Unsigned(command.frame.first(std::min(command.frame.size(), kTold)), Order::kHighFirst);
  }
  answered_ = !command.awaitsAnswer || asked.device < 0;
  left_ = now;
  if (!command.repeat || rested) first_ = now;
  if (answered_) return;
  command.reads = asked.reads;
  if (asked.reads && !command.repeat)
    BroughtBy(commid, asked.device).asked(commid, asked.request, now, offline);
  if (asked_.shows.kind == 0) return;

  Source& from = source();
  // Until more is known. Where replies name nobody, the line waits for late ones anyway.
  if (from.pace == 0) from.pace = AnswerTime(commid) / (anonymous_ ? kAnswerTimes : 1);
  if (from.open.size() > kMostOpen) from.open.erase(from.open.begin());
  command.quiet = rested || asked.control || command.once ? 0 : rest(commid, now);
  if (command.quiet > 0) {
    rests_ = answered_ = true;
    return;
  }
  const bool quiet = rested || Passed(now, from.heard, this->quiet(commid));
  const auto before = [&](const Open& one) { return one.left <= from.heard; };
  settled_ = quiet && std::ranges::all_of(from.open, before) ? from.heard : -1;
  if (from.pace > AnswerTime(commid)) {
    // Each copy would be answered, so one leaves and has all the time.
    command.once = true;
    command.waits = kAnswerTimes;
  }
  if (anonymous_) command.waits = kAnswerTimes;
  from.open.push_back({asked_.frame, asked_.shows, now});
}

bool Exchange::mayAnswer(int commid, const Shown& reply, const Open& one) const {
  if (!one.shows.like(reply)) return false;
  if (asked_.reads || one.frame == asked_.frame || !asked_.shows.like(reply)) return true;
  // What can't leave again takes the reply that repeats it, and any that comes when the others have
  // had their time.
  return (asked_.shows != reply || one.shows == reply) &&
         !Passed(left_, one.left, kAnswerTimes * AnswerTime(commid));
}

bool Exchange::hears(int commid, const Shown& shown, double now, FunctionRef<void()> use) {
  if (asked_.device < 0 && !anonymous_) return false;
  const Shown reply = anonymous_ ? Shown{Shown::kAny} : shown;
  Source& from = source();
  std::vector<Open>& open = from.open;
  // It has been quiet, and answers like one that has nothing else to do: all before is settled.
  bool settles = false;
  if (!answered_ && now - left_ <= quiet(commid))
    std::erase_if(open, [&](const Open& one) {
      settles |= one.left <= settled_ && one.frame != 0;
      return one.left <= settled_;
    });
  const auto may = [&](const Open& one) { return mayAnswer(commid, reply, one); };
  const auto first = std::ranges::find_if(open, may);
  const bool known = first != open.end();
  const bool sure = std::ranges::none_of(
      open, [&](const Open& one) { return one.frame != asked_.frame && may(one); });
  bool its = !answered_;
  if (known)
    its &= asked_.shows.like(reply) && (asked_.reads || anonymous_ || first->frame == asked_.frame);
  else
    its &= !asked_.control || asked_.shows.kind == 0;

  const double pause = Passed(now, from.heard, kStep) ? 0 : now - from.heard;
  from.heard = now;
  const double longest = kAnswerTimes * AnswerTime(commid);
  if (known && !its) from.pace = std::clamp(now - first->left, from.pace, longest);
  // A device answers in order, so what it was asked before this one it has left unanswered.
  if (known || its) open.erase(open.begin(), known ? first + 1 : first);
  const double rest = open.empty() ? 0 : quiet(commid);
  if (rests_ && asked_.reads && sources_.size() > 1 && Passed(now + rest, left_, longest))
    Answered(commid);  // the others have waited for long enough
  else if (rests_)
    AskAgain(commid, now, rest);
  if (answered_) return known;
  // Whoever gave a control that stayed without an answer has heard so.
  if (!its || (asked_.control && SioParam[commid].m_psVelox->SendCmdFlag == 0)) return true;
  if (!sure && asked_.reads) {
    AskAgain(commid, now, 0);
    return true;
  }
  answered_ = true;
  // A lost first copy isn't slowness, but two in a row are.
  const bool repeated = left_ - first_ >= AnswerTime(commid);
  const bool slow = from.pace >= AnswerTime(commid) || (repeated && from.repeated);
  from.repeated = repeated;
  const double took = now - (slow ? first_ : left_);
  from.pace = std::clamp(took, from.pace - kEases * AnswerTime(commid) * pause, longest);
  if (settles && !asked_.control) open.push_back({0, asked_.shows, now});
  const auto storing = BroughtBy(commid, asked_.device).by(asked_.request);
  use();
  return true;
}

void Exchange::drop() {
  if (asked_.device >= 0) *this = Exchange(anonymous_);
}

}  // namespace kit
