// How the courier calls the broker. A name is looked up here, in a thread that can be left behind:
// a look-up takes up to half a minute, and nobody can end it.
#include <netdb.h>

#include <algorithm>
#include <cstdio>
#include <future>
#include <memory>
#include <optional>

#include "base/log.h"
#include "mqtt/clientstate.h"
#include "mqtt/console.h"

using State = MqttClient::State;
using namespace std::chrono_literals;

namespace {
constexpr std::chrono::seconds kLongestPause{60};
constexpr unsigned kLargestPacket = 4 << 20;  // no driver takes a document of more than 1 MB

const char* OrNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

// As a number, the way the library chooses it: an IPv4 address if there is one. Empty: none.
std::string AddressOf(const std::string& host) {
  addrinfo hints{.ai_socktype = SOCK_STREAM}, *found = nullptr;
  if (::getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0 || found == nullptr) return {};
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> all(found, ::freeaddrinfo);
  const addrinfo* best = found;
  for (const addrinfo* next = found; next != nullptr; next = next->ai_next)
    if (next->ai_family == AF_INET && best->ai_family != AF_INET) best = next;
  char text[NI_MAXHOST] = {};
  if (::getnameinfo(best->ai_addr, best->ai_addrlen, text, sizeof text, nullptr, 0,
                    NI_NUMERICHOST) != 0)
    return {};
  return best->ai_family == AF_INET ? text : "[" + std::string(text) + "]";
}

// Empty, too, when the client ends meanwhile.
std::string LookUp(State& state, const std::string& host) {
  std::promise<std::string> promise;
  std::future<std::string> address = promise.get_future();
  std::thread([host, promise = std::move(promise)]() mutable {
    promise.set_value(AddressOf(host));
  }).detach();
  while (address.wait_for(50ms) != std::future_status::ready) {
    const std::lock_guard lock(state.mutex);
    if (state.stopping) return {};
  }
  return address.get();
}

// What the library is to call: the address in place of the name, but for TLS and WebSockets, which
// tell the name to the broker. Nothing when nobody knows the name.
std::optional<std::string> Callable(State& state, const std::string& address) {
  const std::size_t scheme = address.find("://");
  const std::size_t start = scheme == address.npos ? 0 : scheme + 3;
  const std::size_t end = std::min(address.find_first_of(":/", start), address.size());
  if (end == start || address[start] == '[') return address;
  const std::string number = LookUp(state, address.substr(start, end - start));
  if (number.empty()) return std::nullopt;
  const std::string_view kind = std::string_view(address).substr(0, start);
  const bool plain = kind.empty() || kind == "tcp://" || kind == "mqtt://";
  return plain ? address.substr(0, start) + number + address.substr(end) : address;
}

MQTTAsync_SSLOptions TlsOptions(const mqt_opts& opts, MqttTuning tuning) {
  MQTTAsync_SSLOptions tls = MQTTAsync_SSLOptions_initializer;
  tls.enableServerCertAuth = tuning.serverCertAuth;
  tls.verify = opts.insecure == 0;
  tls.CApath = OrNull(opts.capath);
  tls.keyStore = OrNull(opts.cert);
  tls.trustStore = OrNull(opts.cafile);
  tls.privateKey = OrNull(opts.key);
  tls.privateKeyPassword = OrNull(opts.keypass);
  tls.enabledCipherSuites = OrNull(opts.ciphers);
  return tls;
}

// The library reads whatever comes into memory, and a broker hands out what it has kept at every
// connect. Only one of MQTT 5 can be told to spare the gateway what is too large. The library
// doesn't say when it is done with this list, so that stays.
MQTTProperties* ConnectProperties() {
  static MQTTProperties properties = [] {
    MQTTProperties made = MQTTProperties_initializer;
    MQTTProperty largest{};
    largest.identifier = MQTTPROPERTY_CODE_MAXIMUM_PACKET_SIZE;
    largest.value.integer4 = kLargestPacket;
    MQTTProperties_add(&made, &largest);
    return made;
  }();
  return &properties;
}

// Each call has a new client of the library. The old one would still send what was meant for the
// last connection, even a goodbye. And it gives up a call by the time of day: when that is set
// back, it waits for as long.
void BeginCall(State& state) {
  RenewClient(state);
  state.answer = nullptr;
  state.thrownAway = 0;
  const std::lock_guard lock(state.mutex);
  state.tlsFault.clear();
  state.callAt = std::chrono::steady_clock::now() +
                 2 * std::chrono::seconds(state.tuning.connectTimeout) + 10s;
}

void StartConnecting(State& state, const std::string& address) {
  const mqt_opts& opts = state.opts;
  const MqttTuning tuning = state.tuning;
  MQTTAsync_connectOptions options = MQTTAsync_connectOptions_initializer;
  if (state.isVersion5()) {
    options = MQTTAsync_connectOptions_initializer5;
    options.connectProperties = ConnectProperties();
  }
  options.keepAliveInterval = opts.keepalive;
  options.username = OrNull(opts.username);
  options.password = OrNull(opts.password);
  options.connectTimeout = tuning.connectTimeout;
  char* const uri = const_cast<char*>(address.c_str());  // the library copies it
  options.serverURIs = &uri;
  options.serverURIcount = 1;
  options.MQTTVersion = std::min(opts.MQTTVersion, MQTTVERSION_5);
  SetConnectCallbacks(state, options);
  BeginCall(state);

  MQTTAsync_willOptions will = MQTTAsync_willOptions_initializer;
  will.topicName = opts.will_topic.c_str();
  will.message = opts.will_payload.c_str();
  will.retained = opts.will_retain;
  will.qos = opts.will_qos;
  if (!opts.will_topic.empty()) options.will = &will;

  MQTTAsync_SSLOptions tls = TlsOptions(opts, tuning);
  tls.ssl_error_cb = KeepTlsFault;
  tls.ssl_error_context = &state;
  if (opts.connection.starts_with("ssl://") || opts.connection.starts_with("wss://"))
    options.ssl = &tls;

  const int code = MQTTAsync_connect(state.client, &options);
  if (code == MQTTASYNC_SUCCESS) return;
  const char* reason = MqttClient::ErrorText(code);
  if (!opts.quiet) std::fprintf(stderr, "Failed to start connect, return code %s\n", reason);
  MQTT_INFO("Failed to start connect, return code %s\n", reason);
  CallBrokerLater(state);
}

}  // namespace

void CallBroker(State& state) {
  if (const auto address = Callable(state, MqttAddress(state.opts)))
    return StartConnecting(state, *address);
  CallHasFailed(state, "no such host");
}

void CallBrokerLater(State& state) {
  const std::lock_guard lock(state.mutex);
  if (state.resting) return;
  state.callAt = std::chrono::steady_clock::now() + state.pause;
  state.pause = std::min(2 * state.pause, kLongestPause);
  state.changed.notify_all();
}
