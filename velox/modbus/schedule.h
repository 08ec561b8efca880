// Which request leaves next, and which devices answer.
#pragma once

#include "modbus/template.h"

struct MODBUSPORTPARAM;

// One turn: finds who went silent, and queues the requests of at most one device.
void FindNextModbusCommand(int commid, MODBUSPORTPARAM& port);

// How a device is asked in its turn. Rows of the family table.
void ModbusPoll(int commid, MODBUSPORTPARAM& port, int device, BYTE group, BYTE index,
                bool contact);
void ModbusP44xPoll(int commid, MODBUSPORTPARAM& port, int device, BYTE group, BYTE index,
                    bool contact);
void ModbusDts9002Poll(int commid, MODBUSPORTPARAM& port, int device, BYTE group, BYTE index,
                       bool contact);
void ModbusApq9100Poll(int commid, MODBUSPORTPARAM& port, int device, BYTE group, BYTE index,
                       bool contact);
void ModbusZhongYePoll(int commid, MODBUSPORTPARAM& port, int device, BYTE group, BYTE index,
                       bool contact);
void ModbusSiemensJufangPoll(int commid, MODBUSPORTPARAM& port, int device, BYTE group, BYTE index,
                             bool contact);
