// The client's way to a session: ask for the endpoints without security, choose one, call again
// with its security, create the session, log in.
#include <sys/eventfd.h>

#include <algorithm>

#include "stacks/opcua/client/link.h"
#include "stacks/opcua/ids.h"

using namespace ua;

namespace {

// Opens a session with an OPC UA server, then writes values over it and keeps it alive. Connect()
// carries a Choice and a Created from step to step: list of endpoints, choice, secured channel,
// new session, login. The first bad status skips the remaining steps and closes the connection.
// Channel, session token and deadlines live in the Client, which the steps, the writes and the
// iterations share. Other threads reach a waiting call through a flag and a bell.
constexpr double kSessionTimeout = 60000, kLongestSilence = 5000;  // ms
constexpr std::size_t kNonceBytes = 32;

struct Login {
  std::string user, password;  // no user: anonymous
};

// Points into the list of endpoints it was chosen from, so that list has to outlive it and must
// not change meanwhile.
struct Choice {
  const EndpointDescription* endpoint = nullptr;
  const UserTokenPolicy* token = nullptr;
  const Policy* passwordPolicy = nullptr;
};

// What CreateSession has brought.
struct Created {
  std::string nonce;
  Certificate server;
  std::vector<EndpointDescription> endpoints;
};

Status AskEndpoints(Client& client, const std::string& url,
                    std::vector<EndpointDescription>& endpoints) {
  client.goodbye();
  std::string answer;
  Status status = client.open(url, kPolicyNone, SecurityMode::kNone, {});
  if (status == kGood)
    status = client.ask(wire::kGetEndpoints, Encoder().string(url).count(0).count(0), answer);
  if (status != kGood) return status;
  Decoder in(answer);
  endpoints = TakeEndpoints(in);
  return in.ok() ? kGood : kBadDecodingError;
}

// Of the ways to log in, the one that protects the password best.
Status Choose(const ClientConfig& config, const std::vector<EndpointDescription>& endpoints,
              UserTokenPolicy::Kind kind, Choice& best) {
  best = {};
  // Tells how far the search came: no endpoint with the wanted security or, once one was found, no
  // fitting way to log in.
  Status status = kBadSecurityPolicyRejected;
  for (const EndpointDescription& endpoint : endpoints) {
    const std::string& transport = endpoint.transportProfileUri;
    if (endpoint.securityMode != config.securityMode ||
        endpoint.securityPolicyUri != config.securityPolicyUri ||
        (!transport.empty() && transport != EndpointDescription::kBinaryTransport))
      continue;
    status = kBadIdentityTokenRejected;
    for (const UserTokenPolicy& token : endpoint.userIdentityTokens) {
      const std::string& uri = token.securityPolicyUri;
      const Policy* policy = FindPolicy(uri.empty() ? endpoint.securityPolicyUri : uri);
      // An anonymous login has no password to encrypt, so an unknown policy named there does not
      // rule the token out.
      if (kind == UserTokenPolicy::kAnonymous) policy = &kPolicyNone;
      if (token.kind != kind || policy == nullptr) continue;
      // On a tie the first one listed stays.
      if (!best.token || policy->signingKey > best.passwordPolicy->signingKey)
        best = {&endpoint, &token, policy};
    }
  }
  return best.token ? kGood : status;
}

Status Secure(Client& client, const std::string& url, const EndpointDescription& endpoint) {
  const ClientConfig& config = client.config;
  const Policy* policy = FindPolicy(endpoint.securityPolicyUri);
  if (policy == nullptr) return kBadSecurityPolicyRejected;
  if (policy->secure() == (config.securityMode == SecurityMode::kNone))
    return kBadSecurityModeRejected;
  // AskEndpoints() has left its connection without security open, and the session is then created
  // over that one.
  if (!policy->secure()) return kGood;
  Certificate server = Certificate::Read(endpoint.serverCertificate);
  if (!config.identity || !config.identity->key.suits(*policy) || !server.key.suits(*policy))
    return kBadCertificateInvalid;
  if (const Status trust = CheckTrust(endpoint.serverCertificate, config.trustList); trust != kGood)
    return trust;
  client.goodbye();
  return client.open(url, *policy, config.securityMode, std::move(server));
}

Status CreateSession(Client& client, const std::string& url, Created& created) {
  const Channel& channel = client.channel;
  const std::optional<Identity>& identity = client.config.identity;
  const bool secure = channel.policy->secure();
  const std::string nonce = RandomBytes(kNonceBytes);
  const std::string own = secure && identity ? identity->certificate.der : "";
  Encoder request;
  Put(request, client.config.clientDescription);
  request.string("").string(url).string("velox").string(nonce).string(own);
  request.f64(kSessionTimeout).u32(Channel::kMessageBytes);
  std::string answer;
  if (const Status status = client.ask(wire::kCreateSession, request, answer); status != kGood)
    return status;

  Decoder in(answer);
  in.nodeId();  // the session's public name
  client.token = in.nodeId();
  const double timeout = in.f64();
  // Braces evaluate their parts from left to right, and the decoder relies on it: nonce,
  // certificate and endpoints are read in the order of the answer.
  created = {in.string(), Certificate::Read(in.view()), TakeEndpoints(in)};
  SkipSoftwareCertificates(in);
  in.view();  // the signature's algorithm
  const std::string_view signature = in.view();
  if (!in.ok()) return kBadDecodingError;
  // A third of the granted timeout, within limits: 6000 gives 2000, 60000 is cut to 5000, and 150
  // is raised to 100. A timeout of 0 or less gives 5000.
  client.longestSilence =
      timeout > 0 ? std::clamp(timeout / 3, 100.0, kLongestSilence) : kLongestSilence;
  client.enter(client.channelState, UA_SESSIONSTATE_CREATED);
  if (!secure) return kGood;
  // The signature below is checked with the key of the channel's certificate, so the answer has to
  // name the same one.
  if (created.server.der != channel.peer.der) return kBadCertificateInvalid;
  if (created.nonce.size() < kNonceBytes) return kBadNonceInvalid;
  // The server signs our certificate and the nonce made for this call, which shows that it holds
  // the private key and that the answer belongs to this request.
  const bool proven = channel.peer.key.verify(*channel.policy, own + nonce, signature);
  return proven ? kGood : kBadApplicationSignatureInvalid;
}

Status ActivateSession(Client& client, const Choice& choice, const Created& created,
                       const Login& login) {
  Encoder token;
  token.string(choice.token->policyId);
  if (!login.user.empty()) {
    const Policy& policy = *choice.passwordPolicy;
    std::string secret = login.password;
    if (policy.secure()) {
      const Certificate server =
          created.server ? created.server : Certificate::Read(choice.endpoint->serverCertificate);
      // The server's nonce goes in with the password. An empty result ends the login here, before
      // the request is sent.
      secret = SealPassword(policy, server.key, login.password, created.nonce);
      if (secret.empty()) return kBadCertificateInvalid;
    }
    token.string(login.user).count(secret.size()).raw(secret).string(policy.encryptionUri);
  }
  const Policy& policy = *client.channel.policy;
  const std::optional<Identity>& identity = client.config.identity;
  Encoder request;
  request.string(policy.signatureUri);
  // The counterpart of the check in CreateSession(): here our key signs the server's certificate
  // and nonce.
  request.string(policy.secure() && identity
                     ? identity->key.sign(policy, created.server.der + created.nonce)
                     : "");
  request.count(0).count(0);  // software certificates, locales
  request.object({login.user.empty() ? wire::kAnonymousToken : wire::kUserNameToken, token.take()});
  std::string answer;
  // The two empty strings are the signature of the user token, which neither of these two kinds
  // carries.
  return client.ask(wire::kActivateSession, request.string("").string(""), answer);
}

Status Connect(Client& client, const std::string& url, const Login& login) {
  // Neither url nor login is compared: while a session stands, a call with different ones returns
  // kGood and changes nothing.
  if (client.sessionState == UA_SESSIONSTATE_ACTIVATED) return kGood;
  const auto kind = login.user.empty() ? UserTokenPolicy::kAnonymous : UserTokenPolicy::kUserName;
  std::vector<EndpointDescription> endpoints;
  Choice choice;
  Created created;
  Status status = AskEndpoints(client, url, endpoints);
  if (status == kGood) status = Choose(client.config, endpoints, kind, choice);
  if (status == kGood) status = Secure(client, url, *choice.endpoint);
  if (status == kGood) status = CreateSession(client, url, created);
  // The first list came unsigned: whoever is on the way may have struck out the password's cipher.
  if (status == kGood && client.channel.policy->secure() && !created.endpoints.empty())
    status = Choose(client.config, created.endpoints, kind, choice);
  // The choice may point into created.endpoints by now, so both lists have to live until this call
  // is done.
  if (status == kGood) status = ActivateSession(client, choice, created, login);
  if (status == kGood)
    client.enter(client.channelState, UA_SESSIONSTATE_ACTIVATED);
  else
    client.goodbye();
  return status;
}

// Any answer will do: it keeps the session, and shows that the server is there.
void AskState(Client& client) {
  constexpr std::uint32_t kNoTimestamps = 3;
  Encoder request;
  request.f64(0).u32(kNoTimestamps).count(1).nodeId(id::kState);
  request.u32(static_cast<std::uint32_t>(Attribute::kValue)).string("").name({});
  std::string answer;
  // The status is dropped; UA_Client_run_iterate() looks at the socket afterwards instead.
  client.ask(wire::kRead, request, answer);
}

}  // namespace

