#include "modbus/requests.h"

#include <array>

#include "modbus/families.h"
#include "port/portqueue.h"

namespace {

constexpr std::array<WORD, 256> kCrc = [] {
  std::array<WORD, 256> table{};
  for (unsigned i = 0; i < table.size(); ++i) {
    unsigned crc = i;
    for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? crc >> 1 ^ 0xA001 : crc >> 1;
    table[i] = static_cast<WORD>(crc);
  }
  return table;
}();

// Records and settings blocks are asked for with the requests of other groups.
DWORD ListOf(DWORD group) {
  if (group == GROUP_RECORD || group == GROUP_RECORD_DATA) return GROUP_WAVE;
  return group == GROUP_SETTINGS ? DWORD{GROUP_PF} : group;
}

MODBUSPORTPARAM* PortWithDevice(int commid, BYTE address, int& device) {
  MODBUSPORTPARAM* port = nullptr;
  if (!GetModbusPortParamPtr(commid, &port)) return nullptr;
  device = FindModbusDevIdx(*port, address);
  return device < 0 ? nullptr : port;
}

void Queue(int commid, MODBUSPORTPARAM& port, int device, MODBUSREQUEST request,
           ModbusRequestWriter write, BYTE buffer) {
  BYTE room[256];
  ByteWriter body(room, sizeof room);
  if (!write(commid, port, device, request, body) || !body.ok()) return;
  ModbusEntry entry(request.group, request.index, port.devices[device].m_u8DevAddr);
  entry.u8(request.function).bytes(body.data(), body.size());
  entry.queue(commid, buffer);
}

}  // namespace

WORD ModbusCRC(kit::Bytes frame) {
  WORD crc = 0xFFFF;
  for (const BYTE byte : frame) crc = static_cast<WORD>(crc >> 8 ^ kCrc[(crc ^ byte) & 0xFF]);
  return crc;
}

ModbusEntry::ModbusEntry(BYTE group, BYTE index, WORD address) : ByteWriter(room_, sizeof room_) {
  u8(group).u8(index).u8(static_cast<BYTE>(address));
}

bool ModbusEntry::queue(int commid, int buffer, WORD pause) {
  u16le(ModbusCRC(kit::Bytes(data(), size()).subspan(kTag)));
  return ok() && PutPollCmdToBuf(commid, buffer, pause, data(), static_cast<int>(size()), commid);
}

bool ModbusPlainRequest(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  body.u16be(request.address).u16be(request.count);
  return true;
}

bool ModbusAnyBytes(BYTE, kit::Bytes data, ByteWriter& frame) {
  frame.bytes(data);
  return true;
}

void MakeModbusCommand4(int commid, DWORD cmdidx, BYTE bAddr, BYTE cmdType) {
  int device = -1;
  MODBUSPORTPARAM* port = PortWithDevice(commid, bAddr, device);
  if (port == nullptr || cmdidx >= kTemplateGroups) return;
  const MODBUSDEVDEF& target = port->devices[device];
  const kit::Request* request = target.map->groups[cmdidx].at(0);
  if (request == nullptr || request->count == 0) return;
  Queue(commid, *port, device,
        {.group = static_cast<BYTE>(cmdidx),
         .function = request->function,
         .address = request->address,
         .count = request->count},
        target.family->first, cmdType);
}

void MakeModbusCommand5(int commid, DWORD cmdidx, BYTE bAddr, BYTE cmdType, BYTE bCurAddrIdx) {
  int device = -1;
  MODBUSPORTPARAM* port = PortWithDevice(commid, bAddr, device);
  const DWORD list = ListOf(cmdidx);
  if (port == nullptr || list >= kTemplateGroups) return;
  const MODBUSDEVDEF& target = port->devices[device];
  const auto& requests = target.map->groups[list].requests;
  if (bCurAddrIdx >= requests.size()) return;
  const kit::Request& request = requests[bCurAddrIdx];
  if (request.count == 0 && request.address == kit::Request::kNoAddress) return;
  Queue(commid, *port, device,
        {.group = static_cast<BYTE>(cmdidx),
         .index = bCurAddrIdx,
         .function = request.function,
         .address = request.address,
         .count = request.count},
        target.family->request, cmdType);
}

BOOL MakeModbusCommand6(int commid, DWORD cmdidx, BYTE bAddr, BYTE cmdType, BYTE bCurAddrIdx) {
  int device = -1;
  const MODBUSPORTPARAM* port = PortWithDevice(commid, bAddr, device);
  if (port == nullptr) return FALSE;
  const auto& packets = port->devices[device].map->packets;
  if (bCurAddrIdx >= packets.size()) return FALSE;
  const DATAPACKET& packet = packets[bCurAddrIdx];
  if (packet.function == 0) return FALSE;  // cut short in the template
  ModbusEntry entry(static_cast<BYTE>(cmdidx), bCurAddrIdx, bAddr);
  entry.u8(packet.function).u8(packet.type).u16be(packet.first).u16be(packet.packets);
  return entry.queue(commid, cmdType);
}

void MakeModbusCommand7(int commid, DWORD cmdidx, BYTE bAddr, BYTE cmdType, BYTE bCurAddrIdx,
                        kit::Bytes data) {
  int device = -1;
  const MODBUSPORTPARAM* port = PortWithDevice(commid, bAddr, device);
  if (port == nullptr) return;
  ModbusEntry entry(static_cast<BYTE>(cmdidx), bCurAddrIdx, bAddr);
  if (port->devices[device].family->bytes(static_cast<BYTE>(cmdidx), data, entry))
    entry.queue(commid, cmdType);
}
