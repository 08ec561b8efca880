// The driver table: one row a protocol.
#pragma once

#include <array>

#include "records/drivertable.h"

extern const FUNCTION_CALL FunctionCall[kDriverRows];

// By row: the number by which a driver counts its first control.
extern const std::array<BYTE, kDriverRows> ControlBase;
