// The server as its application sees it, and its pass over the sockets.
#include <poll.h>

#include <algorithm>
#include <cmath>

#include "stacks/opcua/server/engine.h"

using namespace ua;

namespace {

void Accept(Server& server, double now) {
  Socket socket = server.listener.accept();
  if (!socket) {
    server.acceptsFrom = now + 100;  // without a free descriptor the caller stays, and we'd spin
  } else if (Connection* connection = Admit(server, now)) {
    connection->socket = std::move(socket);
  }
}

bool CanGoOn(const Connection& connection) { return connection.backlog && !connection.congested(); }

void Flush(Connection& connection) {
  if (!connection.socket.send(connection.channel.output)) connection.closed = true;
}

}  // namespace

void ServerDeleter::operator()(Server* server) const { UA_Server_delete(server); }

Server* UA_Server_new() { return new Server; }
void UA_Server_delete(Server* server) { delete server; }
ServerConfig& UA_Server_getConfig(Server& server) { return server.config; }

Status UA_ServerConfig_setMinimalCustomBuffer(ServerConfig& config, int port) {
  config = {port};
  return kGood;
}

Status UA_ServerConfig_setWithCertificate(ServerConfig& config, int port,
                                          std::string_view certificate,
                                          std::string_view privateKey) {
  std::optional<Identity> identity = Identity::Read(certificate, privateKey);
  if (!identity || !identity->key.suits(kBasic256Sha256)) return kBadCertificateInvalid;
  config = {port};
  if (const std::string& uri = identity->certificate.applicationUri; !uri.empty())
    config.applicationDescription.applicationUri = uri;
  config.identity = std::move(identity);
  config.securityPolicies.emplace_back(kBasic256Sha256.uri);
  return kGood;
}

Status UA_AccessControl_default(ServerConfig& config, bool allowAnonymous,
                                std::string_view policyUri,
                                std::vector<UsernamePasswordLogin> logins) {
  const Policy* policy = FindPolicy(policyUri);
  if (policy == nullptr || (policy->secure() && !config.identity))
    return kBadSecurityPolicyRejected;
  config.accessControl = {allowAnonymous, policy, std::move(logins)};
  return kGood;
}

Status UA_Server_run_startup(Server& server) {
  if (server.config.port < 1 || server.config.port > 0xFFFF) return kBadInvalidArgument;
  server.listener = Socket::Listen(server.config.port);
  if (!server.listener) return kBadCommunicationError;
  AddServerObject(server);
  return kGood;
}

void UA_Server_run_iterate(Server& server, bool wait) {
  double now = Milliseconds();
  std::vector<pollfd> watched{{now >= server.acceptsFrom ? server.listener.fd() : -1, POLLIN}};
  for (const Connection& connection : server.connections) {
    const bool listens = !connection.backlog && !connection.congested();
    const int events = (listens ? POLLIN : 0) | (connection.channel.output.empty() ? 0 : POLLOUT);
    watched.push_back({connection.socket.fd(), static_cast<short>(events)});
    wait = wait && !CanGoOn(connection) && !connection.closed;
  }
  const double pause = wait ? std::ceil(std::max(server.tickDue - now, 0.0)) : 0;
  ::poll(watched.data(), watched.size(), static_cast<int>(pause));

  now = Milliseconds();
  auto result = watched.begin();
  for (Connection& connection : server.connections) {
    const bool heard = ((++result)->revents & (POLLIN | POLLERR | POLLHUP)) != 0;
    if (heard && !connection.socket.receive(connection.channel.input)) connection.closed = true;
    if (heard || CanGoOn(connection)) Serve(server, connection, now);
    Flush(connection);  // before Tick drops one that has failed
  }
  server.tickDue = Tick(server, now);
  for (Connection& connection : server.connections) {
    const bool congested = connection.congested();
    Flush(connection);
    if (congested && !connection.congested()) server.tickDue = now;  // it may be published to
  }
  if (watched[0].revents != 0) Accept(server, now);
}

Status UA_Server_run(Server& server, const std::atomic<bool>& running) {
  const Status status = UA_Server_run_startup(server);
  while (status == kGood && running) UA_Server_run_iterate(server, true);
  return status;
}

Status UA_Server_addObjectNode(Server& server, Placement where, Attributes attributes,
                               NodeId* made) {
  return server.nodes.add(NodeClass::kObject, std::move(where), std::move(attributes), made);
}

Status UA_Server_addObjectTypeNode(Server& server, Placement where, Attributes attributes,
                                   NodeId* made) {
  return server.nodes.add(NodeClass::kObjectType, std::move(where), std::move(attributes), made);
}

Status UA_Server_addVariableNode(Server& server, Placement where, Attributes attributes,
                                 NodeId* made) {
  return server.nodes.add(NodeClass::kVariable, std::move(where), std::move(attributes), made);
}

Status UA_Server_addDataSourceVariableNode(Server& server, Placement where, Attributes attributes,
                                           DataSource source) {
  return server.nodes.add(NodeClass::kVariable, std::move(where), std::move(attributes), nullptr,
                          std::move(source));
}

Status UA_Server_addReference(Server& server, const NodeId& from, const NodeId& type,
                              const NodeId& to) {
  return server.nodes.addReference(from, type, to);
}

Status UA_Server_setNodeTypeLifecycle(Server& server, const NodeId& type,
                                      std::function<Status(const NodeId&)> constructor) {
  Node* node = server.nodes.find(type);
  if (node == nullptr) return kBadNodeIdUnknown;
  node->constructor = std::move(constructor);
  return kGood;
}

Status UA_Server_translateBrowsePathToNodeIds(Server& server, const NodeId& start,
                                              const std::vector<PathStep>& path,
                                              std::vector<NodeId>& found) {
  return server.nodes.translate(start, path, found);
}

Status UA_Server_readValue(Server& server, const NodeId& node, Variant& value) {
  DataValue read = server.nodes.read(node);
  value = std::move(read.value);
  return read.status;
}

Status UA_Server_writeValue(Server& server, const NodeId& node, Variant value) {
  return server.nodes.write(node, {std::move(value)});
}
