// What is written to devices: controls, the clock, set points.
#include "route/commands.h"

#include <cmath>

#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "driverkit/line/checksum.h"
#include "drivers/building/qzmodbus/qzmodbus.h"
#include "drivers/building/qzmodbus/site.h"
#include "drivers/building/receive.h"
#include "point/pointimage.h"
#include "records/state.h"

namespace qzmodbus {
namespace {

// Builds the frames that change something in a device, and queues most of them. Controls, clock
// settings and set points each enter through a function at the end, which finds the port block,
// checks the message and hands over to a helper above. Controls go on to the shared building code,
// which gets its frame maker from kControls; the others fill a kit::ModbusEntry and queue it
// themselves. Only set points report failure, through kit::RefuseSetPoint.
constexpr BYTE kWriteRegisters = 16;

// Leaves the frame empty when the device can't be addressed. Function 16 needs a register count of
// 1 and a byte count of 2 before the code; other functions have the code right after the address.
void MakeQzModbusYkYtCommand(const building::Order& order, ByteWriter& frame) {
  if (!order.device.reachable()) return;
  frame.u8(order.device.address()).u8(order.function).u16be(order.step().address);
  if (order.function == kWriteRegisters) frame.u16be(1).u8(2);
  frame.u16be(order.step().code);
  building::PutCRC(frame);
}

// A master has selected a control through this port, and the device behind it agrees.
void QzModbusProvMakeYkYtCommand(int commid, const QZMODBUSPORTPARAM& port,
                                 const kit::Control& control) {
  if (control.operation > 2) return;  // or it doesn't
  const kit::ControlUnit* unit = port.controls.at(control.point);
  // The list of steps depends on the direction, close or open, and may be empty for one of them.
  // The answer names the first step only.
  if (unit == nullptr || unit->steps(control.close()).empty()) return;
  const kit::ControlStep& step = unit->steps(control.close()).front();
  // The answer carries the device's second address, not the one that its own frames have.
  kit::ModbusEntry answer(0, 0, static_cast<WORD>(port.devices[unit->device].m_iProvAddr));
  answer.u8(unit->function).u16be(step.address).u8(0x80).u8(static_cast<BYTE>(step.code));
  answer.queue(commid, kit::kAtOnce);
}

// Seven big-endian words, 14 bytes in all; a Year of 2024 goes as 07 E8. Both the entry's counts
// and the offsets in StampClock depend on this size.
void PutNow(ByteWriter& frame) {
  const DAY_TIME now = LocalNow();
  frame.u16be(now.Year).u16be(now.Month).u16be(now.Day);
  frame.u16be(now.Hour).u16be(now.Min).u16be(now.Sec).u16be(now.mSec);
}

void QzModbusStandardSendTimeToRtu(int commid, const Device& device, bool broadcast) {
  constexpr WORD kPause = 100;  // ms after a frame for all
  // A frame for all goes out whether or not this device is online, as it isn't meant for it alone.
  if (!broadcast && !device.watch.online()) return;
  const kit::Request* registers = device.map->groups[building::kClock].at(0);
  if (registers == nullptr || registers->function != kWriteRegisters)
    return ConsolePrint("端口%d, Standard型号不支持非16功能号的命令，配置错误！\n", commid + 1);
  // Address 0 speaks to all devices at once.
  kit::ModbusEntry entry(building::kClock, 0, broadcast ? WORD{0} : device.m_u8DevAddr);
  entry.u8(kWriteRegisters).u16be(registers->address).u16be(7).u8(14);
  PutNow(entry);
  entry.queue(commid, broadcast ? kit::kAtOnce : kit::kCommand, broadcast ? kPause : WORD{0});
}

void PrintSetPoint(int commid, const kit::SetPoint& order, int device, int len) {
  ConsolePrint("QzModbusAoCtrlProcess: iDevNo = %d, len = %d, aotype = %d\n", device, len,
               order.type);
  if (len != 13) {
    ConsolePrint("aipnt = %d\n", FindYcPntFromAoPnt(commid, order.number - 1) + 1);
    ConsolePrint("QzModbusAoCtrlProcess: len = %d, fValue = %9.4f, m_fYsValue = %9.4f\n", len,
                 order.value, order.value);
  } else if (order.type == 0 || order.type == 2) {
    ConsolePrint("QzModbusAoCtrlProcess: %cValue = %d, m_fYsValue = %9.4f\n",
                 order.type == 0 ? 'i' : 'w', static_cast<int>(order.value), order.value);
  } else {
    ConsolePrint("QzModbusAoCtrlProcess: fValue = %9.4f, m_fYsValue = %9.4f\n", order.value,
                 order.value);
  }
  ConsolePrint("default1 QZMODBUS yspoint:%d fValue:%f\n", order.number, order.value);
}

// False when it isn't written.
bool MakeQzDefaultAoCtrlCommand(int commid, const QZMODBUSPORTPARAM& port,
                                const kit::SetPointUnit& unit, const kit::SetPoint& order) {
  // Set points count from 1, this lookup from 0: number 5 is looked up as 4.
  const int linked = FindYcPntFromAoPnt(commid, order.number - 1);
  ConsolePrint("aipnt = %d\n", linked);
  static thread_local AI_DEF point;
  if (!GetPntMsg(commid, linked, &point, PNT_AI, PNT_ALL)) return false;
  ConsolePrint("装置 %d ys point AO Type = %d \n", unit.device + 1, point.AoType);
  // A real point takes two registers as a float, any other a single register.
  const bool real = point.AoType == 1;
  // A fixed value of the unit replaces the ordered one, but not for a real point.
  const auto value = static_cast<float>(unit.fixed && !real ? unit.value : order.value);
  ConsolePrint("default1 QZMODBUS yspoint:%d fValue:%f\n", order.number,
               static_cast<double>(value));
  // Used only for points that aren't real; a real one is sent as it was ordered, without the
  // factor.
  const auto raw = kit::RawOf<std::int32_t>(value, point.fFactor);
  // A register holds either a signed or an unsigned number.
  if (!std::isfinite(value) || (!real && (raw < -32768 || raw > 65535))) return false;
  ConsolePrint("bFuncCode=%d regaddr=%d\n", unit.function, unit.address);

  if (!port.devices[unit.device].reachable()) return false;
  const WORD address = port.devices[unit.device].m_u8DevAddr;
  kit::ModbusEntry entry(building::kAnalogs, 0, address);
  entry.u8(unit.function).u16be(unit.address);
  if (unit.function == kWriteRegisters) entry.u16be(real ? 2 : 1).u8(real ? 4 : 2);
  // The cast keeps the low 16 bits, so -5 goes as 0xFFFB. The range check above must come first,
  // or 65536 would be written as 0.
  real ? entry.f32be(value) : entry.u16be(static_cast<WORD>(raw));
  // A port that isn't in charge queues nothing, and the order counts as not written.
  if (!kit::IsInCharge(commid) || !entry.queueNewest(commid, kit::kCommand)) return false;
  ConsolePrint("TIP_(%04d): commid_%02d Write default(ID:%d)  wRegAddr:%d\n", ProcessId(),
               commid + 1, address, unit.address);
  return true;
}

}  // namespace

// Puts the present time into a finished frame. Seven bytes of head, 14 of time and 2 of check sum
// make 23; the check sum is worked out anew over the first 21 and follows the time, low byte
// first. Length is the only test, so other frames of 23 bytes mustn't be passed in.
void StampClock(std::span<BYTE> frame) {
  constexpr std::size_t kTimeAt = 7, kLength = 23;
  if (frame.size() != kLength) return;  // it reads the clock
  ByteWriter time(frame.subspan(kTimeAt));
  PutNow(time);
  time.u16le(kit::ModbusCRC(frame.first(frame.size() - kit::kModbusCheck)));
}

constexpr building::ControlKind kControls{.frame = MakeQzModbusYkYtCommand,
                                          .answered = true,
                                          .writes = true,
                                          .readsBack = true,
                                          .answersCancel = true,
                                          .texts = {"modbus--", "MakeQzModbusYkYkcommand"}};

}  // namespace qzmodbus

