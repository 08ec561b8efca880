// Replies are cut out of the line's bytes, checked, and handed to the device's family.
#include "drivers/modbus/master/receive.h"

#include <algorithm>
#include <cstdio>

#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "driverkit/line/checksum.h"
#include "driverkit/line/collector.h"
#include "driverkit/line/sender.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/master/outputs.h"
#include "drivers/modbus/master/schedule.h"
#include "records/state.h"

namespace {

using kit::Bytes;
using kit::Collector;

constexpr std::size_t kCheck = 2;
// Exceptions: it carries out what it was told, which takes long; or it takes nothing now.
constexpr int kAtWork = 5, kBusy = 6;

// What reads the replies of a command group.
const ModbusReader& ReaderOf(const ModbusReplies& readers, BYTE group) {
  const auto own = [&](const ModbusReader& reader) {
    return reader.read != nullptr ? &reader : &readers.others;
  };
  switch (group) {
    case GROUP_AI:
      return readers.analogs;
    case GROUP_DI:
      return readers.states;
    case GROUP_PI:
      return readers.counters;
    case GROUP_SOE:
      return readers.events;
    case GROUP_PE:
      return readers.protection;
    case GROUP_PF:
      return readers.settings;
    case GROUP_WAVE:
    case GROUP_RECORD:
    case GROUP_RECORD_DATA:
      return *own(readers.records);
    case GROUP_CLOCK:
      return *own(readers.clock);
    case GROUP_SETTINGS:
      return *own(readers.written);
    default:
      return readers.others;
  }
}

bool Reads(const ModbusReplies& readers, BYTE function) {
  return readers.functions == 0 || (function < 32 && (readers.functions >> function & 1) != 0);
}

// Some devices are asked with function codes that look like a refusal.
bool IsRefusal(const MODBUSPORTPARAM& port, Bytes reply) {
  return (reply[1] & 0x80) != 0 && reply[1] != port.pending.function;
}

bool IsOfGateway(const MODBUSPORTPARAM& port, Bytes reply) {
  return reply[1] != port.pending.function && kit::IsFromGateway(reply);
}

// On a serial line the device says so itself, and lives.
bool MayBeBusyGateway(const MODBUSPORTPARAM& port, Bytes reply) {
  return port.bTcpHead && reply[1] != port.pending.function && kit::IsBusy(reply);
}

// A gateway that answers for a dead unit is no sign of its life; the unit's late answer is one.
void NoteLife(MODBUSPORTPARAM& port, int device, Bytes reply) {
  kit::DeviceWatch& watch = port.devices[device].watch;
  if (IsOfGateway(port, reply))
    port.cycle.roll.missed(device);
  else if (MayBeBusyGateway(port, reply))
    port.cycle.roll.busy(TimeEx2(), device, watch, port.exchange.owes(device, watch.heard));
  else
    port.cycle.answered(TimeEx2(), device, watch);
}

void UseReply(int commid, MODBUSPORTPARAM& port, Bytes reply) {
  port.reply = reply;
  ModbusProcessData(commid, port);
  kit::Answered(commid, !IsOfGateway(port, reply));
  port.reply = {};
}

// `number`: that in its TCP header, or -1.
void ReadReply(int commid, MODBUSPORTPARAM& port, Bytes reply, int number = -1) {
  if (!IsOfGateway(port, reply) && !MayBeBusyGateway(port, reply))
    NoteLife(port, port.pending.device, reply);
  port.exchange.hears(
      commid, kit::ModbusShownBy(reply), TimeEx2(), [&] { UseReply(commid, port, reply); }, number);
}

// A reply that can't be read by its check sum still confirms the control on the line when it
// repeats it, unless it may be what the line gives back.
bool Confirms(const MODBUSPORTPARAM& port, Bytes reply) {
  return port.pending.group == GROUP_YK && !port.lineEcho.isDue() &&
         port.pending.shows == kit::ModbusShownBy(reply);
}

kit::ModbusReplyFinder FinderOf(const MODBUSPORTPARAM& port) {
  const MODBUSDEVDEF& device = port.devices[port.pending.device];
  return {.address = device.m_u8DevAddr,
          .answers = IsModbusFunction,
          .length = [&](Bytes frame) { return device.family->length(frame, port); },
          .headerCounts = device.family->headerLength};
}

Collector::Verdict UseTcp(int commid, MODBUSPORTPARAM& port, Bytes whole) {
  const Bytes frame = whole.subspan(kit::kModbusTcpHead);
  const WORD number = ByteReader(whole).u16be();
  if (!FinderOf(port).isOurs(frame)) {
    if (port.pending.group == GROUP_YK && port.exchange.awaits(number))
      port.underWay.waitAnew(port.pending.index, TimeEx2());
    return Collector::kGood;
  }
  kit::CountGoodFrame(commid, whole);
  ReadReply(commid, port, frame, number);
  return Collector::kGood;
}

void PrintBadCheck(int commid, const MODBUSPORTPARAM& port, Bytes frame, WORD check, WORD got) {
  char text[160];
  std::snprintf(text, sizeof text,
                "commid=%d iDevNo=%d fun=%d Modbus %04X Check %04X Error.line %d", commid + 1,
                port.pending.device + 1, frame[1], check, got, __LINE__);
  ConsolePrint("ModbusRecvData: %s\n", text);
  UdpSendDebug(text, kDebugProtocol);
  UdpSendDebug(text, kDebugSystem);
}

Collector::Verdict UseRtu(int commid, MODBUSPORTPARAM& port, Bytes whole) {
  const Bytes frame = whole.subspan(port.pending.echo.size());
  if (frame.size() <= kCheck) return Collector::kBad;
  const Bytes reply = frame.first(frame.size() - kCheck);
  const WORD got = static_cast<WORD>(frame[frame.size() - 1] << 8 | frame[frame.size() - 2]);
  const WORD check = kit::ModbusCRC(reply);
  // Of this meter's check sums only the low byte counts, and they may come a byte later.
  const bool half =
      port.devices[port.pending.device].m_szTemplateName.find("mh600") != std::string::npos;
  if (half && (got & 0xFF) != (check & 0xFF)) return Collector::kLonger;
  if (got == check && port.lineEcho.isOwn(whole)) return Collector::kGood;

  kit::CountGoodFrame(commid, port.pending.echo.empty() ? frame : Bytes{});
  // Some devices confirm a control with a check sum that is wrong. It has been carried out.
  if (half || got == check || Confirms(port, reply)) {
    ReadReply(commid, port, reply);
    return Collector::kGood;
  }
  kit::CountBadFrame(commid, static_cast<int>(frame.size()));
  PrintBadCheck(commid, port, frame, check, got);
  return Collector::kBad;
}

void UseReaders(int commid, MODBUSPORTPARAM& port, int device, bool refused) {
  const ModbusReplies& readers = *port.devices[device].family->reply;
  const auto read = [&](const ModbusReader& reader) {
    if (reader.read != nullptr) reader.read(commid, port, device);
  };
  if (readers.whole.read != nullptr) return read(readers.whole);
  if (refused) {
    read(readers.exceptions);
    // A gateway doesn't know whether the device has taken the setting. And one that is too busy for
    // a copy may be storing it.
    const auto unanswered = port.devices[device].family->unanswered;
    if (port.pending.group == GROUP_SETTINGS && unanswered &&
        (kit::IsFromGateway(port.reply) ||
         (kit::IsBusy(port.reply) && SioParam[commid].m_psVelox->RetryCnt > 0)))
      unanswered(commid, port, device);
    ModbusSettingsRefused(commid, port, device);
    return;
  }
  const BYTE function = port.reply[1];
  const BYTE group = port.pending.group;
  if (group == GROUP_YK) return;  // what it has done shows in readings
  if (function == 1 || function == 2) {
    const bool alike = readers.bits.read == nullptr && group == GROUP_DI;
    const ModbusReader& reader = alike ? readers.states : readers.bits;
    // Families that read bits as registers have none in a single byte.
    if (reader.read == ModbusDiDataStandardProcess && ReplyData(port).size() == 1)
      return ModbusStandardDiDataProcess(commid, port, device);
    if (reader.read != nullptr) return read(reader);
  }
  const ModbusReader& reader = ReaderOf(readers, group);
  const double start = TimeEx2();
  if (Reads(readers, function)) read(reader);
  if (const double took = TimeEx2() - start; readers.timed && took > 1)
    ConsolePrint("commid=%d,iDevNo=%d,sendidx=%d,timelast %lf.alstomdataprocess .%d\n", commid + 1,
                 device + 1, group, took, __LINE__);
}

}  // namespace

