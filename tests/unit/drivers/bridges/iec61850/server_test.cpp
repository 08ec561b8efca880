// The server's parts between the model and the other ports. Port 0 has a driver that notes the
// write operations it is given; port 1 forwards its points.
#include <gtest/gtest.h>

#include <cmath>

#include "base/time/xtime.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "drivers/bridges/iec61850/items.h"
#include "drivers/bridges/iec61850/server/writes.h"
#include "point/pointimage.h"
#include "relay.h"
#include "support/portbench.h"
#include "unit/stacks/mms/bay.h"

namespace iec61850 {
namespace {

using mms::Access;
using Operations = std::vector<std::array<int, 3>>;

Operations given;
const FUNCTION_CALL kNoting{.WriteOperationProcess = [](int, int command, int value, int point) {
  given.push_back({command, value, point});
}};

class Iec61850Server : public ::testing::Test, public mms::Plant {
 protected:
  static BenchPort Port(bool forwarding) {
    return {.protocol = forwarding ? "bypass" : "DEMO1",
            .forwarding = forwarding,
            .analogs = 1,
            .digitals = 1,
            .counters = 0,
            .controls = 0,
            .setpoints = 0,
            .fixes = 2,
            .names = forwarding
                         ? ""
                         : "IED1$PROT$XCBR1$SP$Gain$setMag$f,IED1$PROT$XCBR1$ST$Pos$stVal,"
                           "IED1$PROT$XCBR1$SG$StrVal$setVal,IED1$PROT$XCBR1$SG$DlTmms$setVal",
            .driver = forwarding ? nullptr : &kNoting};
  }

  mms::Node& node(const std::string& item) { return *model->devices[0]->find(item); }
  std::int64_t shown(const char* item) {
    points.scan(server, TimeEx2());
    return node(item).integer();
  }
  void write(const char* item, double value, const mms::Peer* by = nullptr) {
    result.reset();
    given.clear();
    writes.write(
        by ? *by : *peer, {{&node(item), node(item).holding(value)}},
        [this](Access one) { result = one; }, TimeEx2());
  }
  void answer(bool done) {
    writes.hear(given.back()[0], given.back()[1], !done);
    writes.tick(TimeEx2());
  }

  PortBench bench{{Port(false), Port(true)}};
  std::string error;
  std::unique_ptr<mms::Model> model = mms::ReadScl(kRelay, {}, error);
  ServedPoints points{1, *model};
  mms::Server server{*model, *this, {}};
  Writes writes{1, points, server};
  std::shared_ptr<mms::Peer> peer = server.accept();
  std::optional<Access> result;

