// Disturbance records of Sepam relays. The first request of WAVECMD lists them by their times,
// the second selects one, the third reads its next block. The blocks are one stream, the .cfg
// file and then the .dat file, and go to the hosts as they come.
#include <cstdio>
#include <fstream>

#include "drivers/modbus/families/families.h"
#include "drivers/modbus/families/relays/recordrequests.h"
#include "drivers/modbus/families/relays/schneider/sepam.h"
#include "route/protection.h"

namespace {

using Record = MERLINGERINWAVECFG;
using Place = kit::ProtectMessage::Place;

constexpr BYTE kSelection = 1, kData = 2;  // requests of WAVECMD
constexpr DWORD kMostListed = 29;          // a read has 125 registers at most
constexpr int kYearDigits = 4;

void LimitList(Record& record, DWORD records) {
  record.m_uMaxRecordNum = records;
  record.listRegisters = static_cast<WORD>(4 * records + 6);
}

// Takes the sizes of the files. Gives where the count of records stands; 0: the reply ends before.
std::size_t ReadSizes(const RelayReply& reply, std::string_view model, Record& record) {
  std::size_t at = model == "sepam83" ? 3 : 7;
  if (reply.holds(at, 3)) record.m_uCfgLength = reply.word(at);
  if (!reply.holds(at, 7)) return 0;
  const bool small = model == "sepam20";
  record.m_uDatLength = small ? reply.word(at + 2) : reply.dword(at + 2);
  at += small ? 4 : 6;
  return reply.holds(at, 3) ? at : 0;
}

bool Select(int commid, const MODBUSDEVDEF& relay, const RECORDTIME& time, BYTE group, int buffer) {
  const kit::Request* zone = relay.map->groups[GROUP_WAVE].at(kSelection);
  if (zone == nullptr) return false;
  ModbusEntry entry(group, kSelection, relay.m_u8DevAddr);
  entry.u8(16).u16be(zone->address).u16be(4).u8(8);
  entry.u16be(time.year).u8(time.month).u8(time.day);
  entry.u8(time.hour).u8(time.minute).u16be(time.milliseconds);
  return entry.queue(commid, buffer);
}

// The record that broke off if the relay still has it, else the oldest of the new ones.
bool Choose(Record& record, const std::vector<RECORDTIME>& listed) {
  if (record.m_uReadStepFlag == Record::kRetry && std::ranges::count(listed, record.reading) != 0)
    return true;
  record.m_uReadStepFlag = Record::kWaiting;
  bool found = false;
  for (const RECORDTIME& time : listed) {
    if (time <= record.last || (found && time >= record.reading)) continue;
    record.reading = time;
    found = true;
  }
  return found;
}

using Sink = void(int commid, const MODBUSDEVDEF& relay, Place place, BYTE exchange,
                  const std::string& name, kit::Bytes bytes);

void ToHosts(int commid, const MODBUSDEVDEF& relay, Place place, BYTE exchange,
             const std::string& name, kit::Bytes bytes) {
  RecordMessage(commid, relay).recordFrame(place, exchange, name, bytes);
}

void ToFile(int, const MODBUSDEVDEF&, Place, BYTE, const std::string& name, kit::Bytes bytes) {
  std::ofstream(name, std::ios::binary | std::ios::app)
      .write(reinterpret_cast<const char*>(bytes.data()),
             static_cast<std::streamsize>(bytes.size()));
}

void Acknowledge(int commid, const MODBUSDEVDEF& relay, BYTE exchange) {
  const kit::Request* zone = relay.map->groups[GROUP_WAVE].at(kData);
  if (zone == nullptr) return;
  ModbusEntry entry(GROUP_WAVE, kData, relay.m_u8DevAddr);
  entry.u8(6).u16be(zone->address).u8(exchange).u8(0);
  entry.queue(commid, kit::kCommand);
}

void TakeBlock(int commid, MODBUSPORTPARAM& port, int device, BYTE exchange, kit::Bytes block,
               Sink* sink) {
  using enum kit::ProtectMessage::Place;
  MODBUSDEVDEF& relay = port.devices[device];
  auto& record = relay.own<Record>();
  const std::string name = RecordName(commid, device, record.reading, kYearDigits);
  const auto put = [&](Place place, const char* type, kit::Bytes bytes) {
    sink(commid, relay, place, exchange, name + type, bytes);
  };
  const std::uint64_t before = record.m_uReadAllLen, after = before + block.size();
  const std::uint64_t config = record.m_uCfgLength, all = config + record.m_uDatLength;
  if (before >= config) {
    put(after >= all ? kLast : before == config ? kFirst : kMiddle, ".dat", block);
  } else if (after > config) {
    put(kLast, ".cfg", block.first(config - before));
    put(kFirst, ".dat", block.subspan(config - before));
  } else {
    put(before == 0 ? kFirst : after == config ? kLast : kMiddle, ".cfg", block);
  }
  record.m_iExchangeTimes = (exchange + 1) % 256;
  record.m_uReadAllLen = static_cast<DWORD>(after);
  record.moved = TimeEx2();
  if (after >= all) {
    record.m_uReadStepFlag = Record::kComplete;
    record.last = std::max(record.last, record.reading);
  }
  Acknowledge(commid, relay, exchange);
}

void ReadOn(int commid, MODBUSPORTPARAM& port, int device, Sink* sink) {
  const RelayReply reply(port);
  auto& record = port.devices[device].own<Record>();
  int& step = record.m_uReadStepFlag;
  if (step == Record::kComplete) {
    step = Record::kWaiting;
  } else if (step == Record::kChosen) {
    // Without the selection's echo the blocks would be another record's, and without a list
    // nobody knows where they end.
    const bool ready = reply.function() == 16 && record.m_uCfgLength != 0;
    step = ready ? Record::kBlocks : Record::kRetry;
    record.m_iExchangeTimes = Record::kAnyExchange;
    record.m_uReadAllLen = 0;
    record.moved = TimeEx2();
    if (ready) AskModbus(commid, port, device, GROUP_WAVE, kit::kCommand, kData);
  } else if (step == Record::kBlocks && reply.function() != 6) {
    const BYTE exchange = reply.byte(3), size = reply.byte(4);
    const bool empty = reply.word(3) == 0 || reply.word(3) == 0xFFFF || !reply.holds(5, size);
    const int expected = record.m_iExchangeTimes;
    if (!empty && expected == (exchange + 1) % 256)  // it missed the acknowledgement
      Acknowledge(commid, port.devices[device], exchange);
    else if (empty || (expected != Record::kAnyExchange && expected != exchange))
      step = Record::kRetry;
    else
      TakeBlock(commid, port, device, exchange, reply.bytes(5, size), sink);
  }
}

}  // namespace

