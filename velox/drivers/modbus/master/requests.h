// Requests on their way to devices. Nothing is written to the line directly: a frame waits
// in the port's poll buffers until the sender takes it.
#pragma once

#include "base/bytes.h"
#include "driverkit/line/values.h"
#include "drivers/modbus/device.h"

using kit::ModbusEntry;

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
inline constexpr WORD kAccessRegister = 19999;
void PutAccessCode(ByteWriter& frame, const MODBUSDEVDEF& relay);  // behind the address
bool WriteAccessCode(int commid, const MODBUSDEVDEF& relay, BYTE group, int buffer);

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
