#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "route/bysource.h"
#include "route/commands.h"
#include "unit/drivers/rail/frames.h"

namespace {

std::string Sealed(std::string_view hex) {
  const std::vector<BYTE> frame = WithCrc32(FromHex(hex), true);
  return ToHex(frame.data(), frame.size());
}

// OBCUs at the stations 1 and up, with the addresses 10.0.1.1 and up. Status points from 400 on.
BenchPort Controllers(int count) {
  std::string items = "1,401," + std::to_string(count);
  for (int i = 1; i <= count; ++i)
    items += ",0,0,0,,0," + std::to_string(i) + ",10.0.1." + std::to_string(i);
  return {.protocol = "DOORCON", .settings = items + ",end", .digitals = 450};
}

std::string Reply(BYTE station, const std::string& states = "02 00") {
  return Sealed("C3 0E 00 00 0A 00 01 " + ToHex(&station, 1) + " " + states);
}

int Asked(PortBench& port) { return FromHex(Next(port)).at(10); }

TEST(DoorCon, RequestsCarryTheItemsAndCountTo254) {
  PortBench port{
      "DOORCON",
      "0,0,5,0,1,2,10.0.0.1,0x10203,300,1.1.1.1,7,4,3,,,,,0,0,0,1.2.3.256,1,1,1.2.3,end"};
  EXPECT_EQ(Next(port), Sealed("3C 12 00 63 0A 00 00 01 02 03 2C 2C 00 00"));
  EXPECT_EQ(Next(port), Sealed("5C 12 00 3F C0 A8 00 01 00 00 00 00 00 00"));
  EXPECT_EQ(Next(port), Sealed("3C 12 00 03 00 00 00 00 00 01 01 01 00 00"));
  for (int sequence = 1; sequence <= 255;) {
    const std::vector<BYTE> request = FromHex(Next(port));
    if (request.at(10) != 0x2C) continue;
    ASSERT_EQ(request[2], sequence++ % 255);
    port.receive(Sealed("C3 0E 00 00 01 01 01 01 00 00"));
  }
}

TEST(DoorCon, OnlyTheAskedOnesGoodReplyEndsTheWait) {
  PortBench port{{Controllers(2)}};
  ASSERT_EQ(Asked(port), 1);
  for (const std::string& other :
       {Reply(2), Reply(9), Sealed("C5 0E 00 00 0A 00 01 01 02 00"),
        Sealed("C3 0D 00 00 0A 00 01 01 02"), Reply(1).replace(24, 2, "0A")}) {
    port.receive(other);
    EXPECT_EQ(Next(port, 0, 100ms), "") << other;
    EXPECT_EQ(port.di(0).DiState, 0) << other;
  }
  EXPECT_EQ(SioParam[0].ErrMsgNum + 0, 14);
  EXPECT_EQ(port.digital(8), 1);  // the neighbour's late reply is its own

  port.receive("C5 F0 " + Reply(1).substr(0, 11));  // noise that looks like a long frame
  port.receive(Reply(1).substr(12));
  EXPECT_EQ(port.digital(0), 1);
  EXPECT_NE(Next(port, 0, 100ms), "");
}

TEST(DoorCon, DeadControllersTurnInvalidAndHoldUpNobody) {
  PortBench port{{Controllers(40)}};
  for (int i = 0; i < 40; ++i) port.receive(Reply(Asked(port)));
  EXPECT_EQ(port.digital(439), 1);

  // All but the first fall silent, which makes the next round longer than the offline time. Then
  // each has its try in turn. When all were tried in vain, the first one has the line for as long
  // behind each.
  std::vector<int> tried;
  int turns = 0;  // since all have been tried in vain
  while (tried.size() < 160) {
    const int station = Asked(port);
    ASSERT_EQ(port.di(0).DiState, 1);
    if (station != 1) {
      tried.push_back(station);
    } else {
      port.receive(Reply(1));
      turns += tried.size() >= 120 ? 1 : 0;
    }
  }
  EXPECT_EQ(std::set(tried.end() - 39, tried.end()).size(), 39);
  EXPECT_GE(turns, 40 * 10);
  EXPECT_EQ(port.di(8).DiState + port.di(319).DiState, 0);
  EXPECT_EQ(port.digital(400), 1);
  EXPECT_EQ(port.digital(439), 0);

  port.close();
  port.run(31s);
  EXPECT_EQ(port.di(0).DiState, 0);
}

TEST(DoorCon, AtTheStartAFirstTryWaitsForOneTurnOfTheOthers) {
  PortBench port{{Controllers(40)}};
  std::set<int> asked;
  for (int i = 0; i < 80; ++i) {
    const int station = Asked(port);
    asked.insert(station);
    if (station == 1) port.receive(Reply(1));
  }
  EXPECT_EQ(asked.size(), 40);
}

TEST(DoorCon, OfAPairADeadLineTakesNobodyOfflineWhomTheOtherHears) {
  BenchPort line = Controllers(1);
  line.pair = "1,2";
  PortBench ports{{line, line}};
  ports.receive(Reply(1), 0);
  for (int second = 0; second < 40; ++second) {
    ports.receive(Reply(1), 1);
    ports.run(1s);
    ASSERT_EQ(ports.di(0).DiState + ports.digital(400), 2) << second;
  }
  ports.run(32s);
  EXPECT_EQ(ports.di(0).DiState + ports.digital(400), 0);
}

TEST(DoorCon, TheUnitThatStandsByAsksAndJudgesNobody) {
  PortBench port{{Controllers(1)}};
  port.receive(Reply(Asked(port)));
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  port.run(40s);
  EXPECT_EQ(port.sent(), "");
  EXPECT_EQ(port.digital(400), 1);
  EXPECT_EQ(port.di(0).DiState, 0) << "its twin's values don't come here";
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  port.run(32s);
  EXPECT_EQ(port.di(0).DiState + port.digital(400), 0);
}

TEST(DoorCon, NothingIsAskedWithoutControllersOrWhenForwarding) {
  BenchPort forwarding = Controllers(1);
  forwarding.forwarding = true;
  PortBench ports{{Controllers(0), forwarding}};
  ports.run(1s);
  EXPECT_EQ(ports.sent(0) + ports.sent(1), "");
}

TEST(DoorCon, RefusesAControl) {
  PortBench port{{Controllers(1)}};
  BYTE execute[] = {0, 0, 0, 0, 1, 0, 0, 0, 2, 1};
  EXPECT_EQ(SendYkYtCommand_web(0, execute, sizeof execute), SendResult::kRefusedByDriver);
}

}  // namespace
