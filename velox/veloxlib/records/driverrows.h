// The room of the driver table. Behind the last protocol its rows are empty.
#pragma once

inline constexpr int kDriverRows = 256;  // a port names its row in one byte
