#include "drivers/cloud/mqtt_pubsub/inbound.h"

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/line/sender.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"
#include "drivers/cloud/outline.h"

namespace pubsub {
namespace {

// Of a message that is too long: whoever asks names himself first.
constexpr std::size_t kHead = 4096;

// For the console, which is slow. One of the commands carries the password of a server.
std::string Shown(const std::string& text, std::size_t from = 0) {
  constexpr std::size_t kMostShown = 1000;
  return Contains(text, "password") ? "***" : text.substr(from, kMostShown);
}

std::optional<std::string> Decrypted(const Port& port, const std::string& payload) {
  auto text = port.cipher.decrypt(payload, port.opts.keypass);
  if (!text) {
    ConsolePrint("process_message: commid = %d decode failure\n", port.commid + 1);
    return text;
  }
  const int type = port.cipher.aes_type;
  if ((type == cloud::kAesEcb || type == cloud::kAesCbc) && !port.cipher.aes_key.empty())
    ConsolePrint("outLen=%zu aes_decode_out:%s\n", text->size(), Shown(*text).c_str());
  if (type == cloud::kSm2 || type == cloud::kSm4)
    ConsolePrint("test check:deccode_out[%zu]:%s\n", text->size(), Shown(*text).c_str());
  text->resize(std::min(text->find('\0'), text->size()));
  return text;
}

}  // namespace

void process_message(Port& port, const MqttMessage& message) {
  if (message.payload.empty()) return;
  const bool tooLong = message.payload.size() > cloud::kMostMessageBytes;
  auto text = Decrypted(port, tooLong ? message.payload.substr(0, kHead) : message.payload);
  if (!text && !tooLong) return;
  if (!text) text.emplace();  // a cipher that can't be cut
  const bool refused = tooLong || cloud::HasTooManyEntries(*text);
  const Json json = refused ? cloud::OutlineOf(*text) : Json::Parse(*text);
  const std::chrono::duration<double> waited = std::chrono::steady_clock::now() - message.arrived;
  Orders orders(port, waited.count() > kit::kLongestWait);
  if (refused) {
    LogRefusal(port, message.topic);
  } else if (!json) {
    orders.refuse(message.topic, "it is no JSON");
    return ConsolePrint("Error before: %s\n",
                        Shown(*text, text->size() - Json::Unreadable(*text).size()).c_str());
  }

  const NamesAtHand names;
  const Inbound inbound{message.topic, *text, json, orders};
  for (Device& device : port.m_psDevices) {
    const MQTTDEVTYPE* flavour = device.flavour;
    if (flavour == nullptr) return;
    const Handler* handler = refused ? flavour->refusal : flavour->message;
    if (!device.subscribes() || handler == nullptr) continue;
    if (!message.retained || (flavour->harmless != nullptr && flavour->harmless(inbound)))
      handler(port, device, inbound);
    else
      VLOG("port %d: the retained message on %s is ignored\n", port.commid + 1,
           message.topic.c_str());
    if (flavour->wholePort) return;
    orders.nextDevice();
  }
}

bool Inbound::cameBy(std::string_view subscription) const {
  subscription = subscription.substr(0, mqt_opts::kMaxTopicLength);
  return Covers(subscription, topic) && (topic == subscription || !topic.ends_with("/ret"));
}

void Inbound::showFormatError() const {
  if (std::exchange(formatErrorShown, true)) return;
  ConsolePrint("process_message: dataformat error: %s\n", Shown(text).c_str());
  orders.refuse(topic, "it lacks a member, or a number for its value");
}

void LogRefusal(Port& port, const std::string& topic) {
  constexpr std::size_t kMostTopics = 100;
  constexpr double kQuietSeconds = 3600;
  if (port.refusedAt.size() > kMostTopics) port.refusedAt.clear();
  if (TakePeriod(TimeEx2(), port.refusedAt[topic], kQuietSeconds))
    VLOG("port %d: a message on %.255s is refused: it has more than 1 MB or 1000 entries\n",
         port.commid + 1, topic.c_str());
}

std::string resp_process_result(const Port& port, int code, const char* content) {
  return Json::Object().add("dev", port.m_szWgSn).add("flag", code).add("msg", content).compact();
}

std::string resp_not_found(const Port& port, int cId) {
  return Json::Object().add("cmdId", cId).add("gwSn", port.m_szWgSn).add("flag", 0).compact();
}

void ReplyResult(const Port& port, const Inbound& message, bool done) {
  mypublish(port, message.topic + "/ret",
            resp_process_result(port, done ? 1 : 0, done ? "success" : "failed"));
}

bool HasPeerPort(const Port& port) {
  if (port.m_iPeerPortNo >= 0) return true;
  ConsolePrint("process_message: commid = %d is not config peercommid\n", port.commid + 1);
  return false;
}

}  // namespace pubsub
