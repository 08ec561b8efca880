// What the library's threads report. They come with the library's lock held, so nothing here
// waits for more than the client's own mutex.
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <map>
#include <sstream>
#include <utility>

#include "base/log.h"
#include "mqtt/clientstate.h"
#include "mqtt/console.h"

using State = MqttClient::State;
using namespace std::chrono_literals;

namespace {
constexpr std::size_t kMaxNotes = 100;
constexpr std::size_t kHead = 1000;  // what the library needs for each besides, about

// Fits the callbacks of the connection and of arriving messages, which are registered with the
// State as their context. Those of an errand get a ledger number instead, which has to go through
// Ledger::close.
State& StateOf(void* context) { return *static_cast<State*>(context); }

// A template because the failure structures of MQTT 3 and MQTT 5 are different types that share
// the field code.
template <class Failure>
const char* ReasonOf(const Failure* response) {
  return response != nullptr ? MqttClient::ErrorText(response->code) : "none";
}

const char* ReasonCodeText(MQTTReasonCodes code) {
  const char* text = MQTTReasonCode_toString(code);
  return text != nullptr ? text : "none";
}

// Publishes under way, by a number that is their callbacks' context: the library has no token
// for QoS 0, and doesn't call back for everything that a lost connection takes along.
class Ledger {
 public:
  // Called before the errand goes to the library, because its callback may run in another thread
  // before the library's function has returned. Numbers start at 1, so a context is not null.
  void* open(State& state, const MqttErrand& errand) {
    const std::lock_guard lock(mutex_);
    const bool isAnswered = errand.kind != MqttErrand::kPublish || errand.qos > 0;
    entries_[++last_] = {&state, errand.receipt, errand.topic, isAnswered, errand.payload.size()};
    return reinterpret_cast<void*>(last_);  // NOLINT(performance-no-int-to-ptr)
  }
  // The client of that publish; null when it was given up before.
  State* close(void* context, MqttDelivery outcome, std::string* topic = nullptr) {
    const std::lock_guard lock(mutex_);
    // extract takes the entry out, so a second callback for the number, or one that comes after
    // fail(), finds nothing and gets null.
    const auto entry = entries_.extract(reinterpret_cast<std::uintptr_t>(context));
    if (!entry) return nullptr;
    if (topic != nullptr) *topic = entry.mapped().topic;
    // kPending means that the library didn't take the errand. The receipt is then left alone,
    // because RunErrands may hand the same errand over again.
    if (entry.mapped().receipt && outcome != MqttDelivery::kPending)
      *entry.mapped().receipt = outcome;
    // A publish that had to wait for the socket has left: so the broker has taken something.
    const auto now = std::chrono::steady_clock::now();
    // A QoS 0 publish that the socket takes at once proves nothing about the broker. One that is
    // done after 3 s has waited for room and moves heard on; one done after 10 ms doesn't. Errands
    // that the broker answers do so whatever time they took.
    if (outcome == MqttDelivery::kDelivered &&
        (entry.mapped().isAnswered || now - entry.mapped().since > 2s))
      entry.mapped().state->heard = now;
    return entry.mapped().state;
  }
  // Gives up what this client has handed over before the given moment and returns an estimate of
  // the memory it held: a payload of 500 bytes with a topic of 20 counts as 500 + 20 + 1000 =
  // 1520. An entry that began exactly at that moment stays.
  std::size_t fail(const State& state, std::chrono::steady_clock::time_point before) {
    const std::lock_guard lock(mutex_);
    std::size_t bytes = 0;
    std::erase_if(entries_, [&](const auto& entry) {
      if (entry.second.state != &state || entry.second.since >= before) return false;
      bytes += entry.second.memory();
      if (entry.second.receipt) *entry.second.receipt = MqttDelivery::kFailed;
      return true;
    });
    return bytes;
  }
  MqttUnderWay underWay(const State& state) {
    const std::lock_guard lock(mutex_);
    MqttUnderWay all;
    for (const auto& [number, entry] : entries_) {
      if (entry.state != &state) continue;
      all.oldest = std::min(all.oldest, entry.since);
      all.mostBytes = std::max(all.mostBytes, entry.bytes);
      // Entries without a payload, such as subscriptions, count with their topic and kHead;
      // mostBytes can't show them.
      if (entry.bytes == 0) all.unanswered += entry.memory();
    }
    return all;
  }

