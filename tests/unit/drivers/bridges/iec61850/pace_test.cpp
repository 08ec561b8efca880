#include "drivers/bridges/iec61850/server/pace.h"

#include <gtest/gtest.h>

namespace iec61850 {
namespace {

// Ten seconds of passes. In some looks all points have changed, as when a line comes back.
TEST(Iec61850Pace, ALargeSiteLeavesTheLockAloneAndNoBurstBlindsTheServer) {
  constexpr struct {
    int points;
    double look, burst;        // seconds of work
    double longestGap, share;  // at most
  } sites[] = {{200, 0.00001, 0.001, 0.01, 0.01}, {16000, 0.0015, 0.185, 0.05, 0.06}};
  for (const auto& site : sites) {
    Pace pace;
    int looks = 0;
    double gap = 0, last = 0;
    for (int pass = 0; pass < 1000; ++pass) {
      const double now = 1.7e9 + pass * 0.01;
      if (!pace.due(now, false)) continue;
      if (looks++ > 0) gap = std::max(gap, now - last);
      last = now;
      pace.looked(now, looks % 50 == 0 ? site.burst : site.look);
    }
    EXPECT_LE(gap, site.longestGap + 0.001) << site.points;
    EXPECT_LE(looks * site.look / 10, site.share) << site.points;
  }
}

}  // namespace
}  // namespace iec61850
