// Inside a MqttClient: what its owner, its courier and the library's threads share.
//
// The library has one lock for all its clients, and holds it while it looks a broker's name up. So
// the courier, a thread of the client's own, looks names up itself before it has the broker called.
// The owner never calls the library once the client stands: it leaves errands for the courier. The
// library's callbacks only set atomics and queue.
#pragma once

#include <MQTTAsync.h>

#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <thread>

#include "mqtt/client.h"

struct MqttErrand {
  enum Kind { kPublish, kSubscribe, kSubscribeAgain, kUnsubscribe } kind;
  std::string topic;
  int qos;
  std::string payload;
  std::shared_ptr<std::atomic<MqttDelivery>> receipt;
  MqttSeal seal;
};

// A line for the running log, which only the owner may write: the log takes velox_mutex.
struct MqttNote {
  const char* function;
  int line;
  std::string text;
};

// A subscription that has been asked for.
struct MqttNotGranted {
  std::chrono::steady_clock::time_point askAt;  // again
  std::chrono::steady_clock::duration pause;    // before that
  int qos = 0;
  bool isTold = false;  // on this connection
};

struct MqttClient::State {
  int commid = 0;
  mqt_opts opts;
  MqttTuning tuning;
  MQTTAsync client = nullptr;
  MQTTProperties properties = MQTTProperties_initializer;  // of every publish
  std::atomic<bool> connected = false;
  std::atomic<unsigned> losses = 0;
  // Why a publish was refused, as the log has it. The end of a connection has a line of its own.
  std::atomic<int> refusalTold = 0;
  std::thread courier;
  // For watch.cpp: what the broker says to the courier's question, and the last sign of it.
  std::shared_ptr<std::atomic<MqttDelivery>> answer;
  std::chrono::steady_clock::time_point asked, settled;  // the last question, and the one before
  std::chrono::steady_clock::time_point repeated;        // when the last one left most recently
  std::atomic<std::chrono::steady_clock::time_point> heard;
  std::size_t thrownAway = 0;  // by the broker, on this connection: bytes

  // Never held around a call of the library or of the log.
  std::mutex mutex;
  std::condition_variable changed;
  std::deque<MqttErrand> errands;
  std::set<std::string> laterTopics;  // of subscribe()
  std::map<std::string, MqttNotGranted> notGranted;
  std::deque<MqttMessage> arrived;
  std::size_t arrivedBytes = 0;
  std::deque<MqttNote> notes;
  std::string tlsFault;    // of the last call, in OpenSSL's words
  std::string whyRefused;  // what the log has of this outage
  // When the courier calls the broker next, or looks whether it is still there.
  std::optional<std::chrono::steady_clock::time_point> callAt;
  std::chrono::seconds pause{1};  // before the call after that
  bool stopping = false;
  bool disconnected = false;
  bool resting = false;

  bool isVersion5() const { return opts.MQTTVersion >= MQTTVERSION_5; }
  void note(const char* function, int line, const char* format, ...)
      __attribute__((format(printf, 4, 5)));
};

inline std::size_t SizeOf(const MqttMessage& message) {
  return message.topic.size() + message.payload.size() + message.properties.size();
}

struct MqttUnderWay {
  std::chrono::steady_clock::time_point oldest = std::chrono::steady_clock::time_point::max();
  std::size_t mostBytes = 0;
  std::size_t unanswered = 0;  // what the library has for questions and subscriptions, in bytes
};

#define MQTT_NOTE(state, ...) (state).note(__func__, __LINE__, __VA_ARGS__)

// client.cpp: puts a new client of the library in the old one's place; the library's result.
int RenewClient(MqttClient::State& state);

// calling.cpp
void CallBroker(MqttClient::State& state);
void CallBrokerLater(MqttClient::State& state);

// watch.cpp
std::chrono::steady_clock::duration WatchInterval(const MqttClient::State& state);
void WatchBroker(MqttClient::State& state);

// subscriptions.cpp. The first one needs the mutex.
void AskForTopic(MqttClient::State& state, const std::string& topic, int qos);
void TopicIsSettled(MqttClient::State& state, const std::string& topic);  // asks no more
void TopicIsRefused(MqttClient::State& state, const std::string& topic);
void AskForTopicsAgain(MqttClient::State& state);

// callbacks.cpp
void RegisterCallbacks(MqttClient::State& state);
void SetConnectCallbacks(MqttClient::State& state, MQTTAsync_connectOptions& options);
int KeepTlsFault(const char* text, std::size_t size, void* state);
// Tells why, if there are words for it, and calls again later.
void CallHasFailed(MqttClient::State& state, const std::string& why, const char* orElse = "");
void SetDisconnectCallbacks(MqttClient::State& state, MQTTAsync_disconnectOptions& options);
void mqtt_trace_callback(MQTTASYNC_TRACE_LEVELS level, char* message);
// Hands the errand to the library, with the callbacks that tell what becomes of it.
int HandOver(MqttClient::State& state, const MqttErrand& errand);
// Whatever the client has had under way since before then will not arrive. The memory that the
// library has for it.
std::size_t FailDeliveries(
    MqttClient::State& state,
    std::chrono::steady_clock::time_point before = std::chrono::steady_clock::time_point::max());
MqttUnderWay UnderWay(const MqttClient::State& state);
void mqtt_connlost(MqttClient::State& state, const char* cause);

// properties.cpp: one line for each property.
std::string logProperties(const MQTTProperties* props);
