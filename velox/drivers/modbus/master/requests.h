// Requests on their way to devices. Nothing is written to the line directly: a frame waits
// in the port's poll buffers until the sender takes it.
#pragma once

#include "base/bytes.h"
#include "driverkit/values.h"
#include "drivers/modbus/device.h"

// A frame as it is queued: two bytes that say what its reply will answer, the address, what
// the caller writes, and the check sum.
//
//     ModbusEntry entry(GROUP_YK, 0, device.m_u8DevAddr);
//     entry.u8(5).u16be(register).u16be(0xFF00);
//     entry.queue(commid, kit::kCommand);
class ModbusEntry : public ByteWriter {
 public:
  static constexpr std::size_t kTag = 2;

  ModbusEntry(BYTE group, BYTE index, WORD address);
  ModbusEntry(const ModbusEntry&) = delete;
  ModbusEntry& operator=(const ModbusEntry&) = delete;

  // `buffer` is one of kit::Buffer. The line rests for `pause` ms after the frame.
  bool queue(int commid, int buffer, WORD pause = 0);
  // The same with a check of another kind.
  bool queueWith(WORD check, int commid, int buffer, WORD pause = 0);
  kit::Bytes frame() const { return kit::Bytes(data(), size()).subspan(kTag); }

 private:
  BYTE room_[300];
};

// A queued frame as it leaves, without its tag: on TCP a header takes the place of the check sum.
void PutOnLine(ByteWriter& line, const MODBUSPORTPARAM& port, kit::Bytes frame, WORD transaction);

// A request of a device's template, on its way to become a frame.
struct MODBUSREQUEST {
  BYTE group = 0;
  BYTE index = 0;
  BYTE function = 0;
  WORD address = 0;
  WORD count = 0;
};

// Writes what follows the function code, and may change what stands before it. False: nothing
// is sent.
using ModbusRequest = bool(int commid, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                           ByteWriter& body);
bool PutPlain(const MODBUSREQUEST& request, ByteWriter& body);  // register and count
ModbusRequest ModbusPlainRequest;

// Queues the whole frame, for devices that don't speak Modbus. False: nothing was queued.
using ModbusFrame = bool(int commid, const MODBUSPORTPARAM& port, int device,
                         const MODBUSREQUEST& request, int buffer);

// Writes the caller's bytes behind the address. False: the family takes none in this group.
using ModbusBytesWriter = bool (*)(BYTE group, kit::Bytes data, ByteWriter& frame);
bool ModbusAnyBytes(BYTE group, kit::Bytes data, ByteWriter& frame);

// Queues any request of a group. False: there is none, or it can't be sent now.
bool AskModbus(int commid, MODBUSPORTPARAM& port, int device, DWORD group, int buffer, int index);
// The code that some relays want before they take a command.
bool WriteAccessCode(int commid, const MODBUSDEVDEF& relay, BYTE group, int buffer, BYTE index = 0);

// Each queues a request for the device with that address; without one, nothing.
// The group's first request, asked for by itself.
void MakeModbusCommand4(int commid, DWORD cmdidx, BYTE bAddr, BYTE cmdType);
// Any request of a group.
void MakeModbusCommand5(int commid, DWORD cmdidx, BYTE bAddr, BYTE cmdType, BYTE bCurAddrIdx);
// A data packet.
BOOL MakeModbusCommand6(int commid, DWORD cmdidx, BYTE bAddr, BYTE cmdType, BYTE bCurAddrIdx);
// The caller's own bytes, function code first.
void MakeModbusCommand7(int commid, DWORD cmdidx, BYTE bAddr, BYTE cmdType, BYTE bCurAddrIdx,
                        kit::Bytes data);
