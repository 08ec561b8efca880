// An OPC UA client that writes values. Its calls block, so it belongs to a worker thread:
//
//     const ua::ClientPtr client(UA_Client_new());
//     while (UA_Client_connect(*client, "opc.tcp://10.0.0.5:4840") == ua::kGood) {
//       if (due) Report(UA_Client_writeValueAttribute(*client, node, ua::Variant::Float(2)));
//       UA_Client_run_iterate(*client, 1000);
//     }
//
// Whatever fails on the way closes the connection, and the next connect makes a new session.
// No request is ever sent twice.
#pragma once

#include <functional>
#include <memory>

#include "stacks/opcua/messages.h"

enum UA_SecureChannelState {
  UA_SECURECHANNELSTATE_CLOSED,
  UA_SECURECHANNELSTATE_HEL_SENT,
  UA_SECURECHANNELSTATE_OPN_SENT,
  UA_SECURECHANNELSTATE_OPEN,
};
enum UA_SessionState { UA_SESSIONSTATE_CLOSED, UA_SESSIONSTATE_CREATED, UA_SESSIONSTATE_ACTIVATED };

namespace ua {

struct Client;

struct ClientConfig {
  ApplicationDescription clientDescription{.applicationUri = "urn:velox:client",
                                           .applicationType = ApplicationDescription::kClient};
  SecurityMode securityMode = SecurityMode::kNone;
  std::string securityPolicyUri = kPolicyNone.uri;
  // For the modes that sign: who we are, and the certificates of servers or of their issuers.
  std::optional<Identity> identity;
  std::vector<std::string> trustList;
  std::uint32_t timeout = 5000;                  // ms, of each answer
  std::uint32_t secureChannelLifeTime = 600000;  // ms
  // Called when a state has changed, with the last failure.
  std::function<void(Client*, UA_SecureChannelState, UA_SessionState, Status)> stateCallback;
};

struct ClientDeleter {
  void operator()(Client* client) const;
};
using ClientPtr = std::unique_ptr<Client, ClientDeleter>;

}  // namespace ua

ua::Client* UA_Client_new();
void UA_Client_delete(ua::Client* client);                  // says goodbye to the server
ua::ClientConfig& UA_Client_getConfig(ua::Client& client);  // to be changed while disconnected
void UA_ClientConfig_setDefault(ua::ClientConfig& config);

// Good when the session stands, and at once while it does.
ua::Status UA_Client_connect(ua::Client& client, const std::string& url);
ua::Status UA_Client_connectUsername(ua::Client& client, const std::string& url,
                                     const std::string& user, const std::string& password);
void UA_Client_disconnect(ua::Client& client);
// Over a connection of its own, which leaves the client disconnected.
ua::Status UA_Client_getEndpoints(ua::Client& client, const std::string& url,
                                  std::vector<ua::EndpointDescription>& endpoints);
ua::Status UA_Client_writeValueAttribute(ua::Client& client, const ua::NodeId& node,
                                         const ua::Variant& value);
// Watches the connection for so many milliseconds at most, renews its token, and asks a silent
// server whether it is still there.
ua::Status UA_Client_run_iterate(ua::Client& client, int timeout);

// These two are for other threads.
void UA_Client_wake(ua::Client& client);       // ends the present or the next iteration
void UA_Client_interrupt(ua::Client& client);  // for good: no call waits any more
