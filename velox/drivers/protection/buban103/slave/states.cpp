// What the master knows of the served states. Their changes travel as events, but a state can
// change without one: on a device that has none, while the relay's line was cut, or before the
// relay was first heard. Such a state is told by itself: when its event hasn't come within some
// seconds, and at once where such states have none. There it is told when it has gone again, too.
#include "base/time/xtime.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/protection/buban103/slave/slave.h"
#include "point/known.h"

namespace buban103 {
namespace {

constexpr double kEventSeconds = 5;  // some relays tell the state first and its event later

// Of one point. Either line of a pair may tell it.
struct TOLDSTATE {
  enum : signed char { kNothing = -1 };

  signed char told = kNothing;  // what the master heard last
  signed char read = kNothing;  // another state that the source has shown, which awaits its event
  std::optional<BYTE> leftOut;  // the interrogation that came when nobody knew it
  bool due = false;
  double since = 0;  // it was read
  enum : BYTE { kUnknown, kNone, kSome };
  std::array<BYTE, 2> events{};  // whether "off" and "on" have any

  // It still answers that interrogation, unless the master was told another state before: that one
  // has changed.
  bool answers(bool on) const { return leftOut && (told == kNothing || told == on); }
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

void Watch(TOLDSTATE& state, const kit::Source& source, double now) {
  const bool on = source.on();
  // Its event may have come long before it.
  if (state.read != state.kNothing && state.events[state.read] == state.kSome && state.told == on &&
      state.read != on)
    state.read = state.kNothing;
  if (state.read == state.kNothing && source.valid && (state.told != on || state.leftOut) &&
      !IsEventAhead(source.port, source.point)) {
    state.read = on;
    state.since = now;
  }
  state.due = state.read != state.kNothing &&
              (state.answers(state.read) || state.events[state.read] == state.kNone ||
               kit::Passed(now, state.since, kEventSeconds));
}

DAY_TIME SecondsAgo(double age) {
  const auto then = TimeMillisconds() - static_cast<std::int64_t>(1000 * age);
  DAY_TIME time{};
  LocalTimeOf(then / 1000, static_cast<int>(then % 1000), &time);
  return time;
}

}  // namespace

void NoteTold(const Served& served, int index, bool on, bool event) {
  TOLDSTATE& state = StatesOf(served)[index];
  state = {.told = on, .events = state.events};
  if (!event) return;
  state.events[on] = state.kSome;
  // The other state may have lacked its event only once.
  if (state.events[!on] == state.kNone) state.events[!on] = state.kUnknown;
}

void ForgetTold(const Served& served) { StatesOf(served).clear(); }

void NoteLeftOut(const Served& served, int index, BYTE scan) {
  TOLDSTATE& state = StatesOf(served)[index];
  state = {.told = state.told, .leftOut = scan, .events = state.events};
}

bool StandingState(const Served& served, int index) {
  const TOLDSTATE& state = StatesOf(served)[index];
  const kit::Source source = served.source(PNT_DI, index);
  const bool ahead = state.told != state.kNothing && IsEventAhead(source.port, source.point);
  return ahead ? state.told == 1 : source.on();
}

void WatchStates(const Served& served, double now) {
  std::vector<TOLDSTATE>& states = StatesOf(served);
  const auto points = served.points(PNT_DI);
  for (int i = 0; i < std::ssize(points); ++i) {
    TOLDSTATE& state = states[i];
    if (state.told == state.kNothing && !state.leftOut) continue;
    const kit::Source source = served.source(PNT_DI, i);
    if (IsTimeTagged(points[i]))
      Watch(state, source, now);
    else if (source.valid && std::exchange(state.leftOut, std::nullopt))
      served.markChange(i);
  }
}

int UntoldState(const Served& served) {
  const auto& states = StatesOf(served);
  const auto due = std::ranges::find(states, true, &TOLDSTATE::due);
  return due == states.end() ? -1 : static_cast<int>(due - states.begin());
}

void TellState(const Served& served, int index) {
  TOLDSTATE& state = StatesOf(served)[index];
  const bool on = state.read == 1, answers = state.answers(on);
  const DBINFO& info = served.model().digitals[index];
  Octets asdu =
      served.head(kTimeTagged, kOneObject, answers ? iec103::kInterrogated : iec103::kSpontaneous,
                  info.u8Fun, info.u8Inf);
  asdu.push_back(on ? 2 : 1);
  AppendTime(asdu, SecondsAgo(TimeEx2() - state.since));
  asdu.push_back(answers ? *state.leftOut : BYTE{0});
  NoteTold(served, index, on);
  if (!answers && state.events[on] == state.kUnknown) state.events[on] = state.kNone;
  served.answer(std::move(asdu));
}

}  // namespace buban103
