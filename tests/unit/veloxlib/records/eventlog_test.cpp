#include "records/eventlog.h"

#include <gtest/gtest.h>

#include <memory>

#include "base/bytes.h"
#include "records/state.h"
#include "support/filetest.h"

using EventLog = FileTest;

TEST_F(EventLog, NamesTheUnitOfThePort) {
  setenv("TZ", "UTC0", 1);
  tzset();
  SetTestClock(1709294400.25);
  Folder("/opt");
  auto port = std::make_unique<SIO_PARAM_VELOX_DEF>();
  RTUMEASUREDEF units[2] = {};
  SetText(units[1].rtu_name, "meter");
  MaxPortNum = kMaxPorts;
  SioParam[5].m_psVelox = port.get();
  zvq_log(5, 1, "start", "on");
  EXPECT_FALSE(Exists("/opt/2024-03-01.log"));
  port->rtumeasurePtr = units;
  port->rtu_num = 2;
  zvq_log(5, 1, "start", "on");
  zvq_log(5, 2, "start", "outside");
  EXPECT_EQ(Read("/opt/2024-03-01.log"),
            "2024-03-01 12:00:00.250 {\"name\":\"meter_start\",\"value\":\"on\"}\n");
  SioParam[5].m_psVelox = nullptr;
  ResetSharedState();
}
