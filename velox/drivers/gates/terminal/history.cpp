#include "drivers/gates/terminal/history.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>

#include "base/file.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "base/text/text.h"
#include "drivers/gates/terminal/registry.h"
#include "drivers/gates/texts.h"
#include "mqtt/console.h"

namespace gates {
namespace {

namespace fs = std::filesystem;

constexpr int kMostFiles = 1000;

fs::path Folder() { return FilePath(paths::kDovFolder) + "/cpsb"; }

// Hidden files are those that a cloud has set aside. Their names come first, so they go first.
void check_if_save_continue(const fs::path& folder) {
  MQTT_INFO("check path:%s\n", folder.c_str());
  std::error_code failure, ignored;
  if (!fs::is_directory(folder, ignored)) return ConsolePrint("invalid path: %s\n", folder.c_str());
  int count = 0;
  fs::path oldest;
  for (fs::directory_iterator entry(folder, failure); entry != fs::directory_iterator();
       entry.increment(failure)) {
    if (entry->is_directory(ignored)) continue;
    if (count++ == 0 || entry->path().native() < oldest.native()) oldest = entry->path();
  }
  if (failure) ConsolePrint("opendir[%s] error: %s\n", folder.c_str(), failure.message().c_str());
  if (count <= kMostFiles) return;
  MQTT_INFO("del file when overcount: %s\n", oldest.c_str());
  if (!fs::remove(oldest, ignored))
    ConsolePrint("dov cpsb remove history file  %s failed\n", oldest.c_str());
}

// That of the present millisecond, or of the next one that has no file.
fs::path FreeName(const fs::path& folder) {
  std::error_code ignored;
  for (std::int64_t time = TimeMillisconds();; ++time) {
    DAY_TIME t{};
    const bool known = LocalTimeOf(time / 1000, static_cast<int>(time % 1000), &t);
    fs::path name = folder / Format("%d%02d%02d%02d%02d%02d%03d", t.Year, t.Month, t.Day, t.Hour,
                                    t.Min, t.Sec, t.mSec);
    if (!known || !fs::exists(name, ignored)) return name;
  }
}

// The loop doesn't wait for the flash at every vehicle.
void CpsbSmzzjSaveToFile(const std::string& text) {
  MQTT_INFO("%s\n", text.c_str());
  check_if_save_continue(Folder());
  const fs::path name = FreeName(Folder());
  MQTT_INFO("saved file:%s\n", name.c_str());
  if (!ReplaceFile(name, text, Sync::kNo)) ReplaceFile(name, text, Sync::kNo);
}

}  // namespace

void MakeHistoryFolders() {
  const fs::path folder = Folder();
  std::error_code ignored;
  for (const fs::path& path : {folder.parent_path(), folder}) {
    if (fs::is_directory(path, ignored) || mkdir(path.c_str(), 0777) == 0) continue;
    const int error = errno;
    MQTT_INFO("mkdir %s failed.errno:%d(%s)\n", path.c_str(), error, std::strerror(error));
  }
}

void CpsbSzzzjSubPlateDataStorage(Port& port, const http::Message& request, const char* direction) {
  const std::string body(JsonText(request));
  VLOG("content:%s\n", body.c_str());
  Json base = Json::Copy(Json::Parse(body)["BaseInfo"]);
  if (!base.isObject()) return;
  if (!base["Iostate"]) base.add("Iostate", direction);
  RegisterByRecord(port, base);
  WhenGatesAreShown([text = base.compact()] { CpsbSmzzjSaveToFile(text); });
}

void CpsbSzzzjSubPlateImageStorage(const http::Message& request) {
  const std::string body(JsonText(request));
  VLOG("data:%s\n", body.c_str());
  const Json json = Json::Parse(body);
  if (!json["BaseInfo"].isObject()) return;
  Json rest = Json::Object();
  for (const JsonView member : json["BaseInfo"].members())
    if (!CmpString(std::string(member.key()).c_str(), "ImgData"))
      rest.add(member.key(), Json::Copy(member));
  WhenGatesAreShown([text = rest.compact()] { CpsbSmzzjSaveToFile(text); });
}

}  // namespace gates
