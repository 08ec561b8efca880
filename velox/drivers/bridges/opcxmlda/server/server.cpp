// The server's line, its threads and its slots. A thread serves one connection at a time; the URL
// of a request, not its socket, says which device answers.
#include <fcntl.h>

#include "base/bytes.h"
#include "base/lock.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/controls.h"
#include "driverkit/setup/block.h"
#include "drivers/bridges/config.h"
#include "drivers/bridges/opcxmlda/opcxmlda.h"
#include "drivers/bridges/opcxmlda/server/port.h"
#include "port/iopass.h"
#include "records/drivertable.h"
#include "records/state.h"
#include "route/bysource.h"

const char* const gpStrOpcXmlDaServerConfigInfo[] = {
    "*******OPCXMLDASERVER规约开始*******",
    " 装置数量 = 1",
    " 装置地址 = 1",
    " # 地址范围：1--64",
    " 装置型号 = QM7310C",
    " # 注意：该字符串长度不能大于32字节",
    " ",
    "*******OPCXMLDASERVER规约结束*******",
    "",
};

namespace xmlda::server {
namespace {

using namespace std::chrono_literals;

// 4 << 20 is 4,194,304. Serve passes it to the Engine when it creates it.
constexpr std::size_t kMostRequest = 4 << 20;
constexpr auto kFirstByte = 2s;  // a silent client keeps the others out for so long
constexpr int kWaiting = 16;     // callers; any further one would try again seconds later
// A control must be exactly ten bytes long. An output command needs at least five, which covers
// the four that hold its point number.
constexpr int kControlBytes = 10, kOutputBytes = 5;

OPCXMLDASERVERPORTDEF* PortOf(int commid) { return kit::BlockOf<OPCXMLDASERVERPORTDEF>(commid); }

// One round of the listening loop: take a caller, serve him, clear up. Both outcomes of the accept
// end in engine.clear(), because the next round uses the same context again.
void opcxmldaserver_main(Engine& engine) {
  soap* context = engine.context;
  const SOAP_SOCKET socket = soap_accept(context);
  // An accept that merely timed out leaves errnum at 0. Returning here lets the loop in Serve look
  // again at the stop request and at whether this unit still serves.
  if (socket < 0 && context->errnum == 0) return engine.clear();  // nobody has called
  std::fprintf(stderr, "Socket connection successful: slave socket = %d\n", socket);
  if (socket < 0) {
    soap_print_fault(context, stderr);
    // An accept that fails may fail again at once; without the pause the loop would spin and flood
    // stderr.
    engine.stop.sleep(100ms);
  } else {
    ::fcntl(socket, F_SETFD, FD_CLOEXEC);
    // The result is ignored on purpose of the loop: a request that fails ends its own connection,
    // not the listening.
    soap_serve(context);
  }
  engine.clear();
}

// The lock is gone when the answer arrives, so it holds for that moment. Serve asks anew before
// each accept, and a change of roles takes effect between two connections, not during one.
bool ServesHere() {
  const VeloxLock lock;
  return !IsPassiveUnit();
}

// Until the gateway stops or the twin serves. False when nobody can listen.
bool Serve(const Device& device, kit::Stop& stop) {
  Engine engine(stop, SOAP_IO_DEFAULT, kMostRequest);
  engine.patience = kFirstByte;
  const SOAP_SOCKET master =
      soap_bind(engine.context, nullptr, device.opcxmldaserver_remoteport, kWaiting);
  // False ends the loop in opcxmldaserver_thread_code and with it the thread. After that nobody
  // listens for this device until OpcXmlDaServerReadConfig starts a new one.
  if (master < 0) {
    soap_print_fault(engine.context, stderr);
    return false;
  }
  ::fcntl(master, F_SETFD, FD_CLOEXEC);
  ConsolePrint("Socket connection successful: master socket = %d\n", master);
  {
    // The port counts as open from here until the loop ends. The braces drop the lock before the
    // loop, since ServesHere and the request handlers take it themselves.
    const VeloxLock lock;
    SetPortOpen(device.commid, true);
  }
  while (!stop.requested() && ServesHere()) opcxmldaserver_main(engine);
  const VeloxLock lock;
  SetPortOpen(device.commid, false);
  return true;
}

// The handlers are registered before the first Serve, so no request can arrive ahead of them. For
// an operation X the macro yields __SetFunc__X(X). Then the thread looks every 50 ms whether this
// unit is to serve, and does the same after Serve came back with true.
void opcxmldaserver_thread_code(const Device& device, kit::Stop& stop) {
#define OPCXMLDA_REGISTER(name) __SetFunc__##name(name);
  OPCXMLDA_OPERATIONS(OPCXMLDA_REGISTER)
  while (!ServesHere() || Serve(device, stop))
    if (!stop.sleep(50ms)) return;
}

// No item stands for a control, so none is ever carried out.
void MakeOpcXmlDaServerYkYtCommand(int commid, const kit::Control& control) {
  ConsolePrint("opcxmldaserver--ykpoint=%d\n", control.point);
  // An execution is refused. A selection or cancellation has touched nothing, so it is reported as
  // ended well; kNone gets no answer.
  const kit::Control::Phase phase = control.phase();
  if (phase == kit::Control::kExecute) {
    ConsolePrint("MakeOpcXmlDaServerYkYtCommand: ykpoint = %d unconfiged", control.point);
    kit::RefuseControl(commid, control);
  } else if (phase != kit::Control::kNone) {
    kit::Ended(commid, control, true);
  }
}

}  // namespace

// Compares the URL exactly, and the first match wins. An empty endpoint has to be kept out:
// devices after the first have an empty address and would match it. The shared_ptr keeps the
// device alive for the handler even if OpcXmlDaServerExit deletes the port's block meanwhile.
std::shared_ptr<Device> GetCommidAndIDevIdx(const char* endpoint) {
  const VeloxLock lock;
  for (int i = 0; !View(endpoint).empty() && i < GetValidPortNum(); ++i) {
    const int commid = GetValidPort(i);
    // PortOf takes the block for an OPCXMLDASERVERPORTDEF without checking, so ports of other
    // drivers and ports without a block must be skipped first.
    if (DriverOf(commid).ReadConfig != OpcXmlDaServerReadConfig || !SioParam[commid].ExtInfo)
      continue;
    for (const auto& device : PortOf(commid)->m_psDevices)
      if (device->opcxmldaserver_remoteaddress == endpoint) return device;
  }
  return nullptr;
}

std::time_t Now() { return static_cast<std::time_t>(TimeOfDay()); }

// Both times start out equal. A handler that takes longer sets ReplyTime again at its end, as
// Subscribe does. An empty handle leaves ClientRequestHandle unset.
ns1__ReplyBase* ReplyHeader(Engine& engine, const char* handle) {
  auto* header = engine.make<ns1__ReplyBase>();
  header->RcvTime = header->ReplyTime = Now();
  header->RevisedLocaleID = engine.text(kLocale);
  header->ServerState = ns1__serverState::running;
  if (!View(handle).empty()) header->ClientRequestHandle = engine.copy(handle);
  return header;
}

ns1__ReplyBase* ReplyHeader(Engine& engine, const ns1__RequestOptions* options) {
  ns1__ReplyBase* header = ReplyHeader(engine, "");
  if (options != nullptr) header->ClientRequestHandle = engine.copy(options->ClientRequestHandle);
  return header;
}

}  // namespace xmlda::server

