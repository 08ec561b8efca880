// What the seven drivers share: their configuration, the poll cycle and the way of a control.
#include <gmock/gmock.h>

#include "drivers/building/members.h"
#include "equipment.h"
#include "support/waitingport.h"

namespace {

// Its position, and two states that a control moves in two steps.
const PortBench::Files kCurtain{{"inf/a.inf",
                                 "1,YCCMD,1,2,1\n2,YAOXINCMD,1,5,1,1,6,1\n"
                                 "2,YKCMD,3,2,1,1,0,500,3,0,0\n,,3,1,1,4,0,0,0,2,0,0"}};

std::string Ask(int motor, int what) {
  return Crc("55 0" + std::to_string(motor) + " 01 01 0" + std::to_string(what) + " 01");
}
std::string Reply(int motor, const std::string& value) {
  return Crc("55 0" + std::to_string(motor) + " 01 01 01 " + value);
}
void Exchange(PortBench& port, int motor, int what, const std::string& value) {
  ASSERT_EQ(Next(port), Ask(motor, what));
  port.receive(Reply(motor, value));
}

// Motor 1 answers for that long. How often the others were asked.
int OnlyTheFirstAnswers(PortBench& port, std::chrono::milliseconds time) {
  int others = 0;
  for (; time > 0ms; time -= 10ms) {
    const std::string frame = SentWithin(port, 10ms);
    if (frame.starts_with("55 01"))
      port.receive(Reply(1, "01"));
    else if (!frame.empty())
      ++others;
  }
  return others;
}

int Frames(const std::string& sent) {
  return sent.empty() ? 0 : 1 + static_cast<int>(std::ranges::count(sent, '|'));
}

void SetSendRight(bool held) {
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = held;
}

TEST(BuildingConfig, WhoIsAsked) {
  const std::string a = Line("1,1"), c = Line("3,1");
  const struct {
    std::string settings;
    std::string frames;
  } rows[] = {
      {Settings("xAewa", {a, Line("2,1", "a", "STANDARD")}), Ask(1, 2) + " | " + Ask(2, 2)},
      {Settings("a", {"5,0,,0,end,,0,a,,,,,,,,,", c}),
       Crc("55 05 05 01 02 01") + " | " + Ask(3, 2)},
      {Settings("a", {Line("2,1", "")}), Ask(2, 9)},  // the template of its model
      {Settings("a", {a, Line("2,1", "a", "sepam40"), c}), Ask(1, 2)},
      {Settings("a", {a, Line("0,1"), c}), Ask(1, 2)},
      {Settings("adpew", {Line("2,1", "missing"), c}), ""},  // whose points would it show?
      {Settings("a", {Line("0x101,1"), Line("2,0x101"), c}), Ask(3, 2)},
      {"1,25,a,,,0,9," + a + ",end", Ask(1, 2)},
      {"1,25,a,,,0,0," + a + ",end", ""},
      {Settings("", {a}), ""},
      {"1,25,end", ""},
  };
  PortBench::Files files = kCurtain;
  files["inf/standard.inf"] = "1,YCCMD,1,9,1";
  for (const auto& row : rows) {
    PortBench port{"DOOYA3", row.settings, files};
    EXPECT_EQ(SentWithin(port, 4s), row.frames) << row.settings;
  }
}

TEST(BuildingConfig, APortWithoutDevicesHearsNothingAndRefusesControls) {
  for (const char* protocol : {"DOOYA3", "ADSAUDIO", "SHIMEILE", "MR368", "MATRIX", "ZARORED"}) {
    PortBench port{protocol, Settings("ad", {})};
    port.receive(Reply(1, "01") + " AE BB 07 01 A5 AC " + HexOf("[1,2,3,4,5]L#"));
    EXPECT_EQ(Give(1, kClose), "no") << protocol;
    EXPECT_EQ(SentWithin(port, 1s), "") << protocol;
    EXPECT_EQ(States(port, 0, 32), std::string(32, '-')) << protocol;
  }
}

// The configuration tool finds lines by their places.
TEST(BuildingConfig, HelpTables) {
  const auto lines = [](const char* const* table) {
    int count = 0;
    while (*table[count] != 0) ++count;
    return count;
  };
  EXPECT_EQ(lines(gpStrDOOYA3ConfigInfo), 68);
  EXPECT_EQ(lines(gpStrSHIMEILEConfigInfo), 61);
  EXPECT_THAT(gpStrMR368ConfigInfo[61], testing::HasSubstr("(这是MR368每帧报文的长度限制的)"));
}

TEST(BuildingPoll, DevicesTakeTurnsAndEachRequestKeepsToItsPoints) {
  PortBench port{"DOOYA3", Settings("adedeeepw", {Line("1,1"), Line("2,1")}), kCurtain};
  Exchange(port, 1, 2, "0A");
  Exchange(port, 2, 2, "14");
  Exchange(port, 1, 5, "FF");
  Exchange(port, 2, 5, "FE");
  EXPECT_EQ(States(port, 0, 12), "1-0---------");
  Exchange(port, 1, 6, "FE");
  Exchange(port, 2, 6, "81");  // nothing stands behind it
  EXPECT_EQ(States(port, 0, 12), "10010000001-");
  EXPECT_EQ(Next(port), Ask(1, 2));
  EXPECT_EQ(port.analog(0), 10);
  EXPECT_EQ(port.analog(1), 20);
  EXPECT_EQ(+port.di(0).DataValueTime.Year, 2024);
  EXPECT_EQ(+port.di(kStatus).DataValueTime.Year, 2024);
}

// Its motor brings a byte of states for two.
TEST(BuildingPoll, AnotherPortsStatusPointsAreLeftAlone) {
  PortBench port{{{.protocol = "DOOYA3", .settings = Settings("d", {Line("1,1")})},
                  {.protocol = "DOOYA3", .settings = "1,5,a,10,5,0,1," + Line("2,1") + ",end"}},
                 kCurtain};
  ASSERT_EQ(Next(port, 1), Ask(2, 2));
  port.receive(Reply(2, "01"), 1);
  port.sent();
  port.receive(Reply(1, "00"));
  Exchange(port, 1, 6, "02");
  EXPECT_EQ(States(port, 0, 8), "00101---");
}

TEST(BuildingPoll, ABadCheckIsCountedAndTheRequestRepeated) {
  PortBench port{{{.protocol = "DOOYA3", .settings = Settings("a", {Line("1,1")}), .retry = 2}},
                 kCurtain};
  EXPECT_EQ(Next(port), "55 01 01 01 02 01 A1 42");
  port.receive("55 01 01 01 01 0A 00 00");
  EXPECT_EQ(+SioParam[0].ErrMsgNum, 8U);
  EXPECT_EQ(SentWithin(port, 9s), Ask(1, 2) + " | " + Ask(1, 2));
}

TEST(BuildingPoll, ASilentDeviceLosesItsOwnPointsAndIsTriedSeldom) {
  PortBench port{"DOOYA3", Settings("ad", {Line("1,1"), Line("2,1")}), kCurtain};
  for (const int what : {2, 5})
    for (const int motor : {1, 2}) Exchange(port, motor, what, "01");
  OnlyTheFirstAnswers(port, 4900ms);
  EXPECT_EQ(States(port, kStatus, 2), "11");
  OnlyTheFirstAnswers(port, 300ms);
  EXPECT_EQ(States(port, kStatus, 2), "10");
  EXPECT_EQ(States(port, 0, 4), "11--");
  EXPECT_EQ(port.ai(0).AiState, 1);
  EXPECT_EQ(port.ai(1).AiState, 0);
  EXPECT_EQ(OnlyTheFirstAnswers(port, 25s), 2);
}

TEST(BuildingPoll, ADeviceThatDiesMeanwhileGoesOffline) {
  for (const bool standby : {false, true}) {
    // The status point lies among the sixteen of the register.
    PortBench port{
        "DOOYA3", "1,9,d,10,5,0,1," + Line("1,1") + ",end", {{"inf/a.inf", "1,YAOXINCMD,3,5,1"}}};
    Next(port);
    port.receive(Crc("55 01 01 03 01 FF"));
    EXPECT_EQ(States(port, 7, 2), "11");
    standby ? SetSendRight(false) : port.close();
    port.receive(Crc("55 01 01 03 01 00"));
    EXPECT_EQ(SentWithin(port, 20s), "");
    EXPECT_EQ(port.digital(7), 1);
    standby ? SetSendRight(true) : port.open();
    port.run(5100ms);
    EXPECT_EQ(States(port, 7, 2), "-0") << standby;
  }
}

TEST(BuildingPoll, ADeviceThatNobodyAsksIsOnlineWhileItsAnswerIsNew) {
  PortBench port{
      "DOOYA3", Settings("ad", {Line("1,1")}), {{"inf/a.inf", "1,YKCMD,3,1,1,1,0,0,0,2,0,0"}}};
  port.run(20s);
  EXPECT_EQ(States(port, kStatus, 1), "-") << "nobody has asked it for anything";
  for (int i = 0; i < 2; ++i) {
    Give(1, kClose);
    port.receive(Next(port));
    port.run(4s);
    EXPECT_EQ(States(port, kStatus, 1), "1");
    port.run(2s);
    EXPECT_EQ(States(port, kStatus, 1), "0");
  }
}

TEST(BuildingPoll, ALateReplyWithoutAnAddressIsNotTheNeighbours) {
  PortBench port{
      "MR368", Settings("d", {Line("1,"), Line("2,")}), {{"inf/a.inf", "1,YAOXINCMD,1,2,8"}}};
  EXPECT_EQ(SentWithin(port, 1500ms), "AE 00 01 2B AC");
  port.receive("AE BB 01 01 FF AC");
  EXPECT_EQ(States(port, 0, 16), "11111111--------");
  EXPECT_EQ(Next(port), "AE 00 02 2B AC");
}

TEST(BuildingPoll, AReplyThatNamesAnotherModuleIsDropped) {
  PortBench port{
      "MR368", Settings("d", {Line("1,"), Line("2,")}), {{"inf/a.inf", "1,YAOXINCMD,1,2,8"}}};
  for (const char* reply : {"AE BB 01 01 FF AC", "AE BB 02 01 FF AC", "AE BB 01 01 FF AC"}) {
    Next(port);
    port.receive(reply);
  }
  EXPECT_EQ(Next(port), "AE 00 02 2B AC");
  port.receive("AE BB 01 01 00 AC");
  EXPECT_EQ(States(port, 0, 16), "1111111111111111");
  EXPECT_EQ(SentWithin(port, 1s), "") << "its own may still come";
}

// Of two managers, the next one would be asked, and shown what this one answers.
TEST(BuildingPoll, ASpoiltCopyOfARequestIsNoReply) {
  const std::string request = "4C 1C 06 03 01 23", reply = "4C 1B 00 00 00 01 00 00 00 00 00 00 ";
  PortBench port{
      "ZARORED", Settings("d", {Line("1,", "a", "manager")}), {{"inf/a.inf", "1,YAOXINCMD,1,2,8"}}};
  for (int turn = 0; turn < 4; ++turn) {
    EXPECT_EQ(Next(port), request);
    port.receive(request + reply + "00 23");
  }
  EXPECT_EQ(Next(port), request);
  port.receive("4C 1C 06 02 01 23");
  EXPECT_EQ(SentWithin(port, 1s), "");
  port.receive(reply + "01 23");
  EXPECT_EQ(States(port, 0, 8), "10000001");
}

TEST(BuildingPoll, AMatrixRestsAfterEachRequest) {
  PortBench port{"MATRIX", Settings("a", {Line("1,1")}), kCurtain};
  const std::string request = Next(port);
  port.receive(Reply(1, "01"));
  Give(2, kClose);
  EXPECT_EQ(SentWithin(port, 50ms), "");
  EXPECT_EQ(SentWithin(port, 100ms), HexOf("00,4,Y") + " | " + request);
}

TEST(BuildingControls, StepsKeepTheirPauseAndTheStateIsReadUntilItMoves) {
  PortBench port{"DOOYA3", Settings("a", {Line("1,1"), Line("2,1")}), kCurtain};
  Give(3, kClose);  // shown by the first point of motor 2
  EXPECT_EQ(Next(port), Crc("55 02 01 03 01"));
  port.receive(Crc("55 02 01 03 01"));
  EXPECT_EQ(States(port, kStatus, 2), "-1");
  EXPECT_EQ(SentWithin(port, 480ms), "");
  EXPECT_EQ(SentWithin(port, 60ms), Crc("55 02 01 03 03"));
  port.receive(Crc("55 02 01 03 01 FF"));
  EXPECT_EQ(States(port, 0, 4), "----");
  Exchange(port, 2, 5, "00");
  Exchange(port, 1, 2, "00");  // the others go on meanwhile
  Exchange(port, 2, 5, "01");
  Exchange(port, 2, 2, "00");
  EXPECT_EQ(Next(port), Ask(1, 2));
}

TEST(BuildingControls, AreDoneOnlyWhenEveryStepWasTaken) {
  const std::string first = Crc("55 01 01 03 01"), second = Crc("55 01 01 03 03");
  const struct {
    std::string toFirst, toSecond, told;
  } cases[] = {
      {first, second + " " + second, "0+"},
      {"", second, "0-"},
      {Crc("55 01 01 83 01 02"), second, "0-"},
      {first, Crc("55 01 01 01 01 0A"), ""},  // the late reply to a poll
  };
  for (const auto& row : cases) {
    PortBench port{{{.protocol = "DOOYA3", .settings = Settings("", {Line("1,1")})}, WaitingPort()},
                   kCurtain};
    Order(0, true);
    EXPECT_EQ(Next(port), first);
    if (!row.toFirst.empty()) port.receive(row.toFirst);
    const bool refused = row.toFirst.starts_with("55 01 01 83");
    EXPECT_EQ(Next(port, 0, 4s) == second, !refused) << "what was refused doesn't go on";
    if (!refused) port.receive(row.toSecond);
    EXPECT_EQ(Told(), row.told) << row.toFirst << ", " << row.toSecond;
  }
}

TEST(BuildingControls, BehindALostStepOnlyTheRelayIsReleased) {
  PortBench port{
      "MR368", Settings("", {Line("1,")}), {{"inf/a.inf", "1,YKCMD,5,3,1,1,1,0,2,1,0,1,0,0"}}};
  Give(1, kClose, 8);
  const std::string release = "AE 20 01 05 02 01 00 AC";
  EXPECT_THAT(SentWithin(port, 30s),
              testing::StartsWith("AE 20 01 05 02 01 01 AC | " + release + " | " + release));
}

TEST(BuildingControls, OneForADeadMotorHoldsUpTheOthersForOneAnswerTime) {
  PortBench port{"DOOYA3", Settings("ad", {Line("1,1"), Line("2,1")}), kCurtain};
  OnlyTheFirstAnswers(port, 20s);
  for (const int control : {4, 2}) Give(control, kClose, 8);
  EXPECT_THAT(SentWithin(port, 2200ms),
              testing::EndsWith(Crc("55 02 01 03 04") + " | " + Crc("55 01 01 03 04")));
}

// Its poll has the function code of the controls, and the register of one is the count.
TEST(BuildingControls, AreToldTrulyBehindALostPoll) {
  PortBench port{{{.protocol = "DOOYA3", .settings = Settings("a", {Line("1,1")})}, WaitingPort()},
                 {{"inf/a.inf", "1,YCCMD,3,2,1\n2,YKCMD,3,1,1,1,0,0,0,2,0,0"}}};
  EXPECT_EQ(Next(port), Crc("55 01 01 03 02 01"));
  Order(0, true);
  EXPECT_EQ(SentWithin(port, 1100ms), Crc("55 01 01 03 01"));
  port.receive(Crc("55 01 01 03 01"));
  EXPECT_EQ(Told(), "0+");
}

TEST(BuildingControls, AreToldTrulyWhereRepliesNameNobody) {
  PortBench port{
      {{.protocol = "MR368", .settings = Settings("d", {Line("1,"), Line("2,")})}, WaitingPort()},
      {{"inf/a.inf", "1,YAOXINCMD,1,2,8\n1,YKCMD,5,1,1,3,258,0"}}};
  EXPECT_EQ(Next(port, 0, 1s), "AE 00 01 2B AC");  // lost
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Next(port, 0, 5s), "AE 00 02 2B AC");
    port.receive("AE BB 02 01 FF AC");
  }
  Order(0, true);
  EXPECT_THAT(Next(port, 0, 1s), testing::StartsWith("AE 20 01 05"));
  port.receive("AE BB 01 01 FF AC");
  EXPECT_EQ(Told(), "0+");
}

