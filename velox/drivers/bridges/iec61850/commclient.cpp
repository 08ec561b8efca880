// The pass-through. Each client of the server gets an association of its own to the IED, so that
// report blocks, selections and open files stay its own. Requests go down under new invoke ids;
// answers and what the IED says unasked come back as they are. To obtain a file, the IED in turn
// asks the client for it.
#include <algorithm>
#include <cstring>

#include "base/time/xtime.h"
#include "drivers/bridges/iec61850/iec61850.h"
#include "drivers/bridges/iec61850/passthrough.h"
#include "drivers/bridges/iec61850/wire.h"
#include "port/iopass.h"
#include "records/drivertable.h"
#include "route/commands.h"

namespace iec61850 {
namespace {

constexpr double kTimeOut = 20, kRest = 2;  // seconds for an answer, and between two calls
constexpr double kPatience = 5;             // that a request may wait to leave
constexpr int kHeartbeat = 30, kServicesUntilCall = 50;
constexpr int kPassRest = 50;  // milliseconds
constexpr std::size_t kLongerInvokeId = 4;

struct Request {
  mms::Buffer service;
  mms::OnReply answer;
  double since;
};

struct Calling {
  std::size_t max_segsize = 0;
  Link link;
  std::size_t route = 0;
  std::size_t untried = 0;  // addresses that this call has yet to try
  double failedAt = 0;
  int refused = 0;  // services since the last call
  bool opened = false;
  bool holds = false;  // the client may have something at the IED: a block, a selection, a file
  std::vector<Request> early;  // wait for the association
};

struct IEC61850COMMCLIENTPORTDEF : CallerItems {
  int commid = 0;
  std::vector<Route> routes;
  std::map<mms::Peer*, Calling> callings;
};
using Port = IEC61850COMMCLIENTPORTDEF;

Loop loop;

// The answer is for the association that asked, not for a later one.
bool AskUpstream(mms::Peer& upstream, Calling& calling, std::uint32_t id,
                 const mms::Element& service) {
  if (service.tag != mms::kFileOpen && service.tag != mms::kFileRead &&
      service.tag != mms::kFileClose)
    return false;
  upstream.ask(service.whole, [asker = std::weak_ptr(calling.link.client), id](const auto& reply) {
    if (const auto client = asker.lock())
      client->association.send(mms::Numbered(reply.pdu, id, reply.rest));
    loop.wake();
  });
  WakeServer();
  return true;
}

void Call(Port& port, mms::Peer& upstream, Calling& calling, double now) {
  Route route = port.routes[calling.route];
  route.terms.mostPdu = std::min(route.terms.mostPdu, calling.max_segsize - kLongerInvokeId);
  route.terms.relays = true;
  --calling.untried;
  calling.link.call(route, kTimeOut, kHeartbeat, now);
  calling.link.client->onUnconfirmed = [&upstream](const mms::Element& pdu) {
    upstream.association.send(pdu.whole);
    WakeServer();
  };
  calling.link.client->onRequest = [&upstream, &calling](std::uint32_t id, const auto& service) {
    return AskUpstream(upstream, calling, id, service);
  };
}

void Initiate(Port& port, Calling& calling) {
  calling.untried = port.routes.size();
  calling.refused = 0;
  DebugPrint("commclient initiate pthread_create");
}

void LinkEnded(Port& port, mms::Peer& upstream, Calling& calling, double now) {
  VLOG("port %d, %s: %s\n", port.commid + 1, port.routes[calling.route].address.c_str(),
       calling.link.client->association.whyClosed());
  calling.link.hangUp(port.commid);
  calling.route = (calling.route + 1) % port.routes.size();
  if (!std::exchange(calling.opened, false)) calling.failedAt = now;
  // It would wait for ever for the reports that it has enabled.
  if (std::exchange(calling.holds, false)) upstream.association.abort("an IED behind it is gone");
  if (calling.untried > 0) return;
  for (const Request& request : std::exchange(calling.early, {})) request.answer({});
}

void Serve(Port& port, mms::Peer& upstream, Calling& calling, double now) {
  if (!calling.link.client && calling.untried > 0) Call(port, upstream, calling, now);
  if (calling.link.open()) {
    calling.opened = true;
    calling.untried = 0;
    for (Request& request : std::exchange(calling.early, {})) {
      const mms::Tag tag = mms::Parse(request.service).tag;
      calling.holds |= tag == mms::kWrite || tag == mms::kDefineList || tag == mms::kFileOpen;
      // It may be a control, which must not leave when nobody expects it any more.
      if (mms::HasPassed(kPatience, request.since, now))
        request.answer({});
      else
        calling.link.client->ask(std::move(request.service), std::move(request.answer), kPatience);
    }
  }
  calling.link.serve(port.commid, loop, now);
  if (calling.link.open() && !calling.early.empty()) loop.wake();
  if (calling.link.ended()) LinkEnded(port, upstream, calling, now);
  if (!calling.link.client && calling.untried > 0) loop.wake();
}

void Pass(double now) {
  for (const int commid : PortsOf("IEC61850COMMCLIENT")) {
    Port& port = *PortOf<Port>(commid);
    bool open = false;
    for (auto& [upstream, calling] : port.callings) {
      Serve(port, *upstream, calling, now);
      open |= calling.link.open();
    }
    SetPortOpen(commid, open);
  }
}

// False while the IED is known to be away.
bool Queue(Port& port, const Indication& indication) {
  const auto found = port.callings.find(indication.upstream);
  if (found == port.callings.end() || !IsSendDatatoPort(port.commid)) return false;
  Calling& calling = found->second;
  if (!calling.link.client && calling.untried == 0) {
    if (++calling.refused < kServicesUntilCall &&
        !mms::HasPassed(kRest, calling.failedAt, TimeEx2()))
      return false;
    Initiate(port, calling);
  }
  const auto answer = [done = indication.answer](const mms::Reply& reply) {
    done(reply);
    WakeServer();
  };
  calling.early.push_back({mms::Copy(indication.service), answer, TimeEx2()});
  return true;
}

void Release(Port& port, mms::Peer* upstream) {
  const auto found = port.callings.find(upstream);
  if (found == port.callings.end()) return;
  DebugPrint("commclient disconnect pthread_create");
  found->second.link.hangUp(port.commid);
  port.callings.erase(found);
}

}  // namespace
}  // namespace iec61850

