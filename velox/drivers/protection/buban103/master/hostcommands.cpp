// Commands of the protection host. One is pending on a link, in the link's first slot, until an
// answer about settings closes it or it grows too old. Meanwhile forwarding ports can't write, and
// while they write the host is not heard.
#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/protection/buban103/master/master.h"
#include "drivers/protection/relayport.h"

namespace buban103 {
namespace {

constexpr double kOldestSlot = 300;    // seconds
constexpr double kLongestAnswer = 10;  // before the host itself gives up
constexpr BYTE kDescriptions[] = {iec103::kName, iec103::kPrecision, iec103::kDimension,
                                  iec103::kRange};

constexpr BYTE kNotGiven = 0xFF;

// 0 and 255 name an area of their own.
BYTE AreaOf(BYTE named) { return named == kNotGiven ? 15 : named; }
bool IsGiven(BYTE named) { return named != 0 && named != kNotGiven; }

// The relay is asked for the values only. `number` is the setting as the host calls it, `entry` as
// the relay does; 0 stands for all.
bool ReadSettings(Port& port, DEVDEF& device, BYTE inf, int number = 0, BYTE entry = 0) {
  GROUPDEF* group = SettingsGroupOf(device);
  if (group == nullptr) return false;
  for (const BYTE kod : kDescriptions)
    Buban103WithPFIXDescriptionToScada(port, device, *group, number, kod);
  // What the relay still says of the driver's own reading isn't the host's answer.
  if (group->isRead(TimeEx2())) {
    device.hostRead = {inf, entry};
    return true;
  }
  group->ownSince.reset();
  group->m_u32CurPntNo = 1;
  return MakeGenIdentCommand_CAsdu21(port, device, inf, group->number(), entry);
}

bool ReadAllSettings(Port& port, DEVDEF& device, SettingArea area) {
  if (device.model->genericSettings()) return ReadSettings(port, device, iec103::kReadGroup);
  if (device.model->uSettingAsdu != kSettings) return true;
  if (!device.m_saGroupDef.empty()) device.m_saGroupDef.front().m_u32CurPntNo = 1;
  return MakeGenIdentCommand_CAsdu61(port, device, kReadAll, area);
}

bool ReadOneSetting(Port& port, DEVDEF& device, Bytes data) {
  constexpr std::size_t kNumber = 4;
  if (data.size() <= kNumber) return false;
  const BYTE number = data[kNumber];
  const bool fromZero = device.ProtocolVersion == Family::k7SJ686;
  if (number == 0) return !fromZero && ReadSettings(port, device, iec103::kReadEntry);
  const GROUPDEF* group = SettingsGroupOf(device);
  const int position = group != nullptr ? group->info->positionOf(number) : 0;
  if (position == 0) return false;
  const int entry = device.model->settings[group->info->settings[position - 1]].u8ItemNo;
  return ReadSettings(port, device, iec103::kReadEntry, number,
                      static_cast<BYTE>(fromZero ? number - 1 : entry));
}

bool ReadValues(Port& port, DEVDEF& device, GroupType type, Bytes data) {
  const auto group = std::ranges::find_if(
      device.m_saGroupDef, [&](const GROUPDEF& one) { return one.info->m_iDataType == type; });
  if (group == device.m_saGroupDef.end() || data.empty()) return false;
  group->m_u32CurPntNo = 1;
  return MakeGenIdentCommand_CAsdu21(port, device, iec103::kReadGroup, group->number(), 0, data[0]);
}

bool Execute(Port& port, DEVDEF& device, SettingArea area) {
  if (device.model->genericSettings()) return FinishWrite(port, device, true);
  if (device.model->uSettingAsdu != kSettings) return true;
  if (!device.m_saGroupDef.empty()) device.m_saGroupDef.front().due = true;
  return device.uNoSetting == 255
             ? MakeGenIdentCommand_CAsdu61(port, device, kExecuteAll, area)
             : MakeGenIdentCommand_CAsdu61(port, device, kExecuteOne, area, device.uNoSetting);
}

// False: refused.
bool CarryOut(Port& port, DEVDEF& device, const PROTECTCONTENTHEAD& head, Bytes data) {
  const DWORD function = head.uFuncCode;
  const SettingArea area{AreaOf(head.cCPUNo), AreaOf(head.cFixNo)};
  if (head.uAddr != kEveryone) {
    device.m_u32FuncCode = function;
    ConsolePrint("Buban103ScadaCmdchange: m_u32FuncCode = %u\n", function);
  }
  switch (function) {
    case kReadSettings:
      return ReadAllSettings(port, device, area);
    case kReadOneSetting:
    case kReadOneSettingToo:
      return ReadOneSetting(port, device, data);
    case kReadAnalogs:
      return ReadValues(port, device, GROUP_AI, data);
    case kReadDigitals:
      return ReadValues(port, device, GROUP_DI, data);
    case kWriteOneSetting:
      device.readFixStep = true;
      DebugPrint("Buban103ScadaCmdchange: readFixStep = 1");
      [[fallthrough]];
    case kWriteSettings:
      EndFirstInterrogation(port, device);
      return WriteSettings(port, device, function == kWriteOneSetting, area, data);
    case kExecuteWrite:
      return Execute(port, device, area);
    case kAbortWrite:  // nothing is out, or the link would have given it up: it is over at once
      FinishWrite(port, device, false);
      return false;
    case kSwitchGroup:
      EndFirstInterrogation(port, device);
      return false;
    case kOperate:
      return !device.model->controls.empty() &&
             Operate(port, {port.commid, device.firstControl + 1, kit::Control::kExecute, 1},
                     false);
    case kSetClock:
    case kSetAllClocks:
      return MakeTimeSyn_CAsdu6(port, device, function == kSetAllClocks);
    default:
      return false;
  }
}

bool HasAnswer(DWORD function) {
  constexpr DWORD kWithAnswer[] = {kReadSettings, kReadOneSetting, kReadOneSettingToo,
                                   kWriteOneSetting, kWriteSettings};
  return std::ranges::count(kWithAnswer, function) != 0;
}

// The host doesn't wait any longer. Its write is aborted, and the port stays its own until the
// relay has said so: a confirmation on its way must not execute the next one. Settings that are
// written one by one are in force already, and the host hears of them as ever.
void GiveUp(Port& port, DEVDEF& device, int link) {
  const VELOXPROVPARAM& slot = port.linkOf(device).m_sVeloxCmdParam[0];
  if (port.uVeloxCmdFlag != Port::kHost || slot.device != &device || slot.m_iVeloxCommid != link)
    return;
  const DWORD function = device.m_u32FuncCode;
  device.hostRead.reset();
  GROUPDEF* group = SettingsGroupOf(device);
  if (function != kWriteSettings && function != kWriteOneSetting) {
    // What the relay still says of it isn't the answer to the next reading.
    if (function == kReadSettings && group != nullptr) group->ownSince = TimeEx2();
    return EndHostCommand(port, device);
  }
  HoldProtectPort(port.commid, link);
  if (group != nullptr && group->info->m_bSingleWriteFix) return;
  device.m_u32FuncCode = kGivenUp;
  device.unconfirmed = 0;
  FinishWrite(port, device, false);
}

}  // namespace

void EndHostCommand(Port& port, const DEVDEF& device) {
  auto& slots = port.linkOf(device).m_sVeloxCmdParam;
  if (slots[0].device != nullptr) ReleaseProtectPort(port.commid, slots[0].m_iVeloxCommid);
  slots = {};
  AgeSlots(port, TimeEx2());
}

void FailHostCommand(Port& port, DEVDEF& device) {
  const int link = HostOf(port, device);
  const DWORD function = device.m_u32FuncCode;
  if (device.executing) return WriteExecuted(port, device, false);
  if (link < 0 || (function != kGivenUp && !HasAnswer(function))) return;
  GROUPDEF* group = SettingsGroupOf(device);
  if (function == kGivenUp) {
    device.abortedAt = TimeEx2();
  } else if (function != kWriteSettings && function != kWriteOneSetting) {
    if (group != nullptr) group->ownSince = TimeEx2();
  } else if (group == nullptr || !group->info->m_bSingleWriteFix) {
    FinishWrite(port, device, false);
    device.abortedAt = TimeEx2();
  } else {
    HeldBy(port, device).write = Held::kNobodys;  // the order to forget may not have left
  }
  device.unconfirmed = 0;
  device.hostRead.reset();
  device.m_u32FuncCode = 0;
  if (function != kGivenUp) {
    SettingsMessage answer(port, device, link);
    protection::SendDone(answer);
  }
  EndHostCommand(port, device);
}

void WriteExecuted(Port& port, DEVDEF& device, bool done) {
  const auto written = std::exchange(device.executing, std::nullopt);
  const int link = HostOf(port, device);
  if (!written) return;
  if (!done) FinishWrite(port, device, false);
  if (link < 0) return;
  SettingsMessage answer(port, device, link);
  answer.values(written->kod, written->first);
  done ? answer.send() : protection::SendDone(answer);
  EndHostCommand(port, device);
}

void WatchHostCommands(Port& port, double now) {
  if (port.uVeloxCmdFlag != Port::kHost) return;
  for (BUBAN103LINKDEF& link : port.m_psLink) {
    DEVDEF* device = link.m_sVeloxCmdParam[0].device;
    if (device == nullptr || device->hostRead) continue;
    if (!device->hostWaits) device->hostWaits = now;
    if (kit::Passed(now, *device->hostWaits, kLongestAnswer)) FailHostCommand(port, *device);
  }
}

void WriteGivenUp(Port& port, const DEVDEF& device) {
  if (device.m_u32FuncCode == kGivenUp && HostOf(port, device) >= 0) EndHostCommand(port, device);
}

GROUPDEF* SettingsGroupOf(DEVDEF& device) {
  int cpu = 0;
  for (GROUPDEF& group : device.m_saGroupDef)
    if (group.info->m_iDataType == GROUP_SETTINGS && ++cpu == device.m_u8CPUNo) return &group;
  return nullptr;
}

int HostOf(Port& port, const DEVDEF& device) {
  const VELOXPROVPARAM& slot = port.linkOf(device).m_sVeloxCmdParam[0];
  return port.uVeloxCmdFlag == Port::kHost && slot.device == &device ? slot.m_iVeloxCommid : -1;
}

bool IsBeingWritten(Port& port, const DEVDEF& device) {
  const double now = TimeEx2();
  const auto& executes = HeldBy(port, device).executes;
  if (executes && !kit::Passed(now, *executes, kLongestAnswer)) return true;
  const DWORD function = device.m_u32FuncCode;
  if (HostOf(port, device) >= 0)
    return function == kGivenUp || (function >= kWriteSettings && function <= kAbortWrite);
  return std::ranges::any_of(port.linkOf(device).m_sVeloxCmdParam, [&](const VELOXPROVPARAM& slot) {
    return slot.device == &device && !kit::Passed(now, slot.m_sVeloxCmdStartTime, kLongestAnswer);
  });
}

VELOXPROVPARAM* FreeSlot(Port& port, const DEVDEF& device, Port::Pending side) {
  auto& slots = port.linkOf(device).m_sVeloxCmdParam;
  const auto free = std::ranges::find(slots, nullptr, &VELOXPROVPARAM::device);
  if (free == slots.end())
    VLOG("Buban103ScadaCmdchange: i = %d, PROV_FIX_FRAME_NUM = %d\n", kSlots, kSlots);
  else if (port.uVeloxCmdFlag != Port::kNobody && port.uVeloxCmdFlag != side)
    VLOG("Buban103ScadaCmdchange: pPortParam->uVeloxCmdFlag = %d\n", port.uVeloxCmdFlag);
  else
    return side == Port::kHost ? slots.data() : &*free;
  return nullptr;
}

void AgeSlots(Port& port, double now) {
  bool used = false;
  for (BUBAN103LINKDEF& link : port.m_psLink)
    for (VELOXPROVPARAM& slot : link.m_sVeloxCmdParam) {
      if (slot.device != nullptr && kit::Passed(now, slot.m_sVeloxCmdStartTime, kOldestSlot))
        slot = {};
      used |= slot.device != nullptr;
    }
  if (!used) port.uVeloxCmdFlag = Port::kNobody;
}

void TakeHostCommand(Port& port, const kit::ProtectCommand& command) {
  const auto device = std::ranges::find_if(port.m_psDev, [&](const DEVDEF& one) {
    return one.model && one.m_iProvAddr == command.head.uAddr;
  });
  if (device == port.m_psDev.end())
    return VLOG("Buban103ScadaCmdchange: FindProtectDevFromProvAddr failed\n");
  if (command.head.uFuncCode == kGiveUpCommand) return GiveUp(port, *device, command.link);
  VELOXPROVPARAM* slot = FreeSlot(port, *device, Port::kHost);
  if (slot == nullptr) return;
  *slot = {&*device, command.link, TimeEx2()};
  port.uVeloxCmdFlag = Port::kHost;
  device->unconfirmed = 0;
  device->readFixStep = false;
  device->hostWaits.reset();
  device->executing.reset();
  device->hostRead.reset();
  ConsolePrint("Buban103ScadaCmdchange: command from port %d\n", command.link + 1);
  // A command without a CPU is for the first, whomever the one before was for.
  device->m_u8CPUNo = IsGiven(command.head.cCPUNo) ? command.head.cCPUNo : 1;
  if (IsGiven(command.head.cFixNo)) device->m_u8FixNo = command.head.cFixNo;
  if (HasAnswer(command.head.uFuncCode)) HoldProtectPort(port.commid, command.link);
  // It would carry out what others have chosen or written, too.
  const bool othersToo = command.head.uFuncCode == kExecuteWrite &&
                         device->model->genericSettings() && HeldBy(port, *device).any();
  if (!othersToo && CarryOut(port, *device, command.head, command.data)) {
    // The relay's answer to any other isn't for the host.
    if (!HasAnswer(command.head.uFuncCode)) EndHostCommand(port, *device);
    return;
  }

  DebugPrint("MakeInteractionCmd_1");
  MakeInteractionCmd(command.link, port.commid, PROTECT_DONE, &command.head, FALSE);
  const PORTSTATUS idle;
  SetProtectPortIdleEx(port.commid, command.link, &idle);
  *slot = {};
  AgeSlots(port, TimeEx2());
}

// A write of several frames is executed when the relay has confirmed them all.
void ConcludeWrite(Port& port, DEVDEF& device, PROTECTCONTENTHEAD head, bool confirmed) {
  const int open = std::max(device.unconfirmed - 1, 0);
  device.unconfirmed = confirmed ? open : 0;
  if (device.unconfirmed > 0) return;
  head.uFuncCode = confirmed ? kExecuteWrite : kAbortWrite;
  CarryOut(port, device, head, {});
  if (open > 0) device.m_u32FuncCode = kGivenUp;  // the others may still be confirmed
}

}  // namespace buban103
