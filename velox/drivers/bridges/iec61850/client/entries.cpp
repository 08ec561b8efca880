// How far each buffered block has told, for the process that comes next: masters needn't hear again
// what the IEDs have kept since long ago. What they have yet to fetch dies with this process and is
// to come again, so the file is 10 to 20 seconds behind. It lies in memory: behind a loss of power
// each block tells all that it has.
#include <sstream>

#include "base/file.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "drivers/bridges/iec61850/client/port.h"

namespace iec61850 {
namespace {

std::string FileOf(const ClientPort& port) {
  return FilePath(Format(paths::kReportEntries, port.commid + 1));
}

// Entries are numbered by their IED, so another one's must not be taken for them.
std::string IedOf(const ClientPort& port) {
  return port.ied_devicename + ' ' + port.m_psDevices[0].route.address + ' ' +
         port.m_psDevices[1].route.address;
}

std::string EntriesOf(const ClientPort& port) {
  std::string text = IedOf(port) + '\n';
  for (const auto& [block, id] : port.dblEntryId) {
    text += block->fullName().reference() + ' ';
    for (const std::uint8_t byte : id) text += Format("%02X", byte);
    text += '\n';
  }
  return text;
}

}  // namespace

void RecallEntries(ClientPort& port) {
  std::istringstream text(ReadFile(FileOf(port)).value_or(""));
  std::string ied, block, id;
  if (std::getline(text, ied) && ied == IedOf(port))
    while (text >> block >> id)
      if (const mms::Node* node = port.remote_vmd_ctrl->find(mms::Name::OfReference(block)))
        port.dblEntryId[node] = mms::Selector(id);
  port.keptEntries = port.lastEntries = EntriesOf(port);
}

void KeepEntries(ClientPort& port) {
  constexpr double kPause = 10;  // seconds
  if (!mms::HasPassed(kPause, port.keptAt, port.now)) return;
  port.keptAt = port.now;
  const std::string before = std::exchange(port.lastEntries, EntriesOf(port));
  if (std::exchange(port.keptEntries, before) != before)
    ReplaceFile(FileOf(port), before, Sync::kNo);
}

}  // namespace iec61850
