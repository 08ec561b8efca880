// Octets as tests write them: "0A 81 2A".
#pragma once

#include <sstream>
#include <string>

#include "stacks/iec103/asdu.h"

inline iec103::Octets Hex(const std::string& text) {
  iec103::Octets octets;
  std::istringstream in{text};
  for (unsigned octet = 0; in >> std::hex >> octet;) octets.push_back(static_cast<BYTE>(octet));
  return octets;
}
