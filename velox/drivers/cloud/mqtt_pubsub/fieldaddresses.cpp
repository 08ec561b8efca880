#include "drivers/cloud/mqtt_pubsub/fieldaddresses.h"

#include <algorithm>
#include <span>

#include "base/log.h"
#include "records/state.h"
#include "records/unitname.h"

namespace pubsub {
namespace {

using kit::AddressSystem;
using kit::FieldAddress;

template <class Matches>
std::optional<int> FindSetPoint(int port, AddressSystem system, Matches matches) {
  const kit::PortAddresses* addresses = kit::AddressesOf(port, system);
  if (addresses == nullptr) return std::nullopt;
  const std::vector<FieldAddress>& all = addresses->setPoints;
  if (all.empty()) DebugPrint("没有配置遥设配置");
  const auto found = std::ranges::find_if(
      all, [&](const FieldAddress& unit) { return unit.device >= 0 && matches(unit); });
  if (found == all.end()) return std::nullopt;
  const int number = static_cast<int>(found - all.begin());
  ConsolePrint("find it ys point %d\n", number);
  return number;
}

std::span<const RTUMEASUREDEF> UnitsOf(int port) {
  if (!IsVeloxPtr(port) || SioParam[port].m_psVelox->rtumeasurePtr == nullptr) return {};
  const SIO_PARAM_VELOX_DEF& line = *SioParam[port].m_psVelox;
  return {line.rtumeasurePtr, static_cast<std::size_t>(line.rtu_num)};
}

}  // namespace

std::optional<int> get_modbus_yspoint_by_regaddr(int port, int device_id, int addr) {
  ConsolePrint("device addr %d Ys regaddr %d\n", device_id, addr);
  return FindSetPoint(port, AddressSystem::kModbus, [=](const FieldAddress& unit) {
    return unit.unit == device_id && unit.address == addr;
  });
}

std::optional<int> get_yspoint_by_addr(int port, int datablock, int addr) {
  return FindSetPoint(port, AddressSystem::kS7, [=](const FieldAddress& unit) {
    return unit.area == datablock && unit.address == addr;
  });
}

std::optional<PortSetPoint> find_modbus_device_yspnt(std::string_view devicename, int addr) {
  const auto named = [=](const RTUMEASUREDEF& unit) { return UnitName(unit) == devicename; };
  for (int port = 0; port < GetMaxPort(); ++port) {
    const kit::PortAddresses* addresses = kit::AddressesOf(port, AddressSystem::kModbus);
    if (addresses == nullptr || std::ranges::none_of(UnitsOf(port), named)) continue;
    const auto number = FindSetPoint(port, AddressSystem::kModbus, [=](const FieldAddress& unit) {
      return unit.address == addr;
    });
    if (number) return PortSetPoint{port, *number};
    if (addresses->setPoints.empty()) break;
  }
  return std::nullopt;
}

std::optional<ModbusPoint> get_modbus_devicename_and_fun(int port, int point, PNT_KIND kind) {
  const FieldAddress* place = kit::AddressOf(port, AddressSystem::kModbus, kind, point);
  if (place == nullptr) return std::nullopt;
  const auto units = UnitsOf(port);
  const ModbusPoint found{*place,
                          place->device < std::ssize(units) ? UnitName(units[place->device]) : ""};
  if (found.area == 0)
    ConsolePrint("%d port=%d,point=%d,pnt_type=%d,devname=%s,*fun=%d,*addr=%d\n", __LINE__,
                 port + 1, point + 1, kind, found.devname.c_str(), found.area, found.address);
  return found;
}

}  // namespace pubsub
