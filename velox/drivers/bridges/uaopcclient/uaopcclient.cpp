// The slots. A command is taken only while its server is connected: one that waited for the
// connection would move a breaker when nobody expects it any more.
#include "drivers/bridges/uaopcclient/uaopcclient.h"

#include <cmath>

#include "base/lock.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/controls.h"
#include "driverkit/line/sender.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/block.h"
#include "drivers/bridges/commands.h"
#include "drivers/bridges/config.h"
#include "drivers/bridges/uaopcclient/port.h"
#include "records/drivertable.h"
#include "records/state.h"
#include "route/bysource.h"
#include "route/commands.h"

using namespace uaopcclient;

namespace {

// Takes controls, outputs and set points from the program and hands them to the devices' threads.
// Resolve looks the number up in the templates and builds the write, CanLeave checks whether it
// may go now, and Queue appends it to the device's queue and wakes the client. The queue, the
// connected flag and the client are shared with the thread and touched under the lock.
// UAOpcClientReadConfig must run after the block is made, and UAOpcClientExit ends the threads
// before it frees the block.
constexpr int kControlBytes = 10, kOutputBytes = 5;

// `device` points into the port's deque, so an order must not outlive the port's block.
struct Order {
  UAOPC_YKYTPARAM_INFO write;
  UAOPCCLIENTDEVDEF* device = nullptr;  // null: no template lists the number
};

// `word` is what the console calls the number.
Order Resolve(UAOPCCLIENTPORTDEF& port, UAOPC_YKYTPARAM_INFO::Type type, int number,
              ua::Variant value, const char* word) {
  // The time is taken on arrival, because TakeWrite measures the age of the write from it. The
  // node is still empty and is filled in by the lookup below.
  Order order{{number, type, {}, std::move(value), ua::Milliseconds()}};
  const auto find = type == UAOPC_YKYTPARAM_INFO::kControl ? FindUAOpcClientDevFromYkYtPnt
                                                           : FindUAOpcClientDevFromYsPnt;
  if (const int device = find(port, number, order.write.nodeId); device >= 0)
    order.device = &port.m_psDevices[device];
  else
    ConsolePrint("MakeUAOpcClientYkYtCommand: %s = %d unconfiged\n", word, number);
  return order;
}

// Only the two lowest bits count: 0x01 and 0x81 give true, 0x02 and 0x80 give false.
Order ResolveSwitch(UAOPCCLIENTPORTDEF& port, int number, BYTE operation, const char* word) {
  return Resolve(port, UAOPC_YKYTPARAM_INFO::kControl, number,
                 ua::Variant::Boolean((operation & 3) == 1), word);
}

bool CanLeave(int commid, const Order& order) {
  // Resolve has already told the console about this case, so no second line is logged.
  if (order.device == nullptr) return false;
  const VeloxLock lock;
  const char* obstacle = nullptr;
  if (!order.device->connected)
    obstacle = "its server is not connected";
  else if (!kit::IsInCharge(commid))
    obstacle = "this line has no right to send";
  else if (order.device->dblYkYtYsParam.size() >= bridges::kMostWaiting)
    obstacle = "too many are waiting";
  else if (!std::isfinite(order.write.write_val.number().value_or(0)))
    obstacle = "it is no number";
  if (obstacle != nullptr) LogUnwritten(commid, order.write, obstacle);
  return obstacle == nullptr;
}

bool Queue(int commid, const Order& order) {
  // Held from the check to the push, so that SetConnected can't empty the queue in between.
  // CanLeave takes the lock once more, which works only because one thread may hold it twice.
  const VeloxLock lock;
  if (!CanLeave(commid, order)) return false;
  order.device->dblYkYtYsParam.push_back(order.write);
  // While `connected` is set the client exists: the thread stores it before it connects and clears
  // the flag before it frees it. Without the wake the write could lie there until the idle wait of
  // up to 1000 in Pass is over.
  UA_Client_wake(*order.device->client);
  return true;
}

// What becomes of an execution is told when the server has answered.
void MakeUAOpcClientYkYtCommand(int commid, UAOPCCLIENTPORTDEF& port, const kit::Control& control) {
  ConsolePrint("modbus--ykpoint=%d\n", control.point);
  const kit::Control::Phase phase = control.phase();
  if (phase == kit::Control::kNone) return;
  if (phase == kit::Control::kCancel) {
    // No value means that the write belongs to another control or is a set point; otherwise the
    // answer says whether it closes.
    const auto closes = [&](const UAOPC_YKYTPARAM_INFO& write) -> std::optional<bool> {
      if (write.ykyttype != write.kControl || write.ykytpoint != control.point) return {};
      return write.write_val.body == ua::Variant::Boolean(true).body;
    };
    for (UAOPCCLIENTDEVDEF& device : port.m_psDevices)
      bridges::Withdraw(commid, control.point, device.dblYkYtYsParam, closes);
    // A cancel is reported as done even if nothing was waiting.
    return void(kit::Ended(commid, control, true));
  }
  Order order = ResolveSwitch(port, control.point, control.operation, "ykpoint");
  order.write.given = control.given;
  // A selection runs the same checks as an execution but queues nothing, so a later execution can
  // still be refused.
  if (phase == kit::Control::kSelect ? !CanLeave(commid, order) : !Queue(commid, order))
    kit::RefuseControl(commid, control);
  else if (phase == kit::Control::kSelect)
    kit::ConfirmSelect(commid, control);
}

}  // namespace

