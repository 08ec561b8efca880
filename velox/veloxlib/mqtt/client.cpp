// The owner's side of a client: its making, its errands and its end.
#include "mqtt/client.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <utility>

#include "base/log.h"
#include "base/text/text.h"
#include "mqtt/clientstate.h"
#include "mqtt/console.h"

using State = MqttClient::State;
using namespace std::chrono_literals;

// Lets the code that uses a client compare results without the library's header; the build stops
// if the values drift apart.
static_assert(MqttClient::kDisconnected == MQTTASYNC_DISCONNECTED);
static_assert(MqttClient::kNoRoom == MQTTASYNC_MAX_BUFFERED_MESSAGES);

namespace {
// The same figure bounds the client's own line, in Objection and room(), and the library's buffer,
// in RenewClient.
constexpr int kMaxBuffered = 100;  // publishes that wait for the socket
constexpr std::size_t kMaxAddress = 99;
// MQTT sends the length of a topic in two bytes.
constexpr std::size_t kMaxPublishTopic = 65535;

// The library's threads may end a little later than the process's main one. So OpenSSL mustn't
// clean up at the exit: it would do so under their feet. Whoever is first to use it says so.
[[maybe_unused]] const int noCleanup = OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

// Threads that start in this scope leave the process's signals to the main thread.
class SignalsBlocked {
 public:
  // A new thread inherits the mask of the one that starts it, so this must stand before the start.
  // The faults stay open because a thread that raises one while it is blocked has no defined
  // behaviour.
  SignalsBlocked() {
    sigset_t all;
    sigfillset(&all);
    for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) sigdelset(&all, fault);
    pthread_sigmask(SIG_BLOCK, &all, &before_);
  }
  ~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_{};
};

// Topics beyond the limit are dropped and longer ones cut, without a word to the caller.
mqt_opts WithinLimits(mqt_opts opts) {
  opts.subTopic.resize(std::min(opts.subTopic.size(), mqt_opts::kMaxTopics));
  for (std::string& topic : opts.subTopic) topic = topic.substr(0, mqt_opts::kMaxTopicLength);
  return opts;
}

// Appends to the list that Send attaches to publishes, so a second call would send each property
// twice.
void AddPublishProperties(State& state) {
  MQTTProperty property{};
  if (state.opts.message_expiry > 0) {
    property.identifier = MQTTPROPERTY_CODE_MESSAGE_EXPIRY_INTERVAL;
    property.value.integer4 = static_cast<unsigned>(state.opts.message_expiry);
    MQTTProperties_add(&state.properties, &property);
  }
  if (auto& [name, value] = state.opts.user_property; !name.empty()) {
    property.identifier = MQTTPROPERTY_CODE_USER_PROPERTY;
    property.value.data = {static_cast<int>(name.size()), name.data()};
    property.value.value = {static_cast<int>(value.size()), value.data()};
    MQTTProperties_add(&state.properties, &property);
  }
}

// Waits for an errand; false when it is time to call, watch or leave the broker instead, or to end.
bool AwaitErrand(State& state, std::unique_lock<std::mutex>& lock) {
  // While connected, a watch that is due goes before the errands; otherwise a steady stream of
  // them would put it off for good.
  if (state.connected && !state.stopping && state.callAt &&
      std::chrono::steady_clock::now() >= *state.callAt)
    return false;
  while (state.errands.empty() && !state.stopping) {
    if (state.resting && state.connected) break;
    // With no time set there is nothing to wait for but a notification, as in a client that rests.
    if (!state.callAt) {
      state.changed.wait(lock);
      continue;
    }
    const auto time = *state.callAt;  // others may change it meanwhile
    if (std::chrono::steady_clock::now() >= time) break;
    state.changed.wait_until(lock, time);
  }
  // A stopping client with errands left still gets true, so the courier works off the line before
  // it ends.
  return !state.errands.empty();
}

bool Sealed(MqttErrand& errand) {
  if (!errand.seal) return true;
  // The exchange empties the seal before it is used. An errand that comes round again for want of
  // room is then handed over as it is and not sealed twice.
  auto sealed = std::exchange(errand.seal, {})(errand.payload);
  if (sealed) errand.payload = std::move(*sealed);
  return sealed && !errand.payload.empty();
}

