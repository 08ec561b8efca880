// What the gateway on the bench has written for the installer.
#pragma once

#include <fstream>
#include <string>

#include "base/paths.h"

// The lines of the running log that contain `text`, without what each begins with: its time and
// place.
inline std::string Logged(const std::string& text) {
  std::ifstream log(FilePath(paths::kRunningLog));
  std::string lines;
  for (std::string line; std::getline(log, line);)
    if (line.find(text) != line.npos) lines += line.substr(line.find("] ") + 2) + "\n";
  return lines;
}
