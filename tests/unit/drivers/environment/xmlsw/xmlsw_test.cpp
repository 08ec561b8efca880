/*
 * Checks the driver XMLSW in its two uses. With Site it turns the points of port 0 into an XML
 * document about once a minute, which document() waits for and takes from the working directory.
 * With kCollecting it reads framed bytes from its line, counts what is sound, wrong or lost, and
 * repeats queued commands until a frame answers. The right to send decides whether a document is
 * written at all.
 */
#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "base/paths.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "route/commands.h"
#include "support/portbench.h"

namespace {

namespace fs = std::filesystem;

constexpr double kEight = 1709280000;  // 2024-03-01 08:00:00

// Its server's address is one that TCP refuses to call, so that nothing leaves this machine.
struct Site : PortBench {
  // SamplingTime is local time, so the zone has to be UTC for kEight to print as 08:00:00. The
  // document has a bare file name, hence the change of directory; home is set before this body
  // runs and lets the destructor go back.
  Site()
      : PortBench({BenchPort{.protocol = "bypass"},
                   BenchPort{.protocol = "XMLSW",
                             .settings = "0,0,,,a&b,<\"7,user,dev1,,1,1,codes,end",
                             .forwarding = true,
                             .analogs = 3,
                             .digitals = 0,
                             .counters = 0,
                             .points = "1,1,10,2,1,99,,1",
                             .link = "9642,255.255.255.255,1,0,0.0.0.0,0"}},
                  {{"inf/codes.inf", "2,YC,\n,,70001,5,\n"}}) {
    setenv("TZ", "UTC0", 1);
    tzset();
    fs::current_path(FilePath(paths::kAppFolder));
    kit::MarkInvalid(0, PNT_AI, 0, 32);  // read, and without values
  }
  ~Site() { fs::current_path(home); }

