// What a forwarding point shows. Its record holds no value, only where that comes from: a point
// of a collecting port, or the record itself when an expression computes it.
//
//     for (int i = 0; i < kit::ServedCount(commid, PNT_AI); ++i) {
//       const kit::Source source = kit::SourceOf(commid, PNT_AI, i);
//       if (source.valid) Publish(source.name, source.scaled(), source.time);
//     }
//
// The second port of a pair serves the points of its master port. Nothing is changed, change
// flags neither. A worker thread holds the lock while it reads.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/types.h"
#include "records/ports.h"

namespace kit {

// Texts are UTF-8, and last as long as the point tables.
struct Source {
  // Of the forwarding point.
  std::string_view name;
  float factor = 1;
  int port = -1;  // of its source, from 0; -1: the configuration gave it none
  int point = -1;

  // Of the source. One that doesn't exist is invalid and reads 0.
  bool exists = false;
  bool valid = false;  // a setting has no validity of its own: it is valid when it exists
  bool computed = false;
  std::string_view sourceName;
  float value = 0;         // all but digital points and status settings
  DWORD raw = 0;           // of the same
  std::int64_t count = 0;  // a counter's 64-bit reading
  BYTE status = 0;         // a digital point, 0 to 3, or a status setting
  BYTE dataType = 0;       // a setting's fixdatatype
  DAY_TIME time{};         // of the value; all 0 when the collecting driver gave none
  DAY_TIME eventTime{};    // of the last event; of a digital point, the last one with this status

  float scaled() const { return value * factor; }
  // A counter's value to the last digit: that of a large one is rounded, its readings aren't.
  double reading() const {
    if (static_cast<float>(count) == value) return static_cast<double>(count);
    return static_cast<float>(raw) == value ? raw : double{value};
  }
  double scaledReading() const { return factor == 1 ? reading() : double{scaled()}; }
  bool on() const { return status % 2 == 1; }  // a double point is off with 2
};

int ServedCount(int commid, PNT_KIND kind);  // 0 on a port that doesn't forward
// `group` counts for settings only. An empty Source for a point that the port doesn't have.
Source SourceOf(int commid, PNT_KIND kind, int point, int group = 0);
// The same for those who hold the forwarding port's tables.
Source SourceOf(const SIO_PARAM_VELOX_DEF& tables, PNT_KIND kind, int point, int group = 0);

}  // namespace kit