 private:
  // open() fills the first five fields by their order, so a new field belongs behind them. since
  // takes the moment of the handover, not that of the publish call.
  struct Entry {
    State* state;
    std::shared_ptr<std::atomic<MqttDelivery>> receipt;
    std::string topic;
    bool isAnswered;    // else it is done when the socket has taken it
    std::size_t bytes;  // of the payload: 0 for all but publishes
    std::chrono::steady_clock::time_point since = std::chrono::steady_clock::now();

    std::size_t memory() const { return bytes + topic.size() + kHead; }
  };
  // One ledger serves all clients, so this lock is shared between them. Nothing in the class takes
  // a client's mutex while it is held, which keeps the two from being locked in opposite orders.
  std::mutex mutex_;
  std::map<std::uintptr_t, Entry> entries_;
  std::uintptr_t last_ = 0;
};

// Never destroyed: the library's threads may outlive the end of main.
Ledger& TheLedger() {
  static Ledger& ledger = *new Ledger;
  return ledger;
}

// --- the connection ---

void mqtt_onConnect(State& state) {
  MQTT_NOTE(state, "commid=%d connected\n", state.commid + 1);
  // The subscriptions stand in line before the owner can publish what brings an answer.
  const std::lock_guard lock(state.mutex);
  for (const std::string& topic : state.opts.subTopic) AskForTopic(state, topic, state.opts.qos);
  for (const std::string& topic : state.laterTopics) AskForTopic(state, topic, 0);
  // A new connection allows the log lines of an outage again, and sets the pause that
  // CallBrokerLater has been doubling back to a second. From here on callAt is the time of the
  // next watch and no longer that of a call.
  state.refusalTold = 0;
  state.whyRefused.clear();
  state.connected = true;
  state.pause = 1s;
  state.callAt = std::chrono::steady_clock::now() + WatchInterval(state);
  state.changed.notify_all();
}

// The library has no words for a refusal of the broker's, nor for any fault of TLS. Empty: it is
// neither.
template <class Failure>
std::string WhyRefused(const State& state, const Failure* response) {
  // 4 and 5 are the connect return codes of MQTT 3.1.1 for these two refusals; MQTT 5 has reason
  // codes of its own.
  constexpr int kWhoIsRefused[] = {4, 5, MQTTREASONCODE_BAD_USER_NAME_OR_PASSWORD,
                                   MQTTREASONCODE_NOT_AUTHORIZED};
  // Reads what KeepTlsFault writes, so the caller must hold the state's mutex.
  if (!state.tlsFault.empty()) return "TLS: " + state.tlsFault;
  if (response != nullptr && std::ranges::count(kWhoIsRefused, response->code) != 0)
    return "the broker refuses the user name or password";
  return {};
}

template <class Failure>
void mqtt_onConnectFailure(void* context, Failure* response) {
  State& state = StateOf(context);
  state.connected = false;
  std::unique_lock lock(state.mutex);
  const std::string why = WhyRefused(state, response);
  // CallHasFailed takes the same mutex, which can't be locked twice by one thread.
  lock.unlock();
  CallHasFailed(state, why, ReasonOf(response));
}

// Stands for success and failure alike: Disconnect waits just for the end of the goodbye, however
// it went.
template <class Response>
void mqtt_onDisconnect(void* context, Response*) {
  State& state = StateOf(context);
  const std::lock_guard lock(state.mutex);
  state.disconnected = true;
  state.changed.notify_all();
}

// --- what arrives ---

void Queue(State& state, MqttMessage message) {
  const std::lock_guard lock(state.mutex);
  state.arrivedBytes += SizeOf(message);
  state.arrived.push_back(std::move(message));
  // The new message is already in, and the oldest make room until both limits hold. arrivedBytes
  // must change together with the queue, here and in take(), or the limit drifts.
  while (state.arrived.size() > MqttClient::kMaxQueued ||
         state.arrivedBytes > MqttClient::kMaxQueuedBytes) {
    state.arrivedBytes -= SizeOf(state.arrived.front());
    state.arrived.pop_front();
  }
}

int mqtt_messageArrived(void* context, char* topicName, int topicLen, MQTTAsync_message* message) {
  State& state = StateOf(context);
  state.heard = std::chrono::steady_clock::now();
  if (state.opts.verbose) MQTT_INFO("%d %s\n", message->payloadlen, topicName);
  const auto size = static_cast<std::size_t>(std::max(message->payloadlen, 0));
  // A negative length has become 0 above. Empty messages and those beyond the whole queue's limit
  // are dropped without a line, before any copy is made of them.
  if (size > 0 && size <= MqttClient::kMaxQueuedBytes) {
    // The caller is a C library, through which no exception may pass. After a failed allocation
    // the message is lost, but the two frees below still run.
    try {
      // The library gives a length only for a topic with a zero byte in it.
      Queue(state,
            {state.commid,
             topicLen > 0 ? std::string(topicName, static_cast<std::size_t>(topicLen))
                          : std::string(topicName),
             std::string(static_cast<const char*>(message->payload), size), message->retained != 0,
             state.opts.verbose ? logProperties(&message->properties) : ""});
    } catch (const std::bad_alloc&) {
      MQTT_INFO("commid=%d no memory for a message\n", state.commid + 1);
    }
  }
  MQTTAsync_freeMessage(&message);
  MQTTAsync_free(topicName);
  // 1 tells the library that the message is dealt with and its memory is ours to free; after 0 it
  // would deliver the message again.
  return 1;
}

// --- what leaves ---

template <class Response>
void mqtt_onAnswer(void* context, Response*) {
  // Unsubscribe registers this for success and failure, as there is nothing more to do in either
  // case.
  TheLedger().close(context, MqttDelivery::kDelivered);
}

template <class Response>
void mqtt_onSubscribe(void* context, Response*) {
  std::string topic;
  State* state = TheLedger().close(context, MqttDelivery::kDelivered, &topic);
  if (state != nullptr) TopicIsSettled(*state, topic);
}

// The end of the connection has a code below 0, and a line of its own.
template <class Failure>
void mqtt_onSubscribeFailure(void* context, Failure* response) {
  // A refusal is an answer of the broker's as well, so it closes the entry as delivered and counts
  // as a sign of life. A negative code comes from the library itself and closes it as failed; the
  // topic isn't marked as refused then.
  const bool refused = response != nullptr && response->code >= 0;
  std::string topic;
  State* state = TheLedger().close(
      context, refused ? MqttDelivery::kDelivered : MqttDelivery::kFailed, &topic);
  if (state == nullptr) return;
  if (!state->opts.quiet)
    std::fprintf(stderr, "commid=%d Subscribe failed, rc %s\n", state->commid, ReasonOf(response));
  if (refused) TopicIsRefused(*state, topic);
}

void mqtt_onPublish(void* context, MQTTAsync_successData*) {
  TheLedger().close(context, MqttDelivery::kDelivered);
}

void mqtt_onPublishFailure(void* context, MQTTAsync_failureData* response) {
  State* state = TheLedger().close(context, MqttDelivery::kFailed);
  if (state != nullptr && state->opts.verbose)
    MQTT_NOTE(*state, "commid=%d Publish failed, rc %s\n", state->commid + 1, ReasonOf(response));
}

void mqtt_onPublish5(void* context, MQTTAsync_successData5* response) {
  const State* state = TheLedger().close(context, MqttDelivery::kDelivered);
  if (state != nullptr && state->opts.verbose && response != nullptr)
    MQTT_INFO("Publish succeeded, reason code %s\n", ReasonCodeText(response->reasonCode));
}

void mqtt_onPublishFailure5(void* context, MQTTAsync_failureData5* response) {
  const State* state = TheLedger().close(context, MqttDelivery::kFailed);
  if (state != nullptr && state->opts.verbose && response != nullptr)
    std::fprintf(stderr, "Publish failed, rc %s reason code %s\n", ReasonOf(response),
                 ReasonCodeText(response->reasonCode));
}

int Subscribe(State& state, const MqttErrand& errand) {
  MQTTAsync_responseOptions response = MQTTAsync_responseOptions_initializer;
  response.context = TheLedger().open(state, errand);
  if (state.isVersion5()) {
    response.onSuccess5 = mqtt_onSubscribe;
    response.onFailure5 = mqtt_onSubscribeFailure;
  } else {
    response.onSuccess = mqtt_onSubscribe;
    response.onFailure = mqtt_onSubscribeFailure;
  }
  const char* topic = errand.topic.c_str();
  const int code = MQTTAsync_subscribe(state.client, topic, errand.qos, &response);
  // No callback follows an errand that the library didn't take, so its entry is removed here or it
  // would look like one under way.
  if (code != MQTTASYNC_SUCCESS) TheLedger().close(response.context, MqttDelivery::kPending);
  // Asking again can't help a topic that isn't UTF-8, so it is settled like one that was granted.
  if (code == MQTTASYNC_BAD_UTF8_STRING) TopicIsSettled(state, errand.topic);
  if (errand.kind == MqttErrand::kSubscribeAgain) return code;
  if (code == MQTTASYNC_SUCCESS)
    MQTT_NOTE(state, "commid=%d subscribing to topic %s\n", state.commid + 1, topic);
  else if (!state.opts.quiet)
    MQTT_NOTE(state, "commid=%d Error %d subscribing to topic %s\n", state.commid + 1, code, topic);
  return code;
}

int Unsubscribe(State& state, const MqttErrand& errand) {
  MQTTAsync_responseOptions response = MQTTAsync_responseOptions_initializer;
  response.context = TheLedger().open(state, errand);
  if (state.isVersion5()) {
    response.onSuccess5 = mqtt_onAnswer;
    response.onFailure5 = mqtt_onAnswer;
  } else {
    response.onSuccess = mqtt_onAnswer;
    response.onFailure = mqtt_onAnswer;
  }
  const int code = MQTTAsync_unsubscribe(state.client, errand.topic.c_str(), &response);
  if (code != MQTTASYNC_SUCCESS) TheLedger().close(response.context, MqttDelivery::kPending);
  return code;
}

int Send(State& state, const MqttErrand& errand) {
  MQTTAsync_responseOptions response = MQTTAsync_responseOptions_initializer;
  response.context = TheLedger().open(state, errand);
  if (state.isVersion5()) {
    response.onSuccess5 = mqtt_onPublish5;
    response.onFailure5 = mqtt_onPublishFailure5;
    // The same list goes with each publish; Create fills it before the courier starts.
    response.properties = state.properties;
  } else {
    response.onSuccess = mqtt_onPublish;
    response.onFailure = mqtt_onPublishFailure;
  }
  const int code =
      MQTTAsync_send(state.client, errand.topic.c_str(), static_cast<int>(errand.payload.size()),
                     errand.payload.data(), errand.qos, state.opts.retained, &response);
  // When the library has no room, the receipt stays pending and RunErrands tries the errand again,
  // which then gets a new number.
  if (code != MQTTASYNC_SUCCESS) TheLedger().close(response.context, MqttDelivery::kPending);
  return code;
}
}  // namespace

