#include "device/localio.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text/text.h"
#include "base/time/xtime.h"

namespace {
struct FolderCloser {
  void operator()(DIR* folder) const { closedir(folder); }
};
using Folder = std::unique_ptr<DIR, FolderCloser>;

std::string NumberedPath(const char* pattern, int n) {
  char path[64];
  std::snprintf(path, sizeof path, pattern, n);
  return FilePath(path);
}

// The first bytes of a small file as text; false after a console line.
bool ReadSmall(const std::string& path, char* text, std::size_t room) {
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) {
    DebugPrint("open file failed! ");
    return false;
  }
  const ssize_t length = read(file, text, room - 1);
  close(file);
  if (length <= 0) {
    DebugPrint("read file failed! ");
    return false;
  }
  text[length] = 0;
  return true;
}

int ReadCount(const char* path, int* n) {
  char text[20];
  *n = 0;
  if (!ReadSmall(FilePath(path), text, sizeof text)) return -1;
  *n = std::atoi(text);
  return 0;
}

int ReadChannel(const char* pattern, int n, int* status) {
  char text[2];
  *status = 0;
  if (!ReadSmall(NumberedPath(pattern, n), text, sizeof text)) return -1;
  *status = text[0] == '1';
  return 0;
}

std::string TimeText(const DAY_TIME& t, char between) {
  char text[64];
  std::snprintf(text, sizeof text, "%04d-%02d-%02d%c%02d:%02d:%02d.%03d", t.Year, t.Month, t.Day,
                between, t.Hour, t.Min, t.Sec, t.mSec);
  return text;
}

constexpr std::string_view kPacketLogPrefix = "cpsbsmzzjpacketdata";

// Each new entry may remove one log: the oldest, when there are more than three. Other
// files of the folder belong to others. The dates in the names sort by age. False when the
// folder can't be listed: then the logs must not grow either.
bool RemoveOldPacketLog(const std::string& folder, const std::string& today) {
  const Folder entries(opendir(folder.c_str()));
  if (!entries) {
    ConsolePrint("opendir[%s] error: %m\n", folder.c_str());
    return false;
  }
  int count = 0;
  std::string oldest;
  while (const dirent* entry = readdir(entries.get())) {
    const std::string_view name = entry->d_name;
    if (!name.starts_with(kPacketLogPrefix) || !name.ends_with(".txt")) continue;
    ++count;
    if (name != today && (oldest.empty() || name < oldest)) oldest = name;
  }
  if (count <= 3 || oldest.empty()) return true;
  const std::string path = folder + "/" + oldest;
  if (unlink(path.c_str()) != 0)
    ConsolePrint("dov cpsb remove history file  %s failed\n", path.c_str());
  return true;
}

std::string AsUtf8(const char* text) {
  if (text == nullptr) return {};
  if (isStrUtf8(text)) return text;
  std::vector<char> converted(3 * std::strlen(text) + 4);
  GB2UTF_8(text, converted.data(), static_cast<int>(converted.size()));
  return converted.data();
}

// The rest of the line behind a key; the next search starts there. A key that is missing
// or whose line is cut off gives an empty text.
std::string_view TakeLine(std::string_view& text, std::string_view key) {
  const std::size_t at = text.find(key);
  if (at == text.npos) return {};
  text.remove_prefix(at + key.size());
  const std::size_t end = text.find('\n');
  return end == text.npos ? std::string_view{} : text.substr(0, end);
}

struct GateCounters {
  int exceptions = 0;
  std::string exceptionTime;
  int images = 0;
  std::string imageTime;
};

GateCounters ReadGateCounters(const std::string& path) {
  GateCounters counters;
  const File file(std::fopen(path.c_str(), "re"));
  if (!file) return counters;
  char text[512];
  std::string_view left(text, std::fread(text, 1, sizeof text - 1, file.get()));
  counters.exceptions = std::atoi(std::string(TakeLine(left, "ExceptCnt=")).c_str());
  counters.exceptionTime = TakeLine(left, "ExceptUpdatetime=").substr(0, 63);
  counters.images = std::atoi(std::string(TakeLine(left, "ImageCommCnt=")).c_str());
  counters.imageTime = TakeLine(left, "ImageCommUpdatetime=").substr(0, 63);
  return counters;
}
}  // namespace

