// How long a reply is: told from its first bytes, before its check sum has come.
#pragma once

#include "driverkit/line/values.h"

struct MODBUSPORTPARAM;

// `frame` starts with the address. The length counts two bytes of check sum, also on TCP,
// where none is sent; kit::Collector::kMore while the bytes don't tell.
using ModbusLengthRule = int (*)(kit::Bytes frame, const MODBUSPORTPARAM& port);

int ModbusStandardLength(kit::Bytes frame, const MODBUSPORTPARAM& port);

// Whether replies carry this function code.
bool IsModbusFunction(BYTE function);
bool IsModbusWrite(BYTE function);  // what is written comes back, without a byte count

// Rows of the family table.
int DigiproLength(kit::Bytes frame, const MODBUSPORTPARAM& port);
int Kzq5000aLength(kit::Bytes frame, const MODBUSPORTPARAM& port);
int NydSsdLength(kit::Bytes frame, const MODBUSPORTPARAM& port);
int Nd8000Length(kit::Bytes frame, const MODBUSPORTPARAM& port);
int KbtPvxLength(kit::Bytes frame, const MODBUSPORTPARAM& port);
int Asr240Length(kit::Bytes frame, const MODBUSPORTPARAM& port);
int Rs301Length(kit::Bytes frame, const MODBUSPORTPARAM& port);
int Sf6Cg8000Length(kit::Bytes frame, const MODBUSPORTPARAM& port);
int Kzx95iLength(kit::Bytes frame, const MODBUSPORTPARAM& port);
int Dts9002Length(kit::Bytes frame, const MODBUSPORTPARAM& port);
int SiemensJufangLength(kit::Bytes frame, const MODBUSPORTPARAM& port);
