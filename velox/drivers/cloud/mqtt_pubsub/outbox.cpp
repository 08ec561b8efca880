#include "drivers/cloud/mqtt_pubsub/outbox.h"

#include <algorithm>

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "mqtt/pool.h"

namespace pubsub {
namespace {

constexpr std::size_t kMostWaiting = 1000, kMostBytes = 16 << 20;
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
  return port.connected && !isTrying_ && underWay_ < places_ && bytes_ < kMostBytes;
}

bool Outbox::holds(const std::string& topic) const {
  const auto found = topics_.find(topic);
  if (found != topics_.end() && found->second.trouble.since != 0) return true;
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
  if (letter.topic->second.trouble.since == 0 && !leaves(port, letter, TimeEx2())) return false;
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
  const bool isNew = letter.trouble.since == 0;
  if (confirmed_ > letter.trouble.last) ++letter.tries;
  letter.trouble.add(now);
  // Neither a reason, nor silence on all topics, nor a second try with one that is too large says
  // anything about its topic.
  Topic& topic = letter.topic->second;
  const bool isTopics =
      port.connected ? kit::Passed(now, letter.left, kLatestRefusal) && confirmed_ > letter.left
                     : isNew || topic.trouble.since != 0;
  if (!isTopics) return;
  topic.hangsUp = !port.connected;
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
      confirmed_ = now;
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

// The oldest make room.
void Outbox::giveUp(const Port& port) {
  std::size_t waiting = 0, bytes = 0;
  for (auto letter = letters_.rbegin(); letter != letters_.rend(); ++letter) {
    if (letter->receipt) continue;
    bytes += letter->document.size();
    if (++waiting > kMostWaiting || bytes > kMostBytes) letter->tries = kMostTries;
  }
  std::erase_if(letters_, [&](const Letter& letter) {
    const bool isDelivered = letter.is(MqttDelivery::kDelivered);
    if (!isDelivered && letter.tries < kMostTries) return false;
    if (!isDelivered && letter.topic->second.trouble.since == 0)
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
  }
  underWay_ = bytes_ = 0;
  isBusy_ = isTrying_ = false;
  for (const Letter& letter : letters_) {
    Topic& topic = letter.topic->second;
    topic.isUsed = true;
    if (!letter.is(MqttDelivery::kPending)) continue;
    ++underWay_;
    bytes_ += letter.document.size();
    topic.isUnderWay = true;
    const bool isNew = !kit::Passed(now, letter.left, kAtOnce);
    isBusy_ = isBusy_ || isNew;
    isTrying_ = isTrying_ || (isNew && letter.isAlone);
  }
}

// Of those that may end the connection, whose topic and who himself was tried least lately.
Outbox::Letter* Outbox::next(double now) {
  Letter* next = nullptr;
  const auto lastTry = [](const Letter& letter) {
    return std::pair(letter.topic->second.trouble.last, letter.trouble.last);
  };
  const auto isResting = [&](const Topic& topic) {
    return topic.trouble.since != 0 && (topic.isUnderWay || topic.trouble.rests(now, confirmed_));
  };
  for (Letter& letter : letters_) {
    const Topic& topic = letter.topic->second;
    if (!letter.receipt && (letter.isSuspect || (topic.trouble.since != 0 && topic.hangsUp)) &&
        (next == nullptr || lastTry(letter) < lastTry(*next)) &&
        !letter.trouble.rests(now, confirmed_) && !isResting(topic))
      next = &letter;
  }
  return next;
}

// While one leaves alone, nothing else does: it would be lost along with it, or bring it under
// suspicion.
void Outbox::repeat(const Port& port, double now) {
  while (!isTrying_) {
    Letter* const letter = next(now);
    if (letter == nullptr) break;
    isTrying_ = true;
    if (isBusy_ || !leaves(port, *letter, now)) return;
    letter->isAlone = true;
    look(now);
  }
  if (isTrying_) return;
  for (Letter& letter : letters_) {
    Topic& topic = letter.topic->second;
    if (letter.receipt || letter.isSuspect || letter.trouble.rests(now, confirmed_)) continue;
    if (letter.trouble.since != 0 && underWay_ > places_ / 2)
      continue;  // the others are for new ones
    if (topic.trouble.since != 0 &&
        (topic.hangsUp || topic.isUnderWay || topic.trouble.rests(now, confirmed_)))
      continue;
    if (!takes(port) || !leaves(port, letter, now)) return;
    topic.isUnderWay = true;
  }
}

}  // namespace pubsub
