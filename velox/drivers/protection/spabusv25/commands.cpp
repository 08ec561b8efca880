// What comes from above: remote controls, and the protection host's reads and writes of settings.
#include "route/commands.h"

#include <algorithm>
#include <cmath>

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "drivers/protection/spabusv25/port.h"
#include "drivers/protection/spabusv25/spabusv25.h"
#include "port/portqueue.h"

namespace spabus {
namespace {

using kit::Control;

constexpr int kNoSelection = 1000000;  // as a select number: the relay needs none
constexpr WORD kChangePause = 200;
constexpr std::size_t kLongestLine = 199;
constexpr double kRequestSeconds = 300;
enum HostFunction : DWORD { kReadSettings = 1, kWriteAll = 21, kWriteOne = 22 };

// Controls are numbered from 1 across the port's relays: with firstControl 10, control 11 is index
// 0. Null when the control isn't this relay's.
const SPAYKPARAM* UnitOf(const Device& device, int control) {
  const int index = control - device.firstControl - 1;
  return index >= 0 && index < std::ssize(device.controls) ? &device.controls[index] : nullptr;
}

// `close` counts as 0 or 1 and steps from the number for opening to the one behind it, for
// closing.
int NumberFor(const SPAYKPARAM& unit, Control::Phase phase, bool close) {
  return unit.wDataNo[phase == Control::kCancel   ? SPAYKPARAM::kCancel
                      : phase == Control::kSelect ? SPAYKPARAM::kSelectOpen + close
                                                  : SPAYKPARAM::kOpen + close];
}

std::string ControlBody(const SPAYKPARAM& unit, int number) {
  return "W" + Address({unit.bDataType, unit.bChannelNo, number, 1}) + ":1";
}

// What hasn't left yet doesn't leave any more, also behind what has left ahead of it.
void Withdraw(Port& port, int control) {
  port.controls.cancel(control);
  if (port.ahead && port.asked.control.point == control) port.controls.end(port.asked.mark);
}

// False when it is refused.
bool Operate(Port& port, const Control& control) {
  // UnitOf() has found the control on this device, so the dereference below can't meet a null.
  const auto device = std::ranges::find_if(
      port.psDevices, [&](const Device& one) { return UnitOf(one, control.point) != nullptr; });
  if (device == port.psDevices.end()) return false;
  const SPAYKPARAM& unit = *UnitOf(*device, control.point);
  const Control::Phase phase = control.phase();
  if (phase == Control::kCancel) Withdraw(port, control.point);
  const int number = NumberFor(unit, phase, control.close());
  const bool channel = unit.bChannelNo >= 0 && unit.bChannelNo <= 999;
  const bool writable = channel && number > 0 && number < kNoSelection;
  // A cancellation without a usable number sends no frame, and so no answer could end it. The
  // queued order has been withdrawn above, and it is ended here.
  if (phase == Control::kCancel && !writable) kit::Ended(port.commid, control, true);
  if (phase == Control::kNone || (phase == Control::kCancel && !writable)) return true;
  if (phase != Control::kCancel && control.operation != 1 && control.operation != 2) return false;
  if (!kit::IsInCharge(port.commid)) return false;
  // With 1000000 as its select number the relay needs no selection: it is reported as ended at
  // once, and nothing is queued.
  if (phase == Control::kSelect && channel && number == kNoSelection) {
    kit::Ended(port.commid, control, true);
    return true;
  }
  const auto queue = [&](const Errand& errand) {
    return Send(port, device->iDevAddr, ControlBody(unit, number), errand, kit::kCommand);
  };
  // The tests run from left to right, so GiveControl() sees the order only when it can be written
  // and the relay takes commands. A cancellation skips the second condition.
  if (!writable ||
      (phase != Control::kCancel && !port.cycle.roll.takesCommand(device->index, device->watch)) ||
      !protection::GiveControl(port.commid, port.controls, {device->index, kControl, 0, control},
                               queue))
    return false;
  // Armed only behind an accepted order, or a refused one would start a wait for a state that
  // nothing changes.
  if (phase == Control::kExecute && control.readsBack())
    port.cycle.readBack.arm(TimeEx2(), device->index,
                            FindDiPntFromYkYtPnt(port.commid, control.point - 1),
                            control.operation);
  return true;
}

// "%f" writes six decimals and a point, which stops the trimming of zeros: 1.5 passes through
// "1.500000" to "1.5", and 100 through "100." to "100". What is smaller than half a millionth
// becomes 0.
std::string SpabusFloatToChar(float value) {
  std::string text = Format("%f", double{value});
  text.erase(text.find_last_not_of('0') + 1);
  if (text.ends_with('.')) text.pop_back();
  return text;
}

// The body of the frame that writes the host's values; empty when one is missing or no number.
std::string ValuesBody(const Device& device, Range range, const kit::ProtectCommand& command) {
  constexpr BYTE kText = 3;
  ByteReader data(command.data);
  DWORD number = data.u32le();
  // A write of all begins with the first, and hosts needn't say so.
  if (number == 0 && command.head.uFuncCode == kWriteAll) number = 1;
  // Compared in 64 bits, as a large DWORD would turn negative in an int and pass.
  if (number < 1 || std::int64_t{number} > range.count) return {};
  range.first += static_cast<int>(number) - 1;
  // For a channel with first 10 and count 5, a write of all from number 3 covers 3 settings from
  // 12 on, addressed as "12/14". A write of one would address 12 alone.
  range.count =
      command.head.uFuncCode == kWriteOne ? 1 : range.count - static_cast<int>(number) + 1;
  std::string body = "W" + Address(range) + ":";
  // Starts with the length of what Framed() puts ahead of the body, the ">" and the address, so
  // that the first line is measured in full.
  std::size_t line = 1 + std::to_string(device.iDevAddr).size() + body.size();
  int values = 0;
  for (; values < range.count && data.ok() && data.left() >= 6; ++values) {
    const BYTE type = data.u16le() & 0x7F;
    const float value = data.f32le();
    // One text or one infinite value drops the whole write, as the values are matched to settings
    // by their position alone.
    if (type == kText || !std::isfinite(value)) return {};
    if (line > kLongestLine) {
      // The slash behind the last value makes way for the "&" that continues the frame on a new
      // line. SpaBusV25CheckSum() skips these three characters, so the break doesn't alter the
      // sum.
      body.replace(body.size() - 1, 1, "&\r\n");
      line = 0;
    }
    const std::string text = SpabusFloatToChar(value) + "/";
    body += text;
    line += text.size();
  }
  body.pop_back();
  return values > 0 ? body : "";
}

// The step that opens the settings, the values, and the other steps: all of them, or none.
void WriteSettings(Port& port, const Device& device, const Range& channel,
                   const kit::ProtectCommand& command) {
  const std::string values = ValuesBody(device, channel, command);
  if (values.empty()) return;
  // Each change gets its own number in its errands, which tells its frames from those of the
  // change before. It wraps to 0 behind 0xFFFFFF.
  port.changes = (port.changes + 1) & 0xFFFFFF;
  const auto send = [&](const std::string& body, kit::Buffer buffer) {
    return Send(port, device.iDevAddr, body, {device.index, kChange, port.changes}, buffer,
                kChangePause);
  };
  // A step that the template doesn't have counts as sent, so a relay without steps gets just its
  // values.
  const auto step = [&](std::size_t k, kit::Buffer buffer) {
    if (k >= device.steps.size()) return true;
    return send("W" + Address(device.steps[k].where) + ":" + device.steps[k].value, buffer);
  };
  const bool all = command.head.uFuncCode == kWriteAll;
  const bool queued = PutTogether(port.commid, kit::kCommand, [&] {
    // With three steps, a write of one queues step 0, the values, step 1 and step 2 in that order.
    // A write of all queues the values and steps 1 and 2, and then step 0 in the other buffer.
    bool fits = (all || step(0, kit::kCommand)) && send(values, kit::kCommand);
    for (std::size_t k = 1; k < device.steps.size(); ++k) fits = fits && step(k, kit::kCommand);
    return fits && (!all || step(0, kit::kAtOnce));  // queued last, and leaves first
  });
  // While this is set, SpaBusV25VeloxCmdProcess() doesn't report the port idle.
  if (queued) port.changer = command.link;
}

// Gives the answer for the host.
DWORD SpaBusV25ScadaCmdchange(Port& port, const kit::ProtectCommand& command) {
  const DWORD address = command.head.uAddr;
  // A request to every relay stops at the first device of the port.
  const auto device = std::ranges::find_if(port.psDevices, [&](const Device& one) {
    return address == kEveryRelay || static_cast<DWORD>(one.iProvAddr) == address;
  });
  if (device == port.psDevices.end()) {
    ConsolePrint("端口%d 保护指令生成时：保护地址%d的地址不合法!!!\n", port.commid + 1,
                 static_cast<int>(address));
    return PROTECT_DONE;
  }
  const DWORD function = command.head.uFuncCode;
  // SpaBusFixDataProcess() closes its list with SendDone() only if a read is noted here. Address
  // 255 leaves the note as it was.
  if (address != 255) device->uFuncCode = function;
  const BYTE cpu = command.head.cCPUNo;
  // 0 and 0xFF mean the first channel, and 3 gives index 2. From 0x80 to 0xFE the signed cast
  // gives a negative index, which is turned down below.
  const int channel = cpu == 0 || cpu == 0xFF ? 0 : static_cast<std::int8_t>(cpu) - 1;
  if (channel < 0 || channel >= std::ssize(device->sFixDef) ||
      device->sFixDef[channel].channel < 0 || !kit::IsInCharge(port.commid))
    return PROTECT_DONE;
  if (function == kWriteAll || function == kWriteOne)
    WriteSettings(port, *device, device->sFixDef[channel], command);
  const bool reads = function == kReadSettings &&
                     MakeSpaBusV25Command(port, *device, kSettings, channel, kit::kCommand);
  if (!reads) return PROTECT_DONE;
  // The port remembers one reader: a later read takes its place. The time lets a late reply be
  // dropped.
  port.m_sVeloxCmdParam = {command.link, device->index, TimeEx2()};
  return PROTECT_TAKEN;
}

}  // namespace

// Gives the frame that must leave before the errand, or an empty text when it can go at once.
// Operate() has matched control and device before, so UnitOf() finds the control here.
std::string FrameAhead(Port& port, Errand& errand, double now) {
  const Control& order = errand.control;
  if (order.phase() == Control::kCancel) return {};
  const Device& device = port.psDevices[errand.device];
  const SPAYKPARAM& unit = *UnitOf(device, order.point);
  const int number = NumberFor(unit, Control::kSelect, order.close());
  if (number <= 0 || number >= kNoSelection) return {};
  const auto missed = port.missed.find(device.iDevAddr);
  // While a relay's entry is younger than kLongestWait, its events are read first. The errand's
  // kind is changed along with that, so the reply is taken for events and not for the control's.
  if (missed != port.missed.end() && !kit::Passed(now, missed->second, kit::kLongestWait)) {
    errand.kind = kEvents;
    return Framed(device.iDevAddr, "RL");
  }
  const auto chosen = port.chosen[device.iDevAddr].at(port.commid, order.point, now);
  // An execution goes alone only behind a selection in the same direction. One that closes behind
  // a selection to open has the select number for closing written first.
  if (order.phase() == Control::kSelect || (chosen && chosen->close() == order.close())) return {};
  return Framed(device.iDevAddr, ControlBody(unit, number));
}

void SpaBusFixDataProcess(Port& port, Device& device, int channel, std::string_view values) {
  VELOXPROVPARAM& request = port.m_sVeloxCmdParam;
  if (request.m_iVeloxCommid < 0 || request.m_iDevIdx != device.index) return;
  // Taken out before the age is checked, so a reply that comes after more than 300 seconds frees
  // the place too, without being passed on.
  const int link = std::exchange(request.m_iVeloxCommid, -1);
  if (kit::Passed(TimeEx2(), request.m_sVeloxCmdStartTime, kRequestSeconds)) return;
  kit::ProtectMessage list(port.commid, link, device.iProvAddr, PROTECT_SETTINGS);
  // Undoes the step from the host's number to the index: channel 0 is reported as 1, also when the
  // host had asked with 0.
  list.head.cCPUNo = static_cast<BYTE>(channel + 1);
  list.values(1, 1);
  for (DWORD setting = 0; const std::string_view value : Split(values))
    list.number(++setting, static_cast<float>(kit::Item{value, true}.decimal()));
  list.send();
  if (std::exchange(device.uFuncCode, 0) == kReadSettings) protection::SendDone(list);
  const PORTSTATUS idle;
  SetProtectPortIdleEx(port.commid, link, &idle);
}

// The counterpart of SpaBusFixDataProcess() for a read that brought nothing: it frees the request,
// answers the host with PROTECT_DONE and reports the port idle. A negative link means that nobody
// waits.
void SettingsUnread(Port& port) {
  const VELOXPROVPARAM request = std::exchange(port.m_sVeloxCmdParam, {});
  if (request.m_iVeloxCommid < 0) return;
  Device& device = port.psDevices[request.m_iDevIdx];
  device.uFuncCode = 0;
  kit::ProtectMessage(port.commid, request.m_iVeloxCommid, device.iProvAddr, PROTECT_DONE).send();
  const PORTSTATUS idle;
  SetProtectPortIdleEx(port.commid, request.m_iVeloxCommid, &idle);
}

}  // namespace spabus

void SpaBusV25YkYtProcess(int commid, unsigned char* buf, int len) {
  auto* port = protection::BlockOf<spabus::Port>(commid);
  const auto control = kit::Control::Read(buf, len);
  // A confirmation is passed over in silence; only an order that Operate() turns down is refused.
  if (port != nullptr && control && !control->confirmation && !spabus::Operate(*port, *control))
    kit::RefuseControl(commid, *control);
}

void SpaBusV25VeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL) {
  auto* port = protection::BlockOf<spabus::Port>(commid);
  if (port == nullptr || rtumsg == nullptr) return;
  const kit::ProtectCommand command(*rtumsg);
  if (!command) return;
  const DWORD answer = spabus::SpaBusV25ScadaCmdchange(*port, command);
  MakeInteractionCmd(command.link, commid, answer, &command.head, FALSE);
  const PORTSTATUS idle;
  // After PROTECT_TAKEN the port stays busy for this link until SpaBusFixDataProcess() or
  // SettingsUnread() reports it idle. A change in progress holds that back as well.
  if (answer == PROTECT_DONE && port->changer < 0)
    SetProtectPortIdleEx(commid, command.link, &idle);
}
