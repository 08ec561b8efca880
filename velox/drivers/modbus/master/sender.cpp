// The port's ticks: choose a request, put it on the line, report who answers.
#include "driverkit/line/sender.h"

#include <algorithm>

#include "base/time/xtime.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/master/clock.h"
#include "drivers/modbus/master/outputs.h"
#include "drivers/modbus/master/schedule.h"
#include "records/state.h"
#include "route/protection.h"

namespace {

// Two bytes of tag, then at least an address and a function code.
constexpr kit::SenderRules kRules{.tag = 2, .shortest = 4};
constexpr std::size_t kLongestEcho = 280;
constexpr unsigned kSettingRepeats = 2;  // or one in force would be told as failed

bool StartsWith(kit::Bytes frame, BYTE first, BYTE second) {
  return frame.size() >= 2 && frame[0] == first && frame[1] == second;
}

// Some frames begin with marks, and the address stands behind them. Those of top9xxx_h have one of
// two bytes, the low one first.
WORD AddressOf(kit::Bytes frame) {
  if (StartsWith(frame, 0x25, 0xF8) && frame.size() >= 8)
    return static_cast<WORD>(frame[6] | frame[7] << 8);
  while (frame.size() > 2 && StartsWith(frame, 0xEB, 0x90)) frame = frame.subspan(2);
  return frame[0];
}

// It isn't written again behind a while: its other bits may have changed.
bool IsOutputsRegister(const MODBUSPORTPARAM& port) {
  return std::ranges::any_of(port.outputs, [&](const OUTPUTUNIT& output) {
    return output.function == 6 && output.device == port.pending.device &&
           output.address == port.pending.address;
  });
}

void Wrap(int commid, MODBUSPORTPARAM& port, kit::Command& command, ByteWriter& line) {
  BYTE room[ModbusEntry::kLongest];
  const bool clock = command.tag[0] == GROUP_CLOCK;
  if (clock) command.frame = WithTimeOfNow(port, command.tag[1], command.frame, room);
  if (command.tag[0] == GROUP_OUTPUT)
    command.frame = WithBitsOfNow(port, command.tag[1], command.frame, room);
  const kit::Bytes frame = command.frame;
  port.collector.reset();
  port.pending.group = command.tag[0];
  port.pending.index = clock ? BYTE{0} : command.tag[1];
  const bool setPoint = command.buffer == kit::kCommand &&
                        (command.tag[0] <= GROUP_PI || command.tag[0] == GROUP_OUTPUT);
  if (setPoint) command.yieldsAfter = kit::kSetPointsYield;
  port.pending.function = frame.size() > 1 ? frame[1] : BYTE{0};
  port.pending.address = frame.size() > 3 ? static_cast<WORD>(frame[2] << 8 | frame[3]) : WORD{0};
  port.pending.count = frame.size() == 8 ? static_cast<WORD>(frame[4] << 8 | frame[5]) : WORD{0};
  const int addressed = FindModbusDevIdx(port, AddressOf(frame));
  port.pending.device = std::max(addressed, 0);
  port.pending.shows = {};
  port.busy.leaves(command, setPoint && !IsOutputsRegister(port));
  if (clock && MissesItsSecond(port, addressed, command.tag[1])) return;
  if (StartsWith(frame, 0xFF, 0xFF)) command.awaitsAnswer = false;            // wakes the line up
  if (clock && frame[0] == 0 && addressed < 0) command.awaitsAnswer = false;  // a broadcast
  if (port.pending.group == GROUP_SETTINGS &&
      port.pending.index != port.devices[port.pending.device].settingsMark)
    return;
  if (!port.devices.empty()) {
    const ModbusFamily& family = *port.devices[port.pending.device].family;
    if (port.pending.group == GROUP_PECLS && family.clearsOnce) command.once = true;
    const bool control = port.pending.group == GROUP_YK;
    const bool setting = port.pending.group == GROUP_SETTINGS;
    // Where settings can be read back, it is soon known what became of them.
    if (setting && family.unanswered == nullptr && !command.repeat)
      command.waits = kit::kControlWaits;
    if (control && !command.repeat) command.waits = port.underWay.waits(command.tag[1]);
    if (setting || IsReadBack(port, port.pending.device)) command.repeats = kSettingRepeats;
    // Replies of other shapes show their function code at most, but any device repeats a control.
    const bool own = family.receive != nullptr;
    const bool plain = family.length == ModbusStandardLength && !own;
    if (control || (plain && !family.panel))
      port.pending.shows = kit::ModbusShownTo(frame);
    else if (!family.panel)
      port.pending.shows = {own ? kit::Shown::kAny : port.pending.function & 0x7F};
    // Set points have the group of the values that show them.
    const bool reads =
        port.pending.group <= GROUP_PI && !family.panel && command.buffer == kit::kPoll;
    port.exchange.leaves(commid, command,
                         {.device = port.pending.device,
                          .request = port.pending.request(),
                          .reads = reads,
                          .control = control,
                          .shows = port.pending.shows,
                          .frame = plain ? 0 : std::uint64_t{1} + port.pending.request(),
                          .probe = plain ? kit::ModbusProbe : nullptr},
                         TimeEx2(), port.cycle.roll.offline);
  }
  port.pending.echo.clear();
  if (port.m_iRecvSendData)
    port.pending.echo.assign(command.frame.begin(),
                             command.frame.begin() + std::min(command.frame.size(), kLongestEcho));
  else if (command.quiet == 0)
    port.lineEcho.left(command.frame,
                       port.pending.shows.detail >= 0 && kit::IsNoAnswer(command.frame));
  kit::PutModbusOnLine(line, port.bTcpHead, command.frame, port.exchange.number());
}

bool MayLeave(MODBUSPORTPARAM& port, kit::Command& command) {
  const BYTE mark = command.tag[1];
  const int device = port.underWay[mark].device;
  return port.underWay.leaves(command, mark, TimeEx2(),
                              port.cycle.roll.seemsDead(device, port.devices[device].watch));
}

// Whoever waits for the device hears that it stays silent.
void GiveUp(int commid, MODBUSPORTPARAM& port, BYTE group) {
  if (port.devices.empty()) return;
  port.cycle.roll.missed(port.pending.device);
  NoteAccess(port, port.pending.device, false);
  NoteWrittenOutput(port);
  if (group == GROUP_YK) ControlFramePassed(port, port.pending.index, false);
  if (const auto unanswered = port.devices[port.pending.device].family->unanswered)
    unanswered(commid, port, port.pending.device);
  ModbusSettingsRefused(commid, port, port.pending.device);
}

void TendTransfers(int commid, MODBUSPORTPARAM& port) {
  for (int i = 0; i < static_cast<int>(port.devices.size()); ++i) {
    const ModbusFamily& family = *port.devices[i].family;
    if (family.tend != nullptr) family.tend(commid, port, i);
    if (family.record != nullptr && kit::IsInCharge(commid) && !LrworksProtectDataIsFull())
      family.record(commid, port, i);
  }
}

}  // namespace

void ModbusMasterTick(int commid, MODBUSPORTPARAM& port) {
  TendTransfers(commid, port);
  SetMissedClocks(commid, port);
  FindNextModbusCommand(commid, port);
  kit::SendNext(
      commid, TimeEx2(), kRules,
      [&](kit::Command& command, ByteWriter& line) {
        const bool control = command.tag[0] == GROUP_YK;
        const BYTE mark = command.tag[1];
        // Copies of a selection that nobody awaits any more would hold up other breakers.
        const bool selects = control && port.underWay[mark].order.phase() == kit::Control::kSelect;
        if (selects && command.repeat && !port.underWay.isAwaited(mark, TimeEx2()))
          GiveUp(commid, port, GROUP_YK);
        else if (!control || MayLeave(port, command))
          Wrap(commid, port, command, line);
        else
          ControlFramePassed(port, mark, false);
      },
      {.lost = [&](const kit::Command& command) { GiveUp(commid, port, command.tag[0]); }});
  AgeProtectOrder(commid, port, TimeEx2());
}
