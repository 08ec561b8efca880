// What the transfers are made of: check values, and files read and written whole.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "link/tool/transfer/tooltransfer.h"

WORD MakeLargeFileCRC16(const void* data, std::size_t len, WORD last) {
  const auto* p = static_cast<const BYTE*>(data);
  WORD crc = last == 0 ? 0xFFFF : last;
  for (std::size_t i = 0; i < len; ++i) {
    crc ^= p[i];
    for (int bit = 0; bit < 8; ++bit)
      crc = static_cast<WORD>((crc >> 1) ^ ((crc & 1) ? 0xA001 : 0));
  }
  return crc;
}

DWORD MakeLargeFileCRC32(const void* data, std::size_t len, DWORD last) {
  static const std::array<DWORD, 256> crc_32_tab = [] {
    std::array<DWORD, 256> table{};
    for (DWORD i = 0; i < 256; ++i) {
      DWORD value = i;
      for (int bit = 0; bit < 8; ++bit) value = (value >> 1) ^ ((value & 1) ? 0xEDB88320 : 0);
      table[i] = value;
    }
    return table;
  }();
  const auto* p = static_cast<const BYTE*>(data);
  for (std::size_t i = 0; i < len; ++i) last = (last >> 8) ^ crc_32_tab[(last ^ p[i]) & 0xFF];
  return last;
}

WORD CountCRC16(const void* data, std::size_t len) { return MakeLargeFileCRC16(data, len, 0); }
DWORD crc32_make(const void* data, std::size_t len) { return MakeLargeFileCRC32(data, len, 0); }

DWORD TransferCheck(std::size_t width, const void* data, std::size_t len, DWORD last) {
  return width == 2 ? MakeLargeFileCRC16(data, len, static_cast<WORD>(last))
                    : MakeLargeFileCRC32(data, len, last);
}

int __open(const char* path, int flags, mode_t mode) {
  for (;;) {
    const int fd = ::open(path, flags, mode);
    if (fd >= 0 || (errno != EAGAIN && errno != EINTR)) return fd;
  }
}

namespace {
template <class Operation>
ssize_t InPieces(std::size_t n, Operation operation) {
  constexpr std::size_t kPiece = 4096;
  std::size_t done = 0;
  while (done < n) {
    const ssize_t moved = operation(done, std::min(kPiece, n - done));
    if (moved < 0 && (errno == EAGAIN || errno == EINTR)) continue;
    if (moved < 0) return -1;
    if (moved == 0) break;
    done += static_cast<std::size_t>(moved);
  }
  return static_cast<ssize_t>(done);
}
}  // namespace

ssize_t __read(int fd, void* buf, std::size_t n) {
  return InPieces(n, [=](std::size_t at, std::size_t count) {
    return ::read(fd, static_cast<char*>(buf) + at, count);
  });
}

ssize_t __write(int fd, const void* buf, std::size_t n) {
  return InPieces(n, [=](std::size_t at, std::size_t count) {
    return ::write(fd, static_cast<const char*>(buf) + at, count);
  });
}

bool ReadAt(int fd, std::size_t offset, void* to, std::size_t count) {
  return ::lseek(fd, static_cast<off_t>(offset), SEEK_SET) >= 0 &&
         __read(fd, to, count) == static_cast<ssize_t>(count);
}
