#include "mqtt/pool.h"

#include <algorithm>
#include <csignal>
#include <future>
#include <optional>
#include <thread>
#include <vector>

#include "base/log.h"
#include "mqtt/offline.h"

namespace {
struct MQTT_VELOX {
  int commid;
  bool reback;
  std::unique_ptr<MqttClient> client;  // null under a stand-in
};

// Never destroyed: a process that ends abruptly doesn't wait for its brokers, and they send the
// wills.
std::vector<MQTT_VELOX>& mqt_clients = *new std::vector<MQTT_VELOX>;  // NOLINT(cert-err58-cpp)
// Not owned. Slots without a client dereference it unchecked, so it changes only while the pool is
// empty.
MqttStandIn* standIn;

// The pointer goes into the vector: creating another client may move the slots, so don't keep it
// beyond the call.
MQTT_VELOX* SlotOf(int commid) {
  const int index = get_client_index(commid);
  return index < 0 ? nullptr : &mqt_clients[static_cast<std::size_t>(index)];
}

bool IsConnected(const MQTT_VELOX& slot) {
  return slot.client ? slot.client->connected() : standIn->connected(slot.commid);
}

// Refused documents that are enciphered beside the loop before they are stored.
struct Sealing {
  int commid;
  std::string topic;
  std::future<std::optional<std::string>> payload;
};
std::vector<Sealing> sealings;

// Without `all` it never blocks: of three documents of which only the second is ready, that one is
// stored and two stay. With `all`, get() waits for each. A future gives its result once, so
// whatever is stored must leave the list.
void StoreSealed(bool all) {
  std::erase_if(sealings, [all](Sealing& one) {
    const bool ready = one.payload.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    if (!ready && !all) return false;
    save_offline_data(one.commid, one.payload.get().value_or(""), one.topic);
    return true;
  });
}

int mqtt_mypublish(const MQTT_VELOX& slot, const std::string& topic, std::string_view data,
                   MqttReceipt* receipt, const MqttSeal& seal = {}) {
  if (slot.client) return slot.client->publish(topic, data, receipt, seal);
  const int code = standIn->publish(slot.commid, topic, seal ? seal(data).value_or("") : data);
  // A refused message gets a receipt that has already failed, so the caller can read it without
  // looking at the code first.
  if (receipt != nullptr)
    *receipt = code == 0 ? standIn->receipt()
                         : std::make_shared<std::atomic<MqttDelivery>>(MqttDelivery::kFailed);
  return code;
}
}  // namespace

int mqtt_create_client(int commid, mqt_opts* opts) {
  if (std::ssize(mqt_clients) >= kMaxMqttClients) {
    VLOG("commid=%d no mqtt client: all %d are taken\n", commid + 1, kMaxMqttClients);
    return 1;
  }
  // Copied before the topic is examined: the `verbose` that a wildcard switches on below goes into
  // the caller's record, not to the client.
  const mqt_opts own = *opts;
  if (opts->reback) MakeOfflineFolder(commid);
  VLOG("commid=%d createmqtt client...clientid=%s\n", commid + 1, opts->clientid.c_str());
  if (opts->topic.find_first_of("#+") != std::string::npos) opts->verbose = 1;
  if (opts->verbose) VLOG("commid=%d mqtbroker URL is %s\n", commid + 1, MqttAddress(own).c_str());

  MQTT_VELOX slot{commid, own.reback != 0};
  if (standIn != nullptr) {
    standIn->created(commid, own);
  } else {
    slot.client = MqttClient::Create(commid, own);
    // No slot is left behind, so later calls for this owner find no client.
    if (!slot.client) return 1;
  }
  mqt_clients.push_back(std::move(slot));
  VLOG("comm=%d created mqtt client.now mqt_client_num=%zu\n", commid + 1, mqt_clients.size());
  return 1;
}

int get_client_index(int commid) {
  const auto found = std::ranges::find(mqt_clients, commid, &MQTT_VELOX::commid);
  return found == mqt_clients.end() ? -1 : static_cast<int>(found - mqt_clients.begin());
}

