#pragma once

#include "driverkit/line/values.h"

namespace kit {

// The check of Modbus on serial lines, which many other protocols have taken over. It leaves with
// its low byte first.
WORD ModbusCRC(Bytes frame);
// That of HJ 212 looks the same, but drops the low byte of its register at every byte.
WORD Hj212CRC16(Bytes segment);

// The CRC-8 of SZY 206: polynomial E5h, from 0, highest bit first.
BYTE CalSzy206Lpc(Bytes frame);

BYTE Check_CalXor(Bytes bytes);

}  // namespace kit
