// Controls become coil writes, set points register writes.
#include "route/commands.h"

#include <cmath>

#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "driverkit/line/modbusline.h"
#include "drivers/site/varnel/port.h"
#include "drivers/site/varnel/varnel.h"
#include "point/pointimage.h"
#include "route/bysource.h"

namespace varnel {
namespace {

// The control of an input is that of the first relay board's coil of the same number.
const Unit* UnitOf(const Port& port, int number) {
  const Unit* unit = port.controls.at(number);
  // A control of a board that isn't a DI board goes out as it stands, and an unknown number comes
  // back as null. Just the DI board's controls are looked up again below.
  if (unit == nullptr || port.boards[unit->device].m_iVersion != kDi) return unit;
  // Without a relay board the search yields the end, whose index equals the number of boards. No
  // unit carries that index, so the loop runs out and the control is refused.
  const auto relays = std::ranges::find(port.boards, kRelay, &Board::m_iVersion);
  // Numbers count from 1, and the first null from the table ends the search.
  for (int i = 1; (unit = port.controls.at(i)) != nullptr; ++i) {
    // The coil must lie on that first relay board and have the control's number. Control 3 of a DI
    // board thus closes coil 3, and a number above 8 finds nothing.
    if (unit->device != relays - port.boards.begin() || unit->m_wRegister != number) continue;
    ConsolePrint("遥信板遥控%d映射遥控板遥控%d\n", number, i - 1);
    return unit;
  }
  DebugPrint("check here");
  return nullptr;
}

// Asked at the select as well as at the execute, and for set points too, as the charge can move to
// the other line in between.
bool MayCommand(int commid, const Port& port, const Unit& unit) {
  return port.boards[unit.device].laidOut && kit::IsInCharge(commid);
}

// False means that nothing was queued, and the caller then refuses the control. On true the answer
// comes later, when the reply, a lost request or the timer ends what was taken under the mark.
bool Execute(int commid, Port& port, const Unit& unit, const kit::Control& control) {
  kit::Frame frame;
  frame.u8(port.boards[unit.device].m_u8DevAddr).u8(0x05).u16be(unit.m_wRegister);
  // Modbus knows two values for a single coil: 0xFF00 switches it on, 0 switches it off.
  frame.u16be(control.close() ? 0xFF00 : 0);
  // One that doesn't answer gets no second control before the others have had their turns.
  if (!port.roll.takesCommand(unit.device, port.boards[unit.device].watch)) return false;
  // The mark travels behind the tag through the queue and back to the port, so that a reply ends
  // the right control. 0 means that none was taken.
  const BYTE mark = port.underWay.take(commid, control, TimeEx2());
  if (mark == 0 || !QueueRequest(commid, kit::kCommand, kCoilWrite, frame, mark)) return false;
  ConsolePrint("commid %d MakeVarnelYkYkcommand success!\n", commid + 1);
  PrintEntry(kCoilWrite, frame.all());
  return true;
}

// Operators count channels from 1, boards from 0. An output that waits for its turn gets the newest
// value: a PLC may write more of them than the line takes.
bool WriteRegister(int commid, kit::Buffer buffer, BYTE address, const Unit& unit, WORD value,
                   BYTE mark, WORD pause = 0) {
  ConsolePrint("%s  %d,regaddr=%02x  \n",
               unit.calibrates ? "系数校准 通道号:" : "遥设AO输出 值:", value, unit.m_wRegister);
  kit::ModbusEntry entry(kRegisterWrite, mark, address);
  entry.u8(0x10).u16be(unit.m_wRegister).u16be(1).u8(2);
  // Channel 1 goes out as 0, channel 4 as 3. An output's value goes out unchanged.
  entry.u16be(unit.calibrates ? value - 1 : value);
  // Calibrations, and what goes into the poll buffer, keep their places in the queue: replacing
  // one by a later one would lose a step of the sequence.
  const bool newest = buffer == kit::kCommand && !unit.calibrates;
  if (!(newest ? entry.queueNewest(commid, buffer) : entry.queue(commid, buffer, pause)))
    return false;
  PrintEntry(kRegisterWrite, entry.frame());
  return true;
}

void PrintUntyped(int commid, const Unit& unit, const kit::SetPoint& point) {
  const int analog = FindYcPntFromAoPnt(commid, point.number - 1);
  AI_DEF ai{};
  GetPntMsg(commid, analog, &ai, PNT_AI, PNT_AO_TYPE);
  ConsolePrint("aipnt = %d\n装置 %d ys point AO Type = %d \n", analog, unit.device + 1, ai.AoType);
  ConsolePrint("default1 Varnel yspoint:%d fValue:%f\n", point.number, point.value);
}

bool Set(int commid, Port& port, const kit::SetPoint& point, bool typed) {
  const Unit* unit = port.setPoints.at(point.number);
  if (unit == nullptr) {
    DebugPrint("遥设点号超出配置遥设命令数量");
    return false;
  }
  if (!typed) PrintUntyped(commid, *unit, point);
  // The fraction is dropped first, so 65535.9 passes as 65535. Signed and unsigned 16-bit values
  // are both accepted, and -1 reaches the register as 0xFFFF.
  const double whole = std::trunc(point.value);
  // The range is tested in the negative so that NaN, which fails each comparison, is refused too.
  if (!(whole >= -0x8000 && whole <= 0xFFFF) || !MayCommand(commid, port, *unit)) {
    ConsolePrint("WARN(%04d): commid_%02d set point %d = %g is refused.\n", ProcessId(), commid + 1,
                 point.number, point.value);
    return false;
  }
  // Steps of two keep the mark even, also when the byte wraps from 254 to 0. It can't become
  // kModes, which is 1, so the answer to a set point never passes for that of an initialisation.
  if (unit->calibrates) port.setMark += 2;
  // The way over int gives negative values their two's complement. A direct conversion of a
  // negative double to an unsigned type is undefined.
  return WriteRegister(commid, kit::kCommand, port.boards[unit->device].m_u8DevAddr, *unit,
                       static_cast<WORD>(static_cast<int>(whole)), port.setMark);
}

}  // namespace

// The function code doubles as the tag, so a reply is read as that of the tag with the same value:
// function 3 is stored like an ordinary reading of the board.
void make_test_cmd(int commid, BYTE addr, BYTE bFuncCode, WORD wRegNo, WORD regNum) {
  kit::Frame frame;
  frame.u8(addr).u8(bFuncCode).u16be(wRegNo).u16be(regNum);
  QueueRequest(commid, kit::kPoll, static_cast<Tag>(bFuncCode), frame);
  PrintEntry(static_cast<Tag>(bFuncCode), frame.all());
}

// For each output it sets the low value, calibrates the low end, sets the high value and
// calibrates the high end. All goes through the poll buffer in this order, since each calibration
// takes what the output gives at that moment.
void simulator_jiaozhun(int commid) {
  constexpr WORD kSettle = 20;  // ms
  const auto write = [commid](int address, int value, bool calibrates) {
    // The unit's device 0 has no effect here: WriteRegister takes the address, 1, as its own
    // argument and reads just the register and the flag.
    WriteRegister(commid, kit::kPoll, 1, {0, static_cast<WORD>(address), calibrates},
                  static_cast<WORD>(value), kNoMark, kSettle);
  };
  for (int j = 0; j < 4; ++j) {
    // With j = 1 register 0x7E gets 4000, and 0x7B gets channel 2, which WriteRegister sends as 1.
    write(0x7D + j, 4000, false);
    write(0x7B, j + 1, true);
    write(0x7D + j, 20000, false);
    write(0x7C, j + 1, true);
  }
  for (int j = 0; j < 4; ++j) write(0x7D + j, 8000, false);
}

}  // namespace varnel

