/*
 * Gathers log text in memory, one string for each pair of kind and port, and later appends each
 * string to its file of the day. The one shared object holds the strings and their total size; it
 * is emptied by the caller's WriteHostLogs or by add() itself once too much has gathered.
 */
#include "link/host/hostdatalog.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <map>
#include <string>
#include <utility>

#include "base/dailyfiles.h"
#include "base/file.h"
#include "base/paths.h"
#include "base/time/xtime.h"

namespace {

constexpr std::size_t kMostGathered = 1 << 20;

class HostLogs {
 public:
  void add(HOST_LOG kind, int port, std::string_view text) {
    texts_[{kind, port}] += text;
    gathered_ += text.size();
    // More than 1048576 bytes don't wait for the turn to end, which bounds the memory a flood can
    // take.
    if (gathered_ > kMostGathered) write();
  }

  void write() {
    if (texts_.empty()) return;
    const DAY_TIME now = LocalNow();
    files_.prune(now);
    // The day is that of writing, so text gathered just before midnight lands in the new day's
    // file.
    for (const auto& [file, text] : texts_) append(nameOf(file.first, file.second, now), text);
    texts_.clear();
    gathered_ = 0;
  }

 private:
  // Ports count from 0 here and from 1 in names: port 4 gives port005. Send logs ignore the port.
  static std::string nameOf(HOST_LOG kind, int port, const DAY_TIME& day) {
    char name[64];
    if (kind == HOST_LOG_SEND)
      std::snprintf(name, sizeof name, "/send_%04d%02d%02d.txt", day.Year, day.Month, day.Day);
    else
      std::snprintf(name, sizeof name, "/port%03d_%s%04d%02d%02d.txt", port + 1,
                    kind == HOST_LOG_SOE ? "soe" : "soeext", day.Year, day.Month, day.Day);
    return name;
  }

  static void append(const std::string& name, const std::string& text) {
    const std::string folder = FilePath(paths::kEventLogFolder);
    const auto open = [path = folder + name] {
      return ::open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644);
    };
    int file = open();
    if (file < 0 && errno == ENOENT && ::mkdir(folder.c_str(), 0755) == 0) file = open();
    if (file < 0) return;
    if (DailyFiles::takesMore(file)) WriteAll(file, text.data(), text.size());
    ::close(file);
  }

  std::map<std::pair<HOST_LOG, int>, std::string> texts_;
  std::size_t gathered_ = 0;
  DailyFiles files_{paths::kEventLogFolder,
                    {"send_????????.txt", "port???_soe????????.txt", "port???_soeext????????.txt"}};
};

HostLogs logs;

}  // namespace

void AddToHostLog(HOST_LOG kind, int port, std::string_view text) { logs.add(kind, port, text); }
void WriteHostLogs() { logs.write(); }
