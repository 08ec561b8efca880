// From a connection's messages to the services, and what ends connections and sessions.
#include <algorithm>
#include <cmath>

#include "stacks/opcua/server/engine.h"

namespace ua {
namespace {

constexpr int kMessagesInATurn = 8;  // then the other connections have theirs
// Milliseconds that a connection may stay silent before its channel is open.
constexpr double kOpeningTime = 10000;
// Milliseconds: a token lives between a second and an hour.
constexpr std::uint32_t kShortestLifetime = 1000, kLongestLifetime = 3600000;

// kSession accepts a session from any connection, kOwnSession only from the one it is bound to,
// and kLogin also wants it activated.
enum class Needs { kNothing, kSession, kOwnSession, kLogin };

// A row that names no need gets kLogin, so a new service is closed to strangers unless its row
// says otherwise.
constexpr struct {
  std::uint32_t request;
  Status (*serve)(Call&);
  Needs needs = Needs::kLogin;
} kServices[] = {
    {wire::kPublish, Publish},
    {wire::kRead, Read},
    {wire::kWrite, Write},
    {wire::kFindServers, FindServers, Needs::kNothing},
    {wire::kGetEndpoints, GetEndpoints, Needs::kNothing},
    {wire::kCreateSession, CreateSession, Needs::kNothing},
    {wire::kActivateSession, ActivateSession, Needs::kSession},
    {wire::kCloseSession, CloseSession, Needs::kOwnSession},
    {wire::kBrowse, Browse},
    {wire::kBrowseNext, BrowseNext},
    {wire::kTranslateBrowsePaths, TranslateBrowsePaths},
    {wire::kRegisterNodes, RegisterNodes},
    {wire::kUnregisterNodes, UnregisterNodes},
    {wire::kCreateMonitoredItems, CreateMonitoredItems},
    {wire::kModifyMonitoredItems, ModifyMonitoredItems},
    {wire::kSetMonitoringMode, SetMonitoringMode},
    {wire::kDeleteMonitoredItems, DeleteMonitoredItems},
    {wire::kCreateSubscription, CreateSubscription},
    {wire::kModifySubscription, ModifySubscription},
    {wire::kSetPublishingMode, SetPublishingMode},
    {wire::kRepublish, Republish},
    {wire::kDeleteSubscriptions, DeleteSubscriptions},
};

// Finds the session by the token in the request's header and leaves it in call.session. The
// comparison takes as long for a near miss as for a wild guess.
Status FindSession(Call& call, Needs needs) {
  const NodeId& token = call.asked.header.session;
  const auto session = std::ranges::find_if(call.server.sessions, [&](const Session& one) {
    return SameSecret(one.token.text, token.text);
  });
  if (session == call.server.sessions.end()) return kBadSessionIdInvalid;
  call.session = &*session;
  // ActivateSession ends here, before the check of the connection, so a client can present its
  // session on a new one. Such a request doesn't renew `heard` at this point.
  if (needs == Needs::kSession) return kGood;
  if (session->connection != &call.connection) return kBadSecureChannelIdInvalid;
  if (needs == Needs::kLogin && !session->user) return kBadSessionNotActivated;
  session->heard = call.now;
  return kGood;
}

Status Dispatch(Call& call) {
  // The header has been decoded by now; if that failed, the service number means nothing.
  if (!call.in.ok()) return kBadDecodingError;
  for (const auto& service : kServices) {
    if (service.request != call.asked.header.service) continue;
    const Status found =
        service.needs == Needs::kNothing ? kGood : FindSession(call, service.needs);
    return found == kGood ? service.serve(call) : found;
  }
  return kBadServiceUnsupported;
}

Status OpenChannel(Call& call) {
  Channel& channel = call.connection.channel;
  call.in.u32();  // the protocol's version
  const std::uint32_t renews = call.in.u32();
  const SecurityMode mode{call.in.u32()};
  const std::string_view othersNonce = call.in.view();
  const std::uint32_t asked = call.in.u32();
  if (!call.in.ok() || call.asked.header.service != wire::kOpenSecureChannel)
    return kBadDecodingError;
  // 0 asks for a new channel and 1 renews an open one. Either in the wrong state is refused.
  if (renews != (channel.open() ? 1 : 0)) return kBadRequestTypeInvalid;
  const bool secure = channel.policy->secure();
  const bool fits = secure ? mode == SecurityMode::kSign || mode == SecurityMode::kSignAndEncrypt
                           : mode == SecurityMode::kNone;
  // Renewal can't change the mode. All refusals come before the first change to the channel.
  if (!fits || (channel.open() && mode != channel.mode)) return kBadSecurityModeRejected;
  const std::string nonce = RandomBytes(channel.policy->nonceBytes);
  // RandomBytes() gives an empty string on failure. Without security nonceBytes is 0 and the empty
  // nonce passes.
  if (nonce.size() != channel.policy->nonceBytes) return kBadInternalError;
  if (secure && othersNonce.size() != nonce.size()) return kBadNonceInvalid;

  // No wish means the longest: 0 gives an hour, 500 ms become 1000.
  const std::uint32_t lifetime =
      asked == 0 ? kLongestLifetime : std::clamp(asked, kShortestLifetime, kLongestLifetime);
  // A renewed channel keeps its id; only the token is new.
  if (!channel.open()) channel.id = call.server.nextId();
  channel.mode = mode;
  channel.addToken(++call.connection.lastToken, lifetime, nonce, othersNonce, call.now);
  Put(call.out,
      ResponseHeader{wire::ResponseTo(wire::kOpenSecureChannel), call.asked.header.handle});
  call.out.u32(0).u32(channel.id).u32(call.connection.lastToken).time(UA_DateTime_now());
  call.out.u32(lifetime).string(nonce);
  channel.send(Channel::kOpen, call.asked.requestId, call.out.bytes(), call.now);
  return kGood;
}

void Take(Server& server, Connection& connection, const Channel::Message& message, double now) {
  connection.heard = now;
  if (message.kind == Channel::kHello) {
    connection.url = message.body;
  } else if (message.kind == Channel::kClose) {
    connection.closed = true;
  } else if (message.aborted == kGood) {
    Decoder in(message.body);
    // The request's header is decoded while the call is built, which leaves `in` at the service's
    // own parameters.
    Call call{server, connection, {message.requestId, TakeRequestHeader(in)}, in, now};
    if (message.kind == Channel::kOpen) {
      // A refused opening gets no fault message from here. The channel is marked as failed, and
      // HasEnded() has the connection dropped at the next tick.
      if (const Status status = OpenChannel(call); status != kGood) connection.channel.fail(status);
    } else if (const Status result = Dispatch(call); !call.answersLater) {
      Answer(connection, call.asked, result, call.out.bytes(), now);
    }
  }
}

bool HasEnded(const Connection& connection, double now) {
  const Channel& channel = connection.channel;
  // The opening time counts only until the channel is open; from then on the token's expiry
  // decides.
  return connection.closed || channel.fault() != kGood || channel.expired(now) ||
         (!channel.open() && now - connection.heard > kOpeningTime);
}

// Its sessions wait for their clients to come back.
void Drop(Server& server, const Connection& connection) {
  for (Session& session : server.sessions) {
    if (session.connection != &connection) continue;
    session.connection = nullptr;
    // These could only be answered over the connection that goes. Clearing them together with the
    // pointer keeps a rule Tick() relies on: waiting requests imply a connection.
    session.publishRequests.clear();
  }
  server.connections.remove_if([&](const Connection& one) { return &one == &connection; });
}

}  // namespace

double RevisedInterval(double asked) {
  constexpr double kLongest = 3600000;
  // Written as a negation so that NaN, like zero and negative wishes, gets the shortest interval.
  if (!(asked > kShortestInterval)) return kShortestInterval;
  // Rounds up: 120 becomes ceil(120 / 50) * 50 = 150. An infinite wish is cut to an hour first.
  return std::ceil(std::min(asked, kLongest) / kShortestInterval) * kShortestInterval;
}

// Strictly later than `now`: with an interval of 50, 120 gives 150, and 150 gives 200.
double NextMultiple(double now, double interval) {
  return (std::floor(now / interval) + 1) * interval;
}

// With a bad number of operations it returns 0, so the service's loop does nothing, and verdict()
// then tells the reason kept in `count`.
std::size_t Call::operations(std::size_t most) {
  const std::size_t asked = in.count();
  count = asked == 0 ? kBadNothingToDo : asked > most ? kBadTooManyOperations : kGood;
  return count == kGood ? asked : 0;
}

std::vector<std::uint32_t> Call::numbers() {
  // operations() bounds the number before any memory is taken for it.
  std::vector<std::uint32_t> all(operations());
  for (std::uint32_t& one : all) one = in.u32();
  return all;
}

Status Call::results(const std::vector<Status>& each) {
  // The zero count is the empty list of diagnostics that ends such a response.
  out.numbers(each).count(0);
  return kGood;
}

void Answer(Connection& connection, const PendingRequest& asked, Status result,
            std::string_view body, double now) {
  const bool good = result == kGood;
  Encoder out;
  Put(out, ResponseHeader{good ? wire::ResponseTo(asked.header.service) : wire::kServiceFault,
                          asked.header.handle, result});
  if (good) out.raw(body);
  // An answer that doesn't fit is replaced by a fault. That second call has a bad result, so it
  // can't repeat itself.
  if (!connection.channel.send(Channel::kMessage, asked.requestId, out.bytes(), now) && good)
    Answer(connection, asked, kBadResponseTooLarge, {}, now);
}

// Callers that never log in can't keep out one that would.
Connection* Admit(Server& server, double now) {
  // Only a full server turns anybody out: the first connection without an activated session. An
  // anonymous login counts as activated, since `user` is then set, though empty.
  if (server.connections.size() >= most::kConnections) {
    const auto idle = std::ranges::find_if(server.connections, [&](const Connection& one) {
      return std::ranges::none_of(server.sessions, [&](const Session& session) {
        return session.connection == &one && session.user;
      });
    });
    if (idle == server.connections.end()) return nullptr;
    Drop(server, *idle);
  }
  const std::optional<Identity>& identity = server.config.identity;
  return &server.connections.emplace_back(identity ? &*identity : nullptr, now);
}

void Serve(Server& server, Connection& connection, double now) {
  // Assumed until the channel has no further message. Leaving by the turn's limit or by congestion
  // keeps it set, so the caller knows to come back without new input.
  connection.backlog = true;
  for (int n = 0; n < kMessagesInATurn && !connection.congested() && !connection.closed; ++n) {
    const auto message = connection.channel.next(now);
    if (!message) {
      connection.backlog = false;
      return;
    }
    Take(server, connection, *message, now);
  }
}

double Tick(Server& server, double now) {
  // The iterator moves on before Drop() erases the element it stood on; a list leaves the others
  // valid.
  for (auto next = server.connections.begin(); next != server.connections.end();)
    if (const Connection& connection = *next++; HasEnded(connection, now)) Drop(server, connection);
  server.sessions.remove_if([now](Session& session) {
    // A client whose requests to publish wait here is not silent.
    if (!session.publishRequests.empty() && !session.connection->congested()) session.heard = now;
    if (now - session.heard <= session.timeout) return false;
    // Before the session goes, because its waiting requests go with it.
    RefusePublishRequests(session, kBadSessionClosed, now);
    return true;
  });
  // At most 100 ms ahead, even if no subscription is due, so that expired connections and sessions
  // are noticed.
  double due = now + 2 * kShortestInterval;
  for (Session& session : server.sessions) due = std::min(due, TickSubscriptions(session, now));
  return due;
}

}  // namespace ua