TEST(BuildingControls, TheStateIsReadForThreeSecondsAndNotAfterStep8) {
  PortBench port{"DOOYA3", Settings("", {Line("1,1")}), kCurtain};
  Give(2, kClose, 8);
  EXPECT_EQ(Next(port), Crc("55 01 01 03 04"));
  port.receive(Crc("55 01 01 03 04"));
  EXPECT_EQ(SentWithin(port, 5s), "");
  Give(2, kClose, 5);
  EXPECT_EQ(Next(port), Crc("55 01 01 03 04"));
  port.run(1500ms);  // it moves first
  port.receive(Crc("55 01 01 03 04"));
  EXPECT_EQ(SentWithin(port, 9s), Ask(1, 6)) << "unanswered, that rests for as long";
}

TEST(BuildingControls, LeaveOnce) {
  for (const char* protocol : {"DOOYA3", "MR368", "ADSAUDIO", "JINGSHI", "MATRIX"}) {
    PortBench port{{{.protocol = protocol, .settings = Settings("", {Line("1,1")}), .retry = 2}},
                   kCurtain};
    Give(2, kClose, 8);
    EXPECT_EQ(Frames(SentWithin(port, 9s)), 1) << protocol;
  }
}

TEST(BuildingControls, NoneWaitsForTheLineOrTheRightToSend) {
  PortBench port{"DOOYA3", Settings("", {Line("1,1")}), kCurtain};
  port.close();
  EXPECT_EQ(Give(2, kClose, kSelect), "no");
  EXPECT_EQ(Give(2, kClose), "no");
  port.open();
  SioParam[0].iForceSendFlag = 2;
  EXPECT_EQ(Give(2, kClose), "no");
  SioParam[0].iForceSendFlag = 0;
  EXPECT_EQ(SentWithin(port, 100ms), "");

  for (const int point : {1, 2}) Give(point, kClose, 8);
  EXPECT_EQ(Next(port), Crc("55 01 01 03 01"));
  const unsigned refused = RefusedControls();
  port.close();
  port.run(30ms);
  EXPECT_EQ(RefusedControls() - refused, 2U);
  port.open();
  EXPECT_EQ(SentWithin(port, 5s), "");
}

