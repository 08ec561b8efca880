// Setting the clocks of devices. Each family has its own order of fields; one encoder writes
// them all:
//
//     constexpr CLOCKFIELD kFields[] = {{YEAR, 2}, {MONTH}, {DAY}, {HOUR}, {MINUTE}};
//     SendModbusClock(commid, port, device, kFields, "Standard型号");
#pragma once

#include <span>

#include "base/bytes.h"
#include "base/daytime.h"

struct MODBUSPORTPARAM;

enum CLOCKVALUE : BYTE {
  YEAR,
  YEAR_OF_2000,
  MONTH,
  DAY,
  HOUR,
  MINUTE,
  SECOND,
  MILLISECOND,
  ZERO,
};

struct CLOCKFIELD {
  CLOCKVALUE value;
  BYTE width = 1;  // bytes, the high one first
};

void PutClock(ByteWriter& to, const DAY_TIME& time, std::span<const CLOCKFIELD> fields);

// Writes the local time to the registers that the template's CHKTIMECMD names: to a device that
// answers, or with device -1 to all at once by the first device's template. `model` is how a
// wrong function code is reported.
void SendModbusClock(int commid, MODBUSPORTPARAM& port, int device,
                     std::span<const CLOCKFIELD> fields, const char* model);

// Rows of the family table.
void ModbusStandardSendTimeToRtu(int commid, MODBUSPORTPARAM& port, int device);
// For relays of one site; no model uses it.
void ModbusSiFangKelNorSendTimeToRtu(int commid, MODBUSPORTPARAM& port, int device);
