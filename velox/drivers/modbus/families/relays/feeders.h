// Feeder relays that have events but no disturbance records: ABB, HLT FM100-2 and SEL-551.
#pragma once

#include "drivers/modbus/device.h"

// ABB: one record of a file says that an event waits, another one holds it.
void ModbusABBSOEProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusABBPEProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusABBprocessWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device);

void ModbusHLTFM100_2SOEProcess(int commid, MODBUSPORTPARAM& port, int device);

void ModbusSel551ExceptionProcess(int commid, MODBUSPORTPARAM& port, int device);
// The template names each point by its register and its bit.
void ModbusSel551DiProcess(int commid, MODBUSPORTPARAM& port, int device);
// For maps in which every other register is a value; no model has one.
void ModbusSel551AiProcess(int commid, MODBUSPORTPARAM& port, int device);
