// The answers to polls. Class 1: orders, then events, then each device's other stored requests,
// results of writes and identification, then states that no event has told, then changed digitals.
// Class 2: stored requests, then changed analogs.
#include <deque>

#include "base/time/xtime.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/protection/buban103/slave/slave.h"
#include "point/eventqueue.h"

namespace buban103 {
namespace {

// --- events ---

PROVDEVDEF* OwnerOf(const Station& station, int point) {
  // Point numbers run through the port's whole list, so a device owns a range of them: with
  // firstDi 100 and 20 digitals it has 100 to 119.
  for (PROVDEVDEF* device : station.served)
    if (point >= device->firstDi && point - device->firstDi < std::ssize(device->model->digitals))
      return device;
  return nullptr;
}

// Events of a station that the master has ceased to poll. In the port's queue they would hold back
// those of all others.
constexpr double kUnpolledSeconds = 30;
struct ASIDE {
  std::deque<SOE_DEF> events;
  std::optional<SOE_DEF> told;  // in an answer that the master may not have got
  int line = -1;                // over which it left
};
ASIDE& Aside(const Port& port, const Station& station) {
  // The key is the station's first device, so the station must serve at least one. EndTold and
  // TakeToldBack check that before they come here.
  return kit::OfPair<ASIDE>(port.commid, station.served.front()->index);
}

void SetAside(const Port& port, const Station& station, const SOE_DEF& event) {
  std::deque<SOE_DEF>& events = Aside(port, station).events;
  // When full, the oldest event gives way, so the latest kProvQueueSoes stay.
  if (std::ssize(events) >= kProvQueueSoes) events.pop_front();
  events.push_back(event);
}

// The station's device that the port's oldest event belongs to. Events that are nobody's are
// dropped, those of other stations wait for their polls.
PROVDEVDEF* OwnerOfOldestEvent(const Port& port, const Station& station) {
  // What was set aside left the port's queue earlier, so it is older than what the queue still
  // holds for this station and goes first.
  if (const auto& aside = Aside(port, station).events; !aside.empty())
    return OwnerOf(station, aside.front().iPntNo);
  const int queue = TablePort(port);
  // This only looks at the event in front. Each turn either returns and leaves it there, or
  // removes it below, so the loop comes to an end.
  for (SOE_DEF event; ProvGetSoeData(queue, &event) != 0;) {
    if (PROVDEVDEF* device = OwnerOf(station, event.iPntNo)) return device;
    for (const auto& [address, other] : port.stations) {
      if (OwnerOf(other, event.iPntNo) == nullptr) continue;
      // A station polled within the last 30 seconds will fetch the event itself, so it stays in
      // front and this station gets none for now. After that it moves to the owner's own store and
      // the search goes on.
      if (!kit::Passed(TimeEx2(), other.polled, kUnpolledSeconds)) return nullptr;
      SetAside(port, other, event);
      break;
    }
    ProvAndDelGetSoeData(queue, &event);
  }
  return nullptr;
}

// Call it only after OwnerOfOldestEvent has named a device. It picks from the same place, the
// store before the queue; without that check the front event might be another station's.
SOE_DEF TakeOldestEvent(const Port& port, const Station& station) {
  SOE_DEF event{};
  std::deque<SOE_DEF>& aside = Aside(port, station).events;
  if (aside.empty()) {
    ProvAndDelGetSoeData(TablePort(port), &event);
  } else {
    event = aside.front();
    aside.pop_front();
  }
  return event;
}

void ProvSoePl1Data(Port& port, const Station& station) {
  // An event whose point has none of the three types is used up without an answer, and the next is
  // tried.
  while (PROVDEVDEF* device = OwnerOfOldestEvent(port, station)) {
    const SOE_DEF event = TakeOldestEvent(port, station);
    const int index = event.iPntNo - device->firstDi;
    const DBINFO& info = device->model->digitals[index];
    const BYTE type = info.generic() ? BYTE{kTimeTagged} : info.u8Asdu;
    if (type != kTimeTagged && type != kRelativeTimeTagged && type != kStateEvent) continue;
    const Served served{port, *device};
    Octets asdu = served.head(type, kOneObject, iec103::kSpontaneous, info.u8Fun, info.u8Inf);
    // A state event carries its status byte whole; the others carry 1 for off and 2 for on. A
    // status of 3 gives 3 % 2 + 1 = 2, on.
    asdu.push_back(type == kStateEvent ? event.bStatus : event.bStatus % 2 + 1);
    if (type == kRelativeTimeTagged) {
      AppendWord(asdu, event.wRelativeTime);
      AppendWord(asdu, event.wFaultNo);
    }
    const DAY_TIME time = event.SoeTime;
    AppendTime(asdu, time);
    // Without its date the master takes it for the latest such moment.
    const DAY_TIME taken = iec103::Dated(time, LocalNow());
    // The last two octets are the minute and the hour, so this sets the invalid bit beside the
    // minute. An event of yesterday 14:00 told today at 15:00 would be dated today 14:00; the two
    // differ, and the bit warns the master.
    if (iec103::SecondsOf(taken) != iec103::SecondsOf(time)) asdu[asdu.size() - 2] |= 0x80;
    asdu.push_back(0);
    NoteTold(served, index, event.bStatus % 2 != 0, true);
    ASIDE& aside = Aside(port, station);
    // The copy stays until EndTold drops it at the master's next new counted frame, or
    // TakeToldBack returns it to the front of the store.
    aside.told = event;
    aside.line = port.commid;
    return served.answer(asdu);
  }
  // All waiting events may have been passed over above, and the poll still needs its answer.
  Served{port, *station.served.front()}.noData();
}

// --- changes ---

PassOfChanges& PassOf(const Served& served, PNT_KIND kind) {
  return kind == PNT_DI ? served.device.digitalChanges : served.device.analogChanges;
}

// The changes of time-tagged digitals travel as events, and only measurands can say "invalid".
bool IsTold(const Served& served, PNT_KIND kind, int point) {
  const DBINFO& info = served.points(kind)[point];
  if (info.u8Asdu == 0 || (kind == PNT_DI && info.u8Asdu <= kRelativeTimeTagged)) return false;
  return (kind == PNT_AI && !info.generic()) || served.source(kind, point).valid;
}

// The first changed point from there on, or -1.
int ChangeFrom(const Served& served, PNT_KIND kind, int point) {
  // Changes that can't be told lose their marks on the way, or each later search would stop at
  // them again. The point returned keeps its mark; the caller takes it.
  for (; point < std::ssize(served.points(kind)); ++point) {
    if (!served.changed(kind, point)) continue;
    if (IsTold(served, kind, point)) return point;
    served.takeChange(kind, point);
  }
  return -1;
}

// Behind the one that was told last.
int FirstChange(const Served& served, PNT_KIND kind) {
  // With next at 5 and changes at 2 and 7, point 7 is told first and then 2. So a low point that
  // keeps changing can't hold back those behind it.
  const int change = ChangeFrom(served, kind, PassOf(served, kind).next);
  return change >= 0 ? change : ChangeFrom(served, kind, 0);
}

// A pass ends when no change is left from `next` on. The device then gets the port's highest
// number yet and goes behind the others in WithChange: of two that ended at 4 and 6, the first is
// served, gets 7, and the second is due.
void EndTurn(const Served& served, PNT_KIND kind, int next) {
  const bool over = ChangeFrom(served, kind, next) < 0;
  PassOf(served, kind).next = over ? 0 : next;
  if (over) PassOf(served, kind).ended = ++served.port.passes;
}

// Of several devices the one whose last pass is the oldest.
PROVDEVDEF* WithChange(Port& port, const Station& station, PNT_KIND kind) {
  PROVDEVDEF* next = nullptr;
  const auto ended = [&](PROVDEVDEF& device) { return PassOf({port, device}, kind).ended; };
  for (PROVDEVDEF* device : station.served)
    if ((next == nullptr || ended(*device) < ended(*next)) &&
        FirstChange({port, *device}, kind) >= 0)
      next = device;
  return next;
}

// The port's mark stays until every station has had its changes.
PROVDEVDEF* WithChangedDigital(Port& port, const Station& station) {
  SIO_PARAM_VELOX_DEF& tables = TablesOf(port);
  if (!port.m_bSendChangeDi || tables.DiChange == 0) return nullptr;
  if (PROVDEVDEF* device = WithChange(port, station, PNT_DI)) return device;
  // The tables' mark covers all stations of the port, so it falls only when none of them has a
  // change to tell. Until it is set again, polls skip the search.
  tables.DiChange = std::ranges::any_of(port.stations, [&](const auto& other) {
    return WithChange(port, other.second, PNT_DI) != nullptr;
  });
  return nullptr;
}

void ProvChangeDiPl1Data(const Served& served) {
  // WithChangedDigital must have chosen this device just before, for FirstChange gives -1 when
  // there is no change.
  const int point = FirstChange(served, PNT_DI);
  served.takeChange(PNT_DI, point);
  const DBINFO& info = served.points(PNT_DI)[point];
  Octets asdu = served.head(kChangedState, 1, iec103::kSpontaneous, info.u8Fun, info.u8Inf);
  Append(asdu, Octets{served.source(PNT_DI, point).on(), 0});
  EndTurn(served, PNT_DI, point + 1);
  served.answer(asdu);
}

// The first changed point decides between generic data and measurands.
void ProvChangeAiPl2Data(const Served& served) {
  const auto points = served.points(PNT_AI);
  const int first = FirstChange(served, PNT_AI);
  const bool generic = points[first].generic();
  Octets asdu = generic
                    ? served.genericHead(iec103::kSpontaneous)
                    : Octets{kMeasurands, 0x80, iec103::kSpontaneous, served.device.m_u8DevAddr};
  // `behind` follows the last point taken; `left` is the first changed one that this frame
  // couldn't take, or -1.
  int behind = first, left = -1;
  for (int i = first; i < std::ssize(points) && served.frameLength(asdu) <= kFullFrame; ++i) {
    if (!served.changed(PNT_AI, i) || !IsTold(served, PNT_AI, i)) continue;
    const DBINFO& info = points[i];
    // With plain changes at 3 and 5 and a generic one at 4, the frame takes 3 and 5. The next turn
    // starts at 4, so nothing left out is lost.
    if (info.generic() != generic || (generic && !served.hasRoom(asdu, info))) {
      if (left < 0) left = i;
      continue;
    }
    served.takeChange(PNT_AI, i);
    behind = i + 1;
    const kit::Source source = served.source(PNT_AI, i);
    if (generic) {
      AppendSet(asdu, ServedSet(info, source.value));
    } else {
      // The low bits count the measurands: three make 0x83. Each brings its own function and
      // information number, so the points needn't be neighbours.
      ++asdu[1];
      Append(asdu, Octets{info.u8Fun, info.u8Inf});
      AppendWord(asdu, MeasurandOf(source));
    }
  }
  EndTurn(served, PNT_AI, left >= 0 ? left : behind);
  served.answer(asdu);
}

// --- requests ---

void ProvAsdu5Pl1Data(const Served& served) {
  constexpr BYTE kMaker[] = {2, 'L', 'R', '-', 'W', 'O', 'R', 'K', 'S', 1, 0, 0, 0};
  // Taking the cause clears it, so one reset is told once. It also gives the information number:
  // cause 4 goes with 3.
  const auto cause = static_cast<BYTE>(std::exchange(served.device.m_iProvAsdu5Cause, 0));
  Octets asdu =
      served.head(iec103::kIdentification, kOneObject, cause, iec103::kGlobalFunction, cause - 1);
  Append(asdu, kMaker);  // behind the compatibility level
  served.answer(asdu);
}

// The answer holds the clock as it stands at the poll, not the time that the command brought.
void ProvSYNprocess(const Served& served, PROV_MASTERPARAM& request) {
  const Asdu command{request.TransitorilyBuf};
  Octets asdu =
      served.head(iec103::kClock, kOneObject, iec103::kTimeSync, command.fun(), command.inf());
  Append(asdu, iec103::SevenOctets(LocalNow()));
  served.answer(asdu);
  request = {};
}

// Each frees the slot when it has said all.
constexpr struct HANDLER {
  BYTE type;
  void (*process)(const Served&, PROV_MASTERPARAM&);
} kHandlers[] = {{iec103::kClock, ProvSYNprocess},
                 {iec103::kInterrogation, ProvTGIprocess},
                 {iec103::kGenericData, ProvGDprocess},
                 {iec103::kGeneralCommand, ProvGRCprocess},
                 {iec103::kGenericCommand, ProvGCprocess},
                 {kBreakerControl, ProvDCprocess},
                 {kTapControl, ProvDCprocess},
                 {kCounterInterrogation, ProvCIprocess}};

// A type without a handler must free its slot too, or the same request would be found again at
// each poll and hold up those behind it.
void AnswerStored(const Served& served, PROV_MASTERPARAM& request) {
  const auto* handler = std::ranges::find(kHandlers, request.TransitorilyBuf[0], &HANDLER::type);
  if (handler != std::end(kHandlers)) return handler->process(served, request);
  request = {};
  served.noData();
}

// Whoever has given an order waits, however many events a fault has brought. It is passed on at
// once, and its answer comes first. But where orders have no end, events get every other turn.
bool AnswerOrder(Port& port, Station& station, bool events) {
  const bool eventsTurn = std::exchange(station.toldOfOrder, false) && events;
  PROVDEVDEF* owner = nullptr;
  PROV_MASTERPARAM* order = nullptr;
  for (PROVDEVDEF* device : station.served)
    for (PROV_MASTERPARAM& request : device->HaveInHand)
      if (IsOrder(request) && (order == nullptr || request.since < order->since)) {
        // The oldest order wins, whichever of the station's devices it is for.
        owner = device;
        order = &request;
      }
  if (order == nullptr) return false;
  const Served served{port, *owner};
  const bool verdict = HasVerdict(served, *order);
  // With events and finished orders always waiting, the first poll gets an order and sets
  // toldOfOrder, the second clears it and gets an event, the third an order again.
  if (events && (eventsTurn || !verdict)) return false;
  station.toldOfOrder = verdict;
  // An order without a verdict, with no events waiting, still uses up the poll: the master gets
  // "no data", and the rest of class 1 waits.
  verdict ? AnswerStored(served, *order) : served.noData();
  return true;
}

}  // namespace

void EndTold(const Port& port, const Station& station) {
  if (station.served.empty()) return;
  // Both lines of a pair share the store. A new frame on this line says nothing about an answer
  // that left over the other.
  if (ASIDE& aside = Aside(port, station); aside.line == port.commid) aside.told.reset();
}

void TakeToldBack(const Port& port, const Station& station, bool eitherLine) {
  if (station.served.empty()) return;
  ASIDE& aside = Aside(port, station);
  if (!aside.told || (!eitherLine && aside.line != port.commid)) return;
  // It goes in front because it is older than the rest, and is cleared from `told` so that it
  // can't come back twice.
  aside.events.push_front(*std::exchange(aside.told, std::nullopt));
}

// ProvTick sets the access-demand bit from this, so it must look at the same sources as
// ProvPL1process; one missing here would wait unannounced. Asking isn't without effect: it can
// drop events that are nobody's and clear marks that can't be told.
bool ProvHaveClassOne(Port& port, const Station& station) {
  const auto waits = [&](PROVDEVDEF* device) {
    const Served served{port, *device};
    return served.stored(1) || WriteToReport(served) || device->m_iProvAsdu5Cause > 0 ||
           UntoldState(served) >= 0;
  };
  return OwnerOfOldestEvent(port, station) || std::ranges::any_of(station.served, waits) ||
         WithChangedDigital(port, station);
}

void ProvPL1process(Port& port, Station& station) {
  const bool events = OwnerOfOldestEvent(port, station) != nullptr;
  if (AnswerOrder(port, station, events)) return;
  if (events) return ProvSoePl1Data(port, station);
  for (PROVDEVDEF* device : station.served) {
    const Served served{port, *device};
    if (PROV_MASTERPARAM* request = served.stored(1)) return AnswerStored(served, *request);
    if (WriteToReport(served) != nullptr) return ProvWriteFixPl1Data(served);
    if (device->m_iProvAsdu5Cause > 0) return ProvAsdu5Pl1Data(served);
  }
  // A loop of its own, so that no device's states go before another's requests.
  for (PROVDEVDEF* device : station.served)
    if (const int state = UntoldState({port, *device}); state >= 0)
      return TellState({port, *device}, state);
  if (PROVDEVDEF* device = WithChangedDigital(port, station))
    return ProvChangeDiPl1Data({port, *device});
  Served{port, *station.served.front()}.noData();
}

void ProvPL2process(Port& port, const Station& station) {
  for (PROVDEVDEF* device : station.served) {
    const Served served{port, *device};
    if (PROV_MASTERPARAM* request = served.stored(2)) return AnswerStored(served, *request);
  }
  if (PROVDEVDEF* device = TablesOf(port).AiChange ? WithChange(port, station, PNT_AI) : nullptr)
    return ProvChangeAiPl2Data({port, *device});
  Served{port, *station.served.front()}.noData();
}

}  // namespace buban103
