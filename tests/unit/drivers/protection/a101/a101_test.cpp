// What the scripted devices of the process test don't do: old units, several units in a device,
// long transfers, and everything that goes wrong.
#include "drivers/protection/a101/a101.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>
#include <fstream>
#include <map>
#include <sstream>

#include "base/paths.h"
#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/text/gbtext.h"
#include "base/time/xtime.h"
#include "drivers/protection/a101/port.h"
#include "point/pointimage.h"
#include "records/upward.h"
#include "route/commands.h"
#include "support/portbench.h"
#include "support/runninglog.h"
#include "support/waitingport.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// Gives the check byte of a frame: a CRC-8 with the polynomial 0x07 that starts at 0 and is
// complemented at the end. It takes and gives hex text, so that tests can join it to the other
// parts of a frame. An empty text gives FF.
std::string Crc(const std::string& hex) {
  unsigned rest = 0;
  for (const BYTE byte : FromHex(hex)) {
    rest ^= byte;
    // The shift binds before the exclusive or. A set bit 7 becomes bit 8 and 0x107 takes it away
    // again, so the rest stays within a byte: 0x80 becomes 0x100, then 0x07.
    for (int bit = 0; bit < 8; ++bit) rest = (rest & 0x80) != 0 ? rest << 1 ^ 0x107 : rest << 1;
  }
  const auto check = static_cast<BYTE>(~rest);
  return ToHex(&check, 1);
}

// Puts together start (receiver, sender, code), the length of the data, four header bytes, the
// data and the check over everything before it. So byte 2 of a frame is its code, byte 5 the unit
// and byte 8 the first of the data, which is how the scripted feeders below take requests apart.
// The data must stay below 256 bytes, as the length is one byte.
std::string Frame(const std::string& start, const std::string& header, const std::string& data) {
  const auto length = static_cast<BYTE>(FromHex(data).size());
  const std::string text = start + " " + ToHex(&length, 1) + " " + header + " " + data;
  // The way through bytes and back brings the text into the one spelling of ToHex, whatever blanks
  // the parts had. Otherwise a comparison with what was sent would fail over blanks.
  const std::vector<BYTE> bytes = FromHex(text + Crc(text));
  return ToHex(bytes.data(), bytes.size());
}
// Within the data, coefficients and settings carry a check of their own, which is filled up to a
// word with 00 behind it.
std::string Checked(const std::string& words) { return words + Crc(words) + "00"; }
// Each step takes one off the count until it is 0, so the count must not be negative.
std::string Times(int count, const std::string& text) {
  return count == 0 ? "" : text + Times(count - 1, text);
}

// A unit of version 1.01 tells no versions, and is read over UDP only.
constexpr char kOld[] = "1,FTU,0,1,,1,0,0,0,,,0,0,0,0,0,0,0,0,ftu,";
constexpr char kUdp[] = "7101,192.168.1.20,1,0,0.0.0.0,0";
// The leading digit is the address. Tests that need another one skip it with kNew + 1 and put
// their own in front: "2" + (kNew + 1) is the same device at address 2.
constexpr char kNew[] = "1,FTU,1,1,,1,0,0,0,,,0,0,0,0,0,0,0,0,ftu,";
// One device with the units 3 and 4, which its frames name in the second byte of the header.
constexpr char kTwoUnits[] = "1,FTU,1,1,,3,0,4,0,,,0,0,0,0,0,0,0,0,ftu,";

// What the server's port was told, in order. It is shared by all tests, so Line empties it when it
// is made. The result is 1 for success and 0 for failure.
std::vector<std::string> answers;  // "command value result"
const FUNCTION_CALL kServer{.WriteOperationProcess = [](int, int command, int value, int result) {
  answers.push_back(std::to_string(command) + " " + std::to_string(value) + " " +
                    std::to_string(result));
}};

// Two ports: port 0 runs the driver under test, and port 1 is a server whose driver is kServer.
// Operations are asked in the name of port 1, so their results arrive in `answers`. The devices'
// template "ftu" is the file given as inf.
struct Line : PortBench {
  Line(const std::string& devices, const std::string& inf, BenchPort port = {})
      : PortBench({With(std::move(port), devices), {.protocol = "DEMO2", .driver = &kServer}},
                  {{"inf/ftu.inf", inf}}) {
    answers.clear();
  }
  // Overwrites the protocol and the settings and keeps whatever else the test has set in the port.
  static BenchPort With(BenchPort port, const std::string& devices) {
    port.protocol = "A101";
    // The devices begin with their count, and each record ends with a comma, so "end" becomes a
    // field of its own.
    port.settings = "1,31,30,10," + devices + "end";
    return port;
  }
  // Two ticks of 30 ms are time enough for the driver to take what came and to send its next
  // request. An empty text means that it sent nothing; several frames would be joined by " | ".
  std::string next() {
    run(60ms);
    return sent();
  }
  // Gives the request that follows.
  std::string reply(const std::string& code, const std::string& data,
                    const std::string& header = "00 01 00 00") {
    // Answers come from device 1 and go to 80, the reverse of a request, which begins with 01 80.
    // The code of most answers is that of the request plus 20: 0F is answered by 2F.
    receive(Frame("80 01 " + code, header, data));
    return next();
  }
  // Up to the read of the coefficients, which is answered with nothing of use.
  void contact() {
    // The order is the driver's own: the clock (0F), the hardware version (80), the software
    // version (0D) and then the coefficients (12). Each answer releases the next request, so none
    // of the lines can be left out or moved.
    next();
    reply("2F", "07E8 00000000 0000");
    reply("C0", "01 17");
    reply("2D", "03 07");
    reply("00", "");
  }
  std::string operate(int command, int value, int point = 0) {
    Operate(command, value, point);
    return next();
  }
  // Asks for an operation as the server's port does. Without running the line, it leaves to the
  // test when the driver gets to it.
  static void Operate(int command, int value, int point = 0, const char* device = "") {
    PROV_WRITEOPERATION_DEF& asked = SioParam[0].m_psVelox->ProvWriteOperationMsg;
    // The message has to be complete before the command is sent. It names port 1 as the one that
    // asks, and there is one such message for the port: a second operation overwrites the first.
    asked = {.m_iProvPortIdx = 1,
             .m_iWriteOperateCommand = command,
             .OperationValue = value,
             .m_iTimeOut = 60,
             .m_iCmdFrom = CMD_FROM_PROV_PORT};
    // This comes after the assignment, which sets the whole message anew and would clear the name.
    SetText(asked.m_strLDevicename, device);
    WRITEOPERATION_PARAM operation{command, point, value, kTowardsDevice};
    SendWriteOperationCommand(0, &operation);
  }
  // Reads the value in force. What edit() has written does not show here until the feeder has
  // confirmed it.
  static FIX_DEF setting(int point) {
    FIX_DEF record{};
    GetPntMsg(0, point, &record, PNT_FIX, PNT_ALL);
    return record;
  }
  // Writes the second value of a setting, the one that waits to be sent to the feeder. Sections
  // count from 1 here and from 0 in the frames, so section 2 goes out as 0001.
  static void edit(int point, float value, BYTE sections = 1) {
    FIX_DEF record{.fixdatavalue = {value}, .fixgroupno = sections};
    SetPntMsg(0, point, &record, PNT_FIX, PNT_SECOND_VALUE);
  }
  // Ends the driver, which writes what waits.
  static std::string file(const std::string& name) {
    // The driver is over from here on, so a test asks for its files at its end.
    A101Exit(0);
    // Inserting the buffer of a file that is not open writes nothing: a missing file reads as an
    // empty text, and the comparison in the test shows it.
    return (std::ostringstream() << std::ifstream(FilePath("/COMTRADE/" + name)).rdbuf()).str();
  }
};

// A feeder with one coefficient and one setting, as it answers each request.
std::string Tells(const std::vector<BYTE>& request) {
  // By the code of the request: the code of its answer and the data. The coefficient is 9, the
  // other 66 are 5, and the setting is 7. Behind "0000 4120" is the float 10, its low word first.
  const std::map<BYTE, std::pair<const char*, std::string>> answers = {
      {0x02, {"3D", "0000 4120"}},
      {0x09, {"29", "0001 0000" + Checked("0007")}},
      {0x0A, {"2A", "00"}},
      {0x0D, {"2D", "03 07"}},
      {0x0F, {"2F", "07E8 00000000 0000"}},
      {0x12, {"32", Checked("0009")}},
      {0x15, {"35", Checked(Times(66, "0005"))}},
      {0x80, {"C0", "01 17"}}};
  const auto answer = answers.find(request[2]);
  // A request that isn't in the table gets an empty text, that is, no answer.
  if (answer == answers.end()) return {};
  return Frame(Format("80 %02X ", request[0]) + answer->second.first, "00 01 00 00",
               answer->second.second);
}

std::string One(const char* device) { return std::string("1,") + device; }

TEST(A101, OnlyAGoodFrameOfTheAskedDeviceIsAnAnswer) {
  // Checks the test's own helper against a known value, as every expected frame below rests on it.
  ASSERT_EQ(Crc("61 62 63"), "A0");
  // Device 1 has eight states, so those of device 2 begin at point 8.
  Line line("2," + std::string(kNew) + "2" + (kNew + 1), ",YX,1,8\n", {.retry = 1});
  const std::string clock = Frame("01 80 0F", "00 00 00 00", "");
  EXPECT_EQ(line.next(), clock);
  // The first frame would answer the clock request, but its check is 00 where 34 belongs. The
  // second is good and comes from device 2: its state is taken, yet it doesn't answer for device
  // 1, which is asked again after the second below.
  line.receive("80 01 2F 00 00 00 00 00 00" + Frame("80 02 3C", "00 01 00 00", "01 00 00 00"));
  EXPECT_EQ(line.digital(8), 1);
  line.run(1s);
  EXPECT_EQ(line.sent(), clock);
  // The noise begins with 80 like a real frame, and each byte comes by itself. The driver has to
  // find the beginning of the frame anew without losing any of its bytes.
  for (const BYTE byte : FromHex("80 80 FF" + Frame("80 01 2F", "00 00 00 00", "")))
    line.receive(std::vector{byte});
  EXPECT_EQ(line.next(), Frame("01 80 80", "00 00 00 00", "01"));
}

