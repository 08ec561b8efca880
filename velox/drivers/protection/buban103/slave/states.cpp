// What the master knows of the served states. Their changes travel as events, but a state can
// change without one: while the relay's line was cut, or before the relay was first heard. Such a
// state is told by itself, when its event hasn't come within some seconds.
#include "base/time/xtime.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/protection/buban103/slave/slave.h"

namespace buban103 {
namespace {

constexpr double kEventSeconds = 5;  // some relays tell the state first and its event later

// Of one point. Either line of a pair may tell it.
struct TOLDSTATE {
  enum : signed char { kNothing = -1 };

  signed char told = kNothing;    // what the master heard last
  signed char source = kNothing;  // what the source showed then: an event may be ahead of it
  bool leftOut = false;           // the master has asked when nobody knew it
  bool due = false;
  double since = 0;  // the source shows something else
};

std::vector<TOLDSTATE>& StatesOf(const Served& served) {
  auto& states = kit::OfPair<std::vector<TOLDSTATE>>(served.port.commid, served.device.index);
  states.resize(served.model().digitals.size());
  return states;
}

// The changes of the others are marked in the port's table.
bool IsTimeTagged(const DBINFO& point) {
  return point.u8Asdu == kTimeTagged || point.u8Asdu == kRelativeTimeTagged;
}

void Watch(TOLDSTATE& state, bool on, double now) {
  if (state.told == on) state.source = on;
  const bool differs = state.leftOut || (state.told != state.kNothing && state.source != on);
  if (!differs || state.since == 0) state.since = differs ? now : 0;
  state.due = differs && kit::Passed(now, state.since, kEventSeconds);
}

}  // namespace

void NoteTold(const Served& served, int index, bool on) {
  const bool shown = served.source(PNT_DI, index).on();
  StatesOf(served)[index] = {.told = on, .source = shown};
}

void NoteLeftOut(const Served& served, int index) { StatesOf(served)[index] = {.leftOut = true}; }

void WatchStates(const Served& served, double now) {
  std::vector<TOLDSTATE>& states = StatesOf(served);
  const auto points = served.points(PNT_DI);
  for (int i = 0; i < std::ssize(points); ++i) {
    TOLDSTATE& state = states[i];
    if (state.told == state.kNothing && !state.leftOut) continue;
    const kit::Source source = served.source(PNT_DI, i);
    if (!source.valid) {
      state.due = false;
      state.since = 0;
    } else if (IsTimeTagged(points[i])) {
      Watch(state, source.on(), now);
    } else if (std::exchange(state.leftOut, false)) {
      served.markChange(i);
    }
  }
}

int UntoldState(const Served& served) {
  const auto& states = StatesOf(served);
  const auto due = std::ranges::find(states, true, &TOLDSTATE::due);
  return due == states.end() ? -1 : static_cast<int>(due - states.begin());
}

void TellState(const Served& served, int index) {
  const DBINFO& info = served.model().digitals[index];
  const bool on = served.source(PNT_DI, index).on();
  Octets asdu = served.head(kTimeTagged, kOneObject, iec103::kSpontaneous, info.u8Fun, info.u8Inf);
  asdu.push_back(on ? 2 : 1);
  AppendTime(asdu, LocalNow());
  asdu.push_back(0);
  NoteTold(served, index, on);
  served.answer(std::move(asdu));
}

}  // namespace buban103
