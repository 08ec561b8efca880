#include "drivers/modbus/master/setpoints.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/log.h"
#include "driverkit/passdown.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/modbus.h"
#include "point/pointimage.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "route/commands.h"

namespace {

constexpr std::size_t kRowBytes = 8;
constexpr int kOneRowBytes = 13;
constexpr int kDirectBytes = 10;
constexpr BYTE kFloatType = 1;  // of an analog point's set points

// A 16-bit register holds either a signed or an unsigned number.
WORD Register(double value) {
  return static_cast<WORD>(
      std::clamp(kit::RawOf<std::int32_t>(value, 1.0), std::int32_t{-32768}, std::int32_t{65535}));
}

// Inverters come in pairs on a port: the second one's set points follow the first one's.
template <std::size_t N>
void WritePair(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order, const char* name,
               const std::array<WORD, N>& registers) {
  const int at = order.number - 1;
  const std::size_t device = at < static_cast<int>(N) ? 0 : 1;
  if (at < 0 || at >= static_cast<int>(2 * N) || device >= port.devices.size()) {
    ConsolePrint("%s MODBUS yspoint errror ", name);
    return;
  }
  const WORD address = registers[static_cast<std::size_t>(at) % N];
  ModbusEntry entry(GROUP_OUTPUT, 0, port.devices[device].m_u8DevAddr);
  entry.u8(6).u16be(address).u16be(Register(order.value));
  entry.queueNewest(commid, kit::kCommand);
  ConsolePrint("TIP_(%04d): commid_%02d Write %s(ID:%d)  wRegAddr:%d\n", ProcessId(), commid + 1,
               name, order.number, address);
}

// False when it isn't written.
bool WriteSetPoint(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  if (port.setPoints.size() == 0) {
    VLOG("没有配置遥设配置\n");
    return false;
  }
  const kit::SetPointUnit* unit = port.setPoints.at(order.number);
  if (unit == nullptr) {
    VLOG("遥设点号超出配置遥设命令数量\n");
    return false;
  }
  if (!std::isfinite(order.value) || SioParam[commid].OpenFlag != kPortOpen) return false;
  // Stations repeat their set points. Those of a silent device would take the line's time from
  // all the others, so none is taken until it has answered again.
  const MODBUSDEVDEF& device = port.devices[unit->device];
  const bool silent = device.watch.gone || device.watch.state == kit::DeviceWatch::kSilent;
  if (silent && IsPolled(port, device)) {
    ConsolePrint("port %d: set point %d isn't written, device %d doesn't answer\n", commid + 1,
                 order.number, unit->device + 1);
    return false;
  }
  device.family->setPoint(commid, port, order);
  return true;
}

// What is read past the tables shows in points only where a request of the template reads the
// same.
std::pair<BYTE, BYTE> RequestLike(const MODBUSDEVDEF& device, BYTE function, WORD address,
                                  WORD count) {
  for (const BYTE group : {GROUP_AI, GROUP_DI, GROUP_PI}) {
    const auto& requests = device.map->groups[group].requests;
    for (std::size_t i = 0; i < requests.size(); ++i)
      if (requests[i].function == function && requests[i].address == address &&
          requests[i].count == count)
        return {group, static_cast<BYTE>(i)};
  }
  return {GROUP_ACCESS, 0};
}

// Registers written as they are given, past every table: device from 1, function code,
// register, value.
void ModbusAoStraightoutProcess(int commid, MODBUSPORTPARAM& port, ByteReader message) {
  const DWORD device = message.u32le();
  const BYTE function = message.u8();
  const WORD address = message.u16le();
  const WORD value = message.u16le();
  ConsolePrint("iDevNo=%d bFuncCode=%d bFuncCode=%d regaddr=%d\n", static_cast<int>(device),
               function, function, address);
  if (device < 1 || device > port.devices.size()) return;
  const MODBUSDEVDEF& target = port.devices[device - 1];
  const auto [group, index] = RequestLike(target, function, address, value);
  ModbusEntry entry(group, index, target.m_u8DevAddr);
  entry.u8(function).u16be(address).u16be(function != 5 ? value : value == 1 ? 0xFF00 : 0);
  entry.queue(commid, kit::kCommand);
}

}  // namespace

void ModbusAoCtrlProcess(int commid, BYTE* buf, int len) {
  MODBUSPORTPARAM* port = nullptr;
  if (buf == nullptr || len <= 0 || !GetModbusPortParamPtr(commid, &port)) return;
  // A slave writes nothing to its master.
  if (!IsVeloxPtr(commid) || SioParam[commid].m_psVelox->PortType != PORT_COLLECTING) return;
  if (len == kDirectBytes && buf[kDirectBytes - 1] == 'm') {
    ModbusAoStraightoutProcess(commid, *port, ByteReader(buf, kDirectBytes));
    return;
  }
  if (len == kOneRowBytes) {
    const auto order = kit::SetPoint::Read(buf, len);
    if (!order || !WriteSetPoint(commid, *port, *order)) kit::RefuseSetPoint();
    return;
  }
  // Hosts send several in a row.
  for (kit::Bytes rows(buf, static_cast<std::size_t>(len)); rows.size() >= kRowBytes;
       rows = rows.subspan(kRowBytes))
    if (const auto order = kit::SetPoint::Read(rows.data(), kRowBytes))
      WriteSetPoint(commid, *port, *order);
}

void MakeDefaultAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  const kit::SetPointUnit* unit = port.setPoints.at(order.number);
  if (unit == nullptr) return;
  static thread_local AI_DEF point;
  point.AoType = 0;
  point.fFactor = 1;
  point.Polar = 0;
  GetPntMsg(commid, FindYcPntFromAoPnt(commid, order.number - 1), &point, PNT_AI, PNT_ALL);

  float value = static_cast<float>(unit->fixed ? unit->value : order.value);
  // What a slave's master writes is a register, and signed like its point.
  constexpr BYTE kRegister = 2;
  if (order.type == kRegister && !unit->fixed && point.Polar != 0 && value > 32767) value -= 65536;
  VLOG("default1 MODBUS yspoint:%d fValue:%f\n", order.number, static_cast<double>(value));

  const float factor = point.fFactor;
  // The analog point says how its set point is written; a unit of two registers, too.
  const bool manyRegisters = unit->function == 16;
  const bool real =
      manyRegisters && (point.AoType == kFloatType || (unit->type == 'f' && unit->registers == 2));
  const bool wide = manyRegisters && unit->type != 'f' && unit->registers == 2;

  ModbusEntry entry(GROUP_AI, 0, port.devices[unit->device].m_u8DevAddr);
  entry.u8(unit->function).u16be(unit->address);
  if (manyRegisters) {
    const BYTE registers = real || wide ? 2 : 1;
    entry.u16be(registers).u8(static_cast<BYTE>(2 * registers));
  }
  if (real)
    entry.f32be(value);
  else if (wide)
    entry.u32be(static_cast<DWORD>(kit::RawOf<std::int32_t>(value, factor)));
  else
    entry.u16be(Register(std::round(factor == 0 ? value : value / factor)));
  entry.queueNewest(commid, kit::kCommand);
  ConsolePrint("TIP_(%04d): commid_%02d Write default(ID:%d)  wRegAddr:%d\n", ProcessId(),
               commid + 1, order.number, unit->address);
}

// Writes the value and then zeroes: the device takes the change as a command.
void MakePBMGMBSAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  const kit::SetPointUnit* unit = port.setPoints.at(order.number);
  if (unit == nullptr) return;
  const MODBUSDEVDEF& device = port.devices[unit->device];
  const auto& settings = device.map->settings;
  if (order.number > static_cast<int>(settings.size())) {
    ConsolePrint("配置遥设errror yspoint=%d > AoCtrlNum=%d \n", order.number, device.map->cpus);
    return;
  }
  constexpr BYTE kGroup = 6;
  const SETTINGREGISTER& setting = settings[static_cast<std::size_t>(order.number - 1)];
  const auto write = [&](float value, WORD pause) {
    ModbusEntry entry(kGroup, 0, device.m_u8DevAddr);
    entry.u8(16).u16be(setting.address).u16be(2).u8(4).f32be(value);
    return entry.queue(commid, kit::kCommand, pause);
  };
  PutTogether(commid, kit::kCommand,
              [&] { return write(static_cast<float>(order.value), 0) && write(0, setting.pause); });
}

void MakeKNGI900AoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  const kit::SetPointUnit* unit = port.setPoints.at(order.number);
  if (unit == nullptr || order.number > 2) {
    ConsolePrint("KNGI900 MODBUS yspoint errror ");
    return;
  }
  const WORD address = static_cast<WORD>(48 + order.number);
  ModbusEntry entry(GROUP_AI, 0, port.devices[unit->device].m_u8DevAddr);
  entry.u8(16).u16be(address).u16be(1).u8(2).u16be(Register(order.value));
  entry.queueNewest(commid, kit::kCommand);
  ConsolePrint("TIP_(%04d): commid_%02d Write KNGI900(ID:%d)  wRegAddr:%d\n", ProcessId(),
               commid + 1, order.number, address);
}

void MakeGfInverterAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  WritePair<5>(commid, port, order, "GfInverter", {5006, 5007, 5018, 5035, 5036});
}

void MakeSmartShineAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  WritePair<6>(commid, port, order, "SmartShine", {8000, 8001, 8002, 8003, 8004, 8005});
}

void MakeNanriInverterAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  WritePair<7>(commid, port, order, "NanriInverter",
               {40000, 40001, 40002, 40003, 40011, 40012, 40013});
}
