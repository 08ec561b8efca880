// The signals themselves are checked on the sample site: tests/process/drivers/rail_test.py.
#include <gtest/gtest.h>

#include "base/time/xtime.h"
#include "drivers/rail/trdp/port.h"
#include "unit/drivers/rail/frames.h"

namespace {

using Message = std::vector<BYTE>;

// The fields take 24 of the 36 bytes: comId lies at 8 to 11, length at 20 to 23. The checksum
// follows low byte first, which makes 40 bytes. It covers the header only, not the data.
Message Header(DWORD comId, DWORD length) {
  Message header(36);
  ByteWriter(header).u32be(1).u32be(0x01005064).u32be(comId).u64be(0).u32be(length);
  return WithCrc32(header, false);
}

// Its first analog is `value`.
Message Set(DWORD comId, BYTE vehicle, BYTE value, DWORD size = 968, bool held = false) {
  // The data is padded to a multiple of four: 974 bytes take 976, the message 1016, and the header
  // still says 974. Words are big-endian, so a small first value stands in byte 41. The vehicle's
  // number is byte 755 of the data, so a set of 752 bytes can't carry one.
  Message message = Header(comId, size);
  message.resize(40 + (size + 3) / 4 * 4);
  message[40 + 1] = value;
  message[40 + 78] = held ? 0xF9 : 4;
  if (size >= 756) message[40 + 755] = vehicle;
  return message;
}

Message operator+(Message front, const Message& rear) {
  front.insert(front.end(), rear.begin(), rear.end());
  return front;
}
Message Front(const Message& message, int size) {
  return {message.begin(), message.begin() + size};
}

constexpr int kStatus = 3588;
BenchPort Vehicle(const char* items) {
  return {.protocol = "TRDP", .settings = items, .analogs = 425, .digitals = kStatus + 1};
}
// Port 0 has vehicle 7 with the data sets 1 and 2, port 1 has vehicle 8 with 1 and 3.
std::vector<BenchPort> Two() {
  return {Vehicle("1,3589,1,2,,7,0,end"), Vehicle("2,3589,1,3,,8,1,end")};
}

TEST(Trdp, ABadMessageCostsOnlyItself) {
  Message spoilt = Set(1, 8, 99);
  // Byte 12 lies under the checksum, which no longer fits.
  spoilt[12] = 1;
  const Message bad[] = {FromHex("00 00 00 00 01 01 05"),
                         spoilt,
                         Header(1, 8281),
                         Header(1, 0xFFFFFFFF),
                         Header(1, 0),
                         Set(9, 8, 99),
                         Set(1, 8, 99, 752),
                         Set(2, 8, 99, 752),
                         Front(Set(1, 8, 99), 30),
                         Front(Set(1, 8, 99), 900),
                         Front(Set(1, 8, 99), 1005),
                         Header(1, 8000)};
  // Each bad message comes directly before a good one, whose value counts from 1 to 12. That one
  // must be found even after a header that announces 8000 bytes which never come.
  PortBench ports{Two()};
  BYTE value = 0;
  for (const Message& before : bad) {
    ports.receive(before + Set(1, 7, ++value));
    EXPECT_EQ(ports.analog(0), value);
    EXPECT_EQ(ports.ai(0, 1).AiState, 0) << +value;
  }
}

// Bytes are gathered for the port they arrive on, but points belong to the port of the vehicle.
// Port 1 holds 500 bytes of its own message while port 0 brings a whole one for the same vehicle,
// and both must count.
TEST(Trdp, RoutingLeavesTheOtherPortsHalfMessageAlone) {
  PortBench ports{Two()};
  const Message own = Set(1, 8, 2, 974);
  ports.receive(Front(own, 500), 1);
  for (const BYTE byte : Set(1, 8, 1)) ports.receive(Message{byte}, 0);
  EXPECT_EQ(ports.analog(0, 1), 1);
  ports.receive(Message(own.begin() + 500, own.end()), 1);
  EXPECT_EQ(ports.analog(0, 1), 2);
}

TEST(Trdp, TheSecondDataSetNeedsAWholeFirstOneAndThePortsOwnComId) {
  PortBench ports{Two()};
  ports.receive(Set(1, 8, 1, 972) + Set(3, 8, 5), 1);  // two city points are missing
  EXPECT_EQ(ports.ai(207, 1).AiState, 1);
  EXPECT_EQ(ports.ai(208, 1).AiState + ports.ai(210, 1).AiState, 0);
  ports.receive(Set(1, 8, 1, 974) + Set(2, 8, 5), 0);
  EXPECT_EQ(ports.ai(210, 1).AiState, 0);
  ports.receive(Set(3, 8, 5), 1);
  // After a first data set of 974 bytes the second one begins at analog 210.
  EXPECT_EQ(ports.analog(210, 1), 5);
  EXPECT_EQ(ports.digital(2852 + 425, 1), 1);  // brake mode 0 counts as EP
}

// The first such data set starts the wait and is not taken itself. Until the ten seconds are over,
// one with the digitals on is dropped too, though the vehicle counts as online. At 10.1 s the
// value 3 passes and the next wait begins, which a clock set back doesn't end.
TEST(Trdp, WithFourDigitalsOffOneDataSetInTenSecondsIsTaken) {
  PortBench port{Two()};
  port.receive(Set(1, 7, 1, 968, true));
  port.run(9900ms);
  port.receive(Set(1, 7, 2));
  EXPECT_EQ(port.ai(0).AiState, 0);
  EXPECT_EQ(port.digital(kStatus), 1);
  port.run(200ms);
  port.receive(Set(1, 7, 3, 968, true) + Set(1, 7, 4, 968, true));
  EXPECT_EQ(port.analog(0), 3);
  StepTestClock(-5);
  port.receive(Set(1, 7, 5));
  EXPECT_EQ(port.analog(0), 3);
}

TEST(Trdp, ASilentVehicleGoesOfflineWhileItsPortHearsAnother) {
  PortBench ports{Two()};
  ports.receive(Set(1, 7, 1) + Set(2, 7, 1));
  ports.run(29s);
  EXPECT_EQ(ports.digital(kStatus), 1);
  // Vehicle 8 is heard on port 0 at 29 s, which must not prolong the 30 s of vehicle 7.
  ports.receive(Set(1, 8, 1));
  ports.run(2s);
  EXPECT_EQ(ports.digital(kStatus), 0);
  EXPECT_EQ(ports.ai(0).AiState + ports.ai(418).AiState + ports.di(3587).DiState, 0);
  EXPECT_EQ(ports.digital(kStatus, 1) + ports.ai(0, 1).AiState, 2);
  ports.run(30s);
  EXPECT_EQ(SioParam[0].Status + SioParam[1].Status, 0);
  ports.receive(Set(1, 7, 1));
  EXPECT_EQ(ports.digital(kStatus) + ports.ai(0).AiState, 2);
}

TEST(Trdp, ADataSetThatStopsTakesItsPointsAlong) {
  PortBench ports{Two()};
  for (int i = 0; i < 60; ++i) {
    if (i < 10) ports.receive(Set(1, 7, 1));
    ports.receive(Set(2, 7, 1));
    ports.run(1s);
  }
  EXPECT_EQ(ports.ai(0).AiState, 0);
  // Analog 204 is from the second data set, which starts earlier here because the first has only
  // 968 bytes.
  EXPECT_EQ(ports.ai(204).AiState + ports.digital(kStatus), 2);
}

TEST(Trdp, AVehicleStaysOnlineWhenItsPairChangesOver) {
  BenchPort line = Vehicle("1,3589,1,2,,7,0,end");
  line.pair = "1,2";
  PortBench ports{{line, line}};
  ports.run(30ms);
  ports.receive(Set(1, 7, 1), 1);
  SioParam[0].CurrentPort = SioParam[1].CurrentPort = 1;
  ports.run(1s);
  EXPECT_EQ(ports.digital(kStatus) + ports.ai(0).AiState, 2);
  ports.run(30s);
  EXPECT_EQ(ports.digital(kStatus) + ports.ai(0).AiState, 0);
}

// Installed sites know them so.
TEST(Trdp, TenthsBelowTheirOffsetReadZero) {
  PortBench ports{Two()};
  Message message = Set(1, 7, 1);
  const int words[] = {500, 400, 300};
  // Words are tenths with an offset of 40: 500 gives 50 - 40 = 10, 400 gives 0, and 300 would give
  // -10.
  ByteWriter signals(&message[40 + 582], 6);
  for (const int word : words) signals.u16be(word);
  ports.receive(message);
  EXPECT_EQ(ports.analog(171), 10);
  EXPECT_EQ(ports.analog(172) + ports.analog(173), 0);
}

// A value is divided by ten while it is above 100 for the longitude or above 1000 for the
// latitude. So 1215000000 ends as 12.15 or 121.5, exactly 100 stays, and negative values are left
// as they are.
TEST(Trdp, PositionsKeepTwoOrThreeDigitsBeforeThePoint) {
  const struct {
    int word;
    float lng, lat;
  } cases[] = {{-31250000, -31250000, -31250000},
               {100, 100, 100},
               {101, 10.1f, 101},
               {1000, 100, 1000},
               {1001, 10.01f, 100.1f},
               {1000000000, 100, 1000},
               {1215000000, 12.15f, 121.5f}};
  for (const auto& c : cases) {
    EXPECT_FLOAT_EQ(trdp::tolng(c.word), c.lng);
    EXPECT_FLOAT_EQ(trdp::tolat(c.word), c.lat);
  }
}

TEST(Trdp, AHeaderIsJudgedAlone) {
  PortBench ports{Two()};
  // The verdicts in turn: a header to go on with although its data isn't there yet, one byte too
  // few, a wrong checksum, and a data set that isn't port 0's.
  const std::pair<Message, int> cases[] = {
      {Header(2, 4), 0}, {Front(Header(1, 4), 39), 1}, {Message(40), 2}, {Header(3, 4), 3}};
  for (const auto& [bytes, verdict] : cases)
    EXPECT_EQ(trdp::checkIfWholePackage(0, bytes.data(), static_cast<int>(bytes.size())), verdict);
}

}  // namespace
