// An OPC UA server on TCP. It belongs to one thread, on which it calls its data sources:
//
//     const ua::ServerPtr server(UA_Server_new());
//     UA_ServerConfig_setMinimalCustomBuffer(UA_Server_getConfig(*server), 4840);
//     UA_Server_addDataSourceVariableNode(*server, where, attributes, {Read, Write});
//     UA_Server_run(*server, running);
//
// One that is never started is an address space and no more. server/engine.h has its limits.
#pragma once

#include <atomic>
#include <memory>

#include "stacks/opcua/messages.h"
#include "stacks/opcua/nodes.h"

namespace ua {

struct Server;

struct UsernamePasswordLogin {
  std::string username, password;
};

struct ServerConfig {
  int port = 4840;
  ApplicationDescription applicationDescription{"urn:velox:server"};
  std::optional<Identity> identity;
  std::vector<std::string> securityPolicies{kPolicyNone.uri};
  struct AccessControl {
    bool allowAnonymous = true;
    const Policy* passwordPolicy = &kPolicyNone;
    std::vector<UsernamePasswordLogin> logins;
    void clear() { *this = {.allowAnonymous = false}; }
  } accessControl;
};

struct ServerDeleter {
  void operator()(Server* server) const;
};
using ServerPtr = std::unique_ptr<Server, ServerDeleter>;

}  // namespace ua

ua::Server* UA_Server_new();
void UA_Server_delete(ua::Server* server);
ua::ServerConfig& UA_Server_getConfig(ua::Server& server);  // to be changed before the start

// One endpoint without security, for anybody.
ua::Status UA_ServerConfig_setMinimalCustomBuffer(ua::ServerConfig& config, int port);
// Beside it Basic256Sha256, signed and encrypted, with clients of any certificate. The
// application's URI becomes the certificate's.
ua::Status UA_ServerConfig_setWithCertificate(ua::ServerConfig& config, int port,
                                              std::string_view certificate,
                                              std::string_view privateKey);
// Passwords travel under that policy, on every endpoint. A login without a name lets nobody in.
ua::Status UA_AccessControl_default(ua::ServerConfig& config, bool allowAnonymous,
                                    std::string_view policyUri,
                                    std::vector<ua::UsernamePasswordLogin> logins);

ua::Status UA_Server_run_startup(ua::Server& server);
// One pass over connections and timers. It waits for input a tenth of a second at most.
void UA_Server_run_iterate(ua::Server& server, bool wait);
ua::Status UA_Server_run(ua::Server& server, const std::atomic<bool>& running);

// The address space; see NodeStore.
ua::Status UA_Server_addObjectNode(ua::Server& server, ua::Placement where,
                                   ua::Attributes attributes, ua::NodeId* made = nullptr);
ua::Status UA_Server_addObjectTypeNode(ua::Server& server, ua::Placement where,
                                       ua::Attributes attributes, ua::NodeId* made = nullptr);
ua::Status UA_Server_addVariableNode(ua::Server& server, ua::Placement where,
                                     ua::Attributes attributes, ua::NodeId* made = nullptr);
ua::Status UA_Server_addDataSourceVariableNode(ua::Server& server, ua::Placement where,
                                               ua::Attributes attributes, ua::DataSource source);
ua::Status UA_Server_addReference(ua::Server& server, const ua::NodeId& from,
                                  const ua::NodeId& type, const ua::NodeId& to);
ua::Status UA_Server_setNodeTypeLifecycle(ua::Server& server, const ua::NodeId& type,
                                          std::function<ua::Status(const ua::NodeId&)> constructor);
ua::Status UA_Server_translateBrowsePathToNodeIds(ua::Server& server, const ua::NodeId& start,
                                                  const std::vector<ua::PathStep>& path,
                                                  std::vector<ua::NodeId>& found);
ua::Status UA_Server_readValue(ua::Server& server, const ua::NodeId& node, ua::Variant& value);
ua::Status UA_Server_writeValue(ua::Server& server, const ua::NodeId& node, ua::Variant value);
