// Which request does a reply answer? Many protocols don't say. A slow device's answer to an earlier
// request would pass for other registers, or for a breaker's confirmation. So requests that went
// unanswered are remembered, for each device; while there are none, no reply is questioned.
//
//     kit::SendNext(..., {.timedOut = [&](bool) { device.unanswered.add(port.asked, now); }});
//
//     port.held.hears(commid, device.unanswered, port.asked, reply, now, [&](kit::Bytes answer) {
//       Process(answer);                                  // the reply to port.asked, surely
//       kit::Answered(commid);
//     });
//     if (port.held.waits(device.unanswered, now, ...the same...)) return;   // before SendNext
//
// What fits an earlier request as well as the present one is held until another reply follows: then
// the first was late, and the second counts. When none follows within the answer time, the held one
// counts. So that a device which ignores some requests doesn't pay for this, what it is asked
// behind the same unanswered request counts at once for a minute.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "driverkit/line/passed.h"
#include "driverkit/line/values.h"

namespace kit {

// How well a reply fits a request.
enum class Fit : BYTE { kNone, kKind, kWhole };

// What a reply may show of its request, in Modbus and its dialects.
struct MODBUSASKED {
  BYTE function = 0;
  WORD address = 0;  // of its first register
  WORD count = 0;    // of registers or bits, or the value, where the frame is a plain request

  Fit (*dialect)(const MODBUSASKED&, Bytes reply) = nullptr;  // null: as Modbus has it

  bool operator==(const MODBUSASKED&) const = default;
  Fit fit(Bytes reply) const;  // from its address on
};

// The unanswered requests of one device. It answers in their order, or not at all.
template <class Request>
class UnansweredRequests {
 public:
  enum Verdict { kCounts, kLate, kMayBeLate };

  void add(const Request& request, double now) {
    if (open_.size() == kMost) open_.erase(open_.begin());
    open_.push_back({request, now});
  }
  // It also notes what the reply answers or passes over. `answerTime` is the port's.
  Verdict judge(const Request& pending, Bytes reply, double now, double answerTime) {
    std::erase_if(open_, [&](const Asked& one) { return Passed(now, one.time, kLongest); });
    if (open_.empty()) return kCounts;
    const auto closest = std::ranges::max_element(
        open_, {}, [&](const Asked& one) { return one.request.fit(reply); });
    const Fit earlier = closest->request.fit(reply), present = pending.fit(reply);
    if (earlier < present) {
      open_.clear();
      return kCounts;
    }
    const Asked answered = *closest;
    const auto tries = std::ranges::count(open_, answered.request, &Asked::request);
    open_.erase(open_.begin(), closest + 1);
    if (earlier > present) {
      followed(now);
      return kLate;
    }
    if (answered.request == pending) {
      // Of a repeated request one more answer may come, and tells the same.
      open_.push_back({pending, now});
      return kCounts;
    }
    // What was sent so often, or so long ago, is ignored.
    const bool over = tries > kMostTries || Passed(now, answered.time, kLatest * answerTime);
    if (over || earlier != Fit::kWhole || ignores(answered.request, now)) return kCounts;
    doubted_ = answered;
    return kMayBeLate;
  }
  // Whether a reply that says nothing else can only be the answer to `pending`.
  bool leavesOnly(const Request& pending, Bytes reply) const {
    return pending.fit(reply) == Fit::kWhole && std::ranges::none_of(open_, [&](const Asked& one) {
             return one.request.fit(reply) == Fit::kWhole;
           });
  }
  // A reply has come while no request is on the line. When `pending` was given up last, it is
  // awaited once more; else false.
  bool awaitAgain(const Request& pending, double now) {
    if (open_.empty() || open_.back().request != pending) return false;
    open_.pop_back();
    followed(now);
    return true;
  }
  // Another reply has followed the one that may have been late, or none.
  void followed(double now) { slowSince_ = now; }
  void inVain(double now) {
    std::erase_if(ignored_, [&](const Asked& one) { return Passed(now, one.time, kRemembered); });
    if (ignored_.size() < kMost) ignored_.push_back({doubted_.request, now});
  }
  // Since when the request is unanswered that the doubtful reply may answer.
  double doubtedSince() const { return doubted_.time; }
  // Its answers come late, so it is waited for twice as long: what is always given up would never
  // bring its values.
  bool slow(double now) const { return !Passed(now, slowSince_, kRemembered); }
  void clear() { open_.clear(); }

 private:
  struct Asked {
    Request request;
    double time = 0;
  };
  static constexpr std::size_t kMost = 16;
  static constexpr double kLongest = 30, kRemembered = 60;  // seconds
  static constexpr double kLatest = 5;                      // answer times
  static constexpr int kMostTries = 2;

  bool ignores(const Request& request, double now) const {
    return std::ranges::any_of(ignored_, [&](const Asked& one) {
      return one.request == request && !Passed(now, one.time, kRemembered);
    });
  }

  std::vector<Asked> open_;     // oldest first
  std::vector<Asked> ignored_;  // and since when that is known
  Asked doubted_;
  double slowSince_ = -kRemembered;
};

// The reply on a line that may be an earlier request's, while it waits for another one.
class HeldReply {
 public:
  template <class Request, class Use>
  void hears(int commid, UnansweredRequests<Request>& earlier, const Request& pending, Bytes reply,
             double now, Use&& use) {
    if (drop()) earlier.followed(now);
    const double answerTime = AnswerTime(commid);
    const bool again = !IsAsked(commid) && earlier.awaitAgain(pending, now);
    const auto verdict = earlier.judge(pending, reply, now, answerTime);
    if (verdict == earlier.kCounts) return use(reply);
    if (verdict == earlier.kLate) {
      if (again) earlier.add(pending, now);
      return;
    }
    // The present request's answer will take as long as this one, if that was late.
    reply_.assign(reply.begin(), reply.end());
    since_ = now;
    constexpr double kMargin = 1.25;
    const double waited = earlier.slow(now) ? 2 * answerTime : answerTime;
    until_ = now + kMargin * (now - earlier.doubtedSince() + waited);
  }
  // True while one is held: no other request may leave. `use` gets it when nothing has followed.
  template <class Request, class Use>
  bool waits(UnansweredRequests<Request>& earlier, double now, Use&& use) {
    if (reply_.empty() || !Passed(now, since_, until_ - since_)) return !reply_.empty();
    earlier.inVain(now);
    const std::vector<BYTE> reply = std::exchange(reply_, {});
    use(Bytes(reply));
    return false;
  }
  bool drop() { return !std::exchange(reply_, {}).empty(); }

 private:
  static double AnswerTime(int commid);
  static bool IsAsked(int commid);  // a request is on the line

  std::vector<BYTE> reply_;
  double since_ = 0, until_ = 0;
};

}  // namespace kit
