// Digital outputs that are a coil or a bit of a register, which must have been read first.
#include "drivers/modbus/master/outputs.h"

#include <algorithm>

#include "base/log.h"
#include "driverkit/line/checksum.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/modbus.h"
#include "records/state.h"
#include "route/bysource.h"

namespace {

struct PLACE {
  int device = -1;
  int address = 0;
  int bit = 0;  // in a register
};

// Where a digital point of the port is read, number from 0.
PLACE PlaceOfPoint(const MODBUSPORTPARAM& port, int point) {
  for (int i = 0; i < std::ssize(port.devices); ++i) {
    const MODBUSDEVDEF& device = port.devices[i];
    int offset = 0;
    const kit::Request* request = RequestOf(port, i, point, offset);
    if (request == nullptr) continue;
    const bool registers = request->function == 3 || request->function == 4;
    const int step = registers ? std::max(device.m_iRegBitNum, 1) : 1;
    const bool swapped = registers && device.m_iHILOProcess == kit::ByteOrder::kLowFirst;
    return {i, request->address + offset / step, offset % step ^ (swapped ? 8 : 0)};
  }
  return {};
}

OUTPUTUNIT* UnitAt(MODBUSPORTPARAM& port, int device, int address) {
  const auto unit = std::ranges::find_if(port.outputs, [&](const OUTPUTUNIT& output) {
    return output.device >= 0 && output.device == device && output.address == address;
  });
  return unit != port.outputs.end() ? &*unit : nullptr;
}

constexpr std::size_t kValueAt = 4;  // of the frame

// Which bit changes, and to what. 0 is a frame that leaves as it stands.
BYTE ChangeOf(int bit, bool on) { return static_cast<BYTE>(1 + 2 * (bit & 15) + (on ? 1 : 0)); }

WORD Changed(WORD word, BYTE change) {
  const auto bit = static_cast<WORD>(1U << (change - 1) / 2);
  return static_cast<WORD>(change % 2 == 0 ? word | bit : word & ~bit);
}

void Refuse(const char* why) {
  ConsolePrint("%s %s\n", "ModbusDoCtrlProcess", why);
  RefuseSetPoint();
}

void Switch(int commid, MODBUSPORTPARAM& port, int point, bool on) {
  const PLACE place = point > 0 ? PlaceOfPoint(port, point - 1) : PLACE{};
  const OUTPUTUNIT* unit = UnitAt(port, place.device, place.address);
  if (unit == nullptr) return Refuse("cfg_idx error.");
  const MODBUSDEVDEF& device = port.devices[static_cast<std::size_t>(place.device)];
  if (!device.watch.online()) return Refuse("device idx error.");
  if (!unit->known) return Refuse("doYS readflag false.");

  WORD word = on ? 0xFF00 : 0;
  BYTE change = 0;
  if (unit->function == 6) {
    change = ChangeOf(place.bit, on);
    word = Changed(unit->word, change);
  } else if (unit->function != 5) {
    ConsolePrint("DOcontrol support 0x05 and 0x06 only.");
    return RefuseSetPoint();
  }
  ModbusEntry entry(GROUP_OUTPUT, change, device.m_u8DevAddr);
  entry.u8(unit->function).u16be(unit->address).u16be(word);
  ConsolePrint("send command: ");
  for (const BYTE byte : kit::Bytes(entry.data(), entry.size()).subspan(ModbusEntry::kTag))
    ConsolePrint("%02X ", byte);
  if (!entry.queue(commid, kit::kCommand)) RefuseSetPoint();
}

}  // namespace

kit::Bytes WithBitsOfNow(MODBUSPORTPARAM& port, BYTE change, kit::Bytes frame,
                         std::span<BYTE> room) {
  ByteReader in(frame);
  const int device = FindModbusDevIdx(port, in.u8());
  in.skip(1);
  const OUTPUTUNIT* unit = UnitAt(port, device, in.u16be());
  if (change == 0 || unit == nullptr) return frame;
  ByteWriter out(room.data(), room.size());
  out.bytes(frame.first(kValueAt)).u16be(Changed(unit->word, change));
  out.u16le(kit::ModbusCRC({out.data(), out.size()}));
  return {out.data(), out.size()};
}

void NoteWrittenOutput(MODBUSPORTPARAM& port) {
  if (port.pending.group != GROUP_OUTPUT) return;
  OUTPUTUNIT* unit = UnitAt(port, port.pending.device, port.pending.address);
  if (unit != nullptr) unit->word = port.pending.count;
}

// Hosts may send several in a row.
void ModbusDoCtrlProcess(int commid, BYTE* buf, int len) {
  constexpr std::size_t kRow = 5;
  MODBUSPORTPARAM* port = nullptr;
  if (buf == nullptr || len < 0 || !GetModbusPortParamPtr(commid, &port)) return;
  // A slave writes nothing to its master.
  if (!IsVeloxPtr(commid) || SioParam[commid].m_psVelox->PortType != PORT_COLLECTING) return;
  for (ByteReader rows(buf, static_cast<std::size_t>(len)); rows.left() >= kRow;) {
    const auto point = static_cast<std::int32_t>(rows.u32le());
    Switch(commid, *port, point, (rows.u8() & 1) != 0);
  }
}
