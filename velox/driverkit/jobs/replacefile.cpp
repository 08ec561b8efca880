#include "driverkit/jobs/replacefile.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "base/file.h"
#include "base/log.h"

namespace kit {

bool ReplaceFile(const std::string& path, std::string_view text, Sync sync) {
  const std::filesystem::path place = path;
  const std::filesystem::path draft =
      place.parent_path() / ("." + place.filename().native() + ".new");
  const int file = open(draft.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
  const bool done = file >= 0 && WriteAll(file, text.data(), text.size()) &&
                    (sync == Sync::kNo || fsync(file) == 0) &&
                    std::rename(draft.c_str(), path.c_str()) == 0;
  if (!done) {
    VLOG("%s can't be written: %s\n", path.c_str(), std::strerror(errno));
    unlink(draft.c_str());
  }
  if (file >= 0) close(file);
  return done;
}

}  // namespace kit
