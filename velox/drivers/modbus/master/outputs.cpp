// Digital outputs that are a coil or a bit of a register. A register is written back as it
// was read last, with one bit changed, so it must have been read first.
#include <algorithm>

#include "base/log.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/modbus.h"
#include "route/bysource.h"

namespace {

struct PLACE {
  int device = -1;
  int address = 0;
  int bit = 0;  // in a register
};

// Where a digital point of the port is read, number from 0.
PLACE PlaceOfPoint(const MODBUSPORTPARAM& port, int point) {
  for (std::size_t i = 0; i < port.devices.size(); ++i) {
    const MODBUSDEVDEF& device = port.devices[i];
    if (!device.di.has(point)) continue;
    const kit::RequestList& list = device.map->groups[GROUP_DI];
    const int own = device.di.placeOf(point);
    const int index = list.holding(own);
    if (index < 0) continue;
    const kit::Request& request = *list.at(index);
    const int offset = own - request.firstPoint;
    const bool registers = request.function == 3 || request.function == 4;
    const int step = registers ? std::max(device.m_iRegBitNum, 1) : 1;
    return {static_cast<int>(i), request.address + offset / step, offset % step};
  }
  return {};
}

void Refuse(const char* why) {
  ConsolePrint("%s %s\n", "ModbusDoCtrlProcess", why);
  RefuseSetPoint();
}

}  // namespace

void ModbusDoCtrlProcess(int commid, BYTE* buf, int len) {
  MODBUSPORTPARAM* port = nullptr;
  if (buf == nullptr || len < 5 || !GetModbusPortParamPtr(commid, &port)) return;
  ByteReader message(buf, static_cast<std::size_t>(len));
  const auto point = static_cast<std::int32_t>(message.u32le());
  const bool on = (message.u8() & 1) != 0;

  const PLACE place = point > 0 ? PlaceOfPoint(*port, point - 1) : PLACE{};
  const auto unit = std::ranges::find_if(port->outputs, [&](const OUTPUTUNIT& output) {
    return output.device == place.device && output.address == place.address;
  });
  if (place.device < 0 || unit == port->outputs.end()) return Refuse("cfg_idx error.");
  const MODBUSDEVDEF& device = port->devices[static_cast<std::size_t>(place.device)];
  if (!device.watch.online()) return Refuse("device idx error.");
  if (!unit->known) return Refuse("doYS readflag false.");

  WORD word = on ? 0xFF00 : 0;
  if (unit->function == 6) {
    const auto bit = static_cast<WORD>(1U << (place.bit & 15));
    word = static_cast<WORD>(on ? unit->word | bit : unit->word & ~bit);
    unit->word = word;  // another bit may change before the register is read again
  } else if (unit->function != 5) {
    ConsolePrint("DOcontrol support 0x05 and 0x06 only.");
    return RefuseSetPoint();
  }
  ModbusEntry entry(GROUP_OUTPUT, 0, device.m_u8DevAddr);
  entry.u8(unit->function).u16be(unit->address).u16be(word);
  ConsolePrint("send command: ");
  for (const BYTE byte : kit::Bytes(entry.data(), entry.size()).subspan(ModbusEntry::kTag))
    ConsolePrint("%02X ", byte);
  if (!entry.queue(commid, kit::kCommand)) RefuseSetPoint();
}
