#include "drivers/modbus/master/requests.h"

#include "drivers/modbus/families/families.h"

namespace {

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

bool Queue(int commid, MODBUSPORTPARAM& port, int device, MODBUSREQUEST request,
           ModbusRequest* write, int buffer) {
  if (const auto frame = port.devices[device].family->frame)
    return frame(commid, port, device, request, buffer);
  BYTE room[256];
  ByteWriter body(room, sizeof room);
  if (!write(commid, port, device, request, body) || !body.ok()) return false;
  ModbusEntry entry(request.group, request.index, port.devices[device].m_u8DevAddr);
  entry.u8(request.function).bytes(body.data(), body.size());
  return entry.queue(commid, buffer);
}

}  // namespace

bool PutPlain(const MODBUSREQUEST& request, ByteWriter& body) {
  body.u16be(request.address).u16be(request.count);
  return true;
}

bool ModbusPlainRequest(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  return PutPlain(request, body);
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
  if (request == nullptr || request->count == 0 || request->refused) return;
  Queue(commid, *port, device,
        {.group = static_cast<BYTE>(cmdidx),
         .function = request->function,
         .address = request->address,
         .count = request->count},
        target.family->first, cmdType);
}

bool AskModbus(int commid, MODBUSPORTPARAM& port, int device, DWORD group, int buffer, int index) {
  // Of several devices with one address, the first one's requests are sent: it gets the replies.
  if (port.devices[device].family->frame == nullptr)
    device = FindModbusDevIdx(port, static_cast<BYTE>(port.devices[device].m_u8DevAddr));
  const DWORD list = ListOf(group);
  if (device < 0 || list >= kTemplateGroups || index < 0) return false;
  const MODBUSDEVDEF& target = port.devices[device];
  const auto& requests = target.map->groups[list].requests;
  if (index >= static_cast<int>(requests.size())) return false;
  const kit::Request& request = requests[index];
  if (request.count == 0 && request.address == kit::Request::kNoAddress) return false;
  if (request.refused) return false;
  return Queue(commid, port, device,
               {.group = static_cast<BYTE>(group),
                .index = static_cast<BYTE>(index),
                .function = request.function,
                .address = request.address,
                .count = request.count},
               target.family->request, buffer);
}

void MakeModbusCommand5(int commid, DWORD cmdidx, BYTE bAddr, BYTE cmdType, BYTE bCurAddrIdx) {
  int device = -1;
  MODBUSPORTPARAM* port = PortWithDevice(commid, bAddr, device);
  if (port != nullptr) AskModbus(commid, *port, device, cmdidx, cmdType, bCurAddrIdx);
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

void PutAccessCode(ByteWriter& frame, const MODBUSDEVDEF& relay) {
  frame.u8(16).u16be(kAccessRegister).u16be(4).u8(8);
  for (std::size_t i = 0; i < 4; ++i)
    frame.u8(i < relay.HilevelCode.size() ? static_cast<BYTE>(relay.HilevelCode[i]) : BYTE{0});
  frame.fill(' ', 4);
}

bool WriteAccessCode(int commid, const MODBUSDEVDEF& relay, BYTE group, int buffer) {
  ModbusEntry entry(group, 0, relay.m_u8DevAddr);
  PutAccessCode(entry, relay);
  return entry.queue(commid, buffer);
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
