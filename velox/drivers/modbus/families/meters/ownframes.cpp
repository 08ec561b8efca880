#include "drivers/modbus/families/meters/ownframes.h"

#include <algorithm>
#include <numeric>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/line/checksum.h"
#include "driverkit/line/sender.h"
#include "drivers/modbus/master/clock.h"
#include "drivers/modbus/master/controls.h"
#include "drivers/modbus/master/receive.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace {

using kit::Bytes;
using kit::Collector;

constexpr std::size_t kCheck = 2;

bool HasGoodCheck(Bytes frame, std::size_t from) {
  const WORD got = static_cast<WORD>(frame[frame.size() - 1] << 8 | frame[frame.size() - 2]);
  return kit::ModbusCRC(frame.subspan(from, frame.size() - from - kCheck)) == got;
}

// Hands the registers at the reply's end to the device's family, as a Modbus reply.
void ReadRegisters(int commid, MODBUSPORTPARAM& port, Bytes frame, std::size_t head) {
  const int i = port.pending.device;
  const MODBUSDEVDEF& device = port.devices[i];
  const kit::Request* request = port.pending.group < kTemplateGroups
                                    ? device.map->groups[port.pending.group].at(port.pending.index)
                                    : nullptr;
  Bytes data = frame.subspan(head, frame.size() - head - kCheck);
  const std::size_t asked = request != nullptr ? 2 * std::size_t{request->count} : 0;
  if (asked < data.size()) data = data.last(asked);

  BYTE reply[3 + 255];
  data = data.first(std::min<std::size_t>(data.size(), 255));
  ByteWriter out(reply, sizeof reply);
  port.pending.function = request != nullptr ? request->function : BYTE{0};
  out.u8(static_cast<BYTE>(device.m_u8DevAddr)).u8(port.pending.function);
  out.u8(static_cast<BYTE>(data.size())).bytes(data);
  port.reply = {reply, out.size()};
  ModbusProcessReply(commid, port, i);
  port.reply = {};
}

void Accept(int commid, MODBUSPORTPARAM& port, Bytes frame, std::size_t head) {
  kit::CountGoodFrame(commid, frame);
  // Any may confirm a control.
  const kit::Shown shown =
      port.pending.group == GROUP_YK ? port.pending.shows : kit::Shown{kit::Shown::kAny};
  port.exchange.hears(commid, shown, TimeEx2(), [&] {
    ReadRegisters(commid, port, frame, head);
    kit::Answered(commid);
  });
}

// --- top9xxx_h --------------------------------------------------------------------------

constexpr BYTE kStart[] = {0x25, 0xF8};
constexpr std::size_t kTop9Head = 8;  // up to the device's word
enum TOP9TYPE : BYTE {
  TOP9_FIRST = 130,
  TOP9_SELECT = 132,
  TOP9_EXECUTE = 133,
  TOP9_CLOCK = 134,
  TOP9_LAST = 136
};

// A frame up to its password. `rest` bytes stand behind the length.
class Top9Frame : public ModbusEntry {
 public:
  Top9Frame(const MODBUSPORTPARAM& port, BYTE group, BYTE index, BYTE type, BYTE rest, WORD device,
            WORD password)
      : ModbusEntry(group, index, kStart[0]) {
    u8(kStart[1]).u8(type).u8(rest).u16le(static_cast<WORD>(port.sMasterAddr));
    u16le(device).u16le(password);
  }
  static WORD Check(Bytes frame) { return kit::ModbusCRC(frame.subspan(sizeof kStart)); }
  bool send(int commid, int buffer, WORD pause = 0) {
    return queueWith(Check(frame()), commid, buffer, pause);
  }
};

// Two bytes that wake the line up before each request.
bool WakeUp(int commid, BYTE group, BYTE index, int buffer) {
  const BYTE marker[] = {group, index, 0xFF, 0xFF};
  return PutPollCmdToBuf(commid, buffer, 0, marker, sizeof marker, commid) != 0;
}

int Top9Length(Bytes held) {
  if (held[0] != kStart[0] || (held.size() > 1 && held[1] != kStart[1])) return Collector::kNoStart;
  if (held.size() > 2 && (held[2] < TOP9_FIRST || held[2] > TOP9_LAST)) return Collector::kNoStart;
  if (held.size() < 4) return Collector::kMore;
  return std::max<int>(4 + held[3], kTop9Head + kCheck);
}

Collector::Verdict UseTop9(int commid, MODBUSPORTPARAM& port, Bytes frame) {
  if (!HasGoodCheck(frame, sizeof kStart)) {
    // The length counts the check sum in some frames only.
    if (frame.size() < 4U + frame[3] + kCheck) return Collector::kLonger;
    kit::CountBadFrame(commid, static_cast<int>(frame.size()));
    ConsolePrint("commid=%d Modbus Check Error.line %d\n", commid + 1, __LINE__);
    return Collector::kBad;
  }
  // Other masters may share the line.
  const int master = frame[4] | frame[5] << 8;
  if (master == static_cast<WORD>(port.sMasterAddr)) Accept(commid, port, frame, kTop9Head);
  return Collector::kGood;
}

// --- znck -------------------------------------------------------------------------------

constexpr std::size_t kZnckHead = 4;

// One of the bytes behind the start says how many follow it, with or without the check sum.
bool SaysItsLength(Bytes frame) {
  for (std::size_t at = 1; at < kZnckHead; ++at) {
    const std::size_t behind = frame.size() - at - 1;
    if (frame[at] == behind || frame[at] + kCheck == behind) return true;
  }
  return false;
}

