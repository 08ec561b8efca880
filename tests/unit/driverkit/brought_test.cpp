/*
 * Checks when a point loses its validity because whatever used to bring it has stopped. A test
 * plays the polling side by hand: it tells the book of a line that a request leaves or that a
 * report has come, and stores values while the object returned by by() or told() is alive, which
 * ties these values to that source. Polled requests are judged by the time handed to asked(),
 * reports by the seconds counted through look(). The books outlive a test, so the fixture forgets
 * both ports first.
 */
#include "driverkit/points/brought.h"

#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "port.h"

namespace {

// Requests of one device, each of which brings the analog point of its number.
class Brought : public OnePort {
 protected:
  static constexpr double kSilence = 30;

  Brought() {
    for (const int port : {kPort, kOther}) kit::ForgetPair(port);
    SioParam[kOther] = SioParam[kPort];
    // Both ports name the same slave, which makes them two lines of one pair. The values are still
    // stored under kPort, whichever line has asked.
    for (const int port : {kPort, kOther}) SioParam[port].SlavePort = kOther;
  }
  // Whether the point is still valid when the request has left.
  bool Ask(int request, bool answered, int line = kPort) {
    // Asking is what withdraws an overdue point, so validity is read after it and before the
    // answer, which would make the point valid again.
    kit::BroughtBy(line, 0).asked(kPort, request, now, kSilence);
    const bool valid = Valid(request);
    if (answered) {
      // It needs a name: a temporary would be gone before WriteRaw, and the value would belong to
      // no request.
      const auto storing = kit::BroughtBy(line, 0).by(request);
      kit::WriteRaw(kPort, PNT_AI, request, 7);
    }
    return valid;
  }
  bool Valid(int request) { return kit::IsValid(kPort, PNT_AI, request); }