void ClientDeleter::operator()(Client* client) const { UA_Client_delete(client); }

Client* UA_Client_new() { return new Client; }

void UA_Client_delete(Client* client) {
  if (client != nullptr) client->goodbye();
  delete client;
}

ClientConfig& UA_Client_getConfig(Client& client) { return client.config; }
// This also drops the identity, the trust list and the callback.
void UA_ClientConfig_setDefault(ClientConfig& config) { config = {}; }

Status UA_Client_connect(Client& client, const std::string& url) {
  return Connect(client, url, {});
}

Status UA_Client_connectUsername(Client& client, const std::string& url, const std::string& user,
                                 const std::string& password) {
  // Connect() would take an empty user for an anonymous login.
  return user.empty() ? kBadIdentityTokenInvalid : Connect(client, url, {user, password});
}

void UA_Client_disconnect(Client& client) { client.goodbye(); }

Status UA_Client_getEndpoints(Client& client, const std::string& url,
                              std::vector<EndpointDescription>& endpoints) {
  const Status status = AskEndpoints(client, url, endpoints);
  client.goodbye();
  return status;
}

Status UA_Client_writeValueAttribute(Client& client, const NodeId& node, const Variant& value) {
  Encoder request;
  request.count(1).nodeId(node).u32(static_cast<std::uint32_t>(Attribute::kValue));
  request.string("").dataValue({value});
  std::string answer;
  if (const Status status = client.ask(wire::kWrite, request, answer); status != kGood)
    return status;
  Decoder in(answer);
  const std::vector<Status> results = in.numbers();  // one that is cut short reads as 0, Good
  return in.ok() && results.size() == 1 ? results[0] : kBadUnknownResponse;
}

Status UA_Client_run_iterate(Client& client, int timeout) {
  if (!client.socket) return kBadNotConnected;
  // The wait ends at the timeout or when a question is due, whichever is first. With the server
  // last heard at 10000, a longest silence of 5000 and a later renewDue, a call at 14500 with a
  // timeout of 1000 waits until 15000 at most and then asks; one at 12000 stops at 13000 without
  // asking.
  const double askDue = std::min(client.renewDue, client.heard + client.longestSilence);
  const Status status = client.idle(std::min(Milliseconds() + timeout, askDue));
  if (status != kGood) return status;
  if (Milliseconds() >= askDue) AskState(client);
  return client.socket ? kGood : kBadConnectionClosed;
}

void UA_Client_wake(Client& client) {
  // The flag is set before the bell rings, so that the thread it wakes finds the flag. An eventfd
  // keeps its count until it is read, so ringing before the wait begins is not lost.
  client.woken = true;
  ::eventfd_write(client.bell.fd(), 1);
}

void UA_Client_interrupt(Client& client) {
  client.interrupted = true;
  UA_Client_wake(client);
}