using namespace iec61850;

void IEC61850CommClientReadGlobalConfig() {
  PrintRoot();
  DebugPrint("commclient global init succeed.");
  DebugPrint("commclient acse init succeed.");
}

void IEC61850CommClientReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = NewPort<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->read(items);
  port->sclparsemode = std::clamp(items.next().number(), 0, 1);
}

void IEC61850CommClientReadConfig(int commid) {
  Port* port = PortOf<Port>(commid);
  if (port == nullptr) return;
  ConsolePrint("IEC61850CommClientReadConfig: commid = %d\n", commid + 1);
  const auto model = LoadModel(commid, *port);
  if (!model) return;
  for (const std::size_t which : {0, 1})
    if (Route route = RouteTo(*port, *model, which); !route.address.empty())
      port->routes.push_back(std::move(route));
  if (port->routes.empty()) VLOG("port %d has no address for its IED\n", commid + 1);
  for (const auto& device : model->devices)
    if (device->name.find("LD0") == std::string::npos)
      SetIec61850LDeviceName(commid, device->name.c_str());
  DebugPrint("IEC61850CommClientReadConfig complete");
}

void IEC61850CommClientProcessGlobalConfig() {
  DebugPrint("iec61850CommClient Process GlobalConfig");
  DebugPrint("commclient mmslite goose pthread_create");
  loop.start(Pass, kPassRest);
}

void IEC61850CommClientTimer(int commid) { IsExtInfoPtr(commid); }

void IEC61850CommClientWriteOperationProcess(int commid, int writeoperation, int, int) {
  Port* port = PortOf<Port>(commid);
  if (port == nullptr) return;
  const PROV_WRITEOPERATION_DEF& pending = SioParam[commid].m_psVelox->ProvWriteOperationMsg;
  void* const parameter = pending.m_pParamter;
  if (parameter == nullptr) return;
  if (writeoperation == kRelease) return Release(*port, static_cast<mms::Peer*>(parameter));
  if (writeoperation == kInitiate && !port->routes.empty()) {
    std::int32_t size = 0;
    std::memcpy(&size, pending.m_strLDevicename, sizeof size);
    Calling& calling = port->callings[static_cast<mms::Peer*>(parameter)];
    calling.max_segsize = static_cast<std::size_t>(size);
    Initiate(*port, calling);
  } else if (std::ranges::count(kRelayedServices, writeoperation, &RelayedService::code) != 0 &&
             SioParam[commid].m_psVelox->PortType != PORT_FORWARDING) {
    const bool taken = Queue(*port, *static_cast<const Indication*>(parameter));
    WRITEOPERATION_PARAM answer{pending.m_iWriteOperateCommand, taken ? 1 : 0,
                                pending.OperationValue, 1};
    SendWriteOperationCommand(commid, &answer);
  }
  loop.wake();
}

void IEC61850CommClientExit(int commid) {
  loop.stop();
  if (Port* port = PortOf<Port>(commid))
    for (auto& [upstream, calling] : port->callings) calling.link.hangUp(commid);
  DeletePort<Port>(commid);
}

void IEC61850CommClientReleaseGlobalConfig() {
  loop.stop();
  DebugPrint("commclient_global_release");
}

extern constinit const FUNCTION_CALL IEC61850CommClientDriver = {
    .Account = "IEC61850COMMCLIENT Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrIEC61850CommClientConfigInfo,
    .ReadProtocolConfig = IEC61850CommClientReadProtocolConfig,
    .ReadConfig = IEC61850CommClientReadConfig,
    .Timer = IEC61850CommClientTimer,
    .ProtocolExit = IEC61850CommClientExit,
    .WriteOperationProcess = IEC61850CommClientWriteOperationProcess,
    .ReadGlobalConfig = IEC61850CommClientReadGlobalConfig,
    .ProcessGlobalConfig = IEC61850CommClientProcessGlobalConfig,
    .ReleaseGlobalConfig = IEC61850CommClientReleaseGlobalConfig,
    .Connections = CONNECTIONS_OWN,
    .Role = ROLE_IEC61850_PASS_THROUGH,
    .SilentSeconds = 0,
};