  static constexpr int kOther = 1;
  double now = kStart;
};

TEST_F(Brought, WhatIsRefusedFromNowOnLosesItsPointsAlone) {
  // Request 1 is answered for 10 s and then refused for 40 s, longer than the 30 s of kSilence.
  // Request 0 goes on, so the device itself isn't silent.
  for (; now < kStart + 50; now += 1)
    for (const int request : {0, 1}) Ask(request, request == 0 || now < kStart + 10);
  EXPECT_TRUE(Valid(0));
  EXPECT_FALSE(Valid(1));
  Ask(1, true);
  EXPECT_TRUE(Valid(1));
}

TEST_F(Brought, OneLostReplyCostsNothingWhereRequestsAreRare) {
  Ask(0, true);
  // With 600 s between requests a single lost reply already exceeds kSilence. The replies at 1800
  // and 2400 s are lost: the request at 2400 s still finds the point valid, the one at 3000 s
  // doesn't.
  for (const bool answered : {false, true, false, false}) {
    now += 600;
    EXPECT_TRUE(Ask(0, answered));
  }
  now += 600;
  EXPECT_FALSE(Ask(0, false));
}

TEST_F(Brought, TheOtherLineOfAPairBringsThemToo) {
  Ask(0, true);
  for (int i = 0; i < 5; ++i, now += 1) Ask(0, false);  // this one is cut
  for (; now < kStart + 100; now += 1) Ask(0, true, kOther);
  EXPECT_TRUE(Ask(0, true)) << "its answer is on the way";
}

TEST_F(Brought, AnAnswerWithFewerPointsLosesTheRestAlone) {
  for (; now < kStart + 60; now += 1) {
    kit::BroughtBy(kPort, 0).asked(kPort, 0, now, kSilence);
    const auto storing = kit::BroughtBy(kPort, 0).by(0);
    // Points 3 to 0 come for the first 10 s, later just 1 and 0. The request keeps being answered,
    // yet points 2 and 3 have to go.
    for (int point = now < kStart + 10 ? 3 : 1; point >= 0; --point)
      kit::WriteRaw(kPort, PNT_AI, point, 7);
  }
  for (int point = 0; point < 4; ++point) EXPECT_EQ(Valid(point), point < 2) << point;
}

TEST_F(Brought, APointBelongsToWhateverHasBroughtItLast) {
  for (; now < kStart + 60; now += 1)
    for (const int request : {0, 1}) {
      kit::BroughtBy(kPort, 0).asked(kPort, request, now, kSilence);
      if (request == 0 && now > kStart + 10) continue;  // refused
      const auto storing = kit::BroughtBy(kPort, 0).by(request);
      kit::WriteRaw(kPort, PNT_AI, request, 7);
      // While both requests are answered, request 1 stores point 2 after request 0 and so takes it
      // over. The refusal of request 0 then costs point 0 but not this one.
      kit::WriteRaw(kPort, PNT_AI, 2, 7);  // both bring this one
    }
  EXPECT_FALSE(Valid(0));
  EXPECT_TRUE(Valid(2));
}

TEST_F(Brought, AReportIsLateAfterThreeOfItsPausesAndAnEventNever) {
  const auto tell = [&](int kind) {
    const auto storing = kit::BroughtBy(kPort, 0).told(kind);
    kit::WriteRaw(kPort, PNT_AI, kind, 7);
    if (kind == 0) kit::WriteRaw(kPort, PNT_AI, 2, 7);
  };
  const auto pass = [&](int seconds) {
    for (int i = 0; i < seconds; ++i) kit::BroughtBy(kPort, 0).look(kPort, 1, kSilence);
  };
  for (int i = 0; i < 5; ++i, pass(60)) {
    tell(0);
    if (i < 2) tell(1);  // nobody knows yet how often it comes
    const auto storing = kit::BroughtBy(kPort, 0).told(0);
    kit::WriteEvent(kPort, 0, 0, DAY_TIME{.Year = 2024, .Month = 1, .Day = 1}, kit::kByItself);
  }
  // The loop ends with a pause, so 60 s have passed already. At 160 s the report is within three
  // pauses of 60 s, at 190 s it is beyond them.
  pass(100);  // 160 s
  EXPECT_TRUE(Valid(0));
  pass(30);
  EXPECT_FALSE(Valid(0));
  EXPECT_FALSE(Valid(2));
  EXPECT_TRUE(Valid(1));
  EXPECT_TRUE(kit::IsValid(kPort, PNT_DI, 0));
  kit::BroughtBy(kPort, 0).lose(kPort);
  EXPECT_FALSE(Valid(1));
  EXPECT_FALSE(kit::IsValid(kPort, PNT_DI, 0)) << "the device is silent";
}

TEST_F(Brought, WhoNeverSaysTheSameAgainMayHaveNothingNew) {
  const struct {
    const char* what;
    std::vector<BYTE> says;  // a report each minute
    bool stays;
  } cases[] = {
      {"a feeder that is opened", {50, 52, 49, 51, 0}, true},
      {"the last one came twice", {50, 52, 49, 0, 0}, true},
      {"it goes by the clock", {50, 52, 50, 50, 50, 50}, false},
      {"and is opened", {50, 50, 50, 50, 0}, false},
  };
  for (int kind = 0; const auto& [what, says, stays] : cases) {
    const auto pass = [](int seconds) {
      for (int i = 0; i < seconds; ++i) kit::BroughtBy(kPort, 0).look(kPort, 1, kSilence);
    };
    for (const BYTE value : says) {
      pass(60);
      // The bytes of the report go along, so that a repeat can be told from news. One repeat, as
      // in 0, 0, proves no clock; three in a row, as in 50, 50, 50, 50, do, even when a change
      // follows.
      const auto storing = kit::BroughtBy(kPort, 0).told(kind, std::span(&value, 1));
      kit::WriteRaw(kPort, PNT_AI, kind, value);
    }
    pass(170);
    EXPECT_TRUE(Valid(kind)) << what;
    pass(3600);
    EXPECT_EQ(Valid(kind), stays) << what;
    ++kind;
  }
}

// As it does behind each start, which comes at no pace.
TEST_F(Brought, WhatASilentDeviceTellsWhenItIsBackIsNoRepeat) {
  kit::BroughtPoints& book = kit::BroughtBy(kPort, 0);
  const std::vector<BYTE> says{50};
  const auto pass = [&](int seconds) {
    for (int i = 0; i < seconds; ++i) book.look(kPort, 1, kSilence);
  };
  for (int start = 0; start < 6; ++start) {
    // Without this the six equal reports, a minute apart, would look like the clockwork of the
    // test above, and the point would expire within the hour.
    book.lose(kPort);
    pass(60);
    const auto storing = book.told(0, says);
    kit::WriteRaw(kPort, PNT_AI, 0, 50);
  }
  pass(3600);
  EXPECT_TRUE(Valid(0));
}

}  // namespace
