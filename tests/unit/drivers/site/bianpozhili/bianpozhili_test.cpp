/*
 * Drives the BIANPOZHILI driver over a simulated line in both of its roles: polling sensors and
 * Modbus devices, and answering a master in their place. A test builds a PortBench from a settings
 * string and template files, takes requests with Next, feeds replies with receive and then
 * compares points and their validity. Longer scenarios leave the answering to Slope, which replies
 * until a device is muted. In the forwarding tests, port 0 is a bypass and port 1 is the line, so
 * requests and replies name port 1. Frames are gone once they are read, so a test must read them
 * in order.
 */
#include "drivers/site/bianpozhili/bianpozhili.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "base/time/xtime.h"
#include "support/runninglog.h"
#include "unit/drivers/site/line.h"

namespace {

// The version reply in AForwardingPortPlaysTheDevices repeats 9, 4, 2019-05-20, 2 and 3 as 09 04
// 07 E3 05 14 and, at its end, 02 03. Tests append the device count and then eight fields per
// device. The seventh chooses the frames: 0 is 00 0A, 1 is 00 14, 2 is 00 15, 4 is the short 55
// frames and 5 is Modbus. For Modbus the eighth names the template; for sensors it is the module
// number as well.
const std::string kPort = "1,1,30,,,9,4,2019-05-20,2,3,,";

// Sensors and Modbus devices that answer for a while. They are known by their module or address,
// and the second channel of module 1 is 102.
struct Slope {
  PortBench& port;
  std::set<int> mute = {};
  std::map<int, int> asked = {};

