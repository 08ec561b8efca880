#include "drivers/cloud/mqtt_pubsub_uaopc/netfile.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <vector>

#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "driverkit/setup/loadfile.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/links.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/port.h"
#include "point/pointimage_kinds.h"

namespace uapubsub {
namespace {

namespace fs = std::filesystem;

struct Entry {
  std::string name;
  std::string path;
  struct stat status;  // of a link, its own
};

// By name. Nothing, with errno, when the folder can't be read.
std::optional<std::vector<Entry>> List(const std::string& folder) {
  const std::unique_ptr<DIR, int (*)(DIR*)> open(opendir(folder.c_str()), closedir);
  if (!open) return std::nullopt;
  std::vector<Entry> entries;
  while (const dirent* found = readdir(open.get())) {
    Entry entry{found->d_name, folder + "/" + found->d_name, {}};
    if (entry.name != "." && entry.name != ".." && lstat(entry.path.c_str(), &entry.status) == 0)
      entries.push_back(std::move(entry));
  }
  std::ranges::sort(entries, {}, &Entry::name);
  return entries;
}

std::string Root() { return FilePath(paths::kNetFileFolder); }

std::string DeviceFolder(int commid, int deviceidx) {
  return Root() + Format("/provport%03d_device%03d", commid + 1, deviceidx + 1);
}

// Logs how it went.
bool Succeeded(const char* what, const std::string& path, int result) {
  if (result == 0)
    VLOG("%s %s succeed\n", what, path.c_str());
  else
    VLOG("%s %s failed, %s\n", what, path.c_str(), std::strerror(errno));
  return result == 0;
}

std::string SourceFolder(int provport) { return Format("/port%03d", provport + 1); }

struct Owner {
  std::string folder;
  std::string topic;      // empty: its port doesn't tell
  std::set<int> sources;  // collecting ports
};

std::vector<Owner> Owners() {
  std::vector<Owner> owners;
  for (int i = 0; i < GetValidPortNum(); ++i) {
    const int commid = GetValidPort(i);
    if (!IsForwarding(commid) || std::string_view(DriverOf(commid).ProtocolName) != kProtocol)
      continue;
    const Port* port = PortOf(commid);
    for (int device = 0; device < SioParam[commid].m_psVelox->rtu_num; ++device) {
      Owner& owner = owners.emplace_back(Owner{DeviceFolder(commid, device), {}, {}});
      if (port == nullptr || device >= std::ssize(port->m_psDevices)) continue;
      owner.topic = port->m_psDevices[device].opts.topic;
      owner.sources = SourcePortsOf(*port, port->m_psDevices[device]);
    }
  }
  std::ranges::sort(owners, {}, &Owner::folder);
  return owners;
}

// --- folders that follow their devices
//
// A site that gets another port or device counts those behind it anew. So each folder has a note of
// its device's topic, and goes with it; nothing of one feeder is published as another's.

constexpr char kNote[] = "/topic.txt", kBeside[] = ".moves";

void FollowDevices(std::vector<Owner> owners) {
  // Devices of two ports may have one topic, so who has its folder takes no other's.
  std::vector<std::pair<std::string, std::string>> strays;  // and their topics
  for (const Entry& entry : List(Root()).value_or(std::vector<Entry>{})) {
    const auto topic = S_ISDIR(entry.status.st_mode) ? ReadFile(entry.path + kNote) : std::nullopt;
    if (!topic || topic->empty()) continue;
    const auto hasIt = [&](const Owner& owner) {
      return owner.folder == entry.path && (owner.topic.empty() || owner.topic == *topic);
    };
    if (std::erase_if(owners, hasIt) == 0) strays.emplace_back(entry.path, *topic);
  }
  std::vector<std::pair<std::string, std::string>> ways;
  for (const auto& [path, topic] : strays) {
    const auto owner = std::ranges::find(owners, topic, &Owner::topic);
    // A power cut has left it there.
    const bool moves = path.ends_with(kBeside);
    const std::string beside = moves ? path : path + kBeside;
    if (owner == owners.end()) {
      removeDirectory(path);
    } else if (moves || Succeeded("GetAndDeleteUnusedNetfileSubDir: moved", path,
                                  rename(path.c_str(), beside.c_str()))) {
      ways.emplace_back(beside, owner->folder);
      owners.erase(owner);
    }
  }
  for (const auto& [beside, folder] : ways)
    Succeeded("GetAndDeleteUnusedNetfileSubDir: moved to", folder,
              rename(beside.c_str(), folder.c_str()));
}

// The files of source ports that have other numbers now.
void FollowSources(const Owner& owner) {
  std::set<std::string> sources;
  for (const int port : owner.sources) sources.insert(owner.folder + SourceFolder(port));
  if (sources.empty()) return;
  for (const Entry& old : List(owner.folder).value_or(std::vector<Entry>{}))
    if (S_ISDIR(old.status.st_mode) && !sources.contains(old.path)) {
      mkdir(sources.begin()->c_str(), 0777);
      for (const Entry& file : List(old.path).value_or(std::vector<Entry>{}))
        rename(file.path.c_str(), (*sources.begin() + "/" + file.name).c_str());
      rmdir(old.path.c_str());
    }
}

void Note(const Owner& owner) {
  if (owner.topic.empty() || ReadFile(owner.folder + kNote) == owner.topic) return;
  mkdir(Root().c_str(), 0777);
  mkdir(owner.folder.c_str(), 0777);
  ReplaceFile(__func__, owner.folder + kNote, owner.topic, 0666);
}

// What starts the gateway lies in the folder that certificates are copied to. It is told by how it
// begins: its file may have several names.
bool IsProgram(const std::string& path) {
  const std::string head = ReadFile(path, 4).value_or("");
  return head.starts_with("#!") || head == "\177ELF";
}

}  // namespace

std::string NetfileFolder(const char* made, int commid, int deviceidx, int provport) {
  std::vector<std::string> levels{Root()};
  if (commid >= 0) {
    levels.push_back(DeviceFolder(commid, deviceidx));
    levels.push_back(levels.back() + SourceFolder(provport));
  }
  for (const std::string& level : levels)
    if (mkdir(level.c_str(), 0777) == 0) VLOG("%s = %s\n", made, level.c_str());
  return levels.back();
}

std::optional<WaitingFile> GetAndJudgeMqtt_pubsub_uaopcFileName(
    int commid, int deviceidx, int provport, const std::set<std::string>& passedOver) {
  const std::string folder = NetfileFolder(
      "GetAndJudgeMqtt_pubsub_uaopcFileName: mkdir, tmpfilepath", commid, deviceidx, provport);
  std::optional<WaitingFile> oldest;
  for (const Entry& entry : List(folder).value_or(std::vector<Entry>{})) {
    const std::size_t dot = entry.name.find('.');
    const std::string type = dot == std::string::npos ? "zip" : entry.name.substr(dot + 1);
    if (!S_ISREG(entry.status.st_mode) || (type != "json" && type != "zip") ||
        passedOver.contains(entry.path))
      continue;
    if (!oldest || entry.status.st_mtime < oldest->time)
      oldest = {entry.path, entry.name.substr(0, dot), type, entry.status.st_ctime};
  }
  return oldest;
}

void GetAndDeleteUnusedNetfileSubDir() {
  const std::vector<Owner> owners = Owners();
  FollowDevices(owners);
  for (const Entry& entry : List(Root()).value_or(std::vector<Entry>{})) {
    const char* path = entry.path.c_str();
    if (S_ISLNK(entry.status.st_mode)) {
      VLOG("GetAndDeleteUnusedNetfileSubDir: link file, %s\n", path);
    } else if (S_ISREG(entry.status.st_mode)) {
      Succeeded("GetAndDeleteUnusedNetfileSubDir: removed", entry.path, unlink(path));
    } else if (S_ISDIR(entry.status.st_mode) && !entry.name.ends_with(kBeside) &&
               std::ranges::count(owners, entry.path, &Owner::folder) == 0) {
      const bool gone = removeDirectory(entry.path);
      VLOG("GetAndDeleteUnusedNetfileSubDir: deleted %s %s\n", path, gone ? "succeed" : "failed");
    }
  }
  for (const Owner& owner : owners) {
    FollowSources(owner);
    Note(owner);
  }
}

bool removeDirectory(const std::string& path) {
  const auto entries = List(path);
  if (!entries) return Succeeded("removeDirectory: open", path, -1);
  for (const Entry& entry : *entries) {
    if (S_ISDIR(entry.status.st_mode)) {
      VLOG("removeDirectory: recursed tmpfilepath = %s\n", entry.path.c_str());
      if (!removeDirectory(entry.path)) return false;
    } else if (!Succeeded("removeDirectory: removed", entry.path, unlink(entry.path.c_str()))) {
      return false;
    }
  }
  return Succeeded("removeDirectory: rmdir", path, rmdir(path.c_str()));
}

int specialFilter(const dirent* entry) {
  const std::string_view name = entry->d_name;
  return name != "." && name != ".." && (entry->d_type & DT_REG) == 0;
}

void GetMqttOpcPubSubFileFromDSFileSystem(const std::string& member, const std::string& file) {
  const std::string content = file.empty() ? "" : kit::loadFile(member);
  if (content.empty()) return;
  if (std::ranges::count(fs::path(file), "..") != 0)
    return VLOG("%s: %s leaves its folder, and isn't written\n", __func__, file.c_str());
  const std::string path = FilePath(file);
  if (IsProgram(path))
    return VLOG("%s: %s is a program, and isn't replaced\n", __func__, file.c_str());
  // The flash is spared, and the start with it, when nothing has changed.
  if (ReadFile(path, content.size() + 1) != content || chmod(path.c_str(), 0600) != 0)
    ReplaceFile(__func__, path, content, 0600);
}

bool ReplaceFile(const char* who, const std::string& path, std::string_view content, int mode) {
  long written = 0;
  const bool done = ::ReplaceFile(path, content, Sync::kYes, mode, &written);
  if (!done)
    VLOG("%s: %s destfilename = %s failure, errstring = %s\n", who, written < 0 ? "open" : "fwrite",
         path.c_str(), std::strerror(errno));
  return done;
}

}  // namespace uapubsub
