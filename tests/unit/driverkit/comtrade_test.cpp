/*
 * Checks the texts and bytes of a disturbance record and the upkeep of the folders that hold such
 * records. Sample gives a small record of two samples, from which Config and Data are compared
 * literally. The folder tests work on real files under a temporary root and set their times by
 * hand, because age decides what Prune and Store remove.
 */
#include "driverkit/disturbances/comtrade.h"

#include <chrono>
#include <filesystem>
#include <fstream>

#include "support/filetest.h"

namespace comtrade = kit::comtrade;
using namespace std::string_literals;

namespace {

comtrade::Record Sample() {
  const DAY_TIME time{
      .Year = 2024, .Month = 3, .Day = 5, .Hour = 10, .Min = 15, .Sec = 2, .mSec = 50};
  // Commas and line breaks are put into the names on purpose: either would shift the fields of a
  // configuration line.
  return {
      .station = "No,rth\r\n",
      .device = "P1",
      .year = 1999,
      .analogs = {{{.ChannelId = "I,a", .unit = "A", .fAFactor = 0.5, .Primary = 600}, {7, -2}}},
      .digitals = {{{.ChannelId = "trip", .ChannelState = 1}, {false, true}}},
      .rate = 1000,
      .interval = 1000,
      .samples = 2,
      .first = time,
      .trigger = time};
}

class ComtradeFolders : public FileTest {
 protected:
  void Aged(const std::string& path, int hours) {
    Write(path, "x");
    // This has to follow the writing, which sets the time to now.
    std::filesystem::last_write_time(
        root_ + path, std::filesystem::file_time_type::clock::now() - std::chrono::hours(hours));
  }
};

}  // namespace

TEST(Comtrade, TextsOfDevicesDontBreakTheConfiguration) {
  EXPECT_EQ(comtrade::Config(Sample(), {}),
            "North,P1,1999\r\n2,1A,1D\r\n1,Ia,,,A, 0.500000, 0.000000,0,0,0,600,0,s\r\n"
            "1,trip,,,1\r\n50\r\n1\r\n1000.000000,2\r\n05/03/2024,10:15:02.050000\r\n"
            "05/03/2024,10:15:02.050000\r\nASCII\r\n");
}

TEST(Comtrade, RowsInEveryForm) {
  comtrade::Record record = Sample();
  EXPECT_EQ(comtrade::Data(record, {}),
            "         1,         0,     7,0\r\n         2,      1000,    -2,1\r\n");
  EXPECT_EQ(comtrade::Data(record, {.lineEnd = "\n", .rows = comtrade::Style::kTabbed}),
            "1,\t   0.0000,\t7,0\n2,\t1000.0000,\t-2,1\n");
  record.binary = true;
  // 17 digitals need two words of 16 bits. In the first sample trip is 0 and the others are 1,
  // which gives FE FF and 01 00. The added channels have no second sample and count as 0 there,
  // leaving 01 00 and 00 00.
  record.digitals.resize(17, {{}, {true}});
  EXPECT_EQ(comtrade::Data(record, {}),
            "\1\0\0\0\0\0\0\0\7\0\xFE\xFF\1\0\2\0\0\0\xE8\3\0\0\xFE\xFF\1\0\0\0"s);
}

TEST_F(ComtradeFolders, ANewRecordPushesOutTheOneThatChangedLongestAgo) {
  const std::string cloud = "/opt/app/NETFILE/provport041_device001/port001";
  for (const auto& [name, hours] :
       {std::pair{"a.cfg", 1}, {"a.dat", 1}, {"b.cfg", 1}, {"b.dat", 5}})
    Aged("/opt/app/COMTRADE/"s + name, hours);
  Aged(cloud + "/old.zip", 2);
  Aged(cloud + "/new.zip", 1);
  const std::string clouds[] = {root_ + cloud,
                                root_ + "/opt/app/NETFILE/provport042_device001/port001"};
  // The 4 limits the files of the record folder, the 1 those of a cloud folder. Of record b just
  // the data file is old, yet b.cfg goes with it. The second cloud folder doesn't exist yet.
  ASSERT_TRUE(comtrade::Store({"save", "copy", "prune", 4, 1}, "c", Sample(), {}, clouds));

  EXPECT_TRUE(Read("/opt/app/COMTRADE/c.cfg").starts_with("North,"));
  EXPECT_FALSE(Exists("/opt/app/COMTRADE/b.cfg"));
  EXPECT_EQ(comtrade::Survey(comtrade::RecordFolder()).count, 4);
  EXPECT_EQ(comtrade::Survey(clouds[0]).oldest, "new.zip");
  for (const std::string& folder : clouds)
    EXPECT_EQ(comtrade::Survey(folder, "FaultRecord@").count, 1);
}

// A relay's record of some kilobytes may become a text of megabytes.
TEST_F(ComtradeFolders, RecordsTakeATenthOfTheDiskAtMost) {
  Folder("/opt/app/COMTRADE");
  const std::string folder = comtrade::RecordFolder();
  const std::uintmax_t disk = std::filesystem::space(folder).capacity;
  const auto before = std::filesystem::file_time_type::clock::now() - std::chrono::minutes(1);
  for (int i = 0; i < 4; ++i)
    for (const char* end : {".dat", ".cfg"}) {
      const std::string path = folder + "/" + std::to_string(i) + end;
      std::ofstream{path};
      if (std::string_view(end) == ".dat") std::filesystem::resize_file(path, disk / 25);  // sparse
      std::filesystem::last_write_time(path, before + std::chrono::seconds(i));
    }
  // Each record takes 4 % of the disk, four take 16 %. Records 0 and 1 have to go, since three
  // would still be 12 %; the limit of 100 files plays no part. The result is the number of files
  // found before.
  EXPECT_EQ(comtrade::Prune("prune", folder, 100), 8);
  EXPECT_EQ(comtrade::Survey(folder).count, 4);
  EXPECT_FALSE(Exists("/opt/app/COMTRADE/1.cfg"));
  // Record 3 alone now takes 20 %, more than the tenth, and is still kept.
  std::filesystem::resize_file(folder + "/3.dat", disk / 5);
  comtrade::Prune("prune", folder, 100);
  EXPECT_EQ(comtrade::Survey(folder).count, 2) << "the newest one stays";
}

// Else they would be the oldest files for ever, and the folder grows without end.
TEST_F(ComtradeFolders, WhateverItsNameTheOldestGoes) {
  for (const auto& [name, hours] : {std::pair{"W0102$12$20240305_101502.123.cfg", 4},
                                    {"W0102$12$20240305_101502.123.dat", 3},
                                    {"soe.log", 2},
                                    {"W0102$13$20240305_101502.456.cfg", 1}})
    Aged("/opt/app/COMTRADE/"s + name, hours);
  // One call removes one record here, even if the limit of 1 isn't reached by it: first the pair
  // of 4 and 3 hours, then soe.log.
  for (const int left : {2, 1}) {
    comtrade::Prune("prune", comtrade::RecordFolder(), 1);
    EXPECT_EQ(comtrade::Survey(comtrade::RecordFolder()).count, left);
  }
}

TEST_F(ComtradeFolders, ARecordWithoutItsDataGetsNoConfiguration) {
  // A folder in the place of the data file makes writing it fail, even for root.
  Folder("/opt/app/COMTRADE/c.dat");
  EXPECT_FALSE(comtrade::Store({"save", "copy", "prune", 4, 1}, "c", Sample(), {}, {}));
  EXPECT_EQ(comtrade::Survey(comtrade::RecordFolder()).count, 0);
}
