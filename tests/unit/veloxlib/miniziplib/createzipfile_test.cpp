/*
 * Packs small files with createzipfile() and reads the archives back with minizip, to check which
 * files get in, in what order and with what content. Each test works in a temporary folder of its
 * own: File() fills it, Zip() runs the code under test on paths below it, and Members() turns the
 * archive into text that can be compared. Failures are checked by the returned code and by what is
 * left on the disk.
 */
#include "miniziplib/createzipfile.h"

#include <gtest/gtest.h>
#include <minizip/unzip.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

namespace fs = std::filesystem;

namespace {

class ZipFiles : public testing::Test {
 protected:
  void SetUp() override {
    // An array and not a pointer to a literal, since mkdtemp() writes the name it has chosen over
    // the X's.
    char name[] = "/tmp/zipfilesXXXXXX";
    root_ = ::mkdtemp(name);
  }
  void TearDown() override { fs::remove_all(root_); }

  void File(const fs::path& name, const std::string& text) {
    fs::create_directories((root_ / name).parent_path());
    // The stream is a temporary, so the file is written out and closed at the end of this
    // statement, before Zip() can read it.
    std::ofstream(root_ / name, std::ios::binary) << text;
  }
  int Zip(const std::string& archive, const std::string& folder, const std::string& file,
          int flag) {
    return createzipfile((root_ / archive).c_str(), (root_ / folder).c_str(), file.c_str(), flag);
  }
  // "name=content" of every member, in archive order; {"none"} when it can't be read.
  std::vector<std::string> Members(const std::string& archive) {
    unzFile zip = unzOpen((root_ / archive).c_str());
    // Has no "=", so it can't be mistaken for a member.
    if (!zip) return {"none"};
    std::vector<std::string> found;
    for (int r = unzGoToFirstFile(zip); r == UNZ_OK; r = unzGoToNextFile(zip)) {
      // Names must stay below 256 characters: minizip ends the name with a zero only where there
      // is room for it.
      char name[256];
      unz_file_info info;
      unzGetCurrentFileInfo(zip, &info, name, sizeof name, nullptr, 0, nullptr, 0);
      std::string text(info.uncompressed_size, 0);
      EXPECT_EQ(unzOpenCurrentFile(zip), UNZ_OK);
      EXPECT_EQ(unzReadCurrentFile(zip, text.data(), static_cast<unsigned>(text.size())),
                static_cast<int>(text.size()));
      // minizip compares the check sum only when the member has been read to its end, and reports
      // a mismatch here, not while reading.
      EXPECT_EQ(unzCloseCurrentFile(zip), UNZ_OK) << "check sum of " << name;
      found.push_back(std::string(name) + "=" + text);
    }
    unzClose(zip);
    return found;
  }

  fs::path root_;
};

TEST_F(ZipFiles, FolderAndFlagSayWhichFilesBelongToARecord) {
  struct Case {
    std::string folder, file;
    int flag;
    std::vector<std::string> members;
  };
  // The data file comes first, even when the .cfg was asked for. "rec.b.dat" exists nowhere: the
  // name is cut at its first dot, which leads to rec.dat. "F1.cfg_table.csv" has .cfg only in its
  // middle and goes in alone in spite of flag 1.
  const std::vector<Case> cases{
      {"COMTRADE", "rec.cfg", 1, {"rec.dat=D", "rec.cfg=C"}},
      {"COMTRADE", "rec.cfg", 2, {"rec.dat=D", "rec.cfg=C", "rec.hdr=H"}},
      {"COMCMDDE", "rec.dat", 1, {"rec.dat=D", "rec.cfg=C", "rec.inf=I"}},
      {"other", "rec.dat", 2, {"rec.dat=D", "rec.cfg=C", "rec.hdr=H", "rec.des=S"}},
      {"other", "rec.dat", 1, {"rec.dat=D", "rec.cfg=C", "rec.inf=I"}},
      {"COMTRADE", "REC.CFG", 1, {"REC.DAT=UD", "REC.CFG=UC"}},
      {"other", "rec.b.dat", 1, {"rec.dat=D", "rec.cfg=C", "rec.inf=I"}},
      {"other", "table.csv", 0, {"table.csv=T"}},
      {"other", "F1.cfg_table.csv", 1, {"F1.cfg_table.csv=F"}},
  };
  // All three folders get the same nine files, so a member that is absent from an archive was left
  // out by choice and not for want of the file.
  for (const std::string folder : {"COMTRADE", "COMCMDDE", "other"}) {
    for (const auto& [name, text] :
         std::vector<std::pair<std::string, std::string>>{{"rec.dat", "D"},
                                                          {"rec.cfg", "C"},
                                                          {"rec.hdr", "H"},
                                                          {"rec.inf", "I"},
                                                          {"rec.des", "S"},
                                                          {"REC.DAT", "UD"},
                                                          {"REC.CFG", "UC"},
                                                          {"table.csv", "T"},
                                                          {"F1.cfg_table.csv", "F"}})
      File(folder + "/" + name, text);
  }
  for (const Case& c : cases) {
    SCOPED_TRACE(c.folder + " " + c.file + " " + std::to_string(c.flag));
    // The cases share one archive name, so each call has to replace the archive; members added to
    // the old one would show up in the next comparison.
    EXPECT_EQ(Zip("out.zip", c.folder, c.file, c.flag), 0);
    EXPECT_EQ(Members("out.zip"), c.members);
  }
}

TEST_F(ZipFiles, LargeFileComesBackWhole) {
  std::string noise(200'001, 0);
  for (char& c : noise) c = static_cast<char>(std::rand());
  File("log/big.bin", noise);
  // The archive is named without an ending here and is found as big.zip below, while "out.zip"
  // elsewhere keeps its name.
  ASSERT_EQ(Zip("big", "log", "big.bin", 0), 0);
  EXPECT_EQ(Members("big.zip"), std::vector<std::string>{"big.bin=" + noise});
}

TEST_F(ZipFiles, MissingFileIsSaidBeforeAnythingIsWritten) {
  // rec.dat, which would be packed first, is there. Only a check of the whole set ahead of the
  // packing can leave no archive behind.
  File("COMTRADE/rec.dat", "D");
  EXPECT_EQ(Zip("out.zip", "COMTRADE", "rec.cfg", 1), kZipMissing);
  EXPECT_FALSE(fs::exists(root_ / "out.zip"));
}

TEST_F(ZipFiles, FailureIsReportedAndTheOldArchiveStays) {
  File("log/a.csv", "new");
  EXPECT_EQ(Zip("no/such/folder/out.zip", "log", "a.csv", 0), kZipFailed);

  // A folder can't be read as a file: found, but not packed.
  File("out.zip", "old");
  fs::create_directories(root_ / "log/b.csv");
  EXPECT_EQ(Zip("out.zip", "log", "b.csv", 0), kZipFailed);
  std::ifstream in(root_ / "out.zip");
  std::string text;
  in >> text;
  EXPECT_EQ(text, "old");
  // No half-written file may stay beside the old archive either.
  EXPECT_FALSE(fs::exists(root_ / "out.zip.part"));
}

}  // namespace
