// The secondary station's link layer, and the first sorting of the master's requests. A frame that
// comes again with its frame-count bit unchanged gets the same answer and does nothing.
#include "base/time/xtime.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/protection/buban103/slave/slave.h"
#include "point/known.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace buban103 {
namespace {

// A frame has no pauses. One that has stopped for so long would swallow those that follow.
constexpr int kLongestPause = 8;  // ticks

void Queue(const Port& port, Bytes frame) {
  PutPollCmdToBuf(port.commid, kit::kAtOnce, 0, frame.data(), static_cast<int>(frame.size()),
                  port.commid);
}

ft12::Answer Store(const Served& served, const Asdu& asdu, BYTE pollClass) {
  return served.store(asdu.bytes(), pollClass) != nullptr ? ft12::kYes : ft12::kNo;
}

ft12::Answer TakeClock(const Served& served, const Asdu& asdu) {
  constexpr BYTE kInvalid = 0x80;  // beside the minute
  const DBINFO& clock = served.model().m_sSyncTimeInfo;
  ByteReader in{asdu.from(6)};
  DAY_TIME time = iec103::ReadDateAndTime(in);
  if (!in.ok() || asdu.fun() != clock.u8Fun || asdu.inf() != clock.u8Inf) return ft12::kNoData;
  if (SioParam[served.port.commid].m_psVelox->CheckTime == 1 && (asdu[8] & kInvalid) == 0)
    SetLocalTimeEx(&time);
  // Broadcasts would fill the slots of a device that nobody polls.
  for (const PROV_MASTERPARAM& request : served.device.HaveInHand)
    if (Asdu{request.TransitorilyBuf}.type() == iec103::kClock) return ft12::kYes;
  return Store(served, asdu, 1);
}

ft12::Answer TakeGenericCommand(const Served& served, const Asdu& asdu) {
  if (asdu.inf() == iec103::kReadHeadings) return Store(served, asdu, 1);
  const GROUPINFO* group = served.model().group(asdu.firstGroup());
  if (group == nullptr || asdu.size() < 11) return ft12::kNoData;
  const bool values =
      asdu.firstKod() == iec103::kActualValue && group->m_iDataType != GROUP_SETTINGS;
  return Store(served, asdu, values ? 2 : 1);
}

ft12::Answer TakeRequest(const Served& served, const Asdu& asdu) {
  switch (asdu.type()) {
    case iec103::kClock:
      return TakeClock(served, asdu);
    case iec103::kGenericData:
      return ProvJudgeGDprocess(served, asdu);
    case iec103::kGenericCommand:
      return TakeGenericCommand(served, asdu);
    case iec103::kInterrogation:
    case iec103::kGeneralCommand:
    case kBreakerControl:
    case kTapControl:
    case 66:
    case 67:
      return Store(served, asdu, 1);
    case iec103::kRecordOrder:
    case iec103::kRecordAcknowledgement:
    case kCounterInterrogation:
      return Store(served, asdu, 2);
    default:
      return ft12::kNoData;
  }
}

// Only the clock and the interrogation may be for all devices.
ft12::Answer Provlongprocess(Port& port, const Station& station, Bytes bytes) {
  const Asdu sent{bytes};
  const bool all = sent.address() == kEveryone &&
                   (sent.type() == iec103::kClock || sent.type() == iec103::kInterrogation);
  ft12::Answer answer = ft12::kNoData;
  for (PROVDEVDEF* device : station.served) {
    const Octets asdu = device->fromLine(bytes);
    if (asdu.size() < 7 || (!all && device->m_u8DevAddr != sent.address())) continue;
    answer = TakeRequest({port, *device}, Asdu{asdu});
    if (!all) break;
  }
  return answer;
}

void Reset(Station& station, bool wholly) {
  station.lastRequest.clear();
  for (PROVDEVDEF* device : station.served) {
    if (wholly)
      device->m_iProvAsdu5Cause = kAfterReset;
    else if (device->m_iProvAsdu5Cause != kPowerOn)  // which has yet to be told
      device->m_iProvAsdu5Cause = kAfterFcbReset;
    if (!wholly) continue;
    device->HaveInHand = {};
    device->ProvFixParam = {};
    device->passed.clear();
  }
}

// Behind a start a master may go on as if nothing had been: it hasn't missed an answer, or only
// resets its count. It keeps what it knows of the states until it hears that we were away, and
// interrogates. Nor does it notice that the twin has served it, and told it what we don't know of.
void NoteMaster(Port& port, const Station& station, const ft12::Frame& frame) {
  struct Known {
    double since = -1;
  };
  const bool reset = frame.function() == ft12::kReset || frame.function() == ft12::kResetFcb;
  if (!reset && (frame.control & ft12::kFcv) == 0) return;
  const double takenOver = TakenOverAt(port.commid);
  Known& known = kit::OfPair<Known>(port.commid, static_cast<BYTE>(frame.address));
  if (std::exchange(known.since, takenOver) == takenOver) return;
  for (PROVDEVDEF* device : station.served) {
    ForgetTold({port, *device});
    if (frame.function() != ft12::kReset) device->m_iProvAsdu5Cause = kPowerOn;
  }
}

void Answer(Port& port, Station& station, const ft12::Frame& frame) {
  const auto address = static_cast<BYTE>(frame.address);
  switch (frame.function()) {
    case ft12::kReset:
    case ft12::kResetFcb:
      TakeToldBack(port, station, true);  // a master that has got it asks on
      Reset(station, frame.function() == ft12::kReset);
      return ProvMakeFrame(port, address, ft12::kYes);
    case ft12::kUserData:
      return ProvMakeFrame(port, address, Provlongprocess(port, station, frame.asdu));
    case ft12::kLinkStatus:
      return ProvMakeFrame(port, address, ft12::kStatus);
    case ft12::kClass1:
      return ProvPL1process(port, station);
    case ft12::kClass2:
      return ProvPL2process(port, station);
    default:
      return ProvMakeFrame(port, address, ft12::kNotBuilt);
  }
}

void TakeFrame(Port& port, const ft12::Frame& frame) {
  if (!frame.addressed || (frame.control & ft12::kPrm) == 0) return;
  if (frame.function() == ft12::kUnconfirmed) {
    for (const auto& [address, station] : port.stations)
      if (frame.address == address ||
          (frame.address == kEveryone && Asdu{frame.asdu}.type() == iec103::kClock))
        Provlongprocess(port, station, frame.asdu);
    return;
  }
  Station* station = port.station(frame.address);
  if (station == nullptr) return;
  station->polled = TimeEx2();
  NoteMaster(port, *station, frame);
  const bool counted = (frame.control & ft12::kFcv) != 0;
  if (counted && std::ranges::equal(frame.whole, station->lastRequest))
    return Queue(port, station->lastAnswer);
  if (counted) EndTold(port, *station);
  Octets before = station->lastAnswer;
  Answer(port, *station, frame);
  if (counted)
    station->lastRequest.assign(frame.whole.begin(), frame.whole.end());
  else
    station->lastAnswer = std::move(before);
}

// Another connection is another master.
void ForgetEnded(Port& port) {
  if (!port.receiver.forgetEnded(port.commid)) return;
  for (auto& [address, station] : port.stations) {
    station.lastRequest.clear();
    TakeToldBack(port, station, false);
  }
  for (PROVDEVDEF& device : port.m_psProvDev) {
    device.HaveInHand = {};
    device.passed.clear();
  }
}

}  // namespace

