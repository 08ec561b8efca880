// Remote controls are generic writes of one byte: with confirmation to select, with execution to
// operate, an abort to cancel. One control that no group holds resets the relay's indications.
#include "driverkit/controls/controls.h"

#include <optional>

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/protection/net103/net103.h"
#include "drivers/protection/net103/port.h"
#include "records/state.h"
#include "route/commands.h"

namespace net103 {
namespace {

// The number of the control whose point is 256, as points count from 1.
constexpr int kResetControl = 255;  // from 0
constexpr BYTE kDirect = 7;
// The codes of the incoming control. The value for the relay runs the other way: CarryOut() writes
// 2 to close and 1 to open.
enum OPERATION : BYTE { kClose = 1, kOpen = 2 };

// Where runs overlap, FindTarget() takes the first row that holds the control. Net103YkYtAck()
// uses the types to recognise replies about controls.
const struct ControlGroup {
  kit::Share NET103YKDEF::*run;
  BYTE type;
  BYTE dataType;
} kControlGroups[] = {
    {&NET103YKDEF::switches, GROUP_SWITCHES, iec103::kDoublePoint},
    {&NET103YKDEF::taps, GROUP_TAPS, iec103::kUnsignedInteger},
    {&NET103YKDEF::straps, GROUP_PROTECT_DI, iec103::kDoublePoint},
};

// By the control's phase.
const struct {
  // The rows are indexed with control.phase() and have to stay in the order of the phases; the
  // first one fills place 0.
  BYTE inf;
  const char* badOperation;
} kPhases[] = {
    {0, ""},
    {iec103::kWritePrepare, "下发确认控制分合出现错误数据!"},
    {iec103::kWriteExecute, "出现下发控制分合的错误!"},
    {iec103::kWriteAbort, "下发控制分合出现错误!"},
};

struct Target {
  const DEVICEDEF* device;
  BYTE type;  // of its group
  // An int, since a long run can give more than a byte holds; CarryOut() refuses what is above
  // 255.
  int entry;
  BYTE dataType;
};

std::optional<Target> FindTarget(const NET103PORTPARAM& port, int control) {
  for (const DEVICEDEF& device : port.sDeviceCfg) {
    const ENTRYMAP& map = device.iYkInf;
    // The map names the entry itself, while a run counts from 1: control 14 in a run that begins
    // at control 10 has place 4 and entry 5. A place past the last entry of the map is left to the
    // runs.
    if (const int k = map.points.placeOf(control); k >= 0 && k < std::ssize(map.entries))
      return Target{&device, GROUP_SWITCHES, map.entries[k], iec103::kDoublePoint};
    for (const auto& group : kControlGroups) {
      if (const int k = (device.sYkGroup.*group.run).placeOf(control); k >= 0)
        return Target{&device, group.type, k + 1,
                      port.headed() ? BYTE{iec103::kDoublePoint} : group.dataType};
    }
  }
  return std::nullopt;
}

bool QueueControl(NET103PORTPARAM& port, const DEVICEDEF& device, const kit::Control& control,
                  const Octets& asdu) {
  // An abort is let through even when the relay takes no commands at the moment.
  if (control.phase() != kit::Control::kCancel &&
      !port.roll.takesCommand(device.index, device.watch))
    return false;
  protection::SettingsWrite& write = port.sDeviceCfg[device.index].write;
  const bool selects = control.phase() == kit::Control::kSelect;
  if (selects && !write.mayBegin()) return false;
  // The mark travels as the second byte of the tag, where ControlMayLeave() finds it again, and
  // orders keeps the control under it. 0 means that there is none to be had.
  const BYTE mark = port.underWay.take(port.commid, control, TimeEx2());
  if (mark == 0 || !QueueFor(port, kit::kCommand, device, asdu, {TAG::kControl, mark}))
    return false;
  write.controls(control.point, mark, selects);
  port.orders.add(mark, control, asdu, device.index);
  return true;
}

// It goes to the port's first relay.
bool Reset(NET103PORTPARAM& port, const kit::Control& control) {
  // A selection succeeds at once and an abort has nothing to undo; the execution alone is sent to
  // a relay.
  if (control.phase() == kit::Control::kSelect) kit::Ended(port.commid, control, true);
  if (control.phase() != kit::Control::kExecute) return true;
  // Address 0 ahead of other relays stands for no relay, so the second one gets the reset.
  const bool placeHolder = port.sDeviceCfg[0].bStartProtectAddr == 0 && port.bDeviceNum() > 1;
  const DEVICEDEF& device = port.sDeviceCfg[placeHolder ? 1 : 0];
  const BYTE dataType =
      control.step == kDirect && port.headed() ? iec103::kDoublePoint : iec103::kUnsignedInteger;
  return QueueControl(
      port, device, control,
      iec103::WriteByte(device.address(), iec103::kWriteExecute, 0x10, 0, 6, dataType, 1));
}

bool CarryOut(NET103PORTPARAM& port, const kit::Control& control) {
  if (port.sDeviceCfg.empty() || control.point < 1 || control.step < 1 || control.step > kDirect)
    return false;
  const int number = std::min(control.point, 1 << 24) - 1;
  const auto target = FindTarget(port, number);
  if (!target) {
    // Asked after FindTarget(), so a relay that has this number among its own controls keeps it.
    if (number == kResetControl) return Reset(port, control);
    const DEVICEDEF& last = port.sDeviceCfg.back();
    ConsolePrint("ykytpnt=%d,i=%d,iYKKGStartNo=%d\n", control.point - 1, last.index,
                 last.sYkGroup.switches.at(0));
    DebugPrint("遥控点号出现错误!");
    return false;
  }
  const DEVICEDEF& device = *target->device;
  const BYTE group = FindGroupNo(device, target->type);
  if (group == GROUP_UNKNOWN || target->entry > 0xFF) return false;
  const auto& phase = kPhases[control.phase()];
  if (control.operation != kClose && control.operation != kOpen) {
    DebugPrint(phase.badOperation);
    return false;
  }
  return QueueControl(
      port, device, control,
      iec103::WriteByte(device.address(), phase.inf, 0, group, static_cast<BYTE>(target->entry),
                        target->dataType, control.close() ? 2 : 1));
}

// What the relay says it has selected or done; nothing when that can't be told.
std::optional<bool> ClosedBy(const Reply& reply, const iec103::DataSet& set) {
  const auto value = iec103::Decode(set, 0, reply.port.dialect, reply.now);
  if (value && value->iDataType == iec103::Value::kUnsigned) return value->uValue != 0;
  if (value && value->iDataType == iec103::Value::kState && value->known()) return value->on();
  return std::nullopt;
}

}  // namespace

void FailControl(NET103PORTPARAM& port, BYTE mark) {
  if (const auto control = port.orders.lost(mark)) kit::Ended(port.commid, *control, false);
}

void FailControls(NET103PORTPARAM& port) {
  for (const kit::Control& control : port.orders.cut()) kit::Ended(port.commid, control, false);
}

bool ControlMayLeave(NET103PORTPARAM& port, kit::Command& command, double now) {
  const BYTE mark = command.tag[1];
  // Checked again at the moment of leaving, because the port may no longer be in charge since the
  // control was queued. The control is then reported as failed instead of being sent.
  if (port.underWay.leaves(command, mark, now) && kit::IsInCharge(port.commid)) {
    port.orders.leaves(mark, now);
    if (!command.repeat) command.waits = kit::kControlWaits;
    return true;
  }
  FailControl(port, mark);
  return false;
}

bool Net103YkYtAck(const Reply& reply) {
  const Asdu& asdu = reply.asdu;
  NET103PORTPARAM& port = reply.port;
  // A reply too short to hold a data set is matched by its ASDU alone, without a control word.
  const bool bare = asdu.size() <= iec103::SetWalk::kFirstSet;
  iec103::DataSet set;
  if (!bare && !reply.walk().next(set)) return false;
  if (asdu.cot() == iec103::kWriteRefused) DebugPrint("通用写命令被否认!");
  const protection::ControlWord word{.group = set.group,
                                     .entry = set.entry,
                                     .type = set.type,
                                     .raw = Asdu{set.data}[0],
                                     .closed = ClosedBy(reply, set)};
  const auto answer =
      port.orders.answered(asdu, bare ? nullptr : &word, TimeEx2(), reply.device.index);
  if (answer) {
    reply.device.write.controlled(*answer);
    kit::Ended(port.commid, answer->order.control, answer->done);
  }
  const BYTE type = FindGroupType(reply.device, asdu.firstGroup());
  // True also for a reply that matches no order, if it is bare or its first group is one of
  // controls.
  return bare || answer || std::ranges::count(kControlGroups, type, &ControlGroup::type) != 0;
}

}  // namespace net103

void Net103YkYtProcess(int commid, unsigned char* buf, int len) {
  using namespace net103;
  // Comes first, so that the controls of an ended connection are failed before this one joins the
  // orders.
  NET103PORTPARAM* port = MasterPortOf(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port == nullptr || !control) return;
  ConsolePrint("行至399行,iDirect=%d\n", control->confirmation);
  if (control->confirmation) return DebugPrint("出现转发返校!");
  const bool cancels = control->phase() == kit::Control::kCancel;
  // Ahead of the abort itself: earlier orders for the point are cancelled before the abort takes a
  // mark of its own.
  if (cancels) port->orders.cancel(control->point, port->underWay);
  // A failure to queue is reported here. For a selection or an execution that was queued, the
  // result follows from Net103YkYtAck() or from FailControl() and FailControls().
  if (!kit::IsInCharge(commid) || !CarryOut(*port, *control))
    kit::Ended(commid, *control, false);
  else if (cancels)  // whatever the relay says to it
    kit::Ended(commid, *control, true);
}