void Disconnect(State& state) {
  MQTTAsync_disconnectOptions options = MQTTAsync_disconnectOptions_initializer;
  if (state.isVersion5()) options = MQTTAsync_disconnectOptions_initializer5;
  SetDisconnectCallbacks(state, options);
  {
    const std::lock_guard lock(state.mutex);
    // Reset before the call, because the callback may come before MQTTAsync_disconnect has
    // returned. The lock is given back as well, since mqtt_onDisconnect needs it.
    state.disconnected = false;
  }
  // Without a connection the library refuses, no callback comes, and there is nothing to wait for.
  if (MQTTAsync_disconnect(state.client, &options) != MQTTASYNC_SUCCESS) return;
  std::unique_lock lock(state.mutex);
  state.changed.wait_for(lock, 1s, [&] { return state.disconnected; });
}

void LeaveBroker(State& state) {
  // Clearing connected first makes mqtt_connlost return early, so the goodbye isn't counted as a
  // loss a second time.
  if (!state.connected.exchange(false)) return;
  Disconnect(state);
  RenewClient(state);  // on a blocked line the library would still wait to say goodbye
  ++state.losses;
  FailDeliveries(state);
  MQTT_NOTE(state, "commid=%d leaves the broker to the other unit\n", state.commid + 1);
}

// The courier. A publish for which the library has no room yet keeps its place in the line.
void RunErrands(State& state) {
  std::unique_lock lock(state.mutex);
  while (true) {
    if (!AwaitErrand(state, lock)) {
      if (state.stopping) return;
      // Cleared before the work and not after it, so that a new time set meanwhile, as by
      // CallBrokerLater, stays.
      state.callAt.reset();
      const bool rests = state.resting;
      lock.unlock();
      if (rests) {
        LeaveBroker(state);
      } else if (state.connected) {
        WatchBroker(state);
        AskForTopicsAgain(state);
      } else {
        CallBroker(state);
      }
      lock.lock();
      continue;
    }
    MqttErrand& errand = state.errands.front();  // others only append
    // The library's callbacks hold its lock and wait for this mutex. Calling the library with the
    // mutex held could leave both threads waiting for each other.
    lock.unlock();
    const int code = Sealed(errand) ? HandOver(state, errand) : MQTTASYNC_FAILURE;
    lock.lock();
    const bool leaves = state.stopping || state.resting;
    // The errand stays at the front, so the order of publishes is kept. Once the connection is
    // lost, or the client stops or rests, it is dropped below instead of being tried again.
    if (code == MqttClient::kNoRoom && state.connected && !leaves) {
      state.changed.wait_for(lock, 2ms);
      continue;
    }
    const MqttErrand done = std::move(state.errands.front());
    state.errands.pop_front();
    if (code == MQTTASYNC_SUCCESS || done.kind != MqttErrand::kPublish) continue;
    // The library didn't take this publish and won't call back for it, so the receipt is settled
    // here.
    if (done.receipt) *done.receipt = MqttDelivery::kFailed;
    // The end of a connection has its own line.
    if (!state.connected || leaves || code == MqttClient::kDisconnected) continue;
    // State::note takes the mutex itself.
    lock.unlock();
    MQTT_NOTE(state, "commid=%d Error from MQTTAsync_send:%s [datalen=%zu]\n", state.commid + 1,
              MqttClient::ErrorText(code), done.payload.size());
    lock.lock();
  }
}

// Why the library would refuse this publish, or a broker would end the connection for it.
int Objection(const State& state, const std::string& topic) {
  // Reads the line of errands, so the caller must hold the mutex.
  if (!state.connected) return MQTTASYNC_DISCONNECTED;
  if (!isStrUtf8(topic.c_str())) return MQTTASYNC_BAD_UTF8_STRING;
  // "#" and "+" are wildcards, which are allowed in subscriptions but not in the topic of a
  // publish.
  if (topic.empty() || topic.size() > kMaxPublishTopic || topic.find_first_of("#+") != topic.npos)
    return MQTTASYNC_FAILURE;
  if (state.opts.qos < 0 || state.opts.qos > 2) return MQTTASYNC_BAD_QOS;
  return state.errands.size() >= kMaxBuffered ? MQTTASYNC_MAX_BUFFERED_MESSAGES : MQTTASYNC_SUCCESS;
}

