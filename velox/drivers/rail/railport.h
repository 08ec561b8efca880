// What the drivers of this field have in common: their check value, and the one template that a
// port reads.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/line/values.h"
#include "driverkit/setup/template.h"

namespace rail {

DWORD Crc32(kit::Bytes bytes);  // of IEEE 802.3
// The 32 bits on the console, the lowest first.
void printBits(unsigned num);

// The table of a template's section. Only the section's word starts it anew: its later lines may
// repeat the count.
template <class Row>
struct Table {
  static constexpr int kMost = 0xFFFF;  // as many as a port can have points

  std::vector<Row> rows;
  int filled = 0;

  int count() const { return static_cast<int>(rows.size()); }
  void open(const kit::Block& block) {
    rows.assign(std::min(block.count, kMost), {});
    filled = 0;
  }
  // The row to fill; null when the section has all of them.
  Row* next(const kit::Block& block) {
    return filled < std::min(block.count, count()) ? &rows[filled++] : nullptr;
  }
};

// False when the archive doesn't hold inf/<name>.inf. `reader` is named on the console.
template <class Target>
bool ReadPortTemplate(int commid, const char* reader, const std::string& name,
                      std::type_identity_t<std::span<const kit::Section<Target>>> sections,
                      Target& target) {
  const double start = TimeEx2();
  const std::string file = "inf/" + name + ".inf";
  const auto lines = kit::TemplateLines(commid, file, 512);
  ConsolePrint("port%d(%s) open<%s> is %s.\n", commid + 1, reader, file.c_str(),
               lines ? "succeed" : "failed");
  if (!lines) kit::LogMissingTemplate();
  if (!lines) return false;
  kit::ReadTemplate<Target>(*lines, sections, target);
  ConsolePrint("port%d(%s) read <%s> time %lf(s).\n", commid + 1, reader, file.c_str(),
               TimeEx2() - start);
  return true;
}

}  // namespace rail