// Keeps a line for WriteNotes, so that the library's threads needn't wait for the log. Text beyond
// 511 characters is cut off. The caller must not hold the state's mutex, which is taken here.
void State::note(const char* function, int line, const char* format, ...) {
  char text[512];
  va_list args;
  va_start(args, format);
  std::vsnprintf(text, sizeof text, format, args);
  va_end(args);
  const std::lock_guard lock(mutex);
  if (notes.size() >= kMaxNotes) notes.pop_front();
  notes.push_back({function, line, text});
}

// RenewClient calls this for each new client before it connects; the library accepts callbacks
// only while a client is not connected.
void RegisterCallbacks(State& state) {
  const int code = MQTTAsync_setCallbacks(
      state.client, &state,
      [](void* context, char* cause) { mqtt_connlost(StateOf(context), cause); },
      mqtt_messageArrived, nullptr);
  if (code != MQTTASYNC_SUCCESS && !state.opts.quiet)
    std::fprintf(stderr, "Failed to set callbacks, return code: %s\n", MqttClient::ErrorText(code));
  MQTTAsync_setConnected(state.client, &state,
                         [](void* context, char*) { mqtt_onConnect(StateOf(context)); });
  // A broker of MQTT 5 may end the connection with a packet, which the library counts as no loss.
  MQTTAsync_setDisconnected(state.client, &state,
                            [](void* context, MQTTProperties*, MQTTReasonCodes reason) {
                              mqtt_connlost(StateOf(context), ReasonCodeText(reason));
                            });
}