void WriteNotes(State& state) {
  std::unique_lock lock(state.mutex);
  if (state.notes.empty()) return;
  // The notes are taken out under the lock and written without it, so a slow log doesn't hold up
  // the library's threads. This happens when the owner calls connected() or take().
  const std::deque<MqttNote> notes = std::exchange(state.notes, {});
  lock.unlock();
  for (const MqttNote& note : notes)
    mylog1("pid-%05d tid-%05d - [%s, %s, %d] %s", ProcessId(), ThreadId(), "mqtt", note.function,
           note.line, note.text.c_str());
}
}  // namespace

int RenewClient(State& state) {
  MQTTAsync_createOptions options = MQTTAsync_createOptions_initializer;
  options.struct_version = 0;
  options.sendWhileDisconnected = 0;
  options.maxBufferedMessages = kMaxBuffered;
  if (state.isVersion5()) {
    options.struct_version = 1;  // the first that has a version to ask for
    options.MQTTVersion = MQTTVERSION_5;
  }
  MQTTAsync old = state.client;
  const int code = MQTTAsync_createWithOptions(&state.client, MqttAddress(state.opts).c_str(),
                                               state.opts.clientid.c_str(),
                                               MQTTCLIENT_PERSISTENCE_NONE, nullptr, &options);
  if (code != MQTTASYNC_SUCCESS) {
    // The old client is destroyed only after a new one exists, so a failure here leaves the state
    // with the client it had.
    state.client = old;
    return code;
  }
  RegisterCallbacks(state);
  if (old != nullptr) MQTTAsync_destroy(&old);
  return code;
}

std::unique_ptr<MqttClient> MqttClient::Create(int commid, const mqt_opts& opts,
                                               MqttTuning tuning) {
  auto state = std::make_unique<State>();
  state->commid = commid;
  state->opts = WithinLimits(opts);
  state->tuning = tuning;
  state->resting = opts.rests;
  // A client that rests gets no time, so its courier sleeps until rest(false) sets one.
  if (!opts.rests) state->callAt = std::chrono::steady_clock::now();
  if (opts.tracelevel > 0) {
    MQTTAsync_setTraceCallback(mqtt_trace_callback);
    MQTTAsync_setTraceLevel(static_cast<MQTTASYNC_TRACE_LEVELS>(std::min(opts.tracelevel, 7)));
  }

  if (const int code = RenewClient(*state); code != MQTTASYNC_SUCCESS) {
    MQTT_INFO("commid=%d Failed to create client, return code: %s\n", commid + 1, ErrorText(code));
    return nullptr;
  }
  MQTT_INFO("\ncommid=%d create client success\n", commid + 1);
  // Must be done before the courier starts, which reads the list without a lock.
  if (state->isVersion5()) AddPublishProperties(*state);

  // The courier inherits the mask, and so do the threads that it starts itself, such as those for
  // a look-up.
  const SignalsBlocked blocked;
  state->courier = std::thread(RunErrands, std::ref(*state));
  return std::unique_ptr<MqttClient>(new MqttClient(std::move(state)));
}

MqttClient::MqttClient(std::unique_ptr<State> state) : state_(std::move(state)) {}

MqttClient::~MqttClient() {
  {
    const std::lock_guard lock(state_->mutex);
    state_->stopping = true;
    state_->changed.notify_all();
  }
  // The order matters: the courier uses the client until it has ended, and the goodbye needs a
  // client that still exists. What is left in the ledger is failed last, when no callback can
  // settle it any more.
  state_->courier.join();
  Disconnect(*state_);
  MQTTProperties_free(&state_->properties);
  MQTTAsync_destroy(&state_->client);
  FailDeliveries(*state_);
}

int MqttClient::commid() const { return state_->commid; }
const mqt_opts& MqttClient::options() const { return state_->opts; }
unsigned MqttClient::losses() const { return state_->losses; }

