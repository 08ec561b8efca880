#include "process/drivercalls.h"

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <ctime>

#include "base/log.h"
#include "base/time/xtime.h"
#include "config/config.h"
#include "link/twin/udpping.h"
#include "point/arrival.h"
#include "point/known.h"
#include "point/pointimage.h"
#include "port/iopass.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "port/silence.h"
#include "records/driverrows.h"
#include "records/state.h"
#include "route/askers.h"

namespace {

std::atomic<void (*)()> joinWorkers;

// The other member of the port's redundant pair, or the port itself.
int PartnerOf(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  const int partner = port.MasterPort == commid ? port.SlavePort : port.MasterPort;
  return partner < MaxPortNum ? partner : commid;
}

// One command of a closed port, the most urgent first. A control that waited for the line to
// come back would move a breaker long after it was given.
void DropCommand(int commid) {
  if (!IsVeloxPtr(commid)) return;
  SIO_PARAM_VELOX_DEF& velox = *SioParam[commid].m_psVelox;
  for (BYTE type = 0; type < 3; ++type)
    if (velox.PollCmd[type].MsgCnt > 0) velox.LastGetCmdBuf = type;
  ClearCmdFormPollCmdBuf(commid);
}

// The twin tells nothing of what it collects. So what this unit has read is out of date when it
// takes over, and would stand for devices that have died meanwhile. Devices that report by
// themselves are heard in reserve too, unless this unit leaves its ports alone.
void ForgetWhatTheTwinCollects() {
  const bool collects = GetFendTxdFlag() > 0;
  static bool collected = collects;
  for (int i = 0; i < iValidPortNum && collected && !collects; ++i) {
    const int commid = ValidPort[i];
    if (IsVeloxPtr(commid) && SioParam[commid].m_psVelox->PortType != PORT_FORWARDING &&
        (IsPassiveUnit() || !DriverOf(commid).Listens))
      ClearPntValidFlag(commid);
  }
  if (collects && !collected) {
    ListenAnew();
    CallWithoutRests();
  }
  collected = collects;
}

// Behind a cut drivers learn from a moment in reserve that the twin has served.
class TwinsTurn {
 public:
  explicit TwinsTurn(bool on) : on_(on) { change(); }
  ~TwinsTurn() { change(); }
  TwinsTurn(const TwinsTurn&) = delete;
  TwinsTurn& operator=(const TwinsTurn&) = delete;

 private:
  void change() const {
    if (!on_) return;
    FEND_DEF& fend = DsDedurizuvu.FendMsg;
    const int sends = fend.SendTxdDataFlag[0];
    fend.SendTxdDataFlag[0] = fend.SendTxdDataFlag[1];
    fend.SendTxdDataFlag[1] = sends;
  }
  const bool on_;
};

// Of the local time, which changes with the summer.
double ZoneSeconds() {
  const auto now = static_cast<std::time_t>(TimeOfDay());
  std::tm local{};
  return ::localtime_r(&now, &local) != nullptr ? static_cast<double>(local.tm_gmtoff) : 0;
}

}  // namespace

void TimerProc() {
  static bool started = false;
  if (!started) {
    started = true;
    ConsolePrint("开始启动timer，时间：%lf\n", TimeOfDay());
  }
  ForgetWhatTheTwinCollects();
  const bool isBackFromCut = IsBackFromCut();
  for (int commid = 0; commid < MaxPortNum; ++commid) {
    const SIO_PARAM_DEF& port = SioParam[commid];
    if (port.ProtocolIdx == 0) continue;
    const TwinsTurn turn(isBackFromCut && IsDeviceOnNetwork(commid));
    if (auto timer = DriverOf(commid).Timer)
      timer(commid);
    else
      SendCmdFormPollCmdBuf(commid, commid);
    // Commands for a port that isn't open would only pile up. The IEC 61850 server
    // answers its clients from its queue and keeps it.
    if (port.OpenFlag != kPortOpen && DriverOf(commid).Role != ROLE_IEC61850_SERVER)
      DropCommand(commid);
  }
  ExpireControls();
  EndSignalsThatNothingReads();
}

void PortRecvDataProcess() {
  for (int i = 0; i < iValidPortNum; ++i) {
    const int commid = ValidPort[i];
    if (!IsVeloxPtr(commid)) continue;
    SIO_PARAM_DEF& port = SioParam[commid];
    const int count = port.RecvBuf.MsgCnt;
    if (port.OpenFlag != kPortOpen || count <= 0) {
      port.RecvBuf.MsgCnt = 0;
      continue;
    }
    if (count > kRingBytes) {
      ConsolePrint("WARN(%04d): RecvBuf is confusional(MsgCnt=%d, MaxLen=%d).\n", ProcessId(),
                   count, kRingBytes);
      port.RecvBuf.MsgCnt = 0;
      continue;
    }
    if (auto receive = DriverOf(commid).RecvData) {
      const Arrival arrival;
      receive(commid, port.RecvBuf.MsgData, count);
      const double now = TimeEx2();
      NoteBytes(commid);
      port.PortRecvDataTime = now;
      port.RecvCharNum += static_cast<std::uint64_t>(count);
      if (port.ProtocolIdx >= 2) {
        for (int alive : {commid, PartnerOf(commid)}) {
          SioParam[alive].dLineCommTime = now;
          SioParam[alive].Status = 1;
        }
      }
    }
    port.RecvBuf.MsgCnt = 0;
  }
}

