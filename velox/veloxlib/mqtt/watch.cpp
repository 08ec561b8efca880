// Whether a broker is still there. The library asks that itself, with its pings. But when its
// socket has taken nothing for a keep-alive and then goes on, it never pings again on that
// connection, and nobody notices when the link dies afterwards (Paho 1.3.12). So from the first
// publish on that is under way for long, the courier asks as well: it ends a subscription that
// there isn't, which any broker confirms.
//
// Some brokers throw away what comes too fast, or what they don't allow, and never answer. What
// left before the last question but one has been with the broker since that was answered, and isn't
// confirmed any more, unless the platform behind the broker is slow: so it has 20 s at least. But
// the library keeps it until the connection ends. The question may be thrown away, too: while
// others are answered, it is asked again.
#include <algorithm>
#include <utility>

#include "mqtt/clientstate.h"

using State = MqttClient::State;
using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {
constexpr char kNoTopic[] = "gateway/awake";
constexpr int kPatience = 5;          // keep-alives: a large document may come before the answer
constexpr auto kSlowestAnswer = 20s;  // to a publish, however short the keep-alive
constexpr std::size_t kSlowestLine = 300;  // bytes a second
constexpr std::size_t kMostThrownAway = 16 << 20;

steady_clock::duration KeepAlive(const State& state) {
  return std::chrono::seconds(state.opts.keepalive > 0 ? state.opts.keepalive : 60);
}

// The answer to any repeat will do. It may be the first one's, on a slow line, so only what left
// before that has been with the broker since.
void Ask(State& state, steady_clock::time_point now) {
  if (!state.answer || *state.answer != MqttDelivery::kPending) {
    state.answer = std::make_shared<std::atomic<MqttDelivery>>(MqttDelivery::kPending);
    state.asked = now;
  }
  state.repeated = now;
  HandOver(state, {MqttErrand::kUnsubscribe, kNoTopic, 0, {}, state.answer});
}

// A slow line takes its time for what leaves before the question.
bool IsSilent(const State& state) {
  const auto longest = std::max<steady_clock::duration>(
      kPatience * KeepAlive(state), std::chrono::seconds(UnderWay(state).mostBytes / kSlowestLine));
  return steady_clock::now() - std::max(state.asked, state.heard.load()) > longest;
}

void HangUp(State& state, const char* why) {
  mqtt_connlost(state, why);
  RenewClient(state);  // else this connection would outlast a change into reserve
}
}  // namespace

steady_clock::duration WatchInterval(const State& state) { return KeepAlive(state) / 2; }

void WatchBroker(State& state) {
  const auto now = steady_clock::now();
  {
    const std::lock_guard lock(state.mutex);
    if (!state.callAt) state.callAt = now + WatchInterval(state);  // else it has just been lost
  }
  if (!state.answer) {
    if (UnderWay(state).oldest < now - WatchInterval(state)) Ask(state, now);
    return;
  }
  if (*state.answer != MqttDelivery::kPending) {
    state.thrownAway += FailDeliveries(
        state, std::min(std::exchange(state.settled, state.asked), now - kSlowestAnswer));
  } else {
    if (IsSilent(state)) return HangUp(state, "the broker doesn't answer");
    if (now - state.repeated < KeepAlive(state) || now - state.heard.load() >= KeepAlive(state))
      return;
  }
  if (state.thrownAway + UnderWay(state).unanswered >= kMostThrownAway)
    return HangUp(state, "the broker has thrown away too much");
  Ask(state, now);
}
