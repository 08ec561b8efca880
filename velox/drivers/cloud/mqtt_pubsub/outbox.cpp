#include "drivers/cloud/mqtt_pubsub/outbox.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "mqtt/pool.h"

namespace pubsub {
namespace {

constexpr std::size_t kMostLetters = 10000, kMostBytes = 16 << 20;  // half of these under way
constexpr int kMostTries = 5, kNoRoom = kMostTries + 1;
// In seconds. A broker hangs up at once on what it doesn't like, but has to read it first. That
// counts for less than a silent line lasts, or whatever left last would be suspect when it ends.
constexpr double kAtOnce = 3, kLongestOnItsWay = 15;
constexpr double kLatestRefusal = 20;  // what the client gives up later was never answered
constexpr double kFirstRest = 1, kLongestRest = 300;  // of a topic
constexpr double kShortestRest = 5;                   // once others are confirmed
constexpr double kMoment = 20;                        // shorter trouble isn't worth copies
constexpr double kApart = 0.2;  // between two that were in vain: they may have come too fast
constexpr double kTold = 60;    // when its trouble has lasted as long, the log names a topic

}  // namespace

bool Outbox::hasRoom() const { return underWay_ < kMostPlaces && bytes_ < kMostBytes / 2; }

bool Outbox::takes(const Port& port) const {
  return port.connected && !isTrying_ && suspects_ < places_ && hasRoom();
}

bool Outbox::holds(const std::string& topic) const {
  const auto found = topics_.find(topic);
  return found != topics_.end() && found->second.bar != kOpen;
}

bool Outbox::send(const Port& port, const std::string& topic, std::string document,
                  MqttReceipt* fate, std::function<void()> late) {
  if (document.empty() || !takes(port)) return false;
  Letter letter{.topic = topics_.try_emplace(topic).first,
                .document = std::move(document),
                .fate = std::make_shared<std::atomic<MqttDelivery>>(MqttDelivery::kPending),
                .late = std::move(late)};
  if (letter.topic->second.bar == kOpen && !leaves(port, letter, TimeEx2())) return false;
  if (fate != nullptr) *fate = letter.fate;
  letters_.push_back(std::move(letter));
  return true;
}

void Outbox::tick(const Port& port, double now) {
  noteConfirmed(now);
  if (std::exchange(wasConnected_, port.connected) && !port.connected) noteLoss(port, now);
  noteFailed(port, now);
  giveUp(port);
  look(now);
  if (port.connected)
    repeat(port, now);
  else
    offline_ = now;
}

// While no others are confirmed on its topic, it isn't given up. So it is tried ever more seldom.
bool Outbox::Letter::rests(double now) const {
  const double quiet =
      tries > 1 ? std::min((failed - topic->second.confirmed) / 2, kLongestRest) : 0;
  return tries > 0 && !kit::Passed(now, failed, std::max(std::pow(7, tries - 1), quiet));
}

bool Outbox::leaves(const Port& port, Letter& letter, double now) {
  MqttReceipt receipt;
  if (get_client_room(port.commid) == 0 ||
      !Publish(port, letter.topic->first, letter.document, &receipt))
    return false;
  letter.receipt = receipt;
  letter.left = now;
  letter.isSuspect = true;
  ++suspects_;
  ++underWay_;
  bytes_ += letter.document.size();
  return true;
}

// It has left in vain. That may be for its topic, unless others are confirmed there.
void Outbox::blame(const Port& port, Letter& letter, Bar bar, double now) {
  Topic& topic = letter.topic->second;
  if (letter.tries == 0 || topic.confirmed > letter.failed) ++letter.tries;
  letter.failed = now;
  if (topic.confirmed > letter.left || letter.tries > 1) return;
  const double before = topic.last - topic.since;
  if (topic.since == 0) topic.since = now;
  topic.last = now;
  topic.bar = std::max(topic.bar, bar);
  if (before < kTold && topic.last - topic.since >= kTold)
    VLOG("port %d: the broker doesn't seem to allow %s, which rests for up to %.0f minutes\n",
         port.commid + 1, letter.topic->first.c_str(), kLongestRest / 60);
}

// The topic takes documents again, and perhaps the newest first: what has left behind a missing one
// follows it once more. Copies bring no copies, unless the trouble comes back for as long.
void Outbox::catchUp(const Topic& topic) {
  bool isBehind = false;
  for (Letter& letter : letters_) {
    if (&letter.topic->second != &topic) continue;
    if (letter.is(MqttDelivery::kDelivered)) {
      if (!isBehind) continue;
      *letter.fate = MqttDelivery::kDelivered;
      letter.tries = 1;
    } else if (letter.failed != 0 && letter.failed < topic.since) {
      continue;  // that wasn't for this trouble, and leaves in its time
    }
    isBehind = true;
    letter.receipt.reset();
    if (!letter.hasEndedOne) letter.failed = 0;  // before new ones
  }
}

void Outbox::noteConfirmed(double now) {
  for (Letter& letter : letters_) {
    const bool isConfirmed = letter.is(MqttDelivery::kDelivered);
    if (isConfirmed) {
      Topic& topic = letter.topic->second;
      if (topic.last - topic.since >= kMoment) catchUp(topic);
      topic = {.confirmed = confirmed_ = now};
      if (letter.isLate && letter.late) letter.late();
    }
    const double suspicion = std::min(kAtOnce * (1 + letter.losses), kLongestOnItsWay);
    if (!letter.isSuspect || (!isConfirmed && !kit::Passed(now, letter.left, suspicion))) continue;
    letter.isSuspect = false;
    places_ = std::min(places_ + 1, kMostPlaces);
  }
}

// The only suspect may be so by chance, once.
void Outbox::noteLoss(const Port& port, double now) {
  const auto suspect = std::ranges::find(letters_, true, &Letter::isSuspect);
  if (std::ranges::count(letters_, true, &Letter::isSuspect) == 1 &&
      (suspect->losses > 0 || suspect->failed != 0 || suspect->leavesAlone())) {
    suspect->hasEndedOne = true;
    blame(port, *suspect, kHangsUp, now);
  }
  for (Letter& letter : letters_) letter.isSuspect = false;
  places_ = 1;
}

void Outbox::noteFailed(const Port& port, double now) {
  for (Letter& letter : letters_) {
    if (!letter.is(MqttDelivery::kFailed)) continue;
    letter.receipt.reset();
    const bool isIgnored =
        kit::Passed(now, letter.left, kLatestRefusal) && confirmed_ > letter.left;
    if (port.connected)
      blame(port, letter, isIgnored ? kIgnores : kOpen, now);
    else
      ++letter.losses;
  }
}

// The oldest make room, but not what is under way.
void Outbox::giveUp(const Port& port) {
  std::size_t letters = 0, bytes = 0;
  for (auto letter = letters_.rbegin(); letter != letters_.rend(); ++letter) {
    if (!letter->receipt && (letters >= kMostLetters || bytes >= kMostBytes))
      letter->tries = kNoRoom;
    ++letters;
    bytes += letter->document.size();
  }
  std::erase_if(letters_, [&](const Letter& letter) {
    const bool isDelivered = letter.is(MqttDelivery::kDelivered);
    if (!isDelivered && letter.tries < kMostTries) return false;
    if (letter.tries == kMostTries && !isDelivered)
      VLOG("port %d: the broker refuses a document of %zu bytes on %s, which is given up\n",
           port.commid + 1, letter.document.size(), letter.topic->first.c_str());
    if (*letter.fate == MqttDelivery::kPending)
      *letter.fate = isDelivered ? MqttDelivery::kDelivered : MqttDelivery::kFailed;
    return true;
  });
}

// What is under way, and who is next.
void Outbox::look(double now) {
  for (auto& [name, topic] : topics_) {
    if (!topic.isUsed && kit::Passed(now, topic.last, kLongestRest))
      topic = {.confirmed = topic.confirmed};
    topic.isUsed = topic.isUnderWay = false;
    topic.next = nullptr;
  }
  suspects_ = underWay_ = bytes_ = 0;
  isTrying_ = false;
  for (Letter& letter : letters_) {
    Topic& topic = letter.topic->second;
    topic.isUsed = true;
    suspects_ += letter.isSuspect;
    isTrying_ = isTrying_ || (letter.isSuspect && letter.leavesAlone());
    if (!letter.receipt && !letter.rests(now) &&
        (topic.next == nullptr || letter.failed < topic.next->failed))
      topic.next = &letter;
    if (!letter.is(MqttDelivery::kPending)) continue;
    ++underWay_;
    bytes_ += letter.document.size();
    topic.isUnderWay = true;
  }
}

bool Outbox::isDue(const Letter& letter, double now) const {
  const Topic& topic = letter.topic->second;
  if (letter.receipt || letter.rests(now)) return false;
  if (topic.since == 0) return true;
  const double lasted = topic.last - topic.since;
  const double least = lasted > 0 && confirmed_ > topic.since ? kShortestRest : kFirstRest;
  return &letter == topic.next && !topic.isUnderWay &&
         kit::Passed(now, topic.last, std::clamp(lasted / 2, least, kLongestRest));
}

// Half of the places are for new ones.
void Outbox::repeat(const Port& port, double now) {
  const bool isNewConnection = !kit::Passed(now, offline_, kAtOnce);
  for (Letter& letter : letters_) {
    if (isTrying_) return;
    const bool mayBeTooFast = letter.failed != 0 && !letter.leavesAlone();
    const bool letsOthersGo = (letter.hasEndedOne && isNewConnection && letter.tries > 1) ||
                              (letter.failed != 0 && underWay_ >= kMostPlaces / 2) ||
                              (mayBeTooFast && !kit::Passed(now, repeated_, kApart));
    if (letsOthersGo || !isDue(letter, now)) continue;
    isTrying_ = letter.leavesAlone();
    if (suspects_ >= (isTrying_ ? 1 : places_) || !hasRoom() || !leaves(port, letter, now)) return;
    letter.isLate = true;
    if (mayBeTooFast) repeated_ = now;
  }
}

}  // namespace pubsub
