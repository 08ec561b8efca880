// The MQTT client without a gateway around it, for mqttclient_test.py. Its options are those of the
// command line. It answers each line of its input with one that begins with "= ":
//
//     state                 connected, and the losses so far
//     publish TOPIC TEXT    the result
//     receipt               of the last publish
//     send TOPIC TEXT       the same without a receipt
//     subscribe TOPIC
//     rest 1, rest 0        into reserve, and back
//     take                  topic, retain flag, payload in hex, properties; or "none"
//     neighbour HOST        a second client, of another broker
#include <algorithm>
#include <array>
#include <cstdio>
#include <iostream>

#include "base/lock.h"
#include "mqtt/client.h"
#include "mqtt/commandline.h"

namespace {
std::string Shown(const std::optional<MqttMessage>& message) {
  if (!message) return "none";
  std::string text = message->topic + (message->retained ? " 1 " : " 0 ");
  for (const char byte : message->payload)
    text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
  text += " " + message->properties;
  std::ranges::replace(text, '\n', ';');
  return text;
}
}  // namespace

int main(int argc, char** argv) {
  std::ios::sync_with_stdio(false);  // else a document of 1 MB takes long to read
  InitVeloxMutex();
  const VeloxLock held;  // all the time: a callback that wanted it would never return
  mqt_opts opts{{.publisher = 1, .host = "127.0.0.1", .port = "1883", .keepalive = 20}};
  opts.clientid = "probe";
  if (getopts(argc, argv, &opts) != 0) return 2;
  opts.subTopic = {opts.topic};
  const auto client = MqttClient::Create(0, opts);
  if (!client) return 3;

  std::unique_ptr<MqttClient> neighbour;
  MqttReceipt receipt;
  for (std::string order, word, text; std::cin >> order;) {
    std::string answer;
    if (order == "state") {
      answer = std::to_string(client->connected()) + " " + std::to_string(client->losses());
    } else if (order == "publish" && std::cin >> word >> text) {
      answer = std::to_string(client->publish(word, text, &receipt));
    } else if (order == "send" && std::cin >> word >> text) {
      answer = std::to_string(client->publish(word, text));
    } else if (order == "receipt") {
      answer = std::array{"pending", "delivered", "failed"}[static_cast<int>(receipt->load())];
    } else if (order == "subscribe" && std::cin >> word) {
      client->subscribe(word);
    } else if (order == "rest" && std::cin >> word) {
      client->rest(word == "1");
    } else if (order == "take") {
      answer = Shown(client->take());
    } else if (order == "neighbour" && std::cin >> opts.host) {
      neighbour = MqttClient::Create(1, opts);
    }
    std::printf("= %s\n", answer.c_str());
    std::fflush(stdout);
  }
}
