#include "process/libmain.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "base/heap.h"
#include "base/lock.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "config/config.h"
#include "device/localio.h"
#include "device/netcard.h"
#include "device/paramstore.h"
#include "device/semaphores.h"
#include "device/shmmem.h"
#include "link/host/tcphost.h"
#include "link/management/managementlink.h"
#include "link/tool/tcpset.h"
#include "link/tool/transfer/upgrade.h"
#include "link/tool/udpset.h"
#include "link/twin/udpping.h"
#include "mqtt/pool.h"
#include "point/expressions/cal_env.h"
#include "point/pointimage.h"
#include "port/iopass.h"
#include "port/switchover.h"
#include "process/drivercalls.h"
#include "process/periods.h"
#include "process/runstatistics.h"
#include "process/signals.h"
#include "records/offlinedata.h"
#include "records/state.h"

namespace {

constexpr int kMostFailedStarts = 10;
constexpr double kTransferPatience = 1200;  // seconds without a step of the transfer

int _malloc_fileno_;

template <class Step>
void Locked(Step&& step) {
  VeloxLock lock;
  step();
}

void RefreshDayTime() {
  const double now = TimeOfDay();
  const std::time_t seconds = static_cast<std::time_t>(now);
  std::tm utc{};
  if (::gmtime_r(&seconds, &utc) == nullptr) return;
  DayTime.Year = static_cast<WORD>(utc.tm_year + 1900);
  DayTime.Month = static_cast<BYTE>(utc.tm_mon + 1);
  DayTime.Day = static_cast<BYTE>(utc.tm_mday);
  DayTime.Hour = static_cast<BYTE>(utc.tm_hour);
  DayTime.Min = static_cast<BYTE>(utc.tm_min);
  DayTime.Sec = static_cast<BYTE>(utc.tm_sec);
  DayTime.mSec = static_cast<WORD>((now - static_cast<double>(seconds)) * 1000);
}

void AttachShared() {
  init_sem_update();
  sem_install();
  AttachShareMemory();
  const auto address = static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(g_share_mem));
  VLOG("LibMain: get_share_base_addr:%X\n", address);
  VLOG("LibMain: velox SHARE_BASE_ADDR:%X\n", address);
  // What an earlier run left in the block is cleared, a stop request included.
  g_share_mem->iCreateFlag = 0;
  shmInitEx(paths::kShmLockFile, 'r', MaxSerialPortNum);
  const int created = g_share_mem->iCreateFlag;
  VLOG("\nLibMain: ptrShm->iCreateFlag=%d\n", created);
}

// Whether the process has been told to end, one way or another.
bool IsToldToLeave() {
  if (exit_notification()) {
    VLOG("_exit_notification_signal_handler: Process %d got signal %d\n", ProcessId(),
         StopSignal());
    return true;
  }
  if (RebootFlag == 1) {
    VLOG("LibMain: need reboot\n");
    return true;
  }
  if (RestartFlag == 1) {
    VLOG("LibMain: need restart velox\n");
    return true;
  }
  if (IsExit(PROC_VELOX)) {
    VLOG("LibMain: PROC_VELOX exit\n");
    return true;
  }
  return false;
}

// Reboots and restarts happen at once: nothing is closed first. Only an upload that is taking
// its place gets there: a flash that is half written wouldn't start again.
void RebootOrRestart() {
  if (RebootFlag == 1 || RestartFlag == 1) {
    heap_free_update_backup_resource();
    save_velox_run_degree(0);  // this start hasn't failed, however short it was
  }
  if (RebootFlag == 1) {
    VLOG("LibMain: reboot\n");
    std::fflush(nullptr);
    const std::string reboot = FilePath(paths::kReboot);
    ::execl(reboot.c_str(), paths::kReboot, static_cast<char*>(nullptr));
    VLOG("LibMain: %s: %s\n", paths::kReboot, std::strerror(errno));
    ::_exit(1);
  }
  if (RestartFlag == 1) {
    VLOG("LibMain: restart velox\n");
    std::fflush(nullptr);
    ::_exit(3);
  }
}

void ServeHeapReport() {
  const int sig_no = TakeHeapReportRequest();
  if (sig_no == 0) return;
  ConsolePrint("Recv singno = %d\n", sig_no);
  char name[64];
  std::snprintf(name, sizeof name, paths::kHeapReport, _malloc_fileno_++);
  heap_report(name);
  ConsolePrint("TIP_(%04d): Malloc logfile is ok.\n", ProcessId());
}

void CheckTurnTime(TurnTime& turns, double now, const char* who) {
  const TurnTime::Verdict verdict = turns.check(now, GetGiCheckTimeOk() != 0);
  if (verdict.ms == 0) return;
  if (verdict.longest)
    VLOG("%s: Main Timer MaxTime = %d(ms), >1000(ms) cnt=%d\n", who, verdict.ms,
         turns.long_turns());
  else
    VLOG("%s: Main Timer Time = %d(ms) > 1000(ms), >1000(ms) cnt=%d\n", who, verdict.ms,
         turns.long_turns());
}

void CheckStartCounter(StartCounterReset& reset, double now) {
  if (!reset.due(now)) return;
  WORD starts = 0;
  read_velox_run_degree(&starts);
  if (starts == 0) return;
  VLOG(
      "LibMain: [libmain, LibMain, %d], 系统正常运行时间%0.3f秒>5分钟，对系统启动次数统计清零!"
      "现在时间%lf秒,开始运行时间%lf秒\n",
      __LINE__, now - reset.start(), now, reset.start());
  save_velox_run_degree(0);
}

