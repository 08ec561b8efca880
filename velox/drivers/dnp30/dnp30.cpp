// The driver's slots, each of which has a half for a master and one for an outstation.
#include "drivers/dnp30/dnp30.h"

#include "driverkit/controls/passdown.h"
#include "drivers/dnp30/link/link.h"
#include "drivers/dnp30/master/master.h"
#include "drivers/dnp30/outstation/outstation.h"
#include "records/drivertable.h"

void Dnp30RecvData(int commid, unsigned char* buf, int len) {
  DNP30PORTPARAM* port = Dnp30Port(commid);
  if (port == nullptr || buf == nullptr) return;
  Dnp30ForgetBrokenLine(commid);
  Dnp30Receive(commid, *port, buf, len);
}

void Dnp30Timer(int commid) {
  DNP30PORTPARAM* port = Dnp30Port(commid);
  if (port == nullptr || !IsVeloxPtr(commid)) return;
  Dnp30ForgetBrokenLine(commid);
  IsForwardingPort(commid) ? Dnp30OutstationTick(commid, *port) : Dnp30MasterTick(commid, *port);
}

void Dnp30YkYtProcess(int commid, unsigned char* buf, int len) {
  const auto control = kit::Control::Read(buf, len);
  if (Dnp30Port(commid) == nullptr || !control) return;
  // On a forwarding port it is what a device's driver says: to a selection, or to an execution.
  if (IsForwardingPort(commid))
    Dnp30ProvMakeYkYtCommand(commid, *control);
  else if (!control->confirmation)
    Dnp30ControlOutstation(commid, *control);
}

void Dnp30SendSystemTime(int commid) {
  DNP30PORTPARAM* port = Dnp30Port(commid);
  if (port == nullptr) return;
  for (DNP30DEVPARAM& device : port->m_pDevParam)
    if (device.m_bDataLinkOk && !device.m_bDataLinkBusy) device.m_iCheckTimeFlag = true;
}

extern constinit const FUNCTION_CALL Dnp30Driver = {
    .Account = "DNP3.0 protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = dnp30ProtocolInfo,
    .ReadProtocolConfig = Dnp30ReadProtocolConfig,
    .ReadConfig = Dnp30ReadConfig,
    .RecvData = Dnp30RecvData,
    .Timer = Dnp30Timer,
    .YkYtProcess = Dnp30YkYtProcess,
    .SendSystemTime = Dnp30SendSystemTime,
    .ProtocolExit = Dnp30Exit,
    .ControlBase = 0,
    .DatedEvents = true,
};
