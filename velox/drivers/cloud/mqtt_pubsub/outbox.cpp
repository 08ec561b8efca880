#include "drivers/cloud/mqtt_pubsub/outbox.h"

#include <algorithm>

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "mqtt/pool.h"

namespace pubsub {
namespace {

constexpr std::size_t kMostLetters = 1000, kMostBytes = 16 << 20;  // half of these under way
constexpr std::size_t kFewestPlaces = 10;  // behind a loss: the next one would take all along
constexpr int kMostTries = 5;
constexpr int kMostLosses = 2;  // before one that has been on its way for long is suspect, too
constexpr double kAtOnce = 3;   // seconds in which a broker hangs up on what it doesn't like
constexpr double kLatestRefusal = 20;  // what the client gives up later was never answered
constexpr double kFirstRest = 1, kLongestRest = 300;
constexpr double kShortestRest = 20;  // once others are confirmed
constexpr double kTold = 60;          // when its trouble has lasted as long, the log names a topic

}  // namespace

void Outbox::Trouble::add(double now) {
  if (since == 0) since = now;
  last = now;
}

bool Outbox::Trouble::rests(double now, double confirmed) const {
  if (since == 0) return false;
  const double lasted = last - since;
  const double least = lasted > 0 && confirmed > since ? kShortestRest : kFirstRest;
  return !kit::Passed(now, last, std::clamp(lasted / 2, least, kLongestRest));
}

bool Outbox::takes(const Port& port) const {
  return port.connected && !isTrying_ && underWay_ < places_ && bytes_ < kMostBytes / 2;
}

bool Outbox::holds(const std::string& topic) const {
  const auto found = topics_.find(topic);
  if (found != topics_.end() && found->second.isBarred()) return true;
  return isTrying_ && std::ranges::any_of(letters_, [](const Letter& letter) {
           return letter.isAlone && letter.is(MqttDelivery::kPending) &&
                  letter.trouble.since + letter.topic->second.trouble.since != 0;
         });
}

bool Outbox::send(const Port& port, const std::string& topic, std::string document,
                  MqttReceipt* fate) {
  if (document.empty() || !takes(port)) return false;
  Letter letter{.topic = topics_.try_emplace(topic).first,
                .document = std::move(document),
                .fate = std::make_shared<std::atomic<MqttDelivery>>(MqttDelivery::kPending)};
  if (!letter.topic->second.isBarred() && !leaves(port, letter, TimeEx2())) return false;
  if (fate != nullptr) *fate = letter.fate;
  letters_.push_back(std::move(letter));
  return true;
}

void Outbox::tick(const Port& port, double now) {
  const auto isSettled = [](const Letter& letter) {
    return letter.receipt && !letter.is(MqttDelivery::kPending);
  };
  if (std::ranges::any_of(letters_, isSettled))
    port.connected ? noteAnswers(port, now) : noteLosses(port, now);
  giveUp(port);
  look(now);
  if (port.connected) repeat(port, now);
}

bool Outbox::Letter::mayEndConnection(double now) const {
  return losses > kMostLosses || !kit::Passed(now, left, kAtOnce);
}

bool Outbox::leaves(const Port& port, Letter& letter, double now) {
  MqttReceipt receipt;
  if (get_client_room(port.commid) == 0 ||
      !Publish(port, letter.topic->first, letter.document, &receipt))
    return false;
  letter.receipt = receipt;
  letter.left = now;
  letter.isAlone = false;
  ++underWay_;
  bytes_ += letter.document.size();
  return true;
}

void Outbox::blame(const Port& port, Letter& letter, double now) {
  Topic& topic = letter.topic->second;
  const bool isNew = letter.trouble.since == 0;
  if (topic.confirmed > letter.trouble.last) ++letter.tries;
  letter.trouble.add(now);
  // It isn't the topic when the broker has confirmed another one there meanwhile, when it is silent
  // on all topics, or when it was this one before.
  const auto answer = !port.connected                                 ? Topic::kHangsUp
                      : kit::Passed(now, letter.left, kLatestRefusal) ? Topic::kIgnores
                                                                      : Topic::kRefuses;
  if (topic.confirmed > letter.left || (answer == Topic::kIgnores && confirmed_ <= letter.left) ||
      (answer == Topic::kHangsUp && !isNew && topic.trouble.since == 0))
    return;
  topic.answer = answer;
  const double before = topic.trouble.last - topic.trouble.since;
  topic.trouble.add(now);
  if (before < kTold && topic.trouble.last - topic.trouble.since >= kTold &&
      confirmed_ > topic.trouble.since)
    VLOG("port %d: the broker doesn't seem to allow %s, which rests for up to %.0f minutes\n",
         port.commid + 1, letter.topic->first.c_str(), kLongestRest / 60);
}

void Outbox::noteAnswers(const Port& port, double now) {
  for (Letter& letter : letters_)
    if (letter.is(MqttDelivery::kDelivered)) {
      letter.topic->second.confirmed = confirmed_ = now;
      letter.topic->second.trouble = {};
      places_ = std::min(places_ + 1, kMostPlaces);
    }
  for (Letter& letter : letters_)
    if (letter.is(MqttDelivery::kFailed)) {
      blame(port, letter, now);
      letter.receipt.reset();
    }
}

// The one that has left alone has ended the connection. If there was none, it may have been any.
void Outbox::noteLosses(const Port& port, double now) {
  const auto isCulprit = [now](const Letter& letter) {
    return letter.is(MqttDelivery::kFailed) && letter.isAlone && letter.mayEndConnection(now);
  };
  const bool isExplained = std::ranges::any_of(letters_, isCulprit);
  if (!isExplained && underWay_ > 0) places_ = kFewestPlaces;
  for (Letter& letter : letters_) {
    if (isCulprit(letter)) {
      blame(port, letter, now);
    } else if (isExplained) {
      letter.isSuspect = letter.isSuspect && letter.trouble.since != 0;
    } else if (letter.is(MqttDelivery::kFailed)) {
      ++letter.losses;
      letter.isSuspect = letter.isSuspect || letter.mayEndConnection(now);
    }
    if (letter.is(MqttDelivery::kFailed)) letter.receipt.reset();
  }
}

// The oldest make room, but not what is under way.
void Outbox::giveUp(const Port& port) {
  std::size_t letters = 0, bytes = 0;
  for (auto letter = letters_.rbegin(); letter != letters_.rend(); ++letter) {
    if (!letter->receipt && (letters >= kMostLetters || bytes >= kMostBytes))
      letter->tries = kMostTries;
    ++letters;
    bytes += letter->document.size();
  }
  std::erase_if(letters_, [&](const Letter& letter) {
    const bool isDelivered = letter.is(MqttDelivery::kDelivered);
    if (!isDelivered && letter.tries < kMostTries) return false;
    const Topic& topic = letter.topic->second;
    // Others on its topic were confirmed meanwhile, so it is this one.
    const bool isOwn = letter.trouble.since != 0 && topic.confirmed > letter.trouble.since;
    if (!isDelivered && (topic.trouble.since == 0 || isOwn))
      VLOG("port %d: the broker refuses a document of %zu bytes on %s, which is given up\n",
           port.commid + 1, letter.document.size(), letter.topic->first.c_str());
    *letter.fate = isDelivered ? MqttDelivery::kDelivered : MqttDelivery::kFailed;
    return true;
  });
}

// What is under way.
void Outbox::look(double now) {
  for (auto& [name, topic] : topics_) {
    if (!topic.isUsed && kit::Passed(now, topic.trouble.last, kLongestRest)) topic.trouble = {};
    topic.isUsed = topic.isUnderWay = false;
    topic.next = nullptr;
  }
  underWay_ = bytes_ = 0;
  isBusy_ = isTrying_ = false;
  for (Letter& letter : letters_) {
    Topic& topic = letter.topic->second;
    topic.isUsed = true;
    if (!letter.receipt &&
        (topic.next == nullptr || letter.trouble.last < topic.next->trouble.last))
      topic.next = &letter;
    if (!letter.is(MqttDelivery::kPending)) continue;
    ++underWay_;
    bytes_ += letter.document.size();
    topic.isUnderWay = true;
    const bool isNew = !kit::Passed(now, letter.left, kAtOnce);
    isBusy_ = isBusy_ || isNew;
    isTrying_ = isTrying_ || (isNew && letter.isAlone);
  }
}

bool Outbox::isDue(const Letter& letter, double now) const {
  const Topic& topic = letter.topic->second;
  return !letter.receipt && !letter.trouble.rests(now, confirmed_) &&
         (topic.trouble.since == 0 ||
          (&letter == topic.next && !topic.isUnderWay && !topic.trouble.rests(now, confirmed_)));
}

// Of those that may end the connection, whose topic and who himself was tried least lately.
Outbox::Letter* Outbox::nextSuspect(double now) {
  Letter* next = nullptr;
  const auto lastTry = [](const Letter& letter) {
    return std::pair(letter.topic->second.trouble.last, letter.trouble.last);
  };
  for (Letter& letter : letters_)
    if ((letter.isSuspect || letter.topic->second.hangsUp()) && isDue(letter, now) &&
        (next == nullptr || lastTry(letter) < lastTry(*next)))
      next = &letter;
  return next;
}

// While a suspect leaves alone, nothing else does: it would be lost along with it, or become
// suspect, too. Half of the places are for new ones.
void Outbox::repeat(const Port& port, double now) {
  if (isTrying_) return;
  if (Letter* const suspect = nextSuspect(now)) {
    isTrying_ = true;
    if (!isBusy_ && leaves(port, *suspect, now)) suspect->isAlone = true;
    return;
  }
  for (Letter& letter : letters_) {
    if (!isDue(letter, now) || (letter.trouble.since != 0 && underWay_ > places_ / 2)) continue;
    if (!takes(port) || !leaves(port, letter, now)) return;
    letter.topic->second.isUnderWay = true;
  }
}

}  // namespace pubsub
