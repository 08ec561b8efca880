#include "drivers/protection/relayport.h"

#include <algorithm>

#include "device/archive.h"
#include "driverkit/setup/template.h"

namespace protection {

bool Listens(int commid) {
  if (GetFendTxdFlag() > 0) return true;
  SioParam[commid].Status = 0;
  return false;
}

bool SetsClocks(int commid) {
  const BYTE check = SioParam[commid].m_psVelox->CheckTime;
  return check == 2 || check == 3;
}

std::optional<Lines> ReadLines(const std::string& member) {
  const DSFILE_PTR file{DSOpenFile(member.c_str())};
  if (!file) return std::nullopt;
  Lines lines;
  char line[512];
  while (DSfgets(line, sizeof line, file.get()) != nullptr) lines.emplace_back(line);
  return lines;
}

void ReadCounted(const Lines& lines, std::span<const CountedSection> sections) {
  constexpr int kMostEntries = 0xFFFF;  // no port has more points of a kind
  const CountedSection* section = nullptr;
  int limit = 0, size = 0, entry = 0;
  for (const std::string& text : lines) {
    const kit::TemplateLine line(text);
    if (!line.count.empty()) limit = std::min(line.count.number(), kMostEntries);
    const auto named = std::ranges::find(sections, line.name.text, &CountedSection::keyword);
    // A section that nobody knows isn't read on by the one above it.
    if (named == sections.end() && !line.count.empty() && !line.name.empty()) section = nullptr;
    if (limit > 0 && named != sections.end()) {
      section = &*named;
      section->open(size = limit);
      entry = 0;
    }
    if (section != nullptr && entry < std::min(limit, size))
      entry += section->read(entry, kit::Items(line.content).withoutBlanks());
  }
}

void SendDone(kit::ProtectMessage& data) {
  data.clear();
  data.head.uFuncCode = PROTECT_DONE;
  data.send();
}

}  // namespace protection
