// The driver's slots, each of which belongs to one side or has a half for each.
#include "drivers/protection/buban103/buban103.h"

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/protection/buban103/master/master.h"
#include "drivers/protection/buban103/slave/slave.h"
#include "records/drivertable.h"
#include "records/state.h"
#include "route/protection.h"

namespace buban103 {
namespace {

constexpr std::size_t kBehindAddress = 4;

void Buban103ScadaCmdchange(int commid, const RTUMSG& message) {
  const kit::ProtectCommand command(message);
  if (!command) return;
  Port* port = GetPortParamPtr(commid);
  if (port == nullptr) return VLOG("Buban103ScadaCmdchange: GetPortParamPtr failed\n");
  // A host numbers its commands as it likes.
  const bool passed = GetPortParamPtr(command.link) != nullptr;
  if (!passed)
    TakeHostCommand(*port, command);
  else if (command.head.ummid == kPassedWrite)
    Buban103MakeVeloxCmd(*port, command);
  else if (command.head.ummid == kPassedResult)
    Buban103ProvMakeVeloxCmd(*port, command.head);
}

}  // namespace

Octets Device::toLine(Octets asdu) const {
  if (wideAddress && asdu.size() >= kBehindAddress) asdu.insert(asdu.begin() + kBehindAddress, 0);
  return asdu;
}

Octets Device::fromLine(Bytes asdu) const {
  Octets plain(asdu.begin(), asdu.end());
  if (wideAddress && plain.size() > kBehindAddress) plain.erase(plain.begin() + kBehindAddress);
  return plain;
}

Station* BUBAN103PORTPARAM::station(int address) {
  const auto found = stations.find(static_cast<BYTE>(address));
  return found == stations.end() ? nullptr : &found->second;
}

Port* GetPortParamPtr(int commid) {
  if (!IsVeloxPtr(commid) || DriverOf(commid).Timer != Buban103Timer || !IsExtInfoPtr(commid))
    return nullptr;
  return static_cast<Port*>(SioParam[commid].ExtInfo);
}

DEVDEF* FindDevAddrFromFixPnt(Port& port, int point) {
  for (DEVDEF& device : port.m_psDev)
    if (device.model && device.hasSetting(point)) return &device;
  return nullptr;
}

void PassMessage(int from, int to, const PROTECTCONTENTHEAD& head, Bytes values) {
  const bool down = head.ummid == kPassedWrite;
  const PROTECTMSGHEAD front{PROTECT_DATA, static_cast<DWORD>(down ? to : from),
                             static_cast<DWORD>(sizeof head + values.size())};
  RTUMSG message;
  message.PortIdx = static_cast<BYTE>(from);
  message.MsgType = kProtectToDevice;
  message.MsgLen = sizeof front + front.MsgLen;
  ByteWriter out(message.MsgData, sizeof message.MsgData);
  out.bytes(&front, sizeof front).bytes(&head, sizeof head).bytes(values);
  down ? SendProtectCmdToDev(to, &message) : PutVeloxDataToPortEx(to, &message);
}

}  // namespace buban103

using namespace buban103;

void Buban103RecvData(int commid, unsigned char* buf, int len) {
  if (Port* port = GetPortParamPtr(commid))
    port->forwarding ? ProvReceive(*port, buf, len) : Receive(*port, buf, len);
}

void Buban103Timer(int commid) {
  if (Port* port = GetPortParamPtr(commid))
    port->forwarding ? ProvTick(*port, TimeEx2()) : Tick(*port, TimeEx2());
}

void Buban103YkYtProcess(int commid, unsigned char* buf, int len) {
  Port* port = GetPortParamPtr(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port == nullptr || !control) return;
  if (port->forwarding)
    ProvControlResult(*port, *control);
  else if (!control->confirmation)
    TakeControl(*port, *control);
}

void Buban103SendSystemTime(int commid) {
  if (Port* port = GetPortParamPtr(commid))
    for (DEVDEF& device : port->m_psDev) device.clockDue = true;
}

// Data for the host, type 203, mean nothing to this port.
void Buban103VeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL) {
  if (rtumsg == nullptr) return;
  VLOG("Buban103VeloxCmdProcess: commid = %d, MsgType = %d\n", commid + 1, +rtumsg->MsgType);
  if (rtumsg->MsgType == kProtectToDevice) Buban103ScadaCmdchange(commid, *rtumsg);
}

extern constinit const FUNCTION_CALL Buban103Driver = {
    .Account = "BUBAN103 protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrBuban103ConfigInfo,
    .ReadProtocolConfig = Buban103ReadProtocolConfig,
    .ReadConfig = Buban103ReadConfig,
    .RecvData = Buban103RecvData,
    .Timer = Buban103Timer,
    .YkYtProcess = Buban103YkYtProcess,
    .SendSystemTime = Buban103SendSystemTime,
    .ProtocolExit = Buban103Exit,
    .VeloxCmdProcess = Buban103VeloxCmdProcess,
};
