#include <gmock/gmock.h>

#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "point/pointimage.h"
#include "records/state.h"
#include "route/commands.h"
#include "support/portbench.h"

namespace {

// At 2024-03-01 08:00:00.
struct Station : PortBench {
  explicit Station(const std::string& elements, const std::string& points = "",
                   const std::string& code = "4103020010")
      : PortBench({BenchPort{.protocol = "bypass"},
                   BenchPort{.protocol = "SL651",
                             .settings = "0,0,1," + code + ",H,0x1234,1,0,10,4,,end",
                             .forwarding = true,
                             .analogs = 4,
                             .digitals = 0,
                             .counters = 0,
                             .points = points}},
                  {{"inf/sl651.inf", elements}}) {
    setenv("TZ", "UTC0", 1);
    tzset();
    kit::MarkInvalid(0, PNT_AI, 0, 32);  // read, and without values
  }
  std::string elements() {
    run(30ms);
    sent(1);
    run(60ms);
    const std::vector<BYTE> report = FromHex(sent(1));
    return report.size() < 40 ? "no report" : ToHex(report.data() + 37, report.size() - 40);
  }
};

TEST(Sl651, KeepsTheLinkAndReportsEachByItsPeriod) {
  Station station("1,YC,Z,39,N(5,2),1,\n");
  station.setAnalog(0, 12.34f);
  station.run(60ms);
  EXPECT_EQ(station.sent(1),
            "7E 7E 01 41 03 02 00 10 12 34 2F 00 08 02 00 00 24 03 01 08 00 00 03 0D 6A");
  station.run(3800ms);
  EXPECT_EQ(
      station.sent(1),
      "7E 7E 01 41 03 02 00 10 12 34 32 00 1C 02 00 00 24 03 01 08 00 00 F1 F1 41 03 02 00 10 "
      "48 F0 F0 24 03 01 08 00 39 1A 00 12 34 03 8D 67");
  station.run(7s);
  EXPECT_THAT(station.sent(1),
              testing::MatchesRegex("[^|]* 2F 00 08 02 00 01 24 03 01 08 00 04 [^|]*"
                                    ". [^|]* 2F 00 08 02 00 01 24 03 01 08 00 08 [^|]*"
                                    ". [^|]* 32 00 1C 02 00 01 24 03 01 08 00 10 [^|]*"));
  StepTestClock(-12);
  station.run(30ms);
  EXPECT_EQ(station.sent(1), "");
  station.run(10s);
  EXPECT_THAT(station.sent(1), testing::HasSubstr("32 00 1C 02 00 02 24 03 01 08 00 08"));
}

TEST(Sl651, AStationCodeMayHaveHexadecimalDigits) {
  for (const auto& [code, sent] : {std::pair{"00418D2337", "00 41 8D 23 37"},
                                   {" -123", "00 00 00 01 23"},
                                   {"994103020010", "41 03 02 00 10"}}) {
    Station station("", "", code);
    station.run(60ms);
    EXPECT_EQ(station.sent(1).substr(9, 14), sent) << code;
  }
}

TEST(Sl651, TheFirstReportWaitsForItsValues) {
  Station station("1,YC,Z,39,N(5,2),1,\n");
  ListenAnew();
  station.run(9s);
  EXPECT_THAT(station.sent(1), testing::Not(testing::HasSubstr("32 00")));
  for (int i = 0; i < 4; ++i) station.setAnalog(i, 12.34f);
  station.run(60ms);
  EXPECT_THAT(station.sent(1), testing::HasSubstr("39 1A 00 12 34"));
}

TEST(Sl651, AnElementAlwaysHasTheWidthThatItDeclares) {
  const struct {
    std::string format;
    float value;
    const char* element;
  } cases[] = {
      {"N(6,3)", 1.5f, "39 1B 00 15 00"},
      {"N(5,2)", 12.349f, "39 1A 00 12 34"},
      {"N(5,2)", 0.05f, "39 1A 00 00 05"},
      {"N(5.2)", 12.34f, "39 1A 00 12 34"},
      {"N(3)", 41.6f, "39 10 00 42"},
      {"N(2,2)", 0.25f, "39 0A 25"},
      {"N(5,2)", 1e7f, "39 1A 09 99 99"},
      {"N(5,2)", -12.34f, "39 22 FF 00 12 34"},
      {"N(3,1)", -0.01f, "39 11 00 00"},
      {"N(11,3)", 12345678, "39 33 01 23 45 67 80 00"},
      {"N(6,4)", 1.25f, "39 1C 01 25 00"},
      {"X(5,2)", 1, ""},
      {"N", 1, ""},
      {"", 1, ""},
  };
  for (const auto& c : cases) {
    Station station("1,YC,Z,39," + c.format + ",1,\n");
    station.setAnalog(0, c.value);
    EXPECT_EQ(station.elements(), c.element) << c.format << " " << c.value;
  }
}

TEST(Sl651, ReportsThePointsThatHaveAnEntryAndASource) {
  const std::string entries = ",,A,1,N(2),1,\n,,B,2,N(2),1,\n,,C,3,N(2),1,\n";
  const std::string cases[][3] = {
      {"3,YC,\n" + entries, "", "01 08 11 02 08 12"},  // the bare head is the first point's entry
      {"9,YC,Z,39,N(2),1,\n" + entries + entries, "1,1,,1,1,99,,1,1,3,,2",
       "39 08 10 02 08 12 03 08 13"},
      {"", "", ""}};
  for (const auto& [lines, points, elements] : cases) {
    Station station(lines, points);
    for (int i = 0; i < 4; ++i) station.setAnalog(i, static_cast<float>(10 + i));
    EXPECT_EQ(station.elements(), elements) << lines;
  }
}

TEST(Sl651, LeavesOutAnInvalidPoint) {
  Station station("2,YC,A,1,N(2),1,\n,,B,2,N(2),1,\n");
  station.setAnalog(0, 10);
  station.setAnalog(1, 11);
  kit::MarkInvalid(0, PNT_AI, 0, 1);
  EXPECT_EQ(station.elements(), "02 08 11");
}

TEST(Sl651, FindsSoundFramesOfEitherDirectionAndAnswersNone) {
  const std::string up = "7E 7E 01 41 03 02 00 10 00 00 2F 00 08 02 00 05 24 01 05 09 30 00 03 ";
  const std::string down = "7E 7E 41 03 02 00 10 01 00 00 32 80 08 02 00 05 24 01 05 09 30 00 04 ";
  const struct {
    std::string bytes;
    int sound, errors;
  } cases[] = {{up + "1A FC", 1, 0},
               {"00 7E " + down + "4F F6", 1, 0},
               {up + "FC 1A", 0, 25},
               {"7E 7E 01 41 03 02 00 10 00 00 32 0F FF 02 " + up + "1A FC", 1, 0}};
  for (const auto& c : cases) {
    PortBench port{"SL651", "0,0,1,1,H,0,1,0,1,1,,end"};
    for (const BYTE byte : FromHex(c.bytes)) port.receive(std::vector{byte});
    port.run(2s);
    EXPECT_EQ(SioParam[0].m_psVelox->RevCmdFlag != 0 ? 1 : 0, c.sound) << c.bytes;
    EXPECT_EQ(static_cast<int>(SioParam[0].ErrMsgNum), c.errors) << c.bytes;
    EXPECT_EQ(port.sent(), "");
  }
}

TEST(Sl651, RefusesAControl) {
  PortBench port{"SL651", "0,0,1,1,H,0,1,0,1,1,,end"};
  BYTE execute[] = {0, 0, 0, 0, 1, 0, 0, 0, 2, 1};
  EXPECT_EQ(SendYkYtCommand_web(0, execute, sizeof execute), SendResult::kRefusedByDriver);
}

}  // namespace
