// Documents whose content exists only once: passages, events, changes. They leave at QoS 1, and
// are kept until the broker has confirmed them; what a lost connection takes along leaves again.
//
//     if (port.outbox.send(port, topic, document)) GiveUp(readings);  // else they wait as they are
//
// A broker may answer a document by ending the connection, as it does above its packet limit. So
// what was lost leaves one by one, the others before the suspect, which is given up in the end.
#pragma once

#include <deque>
#include <memory>
#include <string>

#include "mqtt/client.h"

struct MQTT_SUBPORTPARAM;

namespace pubsub {

class Outbox {
 public:
  // There is a broker, and it keeps up with its answers.
  bool takes(const MQTT_SUBPORTPARAM& port) const;
  // False when the document hasn't left, and isn't kept. What becomes of it in the end, however
  // often it leaves, stands in `fate`: delivered, or failed when it was given up. When the
  // port has gone, the caller is the only one who still holds `fate`.
  bool send(const MQTT_SUBPORTPARAM& port, const std::string& topic, std::string document,
            MqttReceipt* fate = nullptr);
  // Each tick of a port that may publish.
  void tick(const MQTT_SUBPORTPARAM& port, double now);

 private:
  struct Letter {
    std::string topic, document;
    MqttReceipt receipt;  // null while it waits to leave again
    std::shared_ptr<std::atomic<MqttDelivery>> fate;
    int losses = 0;    // with the connection
    int refusals = 0;  // by a broker that is there
    double since = 0;  // when it was lost, or left again after a refusal
    double left = 0;   // the last time

    bool is(MqttDelivery delivery) const { return receipt && *receipt == delivery; }
    bool isAwaited(double now) const;
  };

  void noteLosses(double now);
  void repeatLost(const MQTT_SUBPORTPARAM& port, double now);
  void repeatRefused(const MQTT_SUBPORTPARAM& port, double now);

  std::deque<Letter> underWay_;
  std::size_t bytes_ = 0;
  bool repeats_ = false;  // one that was lost leaves again, or is about to
};

}  // namespace pubsub
