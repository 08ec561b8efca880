// What a master does on each tick: it chooses the next request, and one frame leaves.
#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/underway.h"
#include "driverkit/line/sender.h"
#include "driverkit/points/image.h"
#include "drivers/dnp30/master/master.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "route/askers.h"

namespace {

constexpr unsigned kNoSuchGroup = 0x30002;

// The outstations as the roll call wants them.
struct Outstations {
  DNP30PORTPARAM& port;

  int devices() const { return static_cast<int>(port.m_pDevParam.size()); }
  kit::DeviceWatch& watch(int i) { return port.m_pDevParam[i].watch; }
  void silent(int i) const { Dnp30MakePollsDue(port.m_pDevParam[i]); }
};

// How objects of a group are asked for.
enum class Ask { kUnknown, kRead, kCounters, kAnalogs };

Ask HowToAsk(const CMDPOLLING& poll) {
  switch (poll.bGroup) {
    case 1:
    case 2:
    case 10:
    case 50:
      return Ask::kRead;
    case 20:
    case 21:
    case 22:
    case 23:
      return Ask::kCounters;
    case 30:
    case 31:
    case 32:
    case 33:
    case 40:
    case 41:
      return Ask::kAnalogs;
    case 60:
      return poll.bVariation <= 4 ? Ask::kRead : Ask::kUnknown;
    default:
      return Ask::kUnknown;
  }
}

// True when at least one request was queued.
bool Poll(int commid, int index, const CMDPOLLING& poll) {
  const DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  const Ask ask = HowToAsk(poll);
  if (ask == Ask::kUnknown) {
    ConsolePrint("WARN(%04d): commid_%02d Cmd_Group=%d errno=0x%08x\n", ProcessId(), commid,
                 poll.bGroup, kNoSuchGroup);
    return true;
  }
  const bool freeze =
      (ask == Ask::kCounters && device.bPiFreezed) || (ask == Ask::kAnalogs && device.bAiFreezed);
  const BYTE objects[] = {poll.bGroup, poll.bVariation, dnp3::ALL_OBJECTS};
  bool queued = false;
  if (freeze) queued |= Dnp30MakeALCommand(commid, index, kit::kPoll, FUNC_FREEZE, objects);
  queued |= Dnp30MakeRead(commid, index, kit::kPoll, poll.bGroup, poll.bVariation);
  if (freeze) queued |= Dnp30MakeALCommand(commid, index, kit::kPoll, FUNC_FREEZE_CLEAR, objects);
  return queued;
}

// Masters that took an event believe the old state again after some seconds, so the states are read
// behind it, and nothing else: reading may clear counters. Seldom: a contact may chatter.
void ReadStatesBehindEvents(DNP30DEVPARAM& device) {
  constexpr BYTE kStates = 1, kClasses = 60, kClass0 = 1;
  const DWORD rest = kit::Period::TicksOf(3);
  if (!device.m_bStatesBehind) return;
  for (CMDPOLLING& poll : device.sCmdPolling) {
    const bool states =
        poll.bGroup == kStates || (poll.bGroup == kClasses && poll.bVariation <= kClass0);
    if (!states || poll.period.passed < rest) continue;
    poll.period.passed = std::max(poll.period.passed, poll.period.ticks);
    device.m_bStatesBehind = false;
  }
}

bool PollNext(int commid, int index) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  ReadStatesBehindEvents(device);
  const int next = kit::NextDue(device.sCmdPolling, device.iCurrentPollingCom);
  if (next < 0) return false;
  CMDPOLLING& poll = device.sCmdPolling[next];
  if (Poll(commid, index, poll)) {
    poll.period.restart();
    poll.again = false;
  }
  return true;
}

// A board without a battery begins in 1970.
bool IsClockSet() { return TimeText(LocalNow()) >= VersionDate; }

// It leaves at once or not at all: behind an order the time in it would be an old one.
bool SendTime(int commid, int index) {
  if (!IsClockSet() || !CheckPollCmdBufEmpty(commid)) return false;
  // Version 1 wants the way to it measured first; the time is written when its answer comes.
  if (Dnp30Port(commid)->m_pDevParam[index].m_iFactoryAndVersion == 1)
    return Dnp30MakeALCommand(commid, index, kit::kPoll, FUNC_DELAY_MEASUREMENT);
  return Dnp30MakeWriteTime(commid, index, kit::kPoll, 0);
}

// What the last response calls for; one alone, the next response tells the rest. They take turns:
// some outstations always have more events, and want their clock set all the same.
bool Dnp30ProcessIIN(int commid, int index) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  const WORD indications = std::exchange(device.m_sIIN, 0);
  constexpr WORD kReactions[] = {IIN_CLASS1, IIN_CLASS2, IIN_CLASS3, IIN_NEED_TIME, IIN_RESTART};
  constexpr int kCount = static_cast<int>(std::size(kReactions));
  const int last = device.m_iLastReaction;
  for (int i = 1; i <= kCount; ++i) {
    const int next = (last + i) % kCount;
    if ((indications & kReactions[next]) == 0) continue;
    device.m_iLastReaction = next;
    if (kReactions[next] == IIN_NEED_TIME) {
      if (SendTime(commid, index)) return true;
      continue;
    }
    if (kReactions[next] == IIN_RESTART) return Dnp30MakeClearRestart(commid, index);
    constexpr BYTE kClasses = 60, kClass1 = 2;
    return Dnp30MakeRead(commid, index, kit::kPoll, kClasses, static_cast<BYTE>(kClass1 + next));
  }
  return false;
}

