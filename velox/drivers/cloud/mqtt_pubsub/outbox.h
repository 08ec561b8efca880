// Documents whose content exists only once: passages, events, changes. They leave at QoS 1, and
// are kept until the broker has confirmed them; what a lost connection takes along leaves again.
//
//     if (port.outbox.send(port, topic, document)) GiveUp(readings);  // else they wait as they are
//
// They leave in their order: what the cloud hears last is the newest. What the broker doesn't take
// steps aside, and silences nobody:
//
// - It may end the connection for a document, as it does above its packet limit. So each is suspect
//   until it is confirmed, or has been under way for 3 s. (A large one takes its time: 3 s more
//   with each connection that it has lost.) Behind a lost connection one leaves alone, and then one
//   more for each that gets through. So whatever ends it is soon the only suspect.
// - That one is tried again after 1, 7, 49 and 343 s, and so is one that is refused or never
//   answered. One that has ended a connection leaves alone. When others on its topic were confirmed
//   before it did so again, they go first on a new one. After five tries in vain between which
//   others there were confirmed it is given up.
// - Many platforms take ten a second, and refuse the others, or throw them away without a word.
//   All together, these would run into the limit again. So they leave 0.2 s apart.
// - While none is confirmed there, it may be the topic. One at a time is tried, each after half the
//   time that this has lasted. New ones wait, too, when the broker ends the connection for them, or
//   answers on other topics only. Behind 20 s of this the newest may get through first. So it
//   leaves once more, behind the older ones.
//
// Each condition is there for a broker's bad day, and only bench_bad_brokers has them all: who
// changes one compares its tables.
#pragma once

#include <deque>
#include <functional>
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
  // `late` runs when the broker has confirmed one that had waited, or left again: younger ones may
  // have arrived before it, and what it says may be old.
  bool send(const MQTT_SUBPORTPARAM& port, const std::string& topic, std::string document,
            MqttReceipt* fate = nullptr, std::function<void()> late = {});
  // Each tick of a port that may publish.
  void tick(const MQTT_SUBPORTPARAM& port, double now);
  // Readings are left out on a topic that may not be allowed, and all of them while a document is
  // tried: they may be what ends the connection.
  bool holds(const std::string& topic) const;
  bool isTrying() const { return isTrying_; }

 private:
  // What new ones on a topic have to wait for.
  enum Bar { kOpen, kIgnores, kHangsUp };
  struct Letter;
  struct Topic {
    double confirmed = 0;        // when the broker has confirmed one there last
    double since = 0, last = 0;  // the first and the last try in vain since then; 0: there was none
    Bar bar = kOpen;
    Letter* next = nullptr;  // of those that may leave, the one that was in vain least lately
    bool isUsed = false;     // it has documents here
    bool isUnderWay = false;
  };
  struct Letter {
    std::map<std::string, Topic>::iterator topic;
    std::string document;
    std::shared_ptr<std::atomic<MqttDelivery>> fate;
    std::function<void()> late;
    MqttReceipt receipt = {};  // null while it waits
    double left = 0;           // the last time
    double failed = 0;         // when it was last known to have left in vain
    int tries = 0;             // in vain, between which others on its topic were confirmed
    int losses = 0;            // connections that it has lost
    bool isLate = false;       // it has waited, or left again
    bool isSuspect = false;
    bool hasEndedOne = false;

    bool is(MqttDelivery delivery) const { return receipt && *receipt == delivery; }
    bool leavesAlone() const { return hasEndedOne || topic->second.bar == kHangsUp; }
    bool rests(double now) const;
  };

  bool hasRoom() const;
  bool leaves(const MQTT_SUBPORTPARAM& port, Letter& letter, double now);
  void blame(const MQTT_SUBPORTPARAM& port, Letter& letter, Bar bar, double now);
  void catchUp(const Topic& topic);
  void noteConfirmed(double now);
  void noteLoss(const MQTT_SUBPORTPARAM& port, double now);
  void noteFailed(const MQTT_SUBPORTPARAM& port, double now);
  void giveUp(const MQTT_SUBPORTPARAM& port);
  void look(double now);
  bool isDue(const Letter& letter, double now) const;
  void repeat(const MQTT_SUBPORTPARAM& port, double now);

  std::map<std::string, Topic> topics_;
  std::deque<Letter> letters_;
  static constexpr std::size_t kMostPlaces = 100;
  std::size_t suspects_ = 0, places_ = kMostPlaces;  // so many may be suspect
  std::size_t underWay_ = 0, bytes_ = 0;             // of those that the broker has yet to answer
  double confirmed_ = 0;                             // when it has done so last
  double offline_ = 0;                               // when the port was so last
  double repeated_ = 0;  // when one left again that may have come too fast
  bool wasConnected_ = false;
  bool isTrying_ = false;  // one leaves alone, or has just done so
};

}  // namespace pubsub
