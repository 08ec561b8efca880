// What masters write: controls and set points go to the device behind the forwarding point,
// the clock is the gateway's own. Everything is checked first, so a master gets one answer.
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/slave/prov.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"
#include "route/commands.h"

namespace {

constexpr BYTE kWriteRegisters = 16;

// --- controls ---------------------------------------------------------------------------

enum REFUSAL { NO_CONTROL = 1, NO_POINT, NO_PORT, NO_STATES, NOT_CONTROLLABLE };

bool Refuse(const PROVREQUEST& request, REFUSAL reason, const char* text) {
  ConsolePrint("WARN(%04d): %s\n", ProcessId(), text);
  ProvModbusYkYtResponsion(request, reason);
  return false;
}

// Tells why there is no way to the device.
bool RefuseWay(const PROVREQUEST& request, int control) {
  const int point = FindProvPntFromYkYtPnt(request.commid, control);
  if (point < 0) return Refuse(request, NO_POINT, "所遥控的点号不是转发遥控点.");
  const int owner = ProvControlPort(request.commid);
  const int source = ProvDiTable(*SioParam[owner].m_psVelox)[point].PortNo;
  if (!IsVeloxPtr(source)) return Refuse(request, NO_PORT, "需要转发的端口没有数据可以转发.");
  if (SioParam[source].m_psVelox->DiPtr == nullptr)
    return Refuse(request, NO_STATES, "希望转发数据的端口没有遥控点.");
  return Refuse(request, NOT_CONTROLLABLE, "对应点没有控点或者控点不相等.");
}

// Finds the device that the master switches and passes the control on. False: it was refused.
bool Switch(const PROVREQUEST& request) {
  const PROVCONTROL control = FindProvModbusYkYtIdx(request);
  if (!control) return Refuse(request, NO_CONTROL, "遥控寄存器地址错误.");
  auto way = kit::FindWay(request.commid, control.number);
  if (!way) return RefuseWay(request, control.number);
  if (request.function() != kWriteRegisters && way->selecting())
    return Refuse(request, NOT_CONTROLLABLE, "超时 failed.");
  if (!way->open()) return Refuse(request, NOT_CONTROLLABLE, "the device's line is closed.");
  ConsolePrint("modbus fcode %d: ykytcommid=%d, diprovptr[%d].PntNo=%d, ControlNo=%d\r\n",
               request.function(), way->port + 1, way->provPoint, way->point, way->control);
  way->number = control.number + 1;  // this driver's controls count from 1 when they come back
  if (!way->pass(request.commid, kit::Control::kExecute, control.operation()))
    return Refuse(request, NOT_CONTROLLABLE, "the device's driver refuses the control.");
  return true;
}

void ProvModbusYkYtProcess(const PROVREQUEST& request) {
  if (request.target().family->code == kLocalIo)
    ProvModbusYkYtProcess_qm7310clite(request);
  else if (Switch(request))
    ProvModbusYkYtResponsion(request, 0);
}

void ProvModbusYkYtProcess16(const PROVREQUEST& request) {
  if (!Switch(request)) return;
  ProvAnswer answer(request);
  answer.u8(kWriteRegisters).u16be(request.address());
  // Where the protocol counts registers, the answer tells the code that was written; only
  // zhongye's masters want it by the book.
  answer.u16be(request.target().family->code == kZhongye ? request.count() : request.value());
  answer.send();
}

// --- set points -------------------------------------------------------------------------

// The set point's number from 1, or 0 when none is written there.
int SetPointAt(const PROVREQUEST& request) {
  const kit::SetPointUnits& units = request.port.setPoints;
  for (int number = 1; number <= units.size(); ++number) {
    const kit::SetPointUnit* unit = units.at(number);
    if (unit != nullptr && unit->device == request.device && unit->address == request.address())
      return number;
  }
  return 0;
}

void ProvModbusSetAoProcess(const PROVREQUEST& request, int number) {
  const auto refuse = [&] { ProvModbusMakeErrorResponse(request, PROV_REFUSED); };
  // A set point is one register; some masters always write four, of which the first counts. The
  // first half of a longer number would be a wrong value.
  const std::size_t bytes = request.function() == kWriteRegisters ? request.written().size() : 2;
  if (bytes != 2 && bytes != 8) return refuse();
  const int point = FindProvPntFromAoPnt(request.commid, number - 1);
  if (point < 0) {
    ConsolePrint("WARN(%04d): 遥设点号错误.\n", ProcessId());
    return refuse();
  }
  const int owner = ProvPointPort(request.commid);
  const PROV_AI_PNT& served = ProvAiTable(*SioParam[owner].m_psVelox)[point];
  const int source = served.PortNo;
  const int sourcePoint = served.PntNo;
  if (!IsVeloxPtr(source)) {
    ConsolePrint("WARN(%04d): 被转发端口%d SioParam[yscommid].m_psVelox=NULL.\n", ProcessId(),
                 source + 1);
    return refuse();
  }
  static thread_local AI_DEF analog;
  analog.AoCtrlEnable = 0;
  if (SioParam[source].m_psVelox->PortType == PORT_COLLECTING)
    GetPntMsg(source, sourcePoint, &analog, PNT_AI, PNT_ALL);
  if (analog.AoCtrlEnable == 0) {
    ConsolePrint("WARN(%04d): 对应点没有遥设点或者遥设点不相等.\n", ProcessId());
    return refuse();
  }
  constexpr BYTE kUnsigned16 = 2;
  AO_PARAM order{analog.AoCtrlNo, kUnsigned16, kTowardsDevice, {}};
  ByteWriter(order.MsgData, sizeof order.MsgData).u16le(request.value());
  ConsolePrint("yspnt= %d provpnt= %d pParam.m_iAoPnt= %d PntNo= %d \n", number, point,
               +order.m_iAoPnt, sourcePoint);
  if (!kit::PassSetPoint(source, order)) {
    ConsolePrint("WARN(%04d): port %d doesn't write the set point.\n", ProcessId(), source + 1);
    return refuse();
  }
  ProvModbusYkYtResponsion(request, 0);
}

// --- the clock --------------------------------------------------------------------------

// Four registers: century, year, month, day, hour, minute, and the minute's milliseconds.
constexpr std::size_t kClockBytes = 8;

DAY_TIME ReadClock(kit::Bytes bytes) {
  ByteReader in(bytes);
  DAY_TIME time{};
  time.Year = static_cast<WORD>(in.u8() * 100);
  time.Year = static_cast<WORD>(time.Year + in.u8());
  time.Month = in.u8() & 0x0F;
  time.Day = time.MonthDay = in.u8() & 0x1F;
  time.Hour = in.u8() & 0x1F;
  time.Min = in.u8() & 0x3F;
  const WORD ms = in.u16be();
  time.Sec = static_cast<BYTE>(ms / 1000);
  time.mSec = ms % 1000;
  return time;
}

void PutClock(ByteWriter& to, const DAY_TIME& time) {
  to.u8(static_cast<BYTE>(time.Year / 100)).u8(time.Year % 100).u8(time.Month).u8(time.Day);
  to.u8(time.Hour).u8(time.Min).u16be(static_cast<WORD>(time.Sec * 1000 + time.mSec));
}

void ProvModbusProcessTime(const PROVREQUEST& request) {
  if (request.written().size() != kClockBytes) {
    ProvModbusMakeErrorResponse(request, PROV_NO_ADDRESS);
    return;
  }
  bool taken = false;
  if (SioParam[request.commid].m_psVelox->CheckTime == 1) {
    DAY_TIME time = ReadClock(request.written());
    SetLocalTimeEx(&time);
    // The clock shows it now, unless that was no time at all.
    constexpr int kSeconds = 2;
    taken = !JudgeTimeOut(&time, kSeconds);
  }
  // A template that names clock registers wants the time back, in a frame that common masters
  // take for a broken one.
  const kit::Request* registers = request.target().map->groups[GROUP_CLOCK].at(0);
  if (registers == nullptr)
    return taken ? ProvModbusYkYtResponsion(request, 0)
                 : ProvModbusMakeErrorResponse(request, PROV_REFUSED);
  const DAY_TIME now = LocalNow();
  ProvAnswer answer(request);
  answer.u8(registers->function).u16be(registers->address).u8(kClockBytes);
  PutClock(answer, now);
  answer.send();
}

// Function code 16 switches with the controls that are written so, and sets the clock otherwise.
bool IsControl(const PROVREQUEST& request) {
  const kit::ControlUnits& controls = request.port.controls;
  const bool usual = controls.size() > 0 && controls.begin()->function == kWriteRegisters;
  if (const PROVCONTROL control = FindProvModbusYkYtIdx(request))
    return usual || controls.at(control.number + 1)->function == kWriteRegisters;
  return usual && request.written().size() != kClockBytes;
}

}  // namespace

