// The client's slots, its two connections, and the order of its work: read everything, enable the
// reports, poll what they don't tell.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "driverkit/devices/schedule.h"
#include "drivers/bridges/iec61850/client/port.h"
#include "drivers/bridges/iec61850/iec61850.h"
#include "drivers/bridges/otherline.h"
#include "port/iopass.h"
#include "port/silence.h"
#include "records/drivertable.h"

namespace iec61850 {
namespace {

// In seconds.
constexpr double kCallAgain = 2, kUsualTimeOut = 10, kUsualPoll = 5, kAskAgain = 20;
constexpr double kQuiet = 2;
constexpr std::size_t kNameText = 36;
constexpr int kPassRest = 50;  // milliseconds

Loop loop;

void Call(ClientPort& port, std::size_t index) {
  IEC61850DEVICEDEF& device = port.m_psDevices[index];
  device.calledAt = port.now;
  device.link.call(device.route, port.timeOut > 0 ? port.timeOut : kUsualTimeOut, port.hearttime,
                   port.now);
  device.link.client->onUnconfirmed = [&port, index](const mms::Element& pdu) {
    if (index != port.CurrentSelidx) return;
    if (const auto report = mms::Report::Read(pdu)) TakeReport(port, *report);
    if (const auto news = mms::ControlNews::Read(pdu)) TakeControlNews(port, *news);
  };
}

bool HasConnection(const ClientPort* port) {
  return port != nullptr && std::ranges::any_of(port->m_psDevices, [](const auto& device) {
           return device.link.open();
         });
}

// An IED that stays away is logged once.
void LinkEnded(ClientPort& port, std::size_t index) {
  IEC61850DEVICEDEF& device = port.m_psDevices[index];
  const std::string why = device.link.client->association.whyClosed();
  if (std::exchange(device.lastFailure, why) != why)
    VLOG("port %d, %s: %s\n", port.commid + 1, device.route.address.c_str(), why.c_str());
  device.link.hangUp(port.commid);
  if (!std::exchange(device.up, false)) return;
  GiveUpSettingRead(port, index);
  if (!HasConnection(&port) &&
      !HasConnection(PortOf<ClientPort>(bridges::OtherLineOf(port.commid))))
    InvalidateAll(port);
  if (index != port.CurrentSelidx) return;
  GiveUpControls(port);
  GiveUpReports(port);
  port.session = {};
}

bool LeadToOneIed(const Route& one, const Route& other) {
  return one.address == other.address && one.port == other.port &&
         one.terms.remote == other.terms.remote;
}

bool HaveACommonPoint(const ClientPort& one, const ClientPort& other) {
  return std::ranges::any_of(one.szAllDataValue, [&other](const ALLDATAVALUE& row) {
    return other.rowsOf.contains(other.remote_vmd_ctrl->find(row.leaf->fullName()));
  });
}

// IEDs may share their file, and what a port's line leaves out is the file's. So a port may have
// another IED as its second way: while its own one is off, its orders move that one's switches.
// Only who answers counts, for lines name addresses that nobody has.
void LogSharedIed(const ClientPort& port, IEC61850DEVICEDEF& device) {
  if (device.shared) return;
  for (const int commid : PortsOf("IEC61850CLIENT")) {
    if (SioParam[commid].MasterPort == SioParam[port.commid].MasterPort) continue;
    ClientPort& other = *PortOf<ClientPort>(commid);
    for (IEC61850DEVICEDEF& theirs : other.m_psDevices) {
      if (!LeadToOneIed(device.route, theirs.route) || !HaveACommonPoint(port, other)) continue;
      device.shared = theirs.shared = true;
      const auto [first, second] = std::minmax(port.commid, commid);
      VLOG("ports %d and %d both have their points from %s\n", first + 1, second + 1,
           device.route.address.c_str());
    }
  }
}

void Connect(ClientPort& port, std::size_t index) {
  IEC61850DEVICEDEF& device = port.m_psDevices[index];
  if (IsSendDatatoPort(port.commid) && !device.link.client && !device.route.address.empty() &&
      mms::HasPassed(kCallAgain, device.calledAt, port.now))
    Call(port, index);
  device.link.serve(port.commid, loop, port.now);
  if (device.link.ended()) return LinkEnded(port, index);
  if (!device.link.open() || std::exchange(device.up, true)) return;
  device.lastFailure.clear();
  VLOG("port %d, %s: associated\n", port.commid + 1, device.route.address.c_str());
  LogSharedIed(port, device);
}

// An IED that only reports is as quiet as one behind a cut of this unit's cable.
void AskForWord(ClientPort& port) {
  if (!MayBeCutOff() || !mms::HasPassed(kQuiet, SioParam[port.commid].PortRecvDataTime, port.now))
    return;
  mms::Client& client = *port.current().link.client;
  if (client.waiting() == 0) client.ask(mms::Wrap(mms::kIdentify), [](const mms::Reply&) {});
  NoteMissingWord(port.commid);
}

// After a gap, the buffered reports come first: they tell what happened in it, in its order. The
// gap may begin while the first session is still enabling them.
void Begin(ClientPort& port, const Then& idle) {
  VLOG("port %d collects from %s\n", port.commid + 1, port.current().route.address.c_str());
  port.session.askedAgainAt = port.now;
  const Then done = [&port, idle] {
    RefreshSettings(port);
    idle();
  };
  if (port.everRead)
    Subscribe(port, AllReportControls(port), [&port, done] { Poll(port, true, done); });
  else
    Poll(port, true, [&port, done] {
      port.everRead = true;
      Subscribe(port, AllReportControls(port), done);
    });
}

// An IED that has just started isn't ready for everything, and a block may be another client's. One
// that refuses much for good, and slowly, is polled meanwhile. What it has given once, or gives as
// invalid, is read behind the blocks, which tell what has happened since. While one of them is
// still refused, what is read is shown without an event: that block may tell it later.
void AskAgain(ClientPort& port) {
  Session& session = port.session;
  session.askingAgain = true;
  PollMissing(port, [&port, &session] {
    Subscribe(port, std::exchange(session.occupied, {}), [&port, &session] {
      PollLost(port, session.occupied.empty() ? From::kRead : From::kGlance, [&port, &session] {
        session.askingAgain = false;
        session.askedAgainAt = port.now;
        RefreshSettings(port, kRefusedSettings);
      });
    });
  });
}

void Collect(ClientPort& port) {
  Session& session = port.session;
  WatchReports(port);
  if (session.busy) return;
  const Then idle = [&session] { session.busy = false; };
  const double period = port.default_data_poll_time > 0 ? port.default_data_poll_time : kUsualPoll;
  session.busy = true;
  if (!std::exchange(session.begun, true)) {
    session.polledAt = port.now;
    Begin(port, idle);
  } else if (!session.askingAgain && mms::HasPassed(kAskAgain, session.askedAgainAt, port.now) &&
             (!session.occupied.empty() ||
              std::ranges::any_of(port.szAllDataValue, [](const ALLDATAVALUE& row) {
                return row.isMissing() || row.isLost();
              }))) {
    idle();
    AskAgain(port);
  } else if (mms::HasPassed(period, session.polledAt, port.now)) {
    // The passes' rest doesn't add to the period.
    session.polledAt = mms::HasPassed(2 * period, session.polledAt, port.now)
                           ? port.now
                           : session.polledAt + period;
    Poll(port, false, idle);
  } else {
    idle();
    if (port.getfixdataduration > 0 &&
        mms::HasPassed(port.getfixdataduration, session.QueryFixDataTime, port.now))
      RefreshSettings(port);
  }
}

void Pass(double now) {
  for (const int commid : PortsOf("IEC61850CLIENT"))
    if (ClientPort& port = *PortOf<ClientPort>(commid); port.remote_vmd_ctrl) Serve(port, now);
}

int FindSameIedDevIndex(int commid, const std::string& name) {
  int same = 0;
  for (const int other : PortsOf("IEC61850CLIENT")) {
    if (other == commid) break;
    if (PortOf<ClientPort>(other)->ied_devicename == name) ++same;
  }
  return same;
}

}  // namespace

void Serve(ClientPort& port, double now) {
  port.now = now;
  if (!IsSendDatatoPort(port.commid) && TwinSends()) LeaveToTwin(port);
  WorkOffControls(port);
  for (const std::size_t index : {0, 1}) Connect(port, index);
  if (!port.current().up && port.m_psDevices[1 - port.CurrentSelidx].up)
    port.CurrentSelidx = 1 - port.CurrentSelidx;
  SetPortOpen(port.commid, port.current().up);
  if (port.current().up) {
    AskForWord(port);
    Collect(port);
  }
  KeepEntries(port);
  for (const std::size_t index : {0, 1}) {
    if (!port.m_psDevices[index].up) continue;
    WorkOffSettingReads(port, index);
    Iec61850FixDataToMps(port.commid, index);
  }
  // What was asked behind the connections' turn leaves at once, and so does the next control.
  if ((!port.session.controlling && !port.dblYkYtParam.empty()) ||
      std::ranges::any_of(port.m_psDevices, [](const IEC61850DEVICEDEF& device) {
        return device.link.client && device.link.client->couldSend();
      }))
    loop.wake();
}

void WakeClient() { loop.wake(); }

void IEC61850CLIENTPORTDEF::Ask(IEC61850DEVICEDEF& device, mms::Buffer service, mms::OnReply done) {
  device.link.client->ask(std::move(service),
                          [&device, done = std::move(done)](const mms::Reply& reply) {
                            if (device.link.open()) done(reply);
                          });
}

}  // namespace iec61850

