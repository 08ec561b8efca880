// MiCOM relays, in three lines that share their ways but not their layouts: P63x (with P13x),
// P14x (with P24x, P44x, P54x) and P12x (with P127, P52x, P92x). A status tells what waits in the
// relay; events are then read one by one, and records in steps.
#pragma once

#include "drivers/modbus/families/relays/relaysettings.h"

using MicomHandler = void(int commid, MODBUSPORTPARAM& port, int device);

// Clocks of the P14x line, which wants leave to be set first.
MicomHandler ModbusALSTOM143SendTimeToRtu, ModbusALSTOM14x_46uSendTimeToRtu;
MicomHandler ModbusALSTOM143CheckTimeProcess;

// Values.
MicomHandler ModbusALSTOM143AiDataProcess, ModbusALSTOM143DiDataProcess;
MicomHandler ModbusALSTOM127AiDataProcess, ModbusALSTOM127DiDataProcess;
// A bit of a word of inputs or outputs, out of an event. Its changes are events of its point.
void TakeEventBit(int commid, const MODBUSDEVDEF& relay, int point, bool bit, const DAY_TIME& time);
// While the twin gateway reads the relay, what this one knows of its states grows old.
void ForgetStatesInReserve(int commid, const MODBUSDEVDEF& relay);

// The status, events and fault records.
MicomHandler ModbusALSTOMSOEProcess, ModbusALSTOMPEProcess;
MicomHandler ModbusALSTOM143SOEProcess, ModbusALSTOM143PEProcess;
MicomHandler ModbusALSTOM127SOEProcess;
MicomHandler ModbusALSTOM127PEProcess, ModbusALSTOM127V15PEProcess, ModbusALSTOM127PEofFaultProcess;
MicomHandler ModbusALSTOM12xPEProcess, ModbusALSTOM12xPEofFaultProcess;
bool FindAlstom127V15EventType(WORD EventCode, WORD EventStatus, BYTE EventType);
// The reply as it stands on a serial line, for every host.
void ModbusALSTOM127SendDataToMps(int commid, const MODBUSPORTPARAM& port, int device, BYTE flag);

// Rows of the family table: replies of PECMD are read, and the hosts get them as they are.
template <MicomHandler* event>
void ReadAndForward(int commid, MODBUSPORTPARAM& port, int device) {
  event(commid, port, device);
  ModbusALSTOM127SendDataToMps(commid, port, device, 0);
}
template <MicomHandler* event, MicomHandler* fault>
void ReadEitherAndForward(int commid, MODBUSPORTPARAM& port, int device) {
  const BYTE index = port.pending.index;
  if (index < 2) (index == 0 ? event : fault)(commid, port, device);
  ModbusALSTOM127SendDataToMps(commid, port, device, index);
}

// Settings.
SettingDecoder ModbusAlstom12yGetValue, ModbusAlstom14xGetValue;
SettingEncoder ModbusAlstomP12ySetValue, ModbusAlstomP14xSetValue;
MicomHandler ModbusALSTOM14xPFProcess;  // of every line
MicomHandler ModbusALSTOM63xWithPFIXToScada, ModbusALSTOM14xWithPFIXToScada,
    ModbusALSTOM12yWithPFIXToScada;
ModbusOrder ModbusAlstomP14xWriteAllFixValue, ModbusAlstomP14xWriteOneFixValue;
ModbusOrder ModbusAlstomP12yWriteAllFixValue, ModbusAlstomP12yWriteOneFixValue;

// Disturbance records: a step for each reply, a row for the hosts on each tick.
MicomHandler ModbusALSTOMWaveProcess, ModbusALSTOMWaveDataSendToProtect, P63xRefused,
    TendP63xRecord;
MicomHandler P14xWaveProcess, P14xRefused, TendP14xRecord;
MicomHandler ModbusALSTOM127WaveProcess, ModbusALSTOM127WaveDataSendToProtect;
MicomHandler ModbusALSTOM12xWaveProcess, ModbusALSTOM12xWaveDataSendToProtect;
MicomHandler ModbusALSTOM92xWaveProcess, ModbusALSTOM92xWaveDataSendToProtect;
MicomHandler ModbusALSTOMp52xWaveProcess, ModbusALSTOMp52xWaveDataSendToProtect;
MicomHandler P12xRefused, TendP12xRecord;
void AbandonP12xRecord(MODBUSDEVDEF& relay);  // its next step can't be asked for
