#include "link/tool/transfer/flash.h"

#include <fcntl.h>
#include <mtd/mtd-user.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "base/file.h"

namespace {
constexpr std::size_t kPlainBlock = 65536;
}

FlashPartition::FlashPartition(const std::string& path)
    : fd_(::open(path.c_str(), O_RDWR | O_CLOEXEC)) {
  struct stat status {};
  if (fd_ < 0 || ::fstat(fd_, &status) != 0) return;
  plain_ = S_ISREG(status.st_mode);
  if (plain_) {
    geometry_ = {static_cast<std::size_t>(status.st_size), kPlainBlock};
    return;
  }
  mtd_info_user info{};
  if (::ioctl(fd_, MEMGETINFO, &info) == 0) geometry_ = {info.size, info.erasesize};
}

FlashPartition::~FlashPartition() {
  if (fd_ >= 0) ::close(fd_);
}

bool FlashPartition::eraseAll() {
  // A bad block would end the work half way, with the old image gone already.
  for (std::size_t at = 0; !plain_ && at < geometry_.size; at += geometry_.eraseSize) {
    loff_t block = static_cast<loff_t>(at);
    if (::ioctl(fd_, MEMGETBADBLOCK, &block) > 0) {
      errno = EIO;
      return false;
    }
  }
  const std::vector<char> erased(plain_ ? kPlainBlock : 0, '\xFF');
  for (std::size_t at = 0; at < geometry_.size; at += geometry_.eraseSize) {
    if (plain_) {
      const std::size_t count = std::min(erased.size(), geometry_.size - at);
      if (::pwrite(fd_, erased.data(), count, static_cast<off_t>(at)) !=
          static_cast<ssize_t>(count))
        return false;
      continue;
    }
    erase_info_user block{static_cast<__u32>(at), static_cast<__u32>(geometry_.eraseSize)};
    // A chip that can't be locked refuses to be unlocked; erasing it works all the same.
    if (::ioctl(fd_, MEMUNLOCK, &block) != 0 && errno != EOPNOTSUPP && errno != ENOTTY)
      return false;
    if (::ioctl(fd_, MEMERASE, &block) != 0) return false;
  }
  return true;
}

bool FlashPartition::write(const void* data, std::size_t count) {
  return WriteAll(fd_, data, count);
}
