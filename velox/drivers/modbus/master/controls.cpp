// Remote controls. A selection is confirmed at once; an execution writes the steps that the
// point's unit lists. Afterwards the scheduler reads the controlled state back.
#include "drivers/modbus/master/controls.h"

#include <algorithm>
#include <cstdio>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "drivers/modbus/families/families.h"
#include "point/tables.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "route/commands.h"

namespace {

void Execute(int commid, MODBUSPORTPARAM& port, const kit::ControlUnit& unit,
             const kit::Control& order) {
  MODBUSDEVDEF& device = port.devices[unit.device];
  const auto steps = unit.steps(order.close());
  // One frame can hold all steps only with function 16. It names just the first step's register,
  // so the steps' registers must follow one another.
  const bool all = unit.function == 16 && device.family->stepsInOneFrame;
  const auto frames = all ? steps.first(1) : steps;
  const BYTE mark = TakeControl(commid, port, unit.device, order);
  // Must come before queueing, because QueueStep reports each frame under this mark.
  port.underWay.expect(mark, frames);
  const auto queue = [&](const kit::ControlStep& step) {
    ModbusEntry entry(GROUP_YK, mark, device.m_u8DevAddr);
    if (all) {
      // Three steps give a count of 3, a byte count of 6 and then the three codes.
      const auto count = static_cast<BYTE>(steps.size());
      entry.u8(unit.function).u16be(step.address).u16be(count).u8(static_cast<BYTE>(2 * count));
      for (const kit::ControlStep& each : steps) entry.u16be(each.code);
    } else {
      device.family->step(entry, unit, step, order);
    }
    // The next step waits for this one's pause.
    return QueueStep(commid, port, mark, entry, step.pause);
  };
  // Mark 0 means that the control wasn't taken. all_of stops at the first step without room, and
  // then the whole control is dropped and refused, not carried out in part.
  if (mark == 0 ||
      !PutTogether(commid, kit::kCommand, [&] { return std::ranges::all_of(frames, queue); })) {
    port.underWay.drop(mark);
    return kit::RefuseControl(commid, order);
  }
  // Stored only when every frame is queued; ControlFramePassed compares this mark to see whether a
  // selection is still the device's latest control.
  device.control = {order, mark};
  ConsolePrint("commid %d MakeModbusYkYkcommand success!\n", commid + 1);
}

// The relay hasn't taken its access code yet. So nothing has moved, and nothing is to be released.
bool AwaitsAccess(const MODBUSPORTPARAM& port, BYTE mark) {
  // Turn 0 is the first frame. Once it is over, this is false, and so it is for families without
  // an access code.
  const kit::ControlsUnderWay::Entry& entry = port.underWay[mark];
  return entry.turn == 0 && !port.underWay.releases(mark) &&
         port.devices[entry.device].family->accessCode;
}

void Cancel(MODBUSPORTPARAM& port, int control) {
  port.underWay.cancel(control);
  // Marks start at 1, as 0 stands for none. Counting in an int lets the loop end even if the last
  // mark is the highest that a BYTE holds.
  for (int i = 1; i <= kit::ControlsUnderWay::kLastMark; ++i)
    if (const BYTE mark = static_cast<BYTE>(i);
        port.underWay[mark].order.point == control && AwaitsAccess(port, mark))
      EndControl(port, mark);
}

}  // namespace

