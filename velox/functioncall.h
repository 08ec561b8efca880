// The driver table: one row a protocol.
#pragma once

#include "records/driverrows.h"
#include "records/drivertable.h"

extern const FUNCTION_CALL (&FunctionCall)[kDriverRows];
