// What a port does with a message from its broker: it is decrypted, parsed, and offered to each
// subscribing device, whose flavour says what it means.
#pragma once

#include <string>
#include <vector>

#include "base/text/json.h"
#include "drivers/cloud/mqtt_pubsub/orders.h"
#include "drivers/cloud/mqtt_pubsub/port.h"
#include "mqtt/client.h"

namespace pubsub {

struct Inbound {
  const std::string& topic;
  const std::string& text;  // decrypted
  JsonView json;
  Orders& orders;

  // The elements of an array; any other document is its own one entry.
  std::vector<JsonView> entries() const {
    return json.isArray() ? json.items() : std::vector{json};
  }
  // False for the port's own answers, too, which a subscription with a wildcard brings back:
  // whoever answered those would never end.
  bool cameBy(std::string_view subscription) const;
  void showFormatError() const;  // once, however many entries have one

  mutable bool formatErrorShown = false;
};

void process_message(Port& port, const MqttMessage& message);

// That a message on `topic` was too large; once an hour, as a port that listens on the topic that
// it publishes on gets its own large documents back.
void LogRefusal(Port& port, const std::string& topic);

// Replies that several flavours have.
std::string resp_process_result(const Port& port, int code, const char* content);
std::string resp_not_found(const Port& port, int cId);
// The first of them, on the message's topic with "/ret" behind it.
void ReplyResult(const Port& port, const Inbound& message, bool done);

// False, with a line on the console, for a port that has no peer port for its commands.
bool HasPeerPort(const Port& port);

}  // namespace pubsub
