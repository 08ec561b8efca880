// Documents whose content exists only once: passages, events, changes. They leave at QoS 1, and
// are kept until the broker has confirmed them; what a lost connection takes along leaves again.
//
//     if (port.outbox.send(port, topic, document)) GiveUp(readings);  // else they wait as they are
#pragma once

#include <deque>
#include <string>

#include "mqtt/client.h"

struct MQTT_SUBPORTPARAM;

namespace pubsub {

class Outbox {
 public:
  // There is a broker, and it keeps up with its answers.
  bool takes(const MQTT_SUBPORTPARAM& port) const;
  // False when the document hasn't left, and isn't kept.
  bool send(const MQTT_SUBPORTPARAM& port, const std::string& topic, std::string document);
  // Each tick of a port that may publish.
  void tick(const MQTT_SUBPORTPARAM& port, double now);

 private:
  struct Letter {
    std::string topic, document;
    MqttReceipt receipt;
    int refusals = 0;  // by a broker that is there
    double sentAgain = 0;
  };
  std::deque<Letter> underWay_;
  std::size_t bytes_ = 0;
};

}  // namespace pubsub