 private:
  bool controls(const mms::Node&) const override { return false; }
  void command(const mms::Node&, Step, bool, mms::Done<mms::Cause>) override {}
  void write(const mms::Peer&, std::vector<mms::Change>, mms::Done<Access>) override {}
};

TEST_F(Iec61850Server, SettingsAreReadEditedAndSent) {
  write("XCBR1$SE$StrVal$setVal", 7);
  EXPECT_EQ(result, Access::kUnavailable);  // no group is being edited

  write("LLN0$SP$SGCB$EditSG", 1);
  EXPECT_EQ(given, (Operations{{8, 1, 0}}));
  EXPECT_FALSE(result);
  Setting{0, 0}.write(0, 5);
  Setting{0, 1}.write(0, 300);
  answer(true);
  EXPECT_EQ(result, Access::kDone);

  write("XCBR1$SE$StrVal$setVal", 7);
  EXPECT_EQ(result, Access::kDone);
  write("XCBR1$SE$DlTmms$setVal", 9, server.accept().get());
  EXPECT_EQ(result, Access::kUnavailable);
  EXPECT_EQ(shown("XCBR1$SG$StrVal$setVal"), 5);
  EXPECT_EQ(shown("XCBR1$SE$StrVal$setVal"), 7);
  EXPECT_EQ((Setting{0, 1}.read(1)), 300);  // the device gets the others as they were

  write("LLN0$SP$SGCB$CnfEdit", 1);
  EXPECT_EQ(given, (Operations{{1, 1, 0}}));
  EXPECT_STREQ(SioParam[0].m_psVelox->ProvWriteOperationMsg.m_strLDevicename, "IED1PROT");
  answer(false);
  EXPECT_EQ(result, Access::kHardwareFault);

  // The next client has its turn when the device has them.
  const auto other = server.accept();
  write("LLN0$SP$SGCB$EditSG", 1, other.get());
  EXPECT_EQ(result, Access::kUnavailable);
  write("LLN0$SP$SGCB$CnfEdit", 1);
  answer(true);
  EXPECT_EQ(result, Access::kDone);
  EXPECT_EQ(shown("LLN0$SP$SGCB$EditSG"), 0);
  write("LLN0$SP$SGCB$EditSG", 1, other.get());
  answer(true);
  EXPECT_EQ(result, Access::kDone);
}

TEST_F(Iec61850Server, AGroupIsInUseOnlyWhenTheDeviceSaysSo) {
  write("LLN0$SP$SGCB$ActSG", 3);
  EXPECT_EQ(result, Access::kWrongValue);
  write("LLN0$SP$SGCB$ActSG", 2);
  writes.tick(TimeEx2() + 11);
  EXPECT_EQ(result, Access::kHardwareFault);
  EXPECT_EQ(shown("LLN0$SP$SGCB$ActSG"), 1);
  write("LLN0$SP$SGCB$ActSG", 2);
  EXPECT_EQ(given, (Operations{{2, 2, 0}}));
  answer(true);
  EXPECT_EQ(shown("LLN0$SP$SGCB$ActSG"), 2);
  bench.close(0);
  write("LLN0$SP$SGCB$ActSG", 1);
  EXPECT_EQ(result, Access::kUnavailable);
}

TEST_F(Iec61850Server, ACoefficientIsStoredAndSent) {
  bench.setAnalog(0, 100);
  write("XCBR1$SP$Gain$setMag$f", 40000);
  EXPECT_EQ(result, Access::kWrongValue);
  write("XCBR1$SP$Gain$setMag$f", 120.6);
  EXPECT_EQ(given, (Operations{{4, 121, 0}, {6, 121, 0}}));
  bench.setAnalog(0, 121);
  answer(true);
  EXPECT_EQ(result, Access::kDone);
  EXPECT_EQ(given.size(), 2U);

  for (const bool answered : {false, true}) {  // or with the old word
    write("XCBR1$SP$Gain$setMag$f", 7);
    answer(answered);
    EXPECT_EQ(result, Access::kHardwareFault);
    EXPECT_EQ(given, (Operations{{4, 7, 0}, {6, 7, 0}, {4, 121, 0}}));
    EXPECT_EQ(shown("XCBR1$SP$Gain$setMag$f"), 121);
  }
}

// A bay whose buffered block reports the position, once a client asks for it.
class Iec61850Events : public Iec61850Server {
 protected:
  static constexpr std::uint32_t kBoth = mms::kDataChange | mms::kQualityChange;

  Iec61850Events() {
    iec61850servercommid = 1;
    bench.setDigital(0, 0);
    node("LLN0$BR$brcbA01$TrgOps").value = mms::Bits(mms::kDataChange, mms::kTriggerBits);
    node("LLN0$BR$brcbA01$DatSet").value = node("LLN0$RP$urcbA01$DatSet").value;
    for (const int seconds : {0, 1}) {  // until its event would have come
      AdvanceTestClock(seconds);
      points.scan(server, TimeEx2());
    }
    reporting.emplace(*model, *this, mms::Terms{});
  }
  void happens(BYTE status, int milliseconds, std::initializer_list<BYTE> ways) {
    SOE_DEF event{};
    event.bStatus = status;
    event.bState = 1;
    LocalTimeOf(1700000000 + milliseconds / 1000, milliseconds % 1000, &event.SoeTime);
    for (const BYTE way : ways) SetPntMsg(0, 0, &event, PNT_DI, way);
  }
  void tellReasons() {
    node("XCBR1$ST$Pos$q").triggers = mms::kQualityChange;
    node("LLN0$BR$brcbA01$OptFlds").value = mms::Bits(mms::kReasons, mms::kOptionBits);
    node("LLN0$BR$brcbA01$TrgOps").value = mms::Bits(kBoth, mms::kTriggerBits);
    reporting.emplace(*model, *this, mms::Terms{});
  }
  // Whether the breaker is shown as closed when the device is read, so many seconds later.
  bool reads(BYTE state, double seconds = 0) {
    AdvanceTestClock(seconds);
    bench.setDigital(0, state);
    points.scan(*reporting, TimeEx2());
    return node("XCBR1$ST$Pos$stVal").integer() == mms::kPositionOn;
  }
  std::vector<double> told() {
    mms::Client client({}, 10, 0, TimeEx2());
    std::vector<double> positions;
    client.onUnconfirmed = [this, &positions](const mms::Element& pdu) {
      for (const auto& item : mms::Report::Read(pdu).value_or(mms::Report{}).items)
        positions.push_back(mms::NumberOf(item.value.at(0)).value_or(-1)),
            reasons.push_back(item.reasons),
            times.push_back(
                std::lround(1000 * (mms::TimeOf(item.value.at(2)).value_or(0) - 1700000000)));
    };
    client.ask(mms::WriteRequest(mms::VariableOf(node("LLN0$BR$brcbA01$RptEna")),
                                 mms::Flag(mms::kBoolean, true)),
               [](const mms::Reply&) {});
    mms::Talk(client, *reporting, peer, TimeEx2());
    return positions;
  }

