// The archive file as a whole. All its numbers are 32-bit and big-endian:
//
//   header   members, offset of the first entry
//   entry    bytes behind this head, offset of the content, bytes of the name with its NUL;
//            then the name and the content
//
// Entries follow each other without a gap. There is no magic, version or check sum, so
// the walk over the entries trusts no number before it has checked it.
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text/text.h"
#include "device/archive.h"

namespace {

constexpr int kHeadBytes = 8;
constexpr int kEntryHeadBytes = 12;
constexpr int kMaxPath = 256;

struct FREE {
  void operator()(void* p) const { std::free(p); }
};
using Buffer = std::unique_ptr<BYTE, FREE>;

std::int32_t NumberAt(const BYTE* at) {
  std::int32_t value;
  std::memcpy(&value, at, sizeof value);
  return value;
}
void SetNumberAt(BYTE* at, std::int32_t value) { std::memcpy(at, &value, sizeof value); }

void TurnNumbers(BYTE* at, int numbers) {
  ByteReader numbersOnDisk(at, 4 * static_cast<std::size_t>(numbers));
  for (int i = 0; i < numbers; ++i)
    SetNumberAt(at + 4 * i, static_cast<std::int32_t>(numbersOnDisk.u32be()));
}

// An entry of nothing but zeros ends the list early.
bool IsEndMarker(const BYTE* at) {
  return NumberAt(at) == 0 && NumberAt(at + 4) == 0 && NumberAt(at + 8) == 0;
}

// One entry of a host-order image whose entries have been checked.
struct ENTRY {
  std::string name;
  const BYTE* content = nullptr;
  int contentLen = 0;  // 0 also when the entry's numbers don't fit together
  int bytes = 0;       // up to the next entry
};

ENTRY EntryAt(const BYTE* at) {
  const std::int64_t size = NumberAt(at);
  const std::int64_t offset = NumberAt(at + 4);
  const std::int64_t nameLen = NumberAt(at + 8);
  ENTRY entry;
  entry.bytes = static_cast<int>(kEntryHeadBytes + size);
  if (nameLen <= 0 || nameLen > size) return entry;
  const char* name = reinterpret_cast<const char*>(at + kEntryHeadBytes);
  entry.name.assign(name, ::strnlen(name, static_cast<std::size_t>(nameLen)));
  const std::int64_t len = size - nameLen;
  if (offset >= kEntryHeadBytes && offset + len <= entry.bytes) {
    entry.content = at + offset;
    entry.contentLen = static_cast<int>(len);
  }
  return entry;
}

// An archive's bytes in a zero-filled buffer that has room for a header at least.
Buffer ReadImage(FILE* fp, int* loaded) {
  *loaded = 0;
  const long len = GetFileLen(fp);
  std::rewind(fp);
  BYTE* image = nullptr;
  if (len >= 0 && len <= INT32_MAX)
    image = static_cast<BYTE*>(std::calloc(static_cast<std::size_t>(len) + kHeadBytes, 1));
  if (image == nullptr) {
    ConsolePrint("malloc(%d) Error\n", SaturatedTo<int>(static_cast<double>(len)));
    return nullptr;
  }
  *loaded = static_cast<int>(std::fread(image, 1, static_cast<std::size_t>(len), fp));
  return Buffer(image);
}

// The log hears of it once: every opening of a member finds it again.
void LogDamage(const std::string& what) {
  static std::atomic<bool> told;
  const std::string text = "The configuration archive is damaged: " + what + ".\n";
  ConsolePrint("%s", text.c_str());
  if (!told.exchange(true)) VLOG("%s", text.c_str());
}

// Converts an image to host order and cuts its member list at the first damage, and
// tells of it. False when something was cut.
bool ToHostOrder(BYTE* image, int loaded) {
  if (loaded < kHeadBytes) {
    LogDamage("it has only " + std::to_string(loaded) + " bytes");
    std::memset(image, 0, static_cast<std::size_t>(std::max(loaded, 0)));
    return false;
  }
  TurnNumbers(image, 2);
  const int promised = NumberAt(image);
  std::int64_t at = NumberAt(image + 4);
  int members = 0;
  bool ended = promised == 0;  // all members, or the end marker
  while (members < promised && at >= kHeadBytes && at + kEntryHeadBytes <= loaded) {
    TurnNumbers(image + at, 3);
    const std::int64_t size = NumberAt(image + at);
    ended = IsEndMarker(image + at);
    if (ended || size < 0 || at + kEntryHeadBytes + size > loaded) break;
    at += kEntryHeadBytes + size;
    ended = ++members == promised;
  }
  SetNumberAt(image, members);
  if (!ended)
    LogDamage("only " + std::to_string(members) + " of " + std::to_string(promised) +
              " members can be read");
  return ended;
}

BYTE* ReadArchive(const std::string& path, bool sayMissing) {
  File fp(std::fopen(path.c_str(), "rb"));
  if (fp == nullptr) {
    if (sayMissing) ConsolePrint("1.open %s:fp is NULL\n", path.c_str());
    return nullptr;
  }
  int loaded = 0;
  Buffer image = ReadImage(fp.get(), &loaded);
  if (image) ToHostOrder(image.get(), loaded);
  return image.release();
}

// The tools that pack archives name files as their own system does, with a backslash.
bool JoinPath(const char* folder, const std::string& name, std::string* path) {
  const int len = static_cast<int>(std::strlen(folder) + name.size() + 2);
  if (len > kMaxPath) {
    ConsolePrint("文件名称长度(%d > %d)过长\n", len, kMaxPath);
    return false;
  }
  *path = std::string(folder) + "\\" + name;
  return true;
}

// Names from an archive must not lead out of the folder they are unpacked into.
bool ClimbsOut(const std::string& name) {
  return ("/" + name + "/").find("/../") != std::string::npos;
}

bool WriteEntry(FILE* out, const std::string& name, const std::string& content) {
  const std::size_t nameLen = name.size() + 1;
  if (content.size() > INT32_MAX - nameLen - kEntryHeadBytes) return false;
  BYTE head[kEntryHeadBytes];
  ByteWriter(head, sizeof head)
      .u32be(static_cast<DWORD>(nameLen + content.size()))
      .u32be(static_cast<DWORD>(nameLen + kEntryHeadBytes))
      .u32be(static_cast<DWORD>(nameLen));
  return std::fwrite(head, 1, sizeof head, out) == sizeof head &&
         std::fwrite(name.c_str(), 1, nameLen, out) == nameLen &&
         std::fwrite(content.data(), 1, content.size(), out) == content.size();
}

std::string ReadAll(FILE* fp) {
  std::string content;
  char block[16384];
  for (std::size_t n; (n = std::fread(block, 1, sizeof block, fp)) > 0;) content.append(block, n);
  return content;
}

}  // namespace

