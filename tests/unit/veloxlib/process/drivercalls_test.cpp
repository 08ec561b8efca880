// The framework's side of the bargain with a driver: when it calls which slot.
#include "process/drivercalls.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

#include "base/bytes.h"
#include "base/lock.h"
#include "base/time/xtime.h"
#include "driverkit/jobs/worker.h"
#include "link/twin/udpping.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "support/portbench.h"

namespace {

// A driver that keeps a diary.
std::vector<std::string> diary;
// An entry is the slot's name followed by the port number, such as "config1".
void Note(const char* what, int commid) { diary.push_back(what + std::to_string(commid)); }

struct Block {
  int commid;
};

// The slots get lambdas without captures, which is why the diary is global. Each port's Block is
// made in ReadProtocolConfig and freed in ProtocolExit.
FUNCTION_CALL Recorder() {
  FUNCTION_CALL row{};
  row.ReadProtocolConfig = [](int commid, char*, int) {
    Note("protocol", commid);
    SioParam[commid].ExtInfo = new Block{commid};
  };
  row.ReadConfig = [](int commid) { Note("config", commid); };
  row.ReadGlobalConfig = [] { diary.push_back("global"); };
  row.ProcessGlobalConfig = [] { diary.push_back("start"); };
  row.ReleaseGlobalConfig = [] { diary.push_back("release"); };
  row.SendSystemTime = [](int commid) { Note("time", commid); };
  row.RecvData = [](int commid, unsigned char* buf, int len) {
    diary.push_back("recv" + std::to_string(commid) + ":" + ToHex(buf, len));
  };
  // Empty but present: with a null slot the standard sender would take over and send.
  row.Timer = [](int) {};
  row.ProtocolExit = [](int commid) {
    // Noted just while there is a block, and the pointer is cleared below, so a repeated exit adds
    // no entry here.
    if (SioParam[commid].ExtInfo) Note("exit", commid);
    delete static_cast<Block*>(SioParam[commid].ExtInfo);
    SioParam[commid].ExtInfo = nullptr;
  };
  return row;
}

class DriverCalls : public ::testing::Test {
 protected:
  DriverCalls() { diary.clear(); }
  // The port refers to this row, so tests change its slots before they build the bench.
  FUNCTION_CALL row = Recorder();
  BenchPort port{.protocol = "DEMO1", .settings = "1,end", .driver = &row};
};

using Diary = std::vector<std::string>;

}  // namespace

TEST_F(DriverCalls, AreMadeInOrderFromConfigurationToExit) {
  {
    // The inner scope ends the bench before the diary is read again, as the exits run while it is
    // taken down. Each start phase covers all ports before the next one begins.
    PortBench bench{{port, port}};
    EXPECT_EQ(diary, (Diary{"protocol0", "protocol1", "global", "config0", "config1", "start"}));
    diary.clear();
  }
  EXPECT_EQ(diary, (Diary{"exit0", "exit1", "release"}));
}

TEST_F(DriverCalls, ReceivedBytesReachTheDriverOnceAndMarkTheLineAlive) {
  PortBench bench{{port}};
  diary.clear();
  bench.receive("01 02 03");
  bench.run(30ms);
  EXPECT_EQ(diary, Diary{"recv0:01 02 03"});
  EXPECT_EQ(SioParam[0].Status, 1);
  EXPECT_EQ(std::uint64_t{SioParam[0].RecvCharNum}, 3u);

  diary.clear();
  bench.close();
  // Arrives while the port is closed, and must not be delivered after the reopening either.
  bench.receive("04");
  bench.open();
  bench.run(10ms);
  EXPECT_TRUE(diary.empty()) << "bytes of a closed port are dropped";
}

TEST_F(DriverCalls, ACountOutsideTheRingIsDropped) {
  PortBench bench{{port}};
  diary.clear();
  // One count below and one above what the ring can hold. Both must be set to 0 without a call to
  // the driver.
  for (int count : {-5, kRingBytes + 1}) {
    SioParam[0].RecvBuf.MsgCnt = count;
    bench.run(10ms);
    EXPECT_EQ(int{SioParam[0].RecvBuf.MsgCnt}, 0);
  }
  EXPECT_TRUE(diary.empty());
}