  void run(std::chrono::milliseconds time) {
    for (; time > 0ms; time -= 10ms) {
      port.run(10ms);
      const std::vector<BYTE> request = FromHex(port.sent());
      if (request.empty()) continue;
      // A first byte of 00 marks the sensors' frames, and 00 0A those that name a channel. Any
      // other first byte is taken for a Modbus address, even the 55 of a short frame, so tests
      // with short frames write their replies themselves.
      const bool modbus = request[0] != 0, channels = request[1] == 0x0A;
      // 00 0A 00 01 03 02 7F gives 100 * 1 + 2 = 102, and 00 14 00 02 01 7F gives 2. Only the low
      // byte of the module number is used.
      const int who = modbus ? request[0] : channels ? 100 * request[3] + request[5] : request[3];
      // Counted before the mute check, so that tries at a silent device show up too.
      ++asked[who];
      if (mute.contains(who)) continue;
      const std::string head = ToHex(request.data(), 4);
      // The single register holds the address in its first byte and is read low byte first: device
      // 3 answers 03 03 02 03 00 and its point shows 3. A request for more registers would not get
      // a full reply.
      if (modbus)
        port.receive(Crc(head.substr(0, 5) + " 02 " + head.substr(0, 2) + " 00"));
      else if (channels)
        port.receive(Crc(head + " 83 " + ToHex(&request[5], 2) + std::string(34, '0'), true));
      else
        port.receive(Crc(head + " 81 " + std::string(32, '0'), true));
    }
  }
};

TEST(Slope, AChannelThatIsNotAnsweredAnyMoreIsInvalid) {
  // The template asks for channels 1 to 2. Each channel has six points, so the second one begins
  // at ai(6).
  PortBench port{"BIANPOZHILI", kPort + "1,0,0,0,1,0,0,0,1,end", {{"inf/1.inf", "1,CJCMD,3,,1,2"}}};
  Slope slope{port};
  slope.run(5s);
  EXPECT_EQ(port.ai(0).AiState + port.ai(6).AiState, 2);
  // The module itself goes on answering for channel 1, so silence has to be noticed per channel.
  slope.mute = {102};
  slope.run(40s);
  EXPECT_EQ(port.ai(0).AiState, 1);
  EXPECT_EQ(port.ai(6).AiState, 0);
  slope.mute = {};
  slope.run(3s);
  EXPECT_EQ(port.ai(6).AiState, 1);
}

TEST(Slope, BehindEachTryOfADeadSensorTheLivingOnesHaveATurn) {
  std::string settings = kPort + "10";
  for (int module = 1; module <= 10; ++module)
    settings += ",0,0,0,1,0,0,1," + std::to_string(module);
  PortBench::Files files;
  for (int module = 1; module <= 10; ++module)
    files["inf/" + std::to_string(module) + ".inf"] = "1,CJCMD,,,,";
  PortBench port{"BIANPOZHILI", settings + ",end", files};
  Slope slope{port};
  slope.run(5s);
  slope.mute = {1, 2, 3, 4, 5, 6, 7, 8, 9};
  slope.run(60s);
  // Only the second minute counts, when the driver has had a minute to find nine sensors dead.
  // Sensor 10 must then be asked at least 45 times in 60 s, and sensor 1 still gets a try. A
  // sensor that was never asked reads as 0 here.
  slope.asked.clear();
  slope.run(60s);
  EXPECT_GE(slope.asked[10], 45);
  EXPECT_GE(slope.asked[1], 1);
}

TEST(Slope, NoiseRevivesNoSensor) {
  PortBench port{"BIANPOZHILI", kPort + "1,0,0,0,1,0,0,1,1,end", {{"inf/1.inf", "1,CJCMD,,,,"}}};
  // A lone FE counts as a sign of life only when it comes twice in a row. Silence breaks the run,
  // and 00 FE doesn't count, so the first seven rounds leave the sensor offline. The FE of the
  // seventh is the first of a run, and the eighth completes it.
  for (const auto& [noise, online] : {std::pair{"FE", 0},
                                      {"", 0},
                                      {"FE", 0},
                                      {"", 0},
                                      {"00 FE", 0},
                                      {"00 FE", 0},
                                      {"FE", 0},
                                      {"FE", 1}}) {
    ASSERT_NE(Next(port, 0, 40s), "");
    port.receive(noise);
    EXPECT_EQ(port.digital(0), online) << noise;
  }
}

TEST(Slope, AMissingTemplateMovesNobodysPoints) {
  // With as many points as the other templates have, the line was made without it.
  for (const auto& [analogs, third] : {std::pair{3, 0}, {2, 3}}) {
    // Device 2 has no template. With three points its place is kept, so point 1 stays 0 and device
    // 3 goes behind it. With two points device 3 moves up, and its answer of 3 lands on point 1.
    PortBench port{{{.protocol = "BIANPOZHILI",
                     .settings = kPort + "3,1,0,0,1,0,0,5,1,2,0,0,1,0,0,5,2,3,0,0,1,0,0,5,3,end",
                     .analogs = analogs}},
                   {{"inf/1.inf", "1,YCCMD,3,0,1"}, {"inf/3.inf", "1,YCCMD,3,0,1"}}};
    Slope{port}.run(10s);
    EXPECT_EQ(port.analog(0), 1);
    EXPECT_EQ(port.analog(1), third);
  }
}

TEST(Slope, AChannelsReplyCountsForTheSensorThatWasAsked) {
  PortBench port{"BIANPOZHILI",
                 kPort + "3,0,0,0,100,0,0,0,1,0,0,0,1,0,0,1,2,0,0,0,1,0,0,1,3,end",
                 {{"inf/1.inf", "1,CJCMD,3,,1,2"}, {"inf/2.inf", "1,CJCMD,,,,"}}};
  EXPECT_EQ(Next(port), Crc("00 0A 00 01 03 01 7F", true));
  // Behind 7F, the byte 52 holds two values, the low digit 2 first and then 5. Three floats
  // follow: 41 20 00 00 is 10, then 0, and C0 00 00 00 is -2. The last four bytes are decimal
  // digits: 00 98 70 15 is 987015.
  const std::string values = "7F 52 41 20 00 00 00 00 00 00 C0 00 00 00 00 98 70 15";
  port.receive(Crc("00 0A 00 02 83 01 " + values, true));
  port.receive("00 0A 00 01 83 01 FE 52 41 20 00 00 00 00 00 00 C0 00 00 00 00 98 70 15 00 00");
  // The first reply came from module 2, which wasn't asked, and the second had no valid CRC, so
  // neither may set a point or bring the sensor online.
  EXPECT_EQ(port.digital(0) + port.ai(0).AiState, 0);
  // The reply's own channel byte decides where the values go. Channel 4 begins at point 6 * (4 -
  // 1) = 18, although channel 1 was asked. The reply arrives byte by byte, so the driver has to
  // collect it.
  const auto reply = FromHex(Crc("00 0A 00 01 83 04 " + values, true));
  for (const BYTE byte : reply) port.receive(std::vector{byte});
  std::vector<float> read;
  for (int point = 18; point < 24; ++point) read.push_back(port.analog(point));
  EXPECT_EQ(read, std::vector<float>({2, 5, 10, 0, -2, 987015}));

  // The first has nothing due for long, which makes it no silent one. The third has no template.
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Next(port), Crc("00 14 00 02 01 7F", true));
    port.receive("FE");
  }
  port.run(28s);
  EXPECT_EQ(port.digital(0) + port.ai(18).AiState + port.digital(1), 3);
}

