// What describes one MQTT client: its broker, its identity, its will and its certificates.
// An empty text means "none". The record is a value: a client keeps a copy of its own.
#pragma once

#include <string>
#include <vector>

// What a client needs that subscribes to nothing and keeps no offline copies.
struct pubsub_opts {
  int publisher = 0;   // a device's role: 0 subscribes, 1 publishes, 2 does both
  int quiet = 0;       // no reports of failed connects' starts and subscriptions
  int verbose = 0;     // the broker's address, arrivals and the results of publishes are shown
  int tracelevel = 0;  // of the library: 0 none, 1 maximum, 3 minimum, 4 protocol, 5 error
  // Of the command line only.
  std::string delimiter;
  int maxdatalen = 0;
  std::string message;
  std::string filename;
  int stdin_lines = 0;
  int stdlin_complete = 0;
  int null_message = 0;

  int MQTTVersion = 0;  // 3 is 3.1, 4 is 3.1.1, 5 is 5; 0 tries 3.1.1 and then 3.1
  std::string topic;
  std::string clientid;
  int qos = 0;       // of every publish, and of the subscriptions in subTopic
  int retained = 0;  // of every publish
  std::string username;
  std::string password;
  std::string host;
  std::string port;
  std::string connection;  // replaces host and port; "ssl://" and "wss://" bring TLS
  int keepalive = 0;       // seconds

  std::string will_topic;
  std::string will_payload;
  int will_qos = 0;
  int will_retain = 0;

  int insecure = 0;    // the host name in the broker's certificate isn't checked
  std::string capath;  // folder of trusted certificates
  std::string cert;
  std::string cafile;
  std::string key;
  std::string keypass;
  std::string ciphers;

  // MQTT 5, on every publish.
  int message_expiry = 0;  // seconds; 0 is never
  struct {
    std::string name;
    std::string value;
  } user_property;
};

struct mqt_opts : pubsub_opts {
  static constexpr std::size_t kMaxTopics = 5;
  static constexpr std::size_t kMaxTopicLength = 255;
  std::vector<std::string> subTopic;  // subscribed at every connect; a client cuts it to the limits
  int reback = 0;                     // the pool stores a refused publish in the offline folder
  bool rests = false;                 // it begins without its broker, see MqttClient::rest()
};

// The address of the cloud broker where a configuration names none, and the password that the
// user "scada" has there. Both are settings of the gateway.
std::string DefaultBrokerHost();
std::string DefaultBrokerPassword();

// The defaults that every configuration reader starts from. What only a mqt_opts has stays.
int getopts_velox(pubsub_opts* opts);
