/*
 * Works out which register each point of a Modbus port comes from, and hands the table to
 * kit::OfferAddresses. For each device the requests of its template are walked, and the device's
 * shares turn its own point numbers into those of the port. The shares must therefore be set
 * before. Set points are appended in the port's order.
 */
#include "drivers/modbus/addresses.h"

#include "driverkit/points/addresses.h"

namespace {

using Places = std::map<int, kit::FieldAddress>;

// Values follow one another through each request, as their formats say.
void AddAnalogs(const MODBUSDEVDEF& device, kit::FieldAddress place, Places& analogs) {
  const MODBUSTEMPLATE& map = *device.map;
  for (int i = 0; const kit::Request* request = map.groups[GROUP_AI].at(i); ++i) {
    place.area = request->function;
    place.address = request->address;
    const int end = request->address + request->count;
    for (int value = request->firstPoint; place.address < end; ++value) {
      const bool described = value < std::ssize(map.analogs);
      // A template that describes no analogs has one register for each value. Where it describes
      // some, a value behind the last gets 0, which ends this request below.
      const int registers = described ? map.analogs[value].registers : map.analogs.empty() ? 1 : 0;
      const auto [at, split] = map.place(value);
      const int point = device.ai.at(at);
      if (registers == 0 || !device.ai.has(point)) break;
      const int points = split ? 2 * registers : 1;  // one for each byte
      // A split value of two registers fills four points, with the offsets 0, 0, 1, 1; one that
      // isn't split fills a single point.
      for (int n = 0; n < points && device.ai.has(point + n); ++n)
        analogs[point + n] = {place.device, place.unit, place.area, place.address + n / 2};
      place.address += registers;
    }
  }
}

// States that are bits of a register have that register's address.
void AddStates(const MODBUSDEVDEF& device, kit::FieldAddress place, Places& digitals) {
  const kit::RequestList& list = device.map->groups[GROUP_DI];
  for (int i = 0; const kit::Request* request = list.at(i); ++i) {
    place.area = request->function;
    const int points = list.pointsOf(i);
    for (int n = 0; n < points && device.di.at(request->firstPoint + n) >= 0; ++n) {
      // Spreads the points evenly over the request: with 2 registers and 32 points, point 16 is at
      // 16 * 2 / 32 = 1, the second register. The product is taken in 64 bits so that it can't
      // overflow.
      place.address =
          request->address + static_cast<int>(std::int64_t{n} * request->count / points);
      digitals[device.di.at(request->firstPoint + n)] = place;
    }
  }
}

}  // namespace

void OfferModbusAddresses(int commid, const MODBUSPORTPARAM& port) {
  kit::PortAddresses all{.system = kit::AddressSystem::kModbus};
  for (int i = 0; i < std::ssize(port.devices); ++i) {
    const MODBUSDEVDEF& device = port.devices[i];
    AddAnalogs(device, {.device = i, .unit = device.m_u8DevAddr}, all.analogs);
    AddStates(device, {.device = i, .unit = device.m_u8DevAddr}, all.digitals);
  }
  for (const kit::SetPointUnit& unit : port.setPoints) {
    // A set point that belongs to no device has a negative index, which mustn't reach the vector.
    const int address = unit.device >= 0 ? port.devices[unit.device].m_u8DevAddr : 0;
    all.setPoints.push_back({unit.device, address, unit.function, unit.address});
  }
  kit::OfferAddresses(commid, std::move(all));
}
