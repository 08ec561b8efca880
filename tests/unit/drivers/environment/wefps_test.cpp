/*
 * Acts as the monitor at the other end of the driver WEFPS and checks which frames the driver
 * sends and at which analog a value lands. Frames begin with 98 98, then the kind and the length
 * of what follows, both low byte first. Polls start when a registration has come, repeat its
 * bytes, and visit the detectors of all loops in turn. A data frame names loop, detector and
 * index, which together give the analog; it also keeps its loop online, shown by digital 0 for
 * loop 1 and digital 1 for loop 2.
 */
#include <gtest/gtest.h>

#include "base/file.h"
#include "base/paths.h"
#include "conversation.h"

namespace {

std::string Zeros(std::size_t count) { return ToHex(std::vector<BYTE>(count).data(), count); }

// Loop 1 has one detector, data type 0, 8 analogs and two controls; loop 2 has two detectors.
const std::string kLoops =
    "1,1,1,,2,0,0,9,3,1,0,4,5,8,0,0,2,7,8,2,2,1,4,1,5,0,6,7,264,12,0,0,0,end";
const std::string kRegistration = "98 98 0A 00 03 00 41 42 43";

// The registration's three bytes are padded to 40. The length counts these and the fields: 0x3A is
// 58, so 18 bytes of fields, and 0x36 is 54, so 14.
std::string Poll(const std::string& length, const std::string& fields) {
  return "98 98 03 00 " + length + " 00 41 42 43 " + Zeros(37) + " " + fields;
}

// 64 bytes: 6 of header, 40 of zeros and 18 of fields. D2 04 is the value 1234, low byte first.
std::vector<BYTE> Data(BYTE error, BYTE loop, BYTE detector, BYTE tid, BYTE index) {
  std::vector<BYTE> frame = FromHex("98 98 04 00 3A 00" + Zeros(40));
  frame.insert(frame.end(),
               {error, 0, 0, 0, loop, 0, detector, 0, tid, 0, 0, 0, 0xD2, 0x04, 0, 0, index, 0});
  return frame;
}

TEST(Wefps, DetectorsArePolledASecondApartOnceThePeerHasRegistered) {
  PortBench port{"WEFPS", kLoops};
  port.run(1200ms);
  EXPECT_EQ(port.sent(), "");
  port.receive("98 98 0A 00 30 00" + std::string(96, '5'));  // too long, and then replaced
  port.receive(kRegistration);
  const std::string first = Poll("3A", "05 00 04 00 00 00 01 00 01 00 03 00 09 00 0A 00 00 00");
  // Loop 2 has two detectors and so two turns, which puts the first poll back in fourth place.
  for (const std::string& poll : {first, Poll("36", "08 00 07 00 06 00 00 00 02 00 04 00 01 00"),
                                  Poll("36", "08 00 07 00 06 00 00 00 02 00 05 00 01 00"), first}) {
    EXPECT_EQ(Next(port, 0, 90ms), poll);
    EXPECT_EQ(Next(port, 0, 980ms), "");
  }
  SetSendRight(false);
  EXPECT_EQ(Next(port), "");
}

TEST(Wefps, TheLastOfManyDetectorsIsPolledToo) {
  std::string detectors;
  for (int k = 0; k < 256; ++k) detectors += "0," + std::to_string(k) + ",";
  PortBench port{"WEFPS", "0,0,1,,1,1,256," + detectors + "0,0,1,1,6,0,0,0,end"};
  port.receive(kRegistration);
  // One turn more than there are detectors: the last has to be back at detector 0.
  for (int k = 0; k < 257; ++k) {
    const std::vector<BYTE> poll = FromHex(Next(port));
    ASSERT_EQ(poll.size(), 64u);
    ASSERT_EQ(poll[56], k % 256);
    ASSERT_EQ(ToHex(&poll[60], 4), "15 00 01 00");
  }
}

TEST(Wefps, HeartbeatsAreAnsweredOnBothSidesAndBehindNoise) {
  for (const bool forwarding : {false, true}) {
    PortBench port{{BenchPort{.protocol = "WEFPS", .settings = kLoops, .forwarding = forwarding}}};
    // A zero, a header with the impossible length FF FF, and a lone 98 come before the heartbeat.
    // These 1 + 6 + 1 bytes are the 8 errors expected below.
    port.receive("00 98 98 04 00 FF FF 98  98 98 07 00 00 00");
    EXPECT_EQ(Next(port), "98 98 07 00 00 00");
    EXPECT_EQ(Next(port, 0, 40ms), "");
    EXPECT_EQ(Next(port, 0, 30ms), "98 98 08 00 00 00");
    EXPECT_EQ(+SioParam[0].ErrMsgNum, 8u);
  }
}

TEST(Wefps, AValueGoesToItsDetectorsPointOrNowhere) {
  std::vector<BYTE> cut = Data(0, 2, 5, 1, 3);
  cut.resize(62);
  // The length 56 agrees with the 62 bytes, but the index is cut off. The value then has no place,
  // while the loop still counts as online.
  cut[4] = 56;
  // Loop 1 has analogs 0 to 7, and each detector of loop 2 the next six. Detector 4 with index 5
  // gives 8 + 5 = 13, detector 5 with index 3 gives 8 + 6 + 3 = 17. Index 6 of detector 4 would be
  // its neighbour's first, so it goes nowhere.
  const struct {
    std::vector<BYTE> frame;
    int point;
    int online;
  } cases[] = {{Data(0, 2, 5, 1, 3), 17, 1},
               {Data(0, 2, 4, 1, 5), 13, 1},
               {Data(0, 2, 4, 1, 6), -1, 1},
               {Data(0, 2, 5, 2, 3), -1, 1},
               {Data(1, 2, 5, 1, 3), -1, 0},
               {Data(0, 3, 5, 1, 3), -1, 0},
               {cut, -1, 1}};
  for (const auto& [frame, point, online] : cases) {
    SCOPED_TRACE(ToHex(frame.data(), frame.size()));
    PortBench port{"WEFPS", kLoops};
    port.receive(frame);
    for (int i = 0; i < 32; ++i) EXPECT_EQ(port.analog(i), i == point ? 1234 : 0) << i;
    EXPECT_EQ(port.digital(1), online);
  }
}

TEST(Wefps, ALoopWhoseDetectorsTakeTheNextOnesAnalogsIsTold) {
  // Two detectors of six values need twelve analogs. A first loop with 6 reaches into the second
  // one's; a last loop with 6 has nobody behind it.
  const auto line = [](const char* first, const char* last) {
    return std::string("0,0,1,,2,1,2,1,4,1,5,0,0,1,1,") + first + ",0,0,0,2,2,1,4,1,5,0,0,1,1," +
           last + ",0,0,0,end";
  };
  const std::pair<std::string, bool> cases[] = {
      {line("6", "12"), true}, {line("12", "12"), false}, {line("12", "6"), false}};
  for (const auto& [settings, told] : cases) {
    const PortBench port{"WEFPS", settings};
    const std::string log = ReadFile(FilePath(paths::kRunningLog)).value_or("");
    EXPECT_EQ(log.find("port 1: loop 1 has 6 analogs") != log.npos, told) << log;
    EXPECT_EQ(log.find("loop 2"), log.npos);
  }
}

TEST(Wefps, APollDoesNotCutAFrameButEndsOneThatWasCut) {
  PortBench port{"WEFPS", kLoops};
  const std::vector<BYTE> frame = Data(0, 1, 3, 9, 0), half(frame.begin(), frame.begin() + 30);
  port.receive(kRegistration);
  port.receive(half);
  ASSERT_NE(Next(port), "");
  port.receive(std::vector(frame.begin() + 30, frame.end()));
  EXPECT_EQ(port.analog(0), 1234);
  // This half is never completed. The whole frame after the next poll has to be read from its own
  // start, not as the missing rest.
  port.receive(half);
  ASSERT_NE(Next(port), "");
  port.receive(Data(0, 1, 3, 9, 1));
  EXPECT_EQ(port.analog(1), 1234);
}

// A loop that has said nothing for three rounds, and a connection that has ended.
TEST(Wefps, ADeadLoopRestsAndADeadMonitorIsGoneAtOnce) {
  PortBench port{"WEFPS", kLoops};
  port.receive(kRegistration);
  port.receive(Data(0, 2, 4, 1, 0));
  // Answers for loop 1 alone and counts the polls to other loops. Byte 54 is the loop's number,
  // and at() throws when no poll has come.
  const auto serve = [&](int polls) {
    int others = 0;
    for (int i = 0; i < polls; ++i) {
      const std::vector<BYTE> poll = FromHex(Next(port));
      if (poll.at(54) == 1) port.receive(Data(0, 1, 3, 9, 0));
      others += poll[54] != 1;
    }
    return others;
  };
  // A round has three polls. Five are less than two rounds, so loop 2 is still online; the seven
  // below make twelve, which is four rounds.
  serve(5);
  EXPECT_EQ(port.digital(1), 1);
  serve(7);
  EXPECT_EQ(port.digital(1), 0);
  EXPECT_EQ(port.ai(8).AiState, 0);
  EXPECT_EQ(port.ai(0).AiState, 1);
  EXPECT_LE(serve(60), 3);  // two rests of 30 s

  SetSendRight(false);
  port.close();
  port.run(60ms);
  EXPECT_EQ(port.ai(0).AiState, 1);  // the twin hears it
  SetSendRight(true);
  port.run(60ms);
  EXPECT_EQ(port.digital(0), 0);
  EXPECT_EQ(port.ai(0).AiState, 0);
}

TEST(Wefps, AMonitorOnBothLinesOfAPairOutlivesOne) {
  const BenchPort line{.protocol = "WEFPS", .settings = kLoops, .pair = "1,2"};
  PortBench port{{line, line}};
  port.receive(kRegistration);
  port.receive(kRegistration, 1);
  port.receive(Data(0, 1, 3, 9, 0));
  port.close();
  port.run(300ms);
  // The sum is 2 while the loop is online and its analog valid, and 0 when neither holds.
  EXPECT_EQ(port.digital(0) + port.ai(0).AiState, 2);
  port.close(1);
  port.run(35s);
  EXPECT_EQ(port.digital(0) + port.ai(0).AiState, 0);
}

TEST(Wefps, AHeartbeatIsAnsweredBeforeTheNextPoll) {
  std::string detectors;
  for (int k = 0; k < 60; ++k) detectors += "1," + std::to_string(k) + ",";
  PortBench port{"WEFPS", "0,0,1,,1,1,60," + detectors + "0,1,1,1,360,0,0,0,end"};
  port.receive(kRegistration);
  // Detectors 0 to 2 have had their turns, so a poll lost or repeated around the heartbeat would
  // show in the 3 expected at the end.
  for (int k = 0; k < 3; ++k) ASSERT_EQ(FromHex(Next(port)).at(56), k);
  port.receive("98 98 07 00 00 00");
  EXPECT_EQ(Next(port, 0, 1100ms), "98 98 07 00 00 00");
  EXPECT_EQ(Next(port), "98 98 08 00 00 00");
  EXPECT_EQ(FromHex(Next(port)).at(56), 3);
}

}  // namespace
