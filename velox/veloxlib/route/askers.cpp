/*
 * Remembers which control orders are under way and who gave them, so that the result finds its way
 * back. Asks enters an order, the driver's word on it comes through Ended, and ExpireControls
 * fails those that got none in time. Both end in Settle, which informs the hosts and the tool, the
 * management link or the forwarding port. Copies on two channels and repeated orders share a
 * number: the first success answers for all, a failure only once none of them waits. Settled
 * orders stay listed for a while, because later decisions look back at them.
 */
#include "route/askers.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "port/switchover.h"
#include "records/state.h"
#include "records/upward.h"
#include "route/commands.h"

namespace {

constexpr BYTE kSelectAnswer = 0x80;  // in the operation: the answer to a selection
constexpr std::size_t kMostOrders = 10000;
// Askers with a time-out of their own are as long; theirs is first, and gives up what is selected.
constexpr double kGrace = 0.5;

enum Phase { kNone, kSelect, kExecute, kCancel };

struct Order {
  int port, owner;
  unsigned order;  // alike for those of which one answer goes back
  unsigned twins;  // and for the copies of two channels, whatever is repeated
  // Rises with each entry and never changes afterwards, so the list stays sorted by it and Given
  // can use a binary search.
  unsigned given;
  PROV_YKYT_DEF command;
  double since, life;
  enum State { kWaits, kDone, kFailed } state = kWaits;
  bool heard = false;   // its asker waits no more
  bool shared = false;  // others have the same order
};
std::vector<Order> orders;
unsigned lastOrder, lastGiven, inHand, refusals;
double lastLeft[kMaxPorts];  // when an order did, over this line

// Two sets of steps share the phases: 1 and 4 select, 2 and 5 execute, 3 and 6 cancel. Steps 7 and
// 8 execute too. Step 0 and numbers outside the table have no phase.
Phase PhaseOf(int step) {
  constexpr Phase kPhases[] = {kNone,    kSelect, kExecute, kCancel, kSelect,
                               kExecute, kCancel, kExecute, kExecute};
  return step >= 0 && step < std::ssize(kPhases) ? kPhases[step] : kNone;
}

bool IsAwaited(const PROV_YKYT_DEF& command) {
  return command.m_iCmdFrom != CMD_FROM_PROV_PORT || command.m_iProvPntIdx >= 0;
}

bool SameAsker(const PROV_YKYT_DEF& a, const PROV_YKYT_DEF& b) {
  return a.m_iCmdFrom == b.m_iCmdFrom && a.m_iProvPortIdx == b.m_iProvPortIdx &&
         a.m_iProvYkYtPointIdx == b.m_iProvYkYtPointIdx;
}

bool SameControl(const PROV_YKYT_DEF& a, const PROV_YKYT_DEF& b) {
  return a.m_iYkYtPointIdx == b.m_iYkYtPointIdx && PhaseOf(a.m_iYkYtStep) == PhaseOf(b.m_iYkYtStep);
}

bool Closes(int operation) { return operation % 2 == 1; }  // 3 refuses to close, 4 to open

bool IsOver(const Order& one, double now) { return now - one.since >= one.life; }

bool IsUnderWay(int port) {
  return std::ranges::any_of(
      orders, [port](const Order& one) { return one.port == port && one.state == Order::kWaits; });
}

// 3 for the very order, less for another one of that control; -1 for others.
int Fit(const Order& one, int port, const ControlOrder& order) {
  const PROV_YKYT_DEF& command = one.command;
  if (one.port != port || one.state != Order::kWaits || command.m_iYkYtPointIdx != order.control)
    return -1;
  const bool step =
      command.m_iYkYtStep == order.step ||
      (PhaseOf(order.step) != kNone && PhaseOf(command.m_iYkYtStep) == PhaseOf(order.step));
  // The step weighs more than the direction: 2 for a matching step alone, 1 for a matching
  // direction alone, 0 when only the control is the same.
  return 2 * step + (Closes(command.m_iYkYtOperate) == Closes(order.operation));
}

Order* Given(unsigned given) {
  const auto one = std::ranges::lower_bound(orders, given, {}, &Order::given);
  return one != orders.end() && one->given == given ? &*one : nullptr;
}

// One answer goes back for both.
void Join(unsigned earlier, unsigned order) {
  for (Order& one : orders)
    if (one.order == earlier) one.order = order;
}

// Devices answer in order, so of several alike the first is meant, unless the driver says which.
Order* Find(int port, const ControlOrder& order, int least) {
  if (order.given != 0) {
    Order* const one = Given(order.given);
    return one != nullptr && Fit(*one, port, order) >= least ? one : nullptr;
  }
  Order* best = nullptr;
  for (Order& one : orders)
    if (const int fit = Fit(one, port, order); fit >= least) {
      best = &one;
      // Raising the bar past this fit keeps the earliest of equals: with fits of 2, 3 and 3 the
      // second order is taken.
      least = fit + 1;
    }
  return best;
}

void TellHosts(int port, const PROV_YKYT_DEF& command, BYTE result) {
  const int control = command.m_iYkYtPointIdx, owner = ProvControlPort(port);
  const bool counts = IsVeloxPtr(owner) && DriverOf(owner).YkYtProcess != nullptr;
  const int named = counts ? SameControlNo(port, control, owner) : control;
  BYTE ack[3];
  ByteWriter(ack, sizeof ack).u16le(static_cast<WORD>(named)).u8(result);
  if (Upward.SetYkYtAckData) Upward.SetYkYtAckData(HostNumberOf(port), ack);
  if (Upward.ToolControlResult)
    Upward.ToolControlResult(port, control, result, command.m_iProvPortIdx);
}

// It knows the port that it has named, whichever of a pair was in use.
void TellManagementLink(int port, int named, const PROV_YKYT_DEF& command, BYTE result) {
  char now[32];
  ConsolePrint("%s: mqtt_local_ykytack_publish\n", cur_tm_string(now));
  BYTE ack[4];
  ByteWriter(ack, sizeof ack)
      .u8(static_cast<BYTE>(named))
      .u16le(static_cast<WORD>(SameControlNo(port, command.m_iYkYtPointIdx, named)))
      .u8(result);
  if (Upward.mqtt_local_ykytack_publish) Upward.mqtt_local_ykytack_publish(ack);
}

bool TellForwardingPort(const PROV_YKYT_DEF& command, bool done) {
  const int port = command.m_iProvPortIdx;
  const Phase phase = PhaseOf(command.m_iYkYtStep);
  if (phase == kNone || !IsPort(port) || !DriverOf(port).YkYtProcess) return false;
  const bool selection = phase == kSelect || command.m_iYkYtStep == 7;
  // 1 and 2 report success, 3 and 4 failure: a failed opening is 2 + 2 = 4, and 0x84 as the answer
  // to a selection. Step 7 is answered as a selection although its phase is execution.
  const int operation = (Closes(command.m_iYkYtOperate) ? 1 : 2) + (done ? 0 : 2);
  BYTE message[10];
  ByteWriter(message, sizeof message)
      .u32le(static_cast<DWORD>(port))
      .u32le(static_cast<DWORD>(command.m_iProvYkYtPointIdx))
      .u8(static_cast<BYTE>(command.m_iYkYtStep))
      .u8(static_cast<BYTE>(operation | (selection ? kSelectAnswer : 0)));
  const OrderInHand none(0);
  DriverOf(port).YkYtProcess(port, message, sizeof message);
  return true;
}

// Whoever is told may give the next order at once, so the list is in order before.
bool Settle(Order& one, bool done) {
  one.state = done ? Order::kDone : Order::kFailed;
  // A copy, because telling somebody may lead to Asks, which can move the list and leave the
  // reference dangling. It also keeps the old value of heard, which decides below whether an
  // answer is still due.
  const Order told = one;
  one.heard = true;
  const auto isTwin = [&](const Order& other) { return other.order == told.order; };
  if (told.shared) {
    // If one channel fails while its twin still waits, the answer is held back, as the twin may
    // yet succeed. A success marks all copies as heard, so a later word on them tells nobody.
    if (!done && std::ranges::any_of(orders, [&](const Order& other) {
          return isTwin(other) && other.state == Order::kWaits;
        }))
      return false;
    for (Order& other : orders) other.heard |= isTwin(other);
  }
  if (told.heard || !IsAwaited(told.command)) return false;
  switch (told.command.m_iCmdFrom) {
    case CMD_FROM_HOST_OR_TOOL:
      TellHosts(told.port, told.command, done);
      return true;
    case CMD_FROM_MANAGEMENT_LINK:
      TellManagementLink(told.port, told.owner, told.command, done);
      return true;
    default:
      return TellForwardingPort(told.command, done);
  }
}

// True if an execution went through on another line of the same owner: either a copy of this
// order, or a later order by the same asker for the control that this one selected.
bool IsDoneElsewhere(unsigned given) {
  const Order* const one = Given(given);
  const auto isIt = [=](const Order& other) {
    if (other.state != Order::kDone || PhaseOf(other.command.m_iYkYtStep) != kExecute ||
        other.port == one->port || other.owner != one->owner)
      return false;
    const bool follows = other.given > given && PhaseOf(one->command.m_iYkYtStep) == kSelect &&
                         SameAsker(other.command, one->command) &&
                         SameControlNo(other.port, other.command.m_iYkYtPointIdx, one->port) ==
                             one->command.m_iYkYtPointIdx;
    return follows || other.twins == one->twins;
  };
  return one != nullptr && std::ranges::any_of(orders, isIt);
}

}  // namespace

