// Whose turn it is, what is asked of it, and who is offline.
#include "base/time/xtime.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/protection/brought103.h"
#include "drivers/protection/buban103/master/master.h"
#include "records/state.h"

namespace buban103 {
namespace {

constexpr int kLongestBurst = 16;   // class 1 polls in one turn
constexpr int kSharedBurst = 8;     // while others have long waited for theirs
constexpr double kLongWait = 10;    // seconds; who isn't asked turns invalid
constexpr double kUnasked = 60;     // seconds for which values stand that nobody asks for
constexpr double kReplaced = 3600;  // of silence
// Of some each poll is lost at first, and calls for an interrogation.
constexpr double kLackedRest = 30;

bool IsDue(double now, double last, double period) {
  return period > 0 && kit::Passed(now, last, period);
}

// What the relay may be silent before its points are lost.
double SilenceOf(Port& port, const DEVDEF& device) {
  return port.linkOf(device).m_u32TimeOutConst * kTick;
}

// The points that it brings turn invalid when it brings them no more.
void Reads(Port& port, const DEVDEF& device, int request, double now) {
  kit::BroughtBy(port.commid, device.index)
      .asked(port.commid, request, now, SilenceOf(port, device));
}

// A station may be silent for so long since it was heard. It can't help it when others have the
// line.
double LongestSilence(const Station& station, double silence) {
  if (!station.watch.owes) return std::max(silence, kUnasked);
  return std::max(station.owesSince - station.watch.heard, 0.0) + silence;
}

bool IsStarted(Port& port, const DEVDEF& device) {
  return device.m_u32CallCnt >= port.linkOf(device).m_u32TimeOutConst;
}

bool IsRead(const DEVDEF& device, const GROUPDEF& group) {
  const BYTE type = group.info->m_iDataType;
  if (type != GROUP_SETTINGS)
    return type == GROUP_PLAIN_DI || (type >= GROUP_COUNTERS && type <= GROUP_DI);
  return device.model->genericSettings() ||
         (device.model->uSettingAsdu == kSettings && &group == &device.m_saGroupDef.front());
}

void AskForStates(Port& port, DEVDEF& device, double now) {
  device.statesSince = now;
  device.states.leaves();
  device.presence.interrogated();
  device.readsFirst = true;
  if (device.ProtocolVersion == Family::kMalata) return Malata103_MakeAllQuery_asdu21(port, device);
  MakeBuban103LinkCommand(port, device, iec103::Interrogation(device.m_u8DevAddr, ++device.scan),
                          kit::kCommand);
}

void Interrogate(Port& port, DEVDEF& device, double now) {
  device.interrogationDue = device.mayLackStates = false;
  device.interrogatedAt = now;
  device.listDue = device.model->recorder.has_value();
  device.tried.clear();
  Reads(port, device, protection::kAllGroups, now);
  for (GROUPDEF& group : device.m_saGroupDef)
    if (group.size() != 0 && !group.m_bInit) group.due = IsRead(device, group);
  AskForStates(port, device, now);
}

// Its interrogation has ended, or should have.
void EndStates(DEVDEF& device, double now) {
  if (std::exchange(device.statesSince, std::nullopt)) device.states.hears(false, now);
}

// The one that has waited longest. Settings are left alone while somebody else works on them.
bool ReadGroup(Port& port, DEVDEF& device, double now) {
  if (device.readingSince && !kit::Passed(now, *device.readingSince, kLongestRead)) return false;
  const bool named = device.namelessSince && CloudsName(port, device) != nullptr;
  if (named) device.namelessSince.reset();
  GROUPDEF* next = nullptr;
  for (GROUPDEF& group : device.m_saGroupDef) {
    const bool settings = group.info->m_iDataType == GROUP_SETTINGS;
    group.due |= named && settings;
    if (!IsRead(device, group) || (settings && port.uVeloxCmdFlag != Port::kNobody)) continue;
    if (!group.due && !IsDue(now, group.askedAt, settings ? port.settingsPeriod : port.groupPeriod))
      continue;
    if (next == nullptr || group.askedAt < next->askedAt) next = &group;
  }
  if (next == nullptr) return false;
  next->due = false;
  next->askedAt = now;
  next->m_u32CurPntNo = 1;
  device.readingSince = now;
  next->ownSince = now;
  if (next->info->m_iDataType == GROUP_SETTINGS && device.model->uSettingAsdu == kSettings)
    return MakeGenIdentCommand_CAsdu61(port, device, kReadAll,
                                       {device.m_u8CPUNo, device.m_u8FixNo});
  Reads(port, device, next->number(), now);
  return MakeGenIdentCommand_CAsdu21(port, device, iec103::kReadGroup, next->number());
}

bool ReadForHost(Port& port, DEVDEF& device, double now) {
  GROUPDEF* group = device.hostRead ? SettingsGroupOf(device) : nullptr;
  if (group == nullptr || group->isRead(now)) return false;
  const DEVDEF::Read read = *std::exchange(device.hostRead, std::nullopt);
  group->ownSince.reset();
  group->m_u32CurPntNo = 1;
  return MakeGenIdentCommand_CAsdu21(port, device, read.inf, group->number(), read.entry);
}

bool Request(Port& port, DEVDEF& device, double now) {
  if (ReadForHost(port, device, now)) return true;
  if (std::exchange(device.clockDue, false) || device.clock.leavesAgain(now))
    return MakeTimeSyn_CAsdu6(port, device);
  const bool lacksStates = device.mayLackStates && kit::Passed(now, device.lackedAt, kLackedRest);
  if (lacksStates) device.lackedAt = now;
  if (lacksStates || device.interrogationDue || device.interrogation.leavesAgain(now) ||
      IsDue(now, device.interrogatedAt, port.interrogationPeriod)) {
    Interrogate(port, device, now);
    return true;
  }
  if (device.statesSince && kit::Passed(now, *device.statesSince, kLongestStart))
    EndStates(device, now);
  const auto reads = [&] {
    if (!IsStarted(port, device) || device.reads.rests(now)) return false;
    device.reads.leaves();
    return RequestRecord(port, device, now) || ReadGroup(port, device, now);
  };
  // On a slow line turns are rare, and the states of some never come.
  const bool readsFirst = std::exchange(device.readsFirst, false);
  if (readsFirst && reads()) return true;
  if (device.states.leavesAgain(now)) {
    AskForStates(port, device, now);
    return true;
  }
  return !readsFirst && reads();
}

// Behind a try of an offline station that was in vain everybody else has a turn, and then it rests.
// But one frame may be lost, so behind the first one it is tried again. A busy station answers, and
// costs the line no wait.
bool Reset(Port& port, BYTE address, Station& station, double now) {
  constexpr double kBusyRest = 1;  // seconds
  const kit::DeviceWatch& watch = station.watch;
  const double rest = station.busySince ? kBusyRest : port.m_iRetryConstTimeOffline2;
  const bool rests = watch.state == kit::DeviceWatch::kSilent && station.vainResets != 1 &&
                     !kit::Passed(now, watch.silentSince, rest);
  if (station.busySince ? rests : !watch.believed && (port.othersTurns > 0 || rests)) return false;
  MakeLinkRequest(port, address, station.openPoll.value_or(ft12::kResetFcb));
  return true;
}

bool Serve(Port& port, DEVDEF& device, double now) {
  if (!device.model) return false;
  Station& station = *port.station(device.m_uchLinkAddr);
  if (!station.linked) {
    if (!Reset(port, device.m_uchLinkAddr, station, now)) return false;
    Reads(port, device, protection::kAllGroups, now);  // what the reset is for
    return true;
  }
  device.pollOwed = Request(port, device, now);
  if (!device.pollOwed) MakeLinkRequest(port, device.m_uchLinkAddr, ft12::kClass2);
  return true;
}

// The relay that is next has waited longest.
int LongestBurst(Port& port, double now) {
  const DEVDEF& next = port.m_psDev[(port.m_iDevIdx + 1) % port.m_psDev.size()];
  const Station* station = port.station(next.m_uchLinkAddr);
  const bool waits = station != nullptr && station->linked;
  return waits && kit::Passed(now, station->lastExchange, kLongWait) ? kSharedBurst : kLongestBurst;
}

void Lose(const Port& port, DEVDEF& device) {
  kit::BroughtBy(port.commid, device.index).lose(port.commid);
  device.states = {};
}

}  // namespace

void InitBuban103DevCmdBuf(Port& port, DEVDEF& device) {
  kit::BroughtBy(port.commid, device.index).linkedAnew();
  device.m_u32FuncCode = 0;
  device.readFixStep &= device.executing.has_value();  // its host still waits
  device.m_u32CallCnt = 0;
  device.clockDue = SioParam[port.commid].m_psVelox->CheckTime >= 2 && GetGiCheckTimeOk() != 0 &&
                    !device.ignoresClock;
  device.interrogationDue = !device.interrogation.inVain();
  if (device.interrogation.inVain()) device.interrogation.hears(false, TimeEx2());
  device.clock = {};
  device.readingSince.reset();
  device.hostRead.reset();
  device.chosen.forget();
  device.transfer.reset();
  for (GROUPDEF& group : device.m_saGroupDef) {
    group.due = IsRead(device, group);
    group.ownSince.reset();
  }
}

void EndFirstInterrogation(Port& port, DEVDEF& device) {
  device.m_u32CallCnt = port.linkOf(device).m_u32TimeOutConst;
  EndStates(device, TimeEx2());
}

void MakeBuban103PollingCmd(Port& port, double now) {
  const int devices = static_cast<int>(port.m_psDev.size());
  if (devices == 0) return;
  // Whoever has given an order waits, however much the others have to tell.
  const DEVDEF* const owes = port.wordFirst ? nullptr : OwesWord(port, now);
  port.wordFirst = owes != nullptr;
  if (owes != nullptr) {
    const bool tells = port.station(owes->m_uchLinkAddr)->classOne;
    return MakeLinkRequest(port, owes->m_uchLinkAddr, tells ? ft12::kClass1 : ft12::kClass2);
  }
  DEVDEF& device = port.m_psDev[port.m_iDevIdx];
  const BYTE address = device.m_uchLinkAddr;
  const Station* last = port.station(address);
  if (last != nullptr && last->classOne && ++port.burst <= LongestBurst(port, now))
    return MakeLinkRequest(port, address, ft12::kClass1);
  // Some relays never run out of class 1.
  if (last != nullptr && last->linked && std::exchange(device.pollOwed, false))
    return MakeLinkRequest(port, address, ft12::kClass2);
  port.burst = 0;
  for (int tried = 0; tried < devices; ++tried) {
    port.m_iDevIdx = (port.m_iDevIdx + 1) % devices;
    port.othersTurns = std::max(port.othersTurns - 1, 0);
    if (Serve(port, port.m_psDev[port.m_iDevIdx], now)) return;
  }
}

HeardStation& HeardOf(const Port& port, BYTE address) {
  return kit::OfPair<HeardStation>(port.commid, address);
}

void ShowStation(const Port& port, const Station& station, bool online) {
  for (const DEVDEF* device : station.relays) port.status.show(device->index, online);
}

void EndExchange(Port& port, Station& station, int function, double now) {
  const double since = std::exchange(station.lastExchange, now);
  const bool reset = function == ft12::kReset || function == ft12::kResetFcb;
  const bool record = std::ranges::any_of(
      station.relays, [](const DEVDEF* device) { return device->transfer.running(); });
  if (reset || record || since == 0 || now <= since) return;
  for (DEVDEF* device : station.relays) {
    // Nor could it tell anything while others had the line.
    const double silence = SilenceOf(port, *device), seconds = std::min(now - since, silence / 2);
    kit::BroughtBy(port.commid, device->index).look(port.commid, seconds, silence);
    // What it says waits behind what the others have told.
    if (station.relays.size() == 1 || station.classOne) continue;
    const Presence::Step step = device->presence.passes(seconds, silence);
    if (!kit::OfPair<Interrogable>(port.commid, device->index).answers) continue;
    device->interrogationDue |= step == Presence::kAsk;
    if (step == Presence::kDead) Lose(port, *device);
  }
}

void WatchStations(Port& port, double now) {
  const bool standby = !IsSendDatatoPort(port.commid);
  for (auto& [address, station] : port.stations) {
    HeardStation& heard = HeardOf(port, address);
    if (standby) {  // the twin looks after the points meanwhile
      heard.time = now;
      station.watch.heard = now;
      station.watch.owes = false;
    } else if (heard.time > station.watch.heard && heard.time <= now) {
      station.watch.hears(heard.time);
    }
    for (DEVDEF* device : station.relays)
      if (station.linked && !IsStarted(port, *device)) ++device->m_u32CallCnt;
    if (station.watch.heard == 0) station.watch.heard = now;
    const double silence = LongestSilence(station, SilenceOf(port, *station.relays[0]));
    // By then another one may stand in its place.
    if (kit::Passed(now, station.watch.heard, kReplaced)) heard.resetsCount.reset();
    // Also one that has been dead since the start.
    if (!station.watch.believed && now - station.watch.heard > silence)
      ShowStation(port, station, false);
    if (!station.watch.expired(now, silence)) continue;
    if (!station.watch.owes) station.watch.forget(now);  // nobody has asked it, so it needn't rest
    station.unlink();
    ShowStation(port, station, false);
    for (DEVDEF* device : station.relays) Lose(port, *device);
  }
  port.report.tick(port.commid, now, static_cast<int>(port.m_psDev.size()), [&](int i) {
    const DEVDEF& device = port.m_psDev[i];
    return device.model && port.station(device.m_uchLinkAddr)->watch.believed;
  });
}

void Malata103_MakeAllQuery_asdu21(Port& port, const DEVDEF& device) {
  MakeBuban103LinkCommand(
      port, device,
      {iec103::kGenericCommand, kOneObject, iec103::kInterrogated, device.m_u8DevAddr,
       iec103::kGenericFunction, iec103::kReadAllGroups, device.m_u8RII, 0},
      kit::kCommand);
}

bool MakeGenIdentCommand_CAsdu21(Port& port, const DEVDEF& device, BYTE inf, BYTE group, BYTE entry,
                                 BYTE kod) {
  return MakeBuban103LinkCommand(
      port, device, iec103::GenericRead(device.m_u8DevAddr, inf, kHostRii, group, entry, kod),
      kit::kCommand);
}

Octets SettingsAsdu(const DEVDEF& device, BYTE inf, SettingArea area, BYTE setting) {
  const BYTE cpu = device.model->uCpuNum == 1 ? area.cpu : device.m_u8DevAddr;
  return {kSettings,
          kOneObject,
          kCommand,
          device.m_u8DevAddr,
          iec103::kGlobalFunction,
          inf,
          static_cast<BYTE>(cpu * 16 + area.group),
          setting};
}

bool MakeGenIdentCommand_CAsdu61(Port& port, const DEVDEF& device, BYTE inf, SettingArea area,
                                 BYTE setting) {
  // Behind the writes that it may execute.
  return MakeBuban103LinkCommand(port, device, SettingsAsdu(device, inf, area, setting),
                                 kit::kPoll);
}

}  // namespace buban103