void SetConnectCallbacks(State& state, MQTTAsync_connectOptions& options) {
  options.context = &state;
  if (state.isVersion5()) {
    options.onFailure5 = mqtt_onConnectFailure;
    // There is no success callback for MQTT 5 here: the one given to MQTTAsync_setConnected
    // reports the connection.
    return;
  }
  if (state.losses == 0)
    options.onSuccess = [](void* context, MQTTAsync_successData*) {
      mqtt_onConnect(StateOf(context));
    };
  options.onFailure = mqtt_onConnectFailure;
}

// A line of OpenSSL's: thread, "error", code, library, function, reason, file, line and data. Only
// the reason is kept: the data may name files of the configuration. The first line has the cause.
int KeepTlsFault(const char* text, std::size_t size, void* context) {
  State& state = StateOf(context);
  std::istringstream fields(std::string(text, size));
  std::string reason;
  // The sixth field is the reason. In "1:error:0A000086:SSL routines::certificate verify
  // failed:..." the fifth, the function, is empty but still counts, so the loop ends on
  // "certificate verify failed".
  for (int i = 0; i < 6 && std::getline(fields, reason, ':'); ++i) {
  }
  const std::lock_guard lock(state.mutex);
  // BeginCall clears this before each call, so a fault belongs to the call under way.
  if (state.tlsFault.empty()) state.tlsFault = reason;
  return 1;
}