TEST_F(DriverCalls, APortThatIsClosedLosesOneCommandATick) {
  PortBench bench{{port}};
  const BYTE command[] = {1, 2, 3, 4};
  // One command of equal size in each of the three buffers. The 60 ms hold two ticks, so two
  // commands go and a third of the length stays.
  for (int type = 0; type < 3; ++type) PutPollCmdToBuf(0, type, 0, command, sizeof command, 0);
  const int full = GetPollCmdBufDataLen(0);
  bench.close();
  bench.run(60ms);
  EXPECT_EQ(GetPollCmdBufDataLen(0), full / 3);
}

TEST_F(DriverCalls, ADriverWithoutTimerGetsTheStandardSender) {
  row.Timer = nullptr;
  PortBench bench{{port}};
  const BYTE command[] = {1, 2, 3, 4};
  PutPollCmdToBuf(0, 1, 0, command, sizeof command, 0);
  bench.run(60ms);
  EXPECT_EQ(bench.sent(), "01 02 03 04");
}

// This unit goes on sending, and yet it takes over.
TEST_F(DriverCalls, BehindACutOfTheNetworkDriversThereLearnThatTheTwinHasServed) {
  // Notes a port just when this unit's sending flag reads 0 during its timer call while the twin
  // sends.
  row.Timer = [](int commid) {
    if (GetFendTxdFlag() == 0 && TwinSends()) Note("reserve", commid);
  };
  BenchPort remote = port;
  remote.link = "502,192.168.1.20,3,0,0.0.0.0,0";
  PortBench bench{{port, remote}};
  FEND_DEF& fend = DsDedurizuvu.FendMsg;
  fend.SendTxdDataFlag[1] = 0;
  SetText(fend.SetTcpIpAddr[2], "10.0.0.2");
  // Both ports start with a value, to show afterwards which of them the takeover invalidates.
  for (const int commid : {0, 1}) bench.setAnalog(0, 230, commid);
  bench.close(1);
  // 20 s without a ping from the twin, before the one below arrives.
  for (int i = 0; i < 40; ++i) {
    UdpPingTimer();
    bench.run(500ms);
  }
  diary.clear();
  std::string ping(119, 0);
  ping[96] = ping[97] = 1;  // front end B
  UdpPingReaddata(0x0A000002, reinterpret_cast<const BYTE*>(ping.data()), 119);
  bench.run(300ms);
  UdpPingClose();
  // Only the driver behind the closed remote link learns of it and loses its value. Port 0 keeps
  // its own, and the unit itself is still sending at the end.
  EXPECT_EQ(diary, Diary{"reserve1"});
  EXPECT_EQ(bench.ai(0, 0).AiState, 1);
  EXPECT_EQ(bench.ai(0, 1).AiState, 0) << "the twin has newer ones";
  EXPECT_NE(GetFendTxdFlag(), 0);
}

TEST_F(DriverCalls, ClocksAreSetAtSecondZeroOncePerInterval) {
  port.checkTime = 3;  // also trusts the clock; the interval is 60 s
  PortBench bench{{port}};
  diary.clear();
  // Second 30 of a minute, so one second of running doesn't reach second zero.
  SetTestClock(1709280030);
  bench.run(1s);
  EXPECT_TRUE(diary.empty());
  // Half a second before the full minute; the 3 s cross it over many ticks and still give one
  // call.
  SetTestClock(1709280059.5);
  bench.run(3s);
  EXPECT_EQ(diary, Diary{"time0"});
  SioParam[0].dchecktime = 1800;
  for (const int seconds : {-400 * 86400, 400 * 86400, 120, -120}) {  // they have got a wrong time
    diary.clear();
    // Lands on second 59 whatever the time was, as the steps are whole minutes: from second 2.5
    // the clock moves by 56.5 s more. The 2 s that follow cross the minute, and the jump must
    // cause a call although the interval isn't over.
    StepTestClock(seconds + 59 - std::fmod(TimeOfDay(), 60));
    bench.run(2s);
    EXPECT_EQ(diary, Diary{"time0"}) << seconds;
  }
  // Process-wide, so it is put back for the tests that follow.
  SetGiCheckTimeOk(0);
}

