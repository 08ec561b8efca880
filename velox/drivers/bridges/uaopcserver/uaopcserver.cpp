// The slots. Nothing passes through the port's own line, so they have little to do but to read
// the configuration and to start and stop the servers.
#include "drivers/bridges/uaopcserver/uaopcserver.h"

#include "base/lock.h"
#include "base/log.h"
#include "base/text/charset.h"
#include "base/time/xtime.h"
#include "driverkit/controls/controls.h"
#include "driverkit/line/sender.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/items.h"
#include "drivers/bridges/config.h"
#include "drivers/bridges/uaopcserver/port.h"
#include "records/drivertable.h"
#include "records/state.h"

using namespace std::chrono_literals;
using uaopcserver::PortOf;

const char* const gpStrUAOpcServerConfigInfo[] = {
    "*******UAOPCSERVER规约开始*******",
    " 装置数量 = 1",
    " 装置地址 = 1",
    " # 地址范围：1--64",
    " 装置型号 = QM7310C",
    " # 注意：该字符串长度不能大于32字节",
    " 设备D版版本 = 01.00",
    " # 注意：该字符串长度不能大于32字节",
    " ",
    "*******UAOPCSERVER规约结束*******",
    "",
};

namespace {

// Takes the items strictly in the order of the device's line. A new item belongs at the place it
// has in the line, since one read too early or too late shifts all that follow.
void ReadDevice(kit::Items& items, UAOPCSERVERDEVDEF& device) {
  device.devicetypeidx = items.next().number();
  device.uaopcserver_listenport = items.next().number();
  device.discovery_url = items.next().cut(127);
  for (int* flag :
       {&device.allowaiwriteflag, &device.allowdiwriteflag, &device.allowpiwriteflag,
        &device.allowfixwriteflag, &device.allowsamwriteflag, &device.isusesecuritymode})
    *flag = items.next().number();
  device.server_cert = items.next().cut(64);
  device.private_key = items.next().cut(64);
  // The cut comes before the conversion, so a login with other than ASCII characters can be longer
  // than 31 bytes once it is UTF-8.
  for (std::string* text :
       {&device.username1, &device.password1, &device.username2, &device.password2})
    *text = ToUtf8(items.next().cut(31));
}

void PrintWhenClosed(int commid) {
  static bool printed = false;
  const int flag = SioParam[commid].OpenFlag;
  if (flag != kPortOpen && !printed) ConsolePrint("SioParam[%d].OpenFlag = %d\n", commid + 1, flag);
  printed = flag != kPortOpen;
}

}  // namespace

UAOPCSERVERPORTDEF* uaopcserver::PortOf(int commid) {
  return kit::BlockOf<UAOPCSERVERPORTDEF>(commid);
}

void UAOpcServerReadProtocolConfig(int commid, char* configbuf, int len) {
  auto* port = kit::NewBlock<UAOPCSERVERPORTDEF>(commid, UAOpcServerExit);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  // A device holds an atomic flag and a worker and can't be moved. The deque builds it in place
  // and leaves the earlier ones where they are, which the threads' references rely on later.
  for (int left = bridges::ReadPortHead(items, *port); left > 0; --left)
    ReadDevice(items, port->m_psDevices.emplace_back());
}

// Starts one thread for each device. The thread waits in steps of 50 ms until the device's flag is
// set, then serves inside uaopcserver_main. If that returns true, it waits for the flag again;
// false ends the thread for good.
void UAOpcServerReadConfig(int commid) {
  UAOPCSERVERPORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  int idevidx = 0;
  for (UAOPCSERVERDEVDEF& device : port->m_psDevices) {
    DebugPrint("uaopcserver pthread_create");
    device.worker.start(
        [commid, index = idevidx++, &device](kit::Stop& stop) {
          while (!device.uaopcserverrunning || uaopcserver::uaopcserver_main(commid, index))
            if (!stop.sleep(50ms)) return;
        },
        [&device] { device.uaopcserverrunning = false; });
  }
}

// The bytes themselves are ignored. The port's Status, which each client's read sets to 1 in
// readCurrentDataValue, goes back to 0 here.
void UAOpcServerRecvData(int commid, unsigned char*, int) {
  if (IsExtInfoPtr(commid) && GetFendTxdFlag() <= 0) SioParam[commid].Status = 0;
}

// Sets the flags anew at every call, which is how servers start and stop when the two units change
// roles: a set flag lets the waiting thread in, a cleared one makes a running server return.
void UAOpcServerTimer(int commid) {
  if (!IsExtInfoPtr(commid) || !IsVeloxPtr(commid)) return;
  // The unit in reserve has no servers, so that clients ask the twin.
  for (UAOPCSERVERDEVDEF& device : PortOf(commid)->m_psDevices)
    device.uaopcserverrunning = !IsPassiveUnit();
  if (SioParam[commid].m_psVelox->PortType != PORT_FORWARDING) PrintWhenClosed(commid);
  kit::SendNext(commid, TimeEx2(), {.countTimeouts = true},
                [](kit::Command& command, ByteWriter& line) { line.bytes(command.frame); });
}

void UAOpcServerExit(int commid) {
  if (!IsPort(commid) || SioParam[commid].ExtInfo == nullptr) return;
  UAOPCSERVERPORTDEF* port = PortOf(commid);
  // The threads end before the block goes, as they hold references into it. This happens without
  // the lock, because a thread takes it on its way out of uaopcserver_main and could not finish if
  // it were held here.
  for (UAOPCSERVERDEVDEF& device : port->m_psDevices) device.worker.stop();
  // ListenPortOf looks at other ports' ExtInfo under this lock, so it finds either a whole block
  // or null.
  const VeloxLock lock;
  SioParam[commid].ExtInfo = nullptr;
  delete port;
}

void UAOpcServerProcessGlobalConfig() { DebugPrint("UAOpcServer Process GlobalConfig"); }

// A server gives no controls and carries out none.
void UAOpcServerYkYtProcess(int commid, unsigned char* buf, int len) {
  const auto control = kit::Control::Read(buf, len);
  if (IsExtInfoPtr(commid) && control && control->confirmation)
    DebugPrint("not config provykytmsg?");
}

// ReadConfig also serves as the driver's mark: ListenPortOf finds the other ports with servers by
// comparing this pointer.
extern constinit const FUNCTION_CALL UAOpcServerDriver = {
    .Account = "Ua Opc Server Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrUAOpcServerConfigInfo,
    .ReadProtocolConfig = UAOpcServerReadProtocolConfig,
    .ReadConfig = UAOpcServerReadConfig,
    .RecvData = UAOpcServerRecvData,
    .Timer = UAOpcServerTimer,
    .ProtocolExit = UAOpcServerExit,
    .Connections = CONNECTIONS_OWN,
};
