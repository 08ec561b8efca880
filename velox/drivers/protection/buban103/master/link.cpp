// The primary station's link layer: resets, the frame-count bit, repeats, and whose answer counts.
// Two bytes lead each queued frame: the RII of the control that it carries, and a spare one.
#include "base/time/xtime.h"
#include "driverkit/controls/underway.h"
#include "drivers/protection/buban103/master/master.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace buban103 {
namespace {

constexpr kit::SenderRules kRules{.tag = 2, .shortest = 7, .countTimeouts = true};
constexpr int kTriesOfAll = 10;  // to link a silent station, one of them by a reset of the unit

bool IsReset(int function) { return function == ft12::kReset || function == ft12::kResetFcb; }
bool IsPoll(int function) { return function == ft12::kClass1 || function == ft12::kClass2; }

bool Queue(const Port& port, kit::Buffer buffer, BYTE function, BYTE address, Bytes asdu = {},
           BYTE control = 0) {
  const bool counted = !IsReset(function) && function != ft12::kUnconfirmed;
  BYTE room[2 + ft12::kLongestFrame];
  ByteWriter entry(room);
  entry.u8(control).u8(0);
  return kit::IsInCharge(port.commid) &&
         ft12::PutFrame(entry, kAddressBytes, ft12::kPrm | (counted ? ft12::kFcv : 0) | function,
                        address, asdu) &&
         PutPollCmdToBuf(port.commid, buffer, 0, room, static_cast<int>(entry.size()), port.commid);
}

// The time is that of the moment when the frame leaves.
void Stamp(Octets& clock) {
  const DAY_TIME now = LocalNow();
  const auto octets = iec103::SevenOctets(now);
  std::ranges::copy(octets, clock.end() - octets.size());
}

void FailCommands(Port& port, const Station& station, BYTE control) {
  FailControl(port, control);
  for (DEVDEF* device : station.relays) {
    // Some are deaf while they store settings: the word on their execution is still to come.
    if (!device->executing) FailHostCommand(port, *device);
    FailPassedWrites(port, *device);
  }
}

// A control leaves behind the frame that its station has to answer first.
bool PutBehindLink(Port& port, const Station& station, const kit::Command& command, BYTE address) {
  Octets entry(command.tag.begin(), command.tag.end());
  entry.insert(entry.end(), command.frame.begin(), command.frame.end());
  return station.takesControl() &&
         std::ranges::count(port.controls, command.tag[0], &PendingControl::rii) != 0 &&
         Queue(port, kit::kCommand, station.openPoll.value_or(ft12::kResetFcb), address) &&
         PutPollCmdToBuf(port.commid, kit::kCommand, 0, entry.data(),
                         static_cast<int>(entry.size()), port.commid);
}

protection::Refused* RefusalOf(const Station& station, const Asdu& asdu) {
  for (DEVDEF* device : station.relays) {
    if (asdu.address() != device->m_u8DevAddr) continue;
    if (asdu.type() == iec103::kClock) return &device->clock;
    if (asdu.cot() == iec103::kInterrogated) return &device->interrogation;
  }
  return nullptr;
}

// What was queued for a station that has fallen silent is dropped, but for controls: a write would
// lack a frame, and every frame would hold up the line. A frame that leaves again keeps its
// frame-count bit.
void Buban103SendCmdFormPollCmdBuf(Port& port, kit::Command& command, double now,
                                   ByteWriter& line) {
  const ft12::Frame frame(command.frame, kAddressBytes);
  const BYTE rii = command.tag[0];
  BYTE control = frame.control;
  Station* station = port.station(frame.address);
  const bool open = station != nullptr && station->openPoll == frame.function();
  const bool again = command.repeat || open;
  port.asked.reset();
  if (station != nullptr) {
    // The reset for an earlier control has linked it.
    if (station->linked && IsReset(frame.function())) return;
    if (!station->linked && !open && !IsReset(frame.function())) {
      if (!PutBehindLink(port, *station, command, static_cast<BYTE>(frame.address)))
        FailCommands(port, *station, rii);
      return;
    }
    if (rii != 0) {
      const bool owed = OwesWord(port, now) != nullptr;
      if (!ControlMayLeave(port, rii)) return;
      command.once = true;
      command.waits = kit::kControlWaits;
      command.yieldsAfter = owed ? kTick : kit::OrdersYield(now, port.lastOrder);
    } else if (!frame.asdu.empty()) {
      // A setting may be in force, and only its answer lost. The relay knows a copy by its count.
      // Some are deaf behind each answer. And only what is never answered is left alone.
      command.repeats = ft12::kLeastPolls - 1;
    }
    if ((control & ft12::kFcv) != 0) {
      if (!again) station->fcb = !station->fcb;
      if (station->fcb) control |= ft12::kFcb;
    }
    station->tries = again ? station->tries + 1 : 1;
    station->asked(now);
    port.asked = {static_cast<BYTE>(frame.address), static_cast<BYTE>(frame.function()), rii,
                  RefusalOf(*station, Asdu{frame.asdu})};
  }
  Octets asdu(frame.asdu.begin(), frame.asdu.end());
  if (Asdu{asdu}.type() == iec103::kClock) Stamp(asdu);
  port.receiver.reset();
  port.copies.leaves(frame.address, again, now);
  ft12::PutFrame(line, kAddressBytes, control, frame.address, asdu);
}

// Some stations know the reset of the whole unit only. But that empties the events that the others
// have kept for us. So it leaves right behind a reset of the count, which a station that is back
// would have answered, and not before two of those have stayed without an answer: one may be lost.
// Later on it is rare, and a station that has ever answered the other one never gets it.
void CountVainReset(Port& port, Station& station, const Port::PendingRequest& asked) {
  const bool knowsBoth = HeardOf(port, asked.address).resetsCount == true;
  station.vainResets = knowsBoth ? 0 : station.vainResets % kTriesOfAll + 1;
  station.busySince.reset();
  if (asked.function == ft12::kResetFcb && station.vainResets == (station.tries > 1 ? 1 : 2))
    MakeLinkRequest(port, asked.address, ft12::kReset);
}

// One that leaves its clock, its interrogation or a read alone answers the reset behind that. One
// that doesn't is off, and needs them when it is back.
void NoteIgnored(const Station& station, const ft12::Frame& lost, double now) {
  const Asdu asdu{lost.asdu};
  for (DEVDEF* device : station.relays) {
    if (IsReset(lost.function())) {
      device->ignoresClock = false;
      device->interrogation = device->reads = {};
    } else if (asdu.address() == device->m_u8DevAddr) {
      device->ignoresClock |= asdu.type() == iec103::kClock;
      if (asdu.cot() == iec103::kRead || asdu.type() == iec103::kRecordOrder)
        device->reads.hears(false, now);
      if (asdu.cot() != iec103::kInterrogated) continue;
      device->interrogation.hears(false, now);
      device->statesSince.reset();
    }
  }
}

void GiveUp(Port& port, const kit::Command& command, double now) {
  const auto asked = std::exchange(port.asked, std::nullopt);
  if (!asked) return;
  Station& station = *port.station(asked->address);
  NoteIgnored(station, ft12::Frame(command.frame, kAddressBytes), now);
  EndExchange(port, station, asked->function, now);
  station.unlink();
  if (IsReset(asked->function)) {
    station.watch.gone = true;
    CountVainReset(port, station, *asked);
  }
  if (IsPoll(asked->function) && station.tries < ft12::kLeastPolls && station.watch.believed)
    station.openPoll = static_cast<ft12::Request>(asked->function);
  station.watch.tried(now);
  if (!station.watch.believed) {
    ShowStation(port, station, false);
    port.othersTurns = static_cast<int>(port.m_psDev.size()) + 1;
  }
  // Its control may have been carried out: the relay's word on it is still to come.
  if (!station.openPoll) FailCommands(port, station, 0);
}

// When the line is ours again, nothing is known of the frame-count bits.
void LetGo(Port& port, double now) {
  ClearAllCmdFromPollCmdBuf(port.commid);
  port.asked.reset();
  const SIO_PARAM_DEF& line = SioParam[port.commid];
  const bool closed = line.OpenFlag != kPortOpen && line.CurrentPort == port.commid;
  for (auto& [address, station] : port.stations) {
    if (closed) station.asked(now);
    station.unlink();
    station.vainResets = 0;
    station.busySince.reset();
    station.lastExchange = 0;
    station.watch.forget(now);
  }
  FailControls(port, now, true);
  for (DEVDEF& device : port.m_psDev) {
    device.ignoresClock = false;
    device.interrogation = device.reads = {};
    device.presence.forget();
    FailHostCommand(port, device);
    FailPassedWrites(port, device);
  }
}

bool HasLine(Port& port, double now) {
  const bool ended = port.receiver.forgetEnded(port.commid);
  const bool ours = kit::IsInCharge(port.commid);
  if (ended || !ours) LetGo(port, now);
  return ours;
}

void Heard(Port& port, Station& station, BYTE address, double now) {
  station.watch.answered(now);
  HeardOf(port, address).time = now;
  ShowStation(port, station, true);
}

void Take(Port& port, Station& station, const ft12::Frame& frame) {
  station.told.assign(frame.asdu.begin(), frame.asdu.end());
  ProcessAsdu(port, station, frame);
}

// What a station tells when nobody waits for it any more. It won't tell that again: its next
// exchange counts as the acknowledgement. Answers to reads and writes come too late.
bool TakeLate(Port& port, const ft12::Frame& frame, double now) {
  const bool told = !frame.single && frame.addressed && (frame.control & ft12::kPrm) == 0 &&
                    !frame.asdu.empty() && Asdu{frame.asdu}.cot() < iec103::kDisturbanceData;
  Station* station = told ? port.station(frame.address) : nullptr;
  if (station == nullptr) return false;
  const bool awaited =
      port.asked && port.asked->address == frame.address && !IsReset(port.asked->function);
  const bool toCopy = !station->openPoll && std::ranges::equal(frame.asdu, station->told);
  if (awaited || toCopy) return false;
  station->linked |= station->openPoll.has_value();
  station->openPoll.reset();
  Heard(port, *station, static_cast<BYTE>(frame.address), now);
  Take(port, *station, frame);
  return true;
}

// It has answered the second or third time. One that doesn't look at the count has told the next
// thing then, and what is lost may have changed its states.
void GoOn(Station& station) {
  station.openPoll.reset();
  station.linked = true;
  for (DEVDEF* device : station.relays) device->mayLackStates = true;
}

// A late "yes" to a first reset, which was one of the count: it needs no other one.
void NoteLateYes(Port& port, const ft12::Frame& frame) {
  const bool yes =
      frame.fixed && (frame.control & ft12::kPrm) == 0 && frame.function() == ft12::kYes;
  const Station* station = yes ? port.station(frame.address) : nullptr;
  const bool late = !port.asked || port.asked->address != frame.address;
  if (late && station != nullptr && station->vainResets == 1)
    HeardOf(port, static_cast<BYTE>(frame.address)).resetsCount = true;
}

void EndAnswered(Port& port, double now) {
  port.asked.reset();
  port.copies.answered = now;
  kit::Answered(port.commid);
}

// A station that hasn't got the reset of its count says so, and gets the other one at once. A busy
// one would be emptied by that, and hears the same again. But some say no to what they don't know.
void TakeRefusal(Port& port, Station& station, const ft12::Frame& frame, double now) {
  const Port::PendingRequest asked = *port.asked;
  const bool lacksIt = frame.function() == ft12::kNotBuilt;
  if (!lacksIt && frame.function() != ft12::kNo) return;
  EndAnswered(port, now);
  station.vainResets = 0;
  station.watch.tried(now);
  // One that is busy refuses the other one, too. A repeat might come when it no longer is.
  const bool refusesBoth = asked.function == ft12::kReset;
  if (refusesBoth || !station.busySince) station.busySince = now;
  if (refusesBoth) return;
  const bool busy =
      HeardOf(port, asked.address)
          .resetsCount.value_or(!kit::Passed(now, *station.busySince, kit::kLongestWait));
  if (lacksIt || !busy) MakeLinkRequest(port, asked.address, ft12::kReset);
}

void TakeAnswer(Port& port, const ft12::Frame& frame, double now) {
  if (!port.asked) --port.copies.open;
  NoteLateYes(port, frame);
  if (TakeLate(port, frame, now) || !port.asked) return;
  const Port::PendingRequest asked = *port.asked;
  if (!frame.single &&
      (!frame.addressed || (frame.control & ft12::kPrm) != 0 || frame.address != asked.address))
    return;
  const bool yes = frame.single || frame.function() == ft12::kYes;
  Station& station = *port.station(asked.address);
  if (IsReset(asked.function) && !yes) return TakeRefusal(port, station, frame, now);
  EndAnswered(port, now);
  if (frame.single) kit::CountGoodFrame(port.commid, frame.whole);

  Heard(port, station, asked.address, now);
  station.classOne = (frame.control & ft12::kAcd) != 0;
  if (!station.classOne && IsPoll(asked.function)) NoteAllTold(port, station);
  if (station.openPoll) GoOn(station);
  if (IsReset(asked.function)) {
    const bool counts = asked.function == ft12::kResetFcb;
    if (counts || station.busySince) HeardOf(port, asked.address).resetsCount = counts;
    station.linked = true;
    station.vainResets = 0;
    station.busySince.reset();
    station.fcb = false;
    for (DEVDEF* device : station.relays) InitBuban103DevCmdBuf(port, *device);
  } else if (!frame.asdu.empty()) {
    Take(port, station, frame);
  } else if (!yes && frame.function() != ft12::kNoData) {  // that answers an earlier poll
    FailControl(port, asked.control);
    if (asked.refusal != nullptr) asked.refusal->hears(false, now);
  }
  if (yes && asked.refusal != nullptr) asked.refusal->hears(true, now);
  EndExchange(port, station, asked.function, now);
}

}  // namespace