void ReceiveModbusReplies(int commid, MODBUSPORTPARAM& port, BYTE* buf, int len) {
  // A line in reserve has asked nothing. What it hears is for the other one of the pair.
  if (port.devices.empty() || SioParam[commid].CurrentPort != commid) return;
  if (const auto receive = port.devices[port.pending.device].family->receive) {
    receive(commid, buf, len);
    return;
  }
  const double start = TimeEx2();
  if (port.bTcpHead && !port.m_iRecvSendData)
    port.collector.feed(
        buf, len, [&](Bytes held) { return FinderOf(port).onTcp(held); },
        [&](Bytes frame) { return UseTcp(commid, port, frame); });
  else
    port.collector.feed(
        buf, len,
        [&](Bytes held) {
          return port.lineEcho.length(held, FinderOf(port).behind(port.pending.echo, held));
        },
        [&](Bytes frame) { return UseRtu(commid, port, frame); });
  const double took = TimeEx2() - start;
  if (took > 1) ConsolePrint("commid=%d  Modbus ReceData time last %lf\n", commid + 1, took);
}

void ModbusProcessData(int commid, MODBUSPORTPARAM& port) {
  if (port.reply.size() < 2) return;
  const int device = FindModbusDevIdx(port, port.reply[0]);
  if (device >= 0) ModbusProcessReply(commid, port, device);
}

void ModbusProcessReply(int commid, MODBUSPORTPARAM& port, int device) {
  NoteLife(port, device, port.reply);
  const bool refused = IsRefusal(port, port.reply);
  const int exception = refused && port.reply.size() > 2 ? port.reply[2] : 0;
  const BYTE mark = port.pending.index;
  const bool control = port.pending.group == GROUP_YK;
  NoteAccess(port, device, !refused);
  if (!refused || exception == kAtWork || kit::IsFromGateway(port.reply)) NoteWrittenOutput(port);
  // A setting that it accepts, and takes long to store, is as good as taken.
  const BYTE accepted[] = {port.reply[0], static_cast<BYTE>(port.reply[1] & 0x7F)};
  const bool stores = exception == kAtWork && port.pending.group == GROUP_SETTINGS;
  if (stores) port.reply = accepted;
  UseReaders(commid, port, device, refused && !stores);
  port.busy.answered(commid, TimeEx2(), exception == kBusy);
  if (control) ControlFramePassed(port, mark, !refused || exception == kAtWork);
}