TEST(BuildingControls, WhatIsCancelledBeforeItsTurnDoesntLeave) {
  PortBench port{"DOOYA3", Settings("", {Line("1,1")}), kCurtain};
  Give(1, kClose, 8);
  Give(2, kClose, 8);
  EXPECT_EQ(Give(2, kClose, kCancel), "noyes") << "the execution isn't done, the cancellation is";
  EXPECT_THAT(SentWithin(port, 9s), testing::Not(testing::HasSubstr("55 01 01 03 04")));
}

// Its low byte is another device's address.
TEST(BuildingControls, NoneIsForAnAddressThatNoFrameHolds) {
  for (const char* protocol : {"DOOYA3", "MR368"}) {
    PortBench port{protocol, Settings("", {Line("257,1")}), kCurtain};
    EXPECT_EQ(Give(2, kClose), "no") << protocol;
    EXPECT_EQ(SentWithin(port, 1s), "") << protocol;
  }
}

TEST(BuildingControls, AFloodIsRefusedOrDroppedButNeverLate) {
  PortBench port{"JINGSHI", Settings("", {})};
  unsigned refused = RefusedControls();
  for (int i = 0; i < 300; ++i)
    EXPECT_EQ(Give(1, kClose, kExecute, i), i < 255 ? "" : "no") << "each is another one's";
  EXPECT_EQ(RefusedControls() - refused, 300U - 255);
  refused = RefusedControls();
  const int left = Frames(SentWithin(port, 31s));
  EXPECT_EQ(left, 10);  // until their asker has given them up
  EXPECT_EQ(SentWithin(port, 10s), "");
  EXPECT_EQ(RefusedControls() - refused, 255U - left);
  EXPECT_EQ(Give(3, kClose), "");
  EXPECT_EQ(Next(port), "5A AA 04 00 00 03 00 FA");
}

TEST(BuildingControls, AreNumberedThroughTheDevicesAsFarAsThePortHasThem) {
  PortBench port{"SHIMEILE",
                 Settings("", {Line("1,"), Line("2,"), Line("3,")}),
                 {{"inf/a.inf", "3,YKCMD,49,1,1,1,0,0\n,,bad\n,,49,1,1,3,0,0"}}};
  std::string refused;
  for (int point = 1; point <= 9; ++point)
    if (Give(point, kClose) == "no") refused += std::to_string(point);
  EXPECT_EQ(refused, "269");  // in a copy, the line that can't be used comes last
  EXPECT_EQ(SentWithin(port, 1s),
            "23 31 00 01 01 2C 00 21 | 23 31 00 03 01 2C 00 21 | 23 31 00 01 02 2C 00 21 | "
            "23 31 00 03 02 2C 00 21 | 23 31 00 01 03 2C 00 21 | 23 31 00 03 03 2C 00 21");
}

}  // namespace
