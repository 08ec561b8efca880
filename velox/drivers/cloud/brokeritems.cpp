#include "drivers/cloud/brokeritems.h"

#include <algorithm>

#include "base/text/charset.h"

namespace cloud {
namespace {

constexpr int kKeepAlive = 20;  // seconds

void Take(const kit::Item& item, std::string& option, std::string_view whenEmpty = {}) {
  if (item) option = item.empty() ? std::string(whenEmpty) : ToUtf8(item.text);
}

void Take(const kit::Item& item, int& option, int whenEmpty = 0) {
  if (item) option = item.number(whenEmpty);
}

}  // namespace

std::string Kept(const kit::Item& item, std::size_t most) {
  std::size_t end = 0;
  const bool pairs = IsGb2312(item.text);
  for (std::size_t next = 0; next < item.text.size() && next <= most; end = next) {
    const bool ascii = static_cast<unsigned char>(item.text[next]) < 0x80;
    next += pairs && !ascii ? 2 : 1;
    while (!pairs && next < item.text.size() && (item.text[next] & 0xC0) == 0x80) ++next;
    if (next > most) break;
  }
  return ToUtf8(item.cut(end));
}

void ReadSessionItems(const NextItem& next, pubsub_opts& opts) {
  constexpr int kVersions[] = {0, 3, 4};  // the library's choice, 3.1, 3.1.1; all else is 5
  Take(next("retained"), opts.retained);
  if (const kit::Item item = next("MQTTVersion")) {
    const int code = item.number();
    opts.MQTTVersion = code >= 0 && code < std::ssize(kVersions) ? kVersions[code] : 5;
  }
}

void ReadBrokerItems(const NextItem& next, const BrokerRules& rules, pubsub_opts& opts,
                     int& enableServerCertAuth, const std::function<void()>& afterAuth) {
  Take(next("host"), opts.host, rules.host);
  Take(next("port"), opts.port, rules.port);
  Take(next("connection"), opts.connection);
  Take(next("username"), opts.username);
  if (const kit::Item password = next("password")) {
    opts.password = ToUtf8(password.text);
    std::ranges::replace(opts.password, '*', '@');  // how the configuration writes an '@'
  }
  Take(next("keepalive"), opts.keepalive, kKeepAlive);

  Take(next("will_topic"), opts.will_topic);
  Take(next("will_payload"), opts.will_payload);
  Take(next("will_qos"), opts.will_qos);
  if (opts.will_qos < 0 || opts.will_qos > 2) opts.will_qos = 0;
  Take(next("will_retain"), opts.will_retain);

  Take(next("insecure"), opts.insecure);
  if (const kit::Item item = next("enableServerCertAuth")) {
    enableServerCertAuth = item.number();
    if (afterAuth) afterAuth();
  }
  const auto takeFile = [&](const char* name, std::string& option) {
    const kit::Item item = next(name);
    if (item) option = item.empty() ? "" : rules.fileFolder + std::string(item.text);
  };
  takeFile("cert", opts.cert);
  takeFile("cafile", opts.cafile);
  takeFile("key", opts.key);
  takeFile("keypass", opts.keypass);
  takeFile("ciphers", opts.ciphers);

  Take(next("message_expiry"), opts.message_expiry);
  Take(next("user_property_name"), opts.user_property.name);
  Take(next("user_property_value"), opts.user_property.value);
}

}  // namespace cloud