void ModbusMerlinGerinPWaveProcess(int commid, MODBUSPORTPARAM& port, int device) {
  auto& record = port.devices[device].own<Record>();
  int& step = record.m_uReadStepFlag;
  if (port.pending.group == GROUP_RECORD_DATA) {
    record.reading = record.ordered;
    step = Record::kChosen;
    RecordOrderMet(commid, port, device);
  }
  if (port.pending.group != GROUP_RECORD && step >= Record::kChosen && step <= Record::kComplete)
    return ModbusMerlinGerinPWaveProcessStep2Protect(commid, port, device);
  // What was on its way when a transfer broke off is no list.
  const kit::Request* list = port.devices[device].map->groups[GROUP_WAVE].at(0);
  if (list != nullptr && port.pending.address == list->address)
    ModbusMerlinGerinPWaveProcessStep1(commid, port, device);
}

void ModbusMerlinGerinPWaveProcessStep1(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr std::size_t kDescriptor = 8;
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  auto& record = relay.own<Record>();
  std::size_t at = ReadSizes(reply, gDevType[relay.m_iTypeIdx].m_pDevType, record);
  if (at == 0) return;
  const DWORD count = std::min<DWORD>(reply.word(at), kMostListed);
  const bool grown = count > record.m_uMaxRecordNum;
  if (grown) LimitList(record, count);
  std::vector<RECORDTIME> listed;
  for (at += 2; listed.size() < count && reply.holds(at, kDescriptor); at += kDescriptor) {
    listed.push_back(RECORDTIME::At(reply, at));
    listed.back().year &= 0xFF;
  }

  if (port.pending.group == GROUP_RECORD) {
    std::vector<std::string> names;
    names.reserve(listed.size());
    for (const RECORDTIME& time : listed)
      names.push_back(RecordName(commid, device, time, kYearDigits));
    RecordMessage message(commid, relay);
    message.recordNames(names);
    message.send();
    return RecordOrderMet(commid, port, device);
  }
  int& step = record.m_uReadStepFlag;
  if (grown) return;  // the next list has them all
  if (step == Record::kStart) {
    if (!listed.empty()) step = Record::kWaiting;
    return;
  }
  // A record that is read for nobody would count as delivered.
  if (!bLinkLrworksprotect() || !Choose(record, listed)) return;
  if (!record.m_uAutoCallWave) {
    record.last = record.reading;
    step = Record::kWaiting;
  } else if (Select(commid, relay, record.reading, GROUP_WAVE, kit::kCommand)) {
    step = Record::kChosen;
  }
}

