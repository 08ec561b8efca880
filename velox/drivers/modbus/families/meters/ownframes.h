// Devices on a Modbus port whose frames aren't Modbus: top9xxx_h and znck. Their replies end
// with the registers that were asked for, which are read like any others.
#pragma once

#include "drivers/modbus/master/requests.h"

// top9xxx_h: 25 F8, type, length, the words master, device and password, the low byte first,
// data, and the check sum of what stands behind the start.
ModbusFrame ModbusTop9xxx_hFrame;
// Any request of a group, for the device with that address.
void MakeModbusTop9xxx_hCommand(int commid, DWORD cmdidx, WORD bAddr, BYTE cmdType,
                                BYTE bCurAddrIdx);
void ModbusTop9xxx_hRecvData(int commid, BYTE* buf, int len);
void ModbusTop9xxx_hSendTimeToRtu(int commid, MODBUSPORTPARAM& port, int device);

// znck: EB 90, then address, function code and count; answered with '~' and a length.
ModbusFrame ModbusZNCKFrame;
void ModbusZNCKRecvData(int commid, BYTE* buf, int len);

// gepr500u speaks Modbus, but its clock is set with a frame of another kind.
void ModbusGE_PR500USendTimeToRtu(int commid, MODBUSPORTPARAM& port, int device);
