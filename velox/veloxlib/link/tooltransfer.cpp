// A file travels as a stream: its length and check value together (4 bytes), its bytes, a
// check value. The stream is cut into numbered blocks, one for each request and reply.
//
// One transfer runs at a time, over all programs of the gateway, and belongs to the client
// that began it. A file is written beside its place and takes it only when all of it has
// come and its check value is right, so a transfer that breaks off changes nothing.
#include "link/tooltransfer.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/xtime.h"
#include "link/flash.h"
#include "link/upgrade.h"

namespace {

constexpr DWORD kImageMagic = 0x27051956;
constexpr std::size_t kImageHeader = 64;
constexpr std::size_t kImageSizeAt = 12;
constexpr std::size_t kCheckPiece16 = 51200;  // pieces in which a written file is checked
constexpr std::size_t kCheckPiece32 = 2048;
constexpr std::size_t kLengthField = 4;
constexpr int kTcpHolder = kUdpSessions;  // lastIdx of the TCP client

struct Kind {
  WORD write;
  WORD read;
  bool typed;              // a file type stands before the block number
  std::size_t check;       // bytes of the check value: CRC-16 or CRC-32
  std::size_t writeBlock;  // stream bytes in a block
  std::size_t readBlock;
  bool image;
};
constexpr Kind kKinds[] = {
    {0x0222, 0x0221, false, 2, 512, 512, false},    // configuration archive
    {0x0223, 0x0224, false, 2, 512, 512, true},     // kernel image
    {0x0A27, 0x0A28, false, 4, 2046, 2048, false},  // raw configuration
    {0x0227, 0x0228, false, 4, 2046, 2048, false},  // program
    {0x0229, 0x0230, true, 4, 2045, 2048, false},   // program or a library, by type
};

struct Files {
  std::string source;  // what is read back
  std::string target;  // what a write replaces
  std::string record;  // gets the check value of an uploaded program
};

Files FilesOf(const Kind& kind, int type) {
  const auto program = [](const char* path, const char* record) {
    return Files{FilePath(path), FilePath(path) + ".update", FilePath(record)};
  };
  switch (kind.write) {
    case 0x0222:
      return {FilePath(paths::kArchive), FilePath(paths::kArchive), {}};
    case 0x0223:
      return {FilePath(paths::kFlashBlock), FilePath(paths::kFlashDevice), {}};
    case 0x0A27:
      return {FilePath(paths::kRawConfig), FilePath(paths::kRawConfig), {}};
    case 0x0227:
      return program(paths::kProgram, paths::kProgramRecord);
    default:
      break;
  }
  switch (type) {
    case 0:
      return program(paths::kProgram, paths::kProgramRecord);
    case 1:
      return program(paths::kProgramLibrary, paths::kProgramLibraryRecord);
    case 2:
      return program(paths::kCommClientLibrary, paths::kCommClientLibraryRecord);
    case 3:
      return program(paths::kServerLibrary, paths::kServerLibraryRecord);
    default:
      return program(paths::kProgram, paths::kProgramRecordTyped);
  }
}

DWORD Check(const Kind& kind, const void* data, std::size_t len, DWORD last) {
  return kind.check == 2 ? MakeLargeFileCRC16(data, len, static_cast<WORD>(last))
                         : MakeLargeFileCRC32(data, len, last);
}

bool ReadAt(int fd, std::size_t offset, void* to, std::size_t count) {
  return ::lseek(fd, static_cast<off_t>(offset), SEEK_SET) >= 0 &&
         __read(fd, to, count) == static_cast<ssize_t>(count);
}

void SyncFolder(const std::string& file) {
  const int fd = ::open(std::filesystem::path(file).parent_path().c_str(), O_RDONLY | O_CLOEXEC);
  if (fd < 0) return;
  ::fsync(fd);
  ::close(fd);
}

struct Holder {
  int typeflag;
  DWORD address;
  bool operator==(const Holder&) const = default;
};

struct Transfer {
  const Kind* kind = nullptr;  // null: none is running
  bool writing = false;
  int type = 0;
  Holder holder{};
  Files files;
  int fd = -1;
  double started = 0;
  // Writing.
  std::string part;          // the new file until it is complete
  std::size_t declared = 0;  // bytes that the stream has after its length field
  std::size_t received = 0;
  std::size_t nextBlock = 0;
  std::size_t lastBlock = 0;
  // Reading: the file's length, and the check value up to a block's first byte, kept for
  // the last block too, which is asked again when its reply was lost.
  std::size_t length = 0;
  struct {
    std::size_t block = 0;
    DWORD value = 0;
  } check, checkBefore;
};
Transfer transfer;

void Forget() {
  if (transfer.fd >= 0) ::close(transfer.fd);
  if (!transfer.part.empty()) ::unlink(transfer.part.c_str());
  transfer = {};
}

void End() {
  Forget();
  lastIdx = -1;
  clear_shm_update_flag();
}

Holder HolderOf(const ToolRequest& r) { return {r.client.typeflag, ToolSession(r.client).CommIp}; }

bool IsHolder(const ToolRequest& r) { return lastIdx >= 0 && transfer.holder == HolderOf(r); }

void StampStep() { get_system_run_time(&downloadTime); }

// Takes the lock for a new transfer; who holds it already starts over.
bool Begin(const Kind& kind, const ToolRequest& r, bool writing, int type) {
  if (!IsHolder(r) && check_set_shm_update_flag() != 0) {
    VLOG("There are other upgrade is ongoing...\n");
    return false;
  }
  FreeTransferBuffers = Forget;
  Forget();
  transfer.kind = &kind;
  transfer.writing = writing;
  transfer.type = type;
  transfer.holder = HolderOf(r);
  transfer.files = FilesOf(kind, type);
  transfer.started = TimeEx2();
  lastIdx = r.client.typeflag == 1 ? kTcpHolder : r.client.idx;
  StampStep();
  return true;
}

// --- writing ----------------------------------------------------------------------------

bool BeginWrite(const ToolRequest& r, const Kind& kind, int type, ByteReader& in) {
  if (!Begin(kind, r, true, type)) return false;
  Transfer& t = transfer;
  t.declared = in.u32be();
  if (!in.ok() || t.declared <= kind.check) return false;
  const std::size_t stream = t.declared + kLengthField + (kind.typed ? 1 : 0);
  t.lastBlock = (stream + kind.writeBlock - 1) / kind.writeBlock - 1;
  if (t.lastBlock == 0) {
    VLOG("the file is too small\n");
    return false;
  }
  if (t.lastBlock > 0xFFFF) {
    VLOG("the file is too large: %zu bytes\n", t.declared);
    return false;
  }
  if (kind.image && ByteReader(in).u32be() != kImageMagic) {
    VLOG("the uImage.bin's magic number is not matching\n");
    return false;
  }
  t.part = kind.image ? FilePath(paths::kImageTemp) : t.files.target + ".tmp";
  ::unlink(t.part.c_str());
  t.fd = __open(t.part.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC);
  if (t.fd < 0) {
    VLOG("failed to create %s(errno:%d)!\n", t.part.c_str(), errno);
    return false;
  }
  VLOG("write %s begin, length: %zu, TotalBlk: %zu, start time: %lf's\n", t.files.target.c_str(),
       t.declared, t.lastBlock, t.started);
  return true;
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

bool WriteImage(std::size_t length) {
  VLOG("begin to write uImage to flash, please wait...\n");
  FlashPartition flash(transfer.files.target);
  if (!flash.ok()) {
    VLOG("failed to open %s(errno:%d)!\n", transfer.files.target.c_str(), errno);
    return false;
  }
  if (length > flash.geometry().size) {
    VLOG("the length of the image file(%zu) excceeds the size of partition(%zu)!\n", length,
         flash.geometry().size);
    return false;
  }
  std::vector<BYTE> piece(flash.geometry().eraseSize);
  if (!flash.eraseAll()) return false;
  for (std::size_t at = 0; at < length; at += piece.size()) {
    const std::size_t count = std::min(piece.size(), length - at);
    if (!ReadAt(transfer.fd, at, piece.data(), count) || !flash.write(piece.data(), count))
      return false;
  }
  return true;
}

// All blocks are here: the file is checked as it stands on the disk, and takes its place.
bool Complete() {
  Transfer& t = transfer;
  const Kind& kind = *t.kind;
  const std::size_t length = t.declared - kind.check;
  if (t.received < t.declared) {
    VLOG("%s: %zu bytes came instead of %zu\n", t.files.target.c_str(), t.received, t.declared);
    return false;
  }
  BYTE last[4];
  if (!ReadAt(t.fd, t.received - kind.check, last, kind.check)) return false;
  const DWORD wanted = static_cast<DWORD>(ByteReader(last, kind.check).number(kind.check, true));
  std::vector<BYTE> piece(kind.check == 2 ? kCheckPiece16 : kCheckPiece32);
  DWORD value = 0;
  for (std::size_t at = 0; at < length; at += piece.size()) {
    const std::size_t count = std::min(piece.size(), length - at);
    if (!ReadAt(t.fd, at, piece.data(), count)) return false;
    value = Check(kind, piece.data(), count, value);
  }
  if (value != wanted) {
    if (kind.check == 2)
      VLOG("count CRC16=%02X, check CRC16=%02X error!\n", value, wanted);
    else
      VLOG("count CRC32=%04X, check CRC32=%04X error\n", value, wanted);
    return false;
  }
  if (kind.image) return WriteImage(length);

  if (::ftruncate(t.fd, static_cast<off_t>(length)) != 0 || ::fsync(t.fd) != 0) return false;
  const std::string recordPart = t.files.record + ".tmp";
  if (!t.files.record.empty() && !WriteRecord(recordPart, value)) {
    VLOG("failed to create %s file(errno:%d)!\n", t.files.record.c_str(), errno);
    return false;
  }
  if (::rename(t.part.c_str(), t.files.target.c_str()) != 0) {
    VLOG("failed to replace %s(errno:%d)!\n", t.files.target.c_str(), errno);
    if (!t.files.record.empty()) ::unlink(recordPart.c_str());
    return false;
  }
  t.part.clear();
  if (!t.files.record.empty() && ::rename(recordPart.c_str(), t.files.record.c_str()) != 0)
    return false;
  SyncFolder(t.files.target);
  return true;
}

bool WriteBlock(const ToolRequest& r, const Kind& kind, int type, std::size_t block,
                ByteReader& in) {
  if (block == 0) {
    if (!BeginWrite(r, kind, type, in)) return false;
  } else if (transfer.kind != &kind || !transfer.writing || !IsHolder(r) || type != transfer.type ||
             block != transfer.nextBlock) {
    VLOG("lastblk=%zu .expect blk %zu but got %zu.out of orders\n", transfer.lastBlock,
         transfer.nextBlock, block);
    return false;
  }
  StampStep();
  Transfer& t = transfer;
  const std::span<const BYTE> bytes = in.bytes(in.left());
  if (__write(t.fd, bytes.data(), bytes.size()) != static_cast<ssize_t>(bytes.size())) {
    VLOG("failed to write %s(errno:%d)!\n", t.part.c_str(), errno);
    return false;
  }
  t.received += bytes.size();
  if (block < t.lastBlock) {
    t.nextBlock = block + 1;
    const BYTE accepted[3] = {static_cast<BYTE>(block >> 8), static_cast<BYTE>(block), 1};
    Reply(r, accepted);
    return true;
  }
  if (!Complete()) return false;
  const double now = TimeEx2();
  VLOG("write %s finished, finish time: %lf's, duration: %lf's\n", t.files.target.c_str(), now,
       now - t.started);
  End();
  const BYTE done[3] = {0xFF, 0xFF, 1};
  Reply(r, done);
  return true;
}

// --- reading ----------------------------------------------------------------------------

bool BeginRead(const ToolRequest& r, const Kind& kind, int type) {
  if (!Begin(kind, r, false, type)) return false;
  Transfer& t = transfer;
  struct stat status {};
  t.fd = __open(t.files.source.c_str(), O_RDONLY | O_CLOEXEC);
  if (t.fd < 0 || ::fstat(t.fd, &status) != 0) {
    VLOG("failed to read %s(errno:%d)!\n", t.files.source.c_str(), errno);
    return false;
  }
  t.length = static_cast<std::size_t>(status.st_size);
  if (kind.image) {
    BYTE header[kImageHeader];
    if (!ReadAt(t.fd, 0, header, sizeof header)) {
      VLOG("read uImage.bin Magic Number failed(errno:%d)\n", errno);
      return false;
    }
    ByteReader in(header, sizeof header);
    if (in.u32be() != kImageMagic) {
      VLOG("the uImage.bin's Magic Number is not matching\n");
      return false;
    }
    in.skip(kImageSizeAt - in.pos());
    t.length = std::size_t{in.u32be()} + kImageHeader;
  }
  VLOG("read %s begin, start time: %lf's, length: %zu\n", t.files.source.c_str(), t.started,
       t.length);
  return true;
}

bool ReadBlock(const ToolRequest& r, const Kind& kind, int type, std::size_t block,
               std::span<const BYTE> number) {
  if (block == 0) {
    if (!BeginRead(r, kind, type)) return false;
  } else if (transfer.kind != &kind || transfer.writing || !IsHolder(r) || type != transfer.type) {
    return false;
  }
  StampStep();
  Transfer& t = transfer;
  // The typed form carries one zero byte more than the file, under the check value.
  const std::size_t content = t.length + (kind.typed ? 1 : 0);
  const std::size_t stream = kLengthField + content + kind.check;
  const std::size_t begin = block * kind.readBlock;
  if (begin >= stream) return false;
  const std::size_t end = std::min(begin + kind.readBlock, stream);

  std::vector<BYTE> reply(number.size() + end - begin + kind.check);
  ByteWriter out(reply);
  out.bytes(number);
  if (block == 0) out.u32be(static_cast<DWORD>(t.length + (kind.image ? 0 : kind.check)));
  const std::size_t from = block == 0 ? 0 : begin - kLengthField;
  const std::size_t to = std::min(end - kLengthField, content);
  DWORD value = block == t.checkBefore.block ? t.checkBefore.value : t.check.value;
  t.checkBefore = {block, value};
  if (from < to) {
    std::vector<BYTE> bytes(to - from);
    if (!ReadAt(t.fd, from, bytes.data(), std::min(to, t.length) - from)) return false;
    value = Check(kind, bytes.data(), bytes.size(), value);
    out.bytes(bytes);
  }
  t.check = {block + 1, value};
  // The check value may begin in one block and end in the next.
  if (end - kLengthField > content) {
    BYTE check[4];
    ByteWriter(check, kind.check).number(value, kind.check, true);
    const std::size_t first = std::max(from, content) - content;
    out.bytes(check + first, end - kLengthField - content - first);
  }
  Reply(r, std::span(reply).first(out.size()));
  if (end == stream) End();
  return true;
}

}  // namespace

void TransferBlock(const ToolRequest& r) {
  const Kind* kind = std::find_if(std::begin(kKinds), std::end(kKinds), [&r](const Kind& k) {
    return k.write == r.command || k.read == r.command;
  });
  if (kind == std::end(kKinds)) return;
  const bool writing = kind->write == r.command;
  ByteReader in(r.data);
  const int type = kind->typed ? in.u8() : 0;
  const std::span<const BYTE> number = in.bytes(2);
  const std::size_t block = number.empty() ? 0 : std::size_t{number[0]} << 8 | number[1];
  const bool done = !number.empty() && (writing ? WriteBlock(r, *kind, type, block, in)
                                                : ReadBlock(r, *kind, type, block, number));
  if (done) return;
  // Only the transfer's own client can end it by a bad step.
  if (IsHolder(r)) End();
  const BYTE refused[3] = {0xFF, 0xFF, 0};
  if (writing) Refuse(r, refused);
}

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

int __open(const char* path, int flags) {
  for (;;) {
    // Programs that the tool uploads may be replaced by their owner only.
    const int fd = ::open(path, flags, 0644);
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
