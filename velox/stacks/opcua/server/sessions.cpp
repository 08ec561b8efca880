// How a client finds the endpoints, and who may have a session.
#include <algorithm>

#include "stacks/opcua/server/engine.h"

namespace ua {
namespace {

constexpr std::size_t kNonceBytes = 32;
constexpr std::size_t kLongestUrl = 4096;
constexpr double kShortestTimeout = 1000, kLongestTimeout = 3600000;

// The gateway has several addresses. The one by which the client knows it is the right one.
ApplicationDescription Describe(const Call& call, std::string_view url) {
  ApplicationDescription application = call.server.config.applicationDescription;
  const bool usable = url.starts_with("opc.tcp://") && url.size() <= kLongestUrl;
  application.discoveryUrls = {usable ? std::string(url) : call.connection.url};
  return application;
}

std::vector<EndpointDescription> Endpoints(const Call& call, std::string_view url) {
  const ServerConfig& config = call.server.config;
  EndpointDescription endpoint{.server = Describe(call, url), .securityPolicyUri = kPolicyNone.uri};
  endpoint.endpointUrl = endpoint.server.discoveryUrls[0];
  if (config.accessControl.allowAnonymous) endpoint.userIdentityTokens.push_back({"anonymous"});
  if (!config.accessControl.logins.empty())
    endpoint.userIdentityTokens.push_back(
        {"username", UserTokenPolicy::kUserName, config.accessControl.passwordPolicy->uri});
  if (!config.identity) return {endpoint};

  endpoint.serverCertificate = config.identity->certificate.der;
  std::vector<EndpointDescription> all{endpoint};
  endpoint.securityPolicyUri = kBasic256Sha256.uri;
  for (const SecurityMode mode : {SecurityMode::kSign, SecurityMode::kSignAndEncrypt}) {
    endpoint.securityMode = mode;
    ++endpoint.securityLevel;
    all.push_back(endpoint);
  }
  return all;
}

bool Admits(const std::vector<std::string>& filter, const std::string& uri) {
  return filter.empty() || std::ranges::count(filter, uri) > 0;
}

// The oldest session without a login gives way, else the oldest whose client has gone.
bool MakeRoom(std::list<Session>& sessions) {
  if (sessions.size() < most::kSessions) return true;
  auto idle = std::ranges::find_if(sessions, [](const Session& one) { return !one.user; });
  if (idle == sessions.end()) idle = std::ranges::find(sessions, nullptr, &Session::connection);
  if (idle == sessions.end()) return false;
  sessions.erase(idle);
  return true;
}

Status Identify(const ServerConfig& config, const ExtensionObject& token, std::string_view nonce,
                std::string& user) {
  const auto& access = config.accessControl;
  if (token.encoding.null() || token.encoding == wire::kAnonymousToken)
    return access.allowAnonymous ? kGood : kBadIdentityTokenRejected;
  Decoder in(token.body);
  in.view();  // the token's policy: there is only one
  user = in.view();
  const std::string_view secret = in.view(), algorithm = in.view();
  const Policy& policy = *access.passwordPolicy;
  if (token.encoding != wire::kUserNameToken || !in.ok() || user.empty() ||
      algorithm != policy.encryptionUri)
    return kBadIdentityTokenInvalid;
  // One that can't be decrypted is told like a wrong one.
  const std::optional<std::string> password =
      policy.secure() && config.identity
          ? UnsealPassword(policy, config.identity->key, secret, nonce)
          : std::string(secret);
  for (const UsernamePasswordLogin& login : access.logins)
    if (password && login.username == user && SameSecret(login.password, *password)) return kGood;
  return kBadUserAccessDenied;
}

}  // namespace

bool FreeSubscriptions(Server& server) {
  const auto gone = std::ranges::find_if(server.sessions, [](const Session& one) {
    return one.connection == nullptr && !one.subscriptions.empty();
  });
  if (gone == server.sessions.end()) return false;
  server.sessions.erase(gone);
  return true;
}

Status FindServers(Call& call) {
  const ApplicationDescription application = Describe(call, call.in.view());
  call.in.strings();  // locales
  const bool wanted = Admits(call.in.strings(), application.applicationUri);
  call.out.count(wanted);
  if (wanted) Put(call.out, application);
  return call.verdict();
}

Status GetEndpoints(Call& call) {
  std::vector<EndpointDescription> endpoints = Endpoints(call, call.in.view());
  call.in.strings();  // locales
  if (!Admits(call.in.strings(), EndpointDescription::kBinaryTransport)) endpoints.clear();
  Put(call.out, endpoints);
  return call.verdict();
}

Status CreateSession(Call& call) {
  Decoder& in = call.in;
  TakeApplication(in);
  in.view();  // the server that is meant
  const std::string_view url = in.view();
  in.view();  // the session's name
  const std::string othersNonce = in.string(), certificate = in.string();
  const double timeout = in.f64();
  in.u32();  // the longest answer: the channel has that limit already
  if (!in.ok()) return kBadDecodingError;

  const Channel& channel = call.connection.channel;
  const std::optional<Identity>& identity = call.server.config.identity;
  std::string signature;
  if (channel.policy->secure() && identity) {
    if (!certificate.starts_with(channel.peer.der)) return kBadSecurityChecksFailed;
    if (othersNonce.size() < kNonceBytes) return kBadNonceInvalid;
    signature = identity->key.sign(*channel.policy, channel.peer.der + othersNonce);
  }
  Session session{
      .token = {1, RandomBytes(kNonceBytes), NodeId::kOpaque},
      .connection = &call.connection,
      .mode = channel.mode,
      .client = channel.peer,
      .nonce = RandomBytes(kNonceBytes),
      .timeout = timeout > 0 ? std::clamp(timeout, kShortestTimeout, kLongestTimeout) : 60000,
      .heard = call.now};
  if (session.token.text.empty() || session.nonce.empty()) return kBadInternalError;
  if (!MakeRoom(call.server.sessions)) return kBadTooManySessions;

  constexpr std::uint32_t kBeyondNodes = 0x80000000;
  call.out.nodeId({1, call.server.nextId() | kBeyondNodes}).nodeId(session.token);
  call.out.f64(session.timeout).string(session.nonce);
  Put(call.out.string(identity ? identity->certificate.der : ""), Endpoints(call, url));
  call.out.count(0).string(channel.policy->signatureUri).string(signature);
  call.out.u32(Channel::kMessageBytes);
  call.server.sessions.push_back(std::move(session));
  return kGood;
}

Status ActivateSession(Call& call) {
  Decoder& in = call.in;
  in.view();  // the signature's algorithm: the policy has one
  const std::string_view signature = in.view();
  SkipSoftwareCertificates(in);
  in.strings();  // locales
  const ExtensionObject token = in.object();
  if (!in.ok()) return kBadDecodingError;

  Session& session = *call.session;
  Channel& channel = call.connection.channel;
  const ServerConfig& config = call.server.config;
  // A session moves to another channel only with the same client, security and user.
  const bool moves = session.connection != &call.connection;
  if (moves && !session.user) return kBadSecureChannelIdInvalid;
  if (channel.mode != session.mode || channel.peer.der != session.client.der)
    return kBadSecurityChecksFailed;
  if (channel.policy->secure() && config.identity &&
      !session.client.key.verify(*channel.policy, config.identity->certificate.der + session.nonce,
                                 signature))
    return kBadApplicationSignatureInvalid;
  std::string user;
  if (const Status known = Identify(config, token, session.nonce, user); known != kGood)
    return known;
  if (moves && user != session.user) return kBadIdentityTokenRejected;

  if (moves) RefusePublishRequests(session, kBadSecureChannelClosed, call.now);
  session.connection = &call.connection;
  session.user = user;
  session.heard = call.now;
  session.nonce = RandomBytes(kNonceBytes);
  channel.takes = Channel::kMessageBytes;
  call.out.string(session.nonce);
  return call.results({});
}

// Subscriptions can't be handed to another session, so they always go with their own.
Status CloseSession(Call& call) {
  RefusePublishRequests(*call.session, kBadSessionClosed, call.now);
  call.server.sessions.remove_if([&](const Session& one) { return &one == call.session; });
  return kGood;
}

}  // namespace ua
