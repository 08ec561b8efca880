#include "driverkit/points/brought.h"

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
    for (const int port : {kPort, kOther}) SioParam[port].SlavePort = kOther;
  }
  // Whether the point is still valid when the request has left.
  bool Ask(int request, bool answered, int line = kPort) {
    kit::BroughtBy(line, 0).asked(kPort, request, now, kSilence);
    const bool valid = Valid(request);
    if (answered) {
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
  for (; now < kStart + 50; now += 1)
    for (const int request : {0, 1}) Ask(request, request == 0 || now < kStart + 10);
  EXPECT_TRUE(Valid(0));
  EXPECT_FALSE(Valid(1));
  Ask(1, true);
  EXPECT_TRUE(Valid(1));
}

TEST_F(Brought, OneLostReplyCostsNothingWhereRequestsAreRare) {
  Ask(0, true);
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

}  // namespace