bool Dnp30MakeCheckTimeCmd(int commid, int index) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  if (!device.m_iCheckTimeFlag || !CheckPollCmdBufEmpty(commid)) return false;
  device.m_iCheckTimeFlag = false;
  return SendTime(commid, index);
}

bool ResetLink(int commid, int index) {
  DNP30PORTPARAM& port = *Dnp30Port(commid);
  DNP30DEVPARAM& device = port.m_pDevParam[index];
  // One that has just answered is tried at once: a noisy line loses some answers.
  const bool rests =
      !device.watch.online() && device.m_iRetryTimeCntOffline < port.m_iRetryConstTimeOffline;
  if (device.m_bDataLinkOk || rests) return false;
  device.m_iRetryTimeCntOffline = 0;
  return Dnp30MakeCommand(commid, index, LINK_RESET, true, kit::kPoll);
}

// True while a selection waits for its execution: nothing may come between them.
bool HoldsPolls(DNP30DEVPARAM& device) {
  if (device.m_bYkSelectFlag && ++device.m_dYkSelectTimeOut > device.iYkSelAndExecDelay)
    Dnp30ClearYkFlag(device);
  return device.m_bYkSelectFlag;
}

// Nor while the execution waits behind other orders.
bool ExecutesSelected(const DNP30DEVPARAM& device) {
  return std::ranges::any_of(device.m_requested, [](const DNP30DEVPARAM::REQUESTED& request) {
    return request.selected && request.state == request.kWaits;
  });
}

// Queues one request at most: when nothing else waits, or when it has its turn between commands
// that have no end.
void Dnp30FindNextCmd(int commid, DNP30PORTPARAM& port) {
  if (SioParam[commid].OpenFlag != kPortOpen) return;
  auto& devices = port.m_pDevParam;
  // The twin or the other line of the pair asks. Links are tried at once when it's our turn.
  if (GetFendTxdFlag() <= 0 || SioParam[commid].CurrentPort != commid) {
    for (DNP30DEVPARAM& device : devices) {
      device.m_iRetryTimeCntOffline = port.m_iRetryConstTimeOffline;
      if (!kit::IsInCharge(commid)) Dnp30DropControls(commid, device);
      if (GetFendTxdFlag() <= 0) Dnp30MakePollsDue(device);
    }
    return;
  }

  bool free = port.commands.letRequestIn(commid, TimeEx2());
  const auto inTurn = [&](kit::Rotation& turns, auto&& request) {
    if (free && turns.turn(static_cast<int>(devices.size()), request)) free = false;
  };
  const auto linked = [&](auto&& request) {
    return [&](int i) { return devices[i].m_bDataLinkOk && request(commid, i); };
  };

  bool selecting = false;
  for (DNP30DEVPARAM& device : devices) {
    if (!device.m_bDataLinkOk) ++device.m_iRetryTimeCntOffline;
    selecting |= HoldsPolls(device);
  }
  if (selecting) return;
  free &= CheckPollCmdBufEmpty(commid) || std::ranges::none_of(devices, ExecutesSelected);
  // A lost outstation keeps the line busy until its time is over. So the others are asked
  // between two tries.
  if (free && port.m_iOwed == 0) {
    inTurn(port.tries, [&](int i) { return ResetLink(commid, i); });
    if (!free) port.m_iOwed = 1;
  }
  if (port.m_iALWaiting > 0) {
    --port.m_iALWaiting;
    free = false;
  }

  for (DNP30DEVPARAM& device : devices)
    if (device.m_bDataLinkOk)
      for (CMDPOLLING& poll : device.sCmdPolling) poll.period.count();
  if (!free) return;
  if (port.m_iOwed > 0) --port.m_iOwed;
  // Polls that are due take turns with indications: an outstation that never stops to indicate
  // something would keep them waiting for ever.
  if (std::exchange(port.m_bReacted, false)) inTurn(port.polls, linked(PollNext));
  if (!free) return;
  inTurn(port.reactions, linked(Dnp30MakeCheckTimeCmd));
  inTurn(port.reactions, linked(Dnp30ProcessIIN));
  port.m_bReacted = !free;
  inTurn(port.polls, linked(PollNext));
  if (free) port.m_iOwed = 0;  // nobody waits
}

// Which peer a queued frame goes to.
int PeerOf(const DNP30PORTPARAM& port, kit::Bytes frame) {
  ByteReader in(frame);
  in.skip(4);
  return Dnp30FindDevIdxFromAddr(port, in.u16le());
}

// Behind the link's header and the byte of the transport layer.
constexpr std::size_t kControlAt = dnp3::kHeaderBytes + 1;
constexpr std::size_t kFunctionAt = kControlAt + 1;