int is_file_exist(const char* fname) {
  struct stat info {};
  return stat(fname, &info) == 0;
}

int get_di_num(int* n) { return ReadCount(paths::kLocalInputCount, n); }
int get_do_num(int* n) { return ReadCount(paths::kLocalOutputCount, n); }
int get_di_value(int n, int* status) { return ReadChannel(paths::kLocalInput, n, status); }
int get_do_value(int n, int* status) { return ReadChannel(paths::kLocalOutput, n, status); }

// The file is never empty in between: its reader would take that for "off" and drop the relay.
int exec_do_set(int n, int value) {
  const int file =
      open(NumberedPath(paths::kLocalOutput, n).c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644);
  if (file < 0) {
    DebugPrint("open file failed! ");
    return -1;
  }
  const bool written = write(file, value == 1 ? "1" : "0", 1) == 1 && ftruncate(file, 1) == 0;
  close(file);
  return written ? 1 : -1;
}

int GetComPortNum() {
  int count = 0;
  for (int n = 1; n <= 32; ++n) {
    const int line =
        open(NumberedPath(paths::kSerialDevice, n).c_str(), O_RDWR | O_NOCTTY | O_NONBLOCK);
    if (line < 0) continue;
    close(line);
    ++count;
  }
  return count;
}

void WriteCpsbSmzzjLogDataToFile(int commid, int peercommid, int idirrection, const char* notedata,
                                 const char* databuf, int datalen) {
  const std::string folder = FilePath(paths::kPacketLogFolder);
  DAY_TIME now{};
  if (databuf == nullptr || datalen <= 0 || !is_file_exist(folder.c_str()) || !GetLocalTimeEx(&now))
    return;
  char name[64];
  std::snprintf(name, sizeof name, "%s%04d-%02d-%02d.txt", kPacketLogPrefix.data(), now.Year,
                now.Month, now.Day);
  const File file(std::fopen((folder + "/" + name).c_str(), "ae"));
  if (!file || !RemoveOldPacketLog(folder, name)) return;
  struct stat info {};
  if (fstat(fileno(file.get()), &info) != 0 || info.st_size >= dbglogfilesize) return;
  const int own = commid + 1, peer = peercommid + 1;
  const char* event = idirrection == 0 ? "数据接收" : idirrection == 1 ? "数据发送" : "其它操作";
  std::fprintf(file.get(), "\n\n%s 端口%02d<--映射-->端口%02d 端口%02d%s[%s]\n\n",
               TimeText(now, '_').c_str(), std::max(own, peer), std::min(own, peer), own, event,
               AsUtf8(notedata).c_str());
  std::fwrite(databuf, 1, strnlen(databuf, static_cast<std::size_t>(datalen)), file.get());
  std::fputc('\n', file.get());
}

void WriteCpsbCommDataToFile(BOOL exceptflag, BOOL imagecommflag) {
  const std::string path = FilePath(paths::kGateCounters);
  GateCounters counters = ReadGateCounters(path);
  const DAY_TIME now = LocalNow();
  if (exceptflag) {
    ++counters.exceptions;
    counters.exceptionTime = TimeText(now, ' ');
  }
  if (imagecommflag) {
    ++counters.images;
    counters.imageTime = TimeText(now, ' ');
  }
  const File file(std::fopen(path.c_str(), "we"));
  if (!file) return;
  std::fprintf(file.get(),
               "ExceptCnt=%d\nExceptUpdatetime=%s\nImageCommCnt=%d\nImageCommUpdatetime=%s\n",
               counters.exceptions, counters.exceptionTime.c_str(), counters.images,
               counters.imageTime.c_str());
}