// Writes the waiting notes as well, so an owner that calls neither this nor take() finds nothing
// of them in the log.
bool MqttClient::connected() {
  WriteNotes(*state_);
  return state_->connected;
}

void MqttClient::rest(bool rests) {
  const std::lock_guard lock(state_->mutex);
  // Repeating the present state changes nothing; otherwise each repeat would reset the pause and
  // start a call at once.
  if (std::exchange(state_->resting, rests) == rests) return;
  state_->callAt.reset();
  if (!rests) state_->callAt = std::chrono::steady_clock::now();
  state_->pause = 1s;
  state_->changed.notify_all();
}

// The result says whether the publish stands in line, not whether it has arrived; that is told by
// the receipt.
int MqttClient::publish(const std::string& topic, std::string_view payload, MqttReceipt* receipt,
                        MqttSeal seal) {
  MqttErrand errand{MqttErrand::kPublish, topic, state_->opts.qos};
  if (receipt != nullptr) {
    *receipt = errand.receipt = std::make_shared<std::atomic<MqttDelivery>>(MqttDelivery::kPending);
    // A socket takes what a line loses that has died without a goodbye. Only the broker knows.
    errand.qos = std::max(errand.qos, 1);
  }
  std::unique_lock lock(state_->mutex);
  const int code = Objection(*state_, topic);
  if (code == MQTTASYNC_SUCCESS) {
    errand.payload = payload;
    errand.seal = std::move(seal);
    state_->errands.push_back(std::move(errand));
    state_->changed.notify_all();
    return code;
  }
  lock.unlock();
  // The receipt is settled here too, so a caller that looks at nothing else doesn't wait for ever.
  if (errand.receipt) *errand.receipt = MqttDelivery::kFailed;
  // Ports may try fifty times a second, and the log lies on flash: one line an outage.
  if (state_->refusalTold.exchange(code) == code) return code;
  VLOG("commid=%d Error from MQTTAsync_send:%s [datalen=%zu]\n", state_->commid + 1,
       ErrorText(code), payload.size());
  return code;
}

int MqttClient::room() const {
  const std::lock_guard lock(state_->mutex);
  // Subscriptions stand in the same line and may take it past the limit, hence the min: 30 errands
  // leave room for 70, and 120 leave 0 instead of -20.
  return kMaxBuffered -
         static_cast<int>(std::min<std::size_t>(state_->errands.size(), kMaxBuffered));
}

void MqttClient::subscribe(const std::string& topic) {
  const std::lock_guard lock(state_->mutex);
  // The topic is kept even without a connection, as mqtt_onConnect asks for all of these. A new
  // topic is put in line even if that is full; a repeated one is not.
  const bool isNew = state_->laterTopics.insert(topic).second;
  if (!state_->connected || (!isNew && state_->errands.size() >= kMaxBuffered)) return;
  AskForTopic(*state_, topic, 0);
  state_->changed.notify_all();
}

void MqttClient::unsubscribe(const std::string& topic) {
  const std::lock_guard lock(state_->mutex);
  if (state_->laterTopics.erase(topic) == 0) return;
  // A topic that the options name as well stays subscribed.
  if (std::ranges::count(state_->opts.subTopic, topic) != 0) return;
  state_->notGranted.erase(topic);
  if (!state_->connected) return;
  state_->errands.push_back({MqttErrand::kUnsubscribe, topic, 0});
  state_->changed.notify_all();
}

std::optional<MqttMessage> MqttClient::take() {
  WriteNotes(*state_);
  const std::lock_guard lock(state_->mutex);
  if (state_->arrived.empty()) return std::nullopt;
  MqttMessage message = std::move(state_->arrived.front());
  state_->arrived.pop_front();
  state_->arrivedBytes -= SizeOf(message);
  return message;
}

const char* MqttClient::ErrorText(int code) {
  const char* text = MQTTAsync_strerror(code);
  return text != nullptr ? text : "unknown";
}

std::string MqttAddress(const pubsub_opts& opts) {
  if (!opts.connection.empty()) return opts.connection;
  // A connection string is passed on whole, but host and port together are cut to 99 characters.
  return (opts.host + ":" + opts.port).substr(0, kMaxAddress);
}
