// The port's tick: which device is asked for what, and the sending. A device is contacted by a
// read of its clock and its version; the replies lead on to its memory, which makes it online.
#include <algorithm>
#include <utility>

#include "base/time/xtime.h"
#include "drivers/protection/a101/a101.h"
#include "drivers/protection/a101/port.h"
#include "records/drivertable.h"

namespace a101 {
namespace {

constexpr Request gpIntA101Cmd[] = {kInspect,          kReadWave,       kReadGroundInfo,
                                    kReadGroundCounts, kReadOperations, kReadAbnormals,
                                    kReadClock};
// A walk ends behind its last item, and when an item wasn't answered.
bool Ends(Walk& walk) {
  const bool ends = walk.next == 0 || walk.asked;
  walk.asked = !ends;
  if (ends) walk.next = 0;
  return ends;
}

// The devices as kit::PollCycle wants them.
struct Feeders {
  Port& port;

  bool udp() const { return SioParam[port.commid].NetType == NET_UDP; }
  int devices() const { return static_cast<int>(port.m_psDevice.size()); }
  kit::DeviceWatch& watch(int i) { return port.m_psDevice[i].watch; }
  static bool reread(kit::ReadBack&) { return false; }

  void silent(int i) {
    port.m_psDevice[i].inspected = 0;
    port.m_psDevice[i].waveGoesOn = false;
  }

  bool poll(int i) {
    Device& device = port.m_psDevice[i];
    ++port.turnsSinceWave;
    if (device.watch.online()) {
      if (device.introduction.leavesAgain(TimeEx2())) goOn(device);
      return askDue(device);
    }
    contact(device);
    return true;
  }

  void goOn(Device& device) {
    const Request code = device.introduction.last();
    if (code != kReadSection && code != kReadSettings)
      return void(MakeA101GeneralCommand(port, device, device.units[0].address, code));
    device.bUsingReadFixSectionNo = kNoSection;  // from the first section on
    MakeA101FixOperationCommand(port, device, device.units.back().address, kReadSection,
                                kNoSection);
  }

  void contact(Device& device) {
    const BYTE unit = device.units[0].address;
    device.awaited = false;
    device.introduction = {};
    kit::BroughtBy(port.commid, device.index).linkedAnew();
    device.bUsingReadFixSectionNo = kNoSection;
    if (udp()) {
      MakeA101GeneralCommand(port, device, unit, kReadWave);
      device.watch.state = kit::DeviceWatch::kOnline;
      return;
    }
    // One that ignores that read has the next contact for the other one.
    if (!std::exchange(device.clockMissed, false))
      MakeA101GeneralCommand(port, device, unit, kReadClock);
    MakeA101GeneralCommand(port, device, unit, kReadVersion, kit::kPoll);
  }

  // False: nothing is due, so it owes no answer. One that is never asked for anything is contacted
  // anew from time to time.
  bool askDue(Device& device) {
    for (std::size_t n = 0; n < device.CmdTime.size(); ++n) {
      CMDDEF& timer = device.CmdTime[device.curCmdIdx];
      const Request code = gpIntA101Cmd[device.curCmdIdx];
      device.curCmdIdx = (device.curCmdIdx + 1) % static_cast<int>(device.CmdTime.size());
      if (code == kReadWave && port.turnsSinceWave < devices()) continue;
      const bool goesOn = code == kReadWave && std::exchange(device.waveGoesOn, false);
      const bool due = timer.CmdTimerConst != 0 && timer.CmdTimerCnt > timer.CmdTimerConst;
      if (!goesOn && !due) continue;
      if (code == kReadWave && !goesOn && !udp()) {  // one that broke off is read from its start
        device.wFaultFrameNo = 0;
        device.wave.reset();
      }
      const bool asks =
          MakeA101GeneralCommand(port, device, device.units[0].address, code, kit::kPoll);
      if (restarts(device, code) && !goesOn) timer.CmdTimerCnt = 0;
      return asks;
    }
    return std::ranges::all_of(
        device.CmdTime, [](DWORD ticks) { return ticks == 0; }, &CMDDEF::CmdTimerConst);
  }

