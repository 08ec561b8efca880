/*
 * Drives the energy upload port through a simulated line and clock. Uploader builds a bench with a
 * plain port 0, which holds the points, and the reporting port 1. A test lets time pass through
 * next(), which decrypts the report that leaves, picks tags out of it with Between() and feeds an
 * HTTP reply back through receive(). What the port still keeps is counted as files by cached().
 * Waiting moves the clock too, so the order and length of the waits decide which half hour is due.
 */
#include <gmock/gmock.h>

#include <fstream>
#include <set>

#include "../conversation.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "crypt/encrypt_common.h"
#include "driverkit/points/image.h"
#include "point/pointimage.h"
#include "support/energyrow.h"
#include "support/spoilt.h"

namespace {

using testing::HasSubstr;

const std::string kKey = "twenty-letters-of-it";

std::string Reply(const std::string& result, const std::string& status = "200 OK") {
  const std::string body =
      "<r><transportEnergyDataResult>" + result + "</transportEnergyDataResult></r>";
  return "HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" +
         body;
}
const std::string kGood = Reply(R"({"RESULT":"true","SERVER_TIME":"2024-03-01 16:10:00"})");

// Gives "none" for a missing tag but "" for an empty one, so a report that never left can't pass
// for one with an empty field. Without a closing tag the rest of the text comes back.
std::string Between(const std::string& text, const std::string& name) {
  const std::size_t start = text.find("<" + name + ">");
  if (start == text.npos) return "none";
  const std::size_t first = start + name.size() + 2;
  return text.substr(first, text.find("</" + name + ">") - first);
}

struct Uploader {
  explicit Uploader(int checkTime = 0, const std::string& key = kKey)
      : bench{{{.protocol = "bypass"},
               {.protocol = kEnergyRow.ProtocolName,
                .settings = "0,0,,,B1,G1,report,127.0.0.1,," + key + ",,,1,a,b,c,end",
                .forwarding = true,
                .analogs = 8,
                .digitals = 8,
                .checkTime = checkTime,
                .retry = 1,
                .driver = &kEnergyRow}}} {
    LiveInChina();
    for (const PNT_KIND kind : {PNT_AI, PNT_DI, PNT_PI}) kit::MarkInvalid(0, kind, 0, 8);
  }

  // The plain text of the next report that leaves.
  std::string next(std::chrono::milliseconds within = 6s) {
    // The key has 20 letters and the cipher takes 24 bytes, hence four zero bytes behind it. A
    // text that can't be decrypted gives "", the same as no report.
    return AES_CBc_PKCS7_BASE64_Decrypt(Between(NextText(bench, 1, within), "message"),
                                        kKey + std::string(4, 0), "9e1c07b4f25d83a6", 24)
        .value_or("");
  }
  std::string nextTime() { return Between(next(), "time"); }
  void receive(const std::string& text) { bench.receive(Ascii(text), 1); }
  long cached() const {
    return std::distance(std::filesystem::directory_iterator(FilePath("/opt/energyreport/02")), {});
  }
  // That many half hours pass without a line.
  void miss(int reports) {
    bench.close(1);
    for (int i = 0; i < reports; ++i) {
      bench.run(100ms);
      // The last step is only 2 minutes: miss(3) covers 16:00, 16:30 and 17:00 and reopens the
      // line at about 17:02, before another report falls due.
      AdvanceTestClock(i + 1 < reports ? 1800 : 120);
    }
    bench.open(1);
  }

