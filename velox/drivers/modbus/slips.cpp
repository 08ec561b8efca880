#include "drivers/modbus/slips.h"

#include <algorithm>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "base/log.h"
#include "driverkit/points/image.h"
#include "driverkit/points/shares.h"
#include "driverkit/points/source.h"
#include "driverkit/setup/units.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/modbus.h"
#include "drivers/modbus/slave/prov.h"
#include "point/pointimage_kinds.h"
#include "records/state.h"
#include "route/commands.h"

namespace {

// Their first factor only makes the counts that some masters get.
void LogFactorsOfFloats(int commid, const MODBUSPORTPARAM& port) {
  int floats = 0, first = 0;
  for (const MODBUSDEVDEF& device : port.devices) {
    if (device.family->reply->analogs.read != ModbusAiDataStandardProcess) continue;
    const auto& formats = device.map->analogs;
    for (int value = 0; value < std::ssize(formats); ++value) {
      const int point = device.ai.at(device.map->place(value).point);
      if (formats[value].type != 'f' || kit::FactorOf(commid, PNT_AI, point) == 1) continue;
      if (floats++ == 0) first = point;
    }
  }
  if (floats > 0)
    VLOG("port %d: analog %d is a float: only its second factor multiplies it (%d such)\n",
         commid + 1, first + 1, floats);
}

void LogUnknownSetPoints(int commid, const MODBUSPORTPARAM& port, bool forwards) {
  const int last = SioParam[commid].m_psVelox->AoCtrlNum;  // from 0
  int unknown = 0, first = 0;
  for (int number = 0; number <= last; ++number) {
    const int point =
        forwards ? FindProvPntFromAoPnt(commid, number) : FindYcPntFromAoPnt(commid, number);
    if (point >= 0 && port.setPoints.at(number + 1) == nullptr && unknown++ == 0) first = point;
  }
  if (unknown > 0)
    VLOG("port %d: analog %d has a set point that no template describes (%d such)\n", commid + 1,
         first + 1, unknown);
}

void LogMovedSetPoints(int commid, const MODBUSPORTPARAM& port) {
  int moved = 0, first = 0;
  for (int number = 1; number <= port.setPoints.size(); ++number)
    if (ChangesAnother(commid, port, number) && moved++ == 0) first = number;
  if (moved == 0) return;
  const MODBUSDEVDEF& inverter = port.devices[port.setPoints.at(first)->device];
  VLOG("port %d: set point %d changes another one: each %s has %d, list them all (%d such)\n",
       commid + 1, first, inverter.m_szDeviceType.c_str(), OwnSetPoints(*inverter.family), moved);
}

// Each reading of the input and each look at the device would turn it over. A port that never asks
// for digitals reads them behind its controls.
void LogInputsOnStates(int commid, const MODBUSPORTPARAM& port) {
  const kit::StatusPoints& states = port.cycle.roll.status;
  if (!states.used() || states.port != commid) return;
  if (port.sequence.letters().find('d') == std::string::npos && port.controls.size() == 0) return;
  const int devices = static_cast<int>(port.devices.size());
  const int count = std::min(devices, SioParam[commid].m_psVelox->DiNum - states.first);
  int both = 0, first = 0, reads = 0;
  for (int shown = 0; shown < count; ++shown)
    for (int device = 0; device < devices; ++device)
      if (IsInput(port, device, states.first + shown) && both++ == 0) {
        first = shown;
        reads = device;
      }
  if (both > 0)
    VLOG(
        "port %d: digital %d shows whether device %d is online, but inf/%s.inf has an input there "
        "(%d such): show it behind the inputs\n",
        commid + 1, states.first + first + 1, first + 1,
        port.devices[reads].m_szTemplateName.c_str(), both);
}

// An input that a template has forgotten moves those of the devices behind it.
void LogForgottenInputs(int commid, const MODBUSPORTPARAM& port) {
  const kit::StatusPoints& states = port.cycle.roll.status;
  if (!states.used() || states.port != commid) return;
  int inputs = 0;
  for (const MODBUSDEVDEF& device : port.devices) {
    const ModbusReplies& readers = *device.family->reply;
    if (readers.whole.read || readers.states.read != ModbusDiDataStandardProcess) return;
    inputs += device.di.count();
  }
  if (inputs > 0 && inputs < states.first)
    VLOG(
        "port %d: its line has %d digitals before its devices' states, its templates have %d "
        "inputs\n",
        commid + 1, states.first, inputs);
}

// Those of the port's line before the ones that show who is online, on whichever port.
int DigitalsOfDevices(int commid) {
  return std::min<int>(SioParam[commid].m_psVelox->DiNum, kit::StatusPoints::NextOn(commid, 0));
}

void LogBehindTheLine(int commid, int digitals, int device, int first) {
  VLOG("port %d: its line has %d digitals, those of device %d begin at %d\n", commid + 1, digitals,
       device + 1, first + 1);
}

// Whether digitals are the bits of registers, of so many in one request.
bool HasStateRegisters(const MODBUSDEVDEF& device, int least) {
  return std::ranges::any_of(device.map->groups[GROUP_DI].requests, [&](const kit::Request& each) {
    return each.function > 2 && each.count >= least;
  });
}

// A line that counts only what is used of its devices' registers ends before the last ones begin.
// When these have a template of their own, nobody may want their digitals.
void LogUncountedDigitals(int commid, const MODBUSPORTPARAM& port) {
  const int line = DigitalsOfDevices(commid);
  int devices = 0, last = -1;
  for (int i = 0; i < std::ssize(port.devices); ++i) {
    if (port.devices[i].di.empty()) continue;
    if (devices++ > 0 && port.devices[i].map != port.devices[last].map) return;
    last = i;
  }
  if (devices < 2 || line == 0 || line % devices != 0) return;
  const MODBUSDEVDEF& device = port.devices[last];
  if (!HasStateRegisters(device, 1)) return;  // coils are counted as they are
  if (device.ai.at(0) >= SioParam[commid].m_psVelox->AiNum) return;  // it is in reserve
  if (const int first = device.di.at(0); first >= line && device.family->fixedStates == 0)
    LogBehindTheLine(commid, line, last, first);
}

// rtubegin says how many of its digitals each device uses. When its units are other things, such as
// the pump and the fan of a PLC, the next device's digitals come too early.
void LogOtherUnits(int commid, const MODBUSPORTPARAM& port) {
  const auto named = kit::UnitsOf(commid);
  if (named.empty()) return;
  const int line = DigitalsOfDevices(commid);
  std::int64_t units = 0, all = 0, used = 0;
  int cut = -1;
  bool alike = true;
  for (const RTUMEASUREDEF& unit : named) units += unit.rtu_dinum;
  for (int i = 0; i < std::ssize(port.devices); ++i) {
    const MODBUSDEVDEF& device = port.devices[i];
    const bool counted = device.family->fixedStates == 0 && device.map->points.empty();
    const int digitals = counted ? device.map->groups[GROUP_DI].points : device.di.count();
    all += digitals;
    used += device.di.count();
    if (device.di.count() == digitals) continue;
    if (cut < 0) cut = i;
    const bool isLast = i + 1 >= std::ssize(named);  // what it leaves out moves nobody
    alike = alike && (isLast || named[i].rtu_ainum == device.ai.count());
  }
  if (cut < 0) return;
  // Or the units leave out what isn't used, which the line does, too.
  if (used < line && (units == all || (!alike && (all == line || units == line))))
    VLOG(
        "port %d: device %d has %d digitals, unit %d of rtubegin %d: its units must be the "
        "devices\n",
        commid + 1, cut + 1, port.devices[cut].map->groups[GROUP_DI].points, cut + 1,
        port.devices[cut].di.count());
}

// The line has a place for each counter, but behind a device without PIREG some begin further on,
// as if each register were one. On a forwarding port item 11 decides it, too.
void LogMovedCounters(int commid, const MODBUSPORTPARAM& port, bool forwards) {
  std::int64_t counters = 0;
  for (const MODBUSDEVDEF& device : port.devices) counters += device.pi.count();
  if (counters != SioParam[commid].m_psVelox->PiNum) return;
  for (int i = 0, place = 0; i < std::ssize(port.devices); place += port.devices[i++].pi.count()) {
    const MODBUSDEVDEF& device = port.devices[i];
    const bool each = forwards && CountsRegisters(device);
    const kit::RequestList& list = device.map->groups[GROUP_PI];
    for (int index = 0; list.at(index) != nullptr; ++index) {
      const int registers = each ? FirstInARow(list, index).firstPoint : 0;
      const int first = (each ? device.piRequests : device.pi.at(0)) + registers;
      const int own = place + registers / 2;
      if (first == own) continue;
      // At a spare one the line was made so.
      if (!forwards || IsCollecting(kit::SourceOf(commid, PNT_PI, own).port))
        VLOG("port %d: counters of device %d begin at %d, the line has them at %d\n", commid + 1,
             i + 1, first + 1, own + 1);
      return;
    }
  }
}

// Masters always get 16 digitals of a register, so one behind another shows the next ones.
void LogServedRegisters(int commid, const MODBUSPORTPARAM& port) {
  std::int64_t digitals = 0;
  int first = -1;
  for (int i = 0; i < std::ssize(port.devices); ++i) {
    const MODBUSDEVDEF& device = port.devices[i];
    digitals += device.di.count();
    if (first < 0 && device.m_iRegBitNum != 16 && HasStateRegisters(device, 2)) first = i;
  }
  if (first >= 0 && digitals == SioParam[commid].m_psVelox->DiNum)
    VLOG("port %d: masters read 16 digitals in each register, not %d as item 6 of device %d says\n",
         commid + 1, port.devices[first].m_iRegBitNum, first + 1);
}

// The port and the device that a forwarding point comes from. A port whose driver doesn't say whose
// its digitals are counts as one device.
using Origin = std::pair<int, int>;
constexpr Origin kNobody{-1, -1};

Origin OriginOf(int commid, int digital) {
  const kit::Source source = kit::SourceOf(commid, PNT_DI, digital);
  if (!source.exists || !IsCollecting(source.port)) return kNobody;
  const auto shares = kit::StateSharesOf(source.port);
  for (int device = -1; const kit::StateShare& share : shares) {
    if (!share.more) ++device;
    if (source.point >= share.first && source.point - share.first < share.count)
      return {source.port, device};
  }
  return shares.empty() ? Origin{source.port, 0} : kNobody;
}

bool IsModbus(int commid) { return DriverOf(commid).RecvData == ModbusRecvData; }

// What a Modbus master or a cloud takes for a device each.
std::vector<kit::StateShare> UnitsOf(int commid) {
  std::vector<kit::StateShare> units;
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[commid].m_psVelox;
  if (IsModbus(commid)) {
    const auto shares = kit::StateSharesOf(commid);
    units.assign(shares.begin(), shares.end());
  } else if (tables.rtumeasurePtr != nullptr) {
    int first = 0;
    for (const RTUMEASUREDEF& unit : std::span(tables.rtumeasurePtr, tables.rtu_num)) {
      units.push_back(
          {.first = first, .count = std::clamp(+unit.rtu_dinum, 0, tables.DiNum - first)});
      first += units.back().count;
    }
  }
  return units;
}

bool AddUp(int commid, std::span<const kit::StateShare> devices) {
  std::int64_t digitals = 0;
  for (const kit::StateShare& device : devices) digitals += device.count;
  return devices.empty() || digitals == DigitalsOfDevices(commid);
}

// Where the digitals of the units, or of the devices, aren't those of the line, a unit begins with
// its neighbour's, or behind all. A device that is several units, such as a PLC, is alone in them.
void LogUnitsAmidDevices(int commid) {
  const std::vector<kit::StateShare> units = UnitsOf(commid);
  const int digitals = kit::ServedCount(commid, PNT_DI);
  for (int i = 0, before = 0; i < std::ssize(units); ++i) {
    const auto [address, first, count, more] = units[i];
    if (count == 0) continue;
    std::set<Origin> origins{kNobody};  // of this unit and the one before it
    for (int point = std::exchange(before, first); point < std::min(first + count, digitals);
         ++point)
      origins.insert(OriginOf(commid, point));
    if (origins.size() <= 2) continue;
    if (first >= digitals) return LogBehindTheLine(commid, digitals, i, first);
    const kit::Source source = kit::SourceOf(commid, PNT_DI, first);
    const Origin origin = OriginOf(commid, first);
    if (origin == kNobody || OriginOf(commid, first - 1) != origin ||
        kit::SourceOf(commid, PNT_DI, first - 1).point != source.point - 1 ||
        !(IsModbus(commid) || IsModbus(source.port)) ||
        (AddUp(commid, units) && AddUp(source.port, kit::StateSharesOf(source.port))))
      continue;
    VLOG("port %d: unit %d begins at digital %d of port %d, amid its device %d\n", commid + 1,
         i + 1, source.point + 1, source.port + 1, origin.second + 1);
    return;
  }
}

}  // namespace

void LogModbusSlips(int commid, const MODBUSPORTPARAM& port) {
  const SIO_PARAM_VELOX_DEF& line = *SioParam[commid].m_psVelox;
  if (SioParam[commid].MasterPort != commid) return;
  const bool forwards = line.PortType == PORT_FORWARDING;
  if (!forwards) LogInputsOnStates(commid, port);
  if (!forwards) LogForgottenInputs(commid, port);
  if (!forwards) LogUncountedDigitals(commid, port);
  if (!forwards) LogOtherUnits(commid, port);
  if (forwards) LogServedRegisters(commid, port);
  LogMovedCounters(commid, port, forwards);
  if (line.AiNum == 0) return;
  if (!forwards) LogFactorsOfFloats(commid, port);
  LogUnknownSetPoints(commid, port, forwards);
  if (!forwards) LogMovedSetPoints(commid, port);
}

void LogModbusUnits() {
  for (int i = 0; i < iValidPortNum; ++i)
    if (IsForwarding(ValidPort[i]) && SioParam[ValidPort[i]].MasterPort == ValidPort[i])
      LogUnitsAmidDevices(ValidPort[i]);
}
