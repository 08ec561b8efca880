// Documents whose content exists only once: passages, events, changes. They leave at QoS 1, and
// are kept until the broker has confirmed them; what a lost connection takes along leaves again.
//
//     if (port.outbox.send(port, topic, document)) GiveUp(readings);  // else they wait as they are
//
// A broker may answer a document by ending the connection, as it does above its packet limit. So
// what was lost leaves one by one, the others before the suspect, which is given up in the end.
// What a try on a resting topic (see below) has taken along leaves at once.
//
// Or it doesn't allow a topic, and ends the connection for each of its documents, or never confirms
// any. When fifteen tries in a row have been in vain, with at least three documents, the topic
// rests: one of them leaves after 20 s, to see whether it is allowed now, and then ever more
// seldom, at last every five minutes. For the broker may only have been in trouble for a moment.
// Half of the places stay free for other topics.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <string>

#include "mqtt/client.h"

struct MQTT_SUBPORTPARAM;

namespace pubsub {

class Outbox {
 public:
  // There is a broker, and it keeps up with its answers.
  bool takes(const MQTT_SUBPORTPARAM& port) const;
  // False when the document hasn't left, and isn't kept; an empty one is none. What becomes of it
  // in the end, however often it leaves, stands in `fate`: delivered, or failed when it was given
  // up. When the port has gone, the caller is the only one who still holds `fate`.
  bool send(const MQTT_SUBPORTPARAM& port, const std::string& topic, std::string document,
            MqttReceipt* fate = nullptr);
  // Each tick of a port that may publish.
  void tick(const MQTT_SUBPORTPARAM& port, double now);
  // Readings are left out on a topic that rests, and all of them shortly before a topic does: they
  // may be what ends the connection.
  bool holds(const std::string& topic) const;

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

  struct Topic {
    double confirmed = 0;         // when the broker did so last
    int tries = 0, suspects = 0;  // in vain since then, and of how many documents
    double asked = 0;             // while it rests: when a document left last
    double rest = 0;              // until the next one does
  };

  bool rests(const std::string& topic) const;
  bool leaves(const MQTT_SUBPORTPARAM& port, Letter& letter, double now);
  void suspect(const MQTT_SUBPORTPARAM& port, const Letter& letter, double now);
  void askAgain(const MQTT_SUBPORTPARAM& port, double now);
  void keepPlacesFree();
  void noteLosses(const MQTT_SUBPORTPARAM& port, double now);
  void repeatLost(const MQTT_SUBPORTPARAM& port, double now);
  void repeatRefused(const MQTT_SUBPORTPARAM& port, double now);

  std::deque<Letter> underWay_;
  std::map<std::string, Topic> topics_;
  std::size_t bytes_ = 0;
  bool repeats_ = false;  // one that was lost leaves again, or is about to
  double repeated_ = 0;   // when one that was refused did
};

}  // namespace pubsub
