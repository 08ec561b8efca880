#include "link/host/hostdatalog.h"

#include <fcntl.h>
#include <fnmatch.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/time/xtime.h"

namespace {

constexpr std::size_t kMostGathered = 1 << 20;
constexpr int kLeastLimit = 1024;  // below it the disk is full, and nothing is logged
constexpr double kPruneSeconds = 60;

struct DAILY_FILE {
  int day;  // 20240302
  std::int64_t size;
  std::string path;
};

// The day in the name of a daily file; 0 for any other file.
int DayOf(const std::string& name) {
  constexpr std::size_t kDigits = 8, kEnding = 4;
  const auto is = [&](const char* pattern) { return ::fnmatch(pattern, name.c_str(), 0) == 0; };
  if (!is("send_????????.txt") && !is("port???_soe????????.txt") &&
      !is("port???_soeext????????.txt"))
    return 0;
  const std::string day = name.substr(name.size() - kDigits - kEnding, kDigits);
  return day.find_first_not_of("0123456789") == day.npos ? std::stoi(day) : 0;
}

void PruneDailyFiles(const DAY_TIME& now) {
  const int today = now.Year * 10000 + now.Month * 100 + now.Day;
  std::vector<DAILY_FILE> earlier;
  std::int64_t together = 0;
  std::error_code error;
  for (std::filesystem::directory_iterator file(FilePath(paths::kEventLogFolder), error), end;
       file != end; file.increment(error)) {
    const int day = DayOf(file->path().filename());
    struct stat info {};
    if (day == 0 || ::stat(file->path().c_str(), &info) != 0) continue;
    together += info.st_size;
    if (day != today) earlier.push_back({day, info.st_size, file->path()});
  }
  // Of one day the largest first: that may spare its events.
  std::ranges::sort(earlier, {}, [](const DAILY_FILE& f) { return std::pair(f.day, -f.size); });
  for (const DAILY_FILE& file : earlier)
    if (together > dbglogfilesize && ::unlink(file.path.c_str()) == 0) together -= file.size;
}

class HostLogs {
 public:
  void add(HOST_LOG kind, int port, std::string_view text) {
    texts_[{kind, port}] += text;
    gathered_ += text.size();
    if (gathered_ > kMostGathered) write();
  }

  void write() {
    if (texts_.empty()) return;
    const DAY_TIME now = LocalNow();
    if (TimeEx2() - pruned_ >= kPruneSeconds) {
      pruned_ = TimeEx2();
      PruneDailyFiles(now);
    }
    for (const auto& [file, text] : texts_) append(nameOf(file.first, file.second, now), text);
    texts_.clear();
    gathered_ = 0;
  }

 private:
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
    struct stat info {};
    const int limit = dbglogfilesize;
    if (limit >= kLeastLimit && ::fstat(file, &info) == 0 && info.st_size < limit)
      WriteAll(file, text.data(), text.size());
    ::close(file);
  }

  std::map<std::pair<HOST_LOG, int>, std::string> texts_;
  std::size_t gathered_ = 0;
  double pruned_ = 0;
};

HostLogs logs;

}  // namespace

void AddToHostLog(HOST_LOG kind, int port, std::string_view text) { logs.add(kind, port, text); }
void WriteHostLogs() { logs.write(); }
