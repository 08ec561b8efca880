// What the sender of a digital output is told.
#include <gtest/gtest.h>

#include "base/lock.h"
#include "drivers/bridges/uaopcclient/port.h"
#include "port/iopass.h"
#include "records/upward.h"
#include "route/bysource.h"
#include "route/commands.h"
#include "support/portbench.h"

TEST(UaOpcClient, TheSenderOfARefusedOutputIsTold) {
  PortBench bench{"UAOPCCLIENT",
                  "0,0,1,a,,0,0,0,,,,,,,,0,0,,end",
                  {{"inf/a.inf", "1,YK,1,String,Breaker,1\n"}}};
  const VeloxLock lock;  // the device's thread, which finds no server, changes nothing meanwhile
  UAOPCCLIENTDEVDEF& device = uaopcclient::PortOf(0)->m_psDevices[0];
  // The device's thread may not have made its client yet, and the test doesn't wait for it.
  if (!device.client) device.client.reset(UA_Client_new());
  SetPortOpen(0, true);  // as when another of the port's servers is there
  EXPECT_EQ(SetSourceOutput(0, 0, true), SendResult::kRefusedByDriver);
  device.connected = true;
  EXPECT_EQ(SetSourceOutput(0, 1, true), SendResult::kRefusedByDriver);  // no template lists it
  EXPECT_EQ(SetSourceOutput(0, 0, true), SendResult::kSent);
  // One entry, from the last call: the two refused outputs have left nothing in the queue.
  EXPECT_EQ(device.dblYkYtYsParam.size(), 1U);
}

TEST(UaOpcClient, ACancelledControlThatWaitsIsNeverWritten) {
  PortBench bench{"UAOPCCLIENT",
                  "0,0,1,a,,0,0,0,,,,,,,,0,0,,end",
                  {{"inf/a.inf", "1,YK,1,String,Breaker,1\n"}}};
  const VeloxLock lock;
  UAOPCCLIENTDEVDEF& device = uaopcclient::PortOf(0)->m_psDevices[0];
  if (!device.client) device.client.reset(UA_Client_new());
  SetPortOpen(0, true);
  device.connected = true;
  // Static because the handler below captures nothing and so can't reach a local variable. It
  // outlives the test, hence the clear().
  static std::string told;
  told.clear();
  Upward.ToolControlResult = [](int, int, BYTE done, int) { told += done != 0 ? "+" : "-"; };
  // Step 2 puts the control in the queue and step 3 takes it out before it is written. The reports
  // come as one with done at 0, then one with it set.
  for (const BYTE step : {2, 3}) {
    BYTE message[10] = {0, 0, 0, 0, 1, 0, 0, 0, step, 1};
    SendYkYtCommand(0, message, sizeof message);
    EXPECT_EQ(device.dblYkYtYsParam.size(), step == 2 ? 1U : 0U);
  }
  EXPECT_EQ(told, "-+");
  // Without this, later tests in the same process would still call the handler above.
  Upward = {};
}
