// Replies become point values. Every processor takes the reply from port.reply, and what was
// asked from port.pending.
#pragma once

#include <functional>

#include "drivers/modbus/device.h"

using ModbusHandler = void (*)(int commid, MODBUSPORTPARAM& port, int device);

// Registers as analog values, as 16 digital points each, and as counters.
void ModbusAiDataStandardProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusDiDataStandardProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusPiDataStandardProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusFm100PiDataProcess(int commid, MODBUSPORTPARAM& port, int device);
// A counter that its device sends in engineering units.
void WriteCounterValue(int commid, int point, float value);
// Coils and discrete inputs, a bit each.
void ModbusStandardDiDataProcess(int commid, MODBUSPORTPARAM& port, int device);
// Names the refusal on the console.
void ModbusMerlinGerinExceptionProcess(int commid, MODBUSPORTPARAM& port, int device);

// Time-stamped events: records of 8 bytes that count the device's digital points, and records
// of 14 bytes that name them by a code.
void ModbussifangSOEDataProcess(int commid, MODBUSPORTPARAM& port, int device);
void ModbusF650PEDataProcess(int commid, MODBUSPORTPARAM& port, int device);
void TakeProtectionEvents(int commid, MODBUSPORTPARAM& port, int device,
                          const std::function<bool(const DAY_TIME&)>& isKnown);
// What an event leaves behind, once it is reported: its place in the point's ring, and the
// state where the device line wants it.
void KeepEvent(int commid, const MODBUSDEVDEF& device, int point, bool state, const DAY_TIME& time);
// Seconds since 2000 as a calendar time; the milliseconds stay.
void Seconds2DateTime(double secs, DAY_TIME* strTime);

// The request that the reply answers, when the function code agrees; else null.
const kit::Request* AnsweredRequest(const MODBUSPORTPARAM& port, int device, MODBUSGROUP group);
// Whether readings of the device's states write this digital of the port.
bool IsInput(const MODBUSPORTPARAM& port, int device, int point);
// The request that reads it, and its place behind that one's first; null: there is none.
const kit::Request* RequestOf(const MODBUSPORTPARAM& port, int device, int point, int& place);
// The reply's data behind their byte count: as many as it counts, if they are all there.
kit::Bytes ReplyData(const MODBUSPORTPARAM& port);
