// Which request leaves next, and which devices answer.
#pragma once

#include "drivers/modbus/template.h"

struct MODBUSDEVDEF;
struct MODBUSPORTPARAM;

// A collecting port's tick: chooses a request and puts it on the line.
void ModbusMasterTick(int commid, MODBUSPORTPARAM& port);
// One turn: finds who went silent, and queues the requests of at most one device.
void FindNextModbusCommand(int commid, MODBUSPORTPARAM& port);
// Some devices are only written to: their silence tells nothing.
bool IsPolled(const MODBUSPORTPARAM& port, const MODBUSDEVDEF& device);

// The device has taken what is on the line, or has refused or ignored it.
void NoteAccess(MODBUSPORTPARAM& port, int device, bool taken);

// Queues the request that a device's turn has come to. `contact`: it hasn't answered yet.
using ModbusPoller = void(int commid, MODBUSPORTPARAM& port, int device, BYTE group, BYTE index,
                          bool contact);
ModbusPoller ModbusPoll;
ModbusPoller ModbusP44xPoll;
ModbusPoller ModbusDts9002Poll;
ModbusPoller ModbusApq9100Poll;
ModbusPoller ModbusZhongYePoll;
ModbusPoller ModbusSiemensJufangPoll;