void MakeModbusYkYtCommand(int commid, MODBUSPORTPARAM& port, const kit::Control& control) {
  char text[128];
  std::snprintf(text, sizeof text, "modbus--ykpoint=%d\n", control.point);
  DebugPrint(text);
  const kit::ControlUnit* unit = kit::FindControl(commid, control, port.controls);
  if (unit == nullptr) {
    // The two texts tell a number outside 1 to `most` from one inside it that has no unit here.
    const int most = port.controls.most();
    if (control.point < 1 || control.point > most)
      std::snprintf(text, sizeof text, "modbus--ykpoint=%d, pPortParam->m_sYkConfig.m_iYkNum=%d\n",
                    control.point, most);
    else
      std::snprintf(text, sizeof text, "modbus--ykpoint=%d, iDevNo=%d\n", control.point, -1);
    DebugPrint(text);
    return;
  }
  MODBUSDEVDEF& device = port.devices[unit->device];
  ModbusControl* const own = device.family->control;
  // A selection that the family doesn't handle itself is confirmed without a frame, so neither the
  // line nor the device has to be ready for it.
  const bool writes = control.phase() == kit::Control::kExecute ||
                      (control.phase() == kit::Control::kSelect && own != nullptr);
  // It won't wait for the line to come back.
  if (writes && SioParam[commid].OpenFlag != kPortOpen) return kit::RefuseControl(commid, control);
  // This test is for polled devices only; others go on without asking the roll.
  if (writes && IsPolled(port, device) && !port.cycle.roll.takesCommand(unit->device, device.watch))
    return kit::RefuseControl(commid, control);
  switch (control.phase()) {
    case kit::Control::kSelect:
      own != nullptr ? own(commid, port, *unit, control) : kit::ConfirmSelect(commid, control);
      break;
    case kit::Control::kExecute:
      own != nullptr ? own(commid, port, *unit, control) : Execute(commid, port, *unit, control);
      if (control.readsBack()) ReadStateBack(commid, port, unit->device, control);
      break;
    case kit::Control::kCancel:
      // Needs no open line. The state is read back because steps that have already left may have
      // moved something.
      Cancel(port, control.point);
      device.chosen.forget();
      ReadStateBack(commid, port, unit->device, control);
      kit::Ended(commid, control, true);
      break;
    case kit::Control::kNone:
      break;
  }
}

BYTE TakeControl(int commid, MODBUSPORTPARAM& port, int device, const kit::Control& order) {
  return port.underWay.take(commid, order, TimeEx2(), 1, device);
}

bool QueueStep(int commid, MODBUSPORTPARAM& port, BYTE mark, ModbusEntry& step, WORD pause) {
  if (!step.queue(commid, kit::kCommand, pause)) return false;
  // Told only after the entry has found room, so that the bookkeeping never counts a frame that
  // isn't in the buffer.
  port.underWay.queued(mark, {step.data(), step.size()});
  return true;
}

void EndControl(MODBUSPORTPARAM& port, BYTE mark) { port.underWay.end(mark); }

void ControlFramePassed(MODBUSPORTPARAM& port, BYTE mark, bool taken) {
  const kit::ControlsUnderWay::Entry& entry = port.underWay[mark];
  // Worked out before frameOver, while the entry still describes this frame. Of three frames the
  // last has turn 2, and it counts only if none before it was missed.
  const bool last =
      taken && entry.state == entry.kLeaves && entry.turn + 1 == entry.frames && !entry.missed;
  // Whoever hears that it is selected may have it carried out at once.
  if (last && entry.order.phase() == kit::Control::kSelect)
    if (MODBUSDEVDEF& device = port.devices[entry.device]; device.control.mark == mark)
      device.chosen.taken(entry.order, TimeEx2());
  // Also asked before frameOver, since the answer hangs on the turn that is being finished.
  const bool shut = !taken && AwaitsAccess(port, mark);
  port.underWay.frameOver(mark, taken);
  if (shut) EndControl(port, mark);
}

void ReadStateBack(int commid, MODBUSPORTPARAM& port, int device, const kit::Control& order) {
  // Points of an order count from 1, the search counts from 0: point 5 is looked up as 4.
  port.cycle.readBack.arm(TimeEx2(), device, FindDiPntFromYkYtPnt(commid, order.point - 1),
                          order.operation);
}

void ModbusStep(ByteWriter& frame, const kit::ControlUnit& unit, const kit::ControlStep& step,
                const kit::Control&) {
  frame.u8(unit.function).u16be(step.address);
  // Function 16 needs a count of registers and of bytes even for one value: register 0x0010 with
  // code 1 becomes 10 00 10 00 01 02 00 01. Other functions send just register and code.
  if (unit.function == 16) frame.u16be(1).u8(2);
  frame.u16be(step.code);
}
