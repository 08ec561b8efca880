#include "drivers/cloud/mqtt_pubsub/outbox.h"

#include "base/log.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"

namespace pubsub {
namespace {

constexpr std::size_t kMostLetters = 100, kMostBytes = 16 << 20;
constexpr double kRefusedSeconds = 5;
constexpr int kMostRefusals = 5, kGivenUp = kMostRefusals + 1;

}  // namespace

bool Outbox::takes(const Port& port) const {
  return port.connected && underWay_.size() < kMostLetters && bytes_ < kMostBytes;
}

bool Outbox::send(const Port& port, const std::string& topic, std::string document) {
  MqttReceipt receipt;
  if (!takes(port) || !Publish(port, topic, document, &receipt)) return false;
  bytes_ += document.size();
  underWay_.push_back({topic, std::move(document), receipt});
  return true;
}

void Outbox::tick(const Port& port, double now) {
  for (Letter& letter : underWay_) {
    if (*letter.receipt != MqttDelivery::kFailed) continue;
    if (!port.connected) {
      letter.refusals = 0;
      letter.sentAgain = 0;
    } else if (letter.sentAgain == 0 || kit::Passed(now, letter.sentAgain, kRefusedSeconds)) {
      letter.sentAgain = now;
      if (letter.refusals == kMostRefusals) {
        letter.refusals = kGivenUp;
        VLOG("port %d: the broker refuses a document on %s, which is given up\n", port.commid + 1,
             letter.topic.c_str());
      } else if (Publish(port, letter.topic, letter.document, &letter.receipt)) {
        ++letter.refusals;
      }
    }
  }
  std::erase_if(underWay_, [this](const Letter& letter) {
    const bool done = *letter.receipt == MqttDelivery::kDelivered || letter.refusals == kGivenUp;
    if (done) bytes_ -= letter.document.size();
    return done;
  });
}

}  // namespace pubsub
