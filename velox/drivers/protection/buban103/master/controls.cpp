// Remote controls. Each is pending from its order to the relay's word on it, and whoever gave it
// hears that word, or a refusal when there is none. A relay that wants its controls selected gets
// a selection before an execution that has had none.
//
// The last order is in force, and a breaker may have one control to close and another to open. So
// each leaves behind what its relay was told before. But PLCs write their outputs in each cycle,
// and whatever the line doesn't take would keep everybody's orders waiting, and the words on them.
// So of equal orders two leave, and a third ends as the second does. Where others came between, it
// leaves again once the relay has told of an earlier one, or after a quarter of its time. A new
// order waits for neither: those that are held back leave at once, ahead of it.
#include "base/time/xtime.h"
#include "driverkit/controls/underway.h"
#include "drivers/protection/buban103/master/master.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "route/askers.h"

namespace buban103 {
namespace {

using kit::Control;

constexpr std::size_t kMostPending = 64;

const DBINFO* UnitOf(const DEVDEF& device, int number) {
  if (!device.model || number <= device.firstControl) return nullptr;
  const std::size_t index = number - 1 - device.firstControl;
  return index < device.model->controls.size() ? &device.model->controls[index] : nullptr;
}

bool Selects(const DBINFO& unit) { return unit.selects && unit.u8Asdu != iec103::kGeneralCommand; }

BYTE ServiceOf(const DBINFO& unit, Control::Phase phase) {
  if (phase == Control::kSelect) return iec103::kWritePrepare;
  if (phase == Control::kCancel) return iec103::kWriteAbort;
  return unit.selects ? iec103::kWriteExecute : iec103::kWriteEntry;
}

// Empty for a unit that can't be operated.
Octets CommandOf(const DEVDEF& device, const DBINFO& unit, Control::Phase phase, bool close,
                 BYTE rii) {
  const BYTE address = device.m_u8DevAddr;
  BYTE order = close ? 2 : 1;
  if (unit.generic()) {
    const auto set = PackOneValueIntoPackage(unit, {.type = 1, .value = close ? 1.0F : 0.0F});
    if (!set) return {};
    Octets asdu = iec103::GenericWrite(address, ServiceOf(unit, phase), rii);
    AppendSet(asdu, *set);
    return asdu;
  }
  if (unit.u8Asdu == iec103::kGeneralCommand)
    return {unit.u8Asdu, kOneObject, kCommand, address, unit.u8Fun, unit.u8Inf, order, rii};
  if (unit.u8Asdu != kBreakerControl && unit.u8Asdu != kTapControl) return {};
  if (phase != Control::kExecute) order |= kSelectBit;
  if (phase == Control::kCancel) order |= kCancelBit;
  return {unit.u8Asdu, kOneObject, kRemoteOperation, address, unit.u8Fun, unit.u8Inf, order, rii};
}

bool Queue(Port& port, PendingControl& control) {
  const DEVDEF& device = *control.device;
  const Octets asdu = CommandOf(device, *UnitOf(device, control.order.point), control.phase,
                                control.order.close(), control.rii);
  if (asdu.empty() || !MakeBuban103LinkCommand(port, device, asdu, kit::kCommand, control.rii))
    return false;
  if (Asdu{asdu}.type() == iec103::kGenericData)
    HeldBy(port, device)
        .controls.ordered(control.order.point, control.rii, control.phase == Control::kSelect);
  control.state = PendingControl::kQueued;
  return true;
}

BYTE NextRii(Port& port) {
  do {
    port.controlRii = port.controlRii % (kHostRii - 1) + 1;
  } while (std::ranges::count(port.controls, port.controlRii, &PendingControl::rii) != 0);
  return port.controlRii;
}

bool Send(Port& port, PendingControl control) {
  if (port.controls.size() >= kMostPending) return false;
  control.rii = NextRii(port);
  control.waits = true;
  if (control.state != PendingControl::kHeldBack && !Queue(port, control)) return false;
  port.controls.push_back(control);
  return true;
}

// Telling may bring the next order, so the list is in order before.
void Finish(Port& port, std::vector<PendingControl>::iterator pending, bool done) {
  PendingControl control = *pending;
  port.controls.erase(pending);
  if (done && control.phase == Control::kSelect) {
    if (control.order.phase() == Control::kExecute) {
      control.phase = Control::kExecute;
      if (Send(port, control)) return;
      done = false;
    } else {
      control.device->chosen.taken(control.order, TimeEx2());
    }
  } else if (done) {
    HeldBy(port, *control.device).controls.ended(control.order.point, control.rii);
  }
  if (control.answered) kit::Ended(port.commid, control.order, done);
}

// Whether this is the relay's answer to the control: its word on it then.
std::optional<bool> VerdictOn(const PendingControl& control, const Asdu& asdu) {
  const DBINFO& unit = *UnitOf(*control.device, control.order.point);
  const BYTE cause = asdu.cot();
  if (unit.generic()) {
    if (asdu.type() != unit.u8Asdu || asdu.rii() != control.rii ||
        asdu.inf() != ServiceOf(unit, control.phase))
      return std::nullopt;
    return cause == iec103::kWrite || cause == iec103::kWriteConfirmed;
  }
  if (asdu.fun() != unit.u8Fun || asdu.inf() != unit.u8Inf) return std::nullopt;
  if (unit.u8Asdu == iec103::kGeneralCommand) {
    constexpr std::size_t kSin = 11;
    if (asdu.type() != kTimeTagged || (cause != kCommand && cause != kCommandRefused) ||
        asdu[kSin] != control.rii)
      return std::nullopt;
    return cause == kCommand;
  }
  if (asdu.type() != unit.u8Asdu || asdu[7] != control.rii) return std::nullopt;
  return cause == kCommand || cause == kRemoteOperation;
}

// A cancellation withdraws all that is pending for its breaker, an execution the opposite of it.
// What hasn't left stays here, and a selection that is on its way leads to no execution.
void WithdrawFor(Port& port, const Control& order) {
  const bool all = order.phase() == Control::kCancel;
  for (const PendingControl& control : std::vector(port.controls)) {
    const bool opposite =
        control.phase != Control::kCancel && control.order.operation != order.operation;
    if (control.order.point == order.point && (all || opposite) &&
        (control.state != PendingControl::kSent || control.phase == Control::kSelect))
      FailControl(port, control.rii);
  }
}

// A relay is asked at least so often while it owes the word on an order, and so long it holds back
// the last one. A quarter of the time that an order has.
double LongestOwed(const Port& port) { return kit::ControlLife(port.commid) / 4; }

// Of the orders that are held back, those whose relay has told enough of what they repeat, or which
// nobody has repeated for long, in their turns. All of them, when another one for it leaves.
void LetLeave(Port& port, const DEVDEF& device, bool all) {
  for (PendingControl& held : port.controls) {
    if (held.state != PendingControl::kHeldBack || held.device != &device) continue;
    const Control& order = held.order;
    const auto alike = std::ranges::count_if(port.controls, [&](const PendingControl& one) {
      return one.state != PendingControl::kHeldBack && one.waits &&
             one.order.point == order.point && Repeats(order.given, one.order.given);
    });
    const bool chooses = held.phase == Control::kSelect && UnitOf(device, order.point)->generic();
    if (chooses && IsBeingWritten(port, device)) return;
    const bool waits =
        alike >= kit::kMostAlike && !kit::Passed(TimeEx2(), held.since, LongestOwed(port));
    if ((!all && waits) || !Queue(port, held)) return;
  }
}

bool HoldsBack(const Port& port, const DEVDEF& device) {
  return std::ranges::any_of(port.controls, [&](const PendingControl& one) {
    return one.state == PendingControl::kHeldBack && one.device == &device;
  });
}

// The others for its relay are in front of it.
void GoesLast(Port& port, std::vector<PendingControl>::iterator control) {
  const DEVDEF* const device = control->device;
  for (PendingControl& one : port.controls) one.followed |= one.device == device;
  control->followed = false;
  if (control->state == PendingControl::kQueued && HoldsBack(port, *device)) {
    control->state = PendingControl::kHeldBack;
    control->rii = NextRii(port);  // so its frame doesn't leave
  } else if (control->state == PendingControl::kQueued) {
    PutCmdsLast(port.commid, kit::kCommand, static_cast<WORD>(control->rii << 8));
  }
  std::rotate(control, control + 1, port.controls.end());
}

// A repeat joins the last one that it repeats, which goes last when it hasn't left yet.
enum class Place { kJoins, kWaits, kLeaves };
Place TakePlace(Port& port, const Control& order) {
  int alike = 0;
  auto last = port.controls.end();
  for (auto control = port.controls.begin(); control != port.controls.end(); ++control) {
    const Control& one = control->order;
    if (one.point != order.point) continue;
    // An execution needs its own selection.
    control->waits &= one.phase() == order.phase() && one.close() == order.close();
    if (!control->waits || !Repeats(order.given, one.given)) continue;
    ++alike;
    last = control;
  }
  if (alike < kit::kMostAlike)
    return alike > 0 && HoldsBack(port, *last->device) ? Place::kWaits : Place::kLeaves;
  const bool left = last->state == PendingControl::kSent;
  if (left && last->followed) return Place::kWaits;
  WaitsFor(order.given, last->order.given);
  if (left) return Place::kJoins;
  last->since = TimeEx2();
  if (last->followed) GoesLast(port, last);
  return Place::kJoins;
}

}  // namespace

bool Operate(Port& port, const Control& order, bool answered) {
  const auto device = std::ranges::find_if(
      port.m_psDev, [&](const DEVDEF& one) { return UnitOf(one, order.point) != nullptr; });
  Control::Phase phase = order.phase();
  if (device == port.m_psDev.end() || phase == Control::kNone) return false;
  if (phase == Control::kCancel)
    WithdrawFor(port, order);
  else if (order.operation != 1 && order.operation != 2)
    return false;
  const DBINFO& unit = *UnitOf(*device, order.point);
  if (!kit::IsInCharge(port.commid) || !port.station(device->m_uchLinkAddr)->takesControl() ||
      CommandOf(*device, unit, phase, true, 0).empty())
    return false;
  const Place place = TakePlace(port, order);
  if (place == Place::kJoins) return true;

  if (Selects(unit)) {
    const auto chosen = device->chosen.at(port.commid, order.point, TimeEx2());
    if (phase == Control::kExecute && chosen && chosen->operation != order.operation) return false;
    if (phase == Control::kExecute && !chosen) phase = Control::kSelect;
    // The execution of the write would carry out the selection.
    if (phase == Control::kSelect && unit.generic() && IsBeingWritten(port, *device)) return false;
    device->chosen.forget();
  } else if (phase != Control::kExecute) {
    if (answered) kit::Ended(port.commid, order, true);
    return true;
  }
  port.lastOrder = TimeEx2();
  if (place == Place::kLeaves) LetLeave(port, *device, true);
  const bool sent = Send(port, {.device = &*device,
                                .order = order,
                                .phase = phase,
                                .since = port.lastOrder,
                                .answered = answered,
                                .state = place == Place::kWaits ? PendingControl::kHeldBack
                                                                : PendingControl::kQueued});
  if (sent) GoesLast(port, port.controls.end() - 1);
  if (sent && order.phase() == Control::kExecute) WithdrawFor(port, order);
  return sent;
}

void TakeControl(Port& port, const Control& order) {
  if (!Operate(port, order, true)) kit::Ended(port.commid, order, false);
}

bool ControlMayLeave(Port& port, BYTE rii) {
  const auto control = std::ranges::find(port.controls, rii, &PendingControl::rii);
  if (control == port.controls.end()) return false;
  if (!OrderMayLeave(control->order.given)) {
    Finish(port, control, false);
    return false;
  }
  control->state = PendingControl::kSent;
  return true;
}

void NoteAllTold(Port& port, const Station& station) {
  for (PendingControl& control : port.controls)
    if (control.state == PendingControl::kSent &&
        std::ranges::count(station.relays, control.device) != 0)
      control.waits = false;
}

void FailControl(Port& port, BYTE rii) {
  const auto control = std::ranges::find(port.controls, rii, &PendingControl::rii);
  if (control != port.controls.end()) Finish(port, control, false);
}

void FailControls(Port& port, double now, bool all) {
  const double life = kit::ControlLife(port.commid);
  for (const PendingControl& control : std::vector(port.controls))
    if (all || kit::Passed(now, control.since, life)) FailControl(port, control.rii);
}

void LetControlsLeave(Port& port) {
  for (const DEVDEF& device : port.m_psDev) LetLeave(port, device, false);
}

const DEVDEF* OwesWord(Port& port, double now) {
  const auto owes = std::ranges::find_if(port.controls, [&](const PendingControl& control) {
    const Station& station = *port.station(control.device->m_uchLinkAddr);
    return control.state == PendingControl::kSent && station.linked &&
           kit::Passed(now, station.lastExchange, LongestOwed(port));
  });
  return owes == port.controls.end() ? nullptr : owes->device;
}

bool IsBeingOperated(const Port& port, const DEVDEF& device) {
  const protection::SelectedControls& selected = HeldBy(port, device).controls;
  return std::ranges::any_of(port.controls, [&](const PendingControl& control) {
    return control.device == &device && control.phase == Control::kSelect &&
           control.order.phase() == Control::kExecute && selected.has(control.order.point);
  });
}

bool TakeControlAnswer(Port& port, DEVDEF& device, const Asdu& asdu) {
  for (auto control = port.controls.begin(); control != port.controls.end(); ++control) {
    if (control->device != &device || control->state != PendingControl::kSent) continue;
    if (const auto verdict = VerdictOn(*control, asdu)) {
      Finish(port, control, *verdict);
      return true;
    }
  }
  // The late answer to a control says nothing about a write of settings.
  const GROUPINFO* group = device.model->group(asdu.firstGroup());
  return asdu.type() == iec103::kGenericData && asdu.inf() >= iec103::kWriteEntry &&
         asdu.size() > iec103::SetWalk::kFirstSet && group != nullptr &&
         group->m_iDataType != GROUP_SETTINGS;
}

}  // namespace buban103