// Compare with 1: kNoMqttClient is -1 and would count as true in a bare condition.
int get_client_connect_status(int commid) {
  const MQTT_VELOX* slot = SlotOf(commid);
  return slot == nullptr ? kNoMqttClient : IsConnected(*slot);
}

void rest_client(int commid, bool rests) {
  const MQTT_VELOX* slot = SlotOf(commid);
  if (slot == nullptr) return;
  if (slot->client)
    slot->client->rest(rests);
  else
    standIn->rest(commid, rests);
}

int get_client_room(int commid) {
  const MQTT_VELOX* slot = SlotOf(commid);
  if (slot == nullptr) return 0;
  return slot->client ? slot->client->room() : standIn->room(commid);
}

int put_msg_to_mqtt_publish(int commid, const std::string& topic, std::string_view data,
                            MqttReceipt* receipt, const MqttSeal& seal) {
  const MQTT_VELOX* slot = SlotOf(commid);
  // An empty payload returns 0 even for an owner without a client, but its receipt says failed,
  // for nothing will ever be delivered.
  if (slot == nullptr || data.empty()) {
    if (receipt != nullptr)
      *receipt = std::make_shared<std::atomic<MqttDelivery>>(MqttDelivery::kFailed);
    return data.empty() ? 0 : kNoMqttClient;
  }
  StoreSealed(false);
  const int code = mqtt_mypublish(*slot, topic, data, receipt, seal);
  if (code == 0) return 0;
  // The thread gets its own copy of the data, as the view ends with the caller's buffer. The
  // launch policy matters: a deferred task never becomes ready, and StoreSealed(false) would pass
  // it over forever.
  if (slot->reback && seal)
    sealings.push_back({commid, topic, std::async(std::launch::async, seal, std::string(data))});
  else if (slot->reback)
    save_offline_data(commid, data, topic);
  return code;
}

std::optional<MqttMessage> get_mqtt_message_recived(int commid) {
  for (const MQTT_VELOX& slot : mqt_clients) {
    if (slot.commid != commid) continue;
    // An owner may have several clients, so an empty one doesn't end the search. The condition
    // tests for a message, not for its content.
    if (auto message = slot.client ? slot.client->take() : standIn->take(commid)) return message;
  }
  return std::nullopt;
}

void mqtt_mysubscribe(int commid, const std::string& topic) {
  const MQTT_VELOX* slot = SlotOf(commid);
  if (slot == nullptr) return;
  if (slot->client)
    slot->client->subscribe(topic);
  else
    standIn->subscribe(commid, topic);
}

void mqtt_myunsubscribe(int commid, const std::string& topic) {
  const MQTT_VELOX* slot = SlotOf(commid);
  if (slot == nullptr) return;
  if (slot->client)
    slot->client->unsubscribe(topic);
  else
    standIn->unsubscribe(commid, topic);
}

void mqtt_allport() {
  StoreSealed(false);
  for (const MQTT_VELOX& slot : mqt_clients) {
    if (!slot.reback || !IsConnected(slot)) continue;
    std::string topic;
    // This removes the file, so a message that is refused again must be stored anew, under the
    // time of that storing. It goes out without a seal: what had one was enciphered before it was
    // stored.
    const auto payload = check_if_mqtt_cache_data_exists(slot.commid, &topic);
    if (!payload) continue;
    VLOG("commid=%d send cached data:%s \n%s\n", slot.commid + 1, topic.c_str(), payload->c_str());
    if (mqtt_mypublish(slot, topic, *payload, nullptr) != 0)
      save_offline_data(slot.commid, *payload, topic);
  }
}

void mqtt_destroy() {
  // Storing comes first and trimming last, as the files written here may start another trimming.
  StoreSealed(true);
  mqt_clients.clear();
  FinishTrimming();
}

void mqtt_mysleep(int ms) { std::this_thread::sleep_for(std::chrono::milliseconds(ms)); }
void mqtt_cfinish(int) { std::signal(SIGINT, SIG_DFL); }
void mqttport_init_mutex() {}

void SetMqttStandIn(MqttStandIn* newOne) {
  mqtt_destroy();
  standIn = newOne;
}
