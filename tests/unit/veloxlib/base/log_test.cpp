/*
 * Checks what reaches the running log, and when the log is turned over to its ".1" file. The
 * fixture gives each test a folder under the test's root and a fixed clock, so the stamp at the
 * head of a line is known to the character. The size limit is a global that tests may lower, and
 * TearDown sets it back for those that follow.
 */
#include "base/log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <thread>
#include <vector>

#include "base/lock.h"
#include "support/filetest.h"

namespace {
constexpr char kLog[] = "/opt/app/veloxrunning.log";

class RunningLog : public FileTest {
 protected:
  void SetUp() override {
    FileTest::SetUp();
    Folder("/opt/app");
    // This moment is 16:00 UTC, and the log shows midnight, eight hours ahead. The quarter second
    // appears as .250000.
    SetTestClock(1709308800.25);
  }
  void TearDown() override {
    dbglogfilesize = 419430400;
    FileTest::TearDown();
  }
};
}  // namespace

TEST_F(RunningLog, LinesTellTimeThreadAndPlace) {
  VLOG("port %d opened\n", 7);
  EXPECT_THAT(Read(kLog),
              testing::MatchesRegex("2024-03-02_00:00:00.250000: pid-[0-9]+ tid-[0-9]+ - "
                                    "\\[log_test, TestBody, [0-9]+\\] port 7 opened\n"));
}

TEST_F(RunningLog, LongLinesAreWhole) {
  const std::string text(5000, 'x');
  mylog1("%s|\n", text.c_str());
  EXPECT_THAT(Read(kLog), testing::EndsWith("x|\n"));
  // The stamp, with its colon and blank, takes 28 characters, and the "|" and the line end take 2.
  EXPECT_EQ(Read(kLog).size(), 28 + 5000 + 2u);
}

TEST_F(RunningLog, TurnsOverOnceItHasOutgrownItsLimit) {
  dbglogfilesize = 1024;
  const std::string text(1100, 'x');
  mylog1("first %s\n", text.c_str());
  // The first line alone outgrows 1024 bytes, so the log has already been moved away.
  EXPECT_FALSE(Exists(kLog));
  mylog1("second\n");
  mylog1("third %s\n", text.c_str());
  // "second" began a new log and "third" outgrew it, so the ".1" file now holds these two.
  EXPECT_THAT(Read("/opt/app/veloxrunning.log.1"),
              testing::AllOf(testing::HasSubstr("second"), testing::HasSubstr("third")));
  // The log would hold just 35 bytes, far below the limit, and yet it doesn't stay.
  dbglogfilesize = 1000;  // the disk is nearly full
  mylog1("fourth\n");
  EXPECT_FALSE(Exists(kLog));
}

TEST_F(RunningLog, MakesAMissingFolderThatCanBeEntered) {
  std::filesystem::remove(root_ + "/opt/app");
  mylog1("lost\n");
  // Only this second line is required to arrive, as the first one meets the missing folder.
  mylog1("kept\n");
  struct stat info {};
  ASSERT_EQ(stat((root_ + "/opt/app").c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 0777, 0755u);
  EXPECT_THAT(Read(kLog), testing::HasSubstr("kept"));
  std::filesystem::remove_all(root_ + "/opt");
  mylog1("nowhere\n");  // and no harm done
}

TEST_F(RunningLog, OutlivesTheProcessLock) {
  pthread_mutex_destroy(&velox_mutex);
  VeloxLock refused;
  mylog1("the last word\n");
  EXPECT_THAT(Read(kLog), testing::HasSubstr("the last word"));
}

TEST_F(RunningLog, ThreadsDoNotMixTheirLines) {
  std::vector<std::thread> writers;
  for (int writer = 0; writer < 4; ++writer)
    writers.emplace_back([] {
      for (int i = 0; i < 100; ++i) mylog1("a line of %s\n", "its own");
    });
  for (auto& writer : writers) writer.join();
  std::istringstream lines(Read(kLog));
  int count = 0;
  // Behind the 28 characters of the stamp the text must be whole. Two mixed lines would fail here
  // or in the count, 4 writers times 100 lines.
  for (std::string line; std::getline(lines, line); ++count)
    EXPECT_EQ(line.substr(28), "a line of its own");
  EXPECT_EQ(count, 400);
}
