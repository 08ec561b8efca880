#include "drivers/modbus/master/setpoints.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "base/log.h"
#include "driverkit/controls/passdown.h"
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

// Of inverters, in their order.
constexpr WORD kGfInverter[] = {5006, 5007, 5018, 5035, 5036};
constexpr WORD kSmartShine[] = {8000, 8001, 8002, 8003, 8004, 8005};
constexpr WORD kNanriInverter[] = {40000, 40001, 40002, 40003, 40011, 40012, 40013};
constexpr int kOfKngi900 = 2;

// A 16-bit register holds either a signed or an unsigned number.
WORD Register(double value) {
  return static_cast<WORD>(
      std::clamp(kit::RawOf<std::int32_t>(value, 1.0), std::int32_t{-32768}, std::int32_t{65535}));
}

// Stations repeat their set points. Those of a silent device would take the line's time from
// all the others, so none is taken until it has answered again.
bool TakesSetPoints(int commid, const MODBUSPORTPARAM& port, int i, int number) {
  const MODBUSDEVDEF& device = port.devices[static_cast<std::size_t>(i)];
  const bool silent = device.watch.gone || device.watch.state == kit::DeviceWatch::kSilent;
  if (!silent || !IsPolled(port, device)) return true;
  ConsolePrint("port %d: set point %d isn't written, device %d doesn't answer\n", commid + 1,
               number, i + 1);
  return false;
}

// Some families number their set points by themselves. Other devices of the port, which have set
// points of their own, don't count.
struct FAMILYPLACE {
  int number = 0;       // among those of the port's devices of this kind, from 1
  int inDevice = 0;     // among those of its device
  std::vector<int> of;  // those devices
};

FAMILYPLACE PlaceInFamily(const MODBUSPORTPARAM& port, int number) {
  FAMILYPLACE place;
  const kit::SetPointUnit* unit = port.setPoints.at(number);
  if (unit == nullptr) return place;
  const auto writer = port.devices[unit->device].family->setPoint;
  for (int i = 0, before = 0; i < static_cast<int>(port.devices.size()); ++i) {
    const MODBUSDEVDEF& device = port.devices[i];
    if (device.family->setPoint != writer) continue;
    place.of.push_back(i);
    if (const int at = device.setPoints.placeOf(number - 1); at >= 0) {
      place.inDevice = at + 1;
      place.number = before + at + 1;
    }
    before += device.setPoints.count();
  }
  return place;
}

// The port's set points number on through the devices, as far as one has any. Those behind are
// counted in their device.
int OwnNumber(const MODBUSPORTPARAM& port, int number, int most) {
  const FAMILYPLACE place = PlaceInFamily(port, number);
  return place.number <= most ? place.number : place.inDevice;
}

// Each inverter has the same set points, whatever its template lists, and the second one's follow
// the first one's. -1: none has so many.
int InverterOf(const FAMILYPLACE& place, int each) {
  const int inverter = (place.number - 1) / each;
  return place.number >= 1 && inverter < std::ssize(place.of) ? place.of[inverter] : -1;
}

bool WriteInverter(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order, const char* name,
                   std::span<const WORD> registers) {
  const FAMILYPLACE place = PlaceInFamily(port, order.number);
  const int device = InverterOf(place, static_cast<int>(registers.size()));
  if (device < 0) {
    ConsolePrint("%s MODBUS yspoint errror ", name);
    return false;
  }
  if (!TakesSetPoints(commid, port, device, order.number)) return false;
  const WORD address = registers[static_cast<std::size_t>(place.number - 1) % registers.size()];
  ModbusEntry entry(GROUP_OUTPUT, 0, port.devices[device].m_u8DevAddr);
  entry.u8(6).u16be(address).u16be(Register(order.value));
  ConsolePrint("TIP_(%04d): commid_%02d Write %s(ID:%d)  wRegAddr:%d\n", ProcessId(), commid + 1,
               name, order.number, address);
  return entry.queueNewest(commid, kit::kCommand);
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
  return port.devices[unit->device].family->setPoint(commid, port, order);
}

// What the analog point that shows the set point has to read: none when it can't show the value.
// Without such a point, the nearest that the registers hold.
std::optional<std::int64_t> RawFor(const AI_DEF* point, float value, int registers) {
  const float factor = point != nullptr && point->fFactor != 0 ? point->fFactor : 1;
  const float delta = point != nullptr ? +point->EuValueDelta : 0;
  const double raw = std::round((value - delta) / factor);
  const double span = registers == 2 ? 4294967296.0 : 65536.0;
  const bool isSigned = point == nullptr || point->Polar != 0;
  const double least = isSigned ? -span / 2 : 0;
  const double most = point != nullptr && isSigned ? span / 2 - 1 : span - 1;
  if (point != nullptr && !(raw >= least && raw <= most)) return std::nullopt;
  return SaturatedTo<std::int64_t>(std::clamp(raw, least, most));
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

bool MakeDefaultAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  const kit::SetPointUnit* unit = port.setPoints.at(order.number);
  if (unit == nullptr || !TakesSetPoints(commid, port, unit->device, order.number)) return false;
  static thread_local AI_DEF point;
  point.AoType = 0;
  point.Polar = 0;
  const bool shown =
      GetPntMsg(commid, FindYcPntFromAoPnt(commid, order.number - 1), &point, PNT_AI, PNT_ALL) != 0;

  float value = static_cast<float>(unit->fixed ? unit->value : order.value);
  // What a slave's master writes is a register, and signed like its point.
  constexpr BYTE kRegister = 2;
  if (order.type == kRegister && !unit->fixed && point.Polar != 0 && value > 32767) value -= 65536;
  VLOG("default1 MODBUS yspoint:%d fValue:%f\n", order.number, static_cast<double>(value));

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
  if (real) {
    entry.f32be(value);
  } else {
    const int registers = wide ? 2 : 1;
    const auto raw = RawFor(shown ? &point : nullptr, value, registers);
    if (!raw) {
      VLOG("port %d: set point %d isn't written, its analog point can't show %g\n", commid + 1,
           order.number, static_cast<double>(value));
      return false;
    }
    // Its words leave in the device's order; those of a float don't.
    const kit::ByteOrder sends = port.devices[unit->device].m_iHILOProcess;
    kit::PutNumber(entry, static_cast<std::uint64_t>(*raw), 2 * registers,
                   sends == kit::ByteOrder::kLowWordFirst ? sends : kit::ByteOrder::kHighFirst);
  }
  ConsolePrint("TIP_(%04d): commid_%02d Write default(ID:%d)  wRegAddr:%d\n", ProcessId(),
               commid + 1, order.number, unit->address);
  return entry.queueNewest(commid, kit::kCommand);
}

