// The server's port: its slots, its clients' connections, and the plant that the MMS server sees.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <list>

#include "base/lock.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "drivers/bridges/iec61850/iec61850.h"
#include "drivers/bridges/iec61850/server/commands.h"
#include "drivers/bridges/iec61850/server/relay.h"
#include "drivers/bridges/iec61850/server/writes.h"
#include "drivers/bridges/iec61850/wire.h"
#include "point/untold.h"
#include "port/iopass.h"
#include "records/drivertable.h"
#include "route/commands.h"

namespace iec61850 {
namespace {

constexpr double kToAssociate = 20, kListenAgain = 1;  // seconds
constexpr double kTwinTells = 30;                      // seconds; a client of its may be away
constexpr int kPassRest = 10;                          // milliseconds
constexpr std::size_t kUsualClients = 16, kMostClients = 200, kMostUnsent = 8 << 20;

Loop loop;

class Station : public mms::Plant {
 public:
  Station(int commid, const ServerItems& items, mms::Model& model)
      : points(commid, model),
        relay(commid),
        route(WithRelay(RouteOfServer(items, model))),
        server(model, *this, route.terms),
        commands(commid),
        writes(commid, points, server),
        commid_(commid),
        items_(items) {}
  ~Station() override { dropAll("the gateway stops"); }

  void pass(double now);

  ServedPoints points;
  Relay relay;
  const Route route;
  mms::Server server;
  Commands commands;
  Writes writes;
  bool refreshed = false;  // a collecting driver has new values

 private:
  struct Connection {
    Socket socket;
    std::string from;
    std::shared_ptr<mms::Peer> peer;
    double since;
  };

  Route WithRelay(Route own) const {
    own.terms.relays = !relay.empty();
    return own;
  }
  void listen();
  void admit();
  void hear(Connection& connection);
  void drop(Connection& connection);
  void dropAll(const char* why);

  bool controls(const mms::Node& object) const override {
    return points.controlOf(object).has_value();
  }
  void command(const mms::Node& object, Step step, bool on, mms::Done<mms::Cause> done) override {
    commands.give(points.controlOf(object).value_or(-1), step, on, std::move(done), now_);
  }
  void write(const mms::Peer& peer, std::vector<mms::Change> leaves,
             mms::Done<mms::Access> done) override {
    // What it has written is there when it reads next.
    const auto scanned = [this, done = std::move(done)](mms::Access result) {
      points.scan(server, now_);
      done(result);
    };
    const auto begin = [this, &peer, leaves, scanned] {
      peer.association.open() ? writes.write(peer, leaves, scanned, now_)
                              : scanned(mms::Access::kUnavailable);
    };
    // A point's value goes to the group in use, or together with the device's other words.
    const bool bound = leaves.size() == 1 && points.bindingOf(*leaves[0].leaf) != nullptr;
    if (!bound || !fetch(*leaves[0].leaf, begin)) begin();
  }
  bool fetch(mms::Node& node, const std::function<void()>& fetched) override {
    if (!writes.planReads(node, now_)) return false;
    writes.read([this, fetched](mms::Access) {
      points.scan(server, now_);
      fetched();
    });
    return true;
  }
  std::vector<std::string> relayedDevices() const override { return relay.devices(); }
  bool passOn(const std::shared_ptr<mms::Peer>& peer, const mms::Element& service,
              const mms::OnReply& answer) override {
    return relay.pass(*peer, service, answer);
  }