// They begin no new section.
TEST(Slope, LaterLinesOfATemplateMayRepeatTheCount) {
  // The count of 2 in the first line covers both lines, and the second adds channel 2, with or
  // without a count of its own. If it were dropped, 102 would never be asked.
  for (const std::string second : {",,4,,2,2", "2,,4,,2,2"}) {
    PortBench port{"BIANPOZHILI",
                   kPort + "1,0,0,0,1,0,0,0,1,end",
                   {{"inf/1.inf", "2,CJCMD,3,,1,1\n" + second}}};
    Slope slope{port};
    slope.run(5s);
    EXPECT_GT(std::min(slope.asked[101], slope.asked[102]), 0) << second;
    EXPECT_EQ(Logged("inf/1.inf"), "");
  }
}

TEST(Slope, ShortFramesAskForTheHourAndSetTheClock) {
  // The frames carry the date and the hour, so the zone is fixed to keep the expected bytes the
  // same on every machine.
  setenv("TZ", "UTC", 1);
  tzset();
  PortBench port{{BenchPort{
      .protocol = "BIANPOZHILI", .settings = kPort + "1,0,0,0,60,60,60,4,0,end", .checkTime = 2}}};
  // The second byte is the length, 0A for 10 bytes, and the last one is the XOR of all before it.
  // 18 03 01 08 is the year 24, March 1st, 8 o'clock.
  EXPECT_EQ(Next(port), "55 0A 00 18 03 01 08 01 00 4C");
  // The hour 07 becomes the time of the values. They are signed and come low byte first: 64 00 is
  // 100 and 9C FF is -100.
  port.receive("AA 0D 00 18 03 01 07 64 00 9C FF 00 BD");
  EXPECT_EQ(port.ai(1).SoaTime.Hour, 7);
  EXPECT_EQ(std::vector({port.analog(0), port.analog(1)}), std::vector<float>({100, -100}));
  EXPECT_EQ(port.ai(0).AiState, 1);
  EXPECT_EQ(Next(port), "55 05 03 00 53");
  BianpoZhiliSendSystemTime(0);
  EXPECT_EQ(Next(port), "55 0A 10 18 03 01 08 00 00 5D");
}

