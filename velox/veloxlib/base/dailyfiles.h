// Logs that begin a new file each day, with the day in its name. A file stops growing at the
// running log's limit, and those of other days go, the oldest first, while all of them together
// pass it.
//
//     DailyFiles files{"/log", {"orders????????.dat"}};    // as fnmatch has them
//     files.prune(now);                                    // before each write
//     if (DailyFiles::takesMore(file)) WriteAll(file, text.data(), text.size());
#pragma once

#include <string>
#include <vector>

#include "base/time/daytime.h"

class DailyFiles {
 public:
  // The day stands before an ending of four characters.
  DailyFiles(std::string folder, std::vector<std::string> names)
      : folder_(std::move(folder)), names_(std::move(names)) {}

  void prune(const DAY_TIME& now);  // it looks once a minute
  static bool takesMore(int file);

 private:
  int dayOf(const std::string& name) const;

  std::string folder_;
  std::vector<std::string> names_;
  double pruned_ = 0;
};
