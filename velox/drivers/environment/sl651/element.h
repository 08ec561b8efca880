// An element of a timed report: an identifier, a byte that says how long the value is and how many
// of its digits are decimals, and the value in BCD. 12.34 as 39 with N(5,2) is 39 1A 00 12 34.
#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/types.h"

namespace sl651 {

struct SL651CODENUM {
  std::string m_chCodeNum;  // its name, for the debug texts
  BYTE m_bFunCode = 0;
  std::string m_chDataFormat;
  int digits = 0;  // all of them; 0: the format is none of a number, and nothing is sent
  int decimals = 0;
  int values = 0;  // of the template's block that it stands for

  explicit SL651CODENUM(std::string_view entry);  // Z,39,N(5,2),1

  // Decimals beyond the format's are cut off, and a value too long for it becomes all nines.
  void put(ByteWriter& body, float value) const;
};

}  // namespace sl651
