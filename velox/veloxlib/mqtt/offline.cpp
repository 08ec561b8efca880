/*
 * Keeps messages on disk, one file each, in a folder per commid, and hands them back oldest first.
 * File names are local times, so sorting names replaces any index. Storing writes a hidden draft
 * and renames it; taking reads the oldest file and deletes it. After enough has been stored, a
 * background thread deletes the oldest files of all folders together. The count for that is shared
 * by all owners and has no lock, so callers must not store from two threads at once.
 */
#include "mqtt/offline.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <sstream>
#include <vector>

#include "base/file.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "mqtt/console.h"

namespace fs = std::filesystem;

namespace {
constexpr std::uintmax_t kAllBytes = 20'000'000, kBlock = 4096;
constexpr std::size_t kMaxStoredTopic = 255;
constexpr mode_t kFolderMode = 0744;

// Folders count from 1: commid 0 has "/01", and -1 has "/00".
std::string FolderOf(int commid) {
  char name[16];
  std::snprintf(name, sizeof name, "/%02d", commid + 1);
  return FilePath(paths::kOfflineFolder) + name;
}

// Every part behind the year is padded with zeros, so for years of equal length the order of the
// names as text is their order in time. StoredFiles and Trim rely on that.
std::string NameAt(std::int64_t milliseconds) {
  DAY_TIME t{};
  LocalTimeOf(milliseconds / 1000, static_cast<int>(milliseconds % 1000), &t);
  char name[48];
  std::snprintf(name, sizeof name, "/%d%02d%02d%02d%02d%02d%03d", +t.Year, +t.Month, +t.Day,
                +t.Hour, +t.Min, +t.Sec, +t.mSec);
  return name;
}

// Oldest first.
std::vector<fs::path> StoredFiles(const std::string& folder, std::error_code& failure) {
  std::vector<fs::path> files;
  for (fs::directory_iterator entry(folder, failure); entry != fs::directory_iterator();
       entry.increment(failure)) {
    std::error_code ignored;
    // The leading dot hides the draft of StoreOfflineFile, which may be half written.
    if (!entry->path().filename().native().starts_with('.') && !entry->is_directory(ignored))
      files.push_back(entry->path());
  }
  std::ranges::sort(files);
  return files;
}

// What the disk gives to a file: most messages are far smaller than a block.
std::uintmax_t WholeBlocks(std::uintmax_t size) { return (size + kBlock - 1) / kBlock * kBlock; }

// The newest of all owners together, whose names are times, stay.
void Trim() {
  std::error_code failure, ignored;
  std::vector<std::pair<std::string, fs::path>> files;
  for (fs::directory_iterator owner(FilePath(paths::kOfflineFolder), failure);
       owner != fs::directory_iterator(); owner.increment(failure))
    if (owner->is_directory(ignored))
      for (const fs::path& file : StoredFiles(owner->path(), ignored))
        files.emplace_back(file.filename(), file);
  // Newest first, so the loop below adds up what is to stay before it reaches what has to go.
  std::ranges::sort(files, std::greater());
  std::uintmax_t newer = 0;
  for (const auto& [name, file] : files) {
    // A file may have been taken since it was listed; the error code keeps that from throwing, and
    // the file then counts nothing.
    const std::uintmax_t size = fs::file_size(file, failure);
    if (!failure) newer += WholeBlocks(size);
    // The sum never falls, so once it is over the limit all older files go too. With messages of
    // 100 bytes, each counting 4096, 4882 files stay (19,996,672 bytes) and the 4883rd goes.
    if (newer > kAllBytes) fs::remove(file, failure);
  }
}

// Nothing sends the files again, so there come to be thousands. Measuring those takes longer than a
// turn of the loop may, and isn't worth it for every message.
struct Trimming {
  static constexpr std::size_t kAfterBytes = kAllBytes / 100;
  // Starts at the threshold, so the first message stored in a process already causes a trim. After
  // that it takes 200,000 bytes, which is 49 files of one block.
  std::size_t stored = kAfterBytes;  // since the last time
  std::future<void> running;
};
Trimming trimming;

void KeepInBounds(std::size_t added) {
  trimming.stored += added;
  if (trimming.stored < Trimming::kAfterBytes) return;
  // While a trim still runs, the count is kept, so the next message stored tries again. A future
  // without a task must not be waited on, hence valid().
  if (trimming.running.valid() &&
      trimming.running.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
    return;
  trimming = {0, std::async(std::launch::async, Trim)};
}

bool WriteNew(const std::string& path, std::string_view content) {
  const int fd = ::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
  if (fd < 0) return false;
  const bool written = WriteAll(fd, content.data(), content.size());
  // close comes first so that the descriptor is released even after a failed write. Its result
  // counts because some write errors only show up there.
  return ::close(fd) == 0 && written;
}

std::optional<fs::path> OldestFile(int commid) {
  const std::string folder = FolderOf(commid);
  std::error_code failure;
  if (!fs::is_directory(folder, failure)) {
    MQTT_INFO("invalid path: %s\n", folder.c_str());
    return std::nullopt;
  }
  const std::vector<fs::path> files = StoredFiles(folder, failure);
  if (failure) MQTT_INFO("opendir[%s] error: %s\n", folder.c_str(), failure.message().c_str());
  if (files.empty()) return std::nullopt;
  return files.front();
}
}  // namespace

void MakeOfflineFolder(int commid) {
  // The parent comes first, since mkdir makes one level only.
  for (const std::string& folder : {FilePath(paths::kOfflineFolder), FolderOf(commid)}) {
    if (::mkdir(folder.c_str(), kFolderMode) == 0 || errno == EEXIST) continue;
    const int error = errno;
    MQTT_INFO("mkdir %s failed.errno:%d(%s)\n", folder.c_str(), error, std::strerror(error));
  }
}

bool StoreOfflineFile(int commid, std::string_view content) {
  if (content.empty()) return false;
  const std::string folder = FolderOf(commid);
  // In the same folder as the final name, so that the rename is atomic and a reader finds either
  // the whole file or none.
  const std::string draft = folder + "/.new";
  // The folder is made only when this fails, which spares the usual case the mkdir calls.
  if (!WriteNew(draft, content)) {
    MakeOfflineFolder(commid);
    if (!WriteNew(draft, content)) {
      ::unlink(draft.c_str());
      return false;
    }
  }
  // rename would replace a file of the same name, so a second message within one millisecond moves
  // on to the next free one.
  std::int64_t time = TimeMillisconds();
  while (::access((folder + NameAt(time)).c_str(), F_OK) == 0) ++time;
  if (std::rename(draft.c_str(), (folder + NameAt(time)).c_str()) != 0) return false;
  KeepInBounds(WholeBlocks(content.size()));
  return true;
}

std::optional<std::string> TakeOfflineFile(int commid) {
  const auto path = OldestFile(commid);
  if (!path) return std::nullopt;
  MQTT_INFO("%s\n", path->filename().c_str());
  const std::ifstream file(*path, std::ios::binary);
  if (!file) return std::nullopt;
  std::ostringstream content;
  content << file.rdbuf();
  // Deleted only after reading. If that fails, the content is still returned, and the next call
  // finds the same file again.
  if (::unlink(path->c_str()) != 0)
    MQTT_INFO("Mqtt remove cached offline data file %s failed!\n", path->c_str());
  return content.str();
}

// The first line of the file is the topic, the rest is the message: "a/b" and "hi" become
// "a/b\nhi". The result counts the message alone, here 2, and is 0 when nothing was stored. The
// topic must not contain a newline; the message may.
int save_offline_data(int commid, std::string_view msg, std::string_view topic) {
  if (msg.empty()) return 0;
  const std::string content = std::string(topic).append("\n").append(msg);
  return StoreOfflineFile(commid, content) ? static_cast<int>(msg.size()) : 0;
}

std::optional<std::string> check_if_mqtt_cache_data_exists(int commid, std::string* topic) {
  // Checked before the file is taken, because taking deletes it.
  if (topic == nullptr) return std::nullopt;
  const auto content = TakeOfflineFile(commid);
  const std::size_t end = content ? content->find('\n') : std::string::npos;
  if (!content || end == std::string::npos) return std::nullopt;
  *topic = content->substr(0, std::min(end, kMaxStoredTopic));
  // Starts behind the real end of the topic, even when the topic handed out was cut to 255 bytes.
  return content->substr(end + 1);
}

// Dropping a future of std::async waits for its task, so no trim is running when this returns. The
// count is back at the threshold, and the next message stored trims again.
void FinishTrimming() { trimming = {}; }