  PortBench bench;
};

TEST(EnergyReport, OneLeavesEveryHalfHourAlsoAcrossMidnight) {
  Uploader port;
  // From 16:00 to 23:29, so the 59 s that follow end just before the half hour.
  AdvanceTestClock(7 * 3600 + 29 * 60);
  EXPECT_EQ(port.next(59s), "");
  EXPECT_EQ(port.nextTime(), "20240301233000");
  port.receive(kGood);
  EXPECT_EQ(port.next(70s), "");
  AdvanceTestClock(29 * 60);
  EXPECT_EQ(port.nextTime(), "20240302000000");
}

TEST(EnergyReport, WaitsForTheFirstValuesAsLongAsItsMinuteLasts) {
  for (const bool answers : {true, false}) {
    Uploader port;
    ListenAnew();
    EXPECT_EQ(port.next(40s), "");
    for (int i = 0; i < 8 && answers; ++i) {
      port.bench.setAnalog(i, 7);
      port.bench.setDigital(i, 1);
      port.bench.setCounter(i, 7);
    }
    // With values the report leaves at once; without them it is still held back at 45 s and leaves
    // by 58 s, within the minute of 16:00.
    EXPECT_EQ(port.next(5s) != "", answers);
    if (!answers) {
      EXPECT_NE(port.next(13s), "");
    }
  }
}

TEST(EnergyReport, TheSequenceLivesInItsFile) {
  // The file holds the number to send next. After 65534 comes 0, an empty file counts as 1, and
  // without a file the tag is empty and 1 is left behind.
  const struct {
    const char *stored, *sent, *left;
  } cases[] = {{"41", "41", "42"}, {"65534", "65534", "0"}, {"", "1", "2"}, {nullptr, "", "1"}};
  for (const auto& [stored, sent, left] : cases) {
    Uploader port;
    if (stored != nullptr) std::ofstream(FilePath("/opt/energy_sequence")) << stored;
    EXPECT_EQ(Between(port.next(), "sequence"), sent);
    std::string text;
    std::ifstream(FilePath("/opt/energy_sequence")) >> text;
    EXPECT_EQ(text, left);
  }
}

TEST(EnergyReport, OnlyAGoodResultConfirms) {
  // The whole word counts: "101" contains a 1 and the Chinese text contains the word for success,
  // yet both refuse. Cutting 40 characters off kGood takes the 32 of the closing tags and 8 of the
  // JSON, so the body stays shorter than its Content-Length.
  const std::pair<std::string, bool> cases[] = {
      {kGood, true},
      {Reply("{&quot;RESULT&quot;:&quot;1&quot;}"), true},
      {Reply(R"({"RESULT":" Success"})"), true},
      {Reply(R"({"RESULT":true})"), true},
      {Reply(R"({"RESULT":"False"})"), false},
      {Reply(R"({"RESULT":"0"})"), false},
      {Reply(R"({"RESULT":"101"})"), false},
      {Reply(R"({"RESULT":"invalid key"})"), false},
      {Reply(R"({"RESULT":"上传不成功"})"), false},
      {Reply(R"({"RESULT":" "})"), false},
      {Reply(R"({"INFO":"?"})"), false},
      {Reply(R"({"RESULT":)"), false},
      {Reply(R"({"RESULT":"true"})", "500 Error"), false},
      {"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi", false},
      {kGood.substr(0, kGood.size() - 40), false},
      {"hello", false}};
  for (const auto& [reply, confirms] : cases) {
    SCOPED_TRACE(reply);
    Uploader port;
    const std::string report = port.next();
    // Stops here if nothing left, as an empty report would equal an empty repeat below.
    ASSERT_THAT(report, HasSubstr("<building_id>B1<"));
    for (const char c : reply) port.receive({c});
    EXPECT_EQ(port.cached(), confirms ? 0 : 1);
    EXPECT_EQ(port.next(), confirms ? "" : report);
  }
}

TEST(EnergyReport, KeptOnesFollowOldestFirstAndARefusedOneHoldsNoneUp) {
  Uploader port;
  port.miss(3);
  EXPECT_EQ(port.cached(), 3);
  EXPECT_EQ(port.nextTime(), "20240301160000");
  port.receive(Reply(R"({"RESULT":"false"})"));
  EXPECT_EQ(port.next(4s), "");
  // The refused 16:00 goes behind the others.
  for (const char* time : {"20240301163000", "20240301170000", "20240301160000"}) {
    EXPECT_EQ(port.nextTime(), time);
    port.receive(kGood);
  }
  EXPECT_EQ(port.cached(), 0);
}

TEST(EnergyReport, TheReplyToARepeatDoesNotConfirmTheNextReport) {
  Uploader port;
  port.miss(2);
  EXPECT_EQ(port.nextTime(), "20240301160000");
  EXPECT_EQ(port.nextTime(), "20240301160000");
  port.receive(kGood);
  EXPECT_EQ(port.nextTime(), "20240301163000");
  port.receive(kGood);
  // 16:00 was sent twice, so this second reply belongs to its repeat and 16:30 stays.
  EXPECT_EQ(port.cached(), 1);
  port.receive(kGood);
  EXPECT_EQ(port.cached(), 0);
}

TEST(EnergyReport, TheReplyToTheNextReportDoesNotConfirmOneWhoseReplyWasLost) {
  Uploader port;
  EXPECT_EQ(port.nextTime(), "20240301160000");
  port.receive("HTTP/1.1 500 Error\r\nContent-Length: 60000\r\n\r\n");  // too long to be read
  AdvanceTestClock(1800);
  EXPECT_EQ(port.nextTime(), "20240301163000");
  port.receive(kGood);
  std::set<std::string> taken;
  // Six rounds at most, so a port that never empties its store fails the test instead of hanging
  // it.
  for (int i = 0; i < 6 && port.cached() > 0; ++i) {
    taken.insert(port.nextTime());
    port.receive(kGood);
  }
  EXPECT_THAT(taken, testing::Contains("20240301160000"));
  EXPECT_EQ(port.cached(), 0);
}

TEST(EnergyReport, ThePlatformSetsTheClockOfAPortThatTakesTime) {
  // From 16:00 to the server's 16:10 is 10 minutes; 30 February is no date and moves nothing.
  const struct {
    int checkTime;
    std::string reply;
    int minutes;
  } cases[] = {
      {1, kGood, 10}, {0, kGood, 0}, {1, Reply(R"({"SERVER_TIME":"2024-02-30 1:1:1"})"), 0}};
  for (const auto& [checkTime, reply, minutes] : cases) {
    Uploader port(checkTime);
    const double before = TimeOfDay();
    port.receive(reply);
    EXPECT_EQ(TimeOfDay() - before, minutes * 60);
  }
}

TEST(EnergyReport, NothingIsMadeWithoutAKeyOrTheRightToSend) {
  for (const bool key : {false, true}) {
    Uploader port(0, key ? kKey : "");
    // Each round lacks exactly one of the two: first the key, then the right.
    SetSendRight(!key);
    EXPECT_EQ(Next(port.bench, 1), "");
    EXPECT_EQ(port.cached(), 0);
  }
}

// The fuzz entry below takes only bytes, so it finds its port here; set it before fuzzing starts.
Uploader* attacked;

TEST(EnergyReport, SpoiltRepliesAreSurvived) {
  Uploader port(1);
  attacked = &port;
  EXPECT_TRUE(FuzzWithSpoilt("ENERGYREPORT"));
}

}  // namespace

// All inputs meet the same port, so what one leaves half read is still there for the next.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  attacked->bench.receive(std::vector(data, data + size), 1);
  attacked->bench.run(600ms);
  return 0;
}
