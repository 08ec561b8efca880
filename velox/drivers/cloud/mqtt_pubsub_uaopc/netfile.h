// The folders in which files wait for the cloud, one for each device and its source port:
//
//     /opt/app/NETFILE/provport041_device001/port040/FaultRecord@2024-03-01T08-00-00-000.zip
//
// Collecting drivers put records there. Files come whole, by a rename, so no lock is needed.
#pragma once

#include <dirent.h>

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>

namespace uapubsub {

inline constexpr char kMembers[] = "mqttopcpubsub/";  // the driver's folder of the archive

// Made when it is missing. Numbers are from 0; with `commid` below 0 it is the root. `made` stands
// in the log before each new folder.
std::string NetfileFolder(const char* made, int commid, int deviceidx, int provport);

struct WaitingFile {
  std::string path;
  std::string stem;  // its name up to the first dot
  std::string type;  // "json" or "zip"
  std::int64_t time = 0;
};
// The oldest file of a type that can be published, apart from the paths in `passedOver`.
std::optional<WaitingFile> GetAndJudgeMqtt_pubsub_uaopcFileName(
    int commid, int deviceidx, int provport, const std::set<std::string>& passedOver = {});

// At the start: folders follow their devices to the numbers that these have now. Those of devices
// that the configuration doesn't have are removed, and files of the root.
void GetAndDeleteUnusedNetfileSubDir();
bool removeDirectory(const std::string& path);
int specialFilter(const dirent* entry);  // for scandir: 1 for what is no file or link

// A certificate or a key, from the archive to its path.
void GetMqttOpcPubSubFileFromDSFileSystem(const std::string& member, const std::string& file);

// Takes the path as it stands. Whole or not at all; a failure is logged in the name of `who`.
bool ReplaceFile(const char* who, const std::string& path, std::string_view content, int mode);

}  // namespace uapubsub