using namespace xmlda::server;

// Only the first device has items; further ones listen somewhere and answer to no URL.
void OpcXmlDaServerReadProtocolConfig(int commid, char* configbuf, int len) {
  // Ends the old threads and frees the old block before a new one takes its place. It must come
  // before the lock, which those threads still need to finish.
  OpcXmlDaServerExit(commid);
  const VeloxLock lock;  // other ports' threads look at this one
  auto* port = kit::NewBlock<OPCXMLDASERVERPORTDEF>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  for (int left = bridges::ReadPortHead(items, *port); left > 0; --left)
    port->m_psDevices.push_back(std::make_shared<Device>(Device{commid}));
  if (port->m_psDevices.empty()) return;
  Device& device = *port->m_psDevices[0];
  // The items are read strictly in sequence: model, address, port, then one number for each entry
  // of kKinds. A read added or moved here shifts the meaning of all that follow.
  device.devicemodel = items.next().cut(31);
  device.opcxmldaserver_remoteaddress = items.next().cut(259);
  device.opcxmldaserver_remoteport = items.next().number();
  for (const Kind& kind : kKinds) device.*kind.writable = items.next().number();
}

void OpcXmlDaServerReadConfig(int commid) {
  OPCXMLDASERVERPORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  port->workers.clear();
  for (const auto& device : port->m_psDevices) {
    const VeloxLock lock;
    device->dLastOnlineTime = TimeOfDay();
    // A reload forgets the subscriptions. A client who still uses an old handle finds it among the
    // invalid ones in his next refresh.
    device->dblServerSubscribeData = {};
    DebugPrint("opcxmldaserver pthread_create");
    // The thread's function holds its own shared_ptr, so the device outlives the port's list for
    // as long as the thread runs.
    port->workers.emplace_back().start(
        [device](kit::Stop& stop) { opcxmldaserver_thread_code(*device, stop); });
  }
}