using namespace varnel;

void VarnelYkYtProcess(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port == nullptr || kit::Forwards(commid) || !control || control->confirmation) return;
  const auto phase = control->phase();
  // After a cancel there is no return here: the phase is neither select nor execute, so the next
  // test leaves.
  if (phase == kit::Control::kCancel) {
    port->underWay.cancel(control->point);
    kit::Ended(commid, *control, true);
  }
  if (phase != kit::Control::kSelect && phase != kit::Control::kExecute) return;
  if (port->controls.most() == 0) DebugPrint("没有配置遥kong配置");
  const Unit* unit = UnitOf(*port, control->point);
  if (unit == nullptr || !MayCommand(commid, *port, *unit))
    return kit::RefuseControl(commid, *control);
  // A select is confirmed from the configuration alone, and the board hears nothing of it. The
  // same tests run again at the execute.
  if (phase == kit::Control::kSelect) return kit::ConfirmSelect(commid, *control);
  if (!Execute(commid, *port, *unit, *control)) kit::RefuseControl(commid, *control);
}

void VarnelAoCtrlProcess(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return RefuseSetPoint();
  if (port->setPoints.most() == 0) {
    DebugPrint("没有配置遥设配置");
    return RefuseSetPoint();
  }
  // Exactly 13 bytes are one typed set point; other lengths are a row of 8-byte ones. 24 bytes
  // give three, and of 20 the last 4 are ignored.
  const int size = len == 13 ? 13 : 8;
  for (int at = 0; at + size <= len; at += size) {
    const auto point = kit::SetPoint::Read(buf + at, size);
    // A refused point doesn't stop those behind it.
    if (!point || !Set(commid, *port, *point, size == 13)) RefuseSetPoint();
  }
}
