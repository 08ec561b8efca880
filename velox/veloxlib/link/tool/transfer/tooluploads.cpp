#include "link/tool/transfer/tooluploads.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <filesystem>
#include <vector>

#include "base/bytes.h"
#include "base/log.h"
#include "link/tool/transfer/flash.h"
#include "link/tool/transfer/tooltransfer.h"

namespace {

constexpr std::size_t kCheckPiece16 = 51200;  // pieces in which a written file is checked
constexpr std::size_t kCheckPiece32 = 2048;

__attribute__((format(printf, 1, 2))) std::string Fault(const char* format, ...) {
  char text[512];
  va_list args;
  va_start(args, format);
  std::vsnprintf(text, sizeof text, format, args);
  va_end(args);
  return text;
}

std::string CheckSum(const Upload& u, DWORD& value) {
  if (u.received < u.declared)
    return Fault("%zu bytes came instead of %zu", u.received, u.declared);
  const std::size_t length = u.declared - u.check;
  BYTE last[4];
  if (!ReadAt(u.fd, u.received - u.check, last, u.check)) return Fault("can't be read(%d)", errno);
  const DWORD wanted = static_cast<DWORD>(ByteReader(last, u.check).number(u.check, true));
  std::vector<BYTE> piece(u.check == 2 ? kCheckPiece16 : kCheckPiece32);
  value = 0;
  for (std::size_t at = 0; at < length; at += piece.size()) {
    const std::size_t count = std::min(piece.size(), length - at);
    if (!ReadAt(u.fd, at, piece.data(), count)) return Fault("can't be read(%d)", errno);
    value = TransferCheck(u.check, piece.data(), count, value);
  }
  if (value == wanted) return {};
  return u.check == 2 ? Fault("count CRC16=%02X, check CRC16=%02X error!", value, wanted)
                      : Fault("count CRC32=%04X, check CRC32=%04X error", value, wanted);
}

std::string WriteImage(const Upload& u) {
  ConsolePrint("begin to write uImage to flash, please wait...\n");
  FlashPartition flash(u.target);
  if (!flash.ok()) return Fault("failed to open %s(errno:%d)!", u.target.c_str(), errno);
  const auto [size, eraseSize] = flash.geometry();
  const std::size_t length = u.declared - u.check;
  if (length > size)
    return Fault("the length of the image file(%zu) excceeds the size of partition(%zu)!", length,
                 size);
  if (!flash.eraseAll()) return Fault("failed to erase %s(errno:%d)!", u.target.c_str(), errno);
  for (std::size_t at = 0; at < length; at += eraseSize) {
    // A chip may take whole pages only: what lies behind the image stays erased.
    std::vector<BYTE> piece(std::min(eraseSize, size - at), 0xFF);
    if (!ReadAt(u.fd, at, piece.data(), std::min(piece.size(), length - at)) ||
        !flash.write(piece.data(), piece.size()))
      return Fault("failed to write %s(errno:%d)!", u.target.c_str(), errno);
  }
  return {};
}

// Writes the record of an uploaded program; it takes its place right after the program.
bool WriteRecord(const std::string& part, DWORD value) {
  char text[32];
  const int len = std::snprintf(text, sizeof text, "crc32 0x%08X", value);
  ::unlink(part.c_str());
  const int fd = __open(part.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC);
  if (fd < 0) return false;
  const bool ok = __write(fd, text, static_cast<std::size_t>(len)) == len && ::fsync(fd) == 0;
  ::close(fd);
  if (!ok) ::unlink(part.c_str());
  return ok;
}

// Other programs of the gateway may write the file that is replaced, and shall go on to.
void KeepAccess(const Upload& u) {
  struct stat old {};
  if (!u.record.empty() || ::stat(u.target.c_str(), &old) != 0) return;
  if (::fchown(u.fd, old.st_uid, old.st_gid) == 0) ::fchmod(u.fd, old.st_mode & 0777);
}

void SyncFolder(const std::string& file) {
  const int fd = ::open(std::filesystem::path(file).parent_path().c_str(), O_RDONLY | O_CLOEXEC);
  if (fd < 0) return;
  ::fsync(fd);
  ::close(fd);
}

std::string ReplaceFile(const Upload& u, DWORD value) {
  KeepAccess(u);
  if (::ftruncate(u.fd, static_cast<off_t>(u.declared - u.check)) != 0 || ::fsync(u.fd) != 0)
    return Fault("failed to write %s(errno:%d)!", u.part.c_str(), errno);
  const std::string recordPart = u.record + ".tmp";
  if (!u.record.empty() && !WriteRecord(recordPart, value))
    return Fault("failed to create %s file(errno:%d)!", u.record.c_str(), errno);
  if (::rename(u.part.c_str(), u.target.c_str()) != 0) {
    const int error = errno;
    if (!u.record.empty()) ::unlink(recordPart.c_str());
    return Fault("failed to replace %s(errno:%d)!", u.target.c_str(), error);
  }
  if (!u.record.empty() && ::rename(recordPart.c_str(), u.record.c_str()) != 0)
    return Fault("failed to replace %s(errno:%d)!", u.record.c_str(), errno);
  SyncFolder(u.target);
  return {};
}

}  // namespace

std::string InstallUpload(const Upload& upload) {
  DWORD value = 0;
  const std::string fault = CheckSum(upload, value);
  if (!fault.empty()) return fault;
  return upload.image ? WriteImage(upload) : ReplaceFile(upload, value);
}
