#include "driverkit/devices/exchange.h"

#include <algorithm>
#include <utility>

#include "driverkit/line/passed.h"
#include "driverkit/points/brought.h"
#include "records/state.h"

namespace kit {
namespace {

constexpr double kQuiet = 2;  // times what a device takes; nothing more comes behind that
constexpr int kMostInVain = 3;
constexpr std::size_t kTold = 6;    // bytes
constexpr double kRemembered = 60;  // seconds that a device counts as slow behind a late answer

}  // namespace

bool Exchange::over(const Open& one, double now) const {
  return Passed(now, one.since, one.answers * longest());
}

bool Exchange::rests(int device, const Shown& request, double now) const {
  return !numbered_ && std::ranges::any_of(open_, [&](const Open& one) {
    return one.device == device && one.shows.like(request) && !over(one, now);
  });
}

void Exchange::leaves(int commid, Command& command, const Asked& asked, double now,
                      double offline) {
  const bool behindSilence = !answered_;
  if (behindSilence && !again_) {
    overdue_.set(number_);
    overdue_.reset(++number_);
  }
  answerTime_ = SioParam[commid].m_psVelox->RetryTime;
  std::erase_if(open_, [&](const Open& one) { return over(one, now); });
  Pace& pace = paces_[asked.device];
  if (anonymous_ && asked_.device != asked.device) pace.owes = false;  // the other one may
  asked_ = asked;
  if (anonymous_) {
    asked_.shows = {Shown::kAny};
    asked_.frame = asked.request + 1;
  } else if (asked.frame == 0) {
    asked_.frame =
        Unsigned(command.frame.first(std::min(command.frame.size(), kTold)), Order::kHighFirst);
  }
  // What isn't answered within three answer times isn't when it is repeated, either.
  if (!command.repeat || again_) first_ = now;
  noteSilence(pace, command.repeat);
  const Asked& silent = pace.silent;
  unsure_ = asked.reads && silent.frame != asked_.frame && silent.shows.like(asked_.shows);
  answered_ = !command.awaitsAnswer || asked.device < 0;
  left_ = now;
  if (answered_) return;
  pace.last = asked_;
  pace.owes = true;
  command.reads = asked.reads;
  const bool reads = asked.reads && !command.repeat;
  if (reads) BroughtBy(commid, asked.device).asked(commid, asked.request, now, offline);
  if (anonymous_) command.waits = kAnswerTimes;
  if (anonymous_ && behindSilence && !unsure_) {
    // An answer that comes later still passes for this one's, and this one's would for the next. So
    // the line rests until both have come: the last one holds.
    const double rest = std::min(kQuiet * pace.usual, longest());
    command.pause = std::max(command.pause, SaturatedTo<WORD>(1000 * rest));
  }
  if (anonymous_ || asked.shows.kind == 0) return;
  if (!Passed(now, pace.late, kRemembered) || (asked.reads && pace.inVain >= kMostInVain)) {
    // Each copy would be answered, so one leaves and has all the time.
    command.once = true;
    command.waits = kAnswerTimes;
  }
  pace.inVain += reads;
  open_.push_back({asked.device, asked_.frame, asked.shows, first_});
}

void Exchange::noteSilence(Pace& pace, bool repeat) {
  const Asked several{.shows = {Shown::kAny}};
  const bool again = std::exchange(again_, false);
  if (repeat && again) {  // nothing more comes for the others
    pace.silent = asked_;
    std::erase_if(open_, [&](const Open& one) { return one.device == asked_.device; });
  } else if (repeat) {
    if (anonymous_) pace.silent = several;
  } else if (!pace.owes) {
    pace.silent = {};
  } else if (pace.silent.shows.kind == 0) {
    pace.silent = pace.last;
  } else if (pace.silent.frame != pace.last.frame) {
    pace.silent = several;
  }
}

bool Exchange::hears(int commid, const Shown& reply, double now, FunctionRef<void()> use) {
  Pace& pace = paces_[asked_.device];
  if (unsure_ && !answered_ && !numbered_ && (anonymous_ || asked_.shows.like(reply))) {
    if (pace.usual > 0) pace.usual = std::max(pace.usual, now - first_);
    const double quiet = pace.usual > 0 ? kQuiet * pace.usual : longest();
    again_ = AskAgain(commid, now, std::min(quiet, longest()));
    return true;
  }
  std::erase_if(open_, [&](const Open& one) { return over(one, now); });
  const auto its = [&](const Open& one) { return one.device == asked_.device; };
  const auto first = std::ranges::find_if(
      open_, [&](const Open& one) { return its(one) && one.shows.like(reply); });
  const bool known = first != open_.end();
  const bool earlier = known && isEarlier(*first);
  const bool late = earlier     ? !asked_.shows.like(reply)
                    : answered_ ? known
                                : Passed(now, left_, answerTime_);
  // A device answers in order, so what it was asked before this one it has left unanswered.
  const bool ends = !answered_ && !asked_.control;
  const auto settled = known ? first + 1 : ends ? open_.end() : open_.begin();
  open_.erase(std::remove_if(open_.begin(), settled, its), settled);
  if (late) {
    pace.late = now;
    pace.inVain = 0;
  }
  if (earlier || answered_) return known;
  if (asked_.control) {
    // Whoever gave one that stayed without an answer has heard so.
    const bool givenUp = SioParam[commid].m_psVelox->SendCmdFlag == 0;
    const bool shows = reply.kind != 0 && asked_.shows.kind != 0;
    if (givenUp || (shows && !asked_.shows.like(reply))) return true;
  }
  pace.inVain = 0;
  answered_ = true;
  const bool again = pace.silent.shows.kind != 0;
  if (!again || pace.usual == 0) pace.usual = std::max(now - first_, 0.8 * pace.usual);
  // So late, or for something else, that its own answer may still come.
  const bool other = !known && !anonymous_;
  pace.owes = again ? other || now - left_ > kQuiet * pace.usual : now - first_ > longest();
  // A device that answers one copy may answer the others, one after the other.
  for (int answers = 0; Open & one : open_) {
    if (!its(one) || one.frame != asked_.frame) continue;
    one.since = now;
    one.answers = ++answers;
  }
  const auto storing = BroughtBy(commid, asked_.device).by(asked_.request);
  use();
  return true;
}

void Exchange::drop() {
  if (asked_.device >= 0) *this = Exchange(anonymous_);
}

bool Exchange::isOverdue(WORD number, const Shown& reply) {
  const bool overdue = overdue_[number];
  overdue_.reset(number);
  if (number == number_ && number != 0) {
    numbered_ = true;
    std::erase_if(open_, [&](const Open& one) { return isEarlier(one); });
  }
  const auto answers = std::ranges::count_if(
      open_, [&](const Open& one) { return one.device == asked_.device && one.shows.like(reply); });
  return overdue && !(asked_.control && asked_.shows == reply && answers == 1);
}

}  // namespace kit
