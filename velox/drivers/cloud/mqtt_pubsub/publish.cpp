#include "drivers/cloud/mqtt_pubsub/publish.h"

#include "base/log.h"
#include "mqtt/pool.h"
#include "records/state.h"

namespace pubsub {

bool mypublish(const Port& port, const std::string& topic, std::string_view data,
               MqttReceipt* receipt) {
  if (!IsSendDatatoPort(port.commid)) return false;
  // This one takes a tenth of a second for a large document. One byte shows whether the key is
  // good.
  const bool slow = port.cipher.aes_type == cloud::kRsaPrivate;
  const auto payload = port.cipher.encrypt(slow ? data.substr(0, 1) : data);
  if (!payload || payload->empty() || topic.empty()) return false;
  if (slow)
    return put_msg_to_mqtt_publish(port.commid, topic, data, receipt,
                                   [cipher = port.cipher](std::string_view plain) {
                                     return cipher.encrypt(plain);
                                   }) == 0;
  if (port.cipher.aes_type == cloud::kAesEcb && !port.cipher.aes_key.empty())
    ConsolePrint("final_length - %zu the result:%.64s\r\n", payload->size(), payload->c_str());
  return put_msg_to_mqtt_publish(port.commid, topic, *payload, receipt) == 0;
}

bool Publish(const Port& port, const std::string& topic, std::string_view document,
             MqttReceipt* receipt) {
  // Without a broker, readings go into the offline folder.
  const bool held = receipt == nullptr && port.connected && port.outbox.holds(topic);
  return !document.empty() && !held &&
         mypublish(port, topic.substr(0, mqt_opts::kMaxTopicLength), document, receipt);
}

}  // namespace pubsub