void QzModbusYkYtProcess(int commid, BYTE* buf, int len) {
  qzmodbus::QZMODBUSPORTPARAM* port = qzmodbus::PortOf(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port == nullptr || !control) return;
  // An order goes to the devices; a confirmation is only answered, and only on a port that
  // forwards.
  if (!control->confirmation)
    building::MakeYkYtCommand(commid, *port, *control);
  else if (building::Forwards(commid))  // among devices, its address 0 would mean all of them
    qzmodbus::QzModbusProvMakeYkYtCommand(commid, *port, *control);
}

void QzModbusSendSystemTime(int commid) {
  const qzmodbus::QZMODBUSPORTPARAM* port = qzmodbus::PortOf(commid);
  if (port == nullptr) return;
  const BYTE mode = SioParam[commid].m_psVelox->CheckTime;
  if (mode != 2 && mode != 3) return;
  for (const building::Device& device : port->devices) {
    qzmodbus::QzModbusStandardSendTimeToRtu(commid, device, port->m_bSendBroadCast);
    // One broadcast reaches all, so the first device's template gives the registers for the whole
    // port.
    if (port->m_bSendBroadCast) return;
  }
}

void QzModbusAoCtrlProcess(int commid, BYTE* buf, int len) {
  const qzmodbus::QZMODBUSPORTPARAM* port = qzmodbus::PortOf(commid);
  const auto order = kit::SetPoint::Read(buf, len);
  if (port == nullptr || !order) return kit::RefuseSetPoint();
  const kit::SetPointUnit* unit = port->setPoints.at(order->number);
  // The device is checked here because MakeQzDefaultAoCtrlCommand indexes the device list with it
  // unchecked.
  if (unit == nullptr || unit->device >= port->size()) {
    // With 10 as the highest number, order 12 gives the first text and a gap at 7 the second.
    DebugPrint(order->number > port->setPoints.most() ? "遥设点号超出配置遥设命令数量"
                                                      : "没有配置遥设配置");
    return kit::RefuseSetPoint();
  }
  qzmodbus::PrintSetPoint(commid, *order, unit->device, len);
  if (!qzmodbus::MakeQzDefaultAoCtrlCommand(commid, *port, *unit, *order)) kit::RefuseSetPoint();
}