PROVCONTROL FindProvModbusYkYtIdx(const PROVREQUEST& request, std::size_t step) {
  const kit::ControlUnits& units = request.port.controls;
  for (int number = 1; number <= units.size(); ++number) {
    const kit::ControlUnit* unit = units.at(number);
    if (unit == nullptr || unit->device != request.device) continue;
    for (const bool close : {true, false}) {
      const auto steps = unit->steps(close);
      if (step < steps.size() && steps[step].address == request.address() &&
          steps[step].code == request.value())
        return {number - 1, close, &steps[step]};
    }
  }
  return {};
}

void ProvModbusYkYtResponsion(const PROVREQUEST& request, int erridx) {
  const kit::Bytes frame = request.frame;
  const BYTE fourth = frame[4];
  ProvAnswer answer(request);
  answer.bytes(frame.subspan(1, 3));
  answer.u8(erridx == 0 ? fourth : static_cast<BYTE>((fourth & 0x80) + erridx));
  // With function code 16 a success ends here. A refusal repeats the values, too, so that no
  // common master takes it for a success.
  answer.bytes(erridx == 0 ? frame.subspan(5, 1) : frame.subspan(5));
  answer.send();
}

void ProvModbusWrite(const PROVREQUEST& request) {
  if (request.function() == 5) return ProvModbusYkYtProcess(request);
  // Nothing written would read as code 0, which opens breakers.
  if (request.function() == kWriteRegisters && request.written().size() < 2)
    return ProvModbusMakeErrorResponse(request, PROV_REFUSED);
  if (const int number = SetPointAt(request)) return ProvModbusSetAoProcess(request, number);
  if (request.function() == 6) return ProvModbusYkYtProcess(request);
  IsControl(request) ? ProvModbusYkYtProcess16(request) : ProvModbusProcessTime(request);
}

