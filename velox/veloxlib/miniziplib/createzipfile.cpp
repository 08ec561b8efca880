/*
 * Packs the files that belong to one record into a zip archive, beside small helpers for a file's
 * existence, modification time and CRC-32. createzipfile turns folder, file name and flag into a
 * list of members, checks that they are there, and writes them one after another through one
 * shared buffer. The archive grows under a ".part" name and gets its own by a rename once the
 * members and the closing have succeeded; otherwise the part file is removed.
 */
#include "miniziplib/createzipfile.h"

#include <minizip/zip.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "base/file.h"
#include "base/log.h"

namespace {

constexpr std::size_t kCopyBytes = 16384;

struct Member {
  std::string path;  // where it is read
  std::string name;  // what it is called inside the archive
};

struct RecordSet {
  int kind;  // as logged
  std::vector<std::string_view> suffixes;
};

// Which files belong to a record, by the folder that holds it and the caller's flag.
RecordSet FilesOfRecord(std::string_view folder, int flag) {
  // The word may stand anywhere in the path, and the first matching line below decides: COMCMDDE
  // with flag 1 gives kind 3, but with flag 2 it gets as far as kind 4.
  const bool comtrade = folder.find("COMTRADE") != folder.npos;
  const bool comcmdde = folder.find("COMCMDDE") != folder.npos;
  if (comtrade && flag == 1) return {1, {".dat", ".cfg"}};
  if (comtrade && flag == 2) return {2, {".dat", ".cfg", ".hdr"}};
  if (comcmdde && flag == 1) return {3, {".dat", ".cfg", ".inf"}};
  if (flag == 2) return {4, {".dat", ".cfg", ".hdr", ".des"}};
  return {5, {".dat", ".cfg", ".inf"}};
}

std::vector<Member> FilesToPack(std::string_view folder, std::string_view file, int flag,
                                int& kind) {
  constexpr std::array<std::string_view, 5> kLower{".cfg", ".dat", ".inf", ".des", ".hdr"};
  constexpr std::array<std::string_view, 5> kUpper{".CFG", ".DAT", ".INF", ".DES", ".HDR"};
  // Only the end counts: a device may be called "F1.cfg", and its setting table is no record.
  bool upper = false;
  bool record = false;
  for (auto suffix : kUpper) upper = upper || file.ends_with(suffix);
  for (auto suffix : kLower) record = record || file.ends_with(suffix);

  const std::string prefix = std::string(folder) + "/";
  if (!upper && !record) {
    kind = 6;
    return {{prefix + std::string(file), std::string(file)}};
  }
  const RecordSet set = FilesOfRecord(folder, flag);
  kind = set.kind;
  std::vector<Member> members;
  for (std::string_view suffix : set.suffixes) {
    std::string name(file.substr(0, file.find('.')));
    // The members take the case of the file that was asked for: "rec001.CFG" with flag 1 under
    // COMTRADE gives "rec001.DAT" and "rec001.CFG". Taking 32 from a small ASCII letter makes its
    // capital, and the dot is left alone.
    for (char c : suffix) name += upper && c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
    members.push_back({prefix + name, name});
  }
  return members;
}

bool PackOne(zipFile zip, const char* zipname, const Member& member, std::vector<char>& buffer) {
  VLOG("createzipfile: filepathinzip = %s, filenameinzip = %s\n", member.path.c_str(),
       member.name.c_str());
  zip_fileinfo info{};
  std::tm date{};
  // dosDate stays 0 from the initialisation, and minizip then works the date out from tmz_date.
  // The result is ignored, since fopen below reports a file that has gone meanwhile.
  filetime(member.path.c_str(), &date, &info.dosDate);
  info.tmz_date.tm_sec = date.tm_sec;
  info.tmz_date.tm_min = date.tm_min;
  info.tmz_date.tm_hour = date.tm_hour;
  info.tmz_date.tm_mday = date.tm_mday;
  info.tmz_date.tm_mon = date.tm_mon;
  info.tmz_date.tm_year = date.tm_year;

  // Negative window bits give a raw deflate stream without the zlib header, as the zip format
  // wants it; the null password means no encryption.
  if (zipOpenNewFileInZip3(zip, member.name.c_str(), &info, nullptr, 0, nullptr, 0, nullptr,
                           Z_DEFLATED, Z_DEFAULT_COMPRESSION, 0, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY,
                           nullptr, 0) != ZIP_OK) {
    VLOG("createzipfile: error in opening %s in zipfile\n", member.name.c_str());
    return false;
  }
  bool ok = true;
  File in(std::fopen(member.path.c_str(), "rb"));
  if (!in) {
    VLOG("createzipfile: error in opening %s for reading\n", member.path.c_str());
    ok = false;
  }
  while (ok) {
    const std::size_t got = std::fread(buffer.data(), 1, buffer.size(), in.get());
    // A short read is either the end of the file or an error, and ferror tells which; unchecked, a
    // bad read would leave a cut-off entry in an archive that looks complete.
    if (got < buffer.size() && std::ferror(in.get())) {
      VLOG("createzipfile: error in reading %s\n", member.path.c_str());
      ok = false;
      break;
    }
    if (got == 0) break;
    if (zipWriteInFileInZip(zip, buffer.data(), static_cast<unsigned>(got)) < 0) {
      VLOG("createzipfile: error in writing %s in the zipfile\n", member.name.c_str());
      ok = false;
    }
  }
  // The entry has been opened by now, so it is closed after a failure too.
  if (zipCloseFileInZip(zip) != ZIP_OK) {
    VLOG("createzipfile: error in closing %s in the zipfile\n", member.name.c_str());
    ok = false;
  }
  if (!ok) VLOG("createzipfile: %s is not written\n", zipname);
  return ok;
}

const char* OrNull(const char* text) { return text ? text : "(null)"; }

}  // namespace

