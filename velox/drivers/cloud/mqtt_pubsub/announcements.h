// What a platform is told only once and can't do without, such as a list of tags. It leaves as
// readings do, and again when the line has taken it along, or the broker has thrown it away:
//
//     device.isListed = port.announcements.send(port, topic, tags);
//
// That is five times in all, for a broker may hang up on it, and the outbox would never end to try.
// One leaves again at a time, those first that were lost least often: what always leaves beside a
// document that ends the connection would always be lost with it. When three connections in a row
// have ended so, all leave a last time together, as readings do: some brokers hang up on QoS 1, and
// others on all that there are.
#pragma once

#include <string>
#include <vector>

#include "mqtt/client.h"

struct MQTT_SUBPORTPARAM;

namespace pubsub {

class Announcements {
 public:
  // False when it hasn't left. It takes the place of the one before on its topic.
  bool send(const MQTT_SUBPORTPARAM& port, const std::string& topic, const std::string& document);
  // Each tick of a port that may publish.
  void tick(const MQTT_SUBPORTPARAM& port, double now);

 private:
  struct Letter {
    std::string topic, document;
    MqttReceipt receipt;  // null while it waits to leave again
    int times = 1;        // that it has left
    double lost = 0;
  };
  std::vector<Letter> letters_;
  double again_ = 0;  // when one has left again last
  int ends_ = 0;      // of connections with one that had left again, since any was confirmed
};

}  // namespace pubsub