// A forwarding point's master has selected a control, and the device behind it agrees.
void ModbusProvMakeYkYtCommand(int commid, MODBUSPORTPARAM& port, const kit::Control& control) {
  constexpr int kF650 = 35;
  if (control.operation != 1 && control.operation != 2) return;  // or it doesn't
  const kit::ControlUnit* unit = port.controls.at(control.point);
  if (unit == nullptr || unit->steps(control.close()).empty()) return;
  const MODBUSDEVDEF& device = port.devices[unit->device];
  if (device.family->code == kF650) {
    // It executes at once, on the port that its state comes from.
    const int point = FindProvPntFromYkYtPnt(commid, control.point - 1);
    const int owner = ProvControlPort(commid);
    if (point < 0 || !IsVeloxPtr(owner)) return;
    const PROV_DI_PNT& served = ProvDiTable(*SioParam[owner].m_psVelox)[point];
    const int source = served.PortNo;
    static thread_local DI_DEF state;
    if (!GetPntMsg(source, served.PntNo, &state, PNT_DI, PNT_CTRL_NO)) return;
    YKYT_PARAM execute{kit::Control::kExecute, DriverControlNo(source, state.ControlNo),
                       control.operation, kTowardsDevice};
    SendYkYtCommand2(source, &execute);
    return;
  }
  const kit::ControlStep& step = unit->steps(control.close()).front();
  ModbusEntry answer(0, 0, static_cast<WORD>(device.m_iProvAddr));
  answer.u8(unit->function).u16be(step.address).u8(0x80).u8(static_cast<BYTE>(step.code));
  answer.queue(commid, kit::kAtOnce);
}
