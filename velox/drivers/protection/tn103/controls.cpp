// Remote controls: generic writes to group 11, the relay's confirmations, and the daily log of
// both. Every frame is remembered until it is answered, so that an answer belongs to the control
// that asked for it whatever has been given since.
#include "driverkit/controls/controls.h"

#include <algorithm>
#include <utility>

#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "drivers/protection/hosttext.h"
#include "drivers/protection/tn103/tn103.h"
#include "drivers/protection/tn103/tn103port.h"
#include "route/commands.h"

namespace tn103 {
namespace {

using kit::Control;

constexpr BYTE kDirect = 7;
constexpr BYTE kEmergencyStop = 8;
constexpr int kResetAll = 255;  // the control that resets every relay
constexpr BYTE kOff = 1;
constexpr BYTE kOn = 2;
constexpr std::size_t kInf = 5;
constexpr const char* kSteps[] = {"遥控选择", "遥控执行", "遥控撤消", "遥调选择",
                                  "遥调执行", "遥调撤消", "直控",     "遥调急停"};

// `what` stands before the time, `gap` around the path of a log that can't be opened.
void Log(Port& port, const std::string& what, int point, const char* gap) {
  const DAY_TIME now = LocalNow();
  port.controlLogs.prune(now);
  const std::string path = FilePath(Format(paths::kControlLog, now.Year, now.Month, now.Day));
  const std::string line =
      protection::HostText(Format("%s(%d:%d.%d), 端口号=%d, 控点号=%d\r\n", what.c_str(), now.Min,
                                  now.Sec, now.mSec, port.commid + 1, point));
  const File file(std::fopen(path.c_str(), "ab"));
  if (!file)
    ConsolePrint("打开文件%s%s%s失败\n", gap, path.c_str(), gap);
  else if (DailyFiles::takesMore(fileno(file.get())) &&
           (std::fputs(line.c_str(), file.get()) < 0 || std::fflush(file.get()) != 0))
    ConsolePrint("向文件 %s 写信息时失败\n", path.c_str());
}

void LogControl(Port& port, const Control& control) {
  const bool named = control.step >= 1 && control.step <= std::size(kSteps);
  Log(port,
      Format("NZ103 生成遥控遥调命令(遥控方式=%s, 操作状态=%s)",
             named ? kSteps[control.step - 1] : "未知", control.close() ? "控合" : "控分"),
      control.point, "");
}

void Report(const Port& port, const Control& control, bool done) {
  kit::Ended(port.commid, control, done);
}

// The relay that has a control, and the control's number among that relay's, from 1. The control
// before the first relay's first has the number 0, and is that relay's, too.
struct Owned {
  const Device* device = nullptr;
  int item = 0;
};
Owned OwnerOf(const Port& port, int point) {
  for (const Device& device : port.sDeviceCfg)
    if (const int place = device.points[kControls].placeOf(point - 1); place >= 0)
      return {&device, place + 1};
  if (port.sDeviceCfg.empty()) return {};
  const Device& first = port.sDeviceCfg.front();
  const kit::Share& controls = first.points[kControls];
  const bool resets = controls.empty() ? point == 0 || point == kResetAll : point == controls.at(0);
  return resets ? Owned{&first, point == kResetAll ? 1 : 0} : Owned{};
}

// Where a control goes. Entry 0 is the relay's reset.
struct Target {
  BYTE address;
  BYTE entry;
};

std::optional<Target> TargetOf(Port& port, const Control& control) {
  const auto [device, item] = OwnerOf(port, control.point);
  if (device == nullptr) {
    DebugPrint("ykyt point cannt arrange in config");
    return std::nullopt;
  }
  if (device->isInterrogated()) {
    ConsolePrint("pPortParam->sDeviceCfg[%d].Initdata = %d\n", device->index, 0);
    return std::nullopt;
  }
  if (item <= MapSize(port, *device, kControls)) {
    if (control.point == kResetAll) return Target{iec103::kEveryRelay, 0};
    if (item == 0) return Target{device->address, 0};
    const auto& map = device->model->m_bPointMap[kControls];
    const int number = map ? (*map)[item - 1].PointMap + 1 : item;
    const int entry = port.iYkYtPointType != 0 ? number : 2 * number - (control.close() ? 1 : 0);
    if (number >= 1 && entry <= 255) return Target{device->address, static_cast<BYTE>(entry)};
  }
  ConsolePrint("cannt find ykyt point %d\n", control.point);
  return std::nullopt;
}

Octets FrameOf(const Port& port, const Control& control, Target target) {
  if (target.entry == 0)
    return iec103::WriteByte(target.address, iec103::kWriteExecute, 0x10, kSystem, kResetEntry,
                             iec103::kUnsignedInteger, 1);
  BYTE inf = control.phase() == Control::kCancel ? iec103::kWriteAbort : iec103::kWriteExecute;
  if (control.phase() == Control::kSelect ||
      (control.step == kDirect && port.bDirectControlAsSelectAndExecProcess))
    inf = iec103::kWritePrepare;
  return iec103::WriteByte(target.address, inf, 0, kControls, target.entry, iec103::kDoublePoint,
                           control.close() ? kOn : kOff);
}

// Gives its mark; 0: it is refused.
BYTE Send(Port& port, const Control& control, const Octets& frame) {
  Device* device = port.device(Asdu{frame}.address());
  if (device != nullptr && control.phase() != Control::kCancel &&
      !port.roll.takesCommand(device->index, device->watch))
    return 0;
  const bool selects = Asdu{frame}.inf() == iec103::kWritePrepare;
  if (device != nullptr && selects && !device->write.mayBegin()) return 0;
  const BYTE mark = port.underWay.take(port.commid, control, TimeEx2());
  if (mark == 0 || !Queue(port, kit::kCommand, frame, {Tag::kControl, mark})) return 0;
  if (device != nullptr) device->write.controls(control.point, mark, selects);
  port.orders.add(mark, control, frame);
  return mark;
}

void ExecuteOrReport(Port& port, const protection::ControlOrders::Answer& answer) {
  const Control& control = answer.order.control;
  const Octets& frame = answer.order.asdu;
  if (Device* device = port.device(Asdu{frame}.address())) device->write.controlled(answer);
  const bool selected = Asdu{frame}.inf() == iec103::kWritePrepare;
  if (!selected || !answer.done || control.step != kDirect)
    return Report(port, control, answer.done);
  Octets execution = frame;
  execution[kInf] = iec103::kWriteExecute;
  const BYTE mark = Send(port, control, execution);
  if (mark == 0) return Report(port, control, false);
  port.underWay.goesOn(mark, answer.mark);
}

// False when the control is refused.
bool Operate(Port& port, const Control& control) {
  if (control.confirmation) DebugPrint("prov ack cannt used");
  if (control.confirmation || (control.operation != 1 && control.operation != 2)) return false;
  const std::optional<Target> target = TargetOf(port, control);
  if (!target) return false;
  LogControl(port, control);
  if (control.phase() == Control::kNone || control.step == kEmergencyStop || !port.tcp() ||
      !kit::IsInCharge(port.commid))
    return false;
  if (control.phase() == Control::kCancel) port.orders.cancel(control.point, port.underWay);
  if (target->entry != 0 || control.phase() == Control::kExecute)
    return Send(port, control, FrameOf(port, control, *target)) != 0;
  Report(port, control, true);
  return true;
}

}  // namespace

void Tn103YkYtAck(const Item& item) {
  Port& port = item.port;
  const DataSet& set = item.set;
  const BYTE inf = item.asdu.inf();
  const bool confirms = inf >= iec103::kWritePrepare && inf <= iec103::kWriteAbort;
  if (confirms && set.kod != iec103::kActualValue) return;
  const int step = port.iYkYtPointType != 0 ? 1 : 2;
  int point = 0;
  for (const Value& value : item.values) {
    const int entry = set.entry + step * value.index;
    const int number = port.iYkYtPointType != 0 ? entry : (entry + 1) / 2;
    const int offset = GetPointFromMap(port, item.device, kControls, number - 1).offset;
    if (!confirms || offset < 0 || value.iDataType != Value::kState) continue;
    point = item.placed(offset) + 1;
    const protection::ControlWord word{
        .group = set.group,
        .entry = static_cast<BYTE>(entry),
        .type = set.type,
        .raw = Asdu{set.data}[static_cast<std::size_t>(value.index) * set.size],
        .closed = value.known() ? std::optional(value.on()) : std::nullopt};
    if (const auto answer = port.orders.answered(item.asdu, &word, TimeEx2()))
      ExecuteOrReport(port, *answer);
  }
  Log(port, "TN103 收到遥控遥调返校信号", point, " ");
}

// Without data sets an answer is a refusal, or for a cancellation or a reset.
bool ControlAnswered(Port& port, const Asdu& asdu) {
  const BYTE mark = port.asked.mark;
  iec103::SetWalk walk{asdu, kDialect};
  DataSet set;
  const bool has = walk.next(set);
  const bool bare = asdu.size() <= iec103::SetWalk::kFirstSet;
  if (port.orders.sent(mark) && (has ? set.group != kControls : bare)) {
    const protection::ControlWord word{set.group, set.entry, set.type, Asdu{set.data}[0], {}};
    if (const auto answer = port.orders.answered(asdu, has ? &word : nullptr, TimeEx2()))
      ExecuteOrReport(port, *answer);
  }
  return !port.orders.sent(mark);
}

void FailControl(Port& port, BYTE mark) {
  if (const auto control = port.orders.lost(mark)) Report(port, *control, false);
}

void FailControls(Port& port) {
  for (const Control& control : port.orders.cut()) Report(port, control, false);
}

}  // namespace tn103

void Tn103YkYtProcess(int commid, unsigned char* buf, int len) {
  tn103::Port* port = tn103::PortOf(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port != nullptr && control && !tn103::Operate(*port, *control))
    tn103::Report(*port, *control, false);
}