UAOPCCLIENTPORTDEF* uaopcclient::PortOf(int commid) {
  return kit::BlockOf<UAOPCCLIENTPORTDEF>(commid);
}

void UAOpcClientReadConfig(int commid) {
  UAOPCCLIENTPORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  const int devices = static_cast<int>(port->m_psDevices.size());
  for (int i = 0; i < devices; ++i)
    UAOpcClientGetDevParamFromTemplateFile(commid, i,
                                           "inf/" + port->m_psDevices[i].m_szTemplateName + ".inf");
  // Compares the devices with each other, so all templates must have been read by now.
  bridges::LogSharedNumbers(commid, port->m_psDevices);
  for (int i = 0; i < devices; ++i) {
    DebugPrint("uaopcclient pthread_create");
    UAOPCCLIENTDEVDEF& device = port->m_psDevices[i];
    device.worker.start([commid, i](kit::Stop& stop) { uaopcclient_main(commid, i, stop); },
                        [&device] {
                          // The thread sets and frees the client under this lock, so the client
                          // can't vanish during the call.
                          const VeloxLock lock;
                          if (device.client) UA_Client_interrupt(*device.client);
                        });
  }
}

void UAOpcClientRecvData(int commid, unsigned char*, int) {
  if (IsExtInfoPtr(commid) && GetFendTxdFlag() <= 0) SioParam[commid].Status = 0;
}

void UAOpcClientTimer(int commid) {
  if (!IsExtInfoPtr(commid) || !IsVeloxPtr(commid)) return;
  kit::SendNext(commid, TimeEx2(), {.countTimeouts = true},
                [](kit::Command& command, ByteWriter& line) { line.bytes(command.frame); });
}

void UAOpcClientYkYtProcess(int commid, unsigned char* buf, int len) {
  UAOPCCLIENTPORTDEF* port = PortOf(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port == nullptr || !control) return;
  if (control->confirmation)
    DebugPrint("not config provykytmsg?");
  else if (len == kControlBytes)
    MakeUAOpcClientYkYtCommand(commid, *port, *control);
}

void UAOpcClientAoCtrlProcess(int commid, unsigned char* buf, int len) {
  UAOPCCLIENTPORTDEF* port = PortOf(commid);
  if (port == nullptr || buf == nullptr) return;
  for (const kit::SetPoint& point : bridges::SetPointsOf(commid, buf, len)) {
    const Order order =
        Resolve(*port, UAOPC_YKYTPARAM_INFO::kSetPoint, point.number,
                ua::Variant::Float(static_cast<float>(point.value)), "aoctrlpointno");
    if (!Queue(commid, order)) RefuseSetPoint();
    // A number that no template lists ends the message; points behind it are not looked at. A
    // refusal for another reason lets the loop go on.
    if (order.device == nullptr) return;
  }
}

void UAOpcClientDoCtrlProcess(int commid, unsigned char* buf, int len) {
  UAOPCCLIENTPORTDEF* port = PortOf(commid);
  if (port == nullptr || len <= 0) return;
  // Each output is a number of four bytes, lowest first, and an operation: 07 00 00 00 01 switches
  // output 7 on. Fewer than five bytes at the end are ignored.
  for (ByteReader in(buf, len); in.left() >= kOutputBytes;) {
    const auto number = static_cast<int>(in.u32le());
    const Order order = ResolveSwitch(*port, number, in.u8(), "doctrlpointno");
    if (!Queue(commid, order)) RefuseSetPoint();
    if (order.device == nullptr) return;
  }
}

void UAOpcClientExit(int commid) {
  if (!IsPort(commid) || SioParam[commid].ExtInfo == nullptr) return;
  UAOPCCLIENTPORTDEF* port = PortOf(commid);
  // Comes before the lock, because a thread takes the lock itself on its way out and could not
  // finish if it were held here.
  for (UAOPCCLIENTDEVDEF& device : port->m_psDevices) device.worker.stop();
  const VeloxLock lock;
  // Cleared before the delete and under the lock, so that IsOurs never walks through a freed
  // block.
  SioParam[commid].ExtInfo = nullptr;
  delete port;
}

void UAOpcClientProcessGlobalConfig() { DebugPrint("UAOpcClient Process GlobalConfig"); }

// A const object is local to its file by default; `extern` makes it visible to others, and
// `constinit` has it ready before any code runs at startup.
extern constinit const FUNCTION_CALL UAOpcClientDriver = {
    .Account = "Ua Opc Client Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrUAOpcClientConfigInfo,
    .ReadProtocolConfig = UAOpcClientReadProtocolConfig,
    .ReadConfig = UAOpcClientReadConfig,
    .RecvData = UAOpcClientRecvData,
    .Timer = UAOpcClientTimer,
    .YkYtProcess = UAOpcClientYkYtProcess,
    .ProtocolExit = UAOpcClientExit,
    .AoCtrlProcess = UAOpcClientAoCtrlProcess,
    .DoCtrlProcess = UAOpcClientDoCtrlProcess,
    .Connections = CONNECTIONS_OWN,
};