  int commid_;
  const ServerItems& items_;
  Socket listener_;
  std::list<Connection> connections_;
  double now_ = 0, tried_ = 0;
  double served_ = 0;  // clients; what those of that time have missed is this unit's to tell
  int failure_ = 0;    // of the last try to listen
};

void Station::listen() {
  if (listener_ || !mms::HasPassed(kListenAgain, tried_, now_)) return;
  tried_ = now_;
  listener_ = Socket::Listen(route);
  const int failure = listener_ ? 0 : errno;
  if (std::exchange(failure_, failure) != failure || listener_)
    VLOG("port %d, %s:%d: %s\n", commid_ + 1, route.address.c_str(), route.port,
         listener_ ? "listening" : ::strerrordesc_np(failure));
}

// When all places are taken, the oldest connection without an association gives way.
void Station::admit() {
  const std::size_t most = items_.rfc1006_max_num_conns == 0
                               ? kUsualClients
                               : std::min<std::size_t>(items_.rfc1006_max_num_conns, kMostClients);
  std::string from;
  Socket socket = listener_.accept(from);
  loop.watch(listener_, true, false);
  if (!socket) return;
  const auto silent = std::ranges::find_if(
      connections_, [](const Connection& one) { return !one.peer->association.open(); });
  const bool full = connections_.size() >= most, room = !full || silent != connections_.end();
  VLOG("port %d, %s: %s\n", commid_ + 1, from.c_str(), room ? "connected" : "too many clients");
  if (!room) return;
  if (full) silent->peer->association.abort("another client calls");
  socket.keepAlive(items_.hearttime);
  connections_.push_back({std::move(socket), from, server.accept(), now_});
}

// Nothing more is read from a client before all that it has sent is answered.
void Station::hear(Connection& connection) {
  mms::Peer& peer = *connection.peer;
  server.serve(connection.peer, now_);
  if (!peer.congested()) {
    connection.socket.receive(commid_, peer.association);
    server.serve(connection.peer, now_);
  }
  if (peer.association.open()) {
    relay.begin(peer);
    connection.since = now_;
  }
  if (mms::HasPassed(kToAssociate, connection.since, now_) && !peer.association.open())
    peer.association.abort("no association in time");
  if (peer.association.transport().output().size() > kMostUnsent)
    peer.association.abort("it doesn't take what it is sent");
}

void Station::drop(Connection& connection) {
  mms::Peer& peer = *connection.peer;
  VLOG("port %d, %s: %s\n", commid_ + 1, connection.from.c_str(), peer.association.whyClosed());
  relay.end(peer);
  writes.leave(peer);
  server.leave(peer);
}

void Station::dropAll(const char* why) {
  for (Connection& connection : connections_) {
    connection.peer->association.abort(why);
    connection.socket.send(commid_, connection.peer->association);
    drop(connection);
  }
  connections_.clear();
  listener_ = {};
}

// The unit in reserve of a redundant pair takes no clients, so that they find the other one.
void Station::pass(double now) {
  now_ = now;
  if (IsSendDatatoPort(commid_)) {
    served_ = now;
    listen();
  } else {
    dropAll("this unit doesn't hold the send right");
    server.forgetReports(served_, TwinSentAt - kTwinTells);
  }
  if (listener_) admit();
  if (points.look(server, now, refreshed)) refreshed = false;
  for (Connection& connection : connections_) hear(connection);
  commands.tick(now);
  writes.tick(now);
  server.tick(now);
  bool open = false;
  connections_.remove_if([&](Connection& connection) {
    mms::Association& association = connection.peer->association;
    connection.socket.send(commid_, association);
    open |= association.open();
    if (association.closed())
      drop(connection);
    else
      loop.watch(connection.socket, !connection.peer->congested(),
                 !association.transport().output().empty());
    return association.closed();
  });
  SetPortOpen(commid_, open);
}

struct IEC61850SERVERPORTDEF : ServerItems {
  int commid = 0;
  std::unique_ptr<mms::Model> model;
  std::unique_ptr<Station> station;
};
using Port = IEC61850SERVERPORTDEF;

Station* StationOf(int commid) {
  const Port* port = PortOf<Port>(commid);
  return port != nullptr ? port->station.get() : nullptr;
}

template <class Visit>
void ForEachStation(Visit visit) {
  for (const int commid : PortsOf("IEC61850SERVER"))
    if (Station* station = StationOf(commid)) visit(*station);
}

// Each server shows those of what it serves.
int Iec61850ServerVersionMessage(int commid, int, char* hwVersion, char* swVersion) {
  ForEachStation([=](Station& station) {
    station.points.showVersions(station.server, commid, hwVersion, swVersion, TimeEx2());
  });
  return TRUE;
}

}  // namespace

void WakeServer() { loop.wake(); }

}  // namespace iec61850

