// The client's socket and secure channel.
#include "stacks/opcua/client/link.h"

#include <netdb.h>
#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <cmath>

#include "stacks/opcua/ids.h"

namespace ua {
namespace {

constexpr double kRenewsAt = 0.75;  // of a token's lifetime
constexpr double kGoodbyeTime = 500;

struct Address {
  std::string host, port = "4840";
};

// "opc.tcp://host:port/path". The host may be an IPv6 address, in brackets or not.
std::optional<Address> Split(std::string_view url) {
  constexpr std::string_view kScheme = "opc.tcp://";
  if (!url.starts_with(kScheme)) return std::nullopt;
  url.remove_prefix(kScheme.size());
  url = url.substr(0, url.find('/'));
  Address address;
  if (const std::size_t colon = url.rfind(':'); colon != url.npos && !url.ends_with(']')) {
    address.port = url.substr(colon + 1);
    url = url.substr(0, colon);
  }
  if (url.starts_with('[') && url.ends_with(']')) url = url.substr(1, url.size() - 2);
  address.host = url;
  const long port = std::strtol(address.port.c_str(), nullptr, 10);
  if (url.empty() || port < 1 || port > 0xFFFF) return std::nullopt;
  return address;
}

bool EndsSession(Status status) {
  return status == kBadSessionIdInvalid || status == kBadSessionClosed ||
         status == kBadSessionNotActivated || status == kBadSecureChannelIdInvalid ||
         status == kBadServerHalted || status == kBadShutdown;
}

}  // namespace

Client::Client() : bell(::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {}

void Client::enter(UA_SecureChannelState channelNow, UA_SessionState sessionNow, Status why) {
  if (channelNow == channelState && sessionNow == sessionState) return;
  channelState = channelNow;
  sessionState = sessionNow;
  if (config.stateCallback) config.stateCallback(this, channelState, sessionState, why);
}

Status Client::close(Status why) {
  socket = Socket();
  token = {};
  enter(UA_SECURECHANNELSTATE_CLOSED, UA_SESSIONSTATE_CLOSED, why);
  return why;
}

// BadTimeout also when it was woken.
Status Client::await(const Socket& watched, short events, double until, bool wakes) {
  for (;;) {
    if (interrupted) return kBadShutdown;
    const double left = wakes && woken.exchange(false) ? 0 : std::max(until - Milliseconds(), 0.0);
    pollfd both[] = {{watched.fd(), events}, {bell.fd(), POLLIN}};
    ::poll(both, 2, static_cast<int>(std::ceil(left)));
    eventfd_t rings = 0;
    if (both[1].revents != 0) ::eventfd_read(bell.fd(), &rings);
    if (both[0].revents != 0) return kGood;
    if (left == 0) return kBadTimeout;
  }
}

Status Client::call(const std::string& url) {
  const std::optional<Address> address = Split(url);
  const addrinfo hints{.ai_flags = AI_NUMERICSERV, .ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  if (!address || ::getaddrinfo(address->host.c_str(), address->port.c_str(), &hints, &found) != 0)
    return kBadTcpEndpointUrlInvalid;
  Status status = kBadConnectionRejected;
  for (const addrinfo* one = found; one != nullptr && status != kGood; one = one->ai_next) {
    socket = Socket::Call(*one);
    if (socket) status = await(socket, POLLOUT, Milliseconds() + config.timeout);
    if (status == kGood && !socket.connected()) status = kBadConnectionRejected;
  }
  ::freeaddrinfo(found);
  return status;
}

Status Client::receive(Channel::Message& message, double until, bool wakes) {
  for (bool again = false;; again = true) {
    if (auto whole = channel.next(Milliseconds())) {
      message = std::move(*whole);
      heard = Milliseconds();
      return kGood;
    }
    if (channel.fault() != kGood) return channel.fault();
    if (again && Milliseconds() > until) return kBadTimeout;  // however much is dripping in
    if (!socket.send(channel.output)) return kBadConnectionClosed;
    const Status ready =
        await(socket, channel.output.empty() ? POLLIN : POLLIN | POLLOUT, until, wakes);
    if (ready != kGood) return ready;
    if (!socket.receive(channel.input)) return kBadConnectionClosed;
  }
}

bool Client::post(Channel::Kind kind, std::uint32_t service, const Encoder& request) {
  Encoder out;
  Put(out, RequestHeader{service, kind == Channel::kMessage ? token : NodeId{}, ++lastRequest_,
                         config.timeout});
  return channel.send(kind, lastRequest_, out.raw(request.bytes()).bytes(), Milliseconds());
}

Status Client::exchange(Channel::Kind kind, std::uint32_t service, const Encoder& request,
                        std::string& answer) {
  if (!socket) return kBadNotConnected;
  if (interrupted) return kBadShutdown;
  if (!post(kind, service, request)) return kBadRequestTooLarge;
  Channel::Message message{};
  const Status status = receive(message, Milliseconds() + config.timeout);
  if (status == kBadShutdown && interrupted) return status;  // the goodbye is still to be said
  if (status != kGood) return close(status);
  if (message.kind != kind || message.requestId != lastRequest_) return close(kBadUnknownResponse);
  if (message.aborted != kGood) return message.aborted;
  Decoder in(message.body);
  const ResponseHeader header = TakeResponseHeader(in);
  if (!in.ok()) return close(kBadDecodingError);
  if (IsBad(header.result))
    return EndsSession(header.result) ? close(header.result) : header.result;
  if (header.kind != wire::ResponseTo(service)) return close(kBadUnknownResponse);
  answer = in.rest();
  return kGood;
}

Status Client::ask(std::uint32_t service, const Encoder& request, std::string& answer) {
  if (socket && Milliseconds() >= renewDue)
    if (const Status status = renew(); status != kGood) return status;
  return exchange(Channel::kMessage, service, request, answer);
}

Status Client::renew() {
  const std::string nonce = RandomBytes(channel.policy->nonceBytes);
  if (nonce.size() != channel.policy->nonceBytes) return close(kBadInternalError);
  Encoder request;
  request.u32(0).u32(channel.open()).u32(static_cast<std::uint32_t>(channel.mode));
  request.string(nonce).u32(config.secureChannelLifeTime);
  std::string answer;
  const Status status = exchange(Channel::kOpen, wire::kOpenSecureChannel, request, answer);
  if (status != kGood) return close(status);
  Decoder in(answer);
  in.u32();  // the protocol's version
  const std::uint32_t channelId = in.u32(), tokenId = in.u32();
  in.time();
  const double lifetime = std::max(in.u32(), 100U);
  const std::string_view othersNonce = in.view();
  if (!in.ok()) return close(kBadDecodingError);
  if (channel.policy->secure() && othersNonce.size() != nonce.size())
    return close(kBadNonceInvalid);
  channel.id = channelId;
  channel.addToken(tokenId, lifetime, nonce, othersNonce, heard);
  renewDue = heard + lifetime * kRenewsAt;
  return kGood;
}

Status Client::open(const std::string& url, const Policy& policy, SecurityMode mode,
                    Certificate server) {
  channel = Channel(Channel::kClient, config.identity ? &*config.identity : nullptr);
  channel.policy = &policy;
  channel.mode = mode;
  channel.peer = std::move(server);
  if (const Status status = call(url); status != kGood) return close(status);
  channel.hello(url);
  enter(UA_SECURECHANNELSTATE_HEL_SENT, sessionState);
  Channel::Message acknowledge{};
  if (const Status status = receive(acknowledge, Milliseconds() + config.timeout); status != kGood)
    return close(status);
  enter(UA_SECURECHANNELSTATE_OPN_SENT, sessionState);
  const Status status = renew();
  if (status == kGood) enter(UA_SECURECHANNELSTATE_OPEN, sessionState);
  return status;
}

// Nothing is asked, so nothing may come.
Status Client::idle(double until) {
  Channel::Message message{};
  const Status status = receive(message, until, true);
  if (status == kBadTimeout && channel.fault() == kGood) return kGood;
  if (status == kBadShutdown && interrupted) return status;  // the goodbye is still to be said
  return close(status == kGood ? kBadUnknownResponse : status);
}

// A session that isn't closed takes one of the server's few places until it times out. So this is
// waited for even after an interruption, though briefly.
void Client::goodbye() {
  const auto say = [this](Channel::Kind kind, std::uint32_t service, const Encoder& request) {
    if (!post(kind, service, request) || !socket.send(channel.output)) return;
    // The answer to what was interrupted may come first.
    const double until = Milliseconds() + kGoodbyeTime;
    for (double left = kGoodbyeTime; left > 0; left = until - Milliseconds()) {
      pollfd answer{socket.fd(), POLLIN};
      if (::poll(&answer, 1, static_cast<int>(std::ceil(left))) <= 0) return;
      if (!socket.receive(channel.input)) return;
      while (const auto message = channel.next(Milliseconds()))
        if (message->requestId == lastRequest_) return;
      if (channel.fault() != kGood) return;
    }
  };
  if (socket && sessionState != UA_SESSIONSTATE_CLOSED)
    say(Channel::kMessage, wire::kCloseSession, Encoder().u8(true));
  if (socket) say(Channel::kClose, wire::kCloseSecureChannel, {});
  close(kGood);
}

}  // namespace ua
