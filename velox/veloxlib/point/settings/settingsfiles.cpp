#include "point/settings/settingsfiles.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <map>
#include <optional>
#include <string_view>
#include <utility>

#include "base/bytes.h"
#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "base/text/textparse.h"
#include "base/time/xtime.h"
#include "miniziplib/createzipfile.h"
#include "point/pointimage.h"
#include "records/state.h"

namespace {

constexpr char kValueHead[] = "Setting name,value\r\n";
constexpr char kChangeHead[] = "Setting name,Old value,New value\r\n";
constexpr std::size_t kOldValue = 96;  // characters of an old value that are kept

// `file` and `part` are the names that the log knows them by. Below 0 the file wasn't even opened.
void LogFailure(const char* writer, const char* file, const char* part, const std::string& path,
                const std::string& text, long written) {
  if (written < 0)
    VLOG("%s: fopen %s = %s failed, errstring = %s\n", writer, file, path.c_str(),
         std::strerror(errno));
  else
    VLOG("%s: fwrite %s = %s failed, errstring = %s, iRealLen = %ld, strlen(%s) = %zu\n", writer,
         part, text.c_str(), std::strerror(errno), written, part, text.size());
}

bool Append(const char* writer, const char* file, const char* part, const std::string& path,
            const std::string& text) {
  const File out(std::fopen(path.c_str(), "ab"));
  const long written =
      out ? static_cast<long>(std::fwrite(text.data(), 1, text.size(), out.get())) : -1;
  if (written == std::ssize(text) && std::fflush(out.get()) == 0) return true;
  LogFailure(writer, file, part, path, text, written);
  return false;
}

// A table is replaced whole or stays as it was. Nothing waits for the disk here: a relay
// that changes its setting group changes hundreds of lines, each in the main loop.
void ReplaceText(const char* writer, const std::string& path, const std::string& text) {
  long written = 0;
  if (ReplaceFile(path, text, Sync::kNo, 0666, &written)) return;
  LogFailure(writer, "fixdatafilename", "m_pNewFixData", path, text, written);
  VLOG("%s: %s stays as it was\n", writer, path.c_str());
}

// Where the setting's line starts, or npos. The name counts at the start of a line only:
// "Ir" is no part of "XIr".
std::size_t FindLine(const std::string& table, const std::string& name) {
  const std::string key = "\n" + name + ",";
  const std::size_t at = table.find(key);
  return at == table.npos ? at : at + 1;
}

// Puts the setting into the tables and raises the flag of each table that got a new line.
void UpdateTables(const SETTING_LINE& line, const std::string& valueFile,
                  const std::string& changeFile, int* written, int* changed) {
  const std::string row = line.name + "," + line.value + "\r\n";
  const auto table = ReadFile(valueFile);
  if (!table || table->empty()) {
    if (Append(line.writer, "fixdatafilename", "szFixDescriptHead", valueFile, kValueHead) &&
        Append(line.writer, "fixdatafilename", "szFixDataValue", valueFile, row))
      *written = 1;
    return;
  }
  const std::size_t at = FindLine(*table, line.name);
  if (at == table->npos) {
    if (Append(line.writer, "fixdatafilename", "szFixDataValue", valueFile, row)) *written = 1;
    return;
  }
  if (table->compare(at, row.size(), row) == 0) return;

  const std::size_t end = std::min(table->find("\r\n", at), table->size());
  const std::size_t from = at + line.name.size() + 1;
  std::string old = table->substr(from, std::min(end - from, kOldValue));
  old.erase(0, std::min(old.find_first_not_of(" \t"), old.size()));
  const std::string change = line.name + "," + old + "," + line.value + "\r\n";
  if (access(changeFile.c_str(), F_OK) != 0 &&
      !Append(line.writer, "fixchangefilename", "szFixDescriptHead", changeFile, kChangeHead))
    return;
  if (!Append(line.writer, "fixchangefilename", "szFixChangeDataValue", changeFile, change)) return;
  *changed = 1;
  const std::string rest = end + 2 <= table->size() ? table->substr(end + 2) : "";
  ReplaceText(line.writer, valueFile, table->substr(0, at) + row + rest);
}

// The table is from before the present configuration. It is asked once for each: on a board whose
// clock begins in 1970, what has just been written is older, too.
bool HasOtherSettings(const std::string& valueFile) {
  static std::map<std::string, std::filesystem::file_time_type> compared;
  const std::string archive = FilePath(paths::kArchive);
  std::error_code none;
  const auto written = std::filesystem::last_write_time(archive, none);
  const auto [last, first] = compared.try_emplace(valueFile, written);
  if (!first && std::exchange(last->second, written) == written) return false;
  return CompareFileCreateTime(valueFile.c_str(), archive.c_str()) < 0;
}

bool Pack(const SETTING_LINE& line, const char* kind, const std::string& folder,
          const std::string& archive, const std::string& plainName) {
  const std::string source = FilePath(paths::kOptFolder);
  const std::string zip = folder + "/" + archive;
  VLOG("createzipfile begin: zippath = %s, savepath = %s, %s = %s\n", zip.c_str(), source.c_str(),
       kind, plainName.c_str());
  const int result = createzipfile(zip.c_str(), source.c_str(), plainName.c_str(), 1);
  VLOG("createzipfile end: zippath = %s, savepath = %s, %s = %s\n", zip.c_str(), source.c_str(),
       kind, plainName.c_str());
  if (result != 0) VLOG("%s: %s is not packed, result = %d\n", line.writer, zip.c_str(), result);
  return result == 0;
}

}  // namespace

