// The one MQTT client of the process, on Paho's asynchronous library. It connects, and connects
// again, by itself; nothing here waits for the broker, and no library thread ever takes
// velox_mutex. What those threads report is kept until the owner asks:
//
//     auto client = MqttClient::Create(commid, opts);      // null when the library refuses
//     ...every tick:
//     online = client->connected();
//     if (auto message = client->take(); message && !message->retained) Act(*message);
//     if (client->publish(topic, document) == 0) GiveUp(packet);
//
// A client may be used from any thread that holds velox_mutex. Ports that only need "the client
// of port N" use mqtt/pool.h.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "mqtt/options.h"

struct MqttMessage {
  int commid = 0;  // the owner's
  std::string topic;
  std::string payload;  // never empty; may hold zero bytes
  // The broker kept it and hands it out at every subscription: it is old, and nothing that acts
  // (a control, a set point, a restart) may follow from it.
  bool retained = false;
  std::string properties;  // MQTT 5 and `verbose`: one line each, for the console
  std::chrono::steady_clock::time_point arrived = std::chrono::steady_clock::now();
};

// What became of a publish that the library accepted. Delivered is: acknowledged by the broker. One
// that the connection's end overtakes has failed, though it may have arrived.
enum class MqttDelivery { kPending, kDelivered, kFailed };
using MqttReceipt = std::shared_ptr<const std::atomic<MqttDelivery>>;

// What a payload goes through on its way out, in a thread of the client's own: some ciphers take
// longer than a turn of the loop may. Nothing: it doesn't leave.
using MqttSeal = std::function<std::optional<std::string>(std::string_view)>;

// Where the users of the client differ.
struct MqttTuning {
  int connectTimeout = 5;  // seconds
  bool serverCertAuth = true;
};

class MqttClient {
 public:
  // Results of publish() beside the library's own codes, which are negative too.
  static constexpr int kDisconnected = -3;
  static constexpr int kNoRoom = -12;  // the broker doesn't keep up
  // Arrived messages that wait for take(); beyond either limit the oldest goes.
  static constexpr std::size_t kMaxQueued = 1000;
  static constexpr std::size_t kMaxQueuedBytes = 16 << 20;

  // Starts connecting. `commid` names the owner in logs and messages: a port from 0, or -1.
  static std::unique_ptr<MqttClient> Create(int commid, const mqt_opts& opts, MqttTuning = {});
  // Says goodbye, so that the broker drops the will; waits a second at most.
  ~MqttClient();

  int commid() const;
  const mqt_opts& options() const;

  // At rest, it leaves the broker to another client of its name, and calls again afterwards.
  void rest(bool rests);
  // Also writes to the running log what happened to the connection since the last call.
  bool connected();
  // How many connections have ended so far, for an owner that starts afresh after each.
  unsigned losses() const;

  // With the options' QoS and retain flag; with a receipt, at QoS 1 at least. 0 when the library
  // took it, else why not; then the receipt has failed already.
  int publish(const std::string& topic, std::string_view payload, MqttReceipt* receipt = nullptr,
              MqttSeal seal = {});
  // So many publishes have a place.
  int room() const;
  // At QoS 0, now and after every reconnect. Naming a topic again asks the broker again.
  void subscribe(const std::string& topic);
  // The end of that; a topic of the options stays.
  void unsubscribe(const std::string& topic);
  // The oldest message that arrived.
  std::optional<MqttMessage> take();

  static const char* ErrorText(int code);

  struct State;

 private:
  explicit MqttClient(std::unique_ptr<State> state);
  std::unique_ptr<State> state_;
};

// `connection`, or else "host:port".
std::string MqttAddress(const pubsub_opts& opts);
