// Inside the server. Serve() turns what a connection has received into its answers, Tick() runs
// the timers; neither touches a socket or reads the interval clock, so tests drive them directly.
// Times are milliseconds.
//
// A client that doesn't read is neither listened to nor published to until its output has left.
// What changes meanwhile waits in the bounded queues of its monitored items.
#pragma once

#include <deque>
#include <list>
#include <map>

#include "stacks/opcua/channel.h"
#include "stacks/opcua/server.h"
#include "stacks/opcua/socket.h"

namespace ua {

namespace most {
inline constexpr std::size_t kConnections = 48;
inline constexpr std::size_t kSessions = 32;
inline constexpr std::size_t kWaitingOutput = 256 << 10;  // beyond it a connection is congested
inline constexpr std::size_t kStrangersBytes = 64 << 10;  // of a request before the login
inline constexpr std::size_t kOperations = 20000;         // in a request
inline constexpr std::size_t kBrowsed = 1000;             // nodes or paths in a request
inline constexpr std::size_t kContinuations = 32;         // of a session
inline constexpr std::size_t kPublishRequests = 32;       // of a session
inline constexpr std::size_t kSubscriptions = 128;        // these three of the whole server
inline constexpr std::size_t kItems = 100000;
inline constexpr std::size_t kQueuePlaces = 1000000;  // beyond each item's first
}  // namespace most

// Sampling and publishing happen at whole multiples of their intervals, which are multiples of
// this one. So items are sampled together, and just before they are published.
inline constexpr double kShortestInterval = 50;
double RevisedInterval(double asked);
double NextMultiple(double now, double interval);

struct Connection {
  Connection(const Identity* identity, double now)
      : channel(Channel::kServer, identity), heard(now) {
    channel.takes = most::kStrangersBytes;
  }
  bool congested() const { return channel.output.size() > most::kWaitingOutput; }

  Socket socket;
  Channel channel;
  std::string url;  // that the client has called
  double heard;     // its last message
  std::uint32_t lastToken = 0;
  bool backlog = false;  // more requests may have been received
  bool closed = false;
};

// What an answer needs to find its request.
struct PendingRequest {
  std::uint32_t requestId = 0;
  RequestHeader header;
};

enum class Timestamps : std::uint32_t { kSource, kServer, kBoth, kNeither };

// The attribute that a client reads or monitors.
struct ReadTarget {
  Status status = kGood;
  const Node* node = nullptr;
  Attribute attribute{};
  std::string range;
};
ReadTarget TakeReadTarget(Decoder& in, NodeStore& nodes);
DataValue Sample(const ReadTarget& target);
void Stamp(DataValue& value, Attribute attribute, Timestamps wanted, DateTime now);

struct MonitoredItem {
  enum Mode : std::uint32_t { kDisabled, kSampling, kReporting };
  enum Trigger : std::uint32_t { kStatus, kValue, kTimestamp };
  struct Parameters {
    std::uint32_t clientHandle = 0;
    double interval = 0;
    Trigger trigger = kValue;
    double deadband = 0;
    std::uint32_t queueSize = 1;
    bool discardOldest = true;
  };

  ReadTarget target;
  Mode mode = kDisabled;
  Timestamps timestamps{};
  Parameters parameters;
  double due = 0;
  std::optional<DataValue> last;  // that was queued
  std::vector<DataValue> queue;
  bool listed = false;  // in its subscription's `reporting`
};

struct Subscription {
  double interval = 0;
  std::uint32_t lifetimeCount = 0, keepAliveCount = 0, mostNotifications = 0;
  std::uint8_t priority = 0;
  bool enabled = true;

  std::map<std::uint32_t, MonitoredItem> items;
  std::uint32_t lastItem = 0;
  std::size_t queuePlaces = 0;          // beyond each item's first
  std::deque<std::uint32_t> reporting;  // items that have something to report
  double sampleDue = 0, publishDue = 0;
  std::uint32_t unasked = 0;   // intervals without a request to publish
  std::uint32_t silent = 0;    // intervals without a message
  std::optional<double> late;  // since then a message waits for a request
  std::uint32_t sequence = 1;  // of the next message
  std::deque<std::pair<std::uint32_t, std::string>> unacknowledged;
};

struct BrowseCursor {
  enum Direction : std::uint32_t { kForward, kInverse, kBoth };