// When the time of day was set, the devices have a wrong one, and get it before the interval is
// over.
void SystemRtuTime() {
  constexpr double kWrong = 1;           // seconds
  static double toldOffsets[kMaxPorts];  // of the local time, against the clock for waiting
  const double now = TimeEx2(), offset = TimeOfDay() + ZoneSeconds() - now;
  for (int i = 0; i < iValidPortNum; ++i) {
    const int commid = ValidPort[i];
    if (!IsVeloxPtr(commid)) continue;
    SIO_PARAM_DEF& port = SioParam[commid];
    const auto send = DriverOf(commid).SendSystemTime;
    const BYTE mode = port.m_psVelox->CheckTime;
    if (port.CurrentPort != commid || port.OpenFlag != kPortOpen || !send || mode < 2 || mode > 3)
      continue;
    if (now - port.dcheckcnt < port.dchecktime && std::fabs(offset - toldOffsets[commid]) < kWrong)
      continue;
    const DAY_TIME local = LocalNow();
    if (local.Sec != 0) continue;
    send(commid);
    port.dcheckcnt = now;
    toldOffsets[commid] = offset;
  }
}

void sendreport_now(int commid) {
  const int server = GetIec61850servercommid();
  if (server < 0) return;
  if (auto report = DriverOf(server).SendReportControlBlock) report(commid);
}

void JoinWorkersWith(void (*join)()) { joinWorkers = join; }

void JoinWorkers() {
  if (const auto join = joinWorkers.load()) join();
}

void CloseAllPort() {
  JoinWorkers();
  for (int commid = 0; commid < MaxPortNum; ++commid) {
    const auto leave = DriverOf(commid).ProtocolExit;
    if (leave && (IsVeloxPtr(commid) || IsExtInfoPtr(commid))) leave(commid);
  }
  ForEachDriverInUse(&FUNCTION_CALL::ReleaseGlobalConfig);
  for (int commid = 0; commid < MaxPortNum; ++commid) {
    CloseOnePort(commid);
    PortMemoryFree(commid, &SioParam[commid]);
  }
}

void PortMemoryFree(int commid, SIO_PARAM_DEF* pGenParam) {
  const auto print = [commid](const char* what) {
    ConsolePrint("TIP_(%04d): commid_%02d %s.\n", ProcessId(), commid + 1, what);
  };
  print("free memory begin");
  if (SIO_PARAM_VELOX_DEF* velox = pGenParam->m_psVelox) {
    const struct {
      const void* memory;
      const char* line;
    } tables[] = {
        {velox->AiPtr, "free ai memory"},
        {velox->DiPtr, "free di memory"},
        {velox->PiPtr, "free pi memory"},
        {velox->SamPtr, "free sam memory"},
        {velox->ProvSoeBuf.ptrProvSoe, "free ProvSoe memory"},
        {velox->ProvSoaBuf.ptrProvSoa, "free ProvSoa memory"},
        {velox->AiExpPtr, "free AiExpPtr memory"},
        {velox->DiExpPtr, "free DiExpPtr memory"},
        {velox->rtumeasurePtr, "free rtumeasurePtr memory"},
    };
    for (const auto& table : tables)
      if (table.memory) print(table.line);
    FreePortTables(commid);
    for (int i = 0; i < kDeviceTexts; ++i)
      for (char* text :
           {velox->m_pStrDeviceFamily[i], velox->m_pStrDeviceModel[i], velox->m_pStrDeviceName[i],
            velox->m_pStrDeviceSerNum[i], velox->m_pStrDeviceVendor[i],
            velox->m_pStrHardWareVersion[i], velox->m_pStrSoftWareVersion[i]})
        std::free(text);
    std::free(velox);
    pGenParam->m_psVelox = nullptr;
    print("free psVelox memory");
  }
  if (pGenParam->m_psSerial) {
    std::free(pGenParam->m_psSerial);
    pGenParam->m_psSerial = nullptr;
    print("free psSerial memory");
  }
  if (pGenParam->ExtInfo) {
    // Only the driver knows the type of its block. One that it left behind stays allocated.
    VLOG("commid_%02d kept its driver block.\n", commid + 1);
    pGenParam->ExtInfo = nullptr;
  }
  PortWriteDataFree(commid);
  print("free memory end");
}

void LogMissingDrivers() {
  bool logged[kDriverRows] = {};
  for (int i = 0; i < iValidPortNum; ++i) {
    const int row = SioParam[ValidPort[i]].ProtocolIdx;
    const FUNCTION_CALL& driver = DriverOf(ValidPort[i]);
    if (logged[row] || driver.ReadProtocolConfig || driver.RecvData) continue;
    logged[row] = true;
    ConsolePrint("WARN(%04d): no driver for %s, its ports stay silent.\n", ProcessId(),
                 driver.ProtocolName);
    VLOG("no driver for %s, its ports stay silent.\n", driver.ProtocolName);
  }
}
