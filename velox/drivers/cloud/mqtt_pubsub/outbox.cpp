#include "drivers/cloud/mqtt_pubsub/outbox.h"

#include <algorithm>

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "mqtt/pool.h"

namespace pubsub {
namespace {

constexpr std::size_t kMostLetters = 100, kMostBytes = 16 << 20;
constexpr double kPauseSeconds = 5;  // in which the others have their turns
constexpr double kAnswerSeconds = 60;
constexpr int kMostRefusals = 5, kMostLosses = 10;
constexpr double kRepeatSeconds = 1;  // between two that were refused: they may have come too fast
// In vain, before a topic rests. A weak line loses several in a row, and one document that is too
// large mustn't bar its topic.
constexpr int kMostTries = 15, kMostSuspects = 3;
constexpr double kFirstRest = 20, kLongestRest = 300;  // seconds; the next is twice as long

}  // namespace

bool Outbox::takes(const Port& port) const {
  return port.connected && !repeats_ && underWay_.size() < kMostLetters && bytes_ < kMostBytes;
}

bool Outbox::rests(const std::string& topic) const {
  const auto found = topics_.find(topic);
  return found != topics_.end() && found->second.asked != 0;
}

bool Outbox::holds(const std::string& topic) const {
  return rests(topic) || std::ranges::any_of(underWay_, [this](const Letter& letter) {
           const auto found = topics_.find(letter.topic);
           return letter.losses > 0 && found != topics_.end() && found->second.asked == 0 &&
                  found->second.tries >= kMostTries / 2;
         });
}

bool Outbox::send(const Port& port, const std::string& topic, std::string document,
                  MqttReceipt* fate) {
  MqttReceipt receipt;
  if (document.empty() || !takes(port)) return false;
  if (!rests(topic) && !Publish(port, topic, document, &receipt)) return false;
  bytes_ += document.size();
  underWay_.push_back({.topic = topic,
                       .document = std::move(document),
                       .receipt = receipt,
                       .fate = std::make_shared<std::atomic<MqttDelivery>>(MqttDelivery::kPending),
                       .left = TimeEx2()});
  if (fate != nullptr) *fate = underWay_.back().fate;
  return true;
}

void Outbox::tick(const Port& port, double now) {
  if (port.connected) {
    repeatLost(port, now);
    repeatRefused(port, now);
    askAgain(port, now);
  } else {
    noteLosses(port, now);
  }
  keepPlacesFree();
  std::erase_if(underWay_, [&](const Letter& letter) {
    const bool delivered = letter.is(MqttDelivery::kDelivered);
    if (!delivered && letter.losses < kMostLosses && letter.refusals <= kMostRefusals) return false;
    if (delivered)
      topics_[letter.topic] = {.confirmed = now};
    else if (!rests(letter.topic))
      VLOG("port %d: the broker refuses a document of %zu bytes on %s, which is given up\n",
           port.commid + 1, letter.document.size(), letter.topic.c_str());
    *letter.fate = delivered ? MqttDelivery::kDelivered : MqttDelivery::kFailed;
    bytes_ -= letter.document.size();
    return true;
  });
}

// Some brokers throw away what comes too fast, and never answer.
bool Outbox::Letter::isAwaited(double now) const {
  return is(MqttDelivery::kPending) && !kit::Passed(now, left, kAnswerSeconds);
}

bool Outbox::leaves(const Port& port, Letter& letter, double now) {
  MqttReceipt receipt;
  if (!Publish(port, letter.topic, letter.document, &receipt)) return false;
  letter.receipt = receipt;
  letter.left = now;
  return true;
}

void Outbox::suspect(const Port& port, const Letter& letter, double now) {
  Topic& topic = topics_[letter.topic];
  if (letter.left < topic.confirmed) return;  // it may have come too fast
  ++topic.tries;
  if (letter.losses + letter.refusals == 1) ++topic.suspects;
  if (topic.asked != 0 || topic.tries < kMostTries || topic.suspects < kMostSuspects) return;
  topic.asked = now;
  topic.rest = kFirstRest;
  VLOG("port %d: the broker doesn't seem to allow %s, which rests for up to %.0f minutes\n",
       port.commid + 1, letter.topic.c_str(), kLongestRest / 60);
}

// When a try on a topic that rests has ended the connection, the others aren't suspect.
void Outbox::noteLosses(const Port& port, double now) {
  const bool isExplained = std::ranges::any_of(underWay_, [this](const Letter& letter) {
    return letter.is(MqttDelivery::kFailed) && rests(letter.topic);
  });
  for (Letter& letter : underWay_) {
    if (!letter.is(MqttDelivery::kFailed)) continue;
    const bool isSuspect = !isExplained || rests(letter.topic);
    if (isSuspect && letter.losses > 0) suspect(port, letter, now);
    letter.receipt.reset();
    letter.refusals = 0;
    letter.since = now;
    letter.losses += isSuspect;
  }
}

// Each suspect alone, so that nothing else is lost along with it; those first that were lost least.
// A try on a topic that rests may stay without an answer for long, and holds nobody up.
void Outbox::repeatLost(const Port& port, double now) {
  const auto isAwaited = [&](const Letter& letter) {
    return letter.isAwaited(now) && !rests(letter.topic);
  };
  while (true) {
    Letter* next = nullptr;
    repeats_ = false;
    for (Letter& letter : underWay_) {
      if (rests(letter.topic)) continue;
      repeats_ = repeats_ || (letter.losses > 0 && isAwaited(letter));
      if (!letter.receipt && (next == nullptr || letter.losses < next->losses)) next = &letter;
    }
    if (repeats_ || next == nullptr) return;
    repeats_ = next->losses <= 1 || kit::Passed(now, next->since, kPauseSeconds);
    if (!repeats_ || get_client_room(port.commid) == 0) return;
    if (next->losses > 0 && std::ranges::any_of(underWay_, isAwaited)) return;
    if (!leaves(port, *next, now)) return;
    next->since = 0;
  }
}

void Outbox::repeatRefused(const Port& port, double now) {
  for (Letter& letter : underWay_) {
    if (!letter.is(MqttDelivery::kFailed)) continue;
    if (letter.since != 0 && !kit::Passed(now, letter.since, kPauseSeconds)) continue;
    if (!kit::Passed(now, repeated_, kRepeatSeconds)) continue;
    if (letter.refusals > 0) suspect(port, letter, now);
    if (rests(letter.topic)) {
      letter.receipt.reset();
      continue;
    }
    letter.since = repeated_ = now;
    if (letter.refusals == kMostRefusals || leaves(port, letter, now)) ++letter.refusals;
  }
}

// One after the other: the end of the connection would take the others along each time.
void Outbox::askAgain(const Port& port, double now) {
  for (auto& [name, topic] : topics_) {
    if (std::ranges::any_of(underWay_, [&](const Letter& letter) {
          return letter.isAwaited(now) && rests(letter.topic);
        }))
      return;
    if (topic.asked == 0 || !kit::Passed(now, topic.asked, topic.rest)) continue;
    Letter* next = nullptr;
    for (Letter& letter : underWay_)
      if (letter.topic == name && (next == nullptr || letter.losses < next->losses)) next = &letter;
    if (next == nullptr)
      topic = {};
    else if (!next->receipt && leaves(port, *next, now)) {
      topic.asked = now;
      topic.rest = std::min(2 * topic.rest, kLongestRest);
    }
  }
}

// The oldest of the topics that rest make room, but for the one whose answer is to end the rest.
void Outbox::keepPlacesFree() {
  std::size_t letters = 0, bytes = 0;
  for (auto letter = underWay_.rbegin(); letter != underWay_.rend(); ++letter) {
    if (!rests(letter->topic)) continue;
    if (letter->is(MqttDelivery::kPending) && letter->left == topics_[letter->topic].asked)
      continue;
    bytes += letter->document.size();
    if (++letters > kMostLetters / 2 || bytes > kMostBytes / 2) letter->losses = kMostLosses;
  }
}

}  // namespace pubsub
