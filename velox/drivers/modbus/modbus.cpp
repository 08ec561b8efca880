// The driver's slots that have a half for a master and one for a slave.
#include "drivers/modbus/modbus.h"

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/modbus/master/controls.h"
#include "drivers/modbus/master/receive.h"
#include "drivers/modbus/master/schedule.h"
#include "drivers/modbus/slave/prov.h"
#include "drivers/modbus/slips.h"
#include "records/drivertable.h"
#include "records/state.h"

namespace {

MODBUSPORTPARAM* PortOf(int commid) {
  MODBUSPORTPARAM* port = nullptr;
  return IsVeloxPtr(commid) && GetModbusPortParamPtr(commid, &port) ? port : nullptr;
}

bool Forwards(int commid) { return SioParam[commid].m_psVelox->PortType == PORT_FORWARDING; }

}  // namespace

void ModbusRecvData(int commid, BYTE* buf, int len) {
  MODBUSPORTPARAM* port = PortOf(commid);
  if (port == nullptr) {
    ConsolePrint("ModbusRecvData: IsExtInfoPtr(%d) = %d\n", commid, 0);
    return;
  }
  if (GetFendTxdFlag() < 1) {
    SioParam[commid].Status = 0;
    port->exchange.drop();  // what it has asked is answered now, and nobody hears it
    return;
  }
  Forwards(commid) ? ProvModbusRecvDataToBuf(commid, *port, buf, len)
                   : ReceiveModbusReplies(commid, *port, buf, len);
}

void ModbusTimer(int commid) {
  MODBUSPORTPARAM* port = PortOf(commid);
  if (port == nullptr) return;
  Forwards(commid) ? ProvModbusTimer(commid, *port, TimeEx2()) : ModbusMasterTick(commid, *port);
  port->report.tick(commid, TimeEx2(), port->devices);
}

void ModbusYkYtProcess(int commid, BYTE* buf, int len) {
  MODBUSPORTPARAM* port = PortOf(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port == nullptr || !control) return;
  // How an execution ended isn't written on a forwarding port's line: it would reach the other
  // devices there.
  if (Forwards(commid)) {
    if (control->confirmation) ModbusProvMakeYkYtCommand(commid, *port, *control);
  } else if (!control->confirmation) {
    MakeModbusYkYtCommand(commid, *port, *control);
  }
}

extern constinit const FUNCTION_CALL ModbusDriver = {
    .Account = "MODBUS Protocol",
    .CfgVersion = "@1@2022-11-12",
    .ProtocolInfo = gpStrModbusConfigInfo,
    .ReadProtocolConfig = ModbusReadProtocolConfig,
    .ReadConfig = ModbusReadConfig,
    .RecvData = ModbusRecvData,
    .Timer = ModbusTimer,
    .YkYtProcess = ModbusYkYtProcess,
    .SendSystemTime = ModbusSendSystemTime,
    .ProtocolExit = ModbusExit,
    .VeloxCmdProcess = ModbusVeloxCmdProcess,
    .AoCtrlProcess = ModbusAoCtrlProcess,
    .DoCtrlProcess = ModbusDoCtrlProcess,
    .WriteOperationProcess = ModbusWriteOperationProcess,
    .ReadGlobalConfig = ModbusReadGlobalConfig,
    .ProcessGlobalConfig = LogModbusUnits,
    .DatedEvents = true,
    .PortsByPlace = modbus_apq9100commid,
};