void SetDisconnectCallbacks(State& state, MQTTAsync_disconnectOptions& options) {
  options.context = &state;
  if (state.isVersion5()) {
    options.onSuccess5 = mqtt_onDisconnect;
    options.onFailure5 = mqtt_onDisconnect;
  } else {
    options.onSuccess = mqtt_onDisconnect;
    options.onFailure = mqtt_onDisconnect;
  }
}

void mqtt_trace_callback(MQTTASYNC_TRACE_LEVELS level, char* message) {
  std::fprintf(stderr, "Trace[pid-%05d & tid-%05d] : %d, %s\n", ProcessId(), ThreadId(), level,
               message);
}

int HandOver(State& state, const MqttErrand& errand) {
  switch (errand.kind) {
    case MqttErrand::kSubscribe:
    case MqttErrand::kSubscribeAgain:
      return Subscribe(state, errand);
    case MqttErrand::kUnsubscribe:
      return Unsubscribe(state, errand);
    default:
      return Send(state, errand);
  }
}

// The log lies on flash: one line an outage, and one for a refusal in it. The loss of a connection
// has told its own.
void CallHasFailed(State& state, const std::string& why, const char* orElse) {
  // refusalTold keeps this value until the next connection, so later failures in the same outage
  // aren't new. mqtt_connlost sets it too, which keeps the first failed call after a loss quiet.
  bool isNew = state.refusalTold.exchange(MqttClient::kDisconnected) != MqttClient::kDisconnected;
  {
    const std::lock_guard lock(state.mutex);
    // The right side of |= runs even if isNew is already true, so whyRefused stays up to date. The
    // same reason twice in a row gives one line; a change from a refused password to a TLS fault
    // gives another.
    isNew |= !why.empty() && std::exchange(state.whyRefused, why) != why;
  }
  const char* reason = why.empty() ? orElse : why.c_str();
  std::fprintf(stderr, "commid=%d Connect failed, rc %s\n", state.commid, reason);
  if (isNew) MQTT_NOTE(state, "commid=%d Connect failed, rc %s\n", state.commid + 1, reason);
  CallBrokerLater(state);
}

std::size_t FailDeliveries(State& state, std::chrono::steady_clock::time_point before) {
  return TheLedger().fail(state, before);
}

MqttUnderWay UnderWay(const State& state) { return TheLedger().underWay(state); }

void mqtt_connlost(State& state, const char* cause) {
  state.refusalTold = MqttClient::kDisconnected;
  // The loss may be reported by more than one callback, or while LeaveBroker is at work. The
  // exchange lets one of them count it and plan the next call.
  if (!state.connected.exchange(false)) return;
  ++state.losses;
  FailDeliveries(state);
  CallBrokerLater(state);
  MQTT_NOTE(state, "commid=%d  connLost.cause:%s\n\r\n ", state.commid,
            cause != nullptr ? cause : "(null)");
}