// The port needs its protocol block. twin is 0 for a new order, or the number returned here for
// the copy on the other channel. Returns the order number, or 0 if the order was refused.
unsigned Asks(int port, int owner, const PROV_YKYT_DEF& command, unsigned twin) {
  if (orders.size() >= kMostOrders) {
    // A full list gives up its oldest settled entry. If all of them still wait, the new order is
    // refused and its asker told at once.
    const auto settled =
        std::ranges::find_if(orders, [](const Order& one) { return one.state != Order::kWaits; });
    if (settled == orders.end()) {
      RefuseOrder(port, command);
      return 0;
    }
    orders.erase(settled);
  }
  const unsigned order = twin != 0 ? twin : ++lastOrder;
  bool shared = twin != 0;
  for (Order& one : orders) {
    one.shared |= one.order == twin;
    if (one.port != port || one.state != Order::kWaits || one.heard || !IsAwaited(command) ||
        !SameAsker(one.command, command) || !SameControl(one.command, command))
      continue;
    // Who repeats an order waits for either, on both channels; who has changed his mind, for the
    // last one.
    if (Closes(one.command.m_iYkYtOperate) != Closes(command.m_iYkYtOperate)) {
      one.heard = true;
      continue;
    }
    shared = one.shared = true;
    // The earlier copies take the new number: if 5 went out on both channels and 6 repeats it,
    // both become 6 and one answer serves them all.
    Join(one.order, order);
  }
  AwaitsControl = IsUnderWay;
  // The time-out comes from the port's protocol block and not from the command passed in: 30 there
  // gives the order a life of 30.5.
  const double life = SioParam[port].m_psVelox->ProvYkYtMsg.m_iTimeOut + kGrace;
  orders.push_back({port, owner, order, order, ++lastGiven, command, TimeEx2(), life});
  orders.back().shared = shared;
  return order;
}

