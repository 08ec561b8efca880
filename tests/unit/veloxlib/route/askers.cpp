// Who hears how a control has ended, when several wait.
#include "route/askers.h"

#include <filesystem>
#include <utility>

#include "base/file.h"
#include "base/paths.h"
#include "route/bysource.h"
#include "route/commands.h"
#include "station.h"

namespace {

enum Operation { kClose = 1, kOpen = 2 };
enum Step { kSelect = 1, kExecute = 2 };

// Two master stations, two tools, a host and the management link command the devices behind port 1.
class Askers : public Station {
 protected:
  static constexpr int kDevice = 1, kOtherChannel = 2, kMaster = 3, kRival = 4;
  static constexpr int kBreaker = 42;
  static inline std::string heard;

  Askers() {
    for (const int port : {kDevice, kOtherChannel}) SetDriver(port, kCountsFromOne);
    for (const int port : {kMaster, kRival}) SetDriver(port, kSlave, PORT_FORWARDING);
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
    heard.clear();
    onControl = [](int port, int, int operation) {
      if (port == kMaster || port == kRival)
        Hears(port == kMaster ? "master" : "rival", (operation & 0x7F) <= 2);
    };
    Upward.SetYkYtAckData = [](int, const BYTE* ack) { Hears("host", ack[2] != 0); };
    Upward.ToolControlResult = [](int, int, BYTE result, int session) {
      if (session != 0) Hears("tool" + std::to_string(session), result != 0);
    };
    Upward.mqtt_local_ykytack_publish = [](const BYTE* ack) { Hears("link", ack[3] != 0); };
  }

  static void Hears(const std::string& who, bool done) { heard += who + (done ? "+ " : "- "); }
  static std::string Heard() { return std::exchange(heard, {}); }

