// The port's line, and the slots that begin, turn and end the driver.
#include "drivers/bridges/snap7client/snap7client.h"

#include <fstream>

#include "base/lock.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "driverkit/line/sender.h"
#include "driverkit/points/addresses.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/bridges/snap7client/port.h"
#include "port/iopass.h"
#include "records/drivertable.h"
#include "records/state.h"

using namespace snap7client;

const char* const gpStrSnap7_ClientConfigInfo[] = {
    "装置状态输入厂站端口号",
    "装置状态输入厂站起始点号",
    "指令发送序列",
    "离线重试时间",
    "判断装置离线时间",
    "装置命令发送延时是否可以发送广播命令",
    "装置数量",
    "Rack",
    "Slot",
    "ConnectType",
    "LocalTASP",
    "RemoteTASP",
    "PLC型号",
    "装置寄存器位数",
    "装置模板文件名称",
    "模拟量指令@序号@数据块号@开始地址@字节数量",
    "模拟量数量@序号@数据类型@相同遥测个数",
    "开关量指令@序号@数据块号@开始地址@字节数量@遥信类型",
    "电度量指令@序号@数据块号@开始地址@字节数量",
    "电度量数量@序号@数据类型@相同电度个数",
    "对时指令@序号@数据块号@开始地址@字节数量",
    "遥控@序号@数据块号@控分(0)/合(1)@开始地址@位数@延迟时间",
    "",
};

namespace {

constexpr double kLeastOfflineTime = 5, kOfflineTime = 30;

std::string_view TextOr(const kit::Item& item, std::size_t most, std::string_view whenEmpty) {
  return item && item.empty() ? whenEmpty : item.cut(most);
}

std::string UsualPassword() {
  std::string line;
  std::getline(std::ifstream(FilePath(paths::kPlcPassword)), line);
  return line.substr(0, std::min<std::size_t>(line.find('\r'), 8));
}

void SNAP7_CLIENTParseDevParam(kit::Items& items, Device& device) {
  device.m_iRack = items.next().number();
  device.m_iSlot = items.next().number();
  for (WORD* word : {&device.m_iConType, &device.m_iLoaclTASP, &device.m_iRemoteTASP})
    *word = static_cast<WORD>(items.next().number());
  device.m_szDeviceType = TextOr(items.next(), 64, "S7-1200");
  device.m_bPasswordFlag = items.next().number() != 0;
  device.m_u8Password = TextOr(items.next(), 8, UsualPassword());
  device.m_iRegBitNum = items.next().number();
  device.m_szTemplateName = TextOr(items.next(), 64, device.m_szDeviceType);
}

}  // namespace

Port* snap7client::PortOf(int commid) { return kit::BlockOf<Port>(commid); }

void Snap7_ClientReadProtocolConfig(int commid, char* configbuf, int len) {
  auto* port = kit::NewBlock<Port>(commid, Snap7_ClientExit);
  if (port == nullptr) return;
  port->commid = commid;
  port->m_sYkConfig.resize(SioParam[commid].m_psVelox->YkYtNum);

  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->status = kit::StatusPoints::Read(items);
  port->m_achSendQuence = items.next().cut(126);
  port->m_dRetryConstTimeOffline = items.next().decimal(180);
  port->dofflinetime = items.next().decimal(kOfflineTime);
  if (port->dofflinetime < kLeastOfflineTime) port->dofflinetime = kOfflineTime;
  port->m_dSendNextCmdTime = items.next().decimal(10);
  port->m_bSendBroadCast = items.next().number() > 0;
  const int devices = items.next().number();
  items.freeText();
  for (int i = 0; i < devices && (i == 0 || items.more()); ++i)
    SNAP7_CLIENTParseDevParam(items, port->m_psDevices.emplace_back());
  kit::LogUncounted(commid, items, port->m_psDevices.size());
}

void Snap7_ClientReadConfig(int commid) {
  Port* port = PortOf(commid);
  if (port == nullptr || port->m_psDevices.empty() || port->S7Client) return;
  const Device& device = port->m_psDevices[0];
  // Both lines of a pair write the main port's set points.
  const int main = SioParam[commid].MasterPort;
  port->m_sYsConfig.resize(SioParam[IsVeloxPtr(main) ? main : commid].m_psVelox->AoCtrlNum + 1);
  SNAP7_CLIENTGetDevParamFromTemplateFile(*port, "inf/" + device.m_szTemplateName + ".inf", 0);
  OfferAddresses(*port);
  if (device.m_bPasswordFlag && device.m_u8Password.empty())
    VLOG("commid = %d: the PLC's password is switched on, but there is none\n", commid + 1);
  port->S7Client = s7::Cli_Create();
  port->S7Client_write = s7::Cli_Create();
  port->reader.start([port](kit::Stop& stop) { RunReader(*port, stop); },
                     [port] { port->S7Client->interrupted = true; });
  port->writer.start([port](kit::Stop& stop) { RunWriter(*port, stop); },
                     [port] { port->S7Client_write->interrupted = true; });
  SetPortOpen(commid, OnlyWrites(*port));
}

// Values come from the reading thread alone.
void Snap7_ClientRecvData(int, unsigned char*, int) {}

void Snap7_ClientTimer(int commid) {
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  const VeloxLock lock;
  const double now = TimeEx2();
  FindNextSnap7_ClientCommand(*port, now);
  kit::SendNext(commid, now, {},
                [](kit::Command& command, ByteWriter& line) { line.bytes(command.frame); });
}

void Snap7_ClientExit(int commid) {
  if (!IsPort(commid) || SioParam[commid].ExtInfo == nullptr) return;
  const std::unique_ptr<Port> port(PortOf(commid));
  port->reader.stop();
  port->writer.stop();
  s7::Cli_Destroy(port->S7Client);
  s7::Cli_Destroy(port->S7Client_write);
  const VeloxLock lock;
  kit::WithdrawAddresses(commid);
  SioParam[commid].ExtInfo = nullptr;
}

extern constinit const FUNCTION_CALL Snap7_ClientDriver = {
    .Account = "Snap7 Client Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrSnap7_ClientConfigInfo,
    .ReadProtocolConfig = Snap7_ClientReadProtocolConfig,
    .ReadConfig = Snap7_ClientReadConfig,
    .RecvData = Snap7_ClientRecvData,
    .Timer = Snap7_ClientTimer,
    .YkYtProcess = Snap7_ClientYkYtProcess,
    .SendSystemTime = Snap7_ClientSendSystemTime,
    .ProtocolExit = Snap7_ClientExit,
    .AoCtrlProcess = Snap7_ClientAoCtrlProcess,
    .Connections = CONNECTIONS_OWN,
};
