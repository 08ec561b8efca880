/*
 * Creates the MQTT client that a port's devices share, and carries its state over to the port.
 * mqtt_uaopc_init_connect() copies the options under the lock, does the slow file work and the
 * creation without it, and takes it again to store the client. From then on FollowConnection()
 * compares the client with what the port last knew and switches the device channels, and
 * TakeMessage() fetches one message a call, which is decrypted and parsed so that unreadable ones
 * show in the log.
 */
#include "drivers/cloud/mqtt_pubsub_uaopc/connection.h"

#include "base/lock.h"
#include "base/log.h"
#include "base/text/format.h"
#include "base/text/json.h"
#include "drivers/cloud/brokeritems.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/certificates.h"
#include "drivers/cloud/outline.h"

namespace uapubsub {
namespace {

constexpr int kConnectTimeout = 30;  // seconds

void SetChannels(Port& port, const char* who, bool ready) {
  port.connected = ready;
  for (Device& device : port.m_psDevices)
    if (SetChannel(device, ready)) LogChannel(who, port.commid + 1, device.index + 1, ready);
}

void uaopcprocess_message(const Port& port, std::string_view payload) {
  if (payload.size() > cloud::kMostMessageBytes) return;
  // The password comes from the client's options, where PrepareTls() has put it; port.opts still
  // holds the name of its file. The client can't be null here, as the message was taken from it.
  const auto text = port.cipher.decrypt(payload, port.client->options().keypass);
  if (!text)
    VLOG("uaopcprocess_message: commid = %d decode failure\n", port.commid + 1);
  else if (!cloud::HasTooManyEntries(*text) && !Json::Parse(*text))
    VLOG("uaopcprocess_message: Error before: %.1000s\n", Json::Unreadable(*text).c_str());
}

}  // namespace

void mqtt_uaopc_init_connect(Port& port, int deviceidx) {
  mqt_opts opts;
  {
    const VeloxLock lock;
    // `opening` is set just when there is no client yet. A second device that arrives meanwhile
    // returns at once, without waiting for the client.
    if (port.client || std::exchange(port.opening, true)) return;
    opts = port.opts;
    opts.rests = cloud::LeavesBroker(port.commid);
  }
  const std::string who = Format("mqtt_uaopc_init_connect[commid = %d, deviceidx = %d]",
                                 port.commid + 1, deviceidx + 1);
  const auto log = [&](const std::string& text) { VLOG("%s: %s\n", who.c_str(), text.c_str()); };
  log("url " + opts.host + ":" + opts.port);
  log(Format("qos:%d", opts.qos));
  log(Format("retained:%d", opts.retained));
  log(Format("MQTTVERSION%d", opts.MQTTVersion));
  if (opts.port.empty()) opts.port = "1883";
  log(MqttAddress(opts));
  if (opts.verbose) log("URL is " + MqttAddress(opts));
  // Works on the copy, so port.opts keeps the file names and a later attempt can read the files
  // again.
  PrepareTls(opts);

  log("start connecting ......");
  auto client =
      MqttClient::Create(port.commid, opts, {kConnectTimeout, port.enableServerCertAuth != 0});
  log(client ? "create client success" : "Failed to create client");
  if (client) log("connect finished, return code Success");
  const VeloxLock lock;
  // If creation failed, this stores null and `opening` falls back to false, so the next call tries
  // again. The count of losses starts anew with the client.
  port.client = std::move(client);
  port.losses = 0;
  port.opening = false;
}

void FollowConnection(Port& port) {
  if (port.client) port.client->rest(cloud::LeavesBroker(port.commid));
  const bool connected = port.client && port.client->connected();
  const unsigned losses = port.client ? port.client->losses() : port.losses;
  // The count shows a loss that was mended between two calls, when connected() is true both times.
  // If it goes from 3 to 4, this call closes the channels, and the next one, finding 4 again,
  // opens them.
  const bool lost = std::exchange(port.losses, losses) != losses;
  if (port.connected && (lost || !connected)) {
    VLOG("uaopcconnlost\n");
    SetChannels(port, "uaopcconnlost", false);
  } else if (connected && !port.connected) {
    SetChannels(port, "onUaopcConnect", true);
  }
}

// A device without a channel gives false, and so does a state that was set already, which keeps
// SetChannels() from logging it again.
bool SetChannel(Device& device, bool ready) {
  const UA_PubSubChannelState state = ready ? UA_PUBSUB_CHANNEL_RDY : UA_PUBSUB_CHANNEL_CLOSED;
  return device.channel && std::exchange(*device.channel, state) != state;
}

void LogChannel(const char* who, int port, int device, bool ready) {
  VLOG("%s[commid = %d, devidx = %d]: connection->channel->state = %d\n", who, port, device,
       ready ? UA_PUBSUB_CHANNEL_RDY : UA_PUBSUB_CHANNEL_CLOSED);
}

void TakeMessage(Port& port) {
  const std::optional<MqttMessage> message = port.client ? port.client->take() : std::nullopt;
  if (!message) return;
  const std::size_t size = message->payload.size();
  VLOG("uaopcmessageArrived: message->payloadlen = %zu topicName = %s\n", size,
       message->topic.c_str());
  VLOG("uaopcmessageArrived: message->payloadlen = %zu message->payload = %.1000s\n", size,
       message->payload.c_str());
  if (!message->properties.empty()) ConsolePrint("%s", message->properties.c_str());
  uaopcprocess_message(port, message->payload);
}

}  // namespace uapubsub