  std::optional<mms::Server> reporting;
  std::vector<int> times;  // of what was told, in milliseconds
  std::vector<std::uint32_t> reasons;
};

TEST_F(Iec61850Events, ThoseThatComeOnBothWaysAreReportedOnce) {
  const double now = TimeEx2();
  points.look(*reporting, now, false);
  for (const BYTE status : {1, 0}) happens(status, 500 - status, {PNT_SOE_TIME_EX, PNT_SOE_RING});
  points.look(*reporting, now, false);  // too early for a scan
  points.scan(*reporting, now);
  EXPECT_EQ(node("XCBR1$ST$Pos$stVal").integer(), mms::kPositionOff);
  EXPECT_EQ(told(), (std::vector<double>{mms::kPositionOn, mms::kPositionOff}));
}

// An IED tells at once what happened in a night without its link.
TEST_F(Iec61850Events, ABurstArrivesWholeAndEachWithItsOwnTime) {
  const double now = TimeEx2();
  points.look(*reporting, now, false);
  std::vector<int> happened;
  for (int i = 0; i < 3000; ++i) {
    happened.push_back(7 * i);
    bench.setDigital(0, i % 2 == 0);
    if (i % 100 == 50) points.scan(*reporting, now);  // between the state and its event
    happens(i % 2 == 0, 7 * i, {PNT_SOE_TIME_EX});
  }
  points.scan(*reporting, now);
  told();
  EXPECT_EQ(times, happened);
}

// A device is often read before it is asked for its events.
TEST_F(Iec61850Events, AStateThatIsReadBeforeItsEventIsReportedWithItsTime) {
  const auto time = [this] { return mms::TimeOf(node("XCBR1$ST$Pos$t").data()); };
  happens(1, 100, {PNT_SOE_TIME_EX});
  EXPECT_TRUE(reads(1));
  EXPECT_TRUE(reads(0));
  happens(0, 200, {PNT_SOE_TIME_EX});
  EXPECT_FALSE(reads(0, 0.3));
  EXPECT_EQ(told(), (std::vector<double>{mms::kPositionOn, mms::kPositionOff}));
  EXPECT_EQ(times, (std::vector{100, 200}));

  // Those without an event have the time at which they were read, and then none waits any more.
  for (const bool on : {true, false}) {
    EXPECT_NE(reads(on, 0.7), on);
    const double read = TimeOfDay();
    EXPECT_EQ(reads(on, 1), on);
    EXPECT_NEAR(*time(), read, 1e-6);
  }
  EXPECT_TRUE(reads(1));
}

// The first one of its port, and one that happened while nobody could ask.
TEST_F(Iec61850Events, ATripBehindAStartOrAnOutageIsReportedWithItsTime) {
  EXPECT_FALSE(reads(1));
  happens(1, 100, {PNT_SOE_TIME_EX});
  EXPECT_TRUE(reads(1, 0.3));
  kit::MarkInvalid(0, PNT_DI, 0, 1);
  points.scan(*reporting, TimeEx2());
  EXPECT_TRUE(reads(0, 20));
  happens(0, 6000, {PNT_SOE_TIME_EX});
  EXPECT_FALSE(reads(0, 0.3));
  EXPECT_EQ(told(), (std::vector<double>{mms::kPositionOn, mms::kPositionOff}));
  EXPECT_EQ(times, (std::vector{100, 6000}));
}

// A relay has kept it, and is read before it tells it. The states of the others are there a second
// later.
TEST_F(Iec61850Events, ATripFromBeforeTheStartIsReportedWithItsTime) {
  ServedPoints started{1, *model};
  bench.setDigital(0, 1);
  started.scan(*reporting, TimeEx2());
  EXPECT_EQ(mms::MaskOf(node("XCBR1$ST$Pos$q").data()), mms::kInvalid);
  AdvanceTestClock(0.5);
  happens(1, 100, {PNT_SOE_TIME_EX});
  started.scan(*reporting, TimeEx2());
  EXPECT_EQ(told(), std::vector<double>{mms::kPositionOn});
  EXPECT_EQ(times, std::vector{100});
}

// The breaker moves while its first state still waits for an event, which never comes.
TEST_F(Iec61850Events, ATripRightBehindTheFirstStateIsReportedWithItsTime) {
  ServedPoints started{1, *model};
  for (const BYTE state : {0, 1, 1}) {
    bench.setDigital(0, state);
    started.scan(*reporting, TimeEx2());
    AdvanceTestClock(0.6);
  }
  happens(1, 100, {PNT_SOE_TIME_EX});
  started.scan(*reporting, TimeEx2());
  EXPECT_EQ(told().back(), mms::kPositionOn);
  EXPECT_EQ(times.back(), 100);
}

// Clients that come later must not take what was read first for a trip. Its event may come behind
// it: on a long line a relay is asked for its events seconds later.
TEST_F(Iec61850Events, AFirstReadingAndAnEventHaveTheirOwnReasons) {
  tellReasons();
  for (const bool event : {false, true}) {
    ServedPoints started{1, *model};
    bench.setDigital(0, event ? 0 : 1);
    started.scan(*reporting, TimeEx2());
    if (event) happens(0, 100, {PNT_SOE_TIME_EX});
    AdvanceTestClock(1);
    started.scan(*reporting, TimeEx2());
    if (!event) happens(1, 50, {PNT_SOE_TIME_EX});
    started.scan(*reporting, TimeEx2());
  }
  told();
  EXPECT_EQ(reasons, (std::vector<std::uint32_t>{kBoth, mms::kDataChange, mms::kDataChange}));
  EXPECT_EQ(std::vector(times.begin() + 1, times.end()), (std::vector{50, 100}));
}

TEST_F(Iec61850Events, AnOldEventBehindAnOutageIsNoChange) {
  tellReasons();
  kit::MarkInvalid(0, PNT_DI, 0, 1);
  points.scan(*reporting, TimeEx2());
  happens(0, 100, {PNT_SOE_TIME_EX});
  points.scan(*reporting, TimeEx2());
  told();
  EXPECT_EQ(reasons, (std::vector<std::uint32_t>{mms::kQualityChange, mms::kQualityChange}));
}

// Some relays tell when a point comes, and never when it goes.
TEST_F(Iec61850Events, AShortDropBetweenTwoPickUpsIsReported) {
  happens(1, 100, {PNT_SOE_TIME_EX});
  EXPECT_TRUE(reads(1));
  EXPECT_TRUE(reads(0, 6));
  happens(1, 6500, {PNT_SOE_TIME_EX});
  EXPECT_TRUE(reads(1, 0.5));
  EXPECT_TRUE(reads(0, 6));
  happens(1, 12500, {PNT_SOE_TIME_EX});
  // Now the device is read again behind its event, and not with it.
  for (const BYTE state : {0, 0, 1, 1, 1, 1}) EXPECT_TRUE(reads(state, 0.4));
  EXPECT_EQ(told(), (std::vector<double>{mms::kPositionOn, mms::kPositionOff, mms::kPositionOn,
                                         mms::kPositionOff, mms::kPositionOn}));
  ASSERT_EQ(times.size(), 5U);
  EXPECT_EQ((std::vector{times[0], times[2], times[4]}), (std::vector{100, 6500, 12500}));
  EXPECT_TRUE(std::ranges::is_sorted(times));
}

// Nothing reads a general trip, so it stands at "on" when it comes again. Others repeat an event
// for its quality, and nothing has moved. Some relays have records of faults beside their events,
// and both may be of one point.
TEST_F(Iec61850Events, ASignalWithoutAnEndIsReportedEachTimeItComes) {
  constexpr double kOn = mms::kPositionOn, kOff = mms::kPositionOff;
  int milliseconds = 0;
  const auto comes = [&](bool ends, BYTE status = 1) {
    DAY_TIME time{};
    LocalTimeOf(1700000000, milliseconds += 10, &time);
    kit::WriteEvent(0, 0, status, time, kit::kByItself, {.ends = ends, .ring = true});
    EXPECT_EQ(reads(status), status == 1);
    EXPECT_EQ(reads(status, 8), status == 1);
  };
  for (const bool ends : {true, true, false, false}) comes(ends);
  kit::MarkInvalid(0, PNT_DI, 0, 1);
  points.scan(*reporting, TimeEx2());
  comes(false);
  comes(true, 0);
  for (const bool ends : {true, false}) comes(ends);
  EXPECT_EQ(told(), (std::vector<double>{kOn, kOff, kOn, kOff, kOn, kOff, kOn, kOff, kOn}));
  EXPECT_EQ(times, (std::vector{10, 30, 30, 40, 40, 50, 50, 60, 70}));
}

// Such a relay's trip still has its own time, though it had no event for the state before.
TEST_F(Iec61850Events, ATripAwaitsItsEventBehindAStateWithoutOne) {
  happens(1, 100, {PNT_SOE_TIME_EX});
  EXPECT_TRUE(reads(1));
  EXPECT_TRUE(reads(0, 6));
  EXPECT_FALSE(reads(0, 1));
  EXPECT_FALSE(reads(1, 6));
  happens(1, 12500, {PNT_SOE_TIME_EX});
  EXPECT_TRUE(reads(1, 0.3));
  EXPECT_EQ(told(), (std::vector<double>{mms::kPositionOn, mms::kPositionOff, mms::kPositionOn}));
  EXPECT_EQ(times.back(), 12500);
}

// The state at the start has an event, too, and that may come late.
TEST_F(Iec61850Events, ALateEventTellsOfNoDrop) {
  EXPECT_FALSE(reads(1));
  happens(0, 100, {PNT_SOE_TIME_EX});
  EXPECT_FALSE(reads(1, 0.3));
  happens(1, 500, {PNT_SOE_TIME_EX});
  EXPECT_TRUE(reads(1, 0.3));
  EXPECT_EQ(told(), (std::vector<double>{mms::kPositionOff, mms::kPositionOn}));
  EXPECT_EQ(times, (std::vector{100, 500}));
}

TEST_F(Iec61850Events, ADataConcentratorsStateMayFollowLate) {
  happens(1, 100, {PNT_SOE_TIME_EX});
  for (int second = 0; second < 12; ++second) EXPECT_TRUE(reads(0, 1));
  EXPECT_TRUE(reads(1, 1));
  EXPECT_EQ(told(), std::vector<double>{mms::kPositionOn});
}

// It tells a trip and its reclosing at once, and its states show both later.
TEST_F(Iec61850Events, AReclosedBreakerIsNotToldAsOpenAgain) {
  for (const BYTE status : {1, 0}) happens(status, 200 - 100 * status, {PNT_SOE_TIME_EX});
  for (int second = 0; second < 12; ++second) EXPECT_FALSE(reads(second >= 4 && second < 9, 1));
  EXPECT_EQ(told(), (std::vector<double>{mms::kPositionOn, mms::kPositionOff}));
  reads(1, 20);
  EXPECT_TRUE(reads(1, 1)) << "what it shows later is news again";
}

// A push button is let go before it is known that it has no events.
TEST_F(Iec61850Events, ShortPulsesWithoutEventsAreReported) {
  std::vector<double> pulses;
  for (int i = 0; i < 40; ++i) {
    reads(i % 10 == 3, 0.3);
    if (i % 10 == 3) pulses.insert(pulses.end(), {mms::kPositionOn, mms::kPositionOff});
  }
  EXPECT_EQ(told(), pulses);
}

TEST_F(Iec61850Server, AnEventBringsItsTimeAndTheImageHasTheLastWord) {
  bench.setDigital(0, 0);
  shown("XCBR1$ST$Pos$stVal");
  AdvanceTestClock(1);  // it had no event
  EXPECT_EQ(shown("XCBR1$ST$Pos$stVal"), mms::kPositionOff);
  DAY_TIME time{};
  LocalTimeOf(1700000000, 500, &time);
  kit::WriteEvent(0, 0, 1, time, kit::kByItself);
  EXPECT_EQ(shown("XCBR1$ST$Pos$stVal"), mms::kPositionOn);
  EXPECT_EQ(mms::TimeOf(node("XCBR1$ST$Pos$t").data()), 1700000000.5);
  AdvanceTestClock(40);
  EXPECT_EQ(shown("XCBR1$ST$Pos$stVal"), mms::kPositionOn)
      << "a slow line: it hasn't been read yet";
  bench.setDigital(0, 0);
  EXPECT_EQ(shown("XCBR1$ST$Pos$stVal"), mms::kPositionOff);
}

}  // namespace
}  // namespace iec61850