// Together with the noise, it begins like the request.
TEST(A101, ANoisyByteHidesNoAnswer) {
  // The address 15 is 0F, the same number as the code of the clock request.
  Line line("1,15" + std::string(kNew + 1), "");
  EXPECT_EQ(line.next(), Frame("0F 80 0F", "00 00 00 00", ""));
  // The noise and the frame's first two bytes make 0F 80 0F, the first three bytes of the request.
  // What tells them apart comes later: 2F stands where the request has its length 00.
  line.receive("0F" + Frame("80 0F 2F", "00 00 00 00", "07E8 00000000 0000"));
  EXPECT_EQ(line.next(), Frame("0F 80 80", "00 00 00 00", "01"));
}

TEST(A101, ASilentDeviceGoesOfflineAndIsContactedAgain) {
  Line line(One(kNew), ",YC,1,3\n");
  line.contact();
  line.reply("3D", "0000 4120", "00 01 01 00");
  line.reply("3D", "0000 41A0", "00 01 01 01");
  // The header's last two bytes tell whether more follows and the number of the frame. After 0 and
  // 1 comes 3, so this one is out of order and is not taken: point 2 stays invalid. The values are
  // floats with the low word first, 41A0 being 20.
  line.reply("3D", "0000 41F0", "00 01 00 03");
  EXPECT_EQ(line.analog(1), 20);
  EXPECT_EQ(line.ai(2).AiState, 0);
  // Digital 30, which the port's settings name, tells whether device 1 is online.
  EXPECT_EQ(line.digital(30), 1);
  line.run(11s);
  EXPECT_EQ(line.digital(30), 0);
  EXPECT_EQ(line.ai(0).AiState, 0);
  EXPECT_EQ(line.sent(), Frame("01 80 12", "00 01 00 00", "00"));  // again, before it was offline
  line.run(30s);
  // A new contact begins again with the clock, not with the coefficients at which the device fell
  // silent.
  EXPECT_THAT(line.sent(), StartsWith("01 80 0F"));
}

// Device 1 answers its inspections for so long, or doesn't. Gives in how many ticks analogs 1 and 2
// were invalid meanwhile.
std::array<int, 2> Inspect(Line& line, std::chrono::milliseconds time, bool answers) {
  std::array<int, 2> invalid{};
  for (; time > 0ms; time -= 30ms) {
    line.run(30ms);
    // sent() is asked first, so that the requests are taken away even when the device does not
    // answer. Requests of other devices and other codes get no answer here.
    if (line.sent().starts_with("01 80 02") && answers)
      line.receive(Frame("80 01 3D", "00 01 00 00", "0001 0000"));
    for (int i = 0; i < 2; ++i) invalid[i] += line.ai(i).AiState == 0;
  }
  return invalid;
}

// It is asked every 25 s, and offline when it has owed an answer for 10.
TEST(A101, ADeviceThatIsSeldomInspectedStaysValid) {
  Line line("1,1,FTU,1,1,,1,0,0,0,,,25,0,0,0,0,0,0,0,ftu,", ",YC,1,1\n");
  line.contact();
  // The analog turns valid with the first inspection, so the first 30 s, which hold one, are not
  // counted.
  Inspect(line, 30s, true);
  EXPECT_EQ(Inspect(line, 200s, true)[0], 0);
  // The next inspection comes after 25 s at the latest and is overdue 10 s later, so 60 s are
  // enough for the device to go offline.
  Inspect(line, 60s, false);
  EXPECT_EQ(line.ai(0).AiState, 0);
}

// A feeder tells what has moved, each minute for a while, and then it is at rest. All other
// inspections it answers with what it tells by the clock.
TEST(A101, WhatHasNotMovedStaysValid) {
  using Reports = std::vector<std::pair<std::string, const char*>>;  // their codes and data
  // Each feeder has the reports it sends when something has moved, and the code of what it tells
  // otherwise. The placeholder takes the number of the minute, so each report differs from the one
  // before.
  const std::pair<Reports, const char*> feeders[] = {
      {{{"3C", "%02X000000"}}, "3D"},        // states
      {{{"3D", "0000 41%02X"}}, "3C"},       // measurands
      {{{"42", "0000 0000 41%02X"}}, "3C"},  // one of them
      {{{"3E", "000000%02X"}}, "3D"},        // counters
      // A signal that has come and gone: its states are what they were.
      {{{"22", "000000%02X 0000 9800 000000%02X 0000 1800"}, {"3C", "00000000"}}, "3D"}};
  for (const auto& [reports, clock] : feeders) {
    SCOPED_TRACE(reports[0].first);
    Line line("1,1,FTU,1,1,,1,0,0,0,,,5,0,0,0,0,0,0,0,ftu,", ",YC,1,1\n,YX,1,8\n,YM,1,1\n");
    line.contact();
    // Each kind of value is told once, so that everything is valid before the watch begins.
    for (const char* code : {"3C", "3D", "3E"}) line.reply(code, "0000 0000");
    std::size_t told = 0;
    for (int tick = 0; tick < 240'000; ++tick) {  // two hours
      line.run(30ms);
      if (!line.sent().starts_with("01 80 02")) continue;
      // The reports of a minute go out one per inspection. With two of them, numbers 0 and 1
      // belong to minute 0, and number 2 opens minute 1.
      const int minute = static_cast<int>(told / reports.size());
      // 2000 ticks of 30 ms are a minute. After twelve minutes of reports the feeder is at rest
      // for the remainder of the two hours.
      if (minute < 12 && tick > 2000 * minute) {
        const auto& [code, data] = reports[told++ % reports.size()];
        line.receive(Frame("80 01 " + code, "00 01 00 00", Format(data, minute, minute)));
      } else {
        line.receive(Frame(std::string("80 01 ") + clock, "00 01 00 00", "0000 0000"));
      }
      // Each of the three states is 1 while its value is valid, so a sum below 3 means that one
      // has turned invalid. It is looked at in every tick that had an inspection.
      ASSERT_EQ(line.ai(0).AiState + line.di(0).DiState + line.pi(0).PiState, 3) << tick;
    }
  }
}