Collector::Verdict UseZnck(int commid, MODBUSPORTPARAM& port, Bytes frame) {
  constexpr std::size_t kLongest = 256;
  if (SaysItsLength(frame) && HasGoodCheck(frame, 0)) {
    Accept(commid, port, frame, 1);
    return Collector::kGood;
  }
  if (frame.size() < kLongest) return Collector::kLonger;
  kit::CountBadFrame(commid, static_cast<int>(frame.size()));
  ConsolePrint("commid=%d Modbus Check Error.\n", commid + 1);
  return Collector::kBad;
}

}  // namespace

bool ModbusTop9xxx_hFrame(int commid, const MODBUSPORTPARAM& port, int i,
                          const MODBUSREQUEST& request, int buffer) {
  const MODBUSDEVDEF& device = port.devices[i];
  if (!WakeUp(commid, request.group, request.index, buffer)) return false;
  const bool control = request.group == GROUP_PE;  // what became of the last one
  const auto rest = static_cast<BYTE>(control ? 10 : 12);
  Top9Frame frame(port, request.group, request.index, control ? BYTE{TOP9_FIRST} : request.function,
                  rest, device.m_u8DevAddr, static_cast<WORD>(device.sPassWord));
  if (control)
    frame.u8(static_cast<BYTE>(device.control.order.point))
        .u8(device.control.order.close() ? 1 : 0);
  else
    frame.u16le(request.count).u16le(request.address);
  return frame.send(commid, buffer);
}

void MakeModbusTop9xxx_hCommand(int commid, DWORD cmdidx, WORD bAddr, BYTE cmdType,
                                BYTE bCurAddrIdx) {
  MODBUSPORTPARAM* port = nullptr;
  if (!GetModbusPortParamPtr(commid, &port)) return;
  const int device = FindModbusDevIdx(*port, bAddr);
  if (device >= 0) AskModbus(commid, *port, device, cmdidx, cmdType, bCurAddrIdx);
}

void ModbusTop9xxx_hRecvData(int commid, BYTE* buf, int len) {
  MODBUSPORTPARAM* port = nullptr;
  if (!GetModbusPortParamPtr(commid, &port)) return;
  port->collector.feed(buf, len, Top9Length,
                       [&](Bytes frame) { return UseTop9(commid, *port, frame); });
}

void ModbusTop9xxx_hSendTimeToRtu(int commid, MODBUSPORTPARAM& port, int) {
  static constexpr MODBUSCLOCK kTime{.fields = {{{SECOND_OF_1970, 4}, {MILLISECOND, 2}}},
                                     .lowFirst = true};
  constexpr WORD kEverybody = 0xFFFF;
  Top9Frame frame(port, GROUP_CLOCK, 0, TOP9_CLOCK, 12, kEverybody, 0);
  TimeFollows(port, frame, kTime, Top9Frame::Check);
  PutClock(frame, kTime);
  frame.send(commid, kit::kAtOnce, kClockPause);
}

void MakeModbusTop9xxx_hYkYtCommand(int commid, MODBUSPORTPARAM& port, const kit::ControlUnit& unit,
                                    const kit::Control& order) {
  MODBUSDEVDEF& device = port.devices[unit.device];
  const bool select = order.phase() == kit::Control::kSelect;
  const kit::ControlStep step = unit.steps(order.close()).front();
  const BYTE mark = TakeControl(commid, port, unit.device, order);
  if (mark == 0) return kit::RefuseControl(commid, order);
  Top9Frame frame(port, GROUP_YK, mark, select ? TOP9_SELECT : TOP9_EXECUTE, 12, device.m_u8DevAddr,
                  static_cast<WORD>(device.sPassWord));
  frame.u16le(step.address).u16le(step.code);
  if (!frame.send(commid, kit::kCommand, step.pause)) return EndControl(port, mark);
  device.control = {order, mark};
}

bool ModbusZNCKFrame(int commid, const MODBUSPORTPARAM& port, int device,
                     const MODBUSREQUEST& request, int buffer) {
  ModbusEntry entry(request.group, request.index, 0xEB);
  entry.u8(0x90).u8(static_cast<BYTE>(port.devices[device].m_u8DevAddr));
  entry.u8(request.function).u8(static_cast<BYTE>(request.count));
  return entry.queue(commid, buffer);
}

void ModbusZNCKRecvData(int commid, BYTE* buf, int len) {
  MODBUSPORTPARAM* port = nullptr;
  if (!GetModbusPortParamPtr(commid, &port)) return;
  port->collector.feed(
      buf, len,
      [](Bytes held) {
        return held[0] == '~' ? static_cast<int>(kZnckHead + kCheck) : Collector::kNoStart;
      },
      [&](Bytes frame) { return UseZnck(commid, *port, frame); });
}

void ModbusGE_PR500USendTimeToRtu(int commid, MODBUSPORTPARAM& port, int device) {
  static constexpr MODBUSCLOCK kTime{
      .fields = {{{YEAR_OF_2000}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND}}}};
  const MODBUSDEVDEF* target = ClockTarget(port, device, ModbusGE_PR500USendTimeToRtu);
  if (target == nullptr) return;
  ModbusEntry entry(GROUP_CLOCK, 0, 0xEB);
  entry.u8(0x90).u8(0xEB).u8(0x90);
  entry.u8(device < 0 ? BYTE{0} : static_cast<BYTE>(target->m_u8DevAddr)).u8(0x18).u8(0x06);
  const auto sumOf = [](Bytes frame) {
    return std::accumulate(frame.begin(), frame.end(), WORD{0});
  };
  TimeFollows(port, entry, kTime, sumOf);
  PutClock(entry, kTime);
  const WORD sum = sumOf(entry.frame());
  if (device < 0)
    entry.queueWith(sum, commid, kit::kAtOnce, kClockPause);
  else
    entry.queueWith(sum, commid, kit::kCommand);
}
