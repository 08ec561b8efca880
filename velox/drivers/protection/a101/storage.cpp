#include "drivers/protection/a101/storage.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>

#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/setup/items.h"

namespace a101 {
namespace {

namespace fs = std::filesystem;
namespace comtrade = kit::comtrade;

constexpr int kMostWaveFiles = 2000;
constexpr int kMostLogFiles = 1000;
constexpr int kLastNumber = 999;
constexpr std::size_t kMostWaiting = 1024;

constexpr comtrade::Style kNewStyle{.lineEnd = "\n",
                                    .channelEnd = "\n",
                                    .wholeRate = true,
                                    .beforeTime = ' ',
                                    .rows = comtrade::Style::kTabbed};
constexpr comtrade::Style kOldStyle{.lineEnd = "\n",
                                    .channelEnd = "\n",
                                    .monthFirst = true,
                                    .beforeTime = ' ',
                                    .milliseconds = true,
                                    .rows = comtrade::Style::kTabbed};

std::mutex folderMutex;  // all ports count and number in one folder

bool Make(const std::string& folder) {
  std::error_code failure;
  return mkdir(folder.c_str(), 0755) == 0 || fs::is_directory(folder, failure);
}

std::string OwnFolder() {
  std::string folder = FilePath(paths::kFeederRecordFolder);
  Make(folder);
  return folder;
}

std::string StorageFolder() {
  std::vector<std::string> cards;
  std::error_code failure;
  for (fs::directory_iterator entry(FilePath(paths::kCardsFolder), failure), end;
       !failure && entry != end; entry.increment(failure))
    if (std::error_code gone; fs::is_directory(entry->symlink_status(gone)))
      cards.push_back(entry->path().string() + paths::kFeederRecordFolder);
  return cards.size() == 1 && Make(cards[0]) ? cards[0] : OwnFolder();
}

// Makes room for one more file with this key. Gives the number in the newest one's name.
int GetAndJudgeA101FileNumByFileName(const std::string& folder, const std::string& key, int most,
                                     std::initializer_list<const char*> endings) {
  const comtrade::Files files = comtrade::Survey(folder, key);
  if (files.count >= most) {
    const std::string oldest = folder + "/" + files.oldest;
    if (oldest.ends_with(".new")) unlink(oldest.c_str());  // what a power cut has left
    for (const char* ending : endings) {
      const std::string path = fs::path(oldest).replace_extension(ending);
      unlink(path.c_str());
      ConsolePrint("deleted file: %s\n", path.c_str());
    }
  }
  const std::size_t at = files.newest.find(key);
  if (at == std::string::npos || files.newest.size() - at <= key.size() + 7) return 0;
  const std::string_view number = std::string_view(files.newest).substr(at + key.size() + 4, 3);
  return std::max(kit::Item{number, true}.digits(), 0);
}

// A device tells its last wave at every read. Another one of its type may have a wave of the same
// moment, so each file belongs to the first device that tells it.
using Teller = std::pair<int, int>;  // port and device
std::map<std::string, Teller> tellers;

bool IsStored(const std::string& folder, const std::string& type, const std::string& time,
              const std::string& data, Teller teller) {
  std::error_code failure;
  for (fs::directory_iterator entry(folder, failure), end; !failure && entry != end;
       entry.increment(failure)) {
    const std::string name = entry->path().filename().string();
    if (name.starts_with(type + "$") && name.ends_with("_" + time + ".dat") &&
        ReadFile(entry->path().string()) == data &&
        tellers.try_emplace(entry->path().string(), teller).first->second == teller)
      return true;
  }
  return false;
}

// A device tells its old entries at every start, maybe on a later day. Their lines don't say whose
// they are, so the files have as many of one text as devices have told it.
std::map<std::string, std::set<Teller>> entryTellers;

bool IsLogged(const std::string& folder, const char* kind, const std::string& text, Teller teller) {
  std::set<Teller>& who = entryTellers[text];
  if (!who.insert(teller).second) return true;
  std::size_t lines = 0;
  std::error_code failure;
  for (fs::directory_iterator entry(folder, failure), end; !failure && entry != end;
       entry.increment(failure)) {
    if (!entry->path().filename().string().starts_with(kind)) continue;
    const std::string log = ReadFile(entry->path().string()).value_or("");
    for (std::size_t at = 0; (at = log.find(text, at)) != std::string::npos; at += text.size())
      ++lines;
  }
  return lines >= who.size();
}

void Append(const std::string& folder, const char* kind, const DAY_TIME& today,
            const std::string& text) {
  GetAndJudgeA101FileNumByFileName(folder, kind, kMostLogFiles, {".log"});
  const std::string path =
      Format("%s/%s_%04d%02d%02d.log", folder.c_str(), kind, today.Year, today.Month, today.Day);
  if (const File file{std::fopen(path.c_str(), "ab")})
    std::fwrite(text.data(), 1, text.size(), file.get());
}

// A record is there once its configuration file is, so that one comes last.
void WritePair(const std::string& stem, const comtrade::Record& record,
               const comtrade::Style& style) {
  constexpr char kWho[] = "A101FaultWaveResponseProcess";
  if (comtrade::WriteFile(kWho, "datfile", stem + ".dat", comtrade::Data(record, style)))
    comtrade::WriteFile(kWho, "cfgfile", stem + ".cfg", comtrade::Config(record, style));
}

}  // namespace

Storage::~Storage() {
  worker_.stop();
  for (const auto& write : waiting_) write();
}

void Storage::post(std::function<void()> write) {
  if (waiting_.size() >= kMostWaiting) {
    VLOG("A101: the storage takes no more files\n");
    return;
  }
  waiting_.emplace_back([write = std::move(write)] {
    const std::lock_guard lock(folderMutex);
    write();
  });
}

void Storage::tick() {
  if (waiting_.empty() || worker_.running()) return;
  const auto batch = std::make_shared<decltype(waiting_)>(std::exchange(waiting_, {}));
  const bool started = worker_.start([batch](kit::Stop&) {
    for (const auto& write : std::exchange(*batch, {})) write();
  });
  if (!started) waiting_ = std::move(*batch);
}

void Storage::log(const char* kind, std::string text) {
  post([kind, today = LocalNow(), text = std::move(text)] {
    Append(StorageFolder(), kind, today, text);
  });
}

void Storage::entry(int port, int device, const char* kind, std::string text) {
  post([teller = Teller(port, device), kind, today = LocalNow(), text = std::move(text)] {
    const std::string folder = StorageFolder();
    if (!IsLogged(folder, kind, text, teller)) Append(folder, kind, today, text);
  });
}

void Storage::numberedWave(int port, int device, std::string type, int group, std::string time,
                           comtrade::Record record) {
  std::ranges::replace(type, '/', '_');
  post([teller = Teller(port, device), type = std::move(type), group, time = std::move(time),
        record = std::move(record)] {
    const std::string folder = StorageFolder();
    if (IsStored(folder, type, time, comtrade::Data(record, kNewStyle), teller)) return;
    const int last =
        GetAndJudgeA101FileNumByFileName(folder, type, kMostWaveFiles, {".cfg", ".dat"});
    const std::string stem = Format("%s/%s$%02d$%03d_%s", folder.c_str(), type.c_str(), group,
                                    last % kLastNumber + 1, time.c_str());
    WritePair(stem, record, kNewStyle);
    tellers[stem + ".dat"] = teller;
  });
}

void Storage::namedWave(std::string stem, comtrade::Record record) {
  post([stem = std::move(stem), record = std::move(record)] {
    const std::string folder = OwnFolder();
    GetAndJudgeA101FileNumByFileName(folder, "FaultWave$", kMostWaveFiles, {".cfg", ".dat"});
    WritePair(folder + "/" + stem, record, kOldStyle);
  });
}

}  // namespace a101