TEST(Slope, ModbusGroupsAreReadInTheirFormats) {
  PortBench port{
      "BIANPOZHILI",
      kPort + "2,1,1,0,1,0,0,5,1,2,2,0,1,0,0,5,2,end",
      {{"inf/1.inf", "1,YCCMD,3,0,1"}, {"inf/2.inf", "9,YCCMD,3,0,2,3,16,1\n2,AIREG,f2,1,1,1"}}};
  // Without an AIREG line a register is signed and read low byte first, so FE FF is -2. Device 2
  // has two groups, read by separate requests: f2 joins two registers to a float, 41 20 00 00
  // being 10, and the third register is read high byte first, so 01 00 is 256.
  const char* const exchanges[][2] = {{"01 03 00 00 00 01", "01 03 02 FE FF"},
                                      {"02 03 00 00 00 02", "02 03 04 41 20 00 00"},
                                      {"02 03 00 10 00 01", "02 03 02 01 00"}};
  for (const auto& [request, reply] : exchanges) {
    EXPECT_EQ(Next(port), Crc(request));
    // A valid frame of device 3, which isn't on this line, follows each reply and must change
    // nothing.
    port.receive(Crc(reply) + " " + Crc("03 03 02 00 07"));
  }
  EXPECT_EQ(std::vector({port.analog(0), port.analog(1), port.analog(2)}),
            std::vector<float>({-2, 10, 256}));
}

TEST(Slope, AModbusDeviceIsAskedWithItsTemplatesFunction) {
  PortBench port{"BIANPOZHILI", kPort + "1,1,1,0,1,0,0,5,1,end", {{"inf/1.inf", "1,YCCMD,4,0,1"}}};
  EXPECT_EQ(Next(port), Crc("01 04 00 00 00 01"));
  port.receive(Crc("01 04 02 07 00"));
  EXPECT_EQ(port.ai(0).AiState * port.analog(0), 7);
}

// With an answer time of 1 s.
TEST(Slope, SensorsThatAnswerALittleLateAreAllHeard) {
  PortBench port{"BIANPOZHILI",
                 kPort + "3,0,0,0,1,0,0,2,1,0,0,0,1,0,0,2,2,0,0,0,1,0,0,4,0,end",
                 {{"inf/1.inf", "1,CJCMD,,,,"}, {"inf/2.inf", "1,CJCMD,,,,"}}};
  std::string late;
  // A reply is kept for one round and delivered 20 ms after the next request has left. The driver
  // must therefore credit it by the module number it carries, not to the device it asked last.
  for (int i = 0; i < 60; ++i) {
    const std::string asked = Next(port, 0, 2s);
    port.run(20ms);
    if (!late.empty()) port.receive(late);
    // The module number is also the high byte of the first value, which is in hundredths: module 1
    // sends 01 00, or 256, and shows 2.56, while module 2 shows 5.12.
    if (asked.starts_with("55"))
      late = "AA 0D 00 18 03 01 07 64 00 9C FF 00 BD";
    else if (!asked.empty())
      late = Crc("00 15 00 " + asked.substr(9, 2) + " 81 00 00 00 00 00 00 " + asked.substr(9, 2) +
                     " 00 00 00 00 00 00 00 00 00",
                 true);
  }
  EXPECT_EQ(std::vector({port.digital(0), port.digital(1), port.digital(2)}),
            std::vector({1, 1, 1}));
  EXPECT_FLOAT_EQ(port.ai(0).AiState * port.analog(0), 2.56f);
  EXPECT_FLOAT_EQ(port.ai(3).AiState * port.analog(3), 5.12f);
  EXPECT_FLOAT_EQ(port.ai(6).AiState * port.analog(6), 100);
}

TEST(Slope, AModbusDeviceWritesOverNoneOfItsNeighbours) {
  // The template claims one point but reads three registers, so device 1 owns point 0 and device 2
  // begins at point 1.
  PortBench port{"BIANPOZHILI",
                 kPort + "2,1,1,0,1,0,0,5,1,2,2,0,1,0,0,5,1,end",
                 {{"inf/1.inf", "1,YCCMD,3,0,3"}}};
  // Device 1 answers again after device 2. If it wrote all three of its values, points 1 and 2
  // would turn from 2 back to 1.
  for (const std::string address : {"01", "02", "01"}) {
    EXPECT_EQ(Next(port, 0, 6s), Crc(address + " 03 00 00 00 03"));
    port.receive(Crc(address + " 03 06 " + address + " 00 " + address + " 00 " + address + " 00"));
  }
  // Nobody else's are those behind the last one's.
  EXPECT_EQ(std::vector({port.analog(0), port.analog(1), port.analog(2), port.analog(3)}),
            std::vector<float>({1, 2, 2, 2}));
  port.run(90s);  // both are silent
  for (int i = 0; i < 4; ++i) EXPECT_EQ(port.ai(i).AiState, 0) << i;
}