long GetFileLen(FILE* fp) { return std::fseek(fp, 0, SEEK_END) == 0 ? std::ftell(fp) : -1; }

int LoadFile(const char* szPath, BYTE** ppContent) {
  if (ppContent == nullptr) return 0;
  *ppContent = nullptr;
  if (szPath == nullptr) {
    DebugPrint("szFileName is NULL.");
    return 0;
  }
  File fp(std::fopen(szPath, "rb"));
  if (fp == nullptr) {
    ConsolePrint("<%s>: open is Error.\n", szPath);
    return 0;
  }
  const long len = GetFileLen(fp.get());
  if (len < 0) {
    ConsolePrint("<%s>: SeekEnd is Error.\n", szPath);
    return 0;
  }
  if (len == 0 || len > INT32_MAX) {
    ConsolePrint("<%s>: Content is Error.\n", szPath);
    return 0;
  }
  std::rewind(fp.get());
  Buffer content(static_cast<BYTE*>(std::malloc(static_cast<std::size_t>(len))));
  if (content == nullptr) return 0;
  const std::size_t got = std::fread(content.get(), 1, static_cast<std::size_t>(len), fp.get());
  if (got != static_cast<std::size_t>(len)) {
    ConsolePrint("<%s>: ReadLen=%d don't equal ContentLen=%d.\n", szPath, static_cast<int>(got),
                 static_cast<int>(len));
    if (std::feof(fp.get()) || got == 0) return 0;
  }
  *ppContent = content.release();
  return static_cast<int>(got);
}

BYTE* FsReadCombinFile(const char* szName) {
  if (szName == nullptr) return nullptr;
  return ReadArchive(FilePath(std::string(paths::kOptFolder) + "/" + szName), true);
}

BYTE* FsReadCombinFileEx(const char* szPath) {
  return szPath ? ReadArchive(szPath, false) : nullptr;
}

BOOL FsNetToHost(BYTE* pImage, int iLoadedLen) {
  if (pImage != nullptr) ToHostOrder(pImage, iLoadedLen);
  return TRUE;
}

