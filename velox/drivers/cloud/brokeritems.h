// The configuration items that say how a port reaches its broker. Both MQTT drivers have them in
// the same order, with a few items of their own in between:
//
//     const cloud::NextItem next = cloud::ItemsInTurn(items);
//     cloud::ReadSessionItems(next, port.opts);
//     port.opts.clientid = next("clientid").text;
//     cloud::ReadBrokerItems(next, {.fileFolder = "/opt/"}, port.opts, port.enableServerCertAuth);
//
// An absent item leaves its option as it is. No item is ever printed.
#pragma once

#include <functional>
#include <string>

#include "driverkit/setup/items.h"
#include "mqtt/options.h"
#include "records/state.h"

namespace cloud {

// Gives the next item. One who has them by name, and not in a row, is told which one that is.
using NextItem = std::function<kit::Item(const char* name)>;
inline NextItem ItemsInTurn(kit::Items& items) {
  return [&items](const char*) { return items.next(); };
}

// A text in UTF-8, as it leaves in documents and topics and is compared with what arrives, and
// without half a character at its end. The bytes count as they are configured.
std::string Kept(const kit::Item& item, std::size_t most = std::string::npos);

// Where the drivers differ.
struct BrokerRules {
  std::string host;  // for an empty item
  std::string port;
  std::string fileFolder;  // stands in front of each of the five TLS items that isn't empty
};

// The retain flag and the version of MQTT.
void ReadSessionItems(const NextItem& next, pubsub_opts& opts);
// Twenty items, from the host to the value of the user property. `afterAuth` is called once the
// switch for the server's certificate has been read.
void ReadBrokerItems(const NextItem& next, const BrokerRules& rules, pubsub_opts& opts,
                     int& enableServerCertAuth, const std::function<void()>& afterAuth = {});

// Both units of a pair have one name at their broker, which ends the older connection when the
// other one calls. So the unit in reserve leaves it to its twin, unless the port is to send always.
inline bool LeavesBroker(int commid) { return GetFendTxdFlag() == 0 && !IsSendDatatoPort(commid); }

}  // namespace cloud
