#include "drivers/cloud/mqtt_pubsub/announcements.h"

#include <algorithm>

#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "mqtt/pool.h"

namespace pubsub {
namespace {

constexpr int kMostTimes = 5, kMostEnds = 3;
// In seconds: for each time but the first, and between two of them, which may have come too fast.
constexpr double kRest = 5, kApart = 0.2;

}  // namespace

bool Announcements::send(const Port& port, const std::string& topic, const std::string& document) {
  MqttReceipt receipt;
  if (!Publish(port, topic, document, &receipt)) return false;
  std::erase_if(letters_, [&topic](const Letter& letter) { return letter.topic == topic; });
  letters_.push_back({topic, document, receipt});
  return true;
}

void Announcements::tick(const Port& port, double now) {
  for (Letter& letter : letters_) {
    if (letter.receipt && *letter.receipt == MqttDelivery::kDelivered) ends_ = 0;
    if (!letter.receipt || *letter.receipt != MqttDelivery::kFailed) continue;
    if (letter.times > 1 && !port.connected) ++ends_;
    letter.receipt = nullptr;
    letter.lost = now;
  }
  std::erase_if(letters_, [](const Letter& letter) {
    return letter.receipt ? *letter.receipt == MqttDelivery::kDelivered
                          : letter.times >= kMostTimes;
  });
  if (!port.connected || port.outbox.isTrying() || get_client_room(port.commid) == 0 ||
      !kit::Passed(now, again_, kApart))
    return;
  if (ends_ >= kMostEnds) {
    std::ranges::stable_sort(letters_, {}, &Letter::times);
    std::erase_if(letters_, [&port](const Letter& letter) {
      return !letter.receipt && Publish(port, letter.topic, letter.document);
    });
    return;
  }
  Letter* next = nullptr;
  for (Letter& letter : letters_) {
    if (letter.receipt && letter.times > 1) return;
    if (!letter.receipt && kit::Passed(now, letter.lost, kRest * (letter.times - 1)) &&
        (next == nullptr || letter.times < next->times))
      next = &letter;
  }
  MqttReceipt receipt;
  if (next == nullptr || !Publish(port, next->topic, next->document, &receipt)) return;
  next->receipt = receipt;
  again_ = now;
  ++next->times;
}

}  // namespace pubsub