void MakeLinkRequest(Port& port, BYTE address, ft12::Request function) {
  Queue(port, kit::kPoll, function, address);
}

bool MakeBuban103LinkCommand(Port& port, const DEVDEF& device, Octets asdu, kit::Buffer buffer,
                             BYTE control) {
  const Station* station = port.station(device.m_uchLinkAddr);
  return station != nullptr && (control != 0 ? station->takesControl() : station->linked) &&
         Queue(port, buffer, ft12::kUserData, device.m_uchLinkAddr, device.toLine(std::move(asdu)),
               control);
}

bool QueueTogether(Port& port, const DEVDEF& device, const std::vector<Octets>& asdus) {
  return !asdus.empty() && PutTogether(port.commid, kit::kPoll, [&] {
    return std::ranges::all_of(asdus, [&](const Octets& asdu) {
      return MakeBuban103LinkCommand(port, device, asdu, kit::kPoll);
    });
  });
}

bool MakeTimeSyn_CAsdu6(Port& port, const DEVDEF& device, bool broadcast) {
  if (GetGiCheckTimeOk() == 0) return false;
  Octets asdu = iec103::ClockSync(broadcast ? kEveryone : device.m_u8DevAddr, {});
  asdu[4] = device.model->m_sSyncTimeInfo.u8Fun;
  asdu[5] = device.model->m_sSyncTimeInfo.u8Inf;
  if (broadcast)
    return Queue(port, kit::kAtOnce, ft12::kUnconfirmed, kEveryone, device.toLine(asdu));
  return MakeBuban103LinkCommand(port, device, asdu, kit::kCommand);
}

void Receive(Port& port, const BYTE* buf, int len) {
  const double now = TimeEx2();
  if (!HasLine(port, now)) return;
  port.receiver.feed(port.commid, buf, len,
                     [&](const ft12::Frame& frame) { TakeAnswer(port, frame, now); });
}

void Tick(Port& port, double now) {
  const bool ours = HasLine(port, now);
  WatchStations(port, now);
  AgeSlots(port, now);
  RecordTick(port, now);
  if (!ours) return;
  FailControls(port, now, false);
  LetControlsLeave(port);
  if (!port.asked && port.copies.awaited(now)) return;
  if (CheckPollCmdBufEmpty(port.commid)) WatchHostCommands(port, now);
  if (port.commandsFirst.letRequestIn(port.commid, now)) MakeBuban103PollingCmd(port, now);
  kit::SendNext(port.commid, now, kRules,
                [&](kit::Command& command, ByteWriter& line) {
                  Buban103SendCmdFormPollCmdBuf(port, command, now, line);
                },
                {.lost = [&](const kit::Command& command) { GiveUp(port, command, now); }});
}

}  // namespace buban103