using namespace iec61850;

void IEC61850ClientReadGlobalConfig() {
  PrintRoot();
  DebugPrint("client global init succeed.");
  DebugPrint("client acse init succeed.");
}

void IEC61850ClientReadProtocolConfig(int commid, char* configbuf, int len) {
  ClientPort* port = NewPort<ClientPort>(commid);
  if (port == nullptr) return;
  port->read(kit::Items::Protocol(configbuf, len));
  SIO_PARAM_VELOX_DEF& velox = *SioParam[commid].m_psVelox;
  std::free(velox.m_pStrDeviceName[0]);
  char* name = static_cast<char*>(std::calloc(1, kNameText + 2));
  if (name != nullptr) port->ied_devicename.copy(name, kNameText);
  velox.m_pStrDeviceName[0] = name;
  velox.m_pSameDeviceIdx = static_cast<BYTE>(FindSameIedDevIndex(commid, port->ied_devicename));
}

void IEC61850ClientReadConfig(int commid) {
  ClientPort* port = PortOf<ClientPort>(commid);
  if (port == nullptr)
    return ConsolePrint("IEC61850ClientReadConfig: commid = %d, pPortParam = 0x%x\n", commid + 1,
                        0);
  ConsolePrint("IEC61850ClientReadConfig: commid = %d\n", commid + 1);
  port->remote_vmd_ctrl = LoadModel(commid, *port);
  if (!port->remote_vmd_ctrl) return;
  for (const std::size_t index : {0, 1})
    port->m_psDevices[index].route = RouteTo(*port, *port->remote_vmd_ctrl, index);
  if (port->m_psDevices[0].route.address.empty() && port->m_psDevices[1].route.address.empty())
    VLOG("port %d has no address for its IED\n", commid + 1);
  ConsolePrint("RefreshDataValueParam[commid = %d]\n", commid + 1);
  RefreshDataValueParam(commid, port, false);
  RecallEntries(*port);
  ConsolePrint("RefreshRulerPointEnabled[commid = %d]\n", commid + 1);
  DebugPrint("GetAllReportList");
  GetAllReportList(commid, port);
  DebugPrint("GetAllDataSetList1");
  DebugPrint("readconfig");
}