  // Takes away the next document. The clock stands at that time until its upload has written it.
  std::string document(double time) {
    // The sleep gives real time to work that the bench's clock doesn't drive. If no document
    // comes, the loop ends after 30000 turns and the text is empty. Removing the file keeps the
    // next call from reading it again.
    for (int i = 0; i < 30000 && !fs::exists(kFile); ++i) {
      SetTestClock(time);
      run(30ms);
      std::this_thread::sleep_for(1ms);
    }
    std::ifstream file(kFile);
    fs::remove(kFile);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  static constexpr char kFile[] = "TVR_6042.xml";
  const fs::path home = fs::current_path();
};

TEST(Xmlsw, TheDocumentHasARecordForEachPointThatThePortHas) {
  Site site;
  site.setAnalog(0, 12.5f);
  site.setAnalog(1, -1);
  // The list of codes names 70001, and the second record counts on to 70002. The third analog has
  // neither code nor value and still gets its record, with zeros.
  const std::string end = "\tSamplingTime=\"2024-03-01 08:00:00\"\t/>\n";
  EXPECT_EQ(site.document(kEight),
            "<?xml version='1.0' encoding=\"GB2312\"?>\n"
            "<EMSiteData\tEMGUID=\"a&amp;b\"\tSiteId=\"&lt;&quot;7\""
            "\txmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">\n"
            "\t<UploadData>\n"
            "\t\t<EMDataRecord\tCode=\"70001\"\tValue=\"12.500000\"\tStatus=\"1\"" +
                end + "\t\t<EMDataRecord\tCode=\"70002\"\tValue=\"-1.000000\"\tStatus=\"1\"" + end +
                "\t\t<EMDataRecord\tCode=\"0\"\tValue=\"0.000000\"\tStatus=\"0\"" + end +
                "\t</UploadData>\n</EMSiteData>\n");
}

TEST(Xmlsw, AnInvalidPointHasNoValue) {
  Site site;
  site.setAnalog(0, 12.5f);
  kit::MarkInvalid(0, PNT_AI, 0, 1);
  EXPECT_THAT(site.document(kEight),
              testing::HasSubstr("Code=\"70001\"\tValue=\"0.000000\"\tStatus=\"0\""));
}

TEST(Xmlsw, UploadsWithTheRightToSendEveryMinute) {
  Site site;
  const auto right = [](BYTE held) {
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = held;
  };
  right(0);
  site.run(4s);
  right(1);
  site.run(60ms);
  kit::MarkInvalid(0, PNT_AI, 0, 32);  // what the twin has read is read anew
  // A document written during the four seconds without the right would be found here first, with
  // another time in it.
  EXPECT_THAT(site.document(kEight + 5), testing::HasSubstr("08:00:05"));
  // After 59 s nothing may have been written yet, or the time would be earlier than 08:01:05. The
  // half second in 65.5 is dropped, not rounded up.
  site.run(59s);
  EXPECT_THAT(site.document(kEight + 65.5), testing::HasSubstr("08:01:05"));
}

// Four bytes of head, four of length, the data, a CRC-16 and four of tail. Without data the CRC
// keeps its start value FF FF.
const std::string kEmptyFrame = "68 68 16 16 00 00 00 00 FF FF 55 AA 55 AA";
const BenchPort kCollecting{.protocol = "XMLSW", .settings = "0,0,,,,,,,,1,1,,end", .retry = 1};

TEST(Xmlsw, CountsWhatItsLineBrings) {
  // The digits 1 to 9 are the usual test text for a CRC. The Modbus variant gives 0x4B37, sent low
  // byte first, so 37 4B is right and 4B 37 is wrong.
  const std::string digits = "68 68 16 16 09 00 00 00 31 32 33 34 35 36 37 38 39 ";
  // A frame with the nine digits has 4 + 4 + 9 + 2 + 4 = 23 bytes, all counted as errors when its
  // CRC or tail is wrong. An impossible length costs the 8 bytes up to its end, and the sound
  // frame behind it is still read.
  const struct {
    std::string bytes;
    std::array<int, 3> soundErrorsLost;
  } cases[] = {
      {kEmptyFrame, {1, 0, 0}},
      {"01 68 " + digits + "37 4B 55 AA 55 AA", {1, 2, 0}},
      {digits + "4B 37 55 AA 55 AA", {0, 23, 1}},
      {digits + "37 4B 55 AA 55 AB " + kEmptyFrame, {1, 23, 0}},
      {"68 68 16 16 FF FF FF FF " + kEmptyFrame, {1, 8, 0}},
      {ToHex(std::vector<BYTE>(700).data(), 700), {0, 601, 0}},
  };
  for (const auto& c : cases) {
    PortBench port{{kCollecting}};
    for (const BYTE byte : FromHex(c.bytes)) port.receive(std::vector{byte});
    const std::array books{SioParam[0].m_psVelox->RevCmdFlag != 0 ? 1 : 0,
                           static_cast<int>(SioParam[0].ErrMsgNum),
                           static_cast<int>(SioParam[0].LostSyncCnt)};
    EXPECT_EQ(books, c.soundErrorsLost) << c.bytes;
  }
}

TEST(Xmlsw, RepeatsAQueuedCommandUntilAFrameAnswersIt) {
  PortBench port{{kCollecting}};
  port.run(30ms);
  // With retry at 1 a command leaves twice at most: 01 gives way to 02 after its repeat, and the
  // empty frame then answers 02 before that is repeated.
  for (const char* command : {"\x01", "\x02"}) PutPollCmdToBuf(0, 0, 0, command, 1, 0);
  port.run(2500ms);
  EXPECT_EQ(port.sent(), "01 | 01 | 02");
  port.receive(kEmptyFrame);
  port.run(3s);
  EXPECT_EQ(port.sent(), "");
}

TEST(Xmlsw, RefusesAControl) {
  PortBench port{{kCollecting}};
  BYTE execute[] = {0, 0, 0, 0, 1, 0, 0, 0, 2, 1};
  EXPECT_EQ(SendYkYtCommand_web(0, execute, sizeof execute), SendResult::kRefusedByDriver);
}

}  // namespace