// The line drops for a moment every ten minutes, and the feeder tells anew how all of it stands.
// Then the line holds.
TEST(A101, WhatAFeederTellsOnANewConnectionIsNoHabit) {
  Line line("1,1,FTU,1,1,,1,0,0,0,,,5,0,0,0,0,0,0,0,ftu,", ",YC,1,1\n,YX,1,8\n,YM,1,1\n");
  std::vector<std::string> news;
  for (int tick = 0; tick < 240'000; ++tick) {
    // 20,000 ticks are ten minutes. The line drops six times in the first hour, for 100 ticks or 3
    // s each, and holds through the second hour.
    if (tick < 120'000 && tick % 20'000 == 19'000) line.close();
    if (tick % 20'000 == 19'100) line.open();
    line.run(30ms);
    const std::vector<BYTE> request = FromHex(line.sent());
    if (request.empty()) continue;
    // Request 80 belongs to a new contact, so it marks a new connection. The news is then told
    // from the back, one per inspection: counters, measurands, states.
    if (request[2] == 0x80) news = {"3C", "3D", "3E"};
    if (request[2] != 0x02) {
      line.receive(Tells(request));
    } else if (news.empty()) {
      // An empty answer keeps the feeder online without telling anything. If the driver had learnt
      // from the six connections that values come regularly, they would be invalid by the end.
      line.receive(Frame("80 01 00", "00 01 00 00", ""));
    } else {
      line.receive(Frame("80 01 " + news.back(), "00 01 00 00", "0000 0000"));
      news.pop_back();
    }
  }
  EXPECT_EQ(line.ai(0).AiState + line.di(0).DiState + line.pi(0).PiState, 3);
}

// Its card is broken, and the line drops every 20 s.
TEST(A101, WhatIsNoLongerToldTurnsInvalidOnALineThatDrops) {
  Line line("1,1,FTU,1,1,,1,0,0,0,,,10,0,0,0,0,0,0,0,ftu,", ",YC,1,1\n,YX,1,8\n");
  bool states = false;
  for (int tick = 0; tick < 20'000; ++tick) {
    // The first 300 s are sound. After that the line drops every 667 ticks, about 20 s, for ten
    // ticks.
    const bool broken = tick > 10'000;
    if (broken && tick % 667 == 0) line.close();
    if (broken && tick % 667 == 10) line.open();
    line.run(30ms);
    const std::vector<BYTE> request = FromHex(line.sent());
    if (request.empty()) continue;
    // While the card is sound, answers alternate between states and what Tells() gives; once it is
    // broken, the states are left out.
    states = !states && !broken;
    line.receive(states && request[2] == 0x02 ? Frame("80 01 3C", "00 01 00 00", "0000 0001")
                                              : Tells(request));
  }
  // The measurands are still told and stay valid. The states must turn invalid although each new
  // connection starts the contact over.
  EXPECT_EQ(line.ai(0).AiState, 1);
  EXPECT_EQ(line.di(0).DiState, 0);
}

// The second one only reports by itself, now and then.
TEST(A101, OverUdpWhoAnswersInspectionsNoMoreIsOffline) {
  const auto feeder = [](const char* address) {
    return std::string(address) + ",FTU,0,1,,1,0,0,0,,,5,0,0,0,0,0,0,0,ftu,";
  };
  Line line("2," + feeder("1") + feeder("2"), ",YC,1,1\n", {.link = kUdp});
  // Comes unasked from device 2. Inspect() answers for device 1, so the inspections of device 2
  // stay unanswered throughout.
  const auto report = [&] { line.receive(Frame("80 02 3D", "00 01 00 00", "0001 0000")); };
  Inspect(line, 5s, true);
  report();
  // Neither device has an invalid tick: one answers its inspections, the other has shown by its
  // report that it is there.
  EXPECT_EQ(Inspect(line, 60s, true), (std::array{0, 0}));
  report();
  // Device 1 did answer inspections before, so its silence now counts against it, while device 2
  // stays valid in the last 30 s as well.
  Inspect(line, 30s, false);
  EXPECT_EQ(line.ai(0).AiState, 0);
  EXPECT_EQ(line.digital(30), 0);
  EXPECT_EQ(Inspect(line, 30s, false)[1], 0);
  Inspect(line, 60s, true);
  EXPECT_EQ(line.ai(0).AiState, 1);
  EXPECT_EQ(line.digital(30), 1);
}

TEST(A101, AVersionStandsBehindThePointsWhereverTheyBegin) {
  // Two points from number 3 on are the analogs 2 and 3, so the version follows at 4. Its bytes 01
  // 17 are stored with the low one first, as 0x1701.
  Line line(One(kNew), ",YC,3,2\n");
  line.contact();
  EXPECT_EQ(line.ai(2).AiState, 0);
  EXPECT_EQ(line.analog(4), 0x1701);
}

// The server knows a port, not its devices.
TEST(A101, TheServerHearsTheVersionsOfAnOnlyDevice) {
  // The callback is a plain function pointer and can't capture, so what it hears is kept in a
  // static.
  static std::string heard;
  SetIec61850ServerVersionMessage([](int, int, char* hardware, char* software) {
    heard += std::string(hardware) + " " + software;
    return TRUE;
  });
  for (const bool alone : {true, false}) {
    heard.clear();
    Line line(alone ? One(kNew) : "2," + std::string(kNew) + "2" + (kNew + 1), "");
    line.contact();
    // The version's second byte is written in decimal: 17 in hex is 23. With two devices the
    // server hears nothing.
    EXPECT_EQ(heard, alone ? "01.23 03.07" : "");
  }
  // The callback is global and would otherwise stay for the tests that follow.
  SetIec61850ServerVersionMessage(nullptr);
}

TEST(A101, ClocksCountFromTheFirstOfJanuary) {
  Line line(One(kNew), "", {.checkTime = 1});
  line.contact();
  // The year 2024 and the seconds since its beginning: 0x4DC880 is 5,097,600, or 59 times 86,400.
  // Counted from the first of January, that is the 29th of February.
  line.reply("2F", "07E8 004DC880 0000");  // 59 days
  DAY_TIME now{};
  GetLocalTimeEx(&now);
  EXPECT_EQ(now.Month * 100 + now.Day, 229);
  SioParam[0].m_psVelox->CheckTime = 2;
  A101SendSystemTime(0);
  // The clock moves on between the order and the sending. The frame must carry 0x4F1A00 seconds,
  // which is 60 days, and not the 59 of the moment of the order.
  AdvanceTestClock(86400);  // the time is that at which it leaves
  EXPECT_THAT(line.next(), StartsWith("01 80 10 08 00 00 00 00 07 E8 00 4F 1A 00"));
}

TEST(A101, AnOldUnitsCountsAreScaledByName) {
  Line line(One(kOld), ",YC,1,7\n", {.link = kUdp});
  line.next();
  line.reply("3D", "07FF 0000 0000 FF80 07FF FF80");
  // Pairs of a point and its count. Point 6 is the last of the seven. Point 7 is beyond them, and
  // the pair behind it is not taken either, as point 0 has to stay at 10.
  line.reply("42", "0006 0400 0007 0001 0000 0001");
  // An old unit sends signed counts, of which 2047 is full scale: 07FF gives 10 or 120, and 0400
  // gives 1024 * 120 / 2047 = 60.029. FF80 is -128, which gives -128 * 6 / 2047 = -0.3752 at point
  // 3 and 50 - 128 / 1024 = 49.875 at point 5.
  const float wanted[] = {10, 0, 0, -0.3752F, 120, 49.875F, 60.029F};
  for (int i = 0; const float value : wanted) EXPECT_NEAR(line.analog(i++), value, 1e-3) << i;
}

// Whatever its line says. Old ones tell neither.
TEST(A101, AUnitThatTellsItsVersionsOrItsConfigurationIsNew) {
  for (const std::string version : {"0", "", "1"})
    for (const bool udp : {false, true}) {
      SCOPED_TRACE(version + (udp ? " UDP" : ""));
      Line line("1,1,FTU," + version + ",1,,1,0,0,0,,,0,0,0,0,0,0,0,0,ftu,", ",YC,1,3\n",
                {.link = udp ? kUdp : ""});
      // Over UDP the versions are not told here, so it is the answer with the 66 coefficients that
      // shows the unit to be new.
      if (udp) {
        line.next();
        line.reply("00", "");
        EXPECT_THAT(line.operate(10, 0), StartsWith("01 80 15"));
        line.reply("35", Checked(Times(66, "0005")));
      } else {
        line.contact();
      }
      // Three floats with the low word first: C000 is -2, 3F80 is 1 and 4248 is 50. Taken for an
      // old unit's counts, the same words would give other values.
      line.reply("3D", "0000 C000 0000 3F80 0000 4248", "00 01 00 00");
      for (int i = 0; const float value : {-2, 1, 50}) EXPECT_EQ(line.analog(i++), value);
    }
}

TEST(A101, AnOldUnitsWave) {
  Line line("1,1,FTU,0,1,,1,0,0,0,,,0,40,0,0,0,0,0,0,ftu,",
            "1,AIWAVE,Ia,A,,A,0.5,0,0,-9,9,600,5,\n1,DIWAVE,trip,,,0\n", {.link = kUdp});
  const std::filesystem::path folder = FilePath("/COMTRADE");
  std::filesystem::create_directory(folder);
  // 2000 files, a .dat and a .cfg for each of 1000 waves.
  for (int i = 0; i < 2000; ++i)
    std::ofstream(folder / ("FaultWave$" + std::to_string(i / 2) + (i % 2 ? ".cfg" : ".dat")));
  // Makes wave 7 the oldest by one of its two files. Its .cfg is as new as the others and has to
  // go together with the .dat.
  std::filesystem::last_write_time(folder / "FaultWave$7.dat",
                                   std::filesystem::file_time_type::clock::now() - 1h);
  const std::string first = Frame("01 80 1F", "00 00 00 00", "00");
  EXPECT_EQ(line.next(), first);
  // The last header byte holds the frame's number, with 0x80 added while more follow. The data
  // begins with the time and four words that return in the file's name. The first sample, 5 with
  // the state 0, stands behind them.
  EXPECT_EQ(
      line.reply("3F", "0000 07E8 00000000 0014 0001 0002 0003 0004 0005 0000", "00 00 00 80"),
      first);
  // Frame 1 without 0x80 is the last. It brings three more samples of two words each: -5, 6 and 7,
  // with their states. Only then may the driver go on to wave 1.
  line.reply("3F", "FFFB 0001 0006 0001 0007 0000", "00 00 00 01");
  line.run(10s);
  EXPECT_EQ(line.sent(), Frame("01 80 1F", "00 00 00 00", "01"));
  const std::string stem = "FaultWave$01$01$02$03$04_20240101_000000020";
  // The fault was at 20 ms past midnight on New Year's Day. The record starts 40 ms earlier and so
  // falls into the year before. Four samples at 33.3 a second are 30,000 microseconds apart.
  EXPECT_EQ(line.file(stem + ".cfg"),
            "Station1,1,2024\n2,1A,1D\n1,Ia,A,,A, 0.500000, 0.000000,0,-9,9,600,5,s\n1,trip,,,0\n"
            "50\n1\n33.333333,4\n12/31/2023 23:59:59.980\n01/01/2024 00:00:00.020\nASCII\n");
  EXPECT_THAT(line.file(stem + ".dat"), StartsWith("1,\t   0.0000,\t5,0\n2,\t30000.0000,\t-5,1\n"));
  EXPECT_FALSE(std::filesystem::exists(folder / "FaultWave$7.cfg")) << "a full folder makes room";
}

// Its request names no frame. Inspections come between, and some units begin anew behind them.
TEST(A101, AnOldUnitsWaveArrivesWholeWhetherOrNotItKeepsItsPlace) {
  constexpr int kLast = 30;
  for (const bool forgets : {false, true}) {
    Line line("1,1,FTU,0,1,,1,0,0,0,,,1,40,0,0,0,0,0,0,ftu,", "1,AIWAVE,Ia\n",
              {.link = kUdp, .retryTime = 1});
    for (int tick = 0, frame = 0; tick < 400; ++tick) {
      const std::vector<BYTE> request = FromHex(line.next());
      if (request.empty()) continue;
      // Anything but a request for wave 0 gets a short answer. A unit that forgets starts its wave
      // over after it, so the driver has to go by the numbers in the frames, not by how many it
      // has received.
      if (request[2] != 0x1F || request[8] != 0) {
        line.receive(Frame(request[2] == 2 ? "80 01 3D" : "80 01 00", "00 01 00 00", ""));
        if (forgets) frame = 0;
        continue;
      }
      const char* head = frame == 0 ? "0000 07E8 00000000 0014 0001 0002 0003 0004" : "";
      line.receive(Frame("80 01 3F", Format("00 00 00 %02X", frame | (frame < kLast ? 0x80 : 0)),
                         head + Times(20, "0005")));
      // A unit that is asked on behind its last frame begins anew.
      frame = (frame + 1) % (kLast + 1);
    }
    // 31 frames of 20 samples are 620; the eight words at the head of the first are no samples. A
    // lost or doubled frame would change the count.
    EXPECT_THAT(line.file("FaultWave$01$01$02$03$04_20240101_000000020.cfg"), HasSubstr(",620\n"))
        << forgets;
  }
}

TEST(A101, AFullFolderLosesItsOldestWaveAndARepeatedFrameCountsOnce) {
  namespace fs = std::filesystem;
  Line line("1,1,F.1,1,1,,1,0,0,0,,,0,0,0,0,0,0,0,0,ftu,", "1,AIWAVE,Ia\n");
  const fs::path folder = FilePath("/COMTRADE");
  fs::create_directory(folder);
  for (int i = 0; i < 2000; ++i) {
    const fs::path path =
        folder / ("F.1$01$999_" + std::to_string(i / 2) + (i % 2 ? ".cfg" : ".dat"));
    // The file is closed at the end of this statement, before its time is set, so that closing
    // can't change the time afterwards.
    std::ofstream{path}.flush();
    // Each file is a second newer than the one before, so pair 0 is the oldest and pair 1 the
    // next.
    fs::last_write_time(path, fs::file_time_type::clock::now() - 1h + i * 1s);
  }
  for (int read = 0; read < 2; ++read)  // it tells its last wave every time
    for (const char* frame :
         {"0018 00 01 AA 0000 07E8 00000005 0032 0000000000000000 00000000 00003F80",
          "0008 00 01 00 0001 0001 0002 0003 0004", "0008 00 01 00 0001 0001 0002 0003 0004",
          "0008 00 01 55 0002 0005 0006 0007 0008"}) {
      // Frame() doesn't fit here: these frames have a length of two bytes, a status (AA first, 55
      // last) and a number, and end in the plain sum of their bytes instead of a CRC.
      std::vector<BYTE> bytes = FromHex(std::string("80 01 BF") + frame);
      BYTE sum = 0;
      for (const BYTE byte : bytes) sum += byte;
      bytes.push_back(sum);
      line.receive(bytes);
    }
  // Frames 1 and 2 bring four samples each. Frame 1 came twice, and counting it again would give
  // 12 instead of 8.
  EXPECT_THAT(line.file("F.1$01$001_20240101_000005050.cfg"),
              HasSubstr("12800,8\n01/01/2024 00:00:04.950000\n01/01/2024 00:00:05.050000\n"));
  EXPECT_FALSE(fs::exists(folder / "F.1$01$999_0.cfg") || fs::exists(folder / "F.1$01$999_0.dat"));
  EXPECT_TRUE(fs::exists(folder / "F.1$01$999_1.dat"));
  // The second reading brought the same wave, so there is no second file of it, and pair 1 didn't
  // have to make room.
  EXPECT_FALSE(fs::exists(folder / "F.1$01$002_20240101_000005050.cfg"));
}

// Four new units at 9600 baud. Each has a state and a current, which counts the seconds, and tells
// its last fault wave whenever it is asked.
struct TellingWaves : Line {
  // The unit's text begins with the address 1; without this digit it serves for the addresses 2 to
  // 4.
  explicit TellingWaves(const std::string& unit)
      : Line("4," + unit + "2" + unit.substr(1) + "3" + unit.substr(1) + "4" + unit.substr(1),
             "1,AIWAVE,Ia\n1,DIWAVE,trip\n2,YC,1,1\n", {.retryTime = 3}) {}

  // Plays the units in steps of 10 ms, one answer at a time.
  void runUnits(double seconds) {
    for (const double end = now_ + seconds; now_ < end; now_ += 0.01) {
      run(10ms);
      if (const std::vector<BYTE> request = FromHex(sent()); !request.empty()) {
        answer_ = FromHex(answer(request));
        // An answer is due after 20 ms and the time that both frames take at 11 bits a byte. A
        // wave frame of 1211 bytes alone takes about 1.4 s, in which no other unit can be read.
        due_ = now_ + 0.02 + static_cast<double>(request.size() + answer_.size()) * 11 / 9600;
      }
      // The exchange empties the answer as it hands it over, so that it is received once.
      if (!answer_.empty() && now_ >= due_) receive(std::exchange(answer_, {}));
    }
  }
  // Each unit reports the time itself as its current, so the time now minus the stored value is
  // the age of that value. Gives the greatest age of any unit within the given seconds.
  double oldestCurrent(double seconds) {
    double oldest = 0;
    for (const double end = now_ + seconds; now_ < end; runUnits(0.1))
      for (const a101::Device& device : protection::BlockOf<a101::Port>(0)->m_psDevice)
        oldest = std::max(oldest, now_ - analog(device.sAiDBOrientation.m_iStartPntNo));
    return oldest;
  }
  // The last frame then has no closing status, so the wave never ends.
  bool endless = false;

 private:
  std::string answer(const std::vector<BYTE>& request) const {
    const std::string unit = "80 " + ToHex(request.data(), 1);
    const auto says = [&](const char* code, const std::string& data) {
      return Frame(unit + code, "00 01 00 00", data);
    };
    switch (request[2]) {
      case 0x02: {
        const auto bits = std::bit_cast<DWORD>(static_cast<float>(now_));
        return says("3D", Format("%04X %04X", bits & 0xFFFF, bits >> 16));
      }
      case 0x0D:
        return says("2D", "03 07");
      case 0x0F:
        return says("2F", "07E8 00000000 0000");
      case 0x1F:
        return frameOfWave(unit, request[7] << 8 | request[8]);
      case 0x80:
        return says("C0", "01 17");
      default:
        return says("00", "");
    }
  }
  // 20 frames of 600 words. The first has 12 words of its own and 588 with states, of which there
  // are 896; the others are samples of the current.
  std::string frameOfWave(const std::string& unit, int number) const {
    // AA opens the wave, 55 closes it, and 00 stands for the frames between.
    const char* status = number == 0 ? "AA" : number == 19 && !endless ? "55" : "00";
    std::string text = unit + Format("BF 04B0 00 01 %s %04X", status, number);
    // The first frame has 8 bytes of date and time and 1192 zeros, which makes 1200, or 04B0, like
    // the others.
    text += number == 0 ? "07E8 00000000 0064" + Times(1192, "00") : Times(1200, "01");
    BYTE sum = 0;
    for (const BYTE byte : FromHex(text)) sum += byte;
    return text + ToHex(&sum, 1);
  }

  double now_ = 0, due_ = 0;
  std::vector<BYTE> answer_;
};

TEST(A101, WhileWavesAreToldAllUnitsAreRead) {
  for (const bool endless : {false, true}) {
    TellingWaves line("1,FTU,1,1,,1,0,0,0,,,5,2,0,0,0,0,0,0,ftu,");
    line.endless = endless;
    line.runUnits(20);
    EXPECT_LT(line.oldestCurrent(300), 10) << endless;
    const std::string wave = line.file("FTU$01$001_20240101_000000100.cfg");
    // 20 frames of 600 words are 12,000; without the 12 at the head and the 896 with states,
    // 11,092 samples are left. An endless wave must not be stored as a whole one.
    EXPECT_EQ(wave.find("\n12800,11092\n") != wave.npos, !endless) << wave;
  }
}

TEST(A101, AnEntryOfALogIsWrittenOnce) {
  Line line(One(kNew), "");
  // An entry has a number, a date and time, the direction and the point. The third equals the
  // first and is dropped. The fourth has the number 5 again but another time, so it is new.
  for (const char* entry : {"0005 07E8 02 1C 17 3B 3B 80 03", "0006 07E8 02 1C 17 3B 3B 80 03",
                            "0005 07E8 02 1C 17 3B 3B 80 03", "0005 07E8 02 1D 00 00 01 00 03"})
    line.reply("C2", entry);
  // A restart forgets what it has heard.
  static_cast<a101::Port*>(SioParam[0].ExtInfo)->m_psDevice[0].operationLog.told.clear();
  line.reply("C2", "0006 07E8 02 1C 17 3B 3B 80 03");
  DAY_TIME now{};
  GetLocalTimeEx(&now);
  // The log is named after the day on which it is written, not the day of its entries. The fixed
  // "0" holds as the test's clock stands in the first days of March.
  EXPECT_EQ(line.file("OperationLog_2024030" + std::to_string(now.Day) + ".log"),
            "OperationLog5\t 2024-02-28 23:59:59\t Close\t point3\n"
            "OperationLog6\t 2024-02-28 23:59:59\t Close\t point3\n"
            "OperationLog5\t 2024-02-29 00:00:01\t Open\t point3\n");
}

// Behind a restart on a later day. Two feeders may have an entry of the same second.
TEST(A101, AnEntryThatAnEarlierLogHasIsNotWrittenAgain) {
  Line line(One(kNew), "");
  const std::filesystem::path folder = FilePath("/COMTRADE");
  std::filesystem::create_directories(folder);
  std::ofstream(folder / "OperationLog_20240229.log") << "first\nsecond\n";
  {
    a101::Storage storage;
    // The earlier log has "second" once, which accounts for device 0. Device 1 has an entry with
    // the same text, which is written, as is its "third". When device 1 tells both again, nothing
    // is added: three lines in all.
    for (const int device : {0, 1, 1})
      for (const char* entry : {"second\n", "third\n"})
        storage.entry(0, device, "OperationLog", entry);
  }
  DAY_TIME now{};
  GetLocalTimeEx(&now);
  EXPECT_EQ(line.file("OperationLog_2024030" + std::to_string(now.Day) + ".log"),
            "third\nsecond\nthird\n");
}

TEST(A101, AFrameBringsMoreEventsThanTheDeviceHasPoints) {
  Line line(One(kNew), ",YX,1,2\n");
  // Six events for two points. Point 9 doesn't exist and must be passed over without losing the
  // event behind it, whose 3 ms are looked for.
  line.reply("22", Times(4, "00000001 0001 98 00") + "00000002 0003 98 09 00000002 0003 98 01");
  EXPECT_EQ(line.di(1).SoeTime[1].mSec, 3);
}

TEST(A101, EachUnitHasItsOwnPointsAndGetsItsOwnCoefficientsBack) {
  Line line(One(kTwoUnits), ",YC,1,2\n,FIX,1,2\n", {.analogs = 160, .fixes = 2});
  line.contact();
  // Coefficients can't be written before they have been read: nothing is sent and the server is
  // told of the failure at once.
  EXPECT_EQ(line.operate(6, 0), "");  // nothing is known yet
  EXPECT_THAT(answers, ElementsAre("6 0 0"));
  const std::string third = "00 03 00 00", fourth = "00 04 00 00";
  EXPECT_EQ(line.reply("32", Checked("0001 0002"), third), Frame("01 80 12", fourth, "00"));
  EXPECT_EQ(line.reply("32", Checked("0003 0004"), fourth), Frame("01 80 15", third, "00"));
  line.reply("35", Checked(Times(66, "0005")), third);
  EXPECT_EQ(line.reply("35", Checked(Times(66, "0006")), fourth), Frame("01 80 0A", fourth, ""));
  EXPECT_EQ(line.reply("2A", "00", fourth), Frame("01 80 09", third, "00"));
  line.reply("29", "0001 0000" + Checked("0007"), third);
  EXPECT_EQ(line.reply("29", "0001 0000" + Checked("0008"), fourth),
            Frame("01 80 70", "00 00 00 00", "FFFF"));
  line.reply("90", "0000 0000");
  // The two coefficients of unit 3 stand at 4 and 5, and those of unit 4 behind them at 6 and 7.
  for (const auto& [point, value] : {std::pair{4, 1}, {7, 4}, {8, 5}, {140, 6}})
    EXPECT_EQ(line.analog(point), value);
  EXPECT_EQ(line.setting(1).fixdatavalue.fValue, 8);

  // Point 7 is the second coefficient of unit 4. Unit 3 still gets its own 1 and 2 back, and unit
  // 4 gets 3 and 9.
  line.operate(4, 9, 7);
  EXPECT_EQ(line.operate(6, 0), Frame("01 80 0C", third, "00 0001 0002 00" + Crc("0001 0002 00")));
  EXPECT_EQ(line.reply("2C", Checked("0001 0002"), third),
            Frame("01 80 0C", fourth, "00 0003 0009 00" + Crc("0003 0009 00")));
  // Unit 3 answers again while unit 4 is being written. That must neither count for unit 4 nor end
  // the operation, so `answers` is unchanged.
  EXPECT_EQ(line.reply("2C", Checked("0001 0002"), third), "");  // again, to a repeat
  EXPECT_THAT(answers, ElementsAre("6 0 0"));
  line.reply("2C", Checked("0003 0009"), fourth);
  line.operate(4, 77, 10);
  line.operate(7, 0);
  // The feeder returns the old values although one was to become 77. The write has failed, and
  // unit 4 isn't written any more.
  EXPECT_EQ(line.reply("36", Checked(Times(66, "0005")), third), "");
  EXPECT_THAT(answers, ElementsAre("6 0 0", "6 0 1", "7 0 0"));
}

// Two devices with the units 3 and 4. What the first one is asked for 4, it answers as 3.
TEST(A101, AUnitThatAnswersForAnotherEndsTheWalk) {
  const std::string units = ",FTU,1,1,,3,0,4,0,,,0,0,0,0.1,0,0,0,0,ftu,";
  Line line("2,1" + units + "2" + units, ",YC,1,2\n,FIX,1,2\n", {.analogs = 1100, .fixes = 4});
  std::array<std::vector<std::string>, 2> asked;
  int unit = 0;
  const auto answer = [&](const std::vector<BYTE>& request) {
    const auto says = [&](const char* code, const std::string& data, int more = 0, int number = 0) {
      return Frame(Format("80 %02X ", request[0]) + code,
                   Format("00 %02X %02X %02X", unit, more, number), data);
    };
    // Device 1 answers any unit as 3, and device 2 answers correctly. A request without a unit,
    // such as an inspection, is answered for the last one asked.
    if (request[5] != 0) unit = request[0] == 1 ? 3 : request[5];
    switch (request[2]) {
      case 0x02:
        // The settings come in two frames, the second in answer to an inspection. Its check covers
        // the words of both.
        return says("29", "0008" + Crc("0007 0008") + "00", 0, 1);
      case 0x09:
        return says("29", "0001 0000 0007", 1);
      case 0x0A:
        return says("2A", "00");
      case 0x0D:
        return says("2D", "03 07");
      case 0x0F:
        return says("2F", "07E8 00000000 0000");
      case 0x12:
        return says("32", Checked("0001 0002"));
      case 0x15:
        return says("35", Checked(Times(66, "0005")));
      case 0x71:
        return says("91", "0000 0001");
      case 0x80:
        return says("C0", "01 17");
      default:
        return says("00", "");
    }
  };
  for (int tick = 0; tick < 150; ++tick) {
    const std::vector<BYTE> request = FromHex(line.next());
    if (request.empty()) continue;
    asked[request[0] - 1].push_back(Format("%02X %d", request[2], request[5]));
    line.receive(answer(request));
  }
  // Both devices must be asked the same. If the driver went by the unit in the answer, device 1
  // would be asked for unit 4 again and again.
  for (const auto& requests : asked)
    EXPECT_THAT(requests,
                ElementsAre("0F 0", "80 0", "0D 0", "12 3", "12 4", "15 3", "15 4", "0A 4", "09 3",
                            "02 0", "09 4", "02 0", "70 0", "71 3", "71 4", "71 3", "71 4"));
}

// It has just got its power, and answers nothing but its inspections for a while.
TEST(A101, WhatABusyFeederPassesOverIsAskedAgain) {
  for (const BYTE busyAt : {0x12, 0x15, 0x0A, 0x09})
    for (const bool silent : {true, false}) {
      SCOPED_TRACE(Format("%02X %d", busyAt, silent));
      Line line("1,1,FTU,1,1,,1,0,0,0,,,5,0,0,0,0,0,0,0,ftu,", ",YC,1,1\n,FIX,1,1\n",
                {.analogs = 200, .fixes = 1});
      std::string asked;
      bool busy = false;
      for (int tick = 0, since = 0; tick < 2000; ++tick) {
        line.run(30ms);
        const std::vector<BYTE> request = FromHex(line.sent());
        if (request.empty()) continue;
        if (request[2] == busyAt && since == 0) since = tick;
        // Busy for 650 ticks, or 19.5 s, from the first request of this code on. Inspections are
        // still answered, so the feeder does not go offline meanwhile.
        busy = since != 0 && tick < since + 650;
        if (!busy && request[2] != 0x02) asked += Format("%02X ", request[2]);
        if (!busy || request[2] == 0x02)
          line.receive(Tells(request));
        else if (!silent)
          line.receive(Frame("80 01 00", "00 01 00 00", ""));
      }
      // Whatever was passed over has been made up for in the end: the coefficients 9 and 5 and the
      // setting 7 are those of Tells().
      EXPECT_EQ(line.analog(3), 9);
      EXPECT_EQ(line.analog(4), 5);
      EXPECT_EQ(line.setting(0).fixdatavalue.fValue, 7);
      EXPECT_THAT(asked, testing::EndsWith("09 70 "));
      // The coefficients can be written, which needs them to have been read.
      EXPECT_EQ(line.operate(6, 0),
                Frame("01 80 0C", "00 01 00 00", "00 0009 00" + Crc("0009 00")));
    }
}

// Feeder 1 has no coefficients, or no settings. It goes on telling its values, and its neighbour
// doesn't wait for it.
TEST(A101, AFeederThatNeverTellsItsCoefficientsIsAskedEverMoreSeldom) {
  const std::string feeder = ",FTU,1,1,,1,0,0,0,,,5,0,0,0,0,0,0,0,ftu,";
  for (const BYTE code : {0x12, 0x09}) {
    SCOPED_TRACE(code);
    Line line("2,1" + feeder + "2" + feeder, ",YC,1,1\n,FIX,1,1\n",
              {.analogs = 700, .fixes = 2, .retry = 3});
    std::array<int, 6> asked{};  // in each ten minutes
    for (int tick = 0; tick < 120'000; ++tick) {
      line.run(30ms);
      const std::vector<BYTE> request = FromHex(line.sent());
      if (request.empty()) continue;
      // Feeder 1 is silent for this one code, and everything else is answered for both.
      const bool passesOver = request[0] == 1 && request[2] == code;
      asked[tick / 20'000] += passesOver;
      if (!passesOver) line.receive(Tells(request));
      // After the first 30 s the analog must be valid in each tick in which something is asked.
      if (tick > 1000) {
        ASSERT_EQ(line.ai(0).AiState, 1);
      }
    }
    // 20,000 ticks are ten minutes. The gaps between the later attempts grow from one to the next.
    EXPECT_THAT(asked, ElementsAre(10, 1, 1, 0, 1, 0));  // at first with its repeats
  }
}

// It passes over its coefficients, and the server's switch waits behind them.
TEST(A101, AnOperationDoesNotFailWithWhatWasAskedBefore) {
  Line line(One(kNew), "");
  line.next();
  line.reply("2F", "07E8 00000000 0000");
  line.reply("C0", "01 17");
  EXPECT_THAT(line.reply("2D", "03 07"), StartsWith("01 80 12"));
  // The request for the coefficients is still open, so the switch waits and nothing is sent.
  EXPECT_EQ(line.operate(2, 1), "");
  line.run(1s);
  EXPECT_THAT(line.sent(), StartsWith("01 80 0B"));
  // The coefficients have run out of time by now, but the server hears of no failure, as its
  // switch has only just left.
  EXPECT_THAT(answers, testing::IsEmpty());
  line.reply("2B", "00");
  EXPECT_THAT(answers, ElementsAre("2 1 1"));
}

// It is asked for its section when the server's switch comes.
TEST(A101, ASectionThatWasAskedBeforeASwitchIsNotItsResult) {
  Line line(One(kNew), "");
  line.contact();
  EXPECT_THAT(line.operate(3, 1), StartsWith("01 80 0A"));
  // The message of the switch replaces that of the first operation, which therefore gets no result
  // of its own.
  EXPECT_EQ(line.operate(2, 2), "");
  // Section 2 for the server is 0001 on the line. The answer 2A is to the earlier question and
  // just lets the switch go out.
  EXPECT_EQ(line.reply("2A", "00"), Frame("01 80 0B", "00 01 00 00", "0001"));
  EXPECT_THAT(answers, testing::IsEmpty());
  line.reply("2B", "01");
  EXPECT_THAT(answers, ElementsAre("2 2 1"));
}

// Three switches and 130 numbers with the factor 0.1.
struct Settings : Line {
  Settings()
      : Line(One(kNew), ",FIX,1,133\n",
             {.analogs = 0,
              .counters = 0,
              .controls = 0,
              .fixes = 133,
              .points = ",1,1,,,,1,1,3,,0,1,,,,0.1,1,130"}) {
    contact();
  }
  // Answers a read of section 1 in two frames. Another check than the right one can be given, to
  // make the reading fail.
  void read(const std::string& check = "") {
    // The three switches share the first word, of which 5 sets the first and the third. The 130
    // numbers follow, so there are 131 words, 100 in the first frame. 000A is 10, or 1 with the
    // factor 0.1.
    const std::string first = "0005" + Times(99, "000A"), rest = Times(31, "000A");
    operate(8, 1);
    EXPECT_EQ(reply("29", "0001 0000" + first, "00 01 01 00"),
              Frame("01 80 02", "00 00 00 00", ""));
    reply("29", rest + (check.empty() ? Crc(first + rest) : check) + "00", "00 01 00 01");
  }
};

// Only the main port names its units. A station writes the second feeder's settings, and switches
// its section, over either line.
TEST(A101, AFeederHasItsNameOnBothLinesOfAPair) {
  const std::string units = "\r\nrtubegin,2,0,0,0,0,1,1,0,0,0,0,1,1,one,,,,two,,,,";
  for (const int used : {0, 2}) {
    SCOPED_TRACE(used);
    BenchPort line = Line::With({.pair = "1,3",
                                 .analogs = 0,
                                 .digitals = 0,
                                 .counters = 0,
                                 .fixes = 2,
                                 .points = ",0,1,,,,,,2,end"},
                                "2," + std::string(kNew) + "2" + (kNew + 1));
    std::vector<BenchPort> ports{line, {.protocol = "DEMO2", .driver = &kServer}, line};
    // The names go to the first of the paired ports alone; the other line must find the feeder
    // "two" through it.
    ports[0].points += units;
    PortBench lines(ports, {{"inf/ftu.inf", ",FIX,1,1\n"}});
    // Both ports of the pair have to agree on which line is in use.
    SioParam[0].CurrentPort = SioParam[2].CurrentPort = static_cast<BYTE>(used);
    const auto answerAll = [&] {  // with nothing of use
      std::vector<std::string> asked;
      for (int i = 0; i < 10; ++i) {
        lines.run(60ms);
        // The address is taken from the request, so each feeder answers for itself on the line in
        // use.
        if (std::string frame = lines.sent(used); !frame.empty()) {
          lines.receive(Frame("80 " + frame.substr(0, 2) + " 00", "00 00 00 00", ""), used);
          asked.push_back(std::move(frame));
        }
      }
      return asked;
    };
    answerAll();
    Line::edit(1, 7);
    answers.clear();
    Line::Operate(1, 1, 0, "two");
    EXPECT_THAT(answerAll(),
                Contains(Frame("02 80 07", "00 01 00 00", "0002 0000" + Checked("0007"))));
    Line::Operate(2, 1, 0, "two");
    EXPECT_THAT(answerAll(), Contains(Frame("02 80 0B", "00 01 00 00", "0000")));
    // The empty answers confirm nothing, and 0.6 s are too short for a failure to be told.
    EXPECT_THAT(answers, testing::IsEmpty());
  }
}

TEST(A101, SettingsAreWrittenAsTheyAreReadOverSeveralFrames) {
  Settings line;
  line.read();
  EXPECT_EQ(line.setting(2).fixdatavalue.bStatus, 1);
  // 1.37 with the factor 0.1 is 13.7 and goes out as 13, which is 000D. So the value in force is
  // 1.3 in the end.
  line.edit(3, 1.37F);
  // A write is split differently from a read: 118 words behind the two leading ones in the first
  // frame and 13 in the second, 131 again.
  const std::string first = "0005 000D" + Times(116, "000A"), rest = Times(13, "000A");
  const std::string last = rest + Crc(first + rest) + "00";
  EXPECT_EQ(line.operate(1, 1), Frame("01 80 07", "00 01 01 00", "0001 0000" + first));
  EXPECT_EQ(line.reply("27", "0001 0000" + first, "00 01 01 00"),
            Frame("01 80 07", "00 01 00 01", last));
  EXPECT_EQ(line.reply("27", last, "00 01 00 01"), Frame("01 80 08", "00 01 00 00", "00"));
  // Both frames have come back as sent, but until the execution (08) is confirmed the old value
  // stays in force.
  EXPECT_EQ(line.setting(3).fixdatavalue.fValue, 1);
  EXPECT_EQ(line.reply("28", "00"), "");
  EXPECT_FLOAT_EQ(line.setting(3).fixdatavalue.fValue, 1.3F);  // as it was sent
  EXPECT_THAT(answers, ElementsAre("8 1 1", "1 1 1"));
}

// As a control may.
TEST(A101, SettingsMayTakeLongerThanAReading) {
  Settings line;
  line.read();
  const std::string first = "0005" + Times(117, "000A"), rest = Times(13, "000A");
  const std::string last = rest + Crc(first + rest) + "00";
  line.operate(1, 1);
  // Each of the three answers takes 2 s. A read of the coefficients is given up within one second
  // in another test, while the settings have to wait.
  line.run(2s);
  line.reply("27", "0001 0000" + first, "00 01 01 00");
  line.run(2s);
  line.reply("27", last, "00 01 00 01");
  line.run(2s);
  line.reply("28", "00");
  EXPECT_THAT(answers, ElementsAre("8 1 1", "1 1 1"));
}

TEST(A101, SettingsAreConfirmedTwiceBeforeTheyAreToldAsFailed) {
  Settings line;
  line.read();
  const std::string first = "0005" + Times(117, "000A"), rest = Times(13, "000A");
  line.operate(1, 1);
  line.reply("27", "0001 0000" + first, "00 01 01 00");
  line.reply("27", rest + Crc(first + rest) + "00", "00 01 00 01");
  // The confirmation is asked for a second time instead of being told as failed, so the answer
  // that follows still counts.
  line.run(3500ms);  // the answer is lost
  line.reply("28", "00");
  EXPECT_THAT(answers, ElementsAre("8 1 1", "1 1 1"));
}

// Two sections of three settings. A feeder that is busy at first, or always slow, answers a
// repeated read, too, when the next section is due. The last one names the first section each time.
TEST(A101, AWriteLeavesTheOtherSettingsOfASectionThatWasReadLate) {
  // The ticks for which the feeder is busy at first, the ticks each answer takes, and the number
  // it gives section 2. The last feeder calls it 0, like the first.
  const std::array<int, 3> feeders[] = {{0, 1, 1}, {20, 20, 1}, {0, 50, 1}, {0, 120, 1}, {0, 1, 0}};
  for (const auto& [busy, takes, second] : feeders) {  // ticks, and what it calls the second one
    SCOPED_TRACE(Format("%d, %d", busy, takes));
    Line line(One(kNew), ",FIX,1,3\n",
              {.analogs = 0, .counters = 0, .controls = 0, .fixes = 6, .retry = 1});
    SioParam[0].m_psVelox->FixNum = 3;
    SioParam[0].m_psVelox->FixGroupNum = 2;
    line.contact();
    std::string request = line.reply("2A", "00");
    std::map<int, int> answered;  // sections, by the tick in which their answer comes
    for (int tick = 0, free = busy; tick < 2000; ++tick) {
      if (request.starts_with("01 80 09"))
        answered[free = std::max(free, tick) + takes] = FromHex(request)[8];
      else if (!request.empty())
        line.receive(Tells(FromHex(request)));
      if (const auto now = answered.find(tick); now != answered.end())
        line.receive(Frame("80 01 29", "00 01 00 00",
                           now->second == 0
                               ? "0001 0000" + Checked("000A 000B 000C")
                               : Format("0001 %04X", second) + Checked("0014 0015 0016")));
      line.run(30ms);
      request = line.sent();
    }
    line.edit(0, 7, 2);
    // The first setting was edited. The others must be 0015 and 0016 from section 2; 000B and 000C
    // would mean that a late answer for section 1 had been taken for it.
    EXPECT_EQ(line.operate(1, 2),
              Frame("01 80 07", "00 01 00 00", "0001 0001" + Checked("0007 0015 0016")));
  }
}

// A slow unit answers a frame and its repeat.
TEST(A101, ASecondAnswerIsNotTheNextFrames) {
  Settings line;
  line.read();
  const std::string all = "0005" + Times(130, "000A"), first = "0005" + Times(117, "000A");
  const std::string last = Times(13, "000A") + Crc(all) + "00";
  line.operate(1, 1);
  line.reply("27", "0001 0000" + first, "00 01 01 00");
  // The same answer again does not release the next frame, as that one has already gone out.
  EXPECT_EQ(line.reply("27", "0001 0000" + first, "00 01 01 00"), "");
  EXPECT_EQ(line.reply("27", last, "00 01 00 01"), Frame("01 80 08", "00 01 00 00", "00"));
  // Both frames were returned, but no 28 follows, so the write ends as failed.
  line.run(5s);  // it doesn't confirm them
  EXPECT_THAT(answers, ElementsAre("8 1 1", "1 1 0"));
}

TEST(A101, SettingsThatAreUnknownOrComeBackChangedAreNotConfirmed) {
  Settings line;
  // With a wrong check the settings count as unknown. The write is then refused without a frame.
  line.read("00");
  EXPECT_EQ(line.operate(1, 1), "");
  line.read();
  line.operate(1, 1);
  // The switches come back as 4 instead of 5, so the second frame is not sent. Its answer below
  // changes nothing either.
  EXPECT_EQ(line.reply("27", "0001 0000 0004" + Times(117, "000A"), "00 01 01 00"), "");
  EXPECT_EQ(line.reply("27", Checked(Times(13, "000A")), "00 01 00 01"), "");
  // With the factor 0.1, 7000 would be 70,000, more than a word holds, and -1 would be negative.
  // Both are refused before anything is sent.
  for (const float value : {7000.0F, -1.0F}) {
    line.edit(3, value);
    EXPECT_EQ(line.operate(1, 1), "");
  }
  EXPECT_THAT(answers, ElementsAre("1 1 0", "8 1 1", "1 1 0", "1 1 0", "1 1 0"));
}

TEST(A101, AnOldUnitGetsItsUnchangedSettingsBackAsTheyWere) {
  Line line(One(kOld), ",FIX,1,50\n",
            {.analogs = 0,
             .counters = 0,
             .controls = 0,
             .fixes = 50,
             .points = ",1,1,,,,1,1,48,,0,1,,,,1,1,2",
             .link = kUdp});
  line.next();
  line.reply("00", "");
  line.operate(8, 1);
  // The 48 switches fill three words. The numbers follow in hundredths: 04D2 is 1234, or 12.34.
  line.reply("29", "0001 0000" + Checked("0005 0000 8000 04D2 0064"));
  EXPECT_FLOAT_EQ(line.setting(48).fixdatavalue.fValue, 12.34F);
  line.edit(49, 2.5F);
  // The switches and 04D2 go back exactly as they were read; just the edited value is new, 2.5 as
  // 250, or 00FA.
  EXPECT_EQ(line.operate(1, 1),
            Frame("01 80 07", "00 00 00 00", "0001 0000" + Checked("0005 0000 8000 04D2 00FA")));
}

TEST(A101, ALateAnswerToAReadIsNotTheControls) {
  PortBench line{{Line::With({}, One(kOld)), WaitingPort()},
                 {{"inf/ftu.inf", "1,YK,1,1,,7,0,,8\n"}}};
  line.run(60ms);
  // The clock request is still unanswered, so the control leaves after that has run out, within
  // the second below.
  Order(0, true);
  line.run(1s);
  EXPECT_EQ(line.sent(),
            Frame("01 80 0F", "00 00 00 00", "") + " | " + Frame("01 80 05", "00 00 00 00", "07"));
  line.receive(Frame("80 01 2F", "00 00 00 00", "07E8 00000000 0000"));
  line.run(60ms);
  // The late 2F neither confirms the control nor makes the driver send anything.
  EXPECT_EQ(line.sent() + Told(), "");
  line.receive(Frame("80 01 25", "00 00 00 00", "07"));
  EXPECT_EQ(Told(), "0+");
}

// Behind whatever waits for a silent device.
void RunUntilSent(PortBench& line, const std::string& frame) {
  // Gathers what is sent over at most 100 ticks, or 3 s. If the frame doesn't come, it just
  // returns, and the expectations of the test have to show it.
  std::string sent;
  for (int tick = 0; tick < 100 && sent.find(frame) == sent.npos; ++tick) {
    line.run(30ms);
    sent += line.sent();
  }
}

TEST(A101, ALateAnswerToTheOtherDirectionSaysNothing) {
  PortBench line{{Line::With({}, One(kOld)), WaitingPort()},
                 {{"inf/ftu.inf", "1,YK,1,1,,7,0,,8\n"}}};
  line.run(60ms);
  line.receive(Frame("80 01 2F", "00 00 00 00", "07E8 00000000 0000"));
  Order(0, true);
  line.run(3500ms);
  // Closing by number 7 has run out of time without an answer.
  EXPECT_EQ(Told(), "0-");
  Order(0, false);
  RunUntilSent(line, Frame("01 80 05", "00 00 00 00", "08"));
  // The answer to the closing arrives while the opening by number 8 is open. The number tells them
  // apart, so this one must not confirm the opening.
  line.receive(Frame("80 01 25", "00 00 00 00", "07"));
  EXPECT_EQ(Told(), "");
  line.receive(Frame("80 01 25", "00 00 00 00", "08"));
  EXPECT_EQ(Told(), "0+");
}

TEST(A101, AnExecutionThatIsCancelledOrLosesItsLineIsOver) {
  PortBench line{{Line::With({}, One(kOld)), WaitingPort()},
                 {{"inf/ftu.inf", "1,YK,1,1,,7,0,,8\n"}}};
  const std::string execution = Frame("01 80 05", "00 00 00 00", "07");
  line.run(60ms);  // its first request isn't answered
  Order(0, true);
  // The cancellation comes while the execution still waits behind the unanswered clock request, so
  // the execution must not be sent later.
  Order(0, true, 3);
  line.run(3s);
  EXPECT_THAT(line.sent(), testing::Not(HasSubstr(execution)));
  EXPECT_THAT(Told(), HasSubstr("0+"));

  Order(0, true);
  RunUntilSent(line, execution);
  line.close();
  line.run(60ms);
  // A dropped line ends the execution at once, without waiting for it to run out of time.
  EXPECT_EQ(Told(), "0-");
}

TEST(A101, ATemplateThatNumbersOnKeepsItsControls) {
  PortBench line{
      {Line::With({}, "2," + std::string(kOld) + "2,FTU,0,1,,1,0,0,0,,,0,0,0,0,0,0,0,0,g,"),
       WaitingPort()},
      {{"inf/ftu.inf", "1,YK,1,1,,7,0,,8\n"}, {"inf/g.inf", "1,YK,5,1,,9,0,,10\n"}}};
  line.run(60ms);
  line.receive(Frame("80 01 2F", "00 00 00 00", "07E8 00000000 0000"));
  // Controls count from 0 here: 4 is the fifth, the first of the second template, and opens by 10,
  // which is 0A.
  Order(4, false);
  line.run(60ms);
  EXPECT_THAT(line.sent(), HasSubstr(Frame("02 80 05", "00 00 00 00", "0A")));
}

// The second one's numbers are the first one's, and the third has numbers of its own.
TEST(A101, ATemplateThatBeginsAnewMovesNobodyElsesControls) {
  const auto feeder = [](int address, const char* type) {
    return std::to_string(address) + ",FTU,0,1,,1,0,0,0,,,0,0,0,0,0,0,0,0," + type + ",";
  };
  PortBench line{
      {Line::With({}, "3," + std::string(kOld) + feeder(2, "g") + feeder(3, "ftu")), WaitingPort()},
      {{"inf/ftu.inf", "1,YK,1,1,,7,0,,8\n"}, {"inf/g.inf", "1,YK,1,1,,9,0,,10\n"}}};
  const auto& devices = protection::BlockOf<a101::Port>(0)->m_psDevice;
  const auto number = [&](int i) { return devices[i].sYkConfig[0].m_sYkOpen.m_iYkYtPointNo; };
  // The first and the third share a template, which counts on from 1 to 2. The second one's
  // template claims 1 again, so its control goes behind them, to 3.
  EXPECT_THAT((std::array{number(0), number(1), number(2)}), ElementsAre(1, 3, 2));
}

// Three feeders; the second one's template is missing. With as many controls in the port's line as
// the others have, it was made so.
TEST(A101, AMissingTemplateMovesNobodysControls) {
  const auto feeder = [](int address, const char* type) {
    return std::to_string(address) + ",FTU,0,1,,1,0,0,0,,,0,0,0,0,0,0,0,0," + type + ",";
  };
  // The third one's template, the number of controls in the port's line, and the devices that are
  // kept. Three controls show that the missing template had one, so "ftu" and "anew" could end up
  // at the wrong number and are dropped. Two fit what is there, and "own" begins at 3 by itself.
  const struct {
    const char* third;
    int controls;
    std::size_t devices;
  } cases[] = {{"ftu", 3, 1}, {"ftu", 2, 3}, {"own", 3, 3}, {"anew", 3, 1}};
  for (const auto& test : cases) {
    const PortBench line{
        {Line::With({.controls = test.controls},
                    "3," + std::string(kOld) + feeder(2, "missing") + feeder(3, test.third))},
        {{"inf/ftu.inf", "1,YK,1,1,,7,0,,8\n"},
         {"inf/own.inf", "1,YK,3,1,,7,0,,8\n"},
         {"inf/anew.inf", "1,YK,1,1,,7,0,,8\n"}}};
    EXPECT_EQ(protection::BlockOf<a101::Port>(0)->m_psDevice.size(), test.devices)
        << test.third << test.controls;
  }
}

TEST(A101, ControlsThatCannotReachTheirDeviceAreRefused) {
  Line line(One(kNew), ",YK,300,1,,7\n", {.retryTime = 40});
  line.contact();
  // Sends a control, lets `then` play the feeder, and gives whether a refusal has come. The
  // callback can't capture, so the result is static and is set back on each call; the callback is
  // taken off again at the end.
  const auto refuses = [&](BYTE operation, const std::function<void()>& then) {
    static bool refused;
    refused = false;
    Upward.SetYkYtAckData = [](int, const BYTE* ack) { refused |= ack[2] == 0; };
    // The point is sent with its low byte first: 2C 01 is 300. The last byte is 1 for closing and
    // 2 for opening.
    BYTE message[] = {0, 0, 0, 0, 0x2C, 1, 0, 0, 2, operation};
    SendYkYtCommand(0, message, sizeof message);
    then();
    Upward.SetYkYtAckData = nullptr;
    return refused;
  };
  const auto acknowledges = [&](const char* number) {
    return [&line, number] {
      EXPECT_EQ(line.next(), Frame("01 80 05", "00 00 00 00", "07"));
      line.reply("25", number);
    };
  };
  EXPECT_FALSE(refuses(1, acknowledges("07")));
  // The feeder names another number than the one it was asked to operate, so this doesn't confirm
  // the control.
  EXPECT_TRUE(refuses(1, acknowledges("08")));
  EXPECT_TRUE(refuses(2, [] {}));  // the template has no opening
  line.operate(9, 0);
  // The request before it stays unanswered and may take up to 40 s. The control is refused in that
  // time without having been sent.
  EXPECT_TRUE(refuses(1, [&] { line.run(41s); }));
  EXPECT_THAT(line.sent(), testing::Not(HasSubstr("01 80 05")));
  line.close();
  EXPECT_TRUE(refuses(1, [] {}));
}

// Read as it stands, it would open by the number 0 or 1: another switch.
TEST(A101, AControlWithACommaTooManyOrTooFewOperatesNothing) {
  const struct {
    std::string lines;
    const char* opens = nullptr;  // by this number; null: it is refused, and the log has its line
  } cases[] = {
      {",YK,1,1,,7,0,,8\n,,2,1,,9,0,,10"},
      {",YK,1,1,,7,0,,8\n,,2,0,,10,1,,9"},
      {",YK,2,,1,,9,0,,10"},
      {",YK,1,1,,7,0,,8\n,, 2, 1, , 0, 0, , 1"},
      {",YK,1,1,,7,0,,8\n,,2,,1,9,0,,10"},
      {",YK,1,1,,7,0,,8\n,,2,,1,,,9,0,,10"},
      {",YK,1,1,,7,0,,8\n,,2,,1,,1号合闸,9,0,1号分闸,10"},
      {",YK,1,1,,7,0,,8\n,,2,,1,合闸9,0,分闸,10"},
      {",YK,1,1,,7,0,,8\n,1号,,2,,,合闸,9,1,分闸,10"},
      {",YK,1,1,,7,0,,8\n,,2,,1,,,11"},  // it only closes
      {",YK,1,1,,7,0,,8\n,,2,,1,,9,0,,10,,", "0A"},
      {",YK,2,1,close,9,,open,10", "0A"},
      {",YK,2,1,1号断路器合闸,9,,1号断路器分闸,10", "0A"},
      {",YK,1,1,,7,,10kV,8\n,1号,2,5,1,10,9,,20,10", "0A"},
      {",YK,1,1,,7,0,,8\n,,2,,1,,9#,0,,10#", "0A"},
      {",YK,1,1,,7\n,, , ,,,,,\n\n,,2,,0,,10\n# Name, phase, component, unit, factor", "0A"}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.lines);
    Line line(One(kOld), GbText(test.lines));
    line.next();
    line.receive(Frame("80 01 2F", "00 00 00 00", "07E8 00000000 0000"));
    // Operates the second control, the one on the line in question.
    const auto takes = [](bool close) {
      return ControlSourcePoint(0, 1, close, 2, {1, 1}) == SendResult::kSent;
    };
    EXPECT_EQ(takes(false) ? line.next() : "",
              test.opens ? Frame("01 80 05", "00 00 00 00", test.opens) : "");
    // A line that is not read must not close either. For a good line this stops at the first
    // condition, so that no second control is sent.
    EXPECT_FALSE(test.opens == nullptr && takes(true));
    // The text behind the first line, which is right. With a single line, find() gives npos, which
    // plus 1 is 0, so the whole text is taken.
    const std::string wrong = test.lines.substr(test.lines.find('\n') + 1);
    EXPECT_EQ(Logged("inf/ftu.inf"),
              test.opens ? ""
                         : "commid=1, inf/ftu.inf: \"" + wrong +
                               "\" is not read: it has a comma too many or too few\n");
  }
}

// Or others would move up. Also where that number has moved, too.
TEST(A101, AControlThatIsNotReadKeepsItsNumber) {
  const std::string right = ",YK,1,1,,7,0,,8\n,,2,,1,,9,0,,10";
  const struct {
    std::string first, second;  // templates
  } cases[] = {{",YK,1,,1,,7,0,,8\n,,2,,1,,9,0,,10", right},
               {",YK,1,1,,7,0,,8\n,,,2,,1,,9,0,,10", right},
               {",YK,1,1,,7,0,,8\n,,1号,2,,1,,9,0,,10", right},
               {right, ",YK,,1,1,,7,0,,8\n,,2,,1,,9,0,,10"}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.first + " | " + test.second);
    const PortBench line{
        {Line::With({}, "2," + std::string(kOld) + "2,FTU,0,1,,1,0,0,0,,,0,0,0,0,0,0,0,0,g,")},
        {{"inf/ftu.inf", test.first}, {"inf/g.inf", test.second}}};
    const auto& devices = protection::BlockOf<a101::Port>(0)->m_psDevice;
    // The first template has two lines, and both count although one is not read. The second
    // control of the second device is therefore 2 + 2 = 4.
    EXPECT_EQ(devices[1].sYkConfig[1].m_sYkOpen.m_iYkYtPointNo, 4);
  }
  // The first one's template is the others', too.
  const std::string other = kOld + 1;
  const Line line("3," + std::string(kOld) + "2" + other + "3" + other,
                  ",YK,1,1,,7,0,,8\n,,2,,1,,,11");
  const auto& devices = protection::BlockOf<a101::Port>(0)->m_psDevice;
  // Two devices before it with two lines each make four, so the third begins at 5.
  EXPECT_EQ(devices[2].sYkConfig[0].m_sYkOpen.m_iYkYtPointNo, 5);
}

