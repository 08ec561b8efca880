// The protection host's way to relays behind Modbus: its commands become requests, and what the
// relay says goes back to the link that asked. A port works on one command at a time.
//
// The host hears "taken" when the relay is asked, then "over" and the relay's settings. A command
// that is refused, by us, by the relay or by its silence, ends with "over" for its own number.
#pragma once

#include "drivers/modbus/device.h"

// Carries out a command. False: it is refused.
using ModbusOrder = bool(int commid, MODBUSPORTPARAM& port, int device,
                         const kit::ProtectCommand& command);

// Processors of what a relay answers: settings that it was asked for are shown to the host; after
// a write they are read again.
void ModbusSettingsReply(int commid, MODBUSPORTPARAM& port, int device);
void ModbusSettingWritten(int commid, MODBUSPORTPARAM& port, int device);
void ModbusSKKSettingsReply(int commid, MODBUSPORTPARAM& port, int device);
void ModbusSKKSettingUnanswered(int commid, MODBUSPORTPARAM& port, int device);
// It refused the request on the line, or never answered.
void ModbusSettingsRefused(int commid, MODBUSPORTPARAM& port, int device);
// The pending command is over: answered with data, or refused. Nothing happens when none is
// pending, or another device's.
void EndProtectOrder(int commid, MODBUSPORTPARAM& port, int device, bool answered = false);
// The same without a word to the host: what it was sent says all.
void SettleProtectOrder(int commid, MODBUSPORTPARAM& port);
// "Done", on the way that the command's data went, so that it can't overtake them.
void TellDoneBehindData(int commid, const MODBUSPORTPARAM& port);
// Ends a command whose relay has been silent for too long.
void AgeProtectOrder(int commid, MODBUSPORTPARAM& port, double now);

// Whether the relay has the CPU that the host named. One that has a single CPU is asked for it.
bool HasCpu(int commid, MODBUSDEVDEF& relay);
// Whether the line carries what the pending command asks for, and not something earlier.
bool IsExpected(const MODBUSPORTPARAM& port, int device);
// And whether it is the reading that shows what has become of the command's write.
bool IsReadBack(const MODBUSPORTPARAM& port, int device);

// Settings for the host that gave the pending command.
struct SettingsMessage : kit::ProtectMessage {
  SettingsMessage(int commid, const MODBUSPORTPARAM& port);
};

// Rows of the family table.
void ModbusSKKprocessWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device);
ModbusOrder ModbusSKKWriteOneFixValue;
void ModbusTop9xxx_hprocessWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device);
ModbusOrder ModbusPBMGMBSWriteOneFixValue;
