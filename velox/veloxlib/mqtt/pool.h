// The MQTT clients of the process by their owners: a port's number from 0, or -1 for the
// management link. A client stays until mqtt_destroy. Main thread only.
#pragma once

#include "mqtt/client.h"

inline constexpr int kMaxMqttClients = 100;
inline constexpr int kNoMqttClient = -1;

// Always 1. When the pool is full or the library refuses, the owner has no client afterwards.
int mqtt_create_client(int commid, mqt_opts* opts);
// The place in the pool of the first client of that owner, or -1.
int get_client_index(int commid);
// 1 connected, 0 not, kNoMqttClient.
int get_client_connect_status(int commid);
// See MqttClient::rest().
void rest_client(int commid, bool rests);
// So many messages the client takes before it has no room; 0 without one.
int get_client_room(int commid);

// 0 only when the library took the message, or the payload is empty and there is nothing to send.
// Otherwise kNoMqttClient or the result of MqttClient::publish; an owner with `reback` then finds
// the message in its offline folder.
int put_msg_to_mqtt_publish(int commid, const std::string& topic, std::string_view data,
                            MqttReceipt* receipt = nullptr, const MqttSeal& seal = {});
// One message a call, the oldest. Mind MqttMessage::retained.
std::optional<MqttMessage> get_mqtt_message_recived(int commid);
// At QoS 0, now and after every reconnect.
void mqtt_mysubscribe(int commid, const std::string& topic);
void mqtt_myunsubscribe(int commid, const std::string& topic);  // the end of that

// Sends one stored message of each connected owner with `reback`.
void mqtt_allport();
// Ends every client. The pool is empty afterwards.
void mqtt_destroy();

// For small programs around the pool; the process itself neither sleeps nor gives up a signal.
void mqtt_mysleep(int ms);
void mqtt_cfinish(int sig);  // a signal handler: the next interrupt ends the program
void mqttport_init_mutex();  // nothing to do: each client makes its own

// For tests of the pool's users: while it is set, clients talk to it and not to a broker.
// Setting it, or null again, empties the pool.
struct MqttStandIn {
  virtual ~MqttStandIn() = default;
  virtual void created(int commid, const mqt_opts& opts) = 0;
  virtual bool connected(int commid) = 0;
  virtual int publish(int commid, const std::string& topic, std::string_view payload) = 0;
  virtual int room(int) { return 100; }
  virtual void rest(int, bool) {}
  // Of what publish() has just taken.
  virtual MqttReceipt receipt() {
    return std::make_shared<std::atomic<MqttDelivery>>(MqttDelivery::kDelivered);
  }
  virtual void subscribe(int commid, const std::string& topic) = 0;
  virtual void unsubscribe(int, const std::string&) {}
  virtual std::optional<MqttMessage> take(int commid) = 0;
};
void SetMqttStandIn(MqttStandIn* standIn);
