#include "drivers/protection/controlorders.h"

#include <algorithm>
#include <utility>

#include "driverkit/devices/watch.h"
#include "driverkit/line/sender.h"

namespace protection {
namespace {

using Order = ControlOrders::Order;

constexpr double kAnsweredTwice = 5;  // seconds, within which a second answer may follow the first

// How well an answer fits an order.
enum Fit { kNot, kSameEntry, kSameState, kRepeats };

Fit FitOf(const Order& order, const iec103::Asdu& answer, const ControlWord* word) {
  constexpr std::size_t kType = 11, kState = 14;
  const iec103::Asdu asked{order.asdu};
  const bool addressed =
      asked.address() == answer.address() || asked.address() == iec103::kEveryRelay;
  if (order.state == Order::kWaits || !addressed || asked.inf() != answer.inf()) return kNot;
  // Of an abort a relay may say anything.
  if (word == nullptr || answer.inf() == iec103::kWriteAbort)
    return order.state == Order::kOver ? kNot : kSameState;
  if (word->group != asked.firstGroup() || word->entry != asked.firstEntry()) return kNot;
  if (word->type == asked[kType] && word->raw == asked[kState]) return kRepeats;
  if (word->closed == order.control.close()) return kSameState;
  // A relay may tell where its breaker is. That is its answer to whoever waits, and nobody else's.
  return order.state == Order::kSent ? kSameEntry : kNot;
}

// Of orders that fit alike. A late "done" is true for one that has given the same again. A late
// refusal isn't: the second one may be taken. An answer without data sets might be anybody's.
int Place(Order::State state, bool lateFirst) {
  if (state == Order::kSent) return 1;
  if (state == Order::kLate) return lateFirst ? 2 : 0;
  return -1;
}

}  // namespace

bool AnswersWrite(const iec103::Asdu& asdu, BYTE inf) {
  return asdu.type() == iec103::kGenericData && asdu.inf() == inf &&
         asdu.cot() != iec103::kSpontaneous && asdu.cot() != iec103::kCyclic &&
         asdu.cot() != iec103::kInterrogated;
}

void ControlOrders::leaves(BYTE mark, double now) {
  if (orders_[mark].state == Order::kWaits) orders_[mark].state = Order::kSent;
  orders_[mark].since = now;
}

std::optional<ControlOrders::Answer> ControlOrders::answered(const iec103::Asdu& answer,
                                                             const ControlWord* word, double now,
                                                             int relay) {
  if (!AnswersWrite(answer, answer.inf())) return std::nullopt;
  const bool refused = answer.cot() == iec103::kWriteRefused;
  const bool lateFirst = refused || word == nullptr;
  Order* best = nullptr;
  std::pair<Fit, int> bestFit{kNot, 0};
  for (Order& order : orders_) {
    if (order.relay != relay) continue;
    const double life = order.state == Order::kOver ? kAnsweredTwice : kit::kLongestWait;
    if (order.state != Order::kSent && kit::Passed(now, order.since, life)) continue;
    const std::pair fit{FitOf(order, answer, word), Place(order.state, lateFirst)};
    if (fit.first == kNot || (best != nullptr && fit <= bestFit)) continue;
    best = &order;
    bestFit = fit;
  }
  if (best == nullptr || std::exchange(best->state, Order::kOver) != Order::kSent)
    return std::nullopt;
  // An execution is done with whatever state it is confirmed.
  const bool selection = answer.inf() == iec103::kWritePrepare;
  const bool agrees = !selection || (answer.cot() == iec103::kWriteConfirmed && word != nullptr &&
                                     bestFit.first != kSameEntry);
  return Answer{*best, static_cast<BYTE>(best - orders_.data()), !refused && agrees};
}

std::optional<kit::Control> ControlOrders::lost(BYTE mark) {
  Order& order = orders_[mark];
  if (order.state != Order::kWaits && order.state != Order::kSent) return std::nullopt;
  order.state = order.state == Order::kSent ? Order::kLate : Order::kOver;
  return order.control;
}

std::vector<kit::Control> ControlOrders::cut() {
  std::vector<kit::Control> controls;
  for (Order& order : orders_) {
    if (order.state == Order::kWaits || order.state == Order::kSent)
      controls.push_back(order.control);
    order = {};
  }
  return controls;
}

void ControlOrders::cancel(int number, kit::ControlsUnderWay& underWay) {
  for (std::size_t mark = 0; mark < orders_.size(); ++mark) {
    Order& order = orders_[mark];
    if (order.state != Order::kWaits || order.control.point != number) continue;
    order.state = Order::kOver;
    underWay.end(static_cast<BYTE>(mark));
  }
}

}  // namespace protection
