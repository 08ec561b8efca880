// The client's slots. A command is taken only while its server is online: one that waited for the
// server would move a breaker when nobody expects it any more.
#include "base/lock.h"
#include "base/log.h"
#include "base/text/charset.h"
#include "driverkit/setup/block.h"
#include "drivers/bridges/commands.h"
#include "drivers/bridges/config.h"
#include "drivers/bridges/opcxmlda/client/port.h"
#include "drivers/bridges/opcxmlda/opcxmlda.h"
#include "records/drivertable.h"
#include "records/state.h"
#include "route/bysource.h"

using namespace xmlda::client;

namespace {

constexpr int kControlBytes = 10, kOutputBytes = 5;

// The last device that lists the order's number, which gives the order its item; null: none, or one
// of several alike.
Device* FindDevice(OPCXMLDACLIENTPORTDEF& port, Order& order) {
  for (auto device = port.m_psDevices.rbegin(); device != port.m_psDevices.rend(); ++device) {
    const bool switches = order.ykyttype == Order::kSwitch;
    for (const auto& entry : switches ? device->m_pYkNodeId : device->m_pYsNodeId) {
      if (entry.m_iPointNo != order.ykytpoint || entry.m_szItemName.empty()) continue;
      if (bridges::SharesTemplate(port.m_psDevices, *device)) return nullptr;
      order.itemName = entry.m_szItemName;
      return &*device;
    }
  }
  return nullptr;
}

Order Switching(int number, BYTE operation) {
  return {number, Order::kSwitch, (operation & 3) == 1 ? 1.0F : 0.0F};
}

bool CanLeave(int commid, const Device& device, const Order& order) {
  const VeloxLock lock;
  const char* obstacle = bridges::ObstacleTo(commid, order.since, order.ykyttype == Order::kSwitch);
  if (!device.m_u8Online)
    obstacle = "its server is offline";
  else if (device.dblYkYtYsParam.size() >= bridges::kMostWaiting)
    obstacle = "too many are waiting";
  else if (!std::isfinite(order.write_val))
    obstacle = "it is no number";
  if (obstacle != nullptr) LogUnwritten(commid, order, obstacle);
  return obstacle == nullptr;
}

bool Queue(int commid, Device& device, const Order& order) {
  const VeloxLock lock;
  if (!CanLeave(commid, device, order)) return false;
  device.dblYkYtYsParam.push_back(order);
  device.writer.nudge();
  return true;
}

// What becomes of an execution is told when the server has answered.
void MakeOpcXmlDaClientYkYtCommand(int commid, OPCXMLDACLIENTPORTDEF& port,
                                   const kit::Control& control) {
  ConsolePrint("opcxmldaclient--ykpoint=%d\n", control.point);
  const kit::Control::Phase phase = control.phase();
  if (phase == kit::Control::kNone) return;
  if (phase == kit::Control::kCancel) {
    const auto closes = [&](const Order& order) -> std::optional<bool> {
      if (order.ykyttype != Order::kSwitch || order.ykytpoint != control.point) return {};
      return order.write_val != 0;
    };
    for (Device& device : port.m_psDevices)
      bridges::Withdraw(commid, control.point, device.dblYkYtYsParam, closes);
    return void(kit::Ended(commid, control, true));
  }
  Order order = Switching(control.point, control.operation);
  order.given = control.given;
  Device* device = FindDevice(port, order);
  if (device == nullptr)
    ConsolePrint("MakeOpcXmlDaClientYkYtCommand: ykpoint = %d unconfiged\n", control.point);
  const bool selects = phase == kit::Control::kSelect;
  if (!device || !(selects ? CanLeave(commid, *device, order) : Queue(commid, *device, order)))
    kit::RefuseControl(commid, control);
  else if (selects)
    kit::ConfirmSelect(commid, control);
}

}  // namespace

OPCXMLDACLIENTPORTDEF* xmlda::client::PortOf(int commid) {
  return kit::BlockOf<OPCXMLDACLIENTPORTDEF>(commid);
}

