// The master of the line: one due request at a time, and its reply into the device's analogs.
#include <algorithm>

#include "base/time/xtime.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/site/bianpozhili/port.h"
#include "point/pointimage.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace slope {
namespace {

constexpr WORD kVersionPause = 2000;  // ms: every sensor answers the version query

BYTE FunctionOf(const kit::Request& read) { return read.function == 4 ? 4 : 3; }

void PutShort(kit::Frame& frame, int command) {
  if (command == kVersion) return;
  frame.u8(kShortRequest);
  if (command == kReadClock) {
    frame.u8(5).u8(kClockRead);
  } else {
    const DAY_TIME time = LocalNow();
    frame.u8(10).u8(command == kData ? kQuery : kClockSet);
    frame.u8(static_cast<BYTE>(time.Year % 2000)).u8(time.Month).u8(time.Day).u8(time.Hour);
    frame.u8(command == kData ? 1 : time.Min);  // how many hours are wanted
  }
  SealShort(frame);
}

// `group` is a Modbus device's group of registers, or a sensor's entry.
void MakeBianpoZhiliCommand(int commid, const Port& port, int index, int command, int group = 0,
                            const CAIJIDBINFO& entry = {}) {
  const Device& device = port.devices[index];
  kit::Frame frame;
  if (device.wDevType == kShort) {
    PutShort(frame, command);
  } else if (command == kVersion) {
    frame.fill(0, 5).u8(port.m_iProjectNo);
    frame.seal(kit::ByteOrder::kHighFirst);
  } else if (command == kData && device.isSensor()) {
    frame.u16be(device.wDevType).u16be(device.wModuleNo).u8(entry.m_u8Fun);
    if (device.wDevType == kChannels) frame.u8(static_cast<BYTE>(entry.m_u8CurrentCjChannelNo + 1));
    frame.u8(entry.m_u8CjOpt);
    frame.seal(kit::ByteOrder::kHighFirst);
  } else if (const kit::Request* read = device.groups.at(group);
             command == kData && read != nullptr && read->count > 0) {
    frame.u8(device.bDevAddr).u8(FunctionOf(*read)).u16be(read->address).u16be(read->count);
    frame.seal();
  }
  if (frame.size() == 0) return;
  kit::Queue(commid, kit::kPoll, {command, index, group}, frame.all(),
             command == kVersion ? kVersionPause : 0);
}

// The present number of a round of `count`; the cursor moves on.
int Turn(int& cursor, int count) { return std::exchange(cursor, (cursor + 1) % count); }

void Ask(int commid, Port& port, int index, int command) {
  Device& device = port.devices[index];
  if (!device.described) return;
  if (device.wDevType == kModbus)
    return MakeBianpoZhiliCommand(commid, port, index, command, Turn(device.bCurAddrIdx, kGroups));
  if (device.entries.count() == 0) return MakeBianpoZhiliCommand(commid, port, index, command);
  const int number = Turn(device.m_iCurrentPntNo, device.entries.count());
  CAIJIDBINFO& entry = device.entries.rows[number];
  if (entry.m_u8ChannelNum == 0) return;
  if (entry.m_u8CurrentCjChannelNo < entry.m_u8ChannelStartNo)
    ConsolePrint("commid=%d BianpoZhili: a channel below the first is passed over\n", commid + 1);
  else
    MakeBianpoZhiliCommand(commid, port, index, command, number, entry);
  Turn(entry.m_u8CurrentCjChannelNo, entry.m_u8ChannelNum);
}

// The command that the device is asked now, or -1.
int DueCommand(const Port& port, int index) {
  const Device& device = port.devices[index];
  for (int j = 0; j < 3; ++j) {
    const int slot = (device.curCmdIdx + j) % 3;
    const Device::Period& period = device.CmdTime[slot];
    if (period.CmdTimerConst != 0 && period.CmdTimerCnt >= period.CmdTimerConst) return slot;
  }
  return -1;
}

// Seconds of silence that make it offline, and that it rests afterwards. The period's ticks count
// as seconds here: sites have tuned their times to that.
double OfflineTime(const Port& port, const Device& device) {
  return std::min(port.dRetryTimeOffline, 2.0 * device.CmdTime[kData].CmdTimerConst);
}

// The devices as the roll call wants them.
struct Sensors {
  Port& port;

