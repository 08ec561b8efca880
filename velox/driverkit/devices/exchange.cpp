#include "driverkit/devices/exchange.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "driverkit/line/passed.h"
#include "driverkit/points/brought.h"
#include "records/state.h"

namespace kit {
namespace {

constexpr int kSlowTimes = 3;   // answer times that a slow device has
constexpr int kQuietTimes = 4;  // of them without a word, and nothing more comes
constexpr int kQuick = 8;       // answers in a row, and a device isn't slow any more
constexpr int kPatience = 3;    // each such turn of a device that isn't heard is a long one
constexpr int kTries = 10;      // while it gets no readings, only the third of so many is
constexpr int kIgnored = 5;     // times, and a reading leaves but seldom
constexpr int kSeldom = 4;      // waits from one such try to the next
constexpr int kLongestProbe = 31;
constexpr double kDelivery = 1100;  // seconds that TCP goes on trying
constexpr int kLongAgo = kQuietTimes + kSlowTimes;
constexpr int kMissed = 30;       // answer times, and a device that was never heard answers no more
constexpr std::size_t kTold = 6;  // bytes
constexpr unsigned kDoubted = 16;  // answers, and the line is quiet for the first time
// Where somebody speaks by himself, no quiet would end. So each word makes it a little shorter.
constexpr double kStillQuiet = 0.9;

double AnswerTime(int commid) { return SioParam[commid].m_psVelox->RetryTime; }

}  // namespace

// The device answers what comes behind this reading, but not the reading.
bool Exchange::isIgnored(int commid, const Unanswered& reading, double now) {
  const double wait = AnswerTime(commid) * (1.0 + SioParam[commid].m_psVelox->Retry);
  return reading.passedOver >= kIgnored && source().open.empty() &&
         !Passed(now, reading.left, kSeldom * wait);
}

// Whether a probe may leave in its place; events have that of the last reading that was answered.
// What writes has none, nor what somebody waits for: nobody would ask for it again.
bool Exchange::hasProbe(const Command& command) {
  const bool events = command.buffer == kPoll && command.repeats == 0 && !asked_.control;
  ByteWriter frame(probe_, sizeof probe_);
  return asked_.probe != nullptr && (asked_.reads || (events && !source().lastAnswered.empty())) &&
         asked_.probe(command.frame, 1, frame).kind != 0;
}

// Has the first length whose answer looks like none of those that may come before it.
bool Exchange::asksProbe(Command& command) {
  Source& from = source();
  const auto like = [](const Shown& shows) {
    return [&shows](const Open& one) { return one.shows.like(shows); };
  };
  const auto newest =
      std::ranges::find_if(from.open.rbegin(), from.open.rend(), like(asked_.shows));
  if (asked_.probe == nullptr || newest == from.open.rend()) return false;
  const bool inVain =
      !from.mayAnswerProbes() || from.unanswered[asked_.frame].passedOver >= kInVain;
  // Events whose answer might be another one's would be lost. So they leave only when the device
  // has said something.
  if (inVain && (asked_.reads || newest->left < from.heard)) return false;
  const Bytes reading = asked_.reads ? command.frame : Bytes(from.lastAnswered);
  for (int length = 1; length <= kLongestProbe; ++length) {
    ByteWriter frame(probe_, sizeof probe_);
    const Shown shows = asked_.probe(reading, length, frame);
    if (shows.kind == 0) return false;
    if (std::any_of(newest, from.open.rend(), like(shows))) continue;
    from.inVain = std::min(from.inVain + 1, kInVain);
    command.frame = {probe_, frame.size()};
    command.probes = true;
    asked_.shows = shows;
    return true;
  }
  return false;
}

// Seconds until nothing comes any more that would pass for the answer to this one. A device that
// hasn't been heard since may be gone, and no reading waits for it.
double Exchange::rest(int commid, double now, bool polled) {
  Source& from = source();
  if (from.quiet > 0) {
    if (const double rest = from.heard + from.quiet - now; rest > 0) return rest;
    from.quiet = from.slowest = 0;
  }
  const auto alike = [&](const Open& one) { return one.shows.like(asked_.shows); };
  double left = 0;
  for (const Open& one : from.open)
    if (alike(one) && one.frame != asked_.frame) left = one.left;
  if (left == 0 || (asked_.reads && left > from.heard)) return 0;
  // Of several answers one may get lost, and the next comes a slow device's time later. Those to
  // probes count where it gives them. Where replies name nobody, each request has had that time.
  const auto owed =
      from.inVain == 0 ? std::ssize(from.open) : std::ranges::count_if(from.open, alike);
  const bool several = !anonymous_ && owed > 1;
  const int times = kQuietTimes + (several ? kSlowTimes : 0);
  // What it was asked last is answered last.
  const double last = std::max(from.open.back().left, from.heard);
  const double rest = last + times * AnswerTime(commid) - now;
  // When it has said nothing since, its quiet may be the link's. But some answer no reading ever,
  // and only tell their events. And what somebody waits for isn't asked again.
  if (rest <= 0 && (left < from.heard || from.lastAnswered.empty() || !polled)) {
    std::erase_if(from.open, alike);
    from.inVain = std::min(from.inVain, kInVain - 1);
  }
  return std::max(rest, 0.0);
}

// A slow device would answer each copy, so one leaves and has all the time. Where others are asked
// next, nobody hears that a device is slow unless it gets that time now and then. One that must be
// told something before it is read gets it less often: boards are tried so without a rest.
void Exchange::giveTime(Command& command) {
  Source& from = source();
  bool slow = from.slow > 0;
  // Where replies name nobody, each copy has that time, and orders wait meanwhile. So what was lost
  // with all its copies leaves once, until it is answered, however late.
  if (anonymous_ && asked_.reads && from.unanswered[asked_.frame].lost) slow = command.brief = true;
  if (command.buffer == kPoll && !command.repeat) {
    const bool turn = (++from.unheard - kPatience) % (asked_.reads ? kPatience : kTries) == 0;
    slow |= turn && sources_.size() > 1;
  }
  if (slow && command.repeats == 0) command.once = true;
  if (slow || anonymous_) command.waits = kSlowTimes;
}

void Exchange::leaves(int commid, Command& command, const Asked& asked, double now,
                      double offline) {
  const bool copy = command.repeat && onLine_ == kRequest;
  const bool rested = command.repeat && onLine_ == kRests;
  // Some gateways are a number behind, and all their answers would be refused.
  if (std::exchange(misled_, false) && onLine_ == kRequest) ++source().misleads;
  counts_ |= onLine_ == kRequest || onLine_ == kProbe;
  if (counts_ && !copy && !rested && ++number_ == 0) ++number_;
  if (anonymous_ && onLine_ == kRequest && !command.repeat) {
    if (asked_.reads)
      source().unanswered[asked_.frame].lost = true;
    else
      source().doubted = 1;  // nobody asks for it again, which would tell whether it answers
  }
  asked_ = asked;
  if (anonymous_) {
    asked_.shows = {Shown::kAny};
    asked_.frame = std::uint64_t(asked.device) << 32 | (asked.request + 1);
  } else if (asked.frame == 0) {
    asked_.frame =
        Unsigned(command.frame.first(std::min(command.frame.size(), kTold)), ByteOrder::kHighFirst);
  }
  onLine_ = command.awaitsAnswer && asked.device >= 0 ? kRequest : kNothing;
  if (onLine_ == kNothing) return;
  command.reads = asked.reads;
  if (asked.reads) lastLeft_.assign(command.frame.begin(), command.frame.end());
  if (asked.reads && !command.repeat)
    BroughtBy(commid, asked.device).asked(commid, asked.request, now, offline);
  if (asked_.shows.kind == 0) return;

  Source& from = source();
  if (asked.control && from.quiet > 0) from.doubted = 1;  // that isn't quiet
  if (!hasProbe(command)) asked_.probe = nullptr;
  if (asked.reads || asked_.probe != nullptr) {
    Unanswered& request = from.unanswered[asked_.frame];
    if (asked.reads && !command.repeat && isIgnored(commid, request, now)) {
      command.dropped = true;
      onLine_ = kNothing;
      return;
    }
    if (request.left > 0 && from.heard > request.left) ++request.passedOver;
    request.left = now;
  }
  // One that was never heard may know one length only, and what it was asked long ago it has
  // missed.
  const bool begins = asked.reads && from.heard == 0 && !from.open.empty() &&
                      Passed(now, from.open.back().left, kMissed * AnswerTime(commid));
  if (!copy && !asked.control && !command.once) {
    if (!begins && asksProbe(command)) {
      onLine_ = kProbe;
    } else if (const double quiet = rest(commid, now, command.buffer == kPoll);
               quiet > 0 && !rested) {
      command.quiet = quiet;
      onLine_ = kRests;
      return;
    }
  }
  giveTime(command);
  std::erase_if(from.open, [&](const Open& one) { return Passed(now, one.left, kDelivery); });
  std::erase_if(numbered_, [&](const Numbered& one) { return Passed(now, one.left, kDelivery); });
  numbered_.push_back({number_, asked_.device, asked_.frame, asked_.shows, now});
  from.open.push_back({onLine_ == kProbe ? 0 : asked_.frame, asked_.shows, now, asked_.device});
}

bool Exchange::awaits(WORD number) const {
  return number == 0 || std::ranges::find(numbered_, number, &Numbered::number) != numbered_.end();
}

bool Exchange::owes(int device, double since) const {
  return std::ranges::any_of(
      numbered_, [&](const Numbered& one) { return one.device == device && one.left > since; });
}

// Whether its number says that the reply answers an older request. Some devices answer with 0
// whatever they are sent, or repeat the numbers of some requests only. So none is demanded, and
// each is refused as often only as it has left.
bool Exchange::isOlders(const Shown& reply, int number) {
  Source& from = source();
  const auto with = [&](int wanted) {
    return [&, wanted](const Numbered& one) {
      return one.number == wanted && one.device == asked_.device && one.shows.like(reply);
    };
  };
  const auto one = std::ranges::find_if(numbered_, with(number));
  if (one == numbered_.end()) {
    std::erase_if(numbered_, [&](const Numbered& last) { return last.number == number_; });
    return false;
  }
  const bool own = number == number_ && std::ranges::count_if(numbered_, with(number)) == 1;
  if (own) from.misleads = 0;
  from.repeats |= number != 0;
  const bool older = from.repeats && from.misleads < kInVain && one->frame != asked_.frame;
  numbered_.erase(one);
  return older;
}

// Nothing else can have brought it. What looks like no open request comes from a device that
// answers any reading with a length of its own.
bool Exchange::isIts(int commid, const Shown& reply, double now) {
  // The device is silent, whichever of its requests was meant. Asked again, it would keep the
  // others waiting for the gateway's next word. But a slow one would never be read.
  if (reply.detail == Shown::kSilence && onLine_ != kNothing && !asked_.control)
    return asked_.shows.like(reply) && (source().slow <= 1 || source().unheard > 1);
  if (onLine_ != kRequest) return false;
  const bool control = asked_.control, repeats = asked_.shows == reply;
  // Whoever gave a control that stayed without an answer has heard so.
  if (control && SioParam[commid].m_psVelox->SendCmdFlag == 0) return false;
  // Where replies name nobody, nothing can tell that it isn't its own.
  if (control && anonymous_) return true;
  if (control && asked_.shows.kind != 0 && !asked_.shows.like(reply)) return false;
  const double longest = kSlowTimes * AnswerTime(commid);
  return std::ranges::none_of(source().open, [&](const Open& one) {
    if (one.frame == asked_.frame || !one.shows.like(reply)) return false;
    // A control can't leave again, so it takes the reply that repeats it, and any when the others
    // have had their time.
    return !control || ((!repeats || one.shows == reply) && !Passed(now, one.left, longest));
  });
}

Exchange::Settled Exchange::settle(const Shown& reply, bool its, double now) {
  std::vector<Open>& open = source().open;
  // What a control has taken as its own is no older request's any more.
  const bool taken = its && asked_.control;
  const auto fits = [&](const Open& one) {
    return taken ? one.frame == asked_.frame : one.shows.like(reply);
  };
  auto first = std::ranges::find_if(open, fits);
  // Devices don't wait for one another. Where replies name nobody, this may be the answer of the
  // one that was asked last, and those of the others still come.
  if (anonymous_ && !taken) {
    const auto own = std::ranges::find(open, asked_.device, &Open::device);
    if (own != open.end()) first = own;
  }
  Settled settled;
  if (first != open.end()) {
    const auto newest = std::ranges::find_if(open.rbegin(), open.rend(), fits);
    settled = {.known = true,
               .probe = IsProbe(*first),
               .ignored = std::any_of(open.begin(), first, IsProbe),
               .took = now - first->left,
               .atLeast = now - newest->left};
  }
  // The gateway still passes the answer on when it comes.
  if (reply.detail == Shown::kSilence) return settled;
  if (settled.known) {
    if (anonymous_) {
      const bool wasLost = std::exchange(source().unanswered[first->frame].lost, false);
      const bool hasCopies = std::ranges::count(open, first->frame, &Open::frame) > 1;
      if (wasLost || hasCopies) source().doubted = 1;
    }
    open.erase(anonymous_ ? first : open.begin(), first + 1);
  } else if (its || onLine_ == kProbe) {
    open.clear();
  }
  return settled;
}

// Whether the device is slow, and whether it answers probes.
void Exchange::learn(int commid, const Settled& settled, double now, bool silent) {
  Source& from = source();
  const double time = AnswerTime(commid);
  // The first copy may have been lost, or this is its answer. The next request tells. But a reading
  // without a probe would settle the one before it each time, for ever.
  const bool tells = !asked_.reads || asked_.probe != nullptr;
  const bool maybe = tells && settled.took > time && from.mayAnswerProbes();
  // What comes behind a gateway's word of silence is late, however soon that was.
  const bool late = settled.atLeast >= std::min(time, now - from.calledSilent);
  from.slow = late ? kQuick : std::max(from.slow - 1, maybe ? 1 : 0);
  if (silent) {
    from.calledSilent = now;
    return;
  }
  // A slow one's answers to probes may still come. One that was away gets a single probe more, and
  // one that goes on leaving them out and answers what comes behind, none until it turns out slow.
  // What was asked long ago is no sign: one that was away may owe very many answers.
  if (onLine_ == kProbe) from.leftOut = 0;
  const bool recent = settled.took <= kLongAgo * time;
  if (recent && (settled.probe || from.slow > 1))
    from.inVain = from.leftOut = 0;
  else if (onLine_ == kRequest && settled.ignored)
    ++from.leftOut;
  else if (onLine_ == kRequest)
    from.inVain = std::min(from.inVain, kInVain - 1);
  from.unheard = 0;
}

bool Exchange::hears(int commid, const Shown& shown, double now, FunctionRef<void()> use,
                     int number) {
  if (asked_.device < 0 && !anonymous_) return false;
  const Shown reply = anonymous_ ? Shown{Shown::kAny} : shown;
  const bool silent = reply.detail == Shown::kSilence;
  const bool older = isOlders(reply, number) && !silent;
  misled_ = older && number + 1 == number_;
  const bool its = !older && isIts(commid, reply, now);
  const Settled settled = settle(reply, its, now);
  learn(commid, settled, now, silent);
  // Where replies name nobody, a control takes whatever comes. That begins no wait anew.
  if (!silent && !(anonymous_ && its && asked_.control)) source().heard = now;
  if (its) {
    onLine_ = kNothing;
    source().unanswered.erase(asked_.frame);
    if (asked_.reads) doubt(commid, settled.atLeast);
    const bool refused = reply.detail < 0 && asked_.shows.detail >= 0;
    if (asked_.reads && !refused) source().lastAnswered = lastLeft_;
    const auto storing = BroughtBy(commid, asked_.device).by(asked_.request);
    use();
  } else if (onLine_ == kNothing) {
    return settled.known;
  } else if (silent && asked_.shows.like(reply)) {
    return true;  // the wait goes on
  } else if (onLine_ == kRests) {
    source().quiet *= kStillQuiet;
    AskAgain(commid, now, rest(commid, now, true));
  } else if (onLine_ == kProbe) {
    // Not passed over: the request is next.
    if (reply == asked_.shows) source().unanswered[asked_.frame].left = now;
    // An older one's: the device is still at work.
    const bool works = settled.known && !settled.probe;
    AskAgain(commid, now, works ? std::min(settled.took, kSlowTimes * AnswerTime(commid)) : 0);
  } else if (!older && (asked_.reads || asked_.probe != nullptr) && asked_.shows.like(reply)) {
    onLine_ = kNothing;
    AskAgain(commid, now, 0);
  } else if (settled.known && (!asked_.reads || sources_.size() == 1)) {
    WaitAnew(commid, now, kSlowTimes);
  }
  return true;
}

// Where replies name nobody, a line that is one answer behind looks like a healthy one. So when
// what had gone unanswered is answered again, the line is quiet behind 16 answers, 32, 64 and so
// on: what comes then was owed. A single quiet may fall on an answer that is slow.
void Exchange::doubt(int commid, double took) {
  Source& from = source();
  if (from.doubted == 0) return;
  from.slowest = std::max(from.slowest, took);
  if (++from.doubted >= kDoubted && std::has_single_bit(from.doubted))
    from.quiet = AnswerTime(commid) + 2 * from.slowest;
}

void Exchange::hearsLate(int device) {
  for (auto& [frame, request] : source().unanswered)
    if (frame >> 32 == static_cast<std::uint64_t>(device)) request.lost = false;
}

void Exchange::drop() {
  if (asked_.device >= 0) *this = Exchange(anonymous_);
}

}  // namespace kit