std::string SettingName(int commid, int first, int point) {
  const auto nameOf = [&](int of) {
    FIX_DEF setting{};
    if (GetPntMsg(commid, of, &setting, PNT_FIX, PNT_NAME) == 0) return std::string{};
    getnewfixlogicname(setting.name);
    return std::string(TextOf(setting.name));
  };
  const std::string name = nameOf(point);
  if (name.empty()) return Format("setting %d", point - first + 1);
  int same = 1;
  for (int before = first; before < point; ++before) same += nameOf(before) == name;
  return same == 1 ? name : Format("%s (%d)", name.c_str(), same);
}

std::string SettingFileName(std::string name) {
  std::ranges::replace(name, '/', '_');
  return name;
}

void RecordSetting(const SETTING_LINE& line, int* fixwritedflag, int* fixchangewritedflag) {
  const std::string valueName = line.files + "_SettingsValue.csv";
  const std::string changeName = line.files + "_SettingsChange.csv";
  const std::string opt = FilePath(paths::kOptFolder);
  const std::string valueFile = opt + "/" + valueName;
  const std::string changeFile = opt + "/" + changeName;
  if (HasOtherSettings(valueFile)) {
    unlink(valueFile.c_str());
    unlink(changeFile.c_str());
  }
  UpdateTables(line, valueFile, changeFile, fixwritedflag, fixchangewritedflag);
  if (!line.last) return;

  const auto flags = [&] {
    return Format("*fixwritedflag = %d, *fixchangewritedflag = %d", *fixwritedflag,
                  *fixchangewritedflag);
  };
  const DAY_TIME now = LocalNow();
  const std::string time =
      Format("@%04d-%02d-%02dT%02d-%02d-%02d-%03d.zip", int{now.Year}, int{now.Month}, int{now.Day},
             int{now.Hour}, int{now.Min}, int{now.Sec}, int{now.mSec});
  const bool hasChanges = access(changeFile.c_str(), F_OK) == 0;
  VLOG("%s[0]: %s, %s, szFixchangeFlag = %d, ret = %d\n", line.writer, line.trace.c_str(),
       flags().c_str(), hasChanges, 0);

  bool valuesLeft = true;
  bool changesLeft = true;
  int served = 0;
  for (int i = 0; i < iValidPortNum; ++i) {
    const int port = ValidPort[i];
    if (!IsVeloxPtr(port) || SioParam[port].m_psVelox->PortType == PORT_COLLECTING ||
        DriverOf(port).Role != ROLE_FILES_CLOUD)
      continue;
    const int device = findMqttPubSubUaOpcProvPortNo(port, line.commid, line.devidx);
    if (device < 0) continue;
    ++served;
    VLOG("%s[1]: %s, %s\n", line.writer, line.trace.c_str(), flags().c_str());
    const std::string folder =
        FilePath(paths::kNetFileFolder) +
        Format("/provport%03d_device%03d/port%03d", port + 1, device + 1, line.commid + 1);
    std::error_code failure;
    std::filesystem::create_directories(folder, failure);
    if (*fixwritedflag)
      valuesLeft &= Pack(line, "fixdatafilename", folder, "SettingsValue" + time, valueName);
    if (hasChanges)
      changesLeft &= Pack(line, "fixchangefilename", folder, "SettingsChange" + time, changeName);
  }
  // What could not be packed is kept and tried again after the next reading.
  if (served && hasChanges && changesLeft) unlink(changeFile.c_str());
  *fixwritedflag = !valuesLeft;
  *fixchangewritedflag = 0;
}

void WriteFixDataToCsvFile(int commid, int devidx, const char* devicename, int point, int fixnum,
                           int fixdatatype, char* fixdataname, BYTE bStatus, float fixdatavalue,
                           const char* fixdataunit, int samedevidx, int* fixwritedflag,
                           int* fixchangewritedflag) {
  if (!devicename || !fixdataname || !fixwritedflag || !fixchangewritedflag) return;
  if (!fixdataunit) fixdataunit = "";
  getnewfixlogicname(fixdataname);

  SETTING_LINE line;
  line.writer = __func__;
  line.commid = commid;
  line.devidx = devidx;
  line.files = Format("port%03d_%s", commid + 1, SettingFileName(devicename).c_str());
  line.name = fixdataname;
  if (fixdatatype == 0)
    line.value = Format("%g%s", double{fixdatavalue}, fixdataunit);
  else if (fixdatatype == 1)
    line.value = bStatus == 0 ? "open" : "close";
  else
    line.value = bStatus == 2 ? "close" : "open";  // a double point
  line.last = point + 1 >= fixnum;
  if (line.last)
    line.trace = Format(
        "commid = %d, devicename = %s, point = %d, fixnum = %d, fixdatafilename = "
        "%s_SettingsValue.csv, fixchangefilename = %s_SettingsChange.csv, fixdatatype = %d, "
        "fixdataname = %s, fixdatavalue = %9.3f, bStatus = %d, fixdataunit = %s, samedevidx = %d",
        commid, devicename, point, fixnum, line.files.c_str(), line.files.c_str(), fixdatatype,
        fixdataname, double{fixdatavalue}, int{bStatus}, fixdataunit, samedevidx);
  RecordSetting(line, fixwritedflag, fixchangewritedflag);
}
