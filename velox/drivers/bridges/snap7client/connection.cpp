// How the port's two connections are made and ended. Each thread does that for its own.
#include <utility>

#include "base/debugtext.h"
#include "base/lock.h"
#include "base/log.h"
#include "base/text/format.h"
#include "drivers/bridges/snap7client/port.h"
#include "records/state.h"

namespace snap7client {
namespace {

// Empty for a serial line.
std::string AddressOf(int commid) {
  const VeloxLock lock;
  if (SioParam[commid].NetType == NET_SERIAL) return "";
  const DWORD address = SioParam[commid].NetCommIpAddr;
  return Format("%u.%u.%u.%u", address & 0xFF, address >> 8 & 0xFF, address >> 16 & 0xFF,
                address >> 24);
}

bool Connect(Port& port, s7::Client& client) {
  const std::string address = AddressOf(port.commid);
  if (address.empty()) return false;
  const Device& device = port.m_psDevices[0];
  int result = 0;
  if (device.m_szDeviceType == "CP243") {
    Cli_SetConnectionType(client, device.m_iConType);
    Cli_SetConnectionParams(client, address, device.m_iLoaclTASP, device.m_iRemoteTASP);
    result = Cli_Connect(client);
  } else {
    result = Cli_ConnectTo(client, address, device.m_iRack, device.m_iSlot);
  }
  if (device.m_bPasswordFlag && !device.m_u8Password.empty())
    Cli_SetSessionPassword(client, device.m_u8Password);
  Say(Format("Snap7 CliConnect 端口%d  <Rack=%d>  <Slot=%d> res = %d passwordflag=%d。",
             port.commid + 1, device.m_iRack, device.m_iSlot, result, device.m_bPasswordFlag));
  // A PLC that stays away is logged once.
  if (&client == &*port.S7Client && std::exchange(port.lastCall, result) != result)
    VLOG("commid = %d, %s: %s\n", port.commid + 1, address.c_str(),
         result == 0 ? "connected" : s7::Cli_ErrorText(result).c_str());
  return Check(port, result);
}

void PrintFailure(int result) {
  ConsolePrint("| Result=%d[%s]\n", result, s7::Cli_ErrorText(result).c_str());
}

}  // namespace

bool CliConnect(Port& port) { return Connect(port, *port.S7Client); }
bool CliConnect_writer(Port& port) { return Connect(port, *port.S7Client_write); }

void CliDisconnect(s7::Client& client) {
  if (Cli_GetConnected(client)) Cli_ClearSessionPassword(client);
  Cli_Disconnect(client);
}

void Snap7CloseConnect(Port& port) {
  ConsolePrint("端口%d Snap7 关闭Tcp通讯\n", port.commid + 1);
  port.closeReader = port.closeWriter = true;
  port.reader.nudge();
  port.writer.nudge();
  SioParam[port.commid].Status = 0;
}

bool Check(Port& port, int result) {
  ++(result == 0 ? port.ok : port.ko);
  if (result != 0) PrintFailure(result);
  return result == 0;
}

bool Check_write(int result) {
  result == 0 ? DebugPrint("| Result         : OK") : PrintFailure(result);
  return result == 0;
}

void Say(const std::string& text) {
  const VeloxLock lock;
  for (const int id : {kDebugProtocol, kDebugAll}) UdpSendDebug(text.c_str(), id);
}

}  // namespace snap7client