  int devices() const { return port.count(); }
  kit::DeviceWatch& watch(int i) const { return port.devices[i].watch; }
  double offline(int i) const {
    const double limit = OfflineTime(port, port.devices[i]);
    return limit > 0 ? limit : kNever;
  }
};

void StoreHour(int commid, const Device& device, kit::Bytes reply) {
  ByteReader in(reply.first(reply.size() - 2).subspan(2));
  if (in.u8() != kQuery || in.left() < 8) return;
  SOA_DEF event{};
  event.SoaTime.Year = 2000 + in.u8();
  event.SoaTime.Month = in.u8();
  event.SoaTime.Day = event.SoaTime.MonthDay = in.u8();
  event.SoaTime.Hour = in.u8();
  for (const int point : {device.base, device.base + 1}) {
    const auto raw = static_cast<std::int16_t>(in.u16le());
    event.iPntNo = point;
    event.fValue = static_cast<float>(raw) * kit::FactorOf(commid, PNT_AI, point);
    SetPntMsg(commid, point, &event, PNT_AI, PNT_SOA_TIME);
    kit::WriteValue(commid, PNT_AI, point, event.fValue);
  }
}

void StoreChannel(int commid, const Device& device, kit::Bytes reply) {
  if (reply[5] > 32) return;
  const int point = device.base + 6 * std::max(reply[5] - 1, 0);
  kit::WriteRaw(commid, PNT_AI, point, reply[7] & 7);
  kit::WriteRaw(commid, PNT_AI, point + 1, reply[7] >> 4 & 7);
  ByteReader in(reply.subspan(8));
  for (int i = 2; i < 5; ++i) kit::WriteValue(commid, PNT_AI, point + i, in.f32be());
  kit::WriteRaw(commid, PNT_AI, point + 5, static_cast<DWORD>(kit::FromBcd(in.bytes(4))));
}

void StoreThreeValues(int commid, const Device& device, kit::Bytes reply) {
  const auto store = [&](int point, int at, int width, double parts) {
    const auto raw = kit::Signed(reply.subspan(at, width), kit::ByteOrder::kHighFirst);
    kit::WriteValue(commid, PNT_AI, device.base + point,
                    static_cast<float>(static_cast<double>(raw) / parts));
  };
  store(0, 11, 2, 100);
  store(1, 13, 4, 1e6);
  store(2, 17, 4, 1e6);
}

void BianpoZhiliModbusAiDataStandardProcess(int commid, const Device& device, int group,
                                            kit::Bytes reply) {
  const kit::Request* read = device.groups.at(group);
  if (read == nullptr || reply[1] != read->function || reply[2] != 2 * read->count) return;
  const bool plain = device.format(0).registers == 0;
  ByteReader in(reply.subspan(3, reply[2]));
  for (int value = read->firstPoint; plain || value < device.iDevAiNum; ++value) {
    const kit::ValueFormat format = plain ? kit::ValueFormat{1} : device.format(value);
    const kit::Bytes registers = in.bytes(std::size_t{2} * format.registers);
    if (registers.empty()) return;
    kit::WriteAnalog(commid, device.own.at(value), registers,
                     plain ? kit::ByteOrder::kLowFirst : kit::ByteOrder::kHighFirst, format.type);
  }
}

bool IsFrom(const Device& device, kit::Bytes reply) {
  if (reply[0] == kShortReply) return device.wDevType == kShort;
  if (device.wDevType == kModbus) return reply[0] == device.bDevAddr && IsReading(reply);
  return device.isNamedIn(reply);
}

// An acknowledgement names nobody, and noise may look like one. So it counts while an answer is
// awaited, and as a sign of life only when the request before was answered, too.
bool Acknowledges(int commid, Device& device, double now) {
  const SIO_PARAM_VELOX_DEF& line = *SioParam[commid].m_psVelox;
  if (device.wDevType == kModbus || line.SendCmdFlag == 0 || line.RevCmdFlag != 0) return false;
  if (device.answers) return true;
  device.answers = true;
  if (!device.watch.online()) device.watch.forget(now);  // it is asked again at once
  kit::Answered(commid);
  return false;
}

// What brings the same points each time. A channel stands in the same place of both its frames, and
// its reply may be a late one.
int ReadingOf(const Port& port, const Device& device, kit::Bytes frame) {
  if (device.wDevType == kChannels && frame.size() > 5) return frame[5];
  return device.wDevType == kModbus ? port.m_iSendAddrIdx : 0;
}

void Store(int commid, const Port& port, int index, kit::Bytes reply) {
  const Device& device = port.devices[index];
  const auto storing = kit::BroughtBy(commid, index).by(ReadingOf(port, device, reply));
  if (device.wDevType == kShort) StoreHour(commid, device, reply);
  if (device.wDevType == kModbus)
    BianpoZhiliModbusAiDataStandardProcess(commid, device, port.m_iSendAddrIdx, reply);
  if (device.wDevType == kChannels && reply.size() == 26) StoreChannel(commid, device, reply);
  if (HasThreeValues(device.wDevType) && reply.size() == 23)
    StoreThreeValues(commid, device, reply);
}

void Use(int commid, const Port& port, kit::Bytes reply) {
  kit::Answered(commid);
  if (reply.size() > 1 && port.m_iSendCmdIdx == kData)
    Store(commid, port, port.m_iSendDevIdx, reply);
}

// A sensor names itself, and only one rain gauge can be on a line, so their answers count when
// another device has been asked since, too. That one's may still come.
void UseLate(int commid, Port& port, kit::Bytes reply, double now) {
  for (int i = 0; i < port.count(); ++i) {
    Device& device = port.devices[i];
    if (!device.watch.owes || device.wDevType == kModbus || !IsFrom(device, reply)) continue;
    device.answers = true;
    port.roll.answered(now, i, device.watch);
    const bool version = device.isSensor() && reply[4] == 0;
    return version ? void() : Store(commid, port, i, reply);
  }
}

}  // namespace

