#include "drivers/cloud/mqtt_pubsub_uaopc/transport.h"

#include <algorithm>

#include "base/lock.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/connection.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/fields.h"

namespace uapubsub {
namespace {

using ua::pubsub::BrokerTransport;

// In UTF-8, where a Chinese character has half as many bytes again as in the configuration.
constexpr std::size_t kLongestTopic = 214, kLongestWithSuffix = 187;
constexpr double kCreationRetry = 5000;  // milliseconds
// So few that the values and events of all devices pass between a file's chunks.
constexpr std::size_t kChunksUnderWay = 4;
// Some brokers throw away what comes too fast, and never answer. But the client takes more than two
// and a half keep-alives to notice a dead link.
constexpr double kAnswerTime = 60000, kKeepAlives = 3;  // milliseconds
constexpr double kShortestPause = 1000;                 // before events leave again

constexpr ua::Status kBadArgumentsMissing = 0x80760000, kBadNotImplemented = 0x80400000;

// Data or meta; time series, events or files. By UA_DataSetMessageType.
constexpr const char* kSuffixes[] = {"d/t", "d/t", "d/f", "d/f", "d/e", "d/e",
                                     "d/f", "d/f", "m/t", "m/e", "m/f"};

}  // namespace

std::string TopicOf(std::string_view prefix, std::string_view queueName,
                    UA_DataSetMessageType type) {
  std::string topic = std::string(prefix).append(queueName).substr(0, kLongestTopic);
  if (topic.size() <= kLongestWithSuffix) topic.append("/o/opcua/v3/u/").append(kSuffixes[type]);
  return topic;
}

void UA_uaQos_toMqttQos(ua::pubsub::Guarantee uaQos, BYTE& qos) {
  using enum ua::pubsub::Guarantee;
  if (uaQos == kBestEffort || uaQos == kAtMostOnce) qos = 0;
  if (uaQos == kAtLeastOnce) qos = 1;
  if (uaQos == kExactlyOnce) qos = 2;
}

MqttChannel::MqttChannel(Port& port, Device& device)
    : port_(port), device_(device), creation_{kCreationRetry} {
  VLOG("TransportLayerMQTT_addChannel: PubSub MQTT channel requested.\n");
  {
    const VeloxLock lock;
    device.channel = UA_PUBSUB_CHANNEL_CLOSED;
  }
  if (creation_.due(ua::Milliseconds())) mqtt_uaopc_init_connect(port, device.index);
  VLOG("UA_PubSubChannelMQTT_open[commid = %d, devidx = %d]: newChannel->state = %d\n",
       port.commid + 1, device.index + 1, UA_PUBSUB_CHANNEL_CLOSED);
}

void MqttChannel::close() {
  std::unique_ptr<MqttClient> last;  // its goodbye may take a second: after the lock has gone
  const VeloxLock lock;
  if (!device_.channel) return;
  if (ready()) UA_Log_Stdout(ua::LogLevel::kInfo, "server", "PubSub MQTT: Closing PubSubChannel.");
  device_.channel.reset();
  if (std::ranges::any_of(port_.m_psDevices, [](const Device& one) { return !!one.channel; }))
    return;
  last = std::move(port_.client);
  port_.connected = false;
}

bool MqttChannel::ready() const {
  const VeloxLock lock;
  return device_.channel == UA_PUBSUB_CHANNEL_RDY;
}

// On a new connection each device describes itself and tells all that it has. One after the other
// they begin there, and all their cycles with them. Who has a trip to tell goes before the others,
// first of all one of just now: behind a long outage all have something to tell. So does whoever
// had no turn before: on a line that drops again and again the others would always be first.
std::optional<unsigned> MqttChannel::session() {
  if (creation_.due(ua::Milliseconds())) mqtt_uaopc_init_connect(port_, device_.index);
  const VeloxLock lock;
  FollowConnection(port_);
  const double now = TimeEx2(), cycle = device_.publish_key_cycle;
  if (!port_.connected) {
    passedOver_ += connected_ != 0;
    connected_ = 0;
    session_.reset();
  } else if (session_ != port_.losses) {
    const std::string states = StatesOf(port_, device_);
    if (connected_ == 0) {
      connected_ = now;
      states_ = states;
    }
    const int places = std::min(2, passedOver_ + HasNews(port_, device_) + (states != states_));
    const double ahead = places * port_.turns.apart;
    if (!port_.turns.lets(now + ahead, now - connected_, cycle)) return std::nullopt;
    port_.turns.begun(now, cycle / static_cast<double>(port_.m_psDevices.size()));
    session_ = port_.losses;
    connected_ = 0;
    passedOver_ = 0;
  }
  return session_;
}

// With the port's QoS and retain flag, whatever a device's line or a writer asks for.
int MqttChannel::uaopcpublish(const std::string& topic, std::string_view data,
                              MqttReceipt* receipt) {
  const std::optional<std::string> payload = port_.cipher.encrypt(data);
  if (!payload) {
    VLOG("uaopcpublish: commid = %d encode failure, nothing is sent\n", port_.commid + 1);
    return -1;
  }
  const VeloxLock lock;
  const int code =
      port_.client ? port_.client->publish(topic, *payload, receipt) : MqttClient::kDisconnected;
  if (code == 0 && port_.cipher.aes_type == cloud::kAesEcb && !port_.cipher.aes_key.empty())
    VLOG("final_length - %zu the result:%.64s\r\n", payload->size(), payload->c_str());
  return code;
}

// A mobile link may die without a goodbye, and takes along what leaves until that is noticed. So a
// frame of events is taken when the broker has it: until then no event overwrites them, and the
// next connection begins with them. Nothing: it has yet to leave.
std::optional<ua::Status> MqttChannel::fateOfEvents() {
  const VeloxLock lock;
  const unsigned losses = port_.client ? port_.client->losses() : 0;
  const MqttReceipt receipt = std::exchange(events_.receipt, nullptr);
  if (!receipt || losses != events_.losses) {
    events_ = {.losses = losses, .left = ua::Milliseconds()};
    return std::nullopt;
  }
  const double keepAlive = std::max(1000.0 * port_.opts.keepalive, kShortestPause);
  const double waited = ua::Milliseconds() - events_.left;
  if (*receipt == MqttDelivery::kDelivered ||
      waited > std::max(kAnswerTime, kKeepAlives * keepAlive))
    return ua::kGood;
  // Thrown away, or refused. What the end of a connection takes along fails just before that is
  // counted as a loss.
  if (*receipt == MqttDelivery::kFailed && waited > events_.tries * keepAlive) {
    ++events_.tries;
    return std::nullopt;
  }
  events_.receipt = receipt;
  return ua::kBadResourceUnavailable;
}

ua::Status MqttChannel::send(const ua::pubsub::Connection& connection,
                             const BrokerTransport& settings, std::string_view message) {
  const UA_DataSetMessageType type = connection.dataSetMessageType;
  const bool file = type == UA_DATASETMESSAGE_FILE_DATAKEYFRAME;
  const bool events = type == UA_DATASETMESSAGE_EVENT_DATAKEYFRAME ||
                      type == UA_DATASETMESSAGE_EVENT_DATADELTAFRAME;
  if (file && chunks_.size() >= kChunksUnderWay) return ua::kBadResourceUnavailable;
  if (events && connection.chunkFinishFlag)
    if (const std::optional<ua::Status> fate = fateOfEvents()) return *fate;
  {
    const VeloxLock lock;
    if (SetChannel(device_, port_.connected))
      LogChannel("UA_PubSubChannelMQTT_send", port_.commid + 1, device_.index + 1, port_.connected);
  }
  MqttReceipt receipt;
  const int code = uaopcpublish(TopicOf(port_.topicnameprefix, settings.queueName, type), message,
                                file || events ? &receipt : nullptr);
  if (code == MqttClient::kNoRoom) return ua::kBadResourceUnavailable;
  if (code != 0) {
    UA_Log_Stdout(ua::LogLevel::kError, "server", "PubSub MQTT: Publish failed");
    VLOG("UA_PubSubChannelMQTT_send: PubSub MQTT: Publish failed.\n");
    return ua::kBadConnectionRejected;
  }
  if (file) {
    const VeloxLock lock;
    fileSession_ = port_.losses;
    chunks_.push_back(receipt);
    lastChunk_ = connection.chunkFinishFlag;
  }
  if (!events || !connection.chunkFinishFlag) return ua::kGood;
  events_.receipt = receipt;
  return ua::kBadResourceUnavailable;
}

MqttDelivery MqttChannel::takeFileDelivery() {
  for (; !chunks_.empty(); chunks_.pop_front()) {
    const MqttDelivery delivery = *chunks_.front();
    if (delivery == MqttDelivery::kDelivered) continue;
    if (delivery == MqttDelivery::kFailed) {
      chunks_.clear();
      lastChunk_ = false;
    }
    return delivery;
  }
  return std::exchange(lastChunk_, false) ? MqttDelivery::kDelivered : MqttDelivery::kPending;
}

ua::Status MqttChannel::regist(const BrokerTransport* settings) const {
  if (!ready()) {
    UA_Log_Stdout(ua::LogLevel::kError, "server", "PubSub MQTT regist failed. Channel closed.");
    return ua::kBadConnectionClosed;
  }
  if (settings == nullptr) return kBadArgumentsMissing;
  VLOG("UA_PubSubChannelMQTT_regist: PubSub MQTT register\n");
  return settings->queueName.empty() ? ua::kBadInvalidArgument : ua::kGood;
}

ua::Status MqttChannel::unregist(const BrokerTransport* settings) const {
  if (!ready()) {
    VLOG("UA_PubSubChannelMQTT_unregist: PubSub MQTT unregister failed. Channel closed.\n");
    return ua::kBadConnectionClosed;
  }
  VLOG("UA_PubSubChannelMQTT_unregist: PubSub MQTT unregister\n");
  return settings == nullptr ? kBadArgumentsMissing : kBadNotImplemented;
}

}  // namespace uapubsub