void OpcXmlDaClientReadConfig(int commid) {
  OPCXMLDACLIENTPORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  int number = 0;
  for (Device& device : port->m_psDevices) {
    device.worker.stop();
    device.writer.stop();
    OpcXmlDaClientGetDevParamFromTemplateFile(commid, device,
                                              "inf/" + device.m_szTemplateName + ".inf");
    device.ClientRequestHandle =
        "opcxmldaclient_" + ToUtf8(device.devicemodel) + "_" + std::to_string(++number);
  }
  bridges::LogSharedNumbers(commid, port->m_psDevices);
  for (Device& device : port->m_psDevices) {
    DebugPrint("opcxmldaclient pthread_create");
    device.worker.start(
        [commid, &device](kit::Stop& stop) { opcxmldaclient_thread_code(commid, device, stop); });
    device.writer.start([commid, &device](kit::Stop& stop) { RunWriter(commid, device, stop); });
  }
}

void OpcXmlDaClientRecvData(int commid, unsigned char*, int) {
  if (IsExtInfoPtr(commid) && GetFendTxdFlag() <= 0) SioParam[commid].Status = 0;
}

void OpcXmlDaClientTimer(int) {}

void OpcXmlDaClientYkYtProcess(int commid, unsigned char* buf, int len) {
  OPCXMLDACLIENTPORTDEF* port = PortOf(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port == nullptr || !control) return;
  if (control->confirmation)
    DebugPrint("not config provykytmsg?");
  else if (len == kControlBytes)
    MakeOpcXmlDaClientYkYtCommand(commid, *port, *control);
}

void OpcXmlDaClientAoCtrlProcess(int commid, unsigned char* buf, int len) {
  OPCXMLDACLIENTPORTDEF* port = PortOf(commid);
  if (port == nullptr) return DebugPrint("OpcXmlDaClientAoCtrlProcess: IsExtInfoPtr == FALSE");
  for (const kit::SetPoint& point : bridges::SetPointsOf(commid, buf, len)) {
    Order order{point.number, Order::kSetPoint, static_cast<float>(point.value)};
    Device* device = FindDevice(*port, order);
    if (device == nullptr || !Queue(commid, *device, order)) RefuseSetPoint();
    if (device == nullptr)
      return ConsolePrint("OpcXmlDaClientAoCtrlProcess: aoctrlpointno = %d unconfiged\n",
                          point.number);
  }
}

void OpcXmlDaClientDoCtrlProcess(int commid, unsigned char* buf, int len) {
  OPCXMLDACLIENTPORTDEF* port = PortOf(commid);
  if (port == nullptr || len <= 0) return;
  for (ByteReader in(buf, len); in.left() >= kOutputBytes;) {
    const auto number = static_cast<int>(in.u32le());
    Order order = Switching(number, in.u8());
    Device* device = FindDevice(*port, order);
    if (device == nullptr || !Queue(commid, *device, order)) RefuseSetPoint();
    if (device == nullptr)
      return ConsolePrint("MakeOpcXmlDaClientYkYtCommand: doctrlpointno = %d unconfiged\n", number);
  }
}

void OpcXmlDaClientExit(int commid) {
  if (!IsPort(commid) || SioParam[commid].ExtInfo == nullptr) return;
  OPCXMLDACLIENTPORTDEF* port = PortOf(commid);
  for (const auto end : {&kit::Worker::requestStop, &kit::Worker::stop})
    for (Device& device : port->m_psDevices)
      for (kit::Worker* thread : {&device.worker, &device.writer}) (thread->*end)();
  const VeloxLock lock;
  SioParam[commid].ExtInfo = nullptr;
  delete port;
}

void OpcXmlDaClientProcessGlobalConfig() { DebugPrint("OpcXmlDaClient Process GlobalConfig"); }

extern constinit const FUNCTION_CALL OpcXmlDaClientDriver = {
    .Account = "OpcXmlDa Client Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrOpcXmlDaClientConfigInfo,
    .ReadProtocolConfig = OpcXmlDaClientReadProtocolConfig,
    .ReadConfig = OpcXmlDaClientReadConfig,
    .RecvData = OpcXmlDaClientRecvData,
    .Timer = OpcXmlDaClientTimer,
    .YkYtProcess = OpcXmlDaClientYkYtProcess,
    .ProtocolExit = OpcXmlDaClientExit,
    .AoCtrlProcess = OpcXmlDaClientAoCtrlProcess,
    .DoCtrlProcess = OpcXmlDaClientDoCtrlProcess,
    .Connections = CONNECTIONS_OWN,
};