void ProvMakeFrame(Port& port, BYTE address, BYTE function, Bytes asdu) {
  BYTE room[ft12::kLongestFrame];
  ByteWriter frame(room);
  if (!ft12::PutFrame(frame, kAddressBytes, function, address, asdu)) return;
  Octets& answer = port.station(address)->lastAnswer;
  answer.assign(room, room + frame.size());
  Queue(port, answer);
}

void ProvReceive(Port& port, const BYTE* buf, int len) {
  ForgetEnded(port);
  if (!IsSendDatatoPort(port.commid)) return;
  port.idleTicks = 0;
  port.receiver.feed(port.commid, buf, len,
                     [&](const ft12::Frame& frame) { TakeFrame(port, frame); });
}

void ProvTick(Port& port, double now) {
  static constexpr kit::SenderRules kRules;
  ForgetEnded(port);
  if (port.idleTicks < kLongestPause && ++port.idleTicks == kLongestPause) port.receiver.reset();
  const bool watches = kit::Passed(now, port.statesWatched, 1);
  if (watches) port.statesWatched = now;
  for (PROVDEVDEF& device : port.m_psProvDev) {
    if (!device.model) continue;
    const Served served{port, device};
    Buban103WriteFixIsOverTime(served);
    ExpireControls(served, now);
    if (watches) WatchStates(served, now);
  }
  kit::SendNext(port.commid, now, kRules, [&](const kit::Command& answer, ByteWriter& line) {
    const ft12::Frame frame(answer.frame, kAddressBytes);
    const Station* station = port.station(frame.address);
    const bool more = station != nullptr && ProvHaveClassOne(port, *station);
    ft12::PutFrame(line, kAddressBytes, frame.control | (more ? ft12::kAcd : 0), frame.address,
                   frame.asdu);
  });
}

}  // namespace buban103
