// The general interrogation, one frame a poll through five kinds of points and then its end, and
// the interrogation of counters. The request's slot holds the step and where it goes on.
#include "base/time/xtime.h"
#include "drivers/protection/buban103/slave/slave.h"

namespace buban103 {
namespace {

// The points that go into one frame, from the one that begins it.
struct Run {
  const Served& served;
  PNT_KIND kind;
  std::span<const DBINFO> points;
  int at;  // the point in hand; afterwards the last one taken
  BYTE scan;

  const DBINFO& info() const { return points[at]; }
  kit::Source source() const { return served.source(kind, at); }
  bool takeChange() const { return served.takeChange(kind, at); }
  Octets head(BYTE type, BYTE vsq, BYTE cause = iec103::kInterrogated) const {
    return served.head(type, vsq, cause, info().u8Fun, info().u8Inf);
  }
  // What nobody knows is left out, and told when it is known; but a measurand can say so.
  bool includes(int point) const {
    if (!points[point].u8LoopData) return false;
    const bool hasQuality = kind == PNT_AI && !points[point].generic();
    if (hasQuality || served.source(kind, point).valid) return true;
    if (kind == PNT_DI) NoteLeftOut(served, point, scan);
    return false;
  }
  // Moves to the next point that is interrogated, if it `follows`.
  template <class Follows>
  bool next(Follows&& follows) {
    int to = at + 1;
    while (to < std::ssize(points) && !includes(to)) ++to;
    if (to == std::ssize(points) || !follows(points[to])) return false;
    at = to;
    return true;
  }
  bool nextInRow() {
    return next([&](const DBINFO& point) {
      return point.u8Fun == info().u8Fun && point.u8Inf == info().u8Inf + 1;
    });
  }
};

Octets ProvBuban103SendEventDI(Run& run) {
  Octets asdu = run.head(kTimeTagged, kOneObject);
  run.takeChange();
  const bool on = StandingState(run.served, run.at);
  NoteTold(run.served, run.at, on);
  asdu.push_back(on ? 2 : 1);
  AppendTime(asdu, LocalNow());
  asdu.push_back(run.scan);
  return asdu;
}

// Groups of 16 states, their 16 marks of change, and a quality.
Octets ProvBuban103SendAllDI(Run& run) {
  Octets asdu = run.head(kAllStates, 0);
  for (bool more = true; more;) {
    const bool last = run.served.frameLength(asdu) > kFullFrame;
    DWORD states = 0, changes = 0;
    for (int bit = 0; bit < 16 && more; ++bit) {
      states |= DWORD{run.source().on()} << bit;
      changes |= DWORD{run.takeChange()} << bit;
      more = !last && run.nextInRow();
    }
    AppendWord(asdu, states);
    AppendWord(asdu, changes);
    asdu.push_back(0);
    ++asdu[1];
  }
  asdu.push_back(run.scan);
  return asdu;
}

// Of digitals and of analogs.
Octets ProvBuban103SendGroup(Run& run) {
  Octets asdu = run.served.genericHead(iec103::kInterrogated);
  do {
    const kit::Source source = run.source();
    run.takeChange();
    const float state = source.on() ? 1 : 0;
    AppendSet(asdu, ServedSet(run.info(), run.kind == PNT_DI ? state : source.value));
  } while (run.next([&](const DBINFO& point) {
    return point.generic() && point.u8Group == run.info().u8Group &&
           run.served.hasRoom(asdu, point);
  }));
  return asdu;
}

Octets ProvBuban103SendAllAI(Run& run) {
  Octets asdu = run.head(kMeasurands, 0);
  do {
    run.takeChange();
    AppendWord(asdu, MeasurandOf(run.source()));
    ++asdu[1];
  } while (run.served.frameLength(asdu) <= kFullFrame && run.nextInRow());
  return asdu;
}

// Each count has a byte for its place in the frame.
Octets ProvBuban103SendAllPI(Run& run) {
  Octets asdu = run.head(kCounters, 0, iec103::kCyclic);
  do {
    const DWORD count = run.source().raw;
    AppendWord(asdu, count);
    AppendWord(asdu, count >> 16);
    asdu.push_back(asdu[1]++ & 0x1F);
  } while (run.served.frameLength(asdu) <= kFullFrame && run.nextInRow());
  asdu.push_back(run.scan);
  return asdu;
}

bool IsTimeTagged(const DBINFO& point) { return point.u8Asdu <= kRelativeTimeTagged; }
bool IsGeneric(const DBINFO& point) { return point.generic(); }
bool IsPlain(const DBINFO& point) { return !point.generic(); }
bool IsPlainState(const DBINFO& point) { return !IsTimeTagged(point) && !point.generic(); }

struct STEP {
  BYTE code;
  PNT_KIND kind;
  bool (*begins)(const DBINFO&);
  Octets (*build)(Run&);
};
constexpr STEP kSteps[] = {{kFirstStep, PNT_DI, IsTimeTagged, ProvBuban103SendEventDI},
                           {44, PNT_DI, IsPlainState, ProvBuban103SendAllDI},
                           {10, PNT_DI, IsGeneric, ProvBuban103SendGroup},
                           {50, PNT_AI, IsPlain, ProvBuban103SendAllAI},
                           {11, PNT_AI, IsGeneric, ProvBuban103SendGroup}};

// False when the step has nothing more to send.
bool SendStep(const Served& served, const STEP& step, PROV_MASTERPARAM& request, BYTE scan) {
  Run run{served, step.kind, served.points(step.kind), request.u8ItemIdx, scan};
  while (run.at < std::ssize(run.points) && !(step.begins(run.info()) && run.includes(run.at)))
    ++run.at;
  if (run.at >= std::ssize(run.points)) return false;
  served.answer(step.build(run));
  request.u8ItemIdx = run.at + 1;
  return true;
}

}  // namespace

void ProvTGIprocess(const Served& served, PROV_MASTERPARAM& request) {
  const BYTE scan = Asdu{request.TransitorilyBuf}[6];
  for (const auto* step = std::ranges::find(kSteps, request.u8GroupIdx, &STEP::code);
       step != std::end(kSteps); ++step, request.u8ItemIdx = 0) {
    request.u8GroupIdx = step->code;
    if (SendStep(served, *step, request, scan)) return;
  }
  Octets end = served.head(iec103::kInterrogationEnd, kOneObject, iec103::kInterrogationOver,
                           iec103::kGlobalFunction, 0);
  end.push_back(scan);
  served.answer(end);
  request = {};
}

void ProvCIprocess(const Served& served, PROV_MASTERPARAM& request) {
  const BYTE rii = Asdu{request.TransitorilyBuf}[7];
  const bool sent = SendStep(served, {0, PNT_PI, IsPlain, ProvBuban103SendAllPI}, request, rii);
  if (!sent) served.noData();
  if (!sent || request.u8ItemIdx >= std::ssize(served.points(PNT_PI))) request = {};
}

}  // namespace buban103
