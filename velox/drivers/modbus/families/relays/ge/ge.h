// GE relays. The F650 keeps its events in registers. The L90 offers events and oscillography as
// files, one at a time: the master writes a file's name and then reads it block by block.
#pragma once

#include <ctime>

#include "drivers/modbus/families/relays/relaysettings.h"
#include "drivers/modbus/families/relays/reply.h"

// Fetches the events by which the relay's count has grown.
void ModbusF650SOEDataProcess(int commid, MODBUSPORTPARAM& port, int device);
void F650Events(int commid, MODBUSPORTPARAM& port, int device);
void F650Refused(int commid, MODBUSPORTPARAM& port, int device);
void TendF650(int commid, MODBUSPORTPARAM& port, int device);

// A setting's format is the place of its name, "F001", in the maker's list.
SettingDecoder ModbusL90GetValue;
SettingEncoder ModbusL90SetValue;
void ModbusL90AiDataProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusL90PfDataProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusL90processWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device);

// The counts of events, the acknowledged name of their file, and a block of it.
void ModbusL90SOEDataProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusL90EventRangeDataProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusL90PeDataProcess(int commid, MODBUSPORTPARAM& port, int device);
void L90Acknowledged(int commid, MODBUSPORTPARAM& port, int device);  // a name, or the clearing
// Whether an event is of today or yesterday.
bool ModbusIsSoeTimeMoreOneDay(const std::tm* time);
bool ModbusIsSoeTimeMoreOneDay2(const DAY_TIME* time);

ModbusOrder ModbusL90ReadPWaveValue;
void ModbusL90PWaveProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusL90PWaveProcessStep1(int commid, MODBUSPORTPARAM& port, int device);
void ModbusL90PWaveProcessStep2(int commid, MODBUSPORTPARAM& port, int device);

// The relay gives its next block to every request, so one whose reply was lost is missing.
bool IsNextL90Block(MODBUSDEVDEF& relay, const RelayReply& reply);
// A file that fails frees the way for the next one.
void EndL90Transfer(MODBUSDEVDEF& relay);
void L90Refused(int commid, MODBUSPORTPARAM& port, int device);
void L90Unanswered(int commid, MODBUSPORTPARAM& port, int device);
void TendL90Transfer(int commid, MODBUSPORTPARAM& port, int device);
bool L90Moment(DWORD seconds, DAY_TIME& time);  // format F050
