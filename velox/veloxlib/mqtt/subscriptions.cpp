// Subscriptions that the broker hasn't granted. One that has just started refuses them, and a
// platform with a limit throws away what comes too fast, without a word. No order arrives there
// then, so the courier asks again: a few at a time, those first that have waited longest, and ever
// more seldom where it stays so.
//
// What waits outlives its connection, for some brokers end that for a topic which they don't allow.
#include <algorithm>
#include <optional>
#include <utility>

#include "mqtt/clientstate.h"

using State = MqttClient::State;
using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {
constexpr std::size_t kAtOnce = 10;
constexpr steady_clock::duration kLongestPause = 5min;

// Once a connection: the log lies on flash.
void Tell(State& state, const std::string& topic, const char* what) {
  {
    const std::lock_guard lock(state.mutex);
    const auto found = state.notGranted.find(topic);
    if (found == state.notGranted.end() || std::exchange(found->second.isTold, true)) return;
  }
  MQTT_NOTE(state,
            "commid=%d the broker %s the subscription to %s: no order arrives there until it "
            "grants it\n",
            state.commid + 1, what, topic.c_str());
}

// Nothing: the rest has time.
std::optional<MqttErrand> NextToRepeat(State& state, steady_clock::time_point now) {
  const std::lock_guard lock(state.mutex);
  const auto next = std::ranges::min_element(state.notGranted, {},
                                             [](const auto& each) { return each.second.askAt; });
  if (next == state.notGranted.end() || next->second.askAt > now) return std::nullopt;
  auto& [topic, waiting] = *next;
  waiting.pause = std::min(2 * waiting.pause, std::max(kLongestPause, WatchInterval(state)));
  waiting.askAt = now + waiting.pause;
  return MqttErrand{MqttErrand::kSubscribeAgain, topic, waiting.qos};
}
}  // namespace

void AskForTopic(State& state, const std::string& topic, int qos) {
  const auto pause = WatchInterval(state);
  const MqttNotGranted first{.askAt = steady_clock::now() + pause, .pause = pause};
  MqttNotGranted& waiting = state.notGranted.try_emplace(topic, first).first->second;
  waiting.qos = qos;
  waiting.isTold = false;
  state.errands.push_back({MqttErrand::kSubscribe, topic, qos});
}

void TopicIsSettled(State& state, const std::string& topic) {
  const std::lock_guard lock(state.mutex);
  state.notGranted.erase(topic);
}

void TopicIsRefused(State& state, const std::string& topic) { Tell(state, topic, "refuses"); }

void AskForTopicsAgain(State& state) {
  const auto now = steady_clock::now();
  for (std::size_t i = 0; i < kAtOnce && state.connected; ++i) {
    const auto errand = NextToRepeat(state, now);
    if (!errand) return;
    Tell(state, errand->topic, "doesn't answer");
    HandOver(state, *errand);
  }
}
