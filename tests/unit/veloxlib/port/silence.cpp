#include "port/silence.h"

#include "base/time/xtime.h"
#include "ports.h"
#include "records/driverrows.h"

namespace {

enum Row : BYTE { kAsked = 2, kListens, kImpatient, kNeverJudged, kOwnConnections };
enum What { kAnswer, kRequest, kNote, kClose, kOpen, kChangeOver, kPause, kClockBack };
struct Step {
  double at;  // seconds
  What what;
};

constexpr double kStart = 1e9;

// A pair of lines to one station, judged every 3 seconds as the host link does it.
class Silence : public Ports {
 protected:
  Silence() {
    rows_[kListens].Listens = true;
    rows_[kImpatient].SilentSeconds = 30;
    rows_[kNeverJudged].SilentSeconds = 0;
    rows_[kOwnConnections].Connections = CONNECTIONS_OWN;
    FunCallPtr = rows_.data();
    SetTestClock(kStart);
  }
  ~Silence() override {
    FunCallPtr = nullptr;
    SetTestClock(-1);
  }

  void setUp(Row row) {
    ResetSharedState();
    FunCallPtr = rows_.data();
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
    SetTestClock(kStart);
    for (int i = 0; i < 2; ++i) {
      SIO_PARAM_DEF& port = SioParam[add(NET_TCP_CLIENT, 0, "127.0.0.1", row)];
      port.OpenFlag = kPortOpen;
      port.MasterPort = port.CurrentPort = 0;
      port.SlavePort = 1;
    }
    hear();
  }
  // As the main loop does for the bytes that came.
  void hear() {
    for (int i = 0; i < 2; ++i) {
      SioParam[i].dLineCommTime = SioParam[i].PortRecvDataTime = TimeEx2();
      SioParam[i].Status = 1;
    }
  }
  void send(bool awaitsAnswer) {
    const int line = SioParam[0].CurrentPort;
    SioParam[line].m_psVelox->SendCmdFlag = 1;
    SioParam[line].m_psVelox->RevCmdFlag = awaitsAnswer ? 0 : 1;
    EXPECT_EQ(SendDataToPort(line, "?", 1), 1);
    DelNode(line);
  }
  void take(What what) {
    switch (what) {
      case kAnswer:
        return hear();
      case kRequest:
      case kNote:
        return send(what == kRequest);
      case kClose:
      case kOpen:
        for (int i = 0; i < 2; ++i) SioParam[i].OpenFlag = what == kOpen ? kPortOpen : 0;
        return;
      case kChangeOver:
        SioParam[0].CurrentPort = SioParam[1].CurrentPort = SioParam[0].CurrentPort ^ 1;
        return;
      case kPause:
        return AdvanceTestClock(7200);
      case kClockBack:
        return StepTestClock(-7200);
    }
  }
  // When the station falls silent within 20 minutes; 0: it doesn't.
  int silentAt(Row row, const std::vector<Step>& steps) {
    setUp(row);
    auto step = steps.begin();
    for (int second = 1; second < 1200; ++second) {
      AdvanceTestClock(1);
      for (; step != steps.end() && step->at <= second; ++step) take(step->what);
      if (second % 3 != 0) continue;
      for (int i = 0; i < 2; ++i)
        if (FallsSilent(i, TimeEx2())) return second;
    }
    return 0;
  }