// The second one isn't asked for data, and is never offline.
TEST(Slope, AClockStepTakesNobodyOffline) {
  PortBench port{"BIANPOZHILI",
                 kPort + "2,1,1,0,1,0,0,5,1,2,2,0,0,0,0,5,1,end",
                 {{"inf/1.inf", "1,YCCMD,3,0,3"}}};
  Next(port, 0, 6s);
  port.receive(Crc("01 03 06 01 00 01 00 01 00"));
  Next(port, 0, 6s);  // it owes an answer
  // The clock jumps by 7200 while a request is open, but only 60 ms pass on the line. A driver
  // that measured silence by the clock would take the device offline here.
  AdvanceTestClock(7200);
  port.run(60ms);
  EXPECT_EQ(port.ai(0).AiState, 1);
}

TEST(Slope, AForwardingPortPlaysTheDevices) {
  PortBench gateway{
      {BenchPort{.protocol = "bypass"},
       BenchPort{.protocol = "BIANPOZHILI",
                 .settings = kPort + "4,0,5,0,0,0,0,5,7,0,0,0,0,0,0,4,0,0,0,0,0,0,0,0,256,"
                                     "0,0,0,0,0,0,2,2,end",
                 .forwarding = true,
                 .analogs = 10}},
      {{"inf/7.inf", "2,YCCMD,3,100,4\n2,AIREG,f2,1,l2,1"}}};
  // The points follow the order of the devices: 0 and 1 belong to Modbus device 5, 2 and 3 to the
  // short-frame device, and 4 to 9 to module 256. Module 2 would begin at 10, behind the port's
  // last point.
  for (const auto& [point, value] :
       {std::pair{0, 10.5}, {1, 70000.}, {4, 3.}, {5, 1.}, {6, 10.}, {9, 987015.}})
    gateway.setAnalog(point, static_cast<float>(value));
  const std::string version = " 00 09 04 07 E3 05 14 00 00 00 00 02 03";
  // Device 5 has its float at registers 100 and 101 and a long, l2, at 102 and 103: 41 28 00 00 is
  // 10.5 and 00 01 11 70 is 70000. A read from 101 gets the low half of one and the high half of
  // the other. Registers outside the template show 500, as the float 43 FA 00 00. Address 6 isn't
  // configured and gets no reply. The request for module 0 is answered by both sensors in turn,
  // each with its own frame.
  const std::pair<std::string, std::string> exchanges[] = {
      {Crc("05 03 00 64 00 04"), Crc("05 03 08 41 28 00 00 00 01 11 70")},
      {Crc("05 03 00 66 00 02"), Crc("05 03 04 00 01 11 70")},
      {Crc("05 03 00 65 00 02"), Crc("05 03 04 00 00 00 01")},
      {Crc("05 03 00 00 00 02"), Crc("05 03 04 43 FA 00 00")},
      {Crc("05 04 00 66 00 02"), Crc("05 04 04 00 01 11 70")},
      {Crc("06 03 00 64 00 04"), ""},
      {"55 05 10 00 40", "AA 05 10 00 BF"},
      {"55 0A 00 18 03 01 08 01 00 4C", "AA 0D 00 18 03 01 08 0A 00 00 00 00 BF"},
      {"55 0A 00 18 03 01 08 FF 00 B2", ""},
      {Crc("00 0A 01 00 03 01 7F", true),
       Crc("00 0A 01 00 83 01 7F 13 41 20 00 00 00 00 00 00 00 00 00 00 00 98 70 15", true)},
      {Crc("00 15 00 02 01 7F", true),
       Crc("00 15 00 02 81 00 00 00 00 00 00 09 6C FF FB A9 71 00 06 B4 E3", true)},
      {Crc("00 00 00 00 00 09", true),
       Crc("00 0A 01 00" + version, true) + " | " + Crc("00 15 00 02" + version, true)},
  };
  for (const auto& [request, reply] : exchanges) {
    // 55 F0 looks like the start of a short frame of 240 bytes. The driver must give it up and
    // find the request behind it.
    gateway.receive("55 F0 " + request, 1);
    gateway.run(100ms);
    EXPECT_EQ(gateway.sent(1), reply) << request;
  }
}

