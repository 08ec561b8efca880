// What becomes of a reply.
#pragma once

#include "drivers/modbus/device.h"

// What a collecting port's line brings.
void ReceiveModbusReplies(int commid, MODBUSPORTPARAM& port, BYTE* buf, int len);
// Reads port.reply by the family of the device that sent it, and notes that it answers.
// Receivers of other framings call it too.
void ModbusProcessData(int commid, MODBUSPORTPARAM& port);
// The same for a reply whose sender is known.
void ModbusProcessReply(int commid, MODBUSPORTPARAM& port, int device);
