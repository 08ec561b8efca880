// The slots of both rows of the driver table.
#include "drivers/gates/gates.h"

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/messages/packets.h"
#include "drivers/gates/config.h"
#include "drivers/gates/line.h"
#include "drivers/gates/platform/offline.h"
#include "drivers/gates/schedule.h"
#include "drivers/gates/terminal/history.h"
#include "drivers/gates/terminal/registry.h"
#include "drivers/gates/texts.h"
#include "port/netport.h"
#include "records/drivertable.h"
#include "records/offlinedata.h"
#include "records/state.h"

using namespace gates;

namespace {

void Delete(int commid) {
  std::erase_if(kit::downlinkPorts, [commid](const auto& pair) { return pair.second == commid; });
  ReleaseOfflineCpsbPacketData(commid);
  delete PortOf(commid);
  if (IsPort(commid)) SioParam[commid].ExtInfo = nullptr;
}

void Create(int commid, bool smzzj, const char* text, int len) {
  if (!IsVeloxPtr(commid)) return;
  Delete(commid);
  auto* port = new Port{.commid = commid,
                        .smzzj = smzzj,
                        .forwarding = SioParam[commid].m_psVelox->PortType == PORT_FORWARDING};
  SioParam[commid].ExtInfo = port;
  if (!smzzj)
    ConsolePrint("pSioParam[%d].ExtInfo = 0x%x\n", commid + 1,
                 static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(port)));
  ReadProtocolText(*port, text, len);
  port->line.ended = EndedConnections(commid);
  port->line.lastOpen = TimeEx2();
  port->line.reader =
      http::Reader({.kind = port->forwarding ? http::Kind::kResponses : http::Kind::kRequests,
                    .path = smzzj ? std::string(kSmzzjPath) : port->m_szInterfaceName,
                    .most = kRingBytes,
                    .uncountedReturns = true});
  if (smzzj && port->forwarding && port->m_iPeerPortNo >= 0)
    kit::downlinkPorts.try_emplace(port->m_iPeerPortNo, commid);
}

}  // namespace

void CPSBReadProtocolConfig(int commid, char* configbuf, int len) {
  Create(commid, false, configbuf, len);
}

void CPSBSMZZJReadProtocolConfig(int commid, char* configbuf, int len) {
  Create(commid, true, configbuf, len);
}

void CPSBSMZZJReadGlobalConfig() { LoadRegisteredGates(); }

void CPSBReadConfig(int commid) {
  if (Port* port = PortOf(commid)) InitCommandBuffer(*port);
}

void CPSBSMZZJReadConfig(int commid) {
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  initCpsbSmzzjMqttPacketDataInfo(commid);
  if (!port->forwarding) ReadDefaultKey(*port);
  InitCommandBuffer(*port);
  MakeHistoryFolders();
}

void CPSBRecvData(int commid, unsigned char* buf, int len) {
  Port* port = PortOf(commid);
  if (port != nullptr && buf != nullptr && len > 0)
    Receive(*port, {reinterpret_cast<const char*>(buf), static_cast<std::size_t>(len)});
}

void CPSBSMZZJRecvData(int commid, unsigned char* buf, int len) { CPSBRecvData(commid, buf, len); }

void CPSBTimer(int commid) {
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  WatchLine(*port, now);
  FindNextCommand(*port, now);
  SendNext(*port, now);
}

void CPSBSMZZJTimer(int commid) {
  CPSBTimer(commid);
  TendGateLists();
}

void CPSBExit(int commid) { Delete(commid); }

void CPSBSMZZJExit(int commid) {
  ConsolePrint("TIP_(%04d): commid_%02d CPSBSMZZJExit begin.\n", ProcessId(), commid + 1);
  FinishGateLists();
  Delete(commid);
  ConsolePrint("TIP_(%04d): commid_%02d CPSBSMZZJExit end.\n", ProcessId(), commid + 1);
}

extern constinit const FUNCTION_CALL CPSBDriver = {
    .Account = "Cpsb Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrCpsbConfigInfo,
    .ReadProtocolConfig = CPSBReadProtocolConfig,
    .ReadConfig = CPSBReadConfig,
    .RecvData = CPSBRecvData,
    .Timer = CPSBTimer,
    .ProtocolExit = CPSBExit,
    .Listens = true,
};

extern constinit const FUNCTION_CALL CPSBSMZZJDriver = {
    .Account = "Cpsb Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrCpsbSmzzjConfigInfo,
    .ReadProtocolConfig = CPSBSMZZJReadProtocolConfig,
    .ReadConfig = CPSBSMZZJReadConfig,
    .RecvData = CPSBSMZZJRecvData,
    .Timer = CPSBSMZZJTimer,
    .ProtocolExit = CPSBSMZZJExit,
    .ReadGlobalConfig = CPSBSMZZJReadGlobalConfig,
    .Listens = true,
};