  const Node* node = nullptr;
  Direction direction = kForward;
  const Node* type = nullptr;  // null: any
  bool subtypes = false;
  std::uint32_t classes = 0, fields = 0, most = 0;
  std::size_t next = 0;
};

struct Session {
  struct PublishRequest {
    PendingRequest asked;
    double since;
    std::vector<Status> acknowledged;
  };

  NodeId token;
  Connection* connection = nullptr;  // null until its client is back
  SecurityMode mode{};               // of the channel that made it
  Certificate client;
  std::string nonce;
  std::optional<std::string> user;  // once it is activated; empty for an anonymous one
  double timeout = 0, heard = 0;
  std::map<std::uint32_t, BrowseCursor> continuations;
  std::map<std::uint32_t, Subscription> subscriptions;
  std::deque<PublishRequest> publishRequests;
  std::deque<std::pair<std::uint32_t, std::uint32_t>> timedOut;  // subscription, its sequence
};

struct Server {
  ServerConfig config;
  NodeStore nodes;
  Socket listener;
  double acceptsFrom = 0, tickDue = 0;
  std::list<Connection> connections;
  std::list<Session> sessions;
  std::uint32_t lastId = 0;  // of channels, sessions, subscriptions and continuation points

  std::uint32_t nextId() { return ++lastId != 0 ? lastId : ++lastId; }
};

// A request in work. Its service reads all of `in` before it changes anything, and writes the
// answer, from behind the header, to `out`. A bad result is answered by a fault instead.
struct Call {
  Server& server;
  Connection& connection;
  PendingRequest asked;
  Decoder& in;
  double now;
  Session* session = nullptr;
  Encoder out;
  bool answersLater = false;

  // The operations of a request. What is wrong with their number is told by verdict().
  std::size_t operations(std::size_t most = most::kOperations);
  std::vector<std::uint32_t> numbers();  // operations that are one number each
  Status verdict() const { return in.ok() ? count : kBadDecodingError; }
  Status results(const std::vector<Status>& each);  // ends the answer with them
  bool overflows() const { return out.size() > connection.channel.room(); }
  Status count = kGood;
};

// connections.cpp
Connection* Admit(Server& server, double now);  // null: all places are taken by sessions
void Serve(Server& server, Connection& connection, double now);
double Tick(Server& server, double now);  // when it is due again
void Answer(Connection& connection, const PendingRequest& asked, Status result,
            std::string_view body, double now);
// serverobject.cpp
void AddServerObject(Server& server);
// sessions.cpp
Status FindServers(Call& call);
Status GetEndpoints(Call& call);
// The oldest session whose client has gone gives its subscriptions to those who are there.
bool FreeSubscriptions(Server& server);
Status CreateSession(Call& call);
Status ActivateSession(Call& call);
Status CloseSession(Call& call);
// view.cpp
Status Browse(Call& call);
Status BrowseNext(Call& call);
Status TranslateBrowsePaths(Call& call);
Status RegisterNodes(Call& call);
Status UnregisterNodes(Call& call);
Status Read(Call& call);
Status Write(Call& call);
// subscriptions.cpp
Status CreateSubscription(Call& call);
Status ModifySubscription(Call& call);
Status SetPublishingMode(Call& call);
Status DeleteSubscriptions(Call& call);
Status Publish(Call& call);
Status Republish(Call& call);
Subscription* UseSubscription(Session& session, std::uint32_t id);  // which keeps it alive
void RefusePublishRequests(Session& session, Status why, double now);
double TickSubscriptions(Session& session, double now);
// monitoring.cpp
Status CreateMonitoredItems(Call& call);
Status ModifyMonitoredItems(Call& call);
Status SetMonitoringMode(Call& call);
Status DeleteMonitoredItems(Call& call);
void SampleItems(Subscription& subscription, double now);
ExtensionObject TakeNotifications(Subscription& subscription, std::size_t room);

}  // namespace ua
