// How many rows the driver table has. Few sources need to know, so a new driver costs little to
// build.
#pragma once

inline constexpr int kDriverRows = 62;  // the last one is empty and ends the table