unsigned LastAsked() { return lastGiven; }

OrderInHand::OrderInHand(unsigned given) : before_(std::exchange(inHand, given)) {}
OrderInHand::~OrderInHand() { inHand = before_; }
unsigned OrderInHand::Now() { return inHand; }

void RefuseOrder(int port, const PROV_YKYT_DEF& command) {
  VLOG("port %d: control %d is refused\n", port + 1, command.m_iYkYtPointIdx);
  Order refused{port, port, 0, 0, 0, command, 0, 0};
  Settle(refused, false);
}

// Returns whether an answer was passed on. False can also mean that a copy still waits or that
// nobody awaits the word.
bool Ended(int port, const ControlOrder& order, bool done, bool exact) {
  if (!IsVeloxPtr(port)) {
    ConsolePrint("TIP_(%04d): SendYkYtCommand2: commid=%d psVelox is NULL.\n", ProcessId(),
                 port + 1);
    return false;
  }
  const int last = SioParam[port].m_psVelox->ProvYkYtMsg.m_iYkYtPointIdx;
  ConsolePrint("SioParam[%d].m_psVelox->ProvYkYtMsg.m_iYkYtPointIdx =%d\n", port, last);
  UdpSendDebugF(kDebugSystem, "SioParam[%d].m_psVelox->ProvYkYtMsg.m_iYkYtPointIdx =%d\n", port,
                last);
  UdpSendDebugF(kDebugSystem, "pParam->m_iYkYtPnt=%d\n", order.control);
  UdpSendDebugF(kDebugSystem, "pParam->m_iYkYtOperate=%d\n", order.operation);
  const Order* const named = Given(order.given);
  if (!done && (named == nullptr || named->state == Order::kWaits)) ++refusals;
  // A success has to fit both step and direction, or it could confirm the wrong order. A failure,
  // unless exact, may fall on any waiting order of that control.
  Order* one = Find(port, order, done || exact ? 3 : 0);
  if (one != nullptr && !done && !IsDoneElsewhere(one->given))
    VLOG("port %d: control %d has failed\n", port + 1, order.control);
  return one != nullptr && Settle(*one, done);
}

