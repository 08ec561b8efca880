// What the drivers of this field have in common: their check value, and the one template that a
// port reads.
#pragma once

#include <string>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/line/values.h"
#include "driverkit/setup/table.h"

namespace rail {

DWORD Crc32(kit::Bytes bytes);  // of IEEE 802.3
// The 32 bits on the console, the lowest first.
void printBits(unsigned num);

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