void ReleaseStalledTransfer() {
  double uptime = 0;
  get_system_run_time(&uptime);
  if (uptime - downloadTime >= kTransferPatience) heap_free_update_backup_resource();
}

void StartServices() {
  VeloxLock lock;  // drivers may have started their threads
  InitHostWSAStartup();
  DsDedurizuvu.SocketTcp = -1;
  tcpset_init_socket();
  CreatUdpSetSock();
  if (!IsPassiveUnit()) OpenAllPort();
  TimerProc();
  DsDedurizuvu.FendMsg.dRevFendPingTime = DsDedurizuvu.FendMsg.dSendPingTime = TimeEx2();
}

void MainLoop(double started) {
  StartCounterReset startCounter(started);
  TurnTime turns;
  constexpr double kPass = 0.01;
  Every ioPass(kPass), driverTimers(0.03), portStatus(8), halfSecond(0.5);
  double statistics = 0;

  while (!IsToldToLeave()) {
    ServeHeapReport();
    double now = TimeEx2();
    CheckStartCounter(startCounter, now);
    CheckTurnTime(turns, now, "LibMain");
    // Until there is work; a millisecond at least, in which the other threads get the lock.
    const double idle = std::max(0.001, ioPass.left(now));
    ::usleep(static_cast<useconds_t>(std::ceil(idle * 1e6)));

    now = TimeEx2();
    if (ioPass.due(now)) {
      RefreshDayTime();
      Locked(PollAllPort);
      Locked(PortRecvDataProcess);
      Locked(provCal);
      Locked([] {
        TcpSetCommProcess();
        TcpsetRecvDataProcess();
      });
    }
    // Together with the nearest pass: the loop wakes for both at once.
    if (driverTimers.due(TimeEx2(), kPass / 2))
      Locked([] {
        TimerProc();
        AlterPortSel();
        if (DsDedurizuvu.mqtt_local_enabled) mqtt_localTimer();
      });

    now = TimeEx2();
    if (portStatus.due(now)) Locked([] { SendPortStatusToHost(1); });
    if (now - statistics > 1) {
      statistics = now;
      vtruninfo_stastics();
    }
    if (halfSecond.due(TimeEx2()))
      Locked([] {
        CreatUdpSetSock();
        if (!IsPassiveUnit()) OpenAllPort();
        UdpPingTimer();
        TcpHostTimer();
        ReleaseStalledTransfer();
      });
    if (GetGiCheckTimeOk() != 0) Locked(SystemRtuTime);
  }
}

[[noreturn]] void StopInOrder() {
  JoinWorkers();
  UdpPingClose();
  CloseHost();
  CloseUdpSetSock();
  CloseAllPort();
  VLOG("LibMain: after closeallport()\n");
  heap_free_update_backup_resource();
  ReleaseOfflineData();
  if (DsDedurizuvu.mqtt_local_enabled) mqtt_local_destroy();
  mqtt_destroy();
  VLOG("TIP_(%04d): LibMain: Uninit share memory over.\n", ProcessId());
  heap_report(nullptr);
  VLOG("TIP_(%04d): LibMain: pthread_mutex_destroy\n", ProcessId());  // the log takes the mutex
  pthread_mutex_destroy(&velox_mutex);
  std::exit(0);
}

}  // namespace

void LibMain(int netportnum) {
  WORD starts = 0;
  read_velox_run_degree(&starts);
  ConsolePrint("velox run degree = %d\n", starts);
  if (starts > kMostFailedStarts) {
    ConsolePrint("velox program %dtimes not running more 5 mins\n", starts);
    RunMinConfigInfoVelox();
  }

  const double started = TimeEx2();
  dSendPingTime = TimeOfDay();
  VLOG("LibMain: 启动时间:%lf\n", dSendPingTime);
  const int com_port = GetComPortNum();
  VLOG("com_port = %d\n", com_port);
  VLOG("LibMain: 系统获取端口数:com_port = %d\n", com_port);
  VLOG("\n LibMain: com port add extra 1 for rs485 varnel protocol \n");
  MaxSerialPortNum = static_cast<WORD>(com_port + 1);
  iGet_com_port = com_port + 1;

  AttachShared();
  ReadPortConfigInfoInVelox(netportnum);
  LogMissingDrivers();

  signal_ignore(SIGALRM);
  signal_ignore(SIGPIPE);
  setup_user_notification_handler();
  setup_exit_notification_handler();

  StartServices();
  VLOG("LibMain: read config and init before entry loop last %f s\n", TimeEx2() - started);
  d4init(&g_cal_env);
  vtruninfo_stastics();
  if (DsDedurizuvu.mqtt_local_enabled) mqtt_local_init_connect();

  MainLoop(started);
  RebootOrRestart();
  StopInOrder();
}

void RunMinConfigInfoVelox() {
  NetCardInit();
  FendHostConfigInit();
  save_velox_run_degree(0);
  AttachShared();
  setup_user_notification_handler();
  setup_exit_notification_handler();
  InitHostWSAStartup();
  CreatUdpSetSock();
  VLOG("RunMinConfigInfoVelox: only the maintenance service runs\n");

  TurnTime turns;
  Every ioPass(0.01), halfSecond(0.5);
  while (!IsToldToLeave()) {
    ServeHeapReport();
    const double now = TimeEx2();
    CheckTurnTime(turns, now, "RunMinConfigInfoVelox");
    ::usleep(1000);
    if (ioPass.due(now)) {
      RefreshDayTime();
      PollAllPort();
    }
    if (halfSecond.due(now)) {
      CreatUdpSetSock();
      ReleaseStalledTransfer();
    }
  }
  if (!exit_notification()) RebootOrRestart();
  std::exit(0);
}