void FindNextBianpoZhiliCommand(int commid, Port& port, double now) {
  if (!port.roll.call(commid, now, Sensors{port})) return port.exchange.drop();
  for (Device& device : port.devices) {
    device.watch.retry(now, OfflineTime(port, device));
    for (Device::Period& period : device.CmdTime)
      if (period.CmdTimerCnt < period.CmdTimerConst) ++period.CmdTimerCnt;
  }
  if (!CheckPollCmdBufEmpty(commid)) return;
  for (int i = 0; i < port.count(); ++i) {
    const int index = (port.curSendDevIdx + i) % port.count();
    Device& device = port.devices[index];
    const int command = DueCommand(port, index);
    if (command < 0 || !port.roll.mayAsk(now, index, device.watch)) continue;
    device.CmdTime[command].CmdTimerCnt = 0;
    device.curCmdIdx = (command + 1) % 3;
    port.curSendDevIdx = (index + 1) % port.count();
    Ask(commid, port, index, command);
    if (!CheckPollCmdBufEmpty(commid)) port.roll.asked(now, index, device.watch);
    return;
  }
  port.roll.nobodyWaits();
}

void SetClocks(int commid, const Port& port) {
  for (int i = 0; i < port.count(); ++i)
    if (port.devices[i].wDevType == kShort) MakeBianpoZhiliCommand(commid, port, i, kSetClock);
}

// Other devices than those of Modbus say what they answer.
void NoteRequest(int commid, Port& port, kit::Command& command, double now) {
  const int index = port.m_iSendDevIdx;
  const Device& device = port.devices[index];
  const bool reads = port.m_iSendCmdIdx == kData, modbus = device.wDevType == kModbus;
  port.exchange.leaves(commid, command,
                       {.device = index,
                        .request = ReadingOf(port, device, command.frame),
                        .reads = reads,
                        .shows = reads && modbus ? kit::ModbusShownTo(command.frame) : kit::Shown{},
                        .probe = kit::ModbusProbe},
                       now, Sensors{port}.offline(index));
}

void BianpoZhiliPortDataProcess(int commid, Port& port, kit::Bytes reply) {
  if (port.m_iSendDevIdx < 0 || port.m_iSendDevIdx >= port.count()) return;
  Device& device = port.devices[port.m_iSendDevIdx];
  const double now = TimeEx2();
  if (reply.size() > 1 && !IsFrom(device, reply)) return UseLate(commid, port, reply, now);
  if (reply.size() == 1 && !Acknowledges(commid, device, now)) return;
  device.answers = true;
  port.roll.answered(now, port.m_iSendDevIdx, device.watch);
  const bool modbus = device.wDevType == kModbus;
  const auto use = [&] { Use(commid, port, reply); };
  if (!port.exchange.hears(commid, modbus ? kit::ModbusShownBy(reply) : kit::Shown{}, now, use) &&
      !modbus)
    use();
}

}  // namespace slope