 private:
  std::array<FUNCTION_CALL, kDriverRows> rows_{};
};

TEST_F(Silence, CountsFromTheFirstRequestAfterTheLastWord) {
  const struct {
    const char* what;
    Row row;
    std::vector<Step> steps;
    int silentAt;
  } cases[] = {
      {"asked every 300 s, and answers",
       kAsked,
       {{300, kRequest}, {301, kAnswer}, {600, kRequest}, {601, kAnswer}},
       0},
      {"dies", kAsked, {{300, kRequest}, {360, kRequest}, {400, kRequest}}, 420},
      {"answers a repeat", kAsked, {{300, kRequest}, {400, kRequest}, {401, kAnswer}}, 0},
      {"gets frames that need no answer", kAsked, {{60, kNote}}, 0},
      {"dies on both lines",
       kAsked,
       {{30, kRequest}, {42, kChangeOver}, {43, kRequest}, {54, kChangeOver}, {55, kRequest}},
       150},
      {"its line closes", kAsked, {{300, kClose}}, 420},
      {"its line closes for a moment", kAsked, {{60, kClose}, {72, kOpen}}, 0},
      {"doesn't answer, and its line closes", kAsked, {{60, kRequest}, {90, kClose}}, 180},
      {"the process pauses", kAsked, {{60, kRequest}, {90, kPause}}, 210},
      {"the clock is set back", kAsked, {{60, kRequest}, {90, kClockBack}}, 180},
      {"reports by itself", kListens, {{60, kAnswer}, {150, kRequest}}, 180},
      {"reports by itself, and the process pauses", kListens, {{60, kAnswer}, {90, kPause}}, 210},
      {"has a shorter time", kImpatient, {{60, kRequest}}, 90},
      {"is never judged", kNeverJudged, {{60, kRequest}}, 0},
      {"has connections of its own, and says little", kOwnConnections, {{60, kRequest}}, 0},
      {"has connections of its own, and loses them", kOwnConnections, {{300, kClose}}, 420},
  };
  for (const auto& c : cases) EXPECT_EQ(silentAt(c.row, c.steps), c.silentAt) << c.what;
}

TEST_F(Silence, OfAllDevicesOnTheNetworkMeansThatItIsLost) {
  const struct {
    const char* what;
    std::vector<Step> steps;
    bool isLost;
    double twin = 0;  // when it was heard last
  } cases[] = {
      {"nobody asks", {}, false},
      {"no answer", {{1, kRequest}}, true},
      {"an answer is still to come", {{4, kRequest}}, false},
      {"an answer", {{1, kRequest}, {4, kAnswer}}, false},
      {"closed", {{1, kClose}}, true},
      {"closed behind an answer", {{4, kAnswer}, {5, kClose}}, false},
      {"silent half a minute before the twin", {{1, kRequest}}, true, 30},
      {"off before the twin was", {{1, kRequest}}, false, 90},
  };
  for (const auto& c : cases) {
    setUp(kAsked);
    for (const Step& step : c.steps) {
      SetTestClock(kStart + step.at);
      take(step.what);
    }
    const double twin = DsDedurizuvu.FendMsg.dRevFendPingTime = kStart + c.twin;
    DsDedurizuvu.FendMsg.FendExistFlag[1] = 1;
    SetTestClock(twin + 7);
    EXPECT_EQ(IsCutOff(twin), c.isLost) << c.what;
    add(NET_SERIAL);  // lines of its own tell nothing of the network
    EXPECT_EQ(IsCutOff(twin), c.isLost) << c.what;
    SioParam[add(NET_UDP, 0, "127.0.0.1", kListens)].OpenFlag = kPortOpen;  // always
    EXPECT_EQ(IsCutOff(twin), c.isLost) << c.what;
    const int own = add(NET_TCP_CLIENT, 0, "127.0.0.1", kOwnConnections);
    SioParam[own].OpenFlag = kPortOpen;  // until the driver's patience ends
    EXPECT_EQ(IsCutOff(twin), c.isLost) << c.what;
    const int line = add(NET_SERIAL), spare = add(NET_TCP_CLIENT);
    SioParam[spare].MasterPort = SioParam[spare].CurrentPort = static_cast<BYTE>(line);
    SioParam[line].PortRecvDataTime = TimeEx2();
    EXPECT_EQ(IsCutOff(twin), c.isLost) << c.what << ", and a pair is on its serial line";
    SioParam[add(NET_TCP_CLIENT)].OpenFlag = kPortOpen;
    EXPECT_FALSE(IsCutOff(twin)) << c.what;
  }
}

// Its driver asks it for a word, as long as the twin is silent.
TEST_F(Silence, OfADeviceThatOnlyReportsMeansACutOnceItIsAsked) {
  const int device = add(NET_NONE, 0, "0.0.0.0", kOwnConnections);
  FEND_DEF& fend = DsDedurizuvu.FendMsg;
  fend.dRevFendPingTime = SioParam[device].dLineCommTime = kStart;
  SioParam[device].OpenFlag = kPortOpen;
  AdvanceTestClock(5);
  EXPECT_FALSE(MayBeCutOff()) << "there was no twin";
  fend.FendExistFlag[1] = 1;
  EXPECT_TRUE(MayBeCutOff());
  EXPECT_FALSE(IsCutOff(kStart)) << "nobody has asked it";
  for (const bool answers : {true, false}) {
    NoteMissingWord(device);
    if (answers) SioParam[device].dLineCommTime = TimeEx2();
    AdvanceTestClock(5);
    EXPECT_EQ(IsCutOff(kStart), !answers);
  }
  SioParam[device].dLineCommTime = TimeEx2();
  SioParam[add(NET_TCP_CLIENT)].PortRecvDataTime = kStart;  // is dead
  AdvanceTestClock(5);
  EXPECT_TRUE(IsCutOff(kStart));
  fend.FendExistFlag[1] = 0;
  EXPECT_FALSE(IsCutOff(kStart)) << "the twin has been off for long, and nobody asks any more";
  SioParam[device].OpenFlag = 0;
  EXPECT_TRUE(IsCutOff(kStart)) << "its driver has given it up";
}

// It calls again when it has something to tell.
TEST_F(Silence, OfAStationThatHasReportedAndHungUpMeansNoCut) {
  enum { kHangsUp, kResets, kIsLost };
  for (const Row row : {kListens, kAsked})
    for (const int end : {kHangsUp, kResets, kIsLost}) {
      SCOPED_TRACE(testing::Message() << "row " << +row << ", end " << end);
      iValidPortNum = 0;
      const int number = Peer::FreePort();
      const int port = add(NET_TCP_SERVER, static_cast<DWORD>(number), "127.0.0.1", row);
      OpenAllPort();
      Peer station = Peer::Connected(number);
      station.send("1");
      ASSERT_TRUE(until([&] { return !got[port].empty(); }));
      SioParam[port].PortRecvDataTime = TimeEx2();
      const linger reset{.l_onoff = end == kResets, .l_linger = 0};
      setsockopt(station.fd(), SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
      if (end != kIsLost) station.close();
      if (end == kIsLost) CloseNetPort(port, 0, -1, ETIMEDOUT, "", 0);
      ASSERT_TRUE(until([&] { return SioParam[port].OpenFlag != kPortOpen; }));
      AdvanceTestClock(12);
      SioParam[port].dLineCommTime = TimeEx2();  // its driver doesn't miss it yet
      EXPECT_EQ(IsCutOff(TimeEx2() - 10), end == kIsLost);
    }
}

TEST_F(Silence, FallsOnceAndComesBackWithTheNextWord) {
  EXPECT_EQ(silentAt(kAsked, {{3, kRequest}}), 123);
  EXPECT_EQ(SioParam[0].Status + SioParam[1].Status, 0);
  AdvanceTestClock(3);
  EXPECT_FALSE(FallsSilent(0, TimeEx2()));
  hear();
  AdvanceTestClock(200);
  EXPECT_FALSE(FallsSilent(0, TimeEx2()));
  EXPECT_EQ(SioParam[0].Status, 1);
}

}  // namespace
