// What outlasts the process: the number of the next report, and a folder for each port with the
// reports that wait for their confirmation, named by the time when they were made.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "base/file.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/line/frame.h"
#include "drivers/environment/energyreport/port.h"

namespace energyreport {
namespace {

namespace fs = std::filesystem;

constexpr mode_t kFolderMode = 0744;
constexpr int kSequences = 65535;

std::string FolderOf(int commid) {
  return Format("%s/%02d", FilePath(paths::kEnergyReportFolder).c_str(), commid + 1);
}

}  // namespace

void MakeCacheFolders(int commid) {
  for (const std::string& folder : {FilePath(paths::kEnergyReportFolder), FolderOf(commid)}) {
    if (mkdir(folder.c_str(), kFolderMode) == 0) continue;
    const int error = errno;
    ENERGY_INFO("mkdir %s failed.errno:%d(%s)\n", folder.c_str(), error, std::strerror(error));
  }
}

// The first report of a gateway has an empty one.
std::string NextSequence() {
  const std::string path = FilePath(paths::kEnergySequence);
  const std::optional<std::string> stored = ReadFile(path);
  std::string text = stored.value_or("");
  text.resize(std::min({text.size(), text.find_first_of("\r\n"), std::size_t{20}}));
  if (stored && text.empty()) text.push_back('1');
  const std::int64_t number = kit::Item{text, true}.digits();
  ReplaceFile(path, std::to_string((number + 1) % kSequences), Sync::kYes);
  return text;
}

std::string put_energy_offline_data(int commid, const std::string& text) {
  if (text.empty()) return "";
  const DAY_TIME now = LocalNow();
  std::string path = Format("%s/%d%02d%02d%02d%02d%02d%03d", FolderOf(commid).c_str(), now.Year,
                            now.Month, now.Day, now.Hour, now.Min, now.Sec, now.mSec);
  if (!ReplaceFile(path, text, Sync::kYes)) {
    MakeCacheFolders(commid);
    if (!ReplaceFile(path, text, Sync::kYes)) return "";
  }
  ENERGY_INFO("saved file:%s\n", path.c_str());
  VLOG("saved file:%s\n", path.c_str());
  return path;
}

std::optional<Report> check_if_offline_data_exists(int commid, const std::string& passed) {
  const std::string folder = FolderOf(commid);
  std::error_code error;
  if (!fs::is_directory(folder, error)) {
    ConsolePrint("invalid path: %s\n", folder.c_str());
    return std::nullopt;
  }
  std::vector<std::string> paths;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    std::error_code gone;
    if (!entry->path().filename().native().starts_with('.') && entry->is_regular_file(gone))
      paths.push_back(entry->path());
  }
  if (error) ConsolePrint("opendir[%s] error: %s\n", folder.c_str(), error.message().c_str());
  std::ranges::sort(paths);
  std::rotate(paths.begin(), std::ranges::upper_bound(paths, passed), paths.end());
  for (const std::string& path : paths) {
    std::string text = ReadFile(path).value_or("");
    if (text.empty()) continue;
    ConsolePrint("%s %d %s\n", __func__, __LINE__, fs::path(path).filename().c_str());
    return Report{path, std::move(text)};
  }
  return std::nullopt;
}

void RemoveFromCache(const std::string& path) {
  VLOG("send cachefile,remove %s\n", path.c_str());
  if (std::remove(path.c_str()) == 0) return;
  const int error = errno;
  ConsolePrint(" remove cache file %s failed %d[%s]\n", path.c_str(), error, std::strerror(error));
}

}  // namespace energyreport
