// A unit's name is kept as the configuration has it, mostly in GB2312: folders and the tool know
// it so. This is the name for JSON, and for comparing with a text from outside.
#pragma once

#include <string>

#include "base/bytes.h"
#include "base/text/charset.h"
#include "records/ports.h"

inline std::string UnitName(const RTUMEASUREDEF& unit) { return ToUtf8(TextOf(unit.rtu_name)); }