TEST(A101, GroundInformationOfAGroupThatWasAskedFor) {
  Line line(One(kNew),
            ",GROUNDINFO,1,母线故障类型[A/B/C/D],word,1,1\n,,1,开始时间-年,WORD,2,3\n"
            ",,1,开始时间-毫秒,WORD,5,1\n,,1,信息数据[有/无/X/Y/Z],WORD,6,1\n,,1,u0,FLOAT,7,1\n"
            ",,1,n,DWORD,8,1\n,,1,k[ON/OFF],dbyte,1,1\n,,1,m[A/B],WORD,9,1\n");
  const std::string data = "0007 07E8 004D C880 0005 02AA 0000 4120 0001 0001 0009 0006";
  line.reply("90", data);
  // No group was asked for yet, so the same frame is passed over.
  EXPECT_EQ(line.ai(0).AiState, 0);
  protection::BlockOf<a101::Port>(0)->m_psDevice[0].wGroundInfoReqGroupIndex = 1;
  line.reply("90", data);
  // The DWORD 0001 0001 is 65,536 + 1.
  EXPECT_EQ(line.analog(7), 65537);
  EXPECT_EQ(line.digital(0), 1);
  DAY_TIME now{};
  GetLocalTimeEx(&now);
  // The time is the year 2024 and 0x4DC880 seconds, or 59 days, with 5 ms, put together from
  // several entries of the template. 4120 is the float 10. The last line stays empty, as its value
  // has no name in the template's list.
  EXPECT_EQ(ToUtf8(line.file("GroundInfo_2024030" + std::to_string(now.Day) + ".log")),
            "母线故障类型\t=\tD\n开始时间\t=\t2024-02-29 00:00:00.005\n信息数据\t=\t有: Y\n"
            "U0\t=\t  10.0000\nN\t=\t65537\nK\t=\tON\nM\t=\n\n\n");
}

}  // namespace
