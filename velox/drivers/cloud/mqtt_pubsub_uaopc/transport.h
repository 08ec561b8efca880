// A device's channel: what its writers send goes to the topic for its kind, through the port's
// cipher and the port's client. It belongs to the device's worker, which holds no lock when it
// calls.
#pragma once

#include <deque>

#include "drivers/cloud/mqtt_pubsub_uaopc/port.h"
#include "stacks/opcua/pubsub/publisher.h"

namespace uapubsub {

std::string TopicOf(std::string_view prefix, std::string_view queueName, UA_DataSetMessageType);
// `qos` stays as it is for a guarantee that isn't specified.
void UA_uaQos_toMqttQos(ua::pubsub::Guarantee uaQos, BYTE& qos);

class MqttChannel : public ua::pubsub::Channel {
 public:
  MqttChannel(Port& port, Device& device);  // the port's first one starts its connection
  ~MqttChannel() override { close(); }
  void close();  // its last one ends it

  std::optional<unsigned> session() override;
  ua::Status send(const ua::pubsub::Connection& connection,
                  const ua::pubsub::BrokerTransport& settings, std::string_view message) override;
  // The channel only publishes: a reader is accepted and gets nothing.
  ua::Status regist(const ua::pubsub::BrokerTransport* settings) const;
  ua::Status unregist(const ua::pubsub::BrokerTransport* settings) const;

  // Delivered, once, when every chunk of a file has left; failed, once, when one hasn't.
  MqttDelivery takeFileDelivery();
  unsigned fileSession() const { return fileSession_; }  // the connection that had its last chunk

 private:
  bool ready() const;
  std::optional<ua::Status> fateOfEvents();
  int uaopcpublish(const std::string& topic, std::string_view data, MqttReceipt* receipt);

  Port& port_;
  Device& device_;
  ua::pubsub::Cycle creation_;  // of a client that the library refused
  std::optional<unsigned> session_;
  double connected_ = 0;            // since then, while it waits for its turn there
  int passedOver_ = 0;              // connections that have ended before
  std::string states_;              // of its digital points, as of then
  std::deque<MqttReceipt> chunks_;  // of a file, as far as they are under way
  bool lastChunk_ = false;
  unsigned fileSession_ = 0;
  struct {
    MqttReceipt receipt;
    unsigned losses = 0;  // before it left
    double left = 0;      // the first time
    int tries = 1;
  } events_;  // their last frame, until its fate is known
};

}  // namespace uapubsub
