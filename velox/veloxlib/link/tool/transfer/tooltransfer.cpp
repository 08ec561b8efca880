// A file travels as a stream: its length and check value together (4 bytes), its bytes, a
// check value. The stream is cut into numbered blocks, one for each request and reply.
//
// One transfer runs at a time, over all programs of the gateway, and belongs to the client
// that began it. A file is written beside its place and takes it only when all of it has
// come and its check value is right, so a transfer that breaks off changes nothing.
#include "link/tool/transfer/tooltransfer.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <future>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "link/tool/transfer/tooluploads.h"
#include "link/tool/transfer/upgrade.h"

namespace {

constexpr DWORD kImageMagic = 0x27051956;
constexpr std::size_t kImageHeader = 64;
constexpr std::size_t kImageSizeAt = 12;
constexpr std::size_t kLengthField = 4;
constexpr int kTcpHolder = kUdpSessions;  // lastIdx of the TCP client
constexpr BYTE kDone[] = {0xFF, 0xFF, 1};
constexpr BYTE kRefused[] = {0xFF, 0xFF, 0};

struct Kind {
  const char* name;
  WORD write;
  WORD read;
  bool typed;              // a file type stands before the block number
  std::size_t check;       // bytes of the check value: CRC-16 or CRC-32
  std::size_t writeBlock;  // stream bytes in a block
  std::size_t readBlock;
  bool image;
};
constexpr Kind kKinds[] = {
    {"config file", 0x0222, 0x0221, false, 2, 512, 512, false},
    {"uImage.bin", 0x0223, 0x0224, false, 2, 512, 512, true},
    {"vtgateway_cfg_raw.vt", 0x0A27, 0x0A28, false, 4, 2046, 2048, false},
    {"velox", 0x0227, 0x0228, false, 4, 2046, 2048, false},
    {"velox or library", 0x0229, 0x0230, true, 4, 2045, 2048, false},  // which one: by its type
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
  ToolClient client;
  BYTE port = 0;
  double started = 0;
  // Writing.
  Upload upload;
  std::size_t nextBlock = 0;
  std::size_t lastBlock = 0;
  // Reading: the file and its length, and the check value of what has left.
  int source = -1;
  std::size_t length = 0;
  DWORD check = 0;
};
Transfer transfer;

// The upload that is taking its place; what went wrong with it, once it is ready.
std::future<std::string> installing;

// The last answer, given again when the tool repeats its request: over UDP it may be lost.
struct {
  Holder holder{};
  WORD command = 0;
  int type = 0;
  std::size_t block = 0;
  std::vector<BYTE> reply;  // empty while an upload takes its place
} answered;

void Forget() {
  // A flash that is half written wouldn't start again.
  if (installing.valid()) installing.wait();
  installing = {};
  if (transfer.source >= 0) ::close(transfer.source);
  if (transfer.upload.fd >= 0) ::close(transfer.upload.fd);
  if (!transfer.upload.part.empty()) ::unlink(transfer.upload.part.c_str());
  transfer = {};
}

void End() {
  Forget();
  lastIdx = -1;
  clear_shm_update_flag();
}

Holder HolderOf(ToolClient client) { return {client.typeflag, ToolSession(client).CommIp}; }

bool IsHolder(const ToolRequest& r) {
  return lastIdx >= 0 && transfer.holder == HolderOf(r.client);
}

void Answer(const ToolRequest& r, std::size_t block, std::span<const BYTE> reply) {
  answered = {transfer.holder, r.command, transfer.type, block, {reply.begin(), reply.end()}};
  Reply(r, reply);
}

bool IsRepeated(const ToolRequest& r, int type, std::size_t block) {
  return block != 0 && answered.command == r.command && answered.type == type &&
         answered.block == block && answered.holder == HolderOf(r.client);
}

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
  transfer.holder = HolderOf(r.client);
  transfer.client = r.client;
  transfer.port = r.port;
  transfer.started = TimeEx2();
  lastIdx = r.client.typeflag == 1 ? kTcpHolder : r.client.idx;
  StampStep();
  return true;
}

// --- writing ----------------------------------------------------------------------------

