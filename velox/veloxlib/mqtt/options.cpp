// The defaults of a client's options, and the two settings among them.
#include "mqtt/options.h"

#include <fstream>

#include "base/paths.h"

namespace {
// Reserved for documentation: a gateway without the setting calls nobody.
constexpr char kNoBroker[] = "203.0.113.1";

std::string FirstLine(const char* path) {
  std::string line;
  std::ifstream file(FilePath(path));
  std::getline(file, line);
  if (line.ends_with('\r')) line.pop_back();
  return line;
}
}  // namespace

std::string DefaultBrokerHost() {
  const std::string host = FirstLine(paths::kBrokerAddress);
  return host.empty() ? kNoBroker : host;
}

std::string DefaultBrokerPassword() { return FirstLine(paths::kBrokerPassword); }

int getopts_velox(pubsub_opts* opts) {
  *opts = {.quiet = 1,
           .verbose = 1,
           .tracelevel = 5,
           .delimiter = "\n",
           .maxdatalen = 100,
           .message = "May the force with you",
           .MQTTVersion = 3,
           .topic = "amber/qm7310c",
           .clientid = "qm7310c-web-fonfig",
           .username = "scada",
           .password = DefaultBrokerPassword(),
           .host = DefaultBrokerHost(),
           .port = "1883",
           .keepalive = 60,
           .will_retain = 1,
           .insecure = 1};
  return 0;
}