// The port has just the points that its devices have on a collecting port.
TEST(Slope, DevicesThatArePassedOnOneToOneShowTheirOwnValues) {
  PortBench gateway{{BenchPort{.protocol = "bypass"},
                     BenchPort{.protocol = "BIANPOZHILI",
                               .settings = kPort + "3,0,0,0,0,0,0,2,1,0,0,0,0,0,0,2,2,"
                                                   "0,0,0,0,0,0,4,0,end",
                               .forwarding = true,
                               .analogs = 8}}};
  // Each of the two modules takes three points, 0 to 2 and 3 to 5, and the short-frame device
  // takes 6 and 7.
  for (const auto& [point, value] :
       {std::pair{0, 1.5f}, {1, -2}, {2, 3}, {3, 4}, {4, 5}, {5, 6}, {6, 100}, {7, -100}})
    gateway.setAnalog(point, value);
  const std::string head = " 81 00 00 00 00 00 00 ";
  // The first value goes out in hundredths and the other two in millionths: 1.5 is 00 96, or 150,
  // and -2 is FF E1 7B 80, or -2000000.
  const std::pair<std::string, std::string> exchanges[] = {
      {Crc("00 15 00 01 01 7F", true),
       Crc("00 15 00 01" + head + "00 96 FF E1 7B 80 00 2D C6 C0", true)},
      {Crc("00 15 00 02 01 7F", true),
       Crc("00 15 00 02" + head + "01 90 00 4C 4B 40 00 5B 8D 80", true)},
      {"55 0A 00 18 03 01 08 01 00 4C", "AA 0D 00 18 03 01 08 64 00 9C FF 00 B2"},
  };
  for (const auto& [request, reply] : exchanges) {
    gateway.receive(request, 1);
    gateway.run(100ms);
    EXPECT_EQ(gateway.sent(1), reply) << request;
  }
}

TEST(Slope, AModbusDeviceShowsNothingOfItsNeighbours) {
  // The templates claim 0, 1 and 2 points, so device 4 has none, device 5 has point 0 and device 6
  // has 1 and 2.
  PortBench gateway{{BenchPort{.protocol = "bypass"},
                     BenchPort{.protocol = "BIANPOZHILI",
                               .settings = kPort + "3,0,4,0,0,0,0,5,99,0,5,0,0,0,0,5,7,"
                                                   "0,6,0,0,0,0,5,8,end",
                               .forwarding = true,
                               .analogs = 4}},
                    {{"inf/99.inf", "0,YCCMD"},
                     {"inf/7.inf", "1,YCCMD,3,100,2"},
                     {"inf/8.inf", "2,YCCMD,3,0,3"}}};
  for (int i = 0; i < 4; ++i) gateway.setAnalog(i, static_cast<float>(i + 1));
  // A register without a point shows 500, or 01 F4. Device 5 is asked for two registers but owns
  // one point, so its second must not show the 2 of device 6.
  const std::pair<const char*, const char*> exchanges[] = {
      {"04 03 00 00 00 01", "04 03 02 01 F4"},  // it has no points
      {"05 03 00 64 00 02", "05 03 04 00 01 01 F4"},
      {"06 03 00 00 00 03", "06 03 06 00 02 00 03 00 04"},  // nobody's is the last one's
  };
  for (const auto& [request, reply] : exchanges) {
    gateway.receive(Crc(request), 1);
    gateway.run(100ms);
    EXPECT_EQ(gateway.sent(1), Crc(reply)) << request;
  }
}

}  // namespace
