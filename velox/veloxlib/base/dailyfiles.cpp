#include "base/dailyfiles.h"

#include <fnmatch.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <utility>

#include "base/log.h"
#include "base/paths.h"
#include "base/time/xtime.h"

namespace {

constexpr int kLeastLimit = 1024;  // below it the disk is full, and nothing is logged
constexpr double kPruneSeconds = 60;

struct DAILY_FILE {
  int day;  // 20240302
  std::int64_t size;
  std::string path;
};

}  // namespace

// 0 for any other file.
int DailyFiles::dayOf(const std::string& name) const {
  constexpr std::size_t kDigits = 8, kEnding = 4;
  if (std::ranges::none_of(names_, [&](const std::string& pattern) {
        return ::fnmatch(pattern.c_str(), name.c_str(), 0) == 0;
      }))
    return 0;
  const std::string day = name.substr(name.size() - kDigits - kEnding, kDigits);
  return day.find_first_not_of("0123456789") == day.npos ? std::stoi(day) : 0;
}

void DailyFiles::prune(const DAY_TIME& now) {
  if (TimeEx2() - pruned_ < kPruneSeconds) return;
  pruned_ = TimeEx2();
  const int today = now.Year * 10000 + now.Month * 100 + now.Day;
  std::vector<DAILY_FILE> earlier;
  std::int64_t together = 0;
  std::error_code error;
  for (std::filesystem::directory_iterator file(FilePath(folder_.c_str()), error), end; file != end;
       file.increment(error)) {
    const int day = dayOf(file->path().filename());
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

bool DailyFiles::takesMore(int file) {
  struct stat info {};
  const int limit = dbglogfilesize;
  return limit >= kLeastLimit && ::fstat(file, &info) == 0 && info.st_size < limit;
}
