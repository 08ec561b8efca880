#include <algorithm>

#include "base/time/xtime.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/master/controls.h"
#include "port/portqueue.h"

namespace {

constexpr BYTE kWriteCoils = 15;
constexpr BYTE kWriteRegisters = 16;

using Steps = std::span<const kit::ControlStep>;

// Where a device is selected by a write of its own, that is the first of several steps. It keeps
// the selection, whoever made it, and the others don't say what they switch. So they leave alone
// only behind their own.
Steps StepsOf(int commid, const MODBUSPORTPARAM& port, const kit::ControlUnit& unit,
              const kit::Control& order) {
  const Steps all = unit.steps(order.close());
  const std::size_t first = all.size() > 1 ? 1 : 0;
  if (order.phase() == kit::Control::kSelect) return all.first(first);
  const auto chosen = port.devices[unit.device].chosen.at(commid, order.point, TimeEx2());
  return chosen && chosen->close() == order.close() ? all.subspan(first) : all;
}

// Writes them, and remembers what the device is to confirm. Nothing to write: it has. An access
// code is one more step, before them.
void Write(int commid, MODBUSPORTPARAM& port, const kit::ControlUnit& unit,
           const kit::Control& order, Steps steps, WORD offset = 0) {
  MODBUSDEVDEF& device = port.devices[unit.device];
  const bool access = device.family->accessCode;
  const BYTE mark = TakeControl(commid, port, unit.device, order);
  if (mark == 0) return kit::RefuseControl(commid, order);
  const auto queue = [&](kit::ControlStep step) {
    step.address = static_cast<WORD>(step.address + offset);
    ModbusEntry entry(GROUP_YK, mark, device.m_u8DevAddr);
    device.family->step(entry, unit, step, order);
    return QueueStep(commid, port, mark, entry, step.pause);
  };
  for (MODBUSDEVDEF& each : port.devices)  // a relay may be listed twice
    if (each.m_u8DevAddr == device.m_u8DevAddr) each.chosen.forget();
  std::vector<kit::ControlStep> frames(steps.begin(), steps.end());
  if (access) frames.insert(frames.begin(), {.address = kAccessRegister, .code = 1});
  port.underWay.expect(mark, frames);
  const auto queueCode = [&] {
    ModbusEntry entry(GROUP_YK, mark, device.m_u8DevAddr);
    PutAccessCode(entry, device);
    return QueueStep(commid, port, mark, entry, 0);
  };
  if (!PutTogether(commid, kit::kCommand,
                   [&] { return (!access || queueCode()) && std::ranges::all_of(steps, queue); }))
    return EndControl(port, mark);
  device.control = {order, mark};
  if (frames.empty()) ControlFramePassed(port, mark, true);
}

}  // namespace

void MakeModbusApq9100Command(ByteWriter& frame, const kit::ControlUnit& unit,
                              const kit::ControlStep& step, const kit::Control&) {
  frame.u8(unit.function).u16be(step.address);
  if (unit.function == kWriteRegisters) frame.u16be(1).u8(2);
  frame.u8(static_cast<BYTE>(step.code));
}

void MakeModbusATS022_mYkYtCommand(ByteWriter& frame, const kit::ControlUnit& unit,
                                   const kit::ControlStep& step, const kit::Control& order) {
  if (unit.function != kWriteRegisters) return ModbusStep(frame, unit, step, order);
  frame.u8(unit.function).u16be(step.address).u16be(2).u8(4).u16be(step.code).u16be(0);
}

void MakeModbusOctCoilYkYtCommand(ByteWriter& frame, const kit::ControlUnit& unit,
                                  const kit::ControlStep& step, const kit::Control&) {
  constexpr WORD kOn = 0xFF00;  // as a single coil is switched on
  frame.u8(unit.function).u16be(step.address).u16be(1).u8(1);
  frame.u8(step.code == kOn ? BYTE{1} : static_cast<BYTE>(step.code));
}

void MakeModbusPBMGMBSYkYtCommand(ByteWriter& frame, const kit::ControlUnit& unit,
                                  const kit::ControlStep& step, const kit::Control&) {
  frame.u8(unit.function).u16be(step.address).u16be(1).u8(2).u16be(step.code);
}

// Its commands are numbered from 1 in the template, from 0 on the line.
void MakeModbusPCMCISYkYtCommand(ByteWriter& frame, const kit::ControlUnit& unit,
                                 const kit::ControlStep& step, const kit::Control& order) {
  const bool command = step.code >= 1 && step.code <= 4;
  frame.u8(unit.function).u16be(step.address).u16be(2).u8(4);
  frame.u16be(static_cast<WORD>(step.code - (command ? 1 : 0))).u16be(order.operation);
}

void MakeModbusSiemens_mYkYtCommand(ByteWriter& frame, const kit::ControlUnit& unit,
                                    const kit::ControlStep& step, const kit::Control& order) {
  if (unit.function != kWriteCoils) return ModbusStep(frame, unit, step, order);
  frame.u8(unit.function).u16be(step.address).u16be(2).u8(1).u8(static_cast<BYTE>(step.code));
}

// Each register has a twin that selects it.
void MakeModbusASR240YkYtCommand(int commid, MODBUSPORTPARAM& port, const kit::ControlUnit& unit,
                                 const kit::Control& order) {
  constexpr WORD kTwin = 0x100;
  const bool select = order.phase() == kit::Control::kSelect;
  Write(commid, port, unit, order, unit.steps(order.close()), select ? kTwin : WORD{0});
}

void MakeModbusDvp364YkYtCommand(int commid, MODBUSPORTPARAM& port, const kit::ControlUnit& unit,
                                 const kit::Control& order) {
  kit::ControlUnit own = unit;
  own.function = 6;  // it takes no other, whatever its template says
  Write(commid, port, own, order, StepsOf(commid, port, own, order));
}

void MakeModbusAlstomp14x_46uYkYtCommand(int commid, MODBUSPORTPARAM& port,
                                         const kit::ControlUnit& unit, const kit::Control& order) {
  Write(commid, port, unit, order, StepsOf(commid, port, unit, order));
}
