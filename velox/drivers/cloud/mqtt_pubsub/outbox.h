// Documents whose content exists only once: passages, events, changes. They leave at QoS 1, and
// are kept until the broker has confirmed them; what a lost connection takes along leaves again.
//
//     if (port.outbox.send(port, topic, document)) GiveUp(readings);  // else they wait as they are
//
// What a broker doesn't take is tried again, ever more seldom, and silences nobody:
//
// - It may answer a document by ending the connection, as it does above its packet limit. So what
//   had just left then leaves one by one, and nothing else meanwhile. The one with which the
//   connection ends again is it, and the others go on.
// - It may not allow a topic, and end the connection for each of its documents, or never confirm
//   any. Then the topic rests: one leaves at a time, until the broker confirms it.
// - It may refuse them with a reason. Then only those rest that it has refused: the next one may
//   be another device's.
//
// The topic may be allowed again, or the broker itself be in trouble. So only those tries in vain
// count between which it has confirmed another one on that topic; after five of them a document is
// given up.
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
  // Readings are left out on a topic that rests, and all of them while a document is tried: they
  // may be what ends the connection.
  bool holds(const std::string& topic) const;

 private:
  struct Trouble {
    double since = 0, last = 0;  // the first try in vain, and the last one; 0: there was none

    void add(double now);
    bool rests(double now, double confirmed) const;
  };
  struct Letter;
  struct Topic {
    Trouble trouble;
    // What the broker does with its documents instead of confirming them.
    enum { kRefuses, kIgnores, kHangsUp } answer = kRefuses;
    double confirmed = 0;     // when it has confirmed one last
    Letter* next = nullptr;   // of those that wait, the one that was tried least lately
    bool isUsed = false;      // it has documents here
    bool isUnderWay = false;  // the broker has yet to answer one

    // A refusal costs nobody anything, so new ones leave all the same.
    bool isBarred() const { return trouble.since != 0 && answer != kRefuses; }
    bool hangsUp() const { return trouble.since != 0 && answer == kHangsUp; }
  };
  struct Letter {
    std::map<std::string, Topic>::iterator topic;
    std::string document;
    std::shared_ptr<std::atomic<MqttDelivery>> fate;
    MqttReceipt receipt = {};  // null while it waits
    double left = 0;           // the last time
    Trouble trouble = {};
    int tries = 0, losses = 0;
    bool isSuspect = false;  // the connection may have ended for it
    bool isAlone = false;    // it has left with nothing else, to see whether that ends it

    bool is(MqttDelivery delivery) const { return receipt && *receipt == delivery; }
    // A broker hangs up at once on what it doesn't like.
    bool mayEndConnection(double now) const;
  };

  bool leaves(const MQTT_SUBPORTPARAM& port, Letter& letter, double now);
  void blame(const MQTT_SUBPORTPARAM& port, Letter& letter, double now);
  void noteAnswers(const MQTT_SUBPORTPARAM& port, double now);
  void noteLosses(const MQTT_SUBPORTPARAM& port, double now);
  void giveUp(const MQTT_SUBPORTPARAM& port);
  void look(double now);
  bool isDue(const Letter& letter, double now) const;
  Letter* nextSuspect(double now);
  void repeat(const MQTT_SUBPORTPARAM& port, double now);

  std::map<std::string, Topic> topics_;
  std::deque<Letter> letters_;
  static constexpr std::size_t kMostPlaces = 100;
  std::size_t places_ = kMostPlaces;      // so many may be under way
  std::size_t underWay_ = 0, bytes_ = 0;  // of those that the broker has yet to answer
  double confirmed_ = 0;                  // when it has done so last
  bool isBusy_ = false;                   // something has just left
  bool isTrying_ = false;                 // one leaves alone, or has just done so
};

}  // namespace pubsub
