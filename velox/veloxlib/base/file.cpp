#include "base/file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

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