TEST_F(DriverCalls, SummerTimeIsTheDevicesTimeAtOnce) {
  const char* before = getenv("TZ");
  // A copy, since setenv may invalidate what getenv returned.
  const std::string zone = before != nullptr ? before : "";
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  tzset();
  port.checkTime = 3;
  PortBench bench{{port}};
  SioParam[0].dchecktime = 1800;
  for (const int change : {1711846800, 1729990800}) {  // 31 March and 27 October 2024, 1:00 UTC
    // The first 2 s cross a full minute and use up the regular call. The next 100 s stay silent,
    // though another minute passes, and the last 20 s cross the change itself.
    SetTestClock(change - 120.5);
    bench.run(2s);
    diary.clear();
    bench.run(100s);
    EXPECT_EQ(diary, Diary{});
    bench.run(20s);
    EXPECT_EQ(diary, Diary{"time0"}) << change;
  }
  SetGiCheckTimeOk(0);
  before != nullptr ? setenv("TZ", zone.c_str(), 1) : unsetenv("TZ");
  tzset();
}

TEST_F(DriverCalls, ABlockThatADriverLeavesBehindIsNotTheFrameworksToFree) {
  // Static storage, which would fail if anybody tried to free it. The framework may just clear the
  // pointer.
  static int anything;
  row.ReadProtocolConfig = [](int commid, char*, int) { SioParam[commid].ExtInfo = &anything; };
  row.ProtocolExit = nullptr;
  PortBench bench{{port}};
  testing::internal::CaptureStdout();  // two lines for each of 128 ports
  CloseAllPort();
  testing::internal::GetCapturedStdout();
  EXPECT_EQ(SioParam[0].ExtInfo, nullptr);
}

TEST_F(DriverCalls, TheExitRunsOnceAlsoWhenItLeavesItsBlock) {
  static int anything;
  row.ReadProtocolConfig = [](int commid, char*, int) { SioParam[commid].ExtInfo = &anything; };
  // Notes every call and leaves the block in place, so a second exit for the same port would show
  // up.
  row.ProtocolExit = [](int commid) { Note("exit", commid); };
  {
    PortBench bench{{port, port}};
    diary.clear();
  }
  EXPECT_EQ(diary, (Diary{"exit0", "exit1", "release"}));
}

TEST_F(DriverCalls, WorkersThatNoExitStopsEndBeforeAnyPortIsTakenDown) {
  // Declared outside the bench's scope, so the worker's own destructor can't be what ends it in
  // time.
  kit::Worker worker;
  {
    PortBench bench{{port}};
    diary.clear();
    worker.start([](kit::Stop& stop) {
      while (stop.sleep(1h)) continue;
      // The worker needs this lock before it can end, so whoever waits for it must not be holding
      // it.
      const VeloxLock lock;
      Note("tables", IsVeloxPtr(0));
    });
  }
  EXPECT_EQ(diary, (Diary{"tables1", "exit0", "release"}));
}

TEST_F(DriverCalls, AnIec61850ServerOnTheFirstPortSendsItsReports) {
  row.SendReportControlBlock = [](int commid) { Note("report", commid); };
  // Copied after the report slot was set, so both rows have it, and the diary shows that port 1 is
  // the one called.
  FUNCTION_CALL serves = row;
  serves.Role = ROLE_IEC61850_SERVER;
  BenchPort server = port;
  server.protocol = "IEC61850SERVER";
  server.driver = &serves;
  PortBench bench{{server, port}};
  diary.clear();
  sendreport_now(1);
  EXPECT_EQ(diary, Diary{"report1"});
}
