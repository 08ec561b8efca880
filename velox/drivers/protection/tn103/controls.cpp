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
constexpr std::size_t kMostUnderWay = 64;
constexpr const char* kSteps[] = {"遥控选择", "遥控执行", "遥控撤消", "遥调选择",
                                  "遥调执行", "遥调撤消", "直控",     "遥调急停"};

// `what` stands before the time, `gap` around the path of a log that can't be opened.
void Log(const std::string& what, int commid, int point, const char* gap) {
  const DAY_TIME now = LocalNow();
  const std::string path = FilePath(Format(paths::kControlLog, now.Year, now.Month, now.Day));
  const std::string line =
      protection::HostText(Format("%s(%d:%d.%d), 端口号=%d, 控点号=%d\r\n", what.c_str(), now.Min,
                                  now.Sec, now.mSec, commid + 1, point));
  const File file(std::fopen(path.c_str(), "ab"));
  if (!file)
    ConsolePrint("打开文件%s%s%s失败\n", gap, path.c_str(), gap);
  else if (std::fputs(line.c_str(), file.get()) < 0 || std::fflush(file.get()) != 0)
    ConsolePrint("向文件 %s 写信息时失败\n", path.c_str());
}

void LogControl(int commid, const Control& control) {
  const bool named = control.step >= 1 && control.step <= std::size(kSteps);
  Log(Format("NZ103 生成遥控遥调命令(遥控方式=%s, 操作状态=%s)",
             named ? kSteps[control.step - 1] : "未知", control.close() ? "控合" : "控分"),
      commid, control.point, "");
}

void Report(const Port& port, const Control& control, bool done) {
  SendYkYtProvResponse(port.commid, control.step, static_cast<WORD>(control.point),
                       control.operation, done);
}

// Whose control it is, and which one of its own, from 1. The one before the first relay's first is
// 0, and belongs to that relay, too.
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
  if (!device->Initdata) {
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

bool Send(Port& port, const Control& control, Octets frame) {
  const double now = TimeEx2();
  Device* device = port.device(Asdu{frame}.address());
  if (device != nullptr && control.phase() != Control::kCancel &&
      !port.roll.takesCommand(device->index, device->watch))
    return false;
  std::erase_if(port.controls, [&](const ControlUnderWay& old) {
    return old.sent && kit::Passed(now, old.since, kit::kLongestWait);
  });
  if (port.controls.size() >= kMostUnderWay) return false;
  const BYTE mark = port.underWay.take(port.commid, control, now);
  if (mark == 0 || !Queue(port, kit::kCommand, frame, {Tag::kControl, mark})) return false;
  port.controls.push_back({control, std::move(frame), mark});
  return true;
}

// An answer may bring the next control at once, so the one it is about has left the list by then.
template <class Wanted>
std::optional<ControlUnderWay> Take(Port& port, Wanted wanted) {
  const auto found = std::find_if(port.controls.rbegin(), port.controls.rend(), wanted);
  if (found == port.controls.rend()) return std::nullopt;
  ControlUnderWay taken = std::move(*found);
  port.controls.erase(std::next(found).base());
  return taken;
}

int NumberOf(const Port& port, int entry) {
  return port.iYkYtPointType != 0 ? entry : (entry + 1) / 2;
}

void Confirmed(Port& port, ControlUnderWay asked, const Asdu& answer, const Value& state) {
  const Control& control = asked.control;
  if (answer.inf() != iec103::kWritePrepare)
    return Report(port, control, answer.cot() != iec103::kWriteRefused);
  const DWORD wanted = (control.close() ? kOn : kOff) - (state.iBinaryNum == 1 ? 1 : 0);
  const bool selected = answer.cot() == iec103::kWriteConfirmed && state.uValue == wanted;
  if (!selected || control.step != kDirect) return Report(port, control, selected);
  asked.frame[kInf] = iec103::kWriteExecute;
  if (kit::Passed(TimeEx2(), asked.since, kit::kLongestWait) || !Send(port, control, asked.frame))
    Report(port, control, false);
}

// False when the control is refused.
bool Operate(Port& port, const Control& control) {
  if (control.confirmation) DebugPrint("prov ack cannt used");
  if (control.confirmation || (control.operation != 1 && control.operation != 2)) return false;
  const std::optional<Target> target = TargetOf(port, control);
  if (!target) return false;
  LogControl(port.commid, control);
  if (control.phase() == Control::kNone || control.step == kEmergencyStop || !port.tcp() ||
      !kit::IsInCharge(port.commid))
    return false;
  if (target->entry != 0 || control.phase() == Control::kExecute)
    return Send(port, control, FrameOf(port, control, *target));
  kit::AnswerControl(port.commid, control.step, control.point, control.operation);
  return true;
}

}  // namespace

void Tn103YkYtAck(const Item& item) {
  Port& port = item.port;
  const BYTE inf = item.asdu.inf();
  const bool confirms = inf >= iec103::kWritePrepare && inf <= iec103::kWriteAbort;
  if (confirms && item.set.kod != iec103::kActualValue) return;
  int point = 0;
  for (const Value& value : item.values) {
    const int number = NumberOf(port, item.set.entry) + value.index;
    const int offset = GetPointFromMap(port, item.device, kControls, number - 1).offset;
    if (!confirms || offset < 0 || value.iDataType != Value::kState) continue;
    point = item.placed(offset) + 1;
    auto asked = Take(port, [&](const ControlUnderWay& one) {
      const Asdu frame{one.frame};
      return one.sent && frame.address() == item.device.address && frame.inf() == inf &&
             frame.firstGroup() == kControls && NumberOf(port, frame.firstEntry()) == number;
    });
    if (asked) Confirmed(port, std::move(*asked), item.asdu, value);
  }
  Log("TN103 收到遥控遥调返校信号", port.commid, point, " ");
}

void ControlLeaves(Port& port, BYTE mark) {
  for (ControlUnderWay& one : port.controls) {
    if (one.mark != mark) continue;
    one.sent = true;
    one.since = TimeEx2();
  }
}

// What no data set of group 11 has settled: a bare refusal, a reset, and a cancellation, for
// which any answer will do.
void ControlAnswered(Port& port, BYTE mark, const Asdu& answer) {
  const bool refused = answer.cot() == iec103::kWriteRefused;
  const auto asked = Take(port, [&](const ControlUnderWay& one) {
    const Asdu frame{one.frame};
    if (one.mark != mark || !one.sent) return false;
    if (!refused && frame.inf() == iec103::kWriteAbort) return true;
    return frame.inf() == answer.inf() && (refused || frame.firstGroup() == kSystem);
  });
  if (asked) Report(port, asked->control, !refused);
}

void FailControl(Port& port, BYTE mark) {
  const auto asked = Take(port, [&](const ControlUnderWay& one) { return one.mark == mark; });
  if (asked) Report(port, asked->control, false);
}

void FailControls(Port& port) {
  if (port.controls.empty()) return;
  for (const ControlUnderWay& one : std::exchange(port.controls, {}))
    if (!one.sent || !kit::Passed(TimeEx2(), one.since, kit::kLongestWait))
      Report(port, one.control, false);
}

}  // namespace tn103

void Tn103YkYtProcess(int commid, unsigned char* buf, int len) {
  tn103::Port* port = tn103::PortOf(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port != nullptr && control && !tn103::Operate(*port, *control))
    tn103::Report(*port, *control, false);
}
