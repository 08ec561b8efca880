// Events and settings of Sepam relays.
#include "drivers/modbus/families/relays/schneider/sepam.h"

#include <map>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/modbus/families/relays/relaysettings.h"
#include "drivers/modbus/families/relays/reply.h"
#include "drivers/modbus/master/requests.h"

namespace {

struct SEPAMEVENTS {
  int m_iEventNum = 0;  // the tables to read, from 1, a byte each; the lowest is being read
};

// The last reply of each table. One whose acknowledgement was lost comes again, under the same
// number, and what came since stands behind it.
struct SEPAMTABLES {
  std::map<BYTE, std::vector<BYTE>> last;
};

// What the host's last write holds.
struct SEPAMWRITE {
  std::vector<BYTE> values;
};

bool HasTable(const MODBUSDEVDEF& relay, int table) {
  const kit::Request* request = relay.map->groups[GROUP_PE].at(table);
  return request != nullptr && request->count != 0;
}

void AskTable(int commid, MODBUSPORTPARAM& port, int device, int tables) {
  port.devices[device].own<SEPAMEVENTS>().m_iEventNum = tables;
  if (tables > 0) AskModbus(commid, port, device, GROUP_PE, kit::kCommand, (tables & 0xFF) - 1);
}

// The settings that the host named: groups from 100 on lie in the relay's second set of zones.
struct ZONE {
  explicit ZONE(const MODBUSDEVDEF& relay)
      : index(relay.named.group > 99 ? 1 : 0),
        number(static_cast<BYTE>(relay.named.group - 100 * index)),
        reading(relay.map->groups[GROUP_PF].at(index)) {
    const std::size_t cpu = relay.named.cpu - 1U;
    if (cpu < relay.map->settingBlocks.size()) unit = &relay.map->settingBlocks[cpu];
  }
  bool exists() const { return reading != nullptr && unit != nullptr; }

  BYTE index;
  BYTE number;
  const kit::Request* reading;
  const SETTINGBLOCK* unit = nullptr;
};
constexpr WORD kRequestZone = 128, kRemoteZone = 256;  // registers behind the reading zone
constexpr auto kDoubted = MODBUSPORTPARAM::PROTECTORDER::WRITTEN::DOUBTED;

bool AskSettings(int commid, MODBUSPORTPARAM& port, int device) {
  const MODBUSDEVDEF& relay = port.devices[device];
  const ZONE zone(relay);
  if (!zone.exists()) return false;
  port.protect.group = GROUP_PF;
  port.protect.index = zone.index;
  ModbusEntry entry(GROUP_PF, zone.index, relay.m_u8DevAddr);
  entry.u8(6).u16be(static_cast<WORD>(zone.reading->address + kRequestZone));
  entry.u8(zone.unit->function).u8(zone.number);
  ConsolePrint("TIP_(%04d): commid_%02d Read(addr=%d) FixValue.\n", ProcessId(), commid + 1,
               relay.m_u8DevAddr);
  return entry.queue(commid, kit::kCommand);
}

}  // namespace

void ModbusMerlinGerinSOEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  if (RelayReply(port).byte(4) == 0) return;
  const int table = port.pending.index;
  AskTable(commid, port, device,
           table < 2 && HasTable(port.devices[device], table) ? table + 1 : 0);
}

void ModbusMerlinGerinSOEProcessWithFlag(int commid, MODBUSPORTPARAM& port, int device) {
  const WORD status = RelayReply(port).word(3);
  const bool first = (status & 0x8000) != 0 && HasTable(port.devices[device], 0);
  const bool second = (status & 0x0800) != 0 && HasTable(port.devices[device], 1);
  AskTable(commid, port, device, first ? (second ? 0x201 : 1) : (second ? 2 : 0));
}

// The exchange word, number and count, then the records.
void ModbusMerlinGerinPEProcess(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr std::size_t kRecord = 16;
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  if (!reply.holds(3, 2)) return;
  auto& last = kit::OfPair<SEPAMTABLES>(commid, device).last[port.pending.index];
  const auto isKnown = [&](std::size_t at) {
    return last.size() >= at + kRecord && last[3] == reply.byte(3) &&
           std::ranges::equal(reply.bytes(at, kRecord), kit::Bytes(last).subspan(at, kRecord));
  };
  for (std::size_t i = 0, at = 5; i < reply.byte(4) && reply.holds(at, kRecord);
       ++i, at += kRecord) {
    if (isKnown(at)) continue;
    const kit::Bytes record = reply.bytes(at, kRecord);
    const WORD address = reply.word(at + 2);  // of a bit
    const int point = FindPoint(relay, address >> 4, (address & 0x0F) + 1);
    if (point < 0) continue;
    ReportEvent(commid, relay, point, record[7],
                RelayTime(2000 + record[9], record[10], record[11], record[12], record[13],
                          reply.word(at + 14)));
  }
  last.assign(port.reply.begin(), port.reply.end());
  const kit::Request* table = relay.map->groups[GROUP_PE].at(port.pending.index);
  const kit::Request* clear = relay.map->groups[GROUP_PECLS].at(port.pending.index);
  if (table != nullptr && clear != nullptr) {
    ModbusEntry entry(GROUP_PECLS, port.pending.index, relay.m_u8DevAddr);
    entry.u8(clear->function).u16be(table->address).u8(reply.byte(3)).u8(0);
    entry.queue(commid, kit::kCommand);
  }
  AskTable(commid, port, device, relay.own<SEPAMEVENTS>().m_iEventNum >> 8);
}

