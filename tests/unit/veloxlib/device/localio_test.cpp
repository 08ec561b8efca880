/*
 * Runs the local inputs, outputs and log files against a temporary root, with the clock and the
 * time zone fixed so that whole files can be compared byte for byte. Inputs and outputs are small
 * files that hold one character, and one test reads an output while it is being set. The packet
 * log must stay in its folder and within its size and number of files, and the gate counters must
 * carry on from the file they were last written to.
 */
#include "device/localio.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/log.h"
#include "support/filetest.h"

namespace {
class LocalFiles : public FileTest {
 protected:
  void SetUp() override {
    FileTest::SetUp();
    // Names and stamps are in local time, so without this they would depend on the machine.
    setenv("TZ", "UTC0", 1);
    tzset();
    SetTestClock(1709294400.25);  // 2024-03-01 12:00:00.250
  }
};
}  // namespace

TEST_F(LocalFiles, InputsAndOutputsAreOneCharacter) {
  Write("/var/run/di_number", "12\n");
  Write("/var/run/di3", "10");
  // Only the first character counts: the blank here reads as 0, while "10" above reads as 1.
  Write("/var/run/di4", " 1");
  int n = 0, status = 0;
  EXPECT_EQ(get_di_num(&n), 0);
  EXPECT_EQ(n, 12);
  EXPECT_EQ(get_di_value(3, &status), 0);
  EXPECT_EQ(status, 1);
  EXPECT_EQ(get_di_value(4, &status), 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(get_di_value(5, &status), -1);
  EXPECT_EQ(get_do_num(&n), -1);
  // A count that can't be read is set to 0; the 12 from the inputs doesn't stay.
  EXPECT_EQ(n, 0);
  EXPECT_EQ(exec_do_set(3, 1), 1);
  EXPECT_EQ(get_do_value(3, &status), 0);
  EXPECT_EQ(status, 1);
  // A value other than 1 is written as 0.
  EXPECT_EQ(exec_do_set(3, 2), 1);
  EXPECT_EQ(Read("/var/run/do3"), "0");
}

TEST_F(LocalFiles, SettingAnOutputAgainDoesNotDropIt) {
  Write("/var/run/do3", "1");
  std::atomic<bool> done = false;
  std::atomic<int> dropped = 0;
  std::thread relay([&] {
    // Reads without pause while the other thread writes. A file emptied before it is filled again
    // would be seen as a failure or a 0.
    for (int status = 0; !done;)
      if (get_do_value(3, &status) != 0 || status != 1) ++dropped;
  });
  for (int i = 0; i < 5000; ++i) exec_do_set(3, 1);
  done = true;
  relay.join();
  EXPECT_EQ(dropped, 0);
}

TEST_F(LocalFiles, SerialDevicesAreCounted) {
  Write("/dev/dscom01", "");
  Write("/dev/dscom32", "");
  Write("/dev/dscom33", "");
  // Device numbers end at 32, so dscom33 isn't counted.
  EXPECT_EQ(GetComPortNum(), 2);
}

TEST_F(LocalFiles, PacketLogIsWrittenOnlyIntoItsFolder) {
  const char today[] = "/opt/log/cpsbsmzzjpacketdata2024-03-01.txt";
  // The log's folder is not created: where it is missing, nothing is logged.
  WriteCpsbSmzzjLogDataToFile(4, 2, 0, "note", "data", 4);
  EXPECT_FALSE(Exists("/opt/log"));
  Folder("/opt/log");
  // The note is no format string, and the data ends at its NUL although 12 bytes are given.
  WriteCpsbSmzzjLogDataToFile(4, 2, 0, "%s%n", "100%n\0hidden", 12);
  // The note comes in GB2312 and is written as UTF-8. With 1 as the third value the ports change
  // places, so both entries show the pair in the same order.
  WriteCpsbSmzzjLogDataToFile(2, 4, 1, "\xB0\xA1", "data", 2);
  EXPECT_EQ(Read(today),
            "\n\n2024-03-01_12:00:00.250 端口05<--映射-->端口03 端口05数据接收[%s%n]\n\n100%n\n"
            "\n\n2024-03-01_12:00:00.250 端口05<--映射-->端口03 端口03数据发送[啊]\n\nda\n");
}

// Callers that come and go all day must not fill the disk.
TEST_F(LocalFiles, PacketLogKeepsWithinTheLogLimit) {
  Folder("/opt/log");
  const int usual = dbglogfilesize.exchange(2000);
  for (int i = 0; i < 100; ++i) WriteCpsbSmzzjLogDataToFile(4, 2, 0, "note", "data", 4);
  // The limit is shared by the whole program, so it is put back before the check.
  dbglogfilesize = usual;
  // An entry is 88 bytes, so 100 would make 8800. The margin above 2000 leaves room for the entry
  // that crosses the limit.
  EXPECT_LT(Read("/opt/log/cpsbsmzzjpacketdata2024-03-01.txt").size(), 2200U);
}

TEST_F(LocalFiles, PacketLogDropsItsOwnOldestFileOnly) {
  const std::string own = "/opt/log/cpsbsmzzjpacketdata";
  for (const char* day : {"2024-02-27", "2023-12-31", "2024-02-28"}) Write(own + day + ".txt", "x");
  for (const char* other : {"a.log", "b.log", "c.log", "d.log"})
    Write(std::string("/opt/log/") + other, "x");
  WriteCpsbSmzzjLogDataToFile(0, 1, 2, "", "data", 4);
  WriteCpsbSmzzjLogDataToFile(0, 1, 2, "", "data", 4);
  EXPECT_FALSE(Exists(own + "2023-12-31.txt"));
  // Seven files and today's make eight, less the oldest of its own. The second call finds today's
  // file and removes nothing more.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(root_ + "/opt/log"), {}), 7);
}

TEST_F(LocalFiles, GateCountersGoOnFromTheirFile) {
  Write("/tmp/cpsbcommstaticsdata.txt",
        "ExceptCnt=41\nExceptUpdatetime=then\nImageCommCnt=5\nImageCommUpdatetime=before\n");
  // The first flag counts an exception and the second an image; the pair not flagged is written
  // back as it was.
  WriteCpsbCommDataToFile(TRUE, FALSE);
  EXPECT_EQ(Read("/tmp/cpsbcommstaticsdata.txt"),
            "ExceptCnt=42\nExceptUpdatetime=2024-03-01 12:00:00.250\n"
            "ImageCommCnt=5\nImageCommUpdatetime=before\n");
  // The counter isn't at the start of a line, so its 7 is not taken and counting begins again at
  // 1.
  Write("/tmp/cpsbcommstaticsdata.txt", "garbage ImageCommCnt=7");
  WriteCpsbCommDataToFile(FALSE, TRUE);
  EXPECT_EQ(Read("/tmp/cpsbcommstaticsdata.txt"),
            "ExceptCnt=0\nExceptUpdatetime=\n"
            "ImageCommCnt=1\nImageCommUpdatetime=2024-03-01 12:00:00.250\n");
}
