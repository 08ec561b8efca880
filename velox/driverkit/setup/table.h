#pragma once

#include <algorithm>
#include <vector>

#include "driverkit/setup/template.h"

namespace kit {

// The table of a template's section. Only the section's word starts it anew: its later lines may
// repeat the count.
template <class Row>
struct Table {
  static constexpr int kMost = 0xFFFF;  // as many as a port can have points

  std::vector<Row> rows;
  int filled = 0;

  int count() const { return static_cast<int>(rows.size()); }
  void open(const Block& block) {
    rows.assign(std::min(block.count, kMost), {});
    filled = 0;
  }
  // The row to fill; null when the section has all of them.
  Row* next(const Block& block) {
    return filled < std::min(block.count, count()) ? &rows[filled++] : nullptr;
  }
};

}  // namespace kit