bool BeginWrite(const ToolRequest& r, const Kind& kind, int type, ByteReader& in) {
  if (!Begin(kind, r, true, type)) return false;
  Transfer& t = transfer;
  const std::size_t declared = in.u32be();
  if (!in.ok() || declared <= kind.check) return false;
  const std::size_t stream = declared + kLengthField + (kind.typed ? 1 : 0);
  t.lastBlock = (stream + kind.writeBlock - 1) / kind.writeBlock - 1;
  if (t.lastBlock == 0) {
    VLOG("the file is too small\n");
    return false;
  }
  if (t.lastBlock > 0xFFFF) {
    VLOG("the file is too large: %zu bytes\n", declared);
    return false;
  }
  if (kind.image && ByteReader(in).u32be() != kImageMagic) {
    VLOG("the uImage.bin's magic number is not matching\n");
    return false;
  }
  const Files files = FilesOf(kind, type);
  t.upload = {.part = kind.image ? FilePath(paths::kImageTemp) : files.target + ".tmp",
              .target = files.target,
              .record = files.record,
              .image = kind.image,
              .check = kind.check,
              .declared = declared};
  ::unlink(t.upload.part.c_str());
  // A site has brokers' passwords and private keys in it.
  const mode_t mode = kind.write == 0x0222 ? 0600 : 0644;
  t.upload.fd = __open(t.upload.part.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode);
  if (t.upload.fd < 0) {
    VLOG("failed to create %s(errno:%d)!\n", t.upload.part.c_str(), errno);
    return false;
  }
  VLOG("write %s begin, %s's length: %zu, TotalBlk: %zu, start time: %lf's\n", kind.name, kind.name,
       declared, t.lastBlock, t.started);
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
  t.upload.received += bytes.size();
  if (t.upload.received > t.upload.declared + kind.writeBlock) {
    VLOG("%s: more than the %zu bytes that were announced\n", kind.name, t.upload.declared);
    return false;
  }
  if (__write(t.upload.fd, bytes.data(), bytes.size()) != static_cast<ssize_t>(bytes.size())) {
    VLOG("failed to write %s(errno:%d)!\n", t.upload.part.c_str(), errno);
    return false;
  }
  t.nextBlock = block + 1;
  if (block == t.lastBlock) {
    installing = std::async(InstallUpload, t.upload);
    Answer(r, block, {});
    return true;
  }
  const BYTE accepted[3] = {static_cast<BYTE>(block >> 8), static_cast<BYTE>(block), 1};
  Answer(r, block, accepted);
  return true;
}

// --- reading ----------------------------------------------------------------------------

bool BeginRead(const ToolRequest& r, const Kind& kind, int type) {
  if (!Begin(kind, r, false, type)) return false;
  Transfer& t = transfer;
  struct stat status {};
  const std::string path = FilesOf(kind, type).source;
  t.source = __open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (t.source < 0 || ::fstat(t.source, &status) != 0) {
    VLOG("failed to read %s(errno:%d)!\n", path.c_str(), errno);
    return false;
  }
  t.length = static_cast<std::size_t>(status.st_size);
  if (kind.image) {
    BYTE header[kImageHeader];
    if (!ReadAt(t.source, 0, header, sizeof header)) {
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
  const std::string name = std::filesystem::path(path).filename();
  VLOG("read %s begin, start time: %lf's, %s's length: %zu\n", name.c_str(), t.started,
       name.c_str(), t.length);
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
  if (from < to) {
    std::vector<BYTE> bytes(to - from);
    if (!ReadAt(t.source, from, bytes.data(), std::min(to, t.length) - from)) return false;
    t.check = TransferCheck(kind.check, bytes.data(), bytes.size(), t.check);
    out.bytes(bytes);
  }
  // The check value may begin in one block and end in the next.
  if (end - kLengthField > content) {
    BYTE check[4];
    ByteWriter(check, kind.check).number(t.check, kind.check, true);
    const std::size_t first = std::max(from, content) - content;
    out.bytes(check + first, end - kLengthField - content - first);
  }
  Answer(r, block, std::span(reply).first(out.size()));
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
  if (IsRepeated(r, type, block)) {
    Reply(r, answered.reply);
    return;
  }
  if (installing.valid() && IsHolder(r)) return;  // it is answered first
  const bool done = !number.empty() && (writing ? WriteBlock(r, *kind, type, block, in)
                                                : ReadBlock(r, *kind, type, block, number));
  if (done) return;
  // Only the transfer's own client can end it by a bad step.
  if (IsHolder(r)) {
    End();
    answered = {};
  }
  if (writing) Refuse(r, kRefused);
}

void FinishUpload() {
  if (!installing.valid()) return;
  const Transfer& t = transfer;
  const bool isThere = HolderOf(t.client) == t.holder;
  if (installing.wait_for(std::chrono::seconds(0)) == std::future_status::timeout) {
    // The tool waits in silence, which isn't held against it.
    if (isThere) ToolSession(t.client).dlocktime = TimeEx2();
    return;
  }
  const std::string fault = installing.get();
  if (fault.empty())
    VLOG("write %s finished, finish time: %lf's, duration: %lf's\n", t.kind->name, TimeOfDay(),
         TimeEx2() - t.started);
  else
    VLOG("write %s: %s\n", t.kind->name, fault.c_str());
  const ToolRequest request{t.port, t.kind->write, {}, t.client};
  End();
  if (fault.empty())
    answered.reply.assign(std::begin(kDone), std::end(kDone));
  else
    answered = {};
  if (!isThere) return;
  if (fault.empty())
    Reply(request, kDone);
  else
    Refuse(request, kRefused);
}