  static bool FromMaster(int port, int operation, int step = kExecute, int control = kBreaker) {
    return GiveControl(kDevice, {.m_iProvPortIdx = port,
                                 .m_iProvPntIdx = 0,
                                 .m_iProvYkYtPointIdx = control,
                                 .m_iYkYtPointIdx = control,
                                 .m_iYkYtStep = step,
                                 .m_iYkYtOperate = operation});
  }
  static void FromTool(int session, int operation) {
    BYTE message[10] = {kDevice, 0, 0, 0,        kBreaker,
                        0,       0, 0, kExecute, static_cast<BYTE>(operation)};
    SendYkYtCommand(kDevice, message, sizeof message, session);
  }
  static void Answer(int operation, bool done, int step = kExecute, int port = kDevice) {
    Ended(port, {kBreaker, step, operation}, done);
  }
  static void GiveToBothChannels() {
    SioParam[kDevice].DoubleChannelFlag = SioParam[kDevice].YkDoubleChannelFlag = 1;
    SioParam[kDevice].CurrentChannel = kDevice;
    SioParam[kDevice].InterChannel = kOtherChannel;
  }
  static void Wait(double seconds) {
    AdvanceTestClock(seconds);
    ExpireControls();
  }
};

TEST_F(Askers, TheLogTellsOfAFailureOnce) {
  const auto root = std::filesystem::path(testing::TempDir()) / "askers";
  std::filesystem::create_directories(root / "opt/app");
  SetPathRoot(root.string());
  for (const bool done : {true, false}) {
    std::filesystem::remove(FilePath(paths::kRunningLog));
    FromMaster(kMaster, kClose);
    for (int i = 0; i < 2; ++i) Answer(kClose, done);
    const std::string log = ReadFile(FilePath(paths::kRunningLog)).value_or("");
    const std::string line = "port 2: control 42 has failed";
    EXPECT_EQ(log.find(line) != log.npos, !done) << log;
    EXPECT_EQ(log.find(line), log.rfind(line));
  }
  SetPathRoot("/nowhere");
  std::filesystem::remove_all(root);
}

TEST_F(Askers, EachHearsWhatBecameOfHisOwnOrder) {
  FromMaster(kMaster, kClose);
  FromMaster(kRival, kOpen);
  Answer(kOpen, false);
  EXPECT_EQ(Heard(), "rival- ");
  Answer(kClose, true);
  EXPECT_EQ(Heard(), "master+ ");

  FromTool(1, kClose);
  FromTool(2, kClose);
  ControlFromHost({kDevice, -1}, kDevice, {kBreaker, kExecute, kOpen});
  Answer(kOpen, true);
  EXPECT_EQ(Heard(), "host+ ");
  Answer(kClose, true);
  Answer(kClose, false);
  EXPECT_EQ(Heard(), "host+ tool1+ host- tool2- ");
}

TEST_F(Askers, ASecondWordIsIgnored) {
  FromMaster(kMaster, kClose);
  for (const bool done : {false, true, true}) Answer(kClose, done);
  EXPECT_EQ(Heard(), "master- ");
}

TEST_F(Askers, SilenceIsToldAsAFailureWhenTheTimeIsOver) {
  FromMaster(kMaster, kClose, kSelect);
  FromMaster(kRival, kOpen);
  FromTool(1, kOpen);
  Wait(10);
  EXPECT_EQ(Heard(), "");
  Wait(1);
  EXPECT_EQ(Heard(), "master- rival- host- tool1- ");
  Answer(kOpen, true);
  Wait(11);
  EXPECT_EQ(Heard(), "");
  FromMaster(kMaster, kClose);
  Prolong(kDevice, {kBreaker, kExecute, kClose}, 60);
  Wait(59);
  Answer(kClose, true);
  EXPECT_EQ(Heard(), "master+ ");
}

// One of two channels may be slow with its copies, and the breaker trip meanwhile.
TEST_F(Askers, WhatOneChannelHasCarriedOutIsOverForTheOther) {
  GiveToBothChannels();
  const auto give = [](int step, int control = kBreaker) {
    FromMaster(kMaster, kClose, step, control);
    return LastAsked();  // the other channel's copy
  };
  const unsigned selection = give(kSelect), execution = give(kExecute), rivals = give(kSelect, 43);
  const auto mayLeave = [](unsigned order) {
    SioParam[kOtherChannel].PortRecvDataTime = TimeEx2() + 1;
    return OrderMayLeave(order);
  };
  Answer(kClose, true, kSelect);
  EXPECT_TRUE(mayLeave(selection)) << "its execution needs it";
  Answer(kClose, true);
  EXPECT_FALSE(mayLeave(selection));
  EXPECT_FALSE(mayLeave(execution));
  EXPECT_TRUE(mayLeave(rivals));
  EXPECT_TRUE(mayLeave(give(kExecute))) << "it is given again";
}

// Its line is stalled, and brings the closing when the breaker has been opened over the other one.
TEST_F(Askers, WhatUndoesAnOrderThatMayYetArriveLeavesBehindIt) {
  GiveToBothChannels();
  SioParam[kOtherChannel].PortRecvDataTime = TimeEx2();
  FromMaster(kMaster, kClose);
  EXPECT_TRUE(OrderMayLeave(LastAsked()));
  Answer(kClose, true);
  for (const bool stalled : {true, false}) {
    AdvanceTestClock(20);
    if (!stalled) SioParam[kOtherChannel].PortRecvDataTime = TimeEx2();
    FromMaster(kMaster, kOpen);
    Answer(kOpen, true);
    EXPECT_EQ(OrderMayLeave(LastAsked()), stalled);
  }
}

TEST_F(Askers, ARefusedSelectionStandsInNobodysWay) {
  for (const bool refused : {false, true}) {
    FromMaster(kMaster, kClose, kSelect);
    Answer(kClose, !refused, kSelect);
    EXPECT_EQ(IsSelecting(kDevice), !refused);
  }
  // A driver that words every refusal alike.
  FromMaster(kMaster, kOpen, kSelect);
  YKYT_PARAM refusal{kSelect, kBreaker, 3, 1};
  SendYkYtCommand2(kDevice, &refusal);
  EXPECT_FALSE(IsSelecting(kDevice));
}

TEST_F(Askers, WhoRepeatsAnOrderHearsOnceAndWhoChangesHisMindOfTheLast) {
  FromMaster(kMaster, kClose);
  FromMaster(kMaster, kClose);
  Answer(kClose, false);  // the device is busy with the first one
  EXPECT_EQ(Heard(), "");
  Answer(kClose, true);
  EXPECT_EQ(Heard(), "master+ ");

  FromMaster(kMaster, kClose);
  FromMaster(kMaster, kOpen);
  Answer(kClose, true);
  EXPECT_EQ(Heard(), "");
  Answer(kOpen, false);
  EXPECT_EQ(Heard(), "master- ");
}

TEST_F(Askers, OfTwoAlikeTheDriversWordIsOnItsOwn) {
  static std::vector<unsigned> given;
  given.clear();
  const auto hears = std::exchange(onControl, nullptr);
  onControl = [hears](int port, int step, int operation) {
    if (port == kDevice) given.push_back(OrderInHand::Now());
    hears(port, step, operation);
  };
  const auto ends = [](int which, bool done) {
    Ended(kDevice, {kBreaker, kExecute, kClose, given.at(which)}, done);
  };
  FromMaster(kMaster, kClose);
  FromMaster(kRival, kClose);
  ends(1, false);  // one at a time
  EXPECT_EQ(Heard(), "rival- ");
  ends(0, true);
  EXPECT_EQ(Heard(), "master+ ");

  FromMaster(kMaster, kClose);
  Wait(11);
  FromMaster(kMaster, kClose);
  ends(2, false);  // its time was over before
  EXPECT_EQ(Heard(), "master- ");
  ends(3, true);
  EXPECT_EQ(Heard(), "master+ ");
}

TEST_F(Askers, AFloodOfRefusedOrdersKeepsNobodyElseOut) {
  for (int i = 0; i < 10'000; ++i) {
    FromMaster(kMaster, kClose);
    Answer(kClose, false);
  }
  EXPECT_TRUE(FromMaster(kRival, kClose));
}

// The hosts may hear what the other unit has done.
TEST_F(Askers, TheToolAtAUnitInReserveIsRefusedAtOnce) {
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  FromTool(1, kClose);
  EXPECT_EQ(Heard(), "tool1- ");
}

// Two masters may know a breaker by either line of a pair.
TEST_F(Askers, ASelectionStandsOnBothLinesOfAPair) {
  SioParam[kOtherChannel].MasterPort = SioParam[kDevice].MasterPort;
  FromMaster(kMaster, kClose, kSelect);
  EXPECT_NE(SelectionOn(kDevice), nullptr);
  EXPECT_EQ(SelectionOn(kOtherChannel), SelectionOn(kDevice));
}

TEST_F(Askers, OfTwoChannelsOneMayCarryItOut) {
  GiveToBothChannels();
  for (const bool first : {true, false})
    for (const bool second : {true, false}) {
      FromMaster(kMaster, kClose);
      Answer(kClose, first);
      Answer(kClose, second, kExecute, kOtherChannel);
      EXPECT_EQ(Heard(), first || second ? "master+ " : "master- ") << first << second;
      FromMaster(kMaster, kClose, kSelect);
      Answer(kClose, first, kSelect);
      Answer(kClose, second, kSelect, kOtherChannel);
      EXPECT_EQ(IsSelecting(kDevice), first || second) << first << second;
      Heard();
    }
}

TEST_F(Askers, WhoRepeatsAnOrderForTwoChannelsHearsOnceToo) {
  GiveToBothChannels();
  for (const int away : {kDevice, kOtherChannel}) {
    for (int i = 0; i < 3; ++i) {
      FromMaster(kMaster, kClose);
      Answer(kClose, false, kExecute, away);
    }
    EXPECT_EQ(Heard(), "") << away;
    Answer(kClose, true, kExecute, kDevice + kOtherChannel - away);
    Wait(11);
    EXPECT_EQ(Heard(), "master+ ") << away;
  }
}

}  // namespace