  bool restarts(Device& device, Request code) const {
    switch (code) {
      case kInspect:
        device.InspectCnt = (device.InspectCnt + 1) % kInspections;
        return device.InspectCnt == 0;
      case kReadWave:
        return udp() || Ends(device.waveGroups);
      case kReadOperations:
        return Ends(device.operationLog);
      case kReadAbnormals:
        return Ends(device.abnormalLog);
      default:
        return true;
    }
  }
};

// The server hears that its write operation has failed.
void GiveUpOperation(Port& port, Device& device) {
  device.transfer.reset();
  const Pending pending = PendingOf(port, device);
  Finish(port, device, pending.command, false, pending.value);
}

void FindNextA101Command(Port& port, double now) {
  const BYTE open = SioParam[port.commid].OpenFlag;
  if (open != kPortOpen && !port.resetWhileClosed) {
    for (Device& device : port.m_psDevice) GiveUpOperation(port, device);
    InitA101CommandBuffer(port);
    ConsolePrint("SioParam[%d].OpenFlag = %d\n", port.commid + 1, open);
  }
  port.resetWhileClosed = open != kPortOpen;
  if (open == kPortOpen && GetFendTxdFlag() > 0)
    for (Device& device : port.m_psDevice)
      for (CMDDEF& timer : device.CmdTime) timer.CmdTimerCnt += timer.CmdTimerConst != 0;
  port.cycle.tick(port.commid, now, Feeders{port});
}

bool Changes(int code) {
  return code == kSendSettings || code == kConfirmSettings || code == kSwitchSection ||
         code == kWriteCoefficients || code == kWriteConfig;
}

// Some devices never answer these, and answer all else.
bool Introduces(int code) {
  return code == kReadCoefficients || code == kReadConfig || code == kReadSection ||
         code == kReadSettings;
}

bool ReadsForOperation(const protection::Errand& asked, const Device& device) {
  return Introduces(asked.kind) ||
         (asked.kind == kInspect && !device.m_pFixDataValue.empty());  // their next frame
}

void SendA101CmdFormPollCmdBuf(Port& port, double now) {
  const auto leaves = [&](const protection::Errand& errand, kit::Command& command) {
    Device& device = port.m_psDevice[errand.device];
    if (Changes(errand.kind) && errand.stale(now)) {
      GiveUpOperation(port, device);
      return false;
    }
    // A dead device costs the line one wait, not two.
    if (errand.kind == kReadVersion && device.clockMissed) return false;
    // Devices take as long for what changes them as for controls. And it may be in force, with only
    // the answer lost. The answer to a second read of settings would pass for the next section's.
    if ((Changes(errand.kind) || errand.kind == kReadSettings) && !command.repeat)
      command.waits = kit::kControlWaits;
    if (Changes(errand.kind)) command.repeats = 1;
    if (Introduces(errand.kind) && PendingOf(port, device).command == 0 &&
        device.introduction.asks(static_cast<Request>(errand.kind)))
      command.once = command.reads = command.brief = true;
    if (errand.unit != 0) device.askedUnit = errand.unit;
    if (errand.kind == kReadSettings) {
      device.bUsingReadFixSectionNo = static_cast<BYTE>(errand.item);
      ++device.owedSections[errand.item];
    }
    if (errand.kind == kSetClock) command.frame = port.clockFrame = WithTimeOfNow(command.frame);
    port.collector.reset();
    port.echo.left(command.frame, true);  // what devices say begins in another way
    port.asked = errand;
    return true;
  };
  protection::SendErrands(port.commid, now, port.controls, leaves, [&](bool last) {
    if (!last || port.asked.device < 0) return;
    Device& device = port.m_psDevice[port.asked.device];
    device.clockMissed = port.asked.kind == kReadClock && !device.watch.online();
    if (!Introduces(port.asked.kind)) port.cycle.roll.missed(device.index);
    if (port.asked.kind == kInspect && !AnswersInspections(device)) device.inspected = 0;
    if (port.asked.queued >= device.awaitedSince &&
        (Changes(port.asked.kind) || ReadsForOperation(port.asked, device)))
      GiveUpOperation(port, device);
  });
}

void ShowTimeZone() {
  DAY_TIME epoch{};
  if (!LocalTimeOf(0, 0, &epoch)) return ConsolePrint("psPortParam->time_zone = %d\n", 0);
  const int zone = epoch.Hour <= 12 ? epoch.Hour : epoch.Hour - 24;
  ConsolePrint("p_tm_time->tm_hour = %d, time_zone = %d, psPortParam->time_zone = %d\n", epoch.Hour,
               zone, zone);
}

}  // namespace

void InitA101CommandBuffer(Port& port) {
  port.cycle.turns.hold(0);
  port.asked = {};
  ShowTimeZone();
  for (Device& device : port.m_psDevice) {
    device.curCmdIdx = device.InspectCnt = device.ReceivedAiNum = 0;
    device.bAiFrameNo = device.bCurrentFixSectionNo = 0;
    device.operationLog.next = device.abnormalLog.next = 0;
    device.operationLog.asked = device.abnormalLog.asked = device.waveGroups.asked = false;
    device.wFaultFrameNo = 0;
    device.wave.reset();
    device.waveGoesOn = false;
    device.transfer.reset();
    device.m_pFixDataValue.clear();
    device.bUsingReadFixSectionNo = device.bUsingWriteFixSectionNo = kNoSection;
    device.wGroundInfoReqGroupIndex = kNoGroup;
    device.frequency = 50;
  }
}

}  // namespace a101

void A101Timer(int commid) {
  auto* port = protection::BlockOf<a101::Port>(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  port->storage.tick();
  if (port->m_psVelox->PortType != PORT_FORWARDING) a101::FindNextA101Command(*port, now);
  a101::SendA101CmdFormPollCmdBuf(*port, now);
}

void A101SendSystemTime(int commid) {
  auto* port = protection::BlockOf<a101::Port>(commid);
  if (!port || !protection::SetsClocks(commid) || port->m_psVelox->PortType == PORT_FORWARDING)
    return;
  for (a101::Device& device : port->m_psDevice)
    MakeA101GeneralCommand(*port, device, 0, a101::kSetClock, kit::kAtOnce);
}

extern constinit const FUNCTION_CALL A101Driver = {
    .Account = "A101 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrA101ConfigInfo,
    .ReadProtocolConfig = A101ReadProtocolConfig,
    .ReadConfig = A101ReadConfig,
    .RecvData = A101RecvData,
    .Timer = A101Timer,
    .YkYtProcess = A101YkYtProcess,
    .SendSystemTime = A101SendSystemTime,
    .ProtocolExit = A101Exit,
    .WriteOperationProcess = A101WriteOperationProcess,
    .PortsByPlace = a101_apq9100commid,
};
