// Digital outputs that are bits of a register. It is written back as it was read last, with one bit
// changed: when the frame leaves, for others may change while it waits.
#pragma once

#include <span>

#include "drivers/modbus/device.h"

// `change`: the second byte of the frame's tag.
kit::Bytes WithBitsOfNow(MODBUSPORTPARAM& port, BYTE change, kit::Bytes frame,
                         std::span<BYTE> room);
// The device has taken the one on the line, or may have. What it refuses would leave with the next
// one.
void NoteWrittenOutput(MODBUSPORTPARAM& port);