void Prolong(int port, const ControlOrder& order, double seconds) {
  if (Order* one = Find(port, order, 3)) one->life = TimeEx2() - one->since + seconds;
}

// Also true when no entry has this number, as with the 0 that Asks returns for a refused order.
bool IsRefused(unsigned order) {
  return std::ranges::all_of(
      orders, [=](const Order& one) { return one.order != order || one.state == Order::kFailed; });
}

// What left last may yet reach its device over a line that has been silent since. This one undoes
// it then, and has to arrive behind it.
bool OrderMayLeave(unsigned given) {
  const Order* const one = Given(given);
  if (one == nullptr) return true;
  double& last = lastLeft[one->port];
  if (SioParam[one->port].PortRecvDataTime > last && IsDoneElsewhere(given)) return false;
  last = TimeEx2();
  return true;
}

bool Repeats(unsigned given, unsigned earlier) {
  const Order* one = Given(given);
  const Order* other = Given(earlier);
  return given > earlier && one != nullptr && other != nullptr && one->port == other->port &&
         SameAsker(one->command, other->command) && SameControl(one->command, other->command) &&
         Closes(one->command.m_iYkYtOperate) == Closes(other->command.m_iYkYtOperate);
}

// The earlier order stands in for the later one: both get one number, and the later entry stays
// only as a failed one, which no word from the driver can settle again.
void WaitsFor(unsigned given, unsigned earlier) {
  Order* one = Given(given);
  Order* other = Given(earlier);
  if (one == nullptr || other == nullptr) return;
  Join(other->order, one->order);
  for (Order& each : orders) {
    if (each.order != one->order) continue;
    each.shared = true;
    each.heard = false;  // he waits again, for whichever is done first
  }
  // Restarts the clock: an order given at 100 with a life of 30.5 and repeated at 120 now ends at
  // 150.5, not at 130.5.
  other->since = one->since;
  one->state = Order::kFailed;  // which nobody is told
}

void ExpireControls() {
  const double now = TimeEx2();
  const auto isLate = [now](const Order& one) {
    return one.state == Order::kWaits && IsOver(one, now);
  };
  for (std::size_t i = 0; i < orders.size(); ++i) {  // it may grow meanwhile
    if (!isLate(orders[i])) continue;
    VLOG("port %d: control %d is given up: no word on it in time\n", orders[i].port + 1,
         orders[i].command.m_iYkYtPointIdx);
    Settle(orders[i], false);
  }
  std::erase_if(orders, [now](const Order& one) { return IsOver(one, now); });
}

// The newest order of the pair decides unless it failed; an execution or cancellation there means
// that nothing is selected. The pointer leads into the list, so it has to be used before the list
// changes.
const PROV_YKYT_DEF* SelectionOn(int port) {
  const auto isPairs = [pair = SioParam[port].MasterPort](int line) {
    return SioParam[line].MasterPort == pair;
  };
  unsigned refused = 0;  // by one of two channels: the other one may have taken it
  for (auto one = orders.rbegin(); one != orders.rend(); ++one) {
    if (!isPairs(one->port) && !isPairs(one->owner)) continue;
    // Past a failure only a copy with the same number counts. If selection 7 failed on one line
    // and waits on the other, the other's command is returned; an order with a different number
    // ends the search.
    if (refused != 0 && one->order != refused) return nullptr;
    refused = one->order;
    if (one->state == Order::kFailed) continue;
    const bool selects = PhaseOf(one->command.m_iYkYtStep) == kSelect;
    return selects && !IsOver(*one, TimeEx2()) ? &one->command : nullptr;
  }
  return nullptr;
}

unsigned RefusedControls() { return refusals; }

// Nobody is told. The counters run on, so a number kept from before does not match a later order.
void ForgetControls() {
  orders.clear();
  std::ranges::fill(lastLeft, 0);
}
