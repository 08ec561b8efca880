#include "stacks/s7/client.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace s7 {
namespace {

using Clock = std::chrono::steady_clock;

constexpr int kGlance = 50;  // ms between two looks at `interrupted`
constexpr std::size_t kMostItems = 20, kMostMessage = 4096;

int Fail(Client& client, int result) {
  Cli_Disconnect(client);
  return result;
}

bool Ready(const Client& client, short events, Clock::time_point deadline) {
  pollfd watched{client.socket, events, 0};
  while (!client.interrupted && Clock::now() < deadline)
    if (::poll(&watched, 1, kGlance) > 0) return true;
  return false;
}

bool WouldWait() { return errno == EAGAIN || errno == EINTR; }

// False when the connection has ended.
bool Receive(Client& client, isotcp::Connection& link) {
  std::uint8_t bytes[2048];
  const ssize_t count = ::recv(client.socket, bytes, sizeof bytes, 0);
  if (count > 0) link.receive({bytes, static_cast<std::size_t>(count)});
  return count > 0 || (count < 0 && WouldWait());
}

// Moves bytes both ways until `done` says so.
template <class Done>
int Pump(Client& client, isotcp::Connection& link, Done&& done) {
  const auto deadline = Clock::now() + client.patience;
  while (!done()) {
    const Bytes output = link.output();
    if (link.state() == isotcp::State::kClosed) return Fail(client, kConnectionLost);
    if (!Ready(client, output.empty() ? POLLIN : POLLOUT, deadline)) return Fail(client, kTimedOut);
    if (output.empty()) {
      if (!Receive(client, link)) return Fail(client, kConnectionLost);
      continue;
    }
    const ssize_t count = ::send(client.socket, output.data(), output.size(), MSG_NOSIGNAL);
    if (count < 0 && !WouldWait()) return Fail(client, kConnectionLost);
    if (count > 0) link.taken(count);
  }
  return kOk;
}

// The request carries client.reference; what answers another one is passed over.
template <class Take>
int Ask(Client& client, const Buffer& request, Take&& take) {
  if (!client.link) return kNotConnected;
  if (request.size() > static_cast<std::size_t>(client.pduLength)) return kBadRequest;
  isotcp::Connection& link = *client.link;
  link.send(request);
  int result = kOk;
  const int line = Pump(client, link, [&] {
    while (const auto message = link.next()) {
      const auto answer = Answer::Read(*message);
      if (!answer || answer->reference != client.reference) continue;
      result = take(*answer);
      return true;
    }
    return false;
  });
  return line != kOk ? line : result;
}

int AskService(Client& client, const Buffer& request) {
  return Ask(client, request, [&](const Answer& answer) { return TakeService(answer, request); });
}

// A connection for controls is idle for days: the system's probes find out when it has died.
bool OpenSocket(Client& client) {
  sockaddr_in peer{.sin_family = AF_INET, .sin_port = htons(client.port)};
  if (::inet_pton(AF_INET, client.address.c_str(), &peer.sin_addr) != 1) return false;
  client.socket = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (client.socket < 0) return false;
  constexpr int kOptions[][3] = {{IPPROTO_TCP, TCP_NODELAY, 1},
                                 {SOL_SOCKET, SO_KEEPALIVE, 1},
                                 {IPPROTO_TCP, TCP_KEEPIDLE, 10},
                                 {IPPROTO_TCP, TCP_KEEPINTVL, 3},
                                 {IPPROTO_TCP, TCP_KEEPCNT, 3}};
  for (const auto& [level, name, value] : kOptions)
    ::setsockopt(client.socket, level, name, &value, sizeof value);
  // What hasn't arrived when the connection is given up must not arrive when the line is back.
  const linger drop{.l_onoff = 1, .l_linger = 0};
  ::setsockopt(client.socket, SOL_SOCKET, SO_LINGER, &drop, sizeof drop);
  if (::connect(client.socket, reinterpret_cast<sockaddr*>(&peer), sizeof peer) != 0 &&
      errno != EINPROGRESS)
    return false;
  int error = 0;
  socklen_t size = sizeof error;
  return Ready(client, POLLOUT, Clock::now() + client.patience) &&
         ::getsockopt(client.socket, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
}

Buffer Tsap(std::uint16_t tsap) {
  return {static_cast<std::uint8_t>(tsap >> 8), static_cast<std::uint8_t>(tsap)};
}

bool Sound(std::span<const TS7DataItem> items) {
  return !items.empty() && items.size() <= kMostItems &&
         std::ranges::all_of(items, &TS7DataItem::sound);
}

}  // namespace

Client::~Client() { Cli_Disconnect(*this); }

void Cli_SetConnectionType(Client& client, int type) { client.connectionType = type; }

void Cli_SetConnectionParams(Client& client, const std::string& address, std::uint16_t localTsap,
                             std::uint16_t remoteTsap) {
  client.address = address;
  client.localTsap = localTsap;
  client.remoteTsap = remoteTsap;
}

int Cli_Connect(Client& client) {
  Cli_Disconnect(client);
  if (!OpenSocket(client)) return Fail(client, kUnreachable);
  isotcp::Connection& link = client.link.emplace(
      isotcp::Role::kCalling, isotcp::Options{.localTsap = Tsap(client.localTsap),
                                              .remoteTsap = Tsap(client.remoteTsap),
                                              .mostMessage = kMostMessage});
  int result = Pump(client, link, [&link] {
    link.next();
    return link.state() == isotcp::State::kOpen;
  });
  if (result != kOk) return result;
  client.pduLength = Client::kPduAskedFor;
  result = Ask(client, SetupRequest(++client.reference, client.pduLength),
               [&](const Answer& answer) { return TakeSetup(answer, client.pduLength); });
  return result != kOk ? Fail(client, result) : kOk;
}

int Cli_ConnectTo(Client& client, const std::string& address, int rack, int slot) {
  const auto tsap =
      static_cast<std::uint16_t>(client.connectionType * 0x100U + rack * 0x20U + slot);
  Cli_SetConnectionParams(client, address, 0x0100, tsap);
  return Cli_Connect(client);
}

void Cli_Disconnect(Client& client) {
  if (client.socket >= 0) ::close(client.socket);
  client.socket = -1;
  client.link.reset();
  client.pduLength = 0;
}

bool Cli_GetConnected(Client& client) {
  if (!client.link) return false;
  isotcp::Connection& link = *client.link;
  pollfd watched{client.socket, POLLRDHUP, 0};
  const bool alive = ::poll(&watched, 1, 0) <= 0 && Receive(client, link);
  while (link.next()) {
  }
  if (!alive || link.state() != isotcp::State::kOpen) Cli_Disconnect(client);
  return client.link.has_value();
}

int Cli_SetSessionPassword(Client& client, std::string_view password) {
  return AskService(client, PasswordRequest(++client.reference, password));
}

int Cli_ClearSessionPassword(Client& client) {
  return AskService(client, ClearPasswordRequest(++client.reference));
}

int Cli_SetPlcDateTime(Client& client, const std::tm& time) {
  return AskService(client, ClockRequest(++client.reference, time));
}

int Cli_ReadArea(Client& client, int area, int dbNumber, int start, int amount, int wordLen,
                 std::uint8_t* data) {
  TS7DataItem rest{area, wordLen, kOk, dbNumber, start, amount, data};
  if (!rest.sound()) return kBadRequest;
  if (!client.link) return kNotConnected;
  const int most = (client.pduLength - kReadOverhead) & ~3;
  while (rest.Amount > 0) {
    TS7DataItem piece = rest;
    piece.Amount = std::min(rest.Amount, most);
    if (const int result = Cli_ReadMultiVars(client, {&piece, 1})) return result;
    if (piece.Result != kOk) return piece.Result;
    rest.Start += rest.numbered() ? piece.Amount / 2 : piece.Amount;
    rest.Amount -= piece.Amount;
    rest.pdata += piece.Amount;
  }
  return kOk;
}

int Cli_ReadMultiVars(Client& client, std::span<TS7DataItem> items) {
  if (!Sound(items)) return kBadRequest;
  return Ask(client, ReadRequest(++client.reference, items),
             [items](const Answer& answer) { return TakeRead(answer, items); });
}

int Cli_WriteMultiVars(Client& client, std::span<TS7DataItem> items) {
  const auto half = [](const TS7DataItem& item) { return item.numbered() && item.Amount % 2 != 0; };
  if (!Sound(items) || std::ranges::any_of(items, half)) return kBadRequest;
  return Ask(client, WriteRequest(++client.reference, items),
             [items](const Answer& answer) { return TakeWrite(answer, items); });
}

}  // namespace s7