void IEC61850ClientProcessGlobalConfig() { loop.start(Pass, kPassRest); }

// The unit in reserve of a redundant pair leaves the IED's report blocks to the other one. Behind a
// cut it is in reserve for this moment only, and the reports of the old association may be late.
void IEC61850ClientTimer(int commid) {
  ClientPort* port = IsExtInfoPtr(commid) ? PortOf<ClientPort>(commid) : nullptr;
  if (port == nullptr || IsSendDatatoPort(commid)) return;
  for (IEC61850DEVICEDEF& device : port->m_psDevices)
    if (device.link.client) device.link.client->association.abort("this unit is in reserve");
}

void IEC61850ClientExit(int commid) {
  loop.stop();
  if (ClientPort* port = PortOf<ClientPort>(commid))
    for (IEC61850DEVICEDEF& device : port->m_psDevices) device.link.hangUp(commid);
  DeletePort<ClientPort>(commid);
}

void IEC61850ClientReleaseGlobalConfig() {
  loop.stop();
  DebugPrint("client_global_release");
}

extern constinit const FUNCTION_CALL IEC61850ClientDriver = {
    .Account = "IEC61850CLIENT Protocol",
    .CfgVersion = "@1@2024-03-14",
    .ProtocolInfo = gpStrIEC61850ClientConfigInfo,
    .ReadProtocolConfig = IEC61850ClientReadProtocolConfig,
    .ReadConfig = IEC61850ClientReadConfig,
    .Timer = IEC61850ClientTimer,
    .YkYtProcess = MakeIEC61850CLIENTYkYtCommand,
    .ProtocolExit = IEC61850ClientExit,
    .VeloxCmdProcess = Iec61850ClientVeloxCmdProcess,
    .ReadGlobalConfig = IEC61850ClientReadGlobalConfig,
    .ProcessGlobalConfig = IEC61850ClientProcessGlobalConfig,
    .ReleaseGlobalConfig = IEC61850ClientReleaseGlobalConfig,
    .Connections = CONNECTIONS_OWN,
    .DatedEvents = true,
};
