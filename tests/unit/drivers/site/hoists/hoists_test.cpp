/*
 * Checks the SHENGJIANGJIANDTAJI driver, which listens to the monitors of hoists and tower cranes,
 * spreads their values over points and passes them on to platforms. Frame builds a monitor's
 * message, and the templates say which points its sections fill. Most tests receive such frames on
 * port 0 and look at the points, their validity or the packet for port 1. Where a second port
 * stands for a platform, its point names decide how many bytes a value takes. The last test turns
 * the driver round and lets it send the frames itself.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "base/paths.h"
#include "unit/drivers/site/line.h"

namespace {

// Its timer does nothing, so a platform's port offers its points and names without sending
// anything.
const FUNCTION_CALL kIdle{.Timer = [](int) {}};
// Two monitors with eight fields each, at addresses 1 and 2. The first names no template and gets
// shengjiangji.inf, the second gets tarji.inf.
const std::string kDevices = "2,1,0,,,,,,,2,0,tarji,,,,,,end";
// Behind a section's name stand its first point, counted from 1, and the number of points. The
// crane's REALDATACMD,11,4 thus fills analog(10) to analog(13).
const PortBench::Files kTemplates{
    {"inf/shengjiangji.inf", "1,PARAMCMD,1,2\n1,STATUSCMD,1,7"},
    {"inf/tarji.inf", "1,PARAMCMD,3,1\n1,REALDATACMD,11,4\n1,STATUSCMD,9,8"}};

// The count covers the section byte and the 21 fixed bytes, so 22, and the values. Of the fixed
// bytes, 2F is told to the cloud as version 2.f, the digits up to 34 32 as number 42 and 41 as the
// operator A.
std::string Frame(const char* address, const char* section, const std::string& values) {
  const auto count = static_cast<BYTE>(22 + FromHex(values).size());
  return Crc(address + (" 03 " + ToHex(&count, 1)) + " " + section +
             " 2F 30 30 30 30 30 30 30 30 30 30 34 32 41 00 00 00 00 00 00 00 " + values);
}

TEST(Hoists, EachMonitorHasItsOwnPointsAndItsOwnSilence) {
  // The platform's port knows the crane's points 11 to 13.
  PortBench gateway{
      {BenchPort{.protocol = "SHENGJIANGJIANDTAJI", .settings = "1,31,,,4,0,2,0," + kDevices},
       BenchPort{.protocol = "ZLAQJG",
                 .forwarding = true,
                 .analogs = 3,
                 .digitals = 0,
                 .counters = 0,
                 .points = "1,11,,3",
                 .names = "运行方向,状态,高度",
                 .driver = &kIdle}},
      kTemplates};
  // 02 03 FF looks like a header that announces 255 bytes. The driver must not wait for them, but
  // find the real frame behind it.
  gateway.receive("02 03 FF " + Frame("02", "02", "01 09 80 FF FF 05"));  // the last value is cut
  EXPECT_EQ(std::vector({gateway.analog(10), gateway.analog(11), gateway.analog(12)}),
            std::vector<float>({1, 128, -1}));
  EXPECT_EQ(gateway.ai(13).AiState, 0);
  EXPECT_EQ(gateway.digital(15), 1);
  // Digitals 30 and 31 tell which monitors are online, and they begin at the 31 of the settings.
  // Only the crane has been heard so far.
  EXPECT_EQ(std::vector({gateway.digital(30), gateway.digital(31)}), std::vector({0, 1}));

  gateway.run(20s);
  gateway.receive(Frame("01", "00", "07 00 08 00"));
  // By now the crane has been silent for 35 s and the hoist for 15 s, so only the crane's points
  // may turn invalid.
  gateway.run(15s);
  EXPECT_EQ(gateway.ai(12).AiState + gateway.di(15).DiState + gateway.digital(31), 0);
  EXPECT_EQ(gateway.ai(1).AiState + gateway.digital(30), 2);
  EXPECT_EQ(gateway.toolMessages.back().data, std::vector<BYTE>({1, 0}));
}

// Of two cages with one template, the platform would hear either one's load as the first one's.
TEST(Hoists, MonitorsThatShareTheirPointsAreTold) {
  const struct {
    // Points 1 to 4 and 5 to 8 don't meet, but 1 to 4 and 4 to 7 share number 4. The same goes for
    // digitals: 1 to 7 and 8 to 14 are apart.
    const char *first, *second, *told;
  } cases[] = {
      {"1,REALDATACMD,1,4\n1,STATUSCMD,1,7", "1,REALDATACMD,5,4\n1,STATUSCMD,8,7", ""},
      {"1,REALDATACMD,1,4", "1,REALDATACMD,4,4", "devices 1 and 2 share analog 4;"},
      {"1,REALDATACMD,1,4\n1,STATUSCMD,1,7", "1,REALDATACMD,5,4\n1,STATUSCMD,1,7",
       "devices 1 and 2 share digital 1;"},
  };
  for (const auto& [first, second, expected] : cases) {
    const PortBench port{"SHENGJIANGJIANDTAJI",
                         "0,0,,,40,0,2,0," + kDevices,
                         {{"inf/shengjiangji.inf", first}, {"inf/tarji.inf", second}}};
    std::ifstream log(FilePath(paths::kRunningLog));
    std::string told;
    for (std::string line; std::getline(log, line);)
      if (line.find("share") != line.npos) told += line.substr(line.find("devices")) + ";";
    EXPECT_EQ(told, expected);
  }
}

// Its frames also tell whether it is crowded, and a trip what it was like.
TEST(Hoists, TheStatusPointsShowTheStatusOnly) {
  PortBench gateway{
      {BenchPort{.protocol = "SHENGJIANGJIANDTAJI", .settings = "0,0,,,40,0,2,0," + kDevices},
       BenchPort{.protocol = "ZLAQJG",
                 .forwarding = true,
                 .analogs = 3,
                 .digitals = 0,
                 .counters = 0,
                 .names = "是否超员,状态,状态",
                 .driver = &kIdle}},
      {{"inf/shengjiangji.inf", "2,REALDATACMD,1,2\n1,OPCYCLCMD,3,1\n1,STATUSCMD,1,7"}}};
  // The second round would show it if the trip had touched the status points, since the real data
  // is then read against what the trip left. The trip's value of 2 has its own point, analog(2).
  for (int i = 0; i < 2; ++i) {
    gateway.receive(Frame("01", "02", "01 08"));
    gateway.receive(Frame("01", "03", "02"));
    EXPECT_EQ(gateway.analog(2), 2);
    std::string shown;
    for (int point = 0; point < 7; ++point) {
      shown += std::to_string(gateway.digital(point));
      EXPECT_EQ(gateway.di(point).Alter, 0) << point;
    }
    EXPECT_EQ(shown, "0011000");
  }
}

// It sends them rarely.
TEST(Hoists, ParametersOutlastAChangeOver) {
  const BenchPort port{
      .protocol = "SHENGJIANGJIANDTAJI", .settings = "0,0,,,10,0,2,0," + kDevices, .pair = "1,2"};
  PortBench pair{{port, port}, kTemplates};
  pair.receive(Frame("01", "01", "07 00 08 00"));
  pair.close(0);
  // Port 1 hears the hoist for 30 s while port 0 is closed. Those frames hold no values, so they
  // keep the monitor online but don't bring the parameters again.
  for (int i = 0; i < 30; ++i) {
    pair.run(1s);
    pair.receive(Frame("01", "02", ""), 1);
  }
  pair.open(0);
  pair.run(5s);
  // 08 00 is the second parameter, 8 with its low byte first. The product is 8 only if the point
  // is still valid.
  EXPECT_EQ(pair.analog(1) * pair.ai(1).AiState, 8);
}

// It is told when the hoist has been used.
TEST(Hoists, TheLastTripOutlastsTheNight) {
  PortBench gateway{
      {BenchPort{.protocol = "SHENGJIANGJIANDTAJI", .settings = "0,0,,,10,0,2,0," + kDevices}},
      {{"inf/shengjiangji.inf", "1,REALDATACMD,1,1\n1,OPCYCLCMD,3,1"}}};
  for (int second = 0; second < 600; second += 5) {
    gateway.receive(Frame("01", "02", "07 00"));
    // The trip comes at 0, 20, 40, 60 and 80 s and then no more, while real data goes on every 5
    // s. At 600 s the trip's point must still be valid.
    if (second < 100 && second % 20 == 0) gateway.receive(Frame("01", "03", "08 00"));
    gateway.run(5s);
  }
  EXPECT_EQ(gateway.ai(0).AiState + gateway.ai(2).AiState, 2);
}

TEST(Hoists, APointThatTheCloudDoesntKnowBorrowsNoName) {
  PortBench gateway{
      {BenchPort{.protocol = "SHENGJIANGJIANDTAJI", .settings = "0,0,,,,2,0,0," + kDevices},
       BenchPort{.protocol = "MQTTPUBSUB",
                 .forwarding = true,
                 .analogs = 1,
                 .digitals = 0,
                 .counters = 0,
                 .names = "时刻",
                 .driver = &kIdle}},
      kTemplates};
  // The packets of port 1 go into this ring, so it has to exist before the first frame comes.
  initCpsbSmzzjMqttPacketDataInfo(1);
  // The first frame leaves no packet before that of the second. FE FF is -2 for the crane's
  // parameter at analog 3, and as the platform has no name for that point, it gets ai_1a3, from
  // port 1 and analog 3.
  gateway.receive(Frame("02", "04", "01 00") + " " + Frame("02", "01", "FE FF"));
  EXPECT_EQ(TakePacket(1), R"(7 [{"sensor_device_id":2,"device_num":42,"device_version":"2.f",)"
                           R"("operator_name":"A","port_id":0,"ainame":"ai_1a3","sdata":-2}])");
  EXPECT_EQ(gateway.ai(2).AiState, 0);
}

TEST(Hoists, APointThatIsntForwardedKeepsItsWidth) {
  PortBench gateway{{BenchPort{.protocol = "SHENGJIANGJIANDTAJI",
                               .settings = "0,0,,,,0,2,0," + kDevices,
                               .names = ",,,,,,,,,,是否超员,载重,高度"},
                     BenchPort{.protocol = "ZLAQJG",
                               .forwarding = true,
                               .analogs = 2,
                               .digitals = 0,
                               .counters = 0,
                               .points = "1,12,,2",
                               .names = "载重,高度",
                               .driver = &kIdle}},
                    kTemplates};
  // The platform takes only points 12 and 13, so the width of point 11 comes from the port's own
  // names: one byte. Read as two, 01 14 would be one value, and 20 and 42 would be lost.
  gateway.receive(Frame("02", "02", "01 14 00 2A 00"));
  EXPECT_EQ(std::vector({gateway.analog(10), gateway.analog(11), gateway.analog(12)}),
            std::vector<float>({1, 20, 42}));
}

TEST(Hoists, AForwardingPortPlaysEverySection) {
  PortBench port{{BenchPort{.protocol = "SHENGJIANGJIANDTAJI",
                            .settings = "0,0,abcd,,,0,0,0," + kDevices,
                            .forwarding = true}}};
  // The monitors take turns through sections 01, 02 and 03. The third byte counts what follows
  // without the CRC: 1A is 26, or 22 and four bytes of values, and the frame has 26 + 5 = 31
  // bytes.
  for (const char* head : {"01 03 1A 01 14", "02 03 1E 01 2F", "01 03 24 02 14", "02 03 2D 02 2F",
                           "01 03 26 03 14", "02 03 24 03 2F"}) {
    const std::string frame = Next(port, 0, 11s);
    ASSERT_THAT(frame, testing::StartsWith(head));
    EXPECT_EQ(FromHex(frame).size(), FromHex(head)[2] + 5U);
    EXPECT_EQ(frame, Crc(frame.substr(0, frame.size() - 6)));
  }
  // After one round through the sections the port rests, so nothing may leave for another 19 s.
  EXPECT_EQ(Next(port, 0, 19s), "");
}

}  // namespace
