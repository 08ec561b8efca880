// Schneider Sepam. Events, settings and records each have zones of registers: the master writes
// what it wants into one and reads it from another, and an exchange word keeps both in step.
#pragma once

#include "drivers/modbus/master/bridge.h"

// The status asks for the event table that has news; a table is read and acknowledged.
void ModbusMerlinGerinSOEProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusMerlinGerinPEProcess(int commid, MODBUSPORTPARAM& port, int device);
// For a status word with a bit for each table; no model has one.
void ModbusMerlinGerinSOEProcessWithFlag(int commid, MODBUSPORTPARAM& port, int device);

ModbusOrder ModbusMerlinGerinMakeReadFixCommand;
ModbusOrder ModbusMerlinGerinWriteAllFixValue;
void SepamSettingsUnanswered(int commid, MODBUSPORTPARAM& port, int device);  // reads them back
void ModbusMerlinGerinPFProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusMerlinGerinprocessWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device);

ModbusOrder ModbusMerlinGerinReadPWaveValue;
void ModbusMerlinGerinPWaveProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusMerlinGerinPWaveProcessStep1(int commid, MODBUSPORTPARAM& port, int device);
void ModbusMerlinGerinPWaveProcessStep2Protect(int commid, MODBUSPORTPARAM& port, int device);
// The same into files of the working directory.
void ModbusMerlinGerinPWaveProcessStep2(int commid, MODBUSPORTPARAM& port, int device);
void SepamRefused(int commid, MODBUSPORTPARAM& port, int device);
void TendSepamRecord(int commid, MODBUSPORTPARAM& port, int device);
