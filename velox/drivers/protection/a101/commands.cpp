// What comes from above: remote controls, and the write operations of the IEC 61850 server.
#include "route/commands.h"

#include <algorithm>

#include "base/time/xtime.h"
#include "driverkit/setup/units.h"
#include "drivers/protection/a101/a101.h"
#include "drivers/protection/a101/port.h"
#include "records/unitname.h"

namespace a101 {

Device* FindA101DevFromYkYtPnt(Port& port, int point) {
  for (auto device = port.m_psDevice.rbegin(); device != port.m_psDevice.rend(); ++device)
    for (const A101YKUNIT& unit : device->sYkConfig)
      if (unit.m_sYkClose.m_iYkYtPointNo == point || unit.m_sYkOpen.m_iYkYtPointNo == point)
        return &*device;
  return nullptr;
}

namespace {

using kit::Control;

bool MakeA101YkYtCommand(Port& port, const Control& control) {
  const Device* device = control.point > 0 ? FindA101DevFromYkYtPnt(port, control.point) : nullptr;
  if (device == nullptr || (control.operation != 1 && control.operation != 2) ||
      (control.step != Control::kSelect && control.step != Control::kExecute) ||
      !kit::IsInCharge(port.commid) || !port.cycle.roll.takesCommand(device->index, device->watch))
    return false;
  for (const A101YKUNIT& unit : device->sYkConfig) {
    const auto [point, number] = control.close() ? unit.m_sYkClose : unit.m_sYkOpen;
    if (point != control.point) continue;
    const BYTE data[] = {static_cast<BYTE>(number)};
    const Request code = control.step == Control::kSelect ? kSelect : kExecute;
    return number == data[0] &&
           protection::GiveControl(port.commid, port.controls, {.control = control},
                                   [&](const protection::Errand& errand) {
                                     return QueueFrame(port, *device, code, {}, data, kit::kCommand,
                                                       errand);
                                   });
  }
  return false;
}

// An operation names a device by the name of the port's remote unit at the device's place.
Device* NamedDevice(Port& port) {
  const std::string_view name = TextOf(port.m_psVelox->ProvWriteOperationMsg.m_strLDevicename);
  const auto units = kit::UnitsOf(port.commid);
  for (Device& device : port.m_psDevice)
    if (!name.empty() && device.index < std::ssize(units) && UnitName(units[device.index]) == name)
      return &device;
  return nullptr;
}

// Queues the first request of an operation that is answered.
bool Begin(Port& port, Device& device, int operation, int value) {
  const BYTE unit = device.units[0].address;
  const int number = std::max(value, 1) - 1;
  const auto section = static_cast<BYTE>(number);
  const bool inTables = number < port.m_psVelox->FixGroupNum;
  if (operation <= kOpReadSection) device.bUsingWriteFixSectionNo = section;
  switch (operation) {
    case kOpSendSettings:
      return inTables && BeginTransfer(port, device, section);
    case kOpSwitchSection:
      return number < kNoSection &&
             MakeA101FixOperationCommand(port, device, unit, kSwitchSection, section);
    case kOpReadSection:
      return MakeA101FixOperationCommand(port, device, unit, kReadSection, section);
    case kOpReadSettings:
      return inTables && MakeA101FixOperationCommand(port, device, unit, kReadSettings, section);
    case kOpWriteCoefficients:
      return MakeA101GeneralCommand(port, device, unit, kWriteCoefficients);
    case kOpWriteConfig:
      return MakeA101GeneralCommand(port, device, unit, kWriteConfig);
    case kOpReadCoefficients:
      return MakeA101GeneralCommand(port, device, unit, kReadCoefficients);
    default:
      return MakeA101GeneralCommand(port, device, unit, kReadConfig);
  }
}

// Operations 4 and 5 send nothing and are not answered.
void Store(Port& port, Device& device, int operation, int value, int point) {
  const auto [first, states] = device.sDiDBOrientation;
  const bool found = operation == kOpStoreWord
                         ? StoreWord(device, point, static_cast<WORD>(value))
                         : point >= first + states && point < port.m_psVelox->DiNum;
  if (!found)
    ConsolePrint(
        "A101WriteOperationProcess: mappoint unfound[commid = %d, writeoperation = %d, "
        "datavalue = %d, operationresult = %d]\n",
        port.commid + 1, operation, value, point);
}

void Operate(Port& port, int operation, int value, int point) {
  const bool stores = operation == kOpStoreWord || operation == kOpStoreState;
  const bool answered = operation >= kOpSendSettings && operation <= kOpReadConfig && !stores;
  const Device* named = NamedDevice(port);
  const bool forOne = operation == kOpSendSettings || operation == kOpSwitchSection;
  bool going = kit::IsInCharge(port.commid) && !port.m_psDevice.empty() &&
               (!forOne || named != nullptr || port.m_psDevice.size() == 1);
  for (Device& device : port.m_psDevice) {
    device.awaited = false;
    if (named != nullptr && named != &device) continue;
    device.awaitedSince = TimeEx2();
    if (stores)
      Store(port, device, operation, value, point);
    else if (!answered)
      ConsolePrint("A101WriteOperationProcess: Unknown fixoperation = %d\n", operation);
    else if (going)
      going = device.awaited = Begin(port, device, operation, value);
    ConsolePrint(
        "A101WriteOperationProcess: writeoperation = %d. "
        "pPortParam->m_psDevice[%d].bUsingWriteFixSectionNo = %d\n",
        operation, device.index, device.bUsingWriteFixSectionNo);
  }
  if (answered && !going) AnswerOperation(port, operation, false, value);
}

}  // namespace

void A101YkYtAck(const Reply& reply) {
  const Control& control = reply.asked.control;
  if (reply.code() != reply.asked.kind + kReplyOffset || control.point == 0) return;
  reply.port.asked.control = {};
  reply.port.controls.end(reply.asked.mark, reply.data()[0] == reply.asked.item);
}

Pending PendingOf(const Port& port, const Device& device) {
  const PROV_WRITEOPERATION_DEF& pending = port.m_psVelox->ProvWriteOperationMsg;
  if (!device.awaited || pending.m_iCmdFrom != CMD_FROM_PROV_PORT) return {};
  return {pending.m_iWriteOperateCommand, pending.OperationValue};
}

void Finish(Port& port, Device& device, int command, bool done, int value) {
  if (PendingOf(port, device).command == 0) return;
  device.awaited = false;
  if (!done || std::ranges::none_of(port.m_psDevice, &Device::awaited))
    AnswerOperation(port, command, done, value);
}

void AnswerOperation(const Port& port, int command, bool done, int value) {
  constexpr int kUpwards = 1;
  WRITEOPERATION_PARAM answer{command, done ? 1 : 0, value, kUpwards};
  SendWriteOperationCommand(port.commid, &answer);
}

}  // namespace a101

void A101YkYtProcess(int commid, unsigned char* buf, int len) {
  auto* port = protection::BlockOf<a101::Port>(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port == nullptr || !control || len > 10) return;
  if (control->confirmation) return DebugPrint("not config provykytmsg?");
  // The devices know no cancellation: their selection runs out.
  if (control->phase() == kit::Control::kCancel) {
    port->controls.cancel(control->point);
    kit::Ended(commid, *control, true);
  } else if (!a101::MakeA101YkYtCommand(*port, *control)) {
    kit::RefuseControl(commid, *control);
  }
}

void A101WriteOperationProcess(int commid, int writeoperation, int datavalue, int operationresult) {
  auto* port = protection::BlockOf<a101::Port>(commid);
  if (port != nullptr && port->m_psVelox->PortType != PORT_FORWARDING)
    a101::Operate(*port, writeoperation, datavalue, operationresult);
}
