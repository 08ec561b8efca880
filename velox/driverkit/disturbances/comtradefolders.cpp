// Where disturbance records are kept: the gateway's own folder, and the folders from which
// cloud ports take zip copies. Each new record makes room for itself.
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <map>

#include "base/bytes.h"
#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/disturbances/comtrade.h"
#include "miniziplib/createzipfile.h"
#include "point/settings/settingsfiles.h"
#include "records/state.h"

namespace kit::comtrade {
namespace {

namespace fs = std::filesystem;

// `label` is what the log says in front of the path.
bool Make(const char* who, const char* label, const std::string& path, mode_t mode = 0777) {
  std::error_code failure;
  if (fs::is_directory(path, failure)) return true;
  if (mkdir(path.c_str(), mode) == 0) {
    VLOG("%s: mkdir %s%s succeed.\n", who, label, path.c_str());
    return true;
  }
  const int error = errno;
  VLOG("%s: mkdir %s%s failed, errno:%d(%s)\n", who, label, path.c_str(), error,
       std::strerror(error));
  return false;
}

// The record counts as read, so its copy has to outlast a power cut, too.
bool Synced(const std::string& path) {
  const File file(std::fopen(path.c_str(), "rb"));
  return file && fsync(fileno(file.get())) == 0;
}

void GiveToScada(const std::string& path) {
  passwd entry{};
  passwd* user = nullptr;
  char texts[1024];
  if (getpwnam_r("scada", &entry, texts, sizeof texts, &user) != 0 || user == nullptr) return;
  if (chown(path.c_str(), user->pw_uid, user->pw_gid) != 0) std::perror("chown() error");
}

// Two records of one millisecond both keep their copy.
std::string FreeZipName(const std::string& folder) {
  for (std::int64_t time = TimeMillisconds();; ++time) {
    DAY_TIME now{};
    const bool known = LocalTimeOf(time / 1000, static_cast<int>(time % 1000), &now);
    std::string path =
        Format("%s/FaultRecord@%04d-%02d-%02dT%02d-%02d-%02d-%03d.zip", folder.c_str(), now.Year,
               now.Month, now.Day, now.Hour, now.Min, now.Sec, now.mSec);
    if (!known || access(path.c_str(), F_OK) != 0) return path;
  }
}

// Some names end in the fault's milliseconds, behind a dot of their own.
std::string StemOf(const std::string& name) { return name.substr(0, name.rfind('.')); }

struct StoredFile {
  std::string name;
  std::pair<time_t, long> changed;
  std::uint64_t bytes;
};

std::vector<StoredFile> FilesIn(const std::string& folder, std::string_view key) {
  std::vector<StoredFile> files;
  std::error_code failure;
  for (fs::directory_iterator entry(folder, failure), end; !failure && entry != end;
       entry.increment(failure)) {
    const std::string name = entry->path().filename();
    struct stat file {};
    if (name.find(key) != name.npos && lstat(entry->path().c_str(), &file) == 0 &&
        S_ISREG(file.st_mode))
      files.push_back({name,
                       {file.st_mtim.tv_sec, file.st_mtim.tv_nsec},
                       static_cast<std::uint64_t>(file.st_size)});
  }
  return files;
}

}  // namespace

bool MakeFolder(const char* who, const std::string& path) { return Make(who, "", path); }

bool WriteFile(const char* who, const char* kind, const std::string& path, std::string_view text) {
  long written = 0;
  if (ReplaceFile(path, text, Sync::kYes, 0666, &written)) return true;
  if (written < 0)
    VLOG("%s: fopen %s = %s failure, errstring = %s\n", who, kind, path.c_str(),
         std::strerror(errno));
  else
    VLOG("%s: fwrite %s = %s failure, errstring = %s, iRealLen = %ld, size = %zu\n", who, kind,
         path.c_str(), std::strerror(errno), written, text.size());
  return false;
}

Files Survey(const std::string& folder, std::string_view key) {
  const std::vector<StoredFile> files = FilesIn(folder, key);
  if (files.empty()) return {};
  const auto [oldest, newest] = std::ranges::minmax_element(files, {}, &StoredFile::changed);
  return {static_cast<int>(files.size()), oldest->name, newest->name};
}

std::vector<std::string> RemoveRecord(const std::string& folder, const std::string& name) {
  const std::string stem = folder + "/" + StemOf(name);
  std::vector<std::string> paths{stem + ".cfg", stem + ".dat"};
  // What a power cut has left, or any other file, would be the oldest one for ever.
  if (!name.ends_with(".cfg") && !name.ends_with(".dat")) paths = {folder + "/" + name};
  for (const std::string& path : paths) unlink(path.c_str());
  return paths;
}

// A full disk may have tens of thousands of files to lose, so the folder is read once.
int Prune(const char* who, const std::string& folder, int most) {
  Make(who, "= ", folder);
  std::vector<StoredFile> files = FilesIn(folder, {});
  std::ranges::stable_sort(files, {}, &StoredFile::changed);
  std::map<std::string, std::uint64_t> left;  // by path
  std::uint64_t bytes = 0;
  for (const StoredFile& file : files) bytes += left[folder + "/" + file.name] = file.bytes;
  std::error_code failure;
  const std::uintmax_t disk = fs::space(folder, failure).capacity;
  const std::uint64_t room = failure ? bytes : disk / 10;
  bool many = std::ssize(files) > most;
  for (const StoredFile& file : files) {
    if (!many && (bytes <= room || StemOf(file.name) == StemOf(files.back().name))) break;
    std::vector<std::string> gone{folder + "/" + file.name};
    if (!left.contains(gone[0])) continue;  // it went with its record
    if (folder.find("/NETFILE") != folder.npos)
      unlink(gone[0].c_str());
    else
      gone = RemoveRecord(folder, file.name);
    for (const std::string& path : gone) {
      VLOG("deleted file: %s\n", path.c_str());
      if (const auto removed = left.extract(path)) bytes -= removed.mapped();
    }
    if (access((folder + "/" + file.name).c_str(), F_OK) == 0) break;  // nothing can be removed
    many = false;
  }
  return static_cast<int>(files.size());
}

// The first line's points are forwarded, whichever of a pair is in use.
std::vector<std::string> CloudFolders(int commid, int device) {
  std::vector<std::string> folders;
  commid = SioParam[commid].MasterPort;
  for (int i = 0; i < iValidPortNum; ++i) {
    const int port = ValidPort[i];
    if (!IsVeloxPtr(port) || SioParam[port].m_psVelox->PortType == PORT_COLLECTING ||
        DriverOf(port).Role != ROLE_FILES_CLOUD)
      continue;
    if (const int unit = findMqttPubSubUaOpcProvPortNo(port, commid, device); unit >= 0)
      folders.push_back(
          FilePath(paths::kNetFileFolder) +
          Format("/provport%03d_device%03d/port%03d", port + 1, unit + 1, commid + 1));
  }
  return folders;
}

std::string RecordFolder() { return FilePath(paths::kRecordFolder); }

std::string_view FolderOf(std::string_view path) {
  return path.substr(0, path.find_last_of("/\\:") + 1);
}

bool CopyForClouds(const Shelf& shelf, const std::string& path,
                   std::span<const std::string> clouds) {
  const std::string from{FolderOf(path)};
  const std::string name = path.substr(from.size());
  bool all = true;
  for (const std::string& folder : clouds) {
    const fs::path unit = fs::path(folder).parent_path();
    for (const fs::path& level : {unit.parent_path(), unit, fs::path(folder)})
      Make(shelf.copier, "savepath = ", level, level == unit ? 0755 : 0777);
    Prune(shelf.pruner, folder, shelf.mostCopies);
    const std::string zip = FreeZipName(folder);
    VLOG("%s: createzipfile begin: zippath = %s, savepath = %s, savefilename = %s\n", shelf.copier,
         zip.c_str(), from.c_str(), name.c_str());
    all &= createzipfile(zip.c_str(), from.c_str(), name.c_str(), 1) == 0 && Synced(zip);
  }
  return all;
}

bool Store(const Shelf& shelf, const std::string& stem, const Record& record, const Style& style,
           std::span<const std::string> clouds) {
  const std::string folder = RecordFolder();
  MakeFolder(shelf.saver, FilePath(paths::kAppFolder));
  MakeFolder(shelf.saver, folder);
  // A record counts as read once its configuration file is there, so that one comes last.
  const std::string data = folder + "/" + stem + ".dat";
  const std::string config = folder + "/" + stem + ".cfg";
  const bool stored = WriteFile(shelf.saver, "datfile", data, Data(record, style)) &&
                      WriteFile(shelf.saver, "cfgfile", config, Config(record, style));
  Prune(shelf.pruner, folder, shelf.mostFiles);
  if (!stored) return false;
  GiveToScada(config);
  GiveToScada(data);
  CopyForClouds(shelf, data, clouds);
  return true;
}

}  // namespace kit::comtrade
