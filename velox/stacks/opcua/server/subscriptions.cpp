// A subscription is late when its interval has ended with something to say: changes, or a
// keep-alive. The requests to publish that a session holds go to its late subscriptions.
#include <algorithm>
#include <cmath>

#include "stacks/opcua/server/engine.h"

namespace ua {
namespace {

// Caps each answer even when the client asks for no limit: Revise turns a wish of 0 into this
// number.
constexpr std::uint32_t kMostNotifications = 5000;  // in a message
// Kept for Republish, of each subscription.
constexpr std::size_t kKeptMessages = 32, kKeptBytes = 512 << 10;
constexpr std::size_t kMostAcknowledgements = 1024;
// Set aside before notifications are fitted in. Each kept message costs 4 bytes here because
// PublishOne lists its sequence number, so the allowance is 256 + 4 * 32 = 384.
constexpr std::size_t kAroundNotifications = 256 + 4 * kKeptMessages;  // bytes of an answer
// In the units of `interval`. It caps the interval itself and, through `longest` in Revise, the
// interval times the keep-alive count.
constexpr double kLongestSilence = 1200000;

// Braces evaluate from left to right, so the reads follow the order on the wire. The first four
// fields of Subscription have to stay in that order too.
Subscription TakeTiming(Decoder& in) { return {in.f64(), in.u32(), in.u32(), in.u32()}; }

// Fits the wishes to the server's limits and writes the granted interval, lifetime and keep-alive
// count in the order of the answer. For an interval granted as 1000, `longest` is 1200; a
// keep-alive count of 0 then becomes 1, and one of 5000 becomes 1200.
void Revise(Call& call, Subscription& subscription, const Subscription& asked) {
  subscription.interval = RevisedInterval(std::min(asked.interval, kLongestSilence));
  const auto longest = static_cast<std::uint32_t>(kLongestSilence / subscription.interval);
  subscription.keepAliveCount = std::clamp(asked.keepAliveCount, 1U, longest);
  // The keep-alive count must be settled first: as it is at most `longest`, the lower bound here
  // can't pass the upper one, which std::clamp requires. A lifetime spans at least three
  // keep-alives.
  subscription.lifetimeCount =
      std::clamp(asked.lifetimeCount, 3 * subscription.keepAliveCount, 3 * longest);
  subscription.mostNotifications = asked.mostNotifications == 0
                                       ? kMostNotifications
                                       : std::min(asked.mostNotifications, kMostNotifications);
  subscription.priority = asked.priority;
  // Counted from now, so a modified interval takes effect at once rather than after the old one
  // has run out.
  subscription.publishDue = NextMultiple(call.now, subscription.interval);
  call.out.f64(subscription.interval).u32(subscription.lifetimeCount);
  call.out.u32(subscription.keepAliveCount);
}

// While publishing is disabled, items may stay in `reporting` without counting as news; the
// subscription then sends keep-alives only.
bool HasNews(const Subscription& subscription) {
  return subscription.enabled && !subscription.reporting.empty();
}

std::string NotificationMessage(std::uint32_t sequence, const ExtensionObject* content) {
  Encoder out;
  out.u32(sequence).time(UA_DateTime_now()).count(content != nullptr);
  if (content != nullptr) out.object(*content);
  return out.take();
}

// A keep-alive tells the next sequence number, and doesn't use it up.
std::string NextMessage(Subscription& subscription, std::size_t room) {
  // The sequence number stays as it is and nothing is kept, so a keep-alive can't be acknowledged
  // or asked for again.
  if (!HasNews(subscription)) return NotificationMessage(subscription.sequence, nullptr);
  const ExtensionObject changes = TakeNotifications(subscription, room);
  auto& kept = subscription.unacknowledged;
  // Kept in encoded form, so that Republish can repeat the very same bytes.
  kept.emplace_back(subscription.sequence, NotificationMessage(subscription.sequence, &changes));
  // Zero is no valid sequence number; after 4294967295 comes 1.
  if (++subscription.sequence == 0) subscription.sequence = 1;
  std::size_t bytes = 0;
  for (const auto& one : kept) bytes += one.second.size();
  // Drops the oldest until both limits hold. Three messages of 200 KiB make 600, over 512, so one
  // goes and 400 stay. The newest is never dropped, however big, because the return below still
  // reads it.
  for (; kept.size() > kKeptMessages || (bytes > kKeptBytes && kept.size() > 1); kept.pop_front())
    bytes -= kept.front().second.size();
  return kept.back().second;
}

// Completes the body with the results of the acknowledgements that came with the request, and an
// empty list of diagnostics. The queue must not be empty, and `request` points into it, so the pop
// comes last.
void AnswerOldest(Session& session, Status result, Encoder out, double now) {
  const Session::PublishRequest& request = session.publishRequests.front();
  out.numbers(request.acknowledged).count(0);
  Answer(*session.connection, request.asked, result, out.bytes(), now);
  session.publishRequests.pop_front();
}

// Of the highest priority, the one that has waited longest.
auto* MostUrgent(Session& session) {
  std::pair<const std::uint32_t, Subscription>* best = nullptr;
  for (auto& entry : session.subscriptions) {
    const Subscription& one = entry.second;
    if (!one.late) continue;
    // Both times are set here, since those without one were skipped. A smaller `late` means a
    // longer wait.
    if (best == nullptr || one.priority > best->second.priority ||
        (one.priority == best->second.priority && one.late < best->second.late))
      best = &entry;
  }
  return best;
}

// False when there is nothing to say.
bool PublishOne(Session& session, double now) {
  // Settles the oldest request by the first case that fits: its patience is over, a lapsed
  // subscription has to be reported, the session has no subscriptions, or one of them is late. If
  // none fits, the request stays in the queue.
  const Session::PublishRequest& request = session.publishRequests.front();
  const std::uint32_t patience = request.asked.header.timeout;
  Encoder out;
  Status result = kGood;
  // A timeout of 0 means that the client waits without limit. With 5000 and a request taken at
  // 1000, it is refused once `now` is past 6000.
  if (patience != 0 && now - request.since > patience) {
    result = kBadTimeout;
  } else if (!session.timedOut.empty()) {
    // Comes before the test for no subscriptions, so that a client whose last one has lapsed is
    // told so first. The pair is a copy and outlives the pop.
    const auto [id, sequence] = session.timedOut.front();
    session.timedOut.pop_front();
    const ExtensionObject change{wire::kStatusChangeNotification,
                                 Encoder().u32(kBadTimeout).u8(0).take()};
    out.u32(id).count(0).u8(false).raw(NotificationMessage(sequence, &change));
  } else if (session.subscriptions.empty()) {
    result = kBadNoSubscription;
  } else if (auto* urgent = MostUrgent(session)) {
    auto& [id, subscription] = *urgent;
    const std::size_t room = std::min(session.connection->channel.room(), most::kWaitingOutput);
    const std::size_t around = kAroundNotifications + 4 * request.acknowledged.size();
    // Has to run before the list of sequence numbers is written, as it adds the new message to the
    // kept ones and may drop old ones. The inner min stops the unsigned difference at 0: with room
    // for 300 and 392 set aside, nothing is left rather than a huge number.
    const std::string message = NextMessage(subscription, room - std::min(room, around));
    out.u32(id).count(subscription.unacknowledged.size());
    for (const auto& kept : subscription.unacknowledged) out.u32(kept.first);
    out.u8(HasNews(subscription)).raw(message);
    subscription.silent = subscription.unasked = 0;
    // What didn't fit keeps the subscription late, but from now on, so others of the same priority
    // get their turn first.
    subscription.late = HasNews(subscription) ? std::optional(now) : std::nullopt;
  } else {
    return false;
  }
  AnswerOldest(session, result, std::move(out), now);
  return true;
}

// False when its lifetime is over.
bool EndInterval(Subscription& subscription, bool asked, double now) {
  subscription.publishDue = NextMultiple(now, subscription.interval);
  // Counts the intervals in a row that ended with no request waiting.
  subscription.unasked = asked ? 0 : subscription.unasked + 1;
  // Silence is counted only when there is no news. With a keep-alive count of 3, the third silent
  // interval makes the subscription late.
  const bool speaks = HasNews(subscription) || ++subscription.silent >= subscription.keepAliveCount;
  // One that is late already keeps its earlier time, and with it its place in MostUrgent.
  if (speaks && !subscription.late) subscription.late = now;
  return subscription.unasked < subscription.lifetimeCount;
}

// A number that was acknowledged before, or whose message NextMessage has dropped, is reported as
// unknown.
Status Acknowledge(Session& session, std::uint32_t id, std::uint32_t sequence) {
  Subscription* subscription = UseSubscription(session, id);
  if (subscription == nullptr) return kBadSubscriptionIdInvalid;
  const auto found = std::erase_if(subscription->unacknowledged,
                                   [&](const auto& kept) { return kept.first == sequence; });
  return found > 0 ? kGood : kBadSequenceNumberUnknown;
}

}  // namespace

// Naming a subscription is a sign of life and starts its lifetime again, which is why the services
// look it up here. The pointer is good until the subscription is erased.
Subscription* UseSubscription(Session& session, std::uint32_t id) {
  const auto found = session.subscriptions.find(id);
  if (found == session.subscriptions.end()) return nullptr;
  found->second.unasked = 0;
  return &found->second;
}

Status CreateSubscription(Call& call) {
  Subscription asked = TakeTiming(call.in);
  const bool enabled = call.in.boolean();
  asked.priority = call.in.u8();
  if (!call.in.ok()) return kBadDecodingError;
  // The limit holds for all sessions together, so the count is taken anew after each attempt to
  // free some.
  const auto full = [&call] {
    std::size_t all = 0;
    for (const Session& session : call.server.sessions) all += session.subscriptions.size();
    return all >= most::kSubscriptions;
  };
  while (full())
    if (!FreeSubscriptions(call.server)) return kBadTooManySubscriptions;

  const std::uint32_t id = call.server.nextId();
  Subscription& subscription = call.session->subscriptions[id];
  // The id leads the answer; Revise appends the rest.
  call.out.u32(id);
  Revise(call, subscription, asked);
  subscription.enabled = enabled;
  subscription.silent = subscription.keepAliveCount;  // its first interval shows that it works
  return kGood;
}

Status ModifySubscription(Call& call) {
  Subscription* subscription = UseSubscription(*call.session, call.in.u32());
  Subscription asked = TakeTiming(call.in);
  asked.priority = call.in.u8();
  if (!call.in.ok()) return kBadDecodingError;
  if (subscription == nullptr) return kBadSubscriptionIdInvalid;
  Revise(call, *subscription, asked);
  return kGood;
}

Status SetPublishingMode(Call& call) {
  const bool enabled = call.in.boolean();
  std::vector<std::uint32_t> each = call.numbers();
  if (call.verdict() != kGood) return call.verdict();
  // Each id is overwritten by its own result, so the answers keep the order of the request.
  for (std::uint32_t& one : each) {
    Subscription* subscription = UseSubscription(*call.session, one);
    if (subscription != nullptr) subscription->enabled = enabled;
    one = subscription != nullptr ? kGood : kBadSubscriptionIdInvalid;
  }
  return call.results(each);
}

Status DeleteSubscriptions(Call& call) {
  std::vector<std::uint32_t> each = call.numbers();
  if (call.verdict() != kGood) return call.verdict();
  // An id listed twice succeeds once and is then unknown.
  for (std::uint32_t& one : each)
    one = call.session->subscriptions.erase(one) > 0 ? kGood : kBadSubscriptionIdInvalid;
  return call.results(each);
}

Status Publish(Call& call) {
  std::vector<std::pair<std::uint32_t, std::uint32_t>> received(
      call.in.count(kMostAcknowledgements));
  for (auto& one : received) one = {call.in.u32(), call.in.u32()};
  if (!call.in.ok()) return kBadDecodingError;
  Session& session = *call.session;
  // A full queue gives up its oldest request to make room for the new one.
  if (session.publishRequests.size() >= most::kPublishRequests)
    AnswerOldest(session, kBadTooManyPublishRequests, {}, call.now);
  Session::PublishRequest request{call.asked, call.now};
  // Acknowledgements take effect now, but their results wait with the request until it is
  // answered.
  for (const auto& [id, sequence] : received)
    request.acknowledged.push_back(Acknowledge(session, id, sequence));
  session.publishRequests.push_back(std::move(request));
  // One request serves the whole session, so it keeps every subscription alive.
  for (auto& entry : session.subscriptions) entry.second.unasked = 0;
  // The answer is sent by PublishOne, when TickSubscriptions finds something to say.
  call.answersLater = true;
  return kGood;
}

Status Republish(Call& call) {
  const Subscription* subscription = UseSubscription(*call.session, call.in.u32());
  const std::uint32_t wanted = call.in.u32();
  if (!call.in.ok()) return kBadDecodingError;
  if (subscription == nullptr) return kBadSubscriptionIdInvalid;
  for (const auto& [sequence, message] : subscription->unacknowledged)
    if (sequence == wanted) call.out.raw(message);
  // An empty answer means that no kept message had the number.
  return call.out.size() > 0 ? kGood : kBadMessageNotAvailable;
}

void RefusePublishRequests(Session& session, Status why, double now) {
  while (!session.publishRequests.empty()) AnswerOldest(session, why, {}, now);
}

// Samples, ends intervals, drops lapsed subscriptions and then answers requests. Gives the
// earliest time at which a remaining subscription is due, or HUGE_VAL when none remains.
double TickSubscriptions(Session& session, double now) {
  double due = HUGE_VAL;
  for (auto next = session.subscriptions.begin(); next != session.subscriptions.end();) {
    auto& [id, subscription] = *next;
    // Sampling goes first, so that changes found now still count for an interval that ends now.
    if (now >= subscription.sampleDue) SampleItems(subscription, now);
    if (now < subscription.publishDue ||
        EndInterval(subscription, !session.publishRequests.empty(), now)) {
      due = std::min({due, subscription.sampleDue, subscription.publishDue});
      ++next;
      continue;
    }
    if (session.timedOut.size() < most::kSubscriptions)
      session.timedOut.emplace_back(id, subscription.sequence);
    // The references into the entry die here, so its id and sequence number were queued before.
    next = session.subscriptions.erase(next);
  }
  while (!session.publishRequests.empty() && !session.connection->congested() &&
         PublishOne(session, now)) {
  }
  return due;
}

}  // namespace ua
