// The integer names that the gateway's records and services are written in.
// Everything that crosses a wire or a shared record uses one of these widths.
#pragma once

#include <cstdint>

using BYTE = std::uint8_t;
using WORD = std::uint16_t;
using DWORD = std::uint32_t;
using BOOL = int;

#ifndef TRUE
#define TRUE 1
#define FALSE 0
#endif

// Ends every port table and index: 33 serial and 128 network ports.
inline constexpr int kMaxPorts = 161;
// Received bytes and queued commands of a port wait in rings of this size.
inline constexpr int kRingBytes = 16392;
