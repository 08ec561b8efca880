#include "point/known.h"

#include <array>
#include <bitset>
#include <memory>
#include <new>
#include <unordered_map>
#include <vector>

#include "base/time/xtime.h"
#include "point/pointimage.h"
#include "point/pointimage_writes.h"
#include "records/state.h"

namespace {

struct EVENT_AHEAD {
  double since, read;  // when its point was read last
  int changes;         // that events have told, and the state is still to show
};

struct KNOWN {
  std::vector<bool> states;
  std::unordered_map<int, EVENT_AHEAD> eventsAhead;         // by digital points
  std::vector<bool> withoutEnd, ended;                      // digital points
  std::array<std::vector<bool>, PNT_SAM + 1> withoutValue;  // by kind
  std::array<std::vector<bool>, PNT_SAM + 1> toldOnce;      // a value or, of a digital, an event
  double takenOverAt = 0;
  HEARING hearing{};
  std::bitset<kMaxPorts> computedFrom;
  std::vector<std::unique_ptr<SOE_DATA_BUFF_DEF>> soeRings;
  std::vector<std::unique_ptr<SOA_DATA_BUFF_DEF>> soaRings;
};
std::array<KNOWN, kMaxPorts> Known;  // by port

constexpr double kStateFollows = 30;    // seconds behind its event
constexpr double kLongestSilence = 60;  // seconds
// Behind the last first value or first try. A dead device doesn't hide living ones for longer, nor
// does a point that has no value before its first event.
constexpr double kLongestGap = 20;

int OwnerOf(int port) {
  const int owner = IsCollecting(port) ? MasterOf(port) : -1;
  return owner < 0 ? port : owner;
}

void GoOn(HEARING& hearing) {
  const double now = TimeEx2();
  if (now < hearing.roundEnds) hearing.roundEnds = now + kLongestGap;
}

// True when it was set before.
bool Set(std::vector<bool>& points, int point) {
  if (point >= std::ssize(points)) points.resize(point + 1);
  const bool before = points[point];
  points[point] = true;
  return before;
}

bool IsSet(const std::vector<bool>& points, int point) {
  return point < std::ssize(points) && points[point];
}

template <class RING>
RING* NewRing(std::vector<std::unique_ptr<RING>>& rings) {
  std::unique_ptr<RING> ring(new (std::nothrow) RING());
  if (!ring) return nullptr;
  rings.push_back(std::move(ring));
  return rings.back().get();
}

}  // namespace

bool IsStateKnown(int port, int point) { return IsSet(Known[port].states, point); }

bool NoteStateKnown(int port, int point) {
  std::vector<bool>& known = Known[port].states;
  if (point >= static_cast<int>(known.size())) known.resize(SioParam[port].m_psVelox->DiNum);
  const bool before = known[point];
  known[point] = true;
  return before;
}

void NoteEventAhead(int port, int point, bool ahead) {
  NoteEventTold(port, point);
  auto& events = Known[port].eventsAhead;
  int changes = IsEventAhead(port, point) ? events[point].changes : 0;
  changes += changes % 2 != ahead;
  if (changes != 0)
    events[point] = {TimeEx2(), TimeEx2(), changes};
  else
    events.erase(point);
}

void ForgetEventsAhead(int port, int point) { Known[port].eventsAhead.erase(point); }

bool IsEventAhead(int port, int point) {
  const int owner = IsCollecting(port) ? MasterOf(port) : -1;
  if (owner < 0) return false;
  const auto event = Known[owner].eventsAhead.find(point);
  return event != Known[owner].eventsAhead.end() &&
         event->second.read - event->second.since < kStateFollows;
}

void NoteStateRead(int port, int point, bool changed) {
  auto& ahead = Known[port].eventsAhead;
  const auto event = ahead.find(point);
  if (event == ahead.end()) return;
  event->second.read = TimeEx2();
  if (IsWithoutEnd(port, point) || (changed && --event->second.changes == 0)) ahead.erase(event);
}

void NoteWithoutEnd(int port, int point, bool without) {
  KNOWN& known = Known[OwnerOf(port)];
  if (without && !IsSet(known.ended, point))
    Set(known.withoutEnd, point);
  else if (IsSet(known.withoutEnd, point))
    known.withoutEnd[point] = false;
}

void NoteEnd(int port, int point) { Set(Known[OwnerOf(port)].ended, point); }

bool IsWithoutEnd(int port, int point) {
  return IsCollecting(port) && IsSet(Known[OwnerOf(port)].withoutEnd, point);
}

void EndSignalsThatNothingReads() {
  for (int port = 0; port < kMaxPorts; ++port) {
    auto& ahead = Known[port].eventsAhead;
    if (ahead.empty() || IsInFirstRound(port)) continue;
    std::erase_if(ahead, [port, now = TimeEx2()](const auto& event) {
      const auto& [point, told] = event;
      if (IsStateKnown(port, point) || !IsWithoutEnd(port, point) ||
          now - told.since < kStateFollows)
        return false;
      DI_DEF valid{};
      valid.DiState = 1;
      SetPntMsgSilent(port, point, &valid, PNT_DI, PNT_STATE_NOTIFY);
      return true;
    });
  }
}

void NoteEventTold(int port, int point) { Set(Known[port].toldOnce[PNT_DI], point); }

void NoteNoValue(PNT_KIND kind, int port, int point) { Set(Known[port].withoutValue[kind], point); }

bool IsWithoutValue(PNT_KIND kind, int port, int point) {
  return IsSet(Known[port].withoutValue[kind], point);
}

void ListenAnew() {
  const double now = TimeEx2();
  for (KNOWN& port : Known) {
    port.withoutValue = port.toldOnce = {};
    port.takenOverAt = now;
    port.hearing = {0, now + kLongestSilence};
  }
}

double TakenOverAt(int port) { return Known[port].takenOverAt; }

HEARING HearingOf(int port) { return Known[OwnerOf(port)].hearing; }

void NoteWord(int port) {
  HEARING& hearing = Known[port].hearing;
  if (hearing.firstWord != 0) return;
  hearing.firstWord = TimeEx2();
  GoOn(hearing);
}

void NoteFirstValue(PNT_KIND kind, int port, int point) {
  if (!Set(Known[port].toldOnce[kind], point)) GoOn(Known[port].hearing);
}

void NoteFirstTry(int port) {
  HEARING& hearing = Known[OwnerOf(port)].hearing;
  if (hearing.firstWord != 0) GoOn(hearing);
}

bool IsInFirstRound(int port) {
  if (!IsForwarding(port)) return TimeEx2() < HearingOf(port).roundEnds;
  const std::bitset<kMaxPorts>& sources = Known[port].computedFrom;
  for (int source = 0; source < kMaxPorts; ++source)
    if (sources[source] && TimeEx2() < HearingOf(source).roundEnds) return true;
  return false;
}

void NoteComputedFrom(int port, int source) {
  if (IsForwarding(port)) Known[port].computedFrom.set(source);
}

SOE_DATA_BUFF_DEF* NewSoeRing(int port) { return NewRing(Known[port].soeRings); }
SOA_DATA_BUFF_DEF* NewSoaRing(int port) { return NewRing(Known[port].soaRings); }

void ForgetKnown(int port) {
  Known[port] = {};
  Known[port].hearing.roundEnds = TimeEx2() + kLongestSilence;
}
