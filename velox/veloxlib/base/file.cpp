#include "base/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "base/log.h"

std::optional<std::string> ReadFile(const std::string& path, std::size_t most) {
  const File file(std::fopen(path.c_str(), "rbe"));
  struct stat status {};
  if (!file || fstat(fileno(file.get()), &status) != 0 || !S_ISREG(status.st_mode))
    return std::nullopt;
  std::string content(std::min(most, static_cast<std::size_t>(status.st_size)), '\0');
  if (std::fread(content.data(), 1, content.size(), file.get()) != content.size())
    return std::nullopt;
  return content;
}

bool WriteAll(int fd, const void* data, std::size_t size) {
  const auto* from = static_cast<const char*>(data);
  while (size != 0) {
    const ssize_t done = write(fd, from, size);
    if (done < 0 && (errno == EINTR || errno == EAGAIN)) continue;
    if (done <= 0) return false;
    from += done;
    size -= static_cast<std::size_t>(done);
  }
  return true;
}

bool ReplaceFile(const std::string& path, std::string_view text, Sync sync, mode_t mode,
                 long* written) {
  const std::filesystem::path place = path;
  const std::filesystem::path draft =
      place.parent_path() / ("." + place.filename().native() + ".new");
  unlink(draft.c_str());  // one that a power cut has left may have another mode
  const int file = open(draft.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
  const bool done = file >= 0 && WriteAll(file, text.data(), text.size()) &&
                    (sync == Sync::kNo || fsync(file) == 0) &&
                    std::rename(draft.c_str(), path.c_str()) == 0;
  const int error = errno;
  if (written != nullptr)
    *written = file < 0 ? -1 : lseek(file, 0, SEEK_CUR);
  else if (!done)
    VLOG("%s can't be written: %s\n", path.c_str(), std::strerror(error));
  if (!done) unlink(draft.c_str());
  if (file >= 0) close(file);
  errno = error;
  return done;
}