void ModbusMerlinGerinPWaveProcessStep2Protect(int commid, MODBUSPORTPARAM& port, int device) {
  ReadOn(commid, port, device, ToHosts);
}

void ModbusMerlinGerinPWaveProcessStep2(int commid, MODBUSPORTPARAM& port, int device) {
  const auto& record = port.devices[device].own<Record>();
  if (record.m_uReadStepFlag == Record::kChosen)
    for (const char* type : {".cfg", ".dat"})
      const std::ofstream emptied(RecordName(commid, device, record.reading, kYearDigits) + type);
  ReadOn(commid, port, device, ToFile);
}

bool ModbusMerlinGerinReadPWaveValue(int commid, MODBUSPORTPARAM& port, int device,
                                     const kit::ProtectCommand& command) {
  const RECORDORDER order(command);
  if (order.wants == RECORDORDER::kList) return AskRecordList(commid, port, device);
  unsigned year = 0, month = 0, day = 0, hour = 0, minute = 0, milliseconds = 0;
  if (std::sscanf(order.name.c_str(), "%*[0-9]$%4u%2u%2u_%2u%2u%5u", &year, &month, &day, &hour,
                  &minute, &milliseconds) != 6)
    return false;
  MODBUSDEVDEF& relay = port.devices[device];
  RECORDTIME& time = relay.own<Record>().ordered;
  time = {static_cast<WORD>(year % 100),    static_cast<BYTE>(month & 0x0F),
          static_cast<BYTE>(day & 0x1F),    static_cast<BYTE>(hour),
          static_cast<BYTE>(minute & 0x3F), static_cast<WORD>(milliseconds)};
  port.protect.group = GROUP_RECORD_DATA;
  port.protect.index = kSelection;
  return Select(commid, relay, time, GROUP_RECORD_DATA, kit::kPoll);
}

void SepamRefused(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr BYTE kTooMany = 3;
  ModbusMerlinGerinExceptionProcess(commid, port, device);
  // It isn't the relay's word, but that of the serial server in front of it.
  if (port.pending.group != GROUP_WAVE || kit::IsFromGateway(port.reply)) return;
  auto& record = port.devices[device].own<Record>();
  const int step = record.m_uReadStepFlag;
  // It is asked for the same block, or list, again.
  const bool reads = step == Record::kBlocks || step == Record::kComplete;
  const bool waits = reads && !IsBusyForLong(record.moved, record.busy);
  if (kit::IsBusy(port.reply) && (waits || step == Record::kWaiting)) return;
  if (step != Record::kStart) record.m_uReadStepFlag = Record::kRetry;
  if (RelayReply(port).byte(2) == kTooMany) LimitList(record, 2);
}

void TendSepamRecord(int, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& relay = port.devices[device];
  int& step = relay.own<Record>().m_uReadStepFlag;
  if (step == Record::kBlocks && (!relay.watch.online() || !bLinkLrworksprotect()))
    step = Record::kRetry;
}