// Writes the value and then zeroes: the device takes the change as a command.
bool MakePBMGMBSAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  const kit::SetPointUnit* unit = port.setPoints.at(order.number);
  if (unit == nullptr || !TakesSetPoints(commid, port, unit->device, order.number)) return false;
  const MODBUSDEVDEF& device = port.devices[unit->device];
  const auto& settings = device.map->settings;
  const int settingsNum = static_cast<int>(settings.size());
  const int number = OwnNumber(port, order.number, settingsNum);
  if (number < 1 || number > settingsNum) {
    ConsolePrint("配置遥设errror yspoint=%d > AoCtrlNum=%d \n", order.number, device.map->cpus);
    return false;
  }
  constexpr BYTE kGroup = 6;
  const SETTINGREGISTER& setting = settings[static_cast<std::size_t>(number - 1)];
  const auto write = [&](float value, WORD pause) {
    ModbusEntry entry(kGroup, 0, device.m_u8DevAddr);
    entry.u8(16).u16be(setting.address).u16be(2).u8(4).f32be(value);
    return entry.queue(commid, kit::kCommand, pause);
  };
  return PutTogether(commid, kit::kCommand, [&] {
    return write(static_cast<float>(order.value), 0) && write(0, setting.pause);
  });
}

bool MakeKNGI900AoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  const kit::SetPointUnit* unit = port.setPoints.at(order.number);
  const int number = OwnNumber(port, order.number, kOfKngi900);
  if (unit == nullptr || number < 1 || number > kOfKngi900) {
    ConsolePrint("KNGI900 MODBUS yspoint errror ");
    return false;
  }
  if (!TakesSetPoints(commid, port, unit->device, order.number)) return false;
  const WORD address = static_cast<WORD>(48 + number);
  ModbusEntry entry(GROUP_AI, 0, port.devices[unit->device].m_u8DevAddr);
  entry.u8(16).u16be(address).u16be(1).u8(2).u16be(Register(order.value));
  ConsolePrint("TIP_(%04d): commid_%02d Write KNGI900(ID:%d)  wRegAddr:%d\n", ProcessId(),
               commid + 1, order.number, address);
  return entry.queueNewest(commid, kit::kCommand);
}

bool MakeGfInverterAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  return WriteInverter(commid, port, order, "GfInverter", kGfInverter);
}

bool MakeSmartShineAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  return WriteInverter(commid, port, order, "SmartShine", kSmartShine);
}

bool MakeNanriInverterAoCtrlCommand(int commid, MODBUSPORTPARAM& port, const kit::SetPoint& order) {
  return WriteInverter(commid, port, order, "NanriInverter", kNanriInverter);
}

int OwnSetPoints(const ModbusFamily& family) {
  if (family.setPoint == MakeGfInverterAoCtrlCommand) return std::size(kGfInverter);
  if (family.setPoint == MakeSmartShineAoCtrlCommand) return std::size(kSmartShine);
  if (family.setPoint == MakeNanriInverterAoCtrlCommand) return std::size(kNanriInverter);
  return family.setPoint == MakeKNGI900AoCtrlCommand ? kOfKngi900 : 0;
}

bool ChangesAnother(int commid, const MODBUSPORTPARAM& port, int number) {
  const FAMILYPLACE place = PlaceInFamily(port, number);
  if (place.number < 1) return false;
  const int listed = port.setPoints.at(number)->device;
  const ModbusFamily& family = *port.devices[listed].family;
  const int each = OwnSetPoints(family);
  if (each == 0) return false;
  int device = listed;
  if (family.setPoint == MakeKNGI900AoCtrlCommand) {
    const int own = OwnNumber(port, number, each);
    if (own > each) return false;  // refused
    if (own != place.inDevice) return true;
  } else {
    device = InverterOf(place, each);
    if (device < 0) return false;
  }
  // Whose analog shows it, it is for. Else the templates tell, of which one may list those of all.
  const int analog = FindYcPntFromAoPnt(commid, number - 1);
  const auto shows =
      std::ranges::find_if(place.of, [&](int i) { return port.devices[i].ai.has(analog); });
  return shows != place.of.end() ? device != *shows : device != listed && place.inDevice <= each;
}
