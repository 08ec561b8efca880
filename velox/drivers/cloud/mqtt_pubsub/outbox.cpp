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

}  // namespace

bool Outbox::takes(const Port& port) const {
  return port.connected && !repeats_ && underWay_.size() < kMostLetters && bytes_ < kMostBytes;
}

bool Outbox::send(const Port& port, const std::string& topic, std::string document,
                  MqttReceipt* fate) {
  MqttReceipt receipt;
  if (!takes(port) || !Publish(port, topic, document, &receipt)) return false;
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
  } else {
    noteLosses(now);
  }
  std::erase_if(underWay_, [&](const Letter& letter) {
    const bool delivered = letter.is(MqttDelivery::kDelivered);
    if (!delivered && letter.losses < kMostLosses && letter.refusals <= kMostRefusals) return false;
    if (!delivered)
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

void Outbox::noteLosses(double now) {
  for (Letter& letter : underWay_) {
    if (!letter.is(MqttDelivery::kFailed)) continue;
    letter.receipt.reset();
    letter.refusals = 0;
    letter.since = now;
    ++letter.losses;
  }
}

// Each alone, so that nothing else is lost along with it; those first that were lost least.
void Outbox::repeatLost(const Port& port, double now) {
  const auto isAwaited = [now](const Letter& letter) { return letter.isAwaited(now); };
  while (true) {
    Letter* next = nullptr;
    repeats_ = false;
    for (Letter& letter : underWay_) {
      repeats_ = repeats_ || (letter.losses > 0 && isAwaited(letter));
      if (!letter.receipt && (next == nullptr || letter.losses < next->losses)) next = &letter;
    }
    if (repeats_ || next == nullptr) return;
    repeats_ = next->losses == 1 || kit::Passed(now, next->since, kPauseSeconds);
    if (!repeats_ || std::ranges::any_of(underWay_, isAwaited) || get_client_room(port.commid) == 0)
      return;
    MqttReceipt receipt;
    if (!Publish(port, next->topic, next->document, &receipt)) return;
    next->receipt = receipt;
    next->since = 0;
    next->left = now;
  }
}

void Outbox::repeatRefused(const Port& port, double now) {
  for (Letter& letter : underWay_) {
    if (!letter.is(MqttDelivery::kFailed)) continue;
    if (letter.since != 0 && !kit::Passed(now, letter.since, kPauseSeconds)) continue;
    letter.since = now;
    if (letter.refusals == kMostRefusals ||
        Publish(port, letter.topic, letter.document, &letter.receipt))
      ++letter.refusals;
  }
}

}  // namespace pubsub