int LoadFileInDSFS(const char* szFileName, BYTE** ppContent, const BYTE* pImage) {
  if (ppContent == nullptr) return 0;
  *ppContent = nullptr;
  if (szFileName == nullptr) {
    DebugPrint("szFileName is NULL.");
    return 0;
  }
  if (pImage == nullptr) {
    DebugPrint("FileSystem Addr is NULL.");
    return 0;
  }
  const int members = NumberAt(pImage);
  const BYTE* at = pImage + NumberAt(pImage + 4);
  for (int i = 0; i < members; ++i) {
    const ENTRY entry = EntryAt(at);
    if (CmpString2(entry.name.c_str(), szFileName)) {
      if (entry.contentLen <= 0) return 0;
      const std::size_t len = static_cast<std::size_t>(entry.contentLen);
      *ppContent = static_cast<BYTE*>(std::malloc(len));
      if (*ppContent == nullptr) return 0;
      std::memcpy(*ppContent, entry.content, len);
      return entry.contentLen;
    }
    at += entry.bytes;
  }
  return 0;
}

BOOL FsCombinAllFile(const char* szListFileName, const char* szCombinFile, const char* szFolder) {
  if (szListFileName == nullptr) {
    DebugPrint("szListFileName is NULL.");
    return FALSE;
  }
  if (szCombinFile == nullptr || szFolder == nullptr) return FALSE;
  std::string path;
  if (!JoinPath(szFolder, szListFileName, &path)) return FALSE;
  File list(std::fopen(path.c_str(), "rb"));
  if (list == nullptr) return FALSE;
  File out(std::fopen(szCombinFile, "wb"));
  if (out == nullptr) return FALSE;

  BOOL result = TRUE;
  int members = 0;
  long at = kHeadBytes;
  char line[127];
  while (std::fgets(line, sizeof line, list.get()) != nullptr) {
    line[std::strcspn(line, "\r\n")] = '\0';
    File in;
    if (JoinPath(szFolder, line, &path)) {
      in.reset(std::fopen(path.c_str(), "rb"));
      if (in == nullptr) ConsolePrint("文件<%s>不存在或者打开错误.\n", path.c_str());
    }
    // What falls short is left out; the next entry goes over it.
    if (in && std::fseek(out.get(), at, SEEK_SET) == 0 &&
        WriteEntry(out.get(), line, ReadAll(in.get()))) {
      at = std::ftell(out.get());
      ++members;
    } else {
      result = FALSE;
    }
  }
  BYTE head[kHeadBytes];
  ByteWriter(head, sizeof head).u32be(static_cast<DWORD>(members)).u32be(kHeadBytes);
  if (std::fseek(out.get(), 0, SEEK_SET) != 0 ||
      std::fwrite(head, 1, sizeof head, out.get()) != sizeof head)
    result = FALSE;
  return std::fclose(out.release()) == 0 ? result : FALSE;
}

BOOL FsSplitAllFile(const char* szCombinFile, const char* szFolder) {
  if (szCombinFile == nullptr) {
    DebugPrint("szCombinFile is NULL.");
    return FALSE;
  }
  File fp(std::fopen(szCombinFile, "rb"));
  if (fp == nullptr || szFolder == nullptr) return FALSE;
  int loaded = 0;
  const Buffer image = ReadImage(fp.get(), &loaded);
  if (image == nullptr) return FALSE;
  const bool whole = ToHostOrder(image.get(), loaded);
  const int members = NumberAt(image.get());
  const BYTE* at = image.get() + NumberAt(image.get() + 4);
  for (int i = 0; i < members; ++i) {
    const ENTRY entry = EntryAt(at);
    std::string path;
    if (!JoinPath(szFolder, entry.name, &path)) return FALSE;
    File out(ClimbsOut(entry.name) ? nullptr : std::fopen(path.c_str(), "wb"));
    if (out == nullptr) {
      ConsolePrint("文件<%s>打开错误.\n", path.c_str());
      return FALSE;
    }
    const std::size_t len = static_cast<std::size_t>(entry.contentLen);
    if (len != 0 && std::fwrite(entry.content, 1, len, out.get()) != len) return FALSE;
    if (std::fclose(out.release()) != 0) return FALSE;
    at += entry.bytes;
  }
  return whole;
}

void DispMemoryData(const void* pData, int iLen, int iBytesPerLine) {
  if (pData == nullptr || iBytesPerLine <= 0) return;
  const BYTE* data = static_cast<const BYTE*>(pData);
  for (int at = 0; at < iLen;) {
    const auto address = reinterpret_cast<std::uintptr_t>(data + at);
    ConsolePrint("0x%08x:", static_cast<unsigned>(address));
    for (const int end = at + std::min(iBytesPerLine, iLen - at); at < end; ++at)
      ConsolePrint("%02x ", data[at]);
    ConsolePrint("\n");
  }
}
