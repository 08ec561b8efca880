// A data set is a fixed image of a vehicle. Its map says where the signals lie and how they are
// coded; points are numbered in the order in which the map is walked.
#pragma once

#include <span>

#include "driverkit/line/values.h"

namespace trdp {

enum Coding : BYTE {
  // One analog point each. BE: high byte first, LE: low byte first.
  U8,
  BE16,
  LE16,
  SLE16,  // with a sign
  BE32,
  LE32,
  OFS,   // tenths above 400, as whole units
  SM10,  // tenths in 9 bits, and a sign bit
  SM12,  // in 11 bits
  POS1,  // degrees without their decimal point: two digits stand before it
  POS2,  // three
  // Digital points of one byte.
  BITS,     // one a bit, the lowest first
  CHOICES,  // one for each value of each field
  BRAKE,    // two: backup brake mode (1), EP brake mode (all else)
};

struct Field {
  int shift;
  int mask;
  int values;                   // from 0 on; a higher one sets no point
  const char* label = nullptr;  // each point's number is told on the console, behind this
  bool tellsByte = false;       // or behind the byte's place
};

// `count` signals, one behind the other.
struct Run {
  int at;
  Coding coding;
  int count = 1;
  std::span<const Field> fields = {};
};

// Runs whose places count from `at`, repeated every `stride` bytes.
struct Stretch {
  std::span<const Run> runs;
  int at = 0;
  int times = 1;
  int stride = 0;
};
using Map = std::span<const Stretch>;

extern const Map kFirstSet, kFirstSetWithCity, kSecondSet;

struct Points {
  int ai = 0;
  int di = 0;
};

// Writes the signals from the points `next` on, which it moves. False, with a line on the console,
// when the data ends before the map; what came before is written.
bool Walk(int commid, Map map, kit::Bytes data, Points& next);

float tolng(std::int32_t a);
float tolat(std::int32_t a);

}  // namespace trdp
