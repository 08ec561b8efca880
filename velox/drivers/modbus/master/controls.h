// How devices carry out remote controls. Most confirm a selection by not being asked, and take
// each step of an execution as a write; families differ in what the write looks like. A few
// are selected themselves, and their own confirmation is the answer.
#pragma once

#include "driverkit/controls/controls.h"
#include "drivers/modbus/master/requests.h"

// Writes a step behind the address: function code, register, value.
using ModbusStepWriter = void(ByteWriter& frame, const kit::ControlUnit& unit,
                              const kit::ControlStep& step, const kit::Control& order);
ModbusStepWriter ModbusStep;
ModbusStepWriter MakeModbusApq9100Command;
ModbusStepWriter MakeModbusATS022_mYkYtCommand;
ModbusStepWriter MakeModbusOctCoilYkYtCommand;
ModbusStepWriter MakeModbusPBMGMBSYkYtCommand;
ModbusStepWriter MakeModbusPCMCISYkYtCommand;
ModbusStepWriter MakeModbusSiemens_mYkYtCommand;

// Carries out a selection or an execution. Device and steps are the unit's.
using ModbusControl = void(int commid, MODBUSPORTPARAM& port, const kit::ControlUnit& unit,
                           const kit::Control& order);
ModbusControl MakeModbusASR240YkYtCommand;
ModbusControl MakeModbusDvp364YkYtCommand;
ModbusControl MakeModbusAlstomp14x_46uYkYtCommand;
ModbusControl MakeModbusTop9xxx_hYkYtCommand;

// What a collecting port is given for its devices.
void MakeModbusYkYtCommand(int commid, MODBUSPORTPARAM& port, const kit::Control& control);

// The mark that its frames carry. Once they are queued, it is the device's control; until then that
// is the one before it.
BYTE TakeControl(int commid, MODBUSPORTPARAM& port, int device, const kit::Control& order);
// One of its steps, as `expect` has them. False when there is no room.
bool QueueStep(int commid, MODBUSPORTPARAM& port, BYTE mark, ModbusEntry& step, WORD pause);
// The control with that mark isn't carried out: the device refused it, never answered, or never got
// it. What is left of it doesn't leave, and whoever gave it hears so.
void EndControl(MODBUSPORTPARAM& port, BYTE mark);
// One of its frames was taken, or stayed without an answer: the others follow all the same, but
// nothing follows an access code that wasn't taken. With the last one whoever gave it hears how it
// has ended.
void ControlFramePassed(MODBUSPORTPARAM& port, BYTE mark, bool taken);

// From now on the controlled state is read before anything else, until it shows the control.
void ReadStateBack(int commid, MODBUSPORTPARAM& port, int device, const kit::Control& order);