int createzipfile(const char* zipfile, const char* srcpath, const char* srcfile, int flag) {
  if (!zipfile || !srcpath || !srcfile) {
    VLOG(
        "createzipfile: call paramter error, zipfile = %s, srcpath = %s, srcfile = %s, flag = %d\n",
        OrNull(zipfile), OrNull(srcpath), OrNull(srcfile), flag);
    return kZipMissing;
  }
  int kind = 0;
  const std::vector<Member> members = FilesToPack(srcpath, srcfile, flag, kind);
  // The members are checked before zipOpen, so a missing one ends the call before a part file is
  // made.
  for (const Member& member : members)
    if (!check_exist_file(member.path.c_str())) return kZipMissing;

  std::string name(zipfile);
  if (name.find('.') == name.npos) name += ".zip";
  // The upload services take whatever stands in the folder, so an archive appears whole.
  const std::string part = name + ".part";

  ::zipFile zip = zipOpen(part.c_str(), APPEND_STATUS_CREATE);
  if (!zip) {
    VLOG("createzipfile: error opening %s: %s/%s, flag = %d\n", name.c_str(), srcpath, srcfile,
         flag);
    return kZipFailed;
  }
  VLOG("createzipfile: creating %s: %s/%s, flag = %d, filenum = %d, filetype = %d\n", name.c_str(),
       srcpath, srcfile, flag, static_cast<int>(members.size()), kind);

  std::vector<char> buffer(kCopyBytes);
  bool ok = true;
  // After a first failure the remaining members are skipped, but the archive is still closed below
  // to free its handle.
  for (const Member& member : members) ok = ok && PackOne(zip, name.c_str(), member, buffer);
  if (zipClose(zip, nullptr) != ZIP_OK) {
    VLOG("createzipfile: error in closing %s\n", name.c_str());
    ok = false;
  }
  if (ok && std::rename(part.c_str(), name.c_str()) != 0) {
    VLOG("createzipfile: error in closing %s: %s\n", name.c_str(), std::strerror(errno));
    ok = false;
  }
  if (!ok) ::unlink(part.c_str());
  return ok ? 0 : kZipFailed;
}

BOOL check_exist_file(const char* filename) {
  const int ret = ::access(filename, F_OK);
  VLOG("check_exist_file: filename = %s, ret = %d\n", filename, ret);
  return ret == 0;
}

// A null name is read as "-", which counts as no file, and one slash at the end is dropped. date
// is filled in either case.
BOOL filetime(const char* f, std::tm* date, unsigned long* /*dosdate: left as it is*/) {
  std::string path = f ? f : "-";
  if (path.size() > 1 && path.back() == '/') path.pop_back();
  struct stat status {};
  const bool found = path != "-" && ::stat(path.c_str(), &status) == 0;
  const std::time_t when = found ? status.st_mtime : 0;
  ::localtime_r(&when, date);
  return found;
}

// The caller lends the buffer; its size sets the length of a read and not the result, as crc32
// carries the sum on from chunk to chunk, starting at 0. An empty file gives 0, and on failure
// result_crc is left alone.
int getFileCrc(const char* filename, void* buf, unsigned long size_buf, unsigned long* result_crc) {
  File in(std::fopen(filename, "rb"));
  if (!in || buf == nullptr || size_buf == 0) return -1;
  unsigned long crc = 0;
  for (;;) {
    const std::size_t got = std::fread(buf, 1, size_buf, in.get());
    if (got < size_buf && std::ferror(in.get())) {
      VLOG("getFileCrc: error in reading %s\n", filename);
      return -1;
    }
    if (got == 0) break;
    crc = ::crc32(crc, static_cast<const Bytef*>(buf), static_cast<uInt>(got));
  }
  VLOG("getFileCrc: file %s crc %lx\n", filename, crc);
  if (result_crc) *result_crc = crc;
  return 0;
}