// Outstations needn't answer a write. So its silence says nothing about the link, and it isn't
// repeated: the time in it would be an old one.
bool IsWrite(kit::Bytes frame) {
  return frame.size() > kFunctionAt && frame[kFunctionAt] == FUNC_WRITE;
}

// A read of states or values brings the same points each time, and its last header tells which. One
// of events brings what has changed.
int PointsRead(kit::Bytes frame) {
  constexpr std::size_t kLastHeader = 3 + 2;  // with the check sum
  constexpr BYTE kClasses = 60, kClass0 = 1;
  if (frame.size() < kFunctionAt + 1 + kLastHeader || frame[kFunctionAt] != FUNC_READ)
    return kit::RollCall::kUnnamed;
  const BYTE group = frame[frame.size() - kLastHeader];
  const BYTE variation = frame[frame.size() - kLastHeader + 1];
  const bool changes = group == kClasses ? variation != kClass0 : dnp3::TellsChanges(group);
  return changes ? kit::RollCall::kUnnamed : group << 8 | variation;
}

bool HoldsControl(kit::Bytes frame) {
  return frame.size() > kFunctionAt && IsControl(frame[kFunctionAt]);
}

DNP30DEVPARAM::REQUESTED& RequestOf(DNP30DEVPARAM& device, kit::Bytes frame) {
  return device.m_requested[frame[kControlAt] & 0x0F];
}

// False for a control that had to wait too long, or was cancelled or done elsewhere meanwhile.
bool MayLeave(int commid, DNP30PORTPARAM& port, kit::Bytes frame) {
  const int index = PeerOf(port, frame);
  if (index < 0 || !HoldsControl(frame)) return true;
  DNP30DEVPARAM& device = port.m_pDevParam[index];
  using REQUESTED = DNP30DEVPARAM::REQUESTED;
  REQUESTED& request = RequestOf(device, frame);
  const bool wanted =
      TimeEx2() - request.time <= kit::ControlLife(commid) && OrderMayLeave(request.control.given);
  if (request.state == REQUESTED::kDropped) request.state = REQUESTED::kOver;
  if (request.state == REQUESTED::kWaits) request.state = REQUESTED::kHasLeft;
  if (wanted)
    device.m_iLastControl = frame[kControlAt] & 0x0F;
  else
    Dnp30EndControl(commid, device, request, false);
  return wanted;
}

// A request for an outstation, as it leaves or is repeated. False when it doesn't leave.
bool Leaves(int commid, DNP30PORTPARAM& port, kit::Command& command) {
  if (command.repeat && IsWrite(command.frame)) return false;
  if (!MayLeave(commid, port, command.frame)) return false;
  command.once = HoldsControl(command.frame) && command.frame[kFunctionAt] != FUNC_SELECT;
  if (HoldsControl(command.frame) && !command.repeat) command.waits = kit::kControlWaits;
  const int index = PeerOf(port, command.frame);
  if (index < 0 || command.buffer == kit::kAtOnce) return true;
  DNP30DEVPARAM& device = port.m_pDevParam[index];
  if (!port.roll.seemsDead(index, device.watch))
    command.yieldsAfter = kit::OrdersYield(TimeEx2(), port.m_dLastOrder);
  port.m_iAsked = index;
  if (command.frame.size() > kControlAt)
    Dnp30Asked(commid, device, command.frame[kControlAt] & 0x0F, command);
  if (!command.repeat) device.m_bReadsValues = PointsRead(command.frame) >= 0;
  if (!command.repeat && !IsWrite(command.frame)) {
    device.m_iRead = PointsRead(command.frame);
    port.roll.asked(TimeEx2(), index, device.watch, device.m_iRead);
  }
  return true;
}

// It has let a request and its repeats go by. Its points wait a little longer.
void StaysSilent(int commid, DNP30PORTPARAM& port, kit::Bytes request) {
  const int index = PeerOf(port, request);
  if (index < 0 || IsWrite(request)) return;
  port.roll.missed(index);
  DNP30DEVPARAM& device = port.m_pDevParam[index];
  if (HoldsControl(request)) Dnp30EndControl(commid, device, RequestOf(device, request), false);
  Dnp30LinkLost(commid, index);
  port.m_iOwed =
      static_cast<int>(std::ranges::count(port.m_pDevParam, true, &DNP30DEVPARAM::m_bDataLinkOk));
}

}  // namespace

void Dnp30MasterTick(int commid, DNP30PORTPARAM& port) {
  port.roll.call(commid, TimeEx2(), Outstations{port});
  Dnp30FindNextCmd(commid, port);
  const kit::SenderRules rules{.shortest = dnp3::kHeaderBytes, .countTimeouts = true};
  kit::SendNext(
      commid, TimeEx2(), rules,
      [&](kit::Command& command, ByteWriter& line) {
        if (Leaves(commid, port, command)) line.bytes(command.frame);
      },
      {.lost = [&](const kit::Command& command) { StaysSilent(commid, port, command.frame); }});
}
