#include "process/runstatistics.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/log.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "link/tool/transfer/upgrade.h"
#include "records/state.h"

namespace {

class Statistics : public ::testing::Test {
 protected:
  Statistics()
      : root_(std::filesystem::temp_directory_path() /
              ("statistics-" + std::to_string(::getpid()))) {
    std::filesystem::remove_all(root_);
    SetPathRoot(root_.string());
    ResetSharedState();
  }
  ~Statistics() override {
    SetPathRoot("");
    std::filesystem::remove_all(root_);
  }
  void Put(const char* path, const char* text) {
    const std::filesystem::path file = FilePath(path);
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file) << text;
  }
  std::filesystem::path root_;
};

CPU_OCCUPY Sample(DWORD user, DWORD system, DWORD idle) { return {"cpu", user, 0, system, idle}; }

}  // namespace

TEST_F(Statistics, OnePassFillsTheRecord) {
  Put(paths::kUptime, "90061.25 1234.5\n");
  Put(paths::kCpuStat, "cpu  120 0 110 770 5 6\ncpu0 1 2 3 4\n");
  Put(paths::kMemInfo,
      "MemTotal: 2097152 kB\nMemFree: 100 kB\nMemAvailable: 524288 kB\nBuffers: 1 kB\n");
  Put(paths::kRoute, "eth1 and more\nsecond\n");
  DsDedurizuvu.cpu_stat0 = Sample(100, 100, 700);
  vtruninfo_stastics();
  EXPECT_STREQ(DsDedurizuvu.uptimestr, "1 days,1:1");
  EXPECT_EQ(int{DsDedurizuvu.cpu_use}, 30);
  EXPECT_DOUBLE_EQ(double{DsDedurizuvu.memory.total}, 2.0);
  EXPECT_DOUBLE_EQ(double{DsDedurizuvu.memory.used_rate}, 75.0);
  EXPECT_STREQ(DsDedurizuvu.route, "eth1");
  EXPECT_GT(double{DsDedurizuvu.disk_total}, 0);
}

TEST_F(Statistics, LogsGoOnWhenTheDiskHasRoomAgain) {
  Put(paths::kRunningLog, "");
  const int highest = dbglogfilesize.exchange(0);  // it was full
  vtruninfo_stastics();
  EXPECT_GE(dbglogfilesize, 1024);
  EXPECT_LE(dbglogfilesize, highest);
  EXPECT_GT(std::filesystem::file_size(FilePath(paths::kRunningLog)), 0U);
  dbglogfilesize = highest;
}

TEST_F(Statistics, OldKernelsHaveNoAvailableMemory) {
  Put(paths::kMemInfo, "MemTotal: 1000 kB\nMemFree: 100 kB\nBuffers: 150 kB\nCached: 250 kB\n");
  EXPECT_NEAR(double{get_memocupy().used_rate}, 50.0, 1e-9);
}

TEST_F(Statistics, MissingFilesLeaveTheFiguresAlone) {
  DsDedurizuvu.memory.used_rate = 42;
  vtruninfo_stastics();
  EXPECT_EQ(int{DsDedurizuvu.cpu_use}, 0);
  EXPECT_DOUBLE_EQ(double{DsDedurizuvu.memory.used_rate}, 42);
  EXPECT_STREQ(DsDedurizuvu.route, "none");
}

TEST(CpuLoad, SurvivesWrappedCountersAndNonsense) {
  const CPU_OCCUPY old = Sample(0xFFFFFFF0, 10, 0xFFFFFFFF);
  const CPU_OCCUPY now = Sample(34, 10, 49);  // 50 busy, 50 idle
  EXPECT_EQ(cal_cpuoccupy(&old, &now), 50);
  EXPECT_EQ(cal_cpuoccupy(&now, &now), 0);
  const CPU_OCCUPY back = Sample(40, 10, 45);  // idle went back
  EXPECT_EQ(cal_cpuoccupy(&now, &back), 0);
}

TEST_F(Statistics, AStalledTransferIsReleased) {
  Put(paths::kImageTemp, "half an image");
  static int freed;
  freed = 0;
  FreeTransferBuffers = [] { ++freed; };
  lastIdx = 3;
  SetTestClock(1709280000);
  heap_free_update_backup_resource();
  EXPECT_EQ(freed, 1);
  EXPECT_EQ(lastIdx, -1);
  EXPECT_DOUBLE_EQ(downloadTime, 1709280000);
  EXPECT_FALSE(std::filesystem::exists(FilePath(paths::kImageTemp)));
  FreeTransferBuffers = nullptr;
  SetTestClock(-1);
}
