/*
 * Runs a station with two channels on the test bench and checks that the choice follows the
 * digital points stored for each channel, here 5 and 9.
 */
#include <gtest/gtest.h>

#include "records/state.h"
#include "support/portbench.h"

TEST(DoubleChannel, TheChannelWithMorePointsSetCounts) {
  const BenchPort line{.protocol = "bypass"};
  PortBench station{{line, line, line, line}};  // ports 0 and 1, and ports 2 and 3
  for (int i = 0; i < 4; ++i) {
    SIO_PARAM_DEF& port = SioParam[i];
    port.MasterPort = port.CurrentPort = static_cast<BYTE>(i & 2);
    port.SlavePort = static_cast<BYTE>(i | 1);
    port.DoubleChannelFlag = 1;
    port.InterChannel = i < 2 ? 2 : 0;
    port.CurrentChannel = 0;
    port.SelectChannelYxNum = 2;
    port.iSelectChannelYxPointNo[0] = 5;
    port.iSelectChannelYxPointNo[1] = 9;
  }
  const auto settle = [&] {
    station.receive("00", 0);  // both channels hear their devices
    station.receive("00", 2);
    SioParam[2].Status = 1;
    station.run(30ms);
    return int{SioParam[0].CurrentChannel};
  };
  // Each channel starts with one of its two points set, so the tie keeps channel 0. Setting point
  // 5 on port 2 makes it two against one.
  station.setDigital(5, 1, 0);
  station.setDigital(9, 0, 0);
  station.setDigital(5, 0, 2);
  station.setDigital(9, 1, 2);
  EXPECT_EQ(settle(), 0) << "as many on either side";
  station.setDigital(5, 1, 2);
  EXPECT_EQ(settle(), 2);
}