bool ModbusMerlinGerinMakeReadFixCommand(int commid, MODBUSPORTPARAM& port, int device,
                                         const kit::ProtectCommand&) {
  return AskSettings(commid, port, device);
}

void SepamSettingsUnanswered(int commid, MODBUSPORTPARAM& port, int device) {
  if (!IsExpected(port, device) || port.protect.group != GROUP_SETTINGS) return;
  port.protect.written.state = kDoubted;
  if (!AskSettings(commid, port, device)) EndProtectOrder(commid, port, device);
}

void ModbusMerlinGerinPFProcess(int commid, MODBUSPORTPARAM& port, int device) {
  if (port.pending.group != GROUP_PF || RelayReply(port).function() != 6)
    return ModbusSettingsReply(commid, port, device);
  if (!IsExpected(port, device)) return;
  port.protect.heard = TimeEx2();
  if (!AskModbus(commid, port, device, GROUP_PF, kit::kCommand, port.pending.index))
    EndProtectOrder(commid, port, device);
}

// The values stand behind the zone's first register, and the host gets them as whole numbers.
// The echo of a write holds none.
void ModbusMerlinGerinprocessWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device) {
  const RelayReply reply(port);
  const ZONE zone(port.devices[device]);
  std::size_t at = 5;
  if (port.protect.written.state == kDoubted) {
    const auto& wanted = port.devices[device].own<SEPAMWRITE>().values;
    if (!std::ranges::equal(reply.bytes(at, wanted.size()), wanted))
      MakeInteractionCmd(port.protect.link, commid, PROTECT_DONE, &port.protect.head, FALSE);
  }
  SettingsMessage answer(commid, port);
  answer.values(1, 1);
  for (int left = zone.exists() ? zone.unit->count : 0; left > 0 && reply.holds(at, 4);
       --left, at += 4)
    answer.body().u8(0).u32le(reply.dword(at));
  FinishSettings(commid, port, answer, false);
}

// A unit's settings are written together, from its first one on.
bool ModbusMerlinGerinWriteAllFixValue(int commid, MODBUSPORTPARAM& port, int device,
                                       const kit::ProtectCommand& command) {
  constexpr std::size_t kItem = 6;
  constexpr int kMostValues = 63;  // that a byte count can tell
  MODBUSDEVDEF& relay = port.devices[device];
  if (!HasCpu(commid, relay) || !kit::IsInCharge(commid)) return false;
  const ZONE zone(relay);
  ByteReader data(command.data);
  const DWORD first = data.u32le();
  const auto values = static_cast<int>(data.left() / kItem);
  if (!zone.exists() || first > 1 || values == 0 ||
      values > std::min(zone.unit->count, kMostValues))
    return false;

  const auto registers = static_cast<WORD>(2 * values + 1);
  ModbusEntry entry(GROUP_SETTINGS, BeginSettingsWrite(port, device), relay.m_u8DevAddr);
  entry.u8(16).u16be(static_cast<WORD>(zone.reading->address + kRemoteZone)).u16be(registers);
  entry.u8(static_cast<BYTE>(2 * registers)).u8(zone.unit->function).u8(zone.number);
  const std::size_t head = entry.size();
  for (int i = 0; i < values; ++i) {
    kit::ProtectValue value;
    if (!kit::ReadValue(data, value) || value.type > 1) return false;
    value.type = 1;  // as it is, in the relay's units
    if (PutSetting(entry, {}, value, 4, true) != Encoded::kDone) return false;
  }
  relay.own<SEPAMWRITE>().values.assign(entry.data() + head, entry.data() + entry.size());
  ConsolePrint("TIP_(%04d): commid_%02d Write(addr=%d) FixValue.\n", ProcessId(), commid + 1,
               relay.m_u8DevAddr);
  return entry.queue(commid, kit::kCommand);
}