// The bytes are ignored, as requests come in over the sockets of the device threads.
void OpcXmlDaServerRecvData(int commid, unsigned char*, int) {
  if (IsExtInfoPtr(commid) && GetFendTxdFlag() <= 0) SioParam[commid].Status = 0;
}

void OpcXmlDaServerTimer(int) {}

// A control of another length than kControlBytes is dropped without an answer.
void OpcXmlDaServerYkYtProcess(int commid, unsigned char* buf, int len) {
  const auto control = kit::Control::Read(buf, len);
  if (!IsExtInfoPtr(commid) || !control) return;
  if (control->confirmation)
    DebugPrint("not config provykytmsg?");
  else if (len == kControlBytes)
    MakeOpcXmlDaServerYkYtCommand(commid, *control);
}

void OpcXmlDaServerAoCtrlProcess(int commid, unsigned char* buf, int len) {
  RefuseSetPoint();
  if (!IsExtInfoPtr(commid))
    DebugPrint("OpcXmlDaServerAoCtrlProcess: IsExtInfoPtr == FALSE");
  else if (const auto point = kit::SetPoint::Read(buf, len))
    ConsolePrint("OpcXmlDaServerAoCtrlProcess: aoctrlpointno = %d unconfiged\n", point->number);
}

// The refusal goes out before the message is looked at, so a malformed one is refused too. The
// number is little-endian: 05 00 00 00 is point 5.
void OpcXmlDaServerDoCtrlProcess(int commid, unsigned char* buf, int len) {
  RefuseSetPoint();
  if (IsExtInfoPtr(commid) && len >= kOutputBytes)
    ConsolePrint("MakeOpcXmlDaServerYkYtCommand: doctrlpointno = %d unconfiged\n",
                 static_cast<int>(ByteReader(buf, len).u32le()));
}

void OpcXmlDaServerExit(int commid) {
  if (!IsPort(commid) || SioParam[commid].ExtInfo == nullptr) return;
  OPCXMLDASERVERPORTDEF* port = PortOf(commid);
  // All are asked to stop before the first is waited for, so they wind down side by side.
  for (kit::Worker& worker : port->workers) worker.requestStop();
  port->workers.clear();
  // Not earlier: a thread on its way out takes this lock to close the port. ExtInfo is cleared
  // under the same lock as the delete, so GetCommidAndIDevIdx in another port's thread never meets
  // a freed block.
  const VeloxLock lock;
  SioParam[commid].ExtInfo = nullptr;
  delete port;
}

void OpcXmlDaServerProcessGlobalConfig() { DebugPrint("OpcXmlDaServer Process GlobalConfig"); }

// A const object would be local to its file without extern; constinit has the table filled before
// any code runs.
extern constinit const FUNCTION_CALL OpcXmlDaServerDriver = {
    .Account = "OpcXmlDa Server Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrOpcXmlDaServerConfigInfo,
    .ReadProtocolConfig = OpcXmlDaServerReadProtocolConfig,
    .ReadConfig = OpcXmlDaServerReadConfig,
    .RecvData = OpcXmlDaServerRecvData,
    .Timer = OpcXmlDaServerTimer,
    .YkYtProcess = OpcXmlDaServerYkYtProcess,
    .ProtocolExit = OpcXmlDaServerExit,
    .AoCtrlProcess = OpcXmlDaServerAoCtrlProcess,
    .DoCtrlProcess = OpcXmlDaServerDoCtrlProcess,
    .Connections = CONNECTIONS_OWN,
};
