// One character of GB2312 as Unicode.
#pragma once

#include "base/types.h"

// U+FFFD for a pair of bytes that is no character.
char16_t GbCharacter(BYTE lead, BYTE trail);