using namespace iec61850;

void IEC61850ServerReadGlobalConfig() {
  DebugPrint("entry IEC61850ServerReadGlobalConfig");
  SetIec61850ServerVersionMessage(Iec61850ServerVersionMessage);
  DebugPrint("global init succeed.");
  DebugPrint("leave IEC61850ServerReadGlobalConfig");
}

void IEC61850ServerReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = NewPort<Port>(commid);
  if (port == nullptr) return;
  port->read(kit::Items::Protocol(configbuf, len));
  ConsolePrint("pPortParam->maxcallingservenumber = %d\n", port->max_services_calling);
}

void IEC61850ServerReadConfig(int commid) {
  Port* port = PortOf<Port>(commid);
  if (port == nullptr) return;
  ConsolePrint("IEC61850ServerReadConfig: commid = %d\n", commid + 1);
  DebugPrint("mmslite_init");
  port->model = LoadModel(commid, Format("iec61850server_port%d.cid", commid + 1),
                          {.singleBlocksUnnumbered = port->rcb_name_no_index});
}

// By now the pass-through ports have told their logical devices.
void IEC61850ServerProcessGlobalConfig() {
  DebugPrint("iec61850server Process GlobalConfig");
  const VeloxLock lock;
  for (const int commid : PortsOf("IEC61850SERVER"))
    if (Port& port = *PortOf<Port>(commid); port.model)
      port.station = std::make_unique<Station>(commid, port, *port.model);
  DebugPrint("iec61850server sclsrvr pthread_create");
  loop.start([](double now) { ForEachStation([now](Station& station) { station.pass(now); }); },
             kPassRest);
}

void IEC61850ServerTimer(int commid) { IsExtInfoPtr(commid); }

void IEC61850YkYtProcess(int commid, unsigned char* buf, int len) {
  Station* station = StationOf(commid);
  const auto answer = kit::Control::Read(buf, len);
  if (station == nullptr || !answer) return;
  station->commands.hear(*answer);
  loop.wake();
}

void IEC61850ServerWriteOperationProcess(int commid, int writeoperation, int datavalue,
                                         int operationresult) {
  Station* station = StationOf(commid);
  if (station == nullptr) return;
  if (writeoperation >= kFirstRelayed) return station->relay.hear(operationresult == 0);
  station->writes.hear(writeoperation, datavalue, operationresult == 0);
  loop.wake();
}

void IEC61850SendReportControlBlock(int) {
  ForEachStation([](Station& station) { station.refreshed = true; });
  loop.wake();
}

void IEC61850SERVERExit(int commid) {
  loop.stop();
  DeletePort<Port>(commid);
  ConsolePrint("iec61850server[commid=%d] exit\n", commid + 1);
}

void IEC61850ServerReleaseGlobalConfig() {
  loop.stop();
  DebugPrint("mmslite quit");
}

extern constinit const FUNCTION_CALL IEC61850ServerDriver = {
    .Account = "IEC61850SERVER Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrIEC61850ServerConfigInfo,
    .ReadProtocolConfig = IEC61850ServerReadProtocolConfig,
    .ReadConfig = IEC61850ServerReadConfig,
    .Timer = IEC61850ServerTimer,
    .YkYtProcess = IEC61850YkYtProcess,
    .ProtocolExit = IEC61850SERVERExit,
    .WriteOperationProcess = IEC61850ServerWriteOperationProcess,
    .ReadGlobalConfig = IEC61850ServerReadGlobalConfig,
    .ProcessGlobalConfig = IEC61850ServerProcessGlobalConfig,
    .ReleaseGlobalConfig = IEC61850ServerReleaseGlobalConfig,
    .SendReportControlBlock = IEC61850SendReportControlBlock,
    .Connections = CONNECTIONS_OWN,
    .Role = ROLE_IEC61850_SERVER,
};
