/*
 * Tells hosts the settings of a relay and writes those that they change. For a read,
 * AnswerSettings decodes the registers of a reply one setting after another, and FinishSettings
 * sends the result. For a write, WriteSettings encodes and queues the values and keeps them in
 * SETTINGWRITES; SettingTaken drops them one by one as the relay takes them and asks for the
 * block, whose reply comes to AnswerSettings. SettingUnanswered tries again or leaves it to such a
 * read to show what is in force. The group and index in port.protect name the reply that is waited
 * for, so they move with these steps.
 */
#include "drivers/modbus/families/relays/relaysettings.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <utility>

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/modbus/master/requests.h"
#include "drivers/modbus/master/values.h"
#include "port/portqueue.h"

namespace {

constexpr BYTE kScaledItem = 0, kTextItem = 3;
constexpr std::size_t kNumberItem = 6;  // bytes
constexpr DWORD kReadSettings = 1;
// The first write counts as a try, so what a gateway leaves unanswered is queued again twice and
// given up at the third time.
constexpr int kTries = 3;

// The writes of the pending command.
struct SETTINGWRITES {
  struct WRITE {
    WORD address;
    std::vector<BYTE> registers;
  };
  // In the order of sending: the front is the write whose answer comes next.
  std::deque<WRITE> left;
  // The block that is read back after the writes.
  BYTE block = 0;
  int unheard = 0;       // times that a gateway had no answer to the first
  bool doubted = false;  // the relay hasn't said whether it has taken the first
};

void PutItem(SettingsMessage& answer, DWORD number, const SETTINGFORMAT& setting,
             const MODBUSVALUEDEF& value, std::size_t longestText) {
  // A float holds 24 bits, so whole numbers above 16777216 may lose their last digits.
  const auto real = static_cast<float>(value.number);
  switch (value.iDataType) {
    case MODBUSVALUEDEF::kScaled:
      // The reverse of RawOf: a raw 250 with factor 0.01 and delta 0 is shown as 2.5.
      return answer.number(number, real * setting.factor + setting.delta);
    case MODBUSVALUEDEF::kChoice:
      answer.body().u8(1).f32le(real);
      return;
    case MODBUSVALUEDEF::kNumber:
      answer.body().u8(0x80).f32le(real);
      return;
    case MODBUSVALUEDEF::kText:
      return answer.text(number, std::string_view(value.szValue).substr(0, longestText));
    default:  // hosts have no item for a time
      return answer.number(number, 0);
  }
}

// What the relay counts. An offset may be much larger than what it leaves, and the last digits that
// a float lacks are those of the whole value.
std::int64_t RawOf(const SETTINGFORMAT& setting, double value) {
  // With factor 0.5, delta -1000 and value -990, raw is 20 and the offset 2000. WholeOf then sees
  // 2020, a number of the size that the float's error belongs to, and taking the offset off again
  // leaves 20.
  const double raw = (value - setting.delta) / setting.factor;
  const double offset =
      std::copysign(std::ceil(std::abs(double{setting.delta} / setting.factor)), raw);
  const auto whole = static_cast<double>(kit::WholeOf<std::int64_t>(raw + offset));
  return SaturatedTo<std::int64_t>(whole - offset);
}

// Whether the registers from `first` on hold all that was to be written.
bool AreInForce(const SETTINGWRITES& writes, int first, kit::Bytes data) {
  // If no writes are left, this is true. The address is compared first, since a write before
  // `first` would give a huge offset; one that reaches beyond the data counts as not in force.
  return std::ranges::all_of(writes.left, [&](const SETTINGWRITES::WRITE& write) {
    const auto at = static_cast<std::size_t>(2 * (write.address - first));
    return write.address >= first && at + write.registers.size() <= data.size() &&
           std::ranges::equal(data.subspan(at, write.registers.size()), write.registers);
  });
}

bool Queue(int commid, const MODBUSDEVDEF& relay, const SETTINGWRITES::WRITE& write) {
  const std::size_t bytes = write.registers.size();
  ModbusEntry entry(GROUP_SETTINGS, relay.settingsMark, relay.m_u8DevAddr);
  // Function 6 carries one register and neither count nor byte count; 16 needs both. The mark in
  // the entry ties the answer to the present command.
  entry.u8(bytes == 2 ? 6 : 16).u16be(write.address);
  if (bytes != 2) entry.u16be(static_cast<WORD>(bytes / 2)).u8(static_cast<BYTE>(bytes));
  entry.bytes(write.registers.data(), bytes);
  return entry.queue(commid, kit::kCommand);
}

Encoded QueueWrite(int commid, MODBUSDEVDEF& relay, const SETTINGFORMAT& setting,
                   const kit::ProtectValue& value, SettingEncoder* encode) {
  BYTE room[254];
  ByteWriter bytes(room, sizeof room);
  if (const Encoded result = encode(bytes, setting, value); result != Encoded::kDone) return result;
  // An encoder that is done but has written nothing passes the item over. Any other length than
  // the setting's registers is refused, as it would leave some unwritten or overwrite the
  // neighbours.
  if (bytes.ok() && bytes.size() == 0) return Encoded::kPassedOver;
  if (!bytes.ok() || bytes.size() != std::size_t{2} * setting.registers) return Encoded::kRefused;
  auto& left = relay.own<SETTINGWRITES>().left;
  left.push_back({setting.address, {room, room + bytes.size()}});
  return Queue(commid, relay, left.back()) ? Encoded::kDone : Encoded::kRefused;
}

}  // namespace

void MODBUSVALUEDEF::setText(kit::Bytes field) {
  iDataType = kText;
  // Ends at the first zero; a field without one is taken whole.
  szValue.assign(field.begin(), std::ranges::find(field, 0));
}

Encoded PutSetting(ByteWriter& to, const SETTINGFORMAT& setting, const kit::ProtectValue& value,
                   std::size_t width, bool hasSign) {
  if (value.type == kTextItem) return Encoded::kPassedOver;
  const bool scaled = value.type == kScaledItem;
  // RawOf divides by the factor, so zero, infinite and NaN factors are refused, and subnormal
  // ones, too.
  if (scaled && !(std::isnormal(setting.factor) && std::isfinite(setting.delta)))
    return Encoded::kRefused;
  const std::int64_t raw =
      scaled ? RawOf(setting, value.value) : kit::WholeOf<std::int64_t>(value.value);
  // For a width of 2 the range is 65536: 0 to 65535, or -32768 to 32767 with a sign. The width has
  // to stay below 8, or the shift overflows.
  const std::int64_t range = std::int64_t{1} << 8 * width;
  const std::int64_t lowest = hasSign ? -range / 2 : 0;
  if (raw < lowest || raw >= lowest + range) return Encoded::kRefused;
  to.number(static_cast<std::uint64_t>(raw), width, true);
  return Encoded::kDone;
}

Encoded PutSettingText(ByteWriter& to, const kit::ProtectValue& value, std::size_t width) {
  if (value.type != kTextItem) return Encoded::kPassedOver;
  // A longer text is cut without a closing zero, a shorter one filled with zeros, so `width` bytes
  // are written either way.
  const std::string_view text = value.text.substr(0, width);
  to.bytes(text.data(), text.size()).fill(0, width - text.size());
  return Encoded::kDone;
}

std::span<const SETTINGFORMAT> SettingsOf(const MODBUSTEMPLATE& map, int block, bool toTheEnd) {
  if (block >= static_cast<int>(map.settingBlocks.size())) return {};
  std::span<const SETTINGFORMAT> rest = map.settingFormats;
  const auto countOf = [&](int i) {
    return std::min<std::size_t>(map.settingBlocks[i].count, rest.size());
  };
  // With blocks of 5, 3 and 4 settings, block 1 begins behind the first 5; it has 3 settings, or 7
  // up to the end. countOf never exceeds what is left, so counts beyond the list do no harm.
  // `block` must not be negative.
  for (int before = 0; before < block; ++before) rest = rest.subspan(countOf(before));
  return toTheEnd ? rest : rest.first(countOf(block));
}

void AnswerSettings(int commid, MODBUSPORTPARAM& port, int device, const SETTINGSANSWER& rules) {
  const MODBUSDEVDEF& relay = port.devices[device];
  const int block = port.pending.index;
  const kit::Request* request = relay.map->groups[GROUP_PF].at(block);
  if (request == nullptr || block >= relay.map->cpus) return EndProtectOrder(commid, port, device);
  auto& writes = port.devices[device].own<SETTINGWRITES>();
  // The exchange comes first, so the doubt is cleared even if the command is a read.
  const bool doubted =
      std::exchange(writes.doubted, false) && port.protect.head.uFuncCode != kReadSettings;
  if (doubted && !AreInForce(writes, request->address, ReplyData(port)))
    MakeInteractionCmd(port.protect.link, commid, PROTECT_DONE, &port.protect.head, FALSE);

  SettingsMessage answer(commid, port);
  answer.values(1, 1);
  DWORD number = 1;
  kit::Bytes data = ReplyData(port);
  int address = request->address;
  for (const SETTINGFORMAT& setting : SettingsOf(*relay.map, block, !rules.endsWithBlock)) {
    // Skips the registers between settings: from address 100 to a setting at 103 that is six
    // bytes. The settings have to be sorted by address, since one that lies behind is never met
    // and uses up the data.
    for (; rules.byRegister && address != setting.address && !data.empty(); ++address)
      data = data.subspan(std::min<std::size_t>(2, data.size()));
    if (data.empty()) break;
    MODBUSVALUEDEF value;
    const std::size_t size = rules.decode(data, setting, value);
    // Without the size of this value the place of the next one isn't known, so the list ends here;
    // what was decoded is still sent.
    if (size == 0) {
      ConsolePrint("端口%d 保护定值处理中：装置地址%d，数据格式%s%s!!!\n", commid + 1,
                   port.reply[0], rules.formatName(setting.format).c_str(), rules.cannot);
      break;
    }
    PutItem(answer, number++, setting, value, rules.longestText);
    data = data.subspan(std::min(size, data.size()));
    address += setting.registers;
  }
  FinishSettings(commid, port, answer, rules.overAfterWrite);
}

void FinishSettings(int commid, MODBUSPORTPARAM& port, SettingsMessage& answer,
                    bool overAfterWrite) {
  // The data have to go before the message that the command is done.
  answer.send();
  if (overAfterWrite || port.protect.head.uFuncCode == kReadSettings)
    TellDoneBehindData(commid, port);
  SettleProtectOrder(commid, port);
}

BYTE BeginSettingsWrite(MODBUSPORTPARAM& port, int device) {
  port.protect.group = GROUP_SETTINGS;
  // A new mark sets the answers to these writes apart from those of earlier commands.
  return port.protect.index = ++port.devices[device].settingsMark;
}

bool WriteSettings(int commid, MODBUSPORTPARAM& port, int device, kit::Bytes command,
                   std::span<const SETTINGFORMAT> settings, int block, SettingEncoder* encode,
                   std::size_t most) {
  MODBUSDEVDEF& relay = port.devices[device];
  ByteReader data(command);
  // Hosts count settings from 1, so 0 is refused; a first of 3 begins with settings[2].
  const std::size_t first = data.u32le();
  if (first == 0 || !kit::IsInCharge(commid)) return false;
  BeginSettingsWrite(port, device);
  // Forgets what an earlier command left behind.
  auto& writes = relay.own<SETTINGWRITES>() = {.block = static_cast<BYTE>(block)};
  return PutTogether(commid, kit::kCommand, [&] {
    for (std::size_t i = 0; i < most && data.left() != 0; ++i) {
      const bool padding = data.left() < kNumberItem;  // unless it is a short text
      kit::ProtectValue value;
      const bool readable = kit::ReadValue(data, value);
      if (padding && !readable) break;
      if (!readable || first + i > settings.size()) return false;
      // An item that is passed over still uses up its number; a refused one ends the whole
      // command.
      const Encoded result = QueueWrite(commid, relay, settings[first + i - 1], value, encode);
      if (result == Encoded::kRefused) return false;
    }
    return !writes.left.empty();
  });
}

// The reads wait behind the writes, so the first of them shows what the relay made of all.
void SettingTaken(int commid, MODBUSPORTPARAM& port, int device) {
  if (!IsExpected(port, device)) return;
  auto& writes = port.devices[device].own<SETTINGWRITES>();
  port.protect.heard = TimeEx2();
  AskModbus(commid, port, device, GROUP_PF, kit::kPoll, writes.block);
  port.protect.readBack = writes.block;
  writes.left.pop_front();
  writes.unheard = 0;
  // While writes are left, the next answer is again one to a write. After the last one, the
  // command waits for the block that was read back.
  if (!writes.left.empty()) return;
  port.protect.group = GROUP_PF;
  port.protect.index = writes.block;
}

void SettingUnanswered(int commid, MODBUSPORTPARAM& port, int device) {
  if (!IsExpected(port, device) || port.protect.group != GROUP_SETTINGS) return;
  MODBUSDEVDEF& relay = port.devices[device];
  auto& writes = relay.own<SETTINGWRITES>();
  // The port has repeated what nobody answered, but not what a gateway has answered.
  if (kit::IsFromGateway(port.reply) && ++writes.unheard < kTries) {
    // All the writes that are left are queued again under a new mark, so answers to the old
    // entries no longer fit.
    BeginSettingsWrite(port, device);
    if (PutTogether(commid, kit::kCommand, [&] {
          return std::ranges::all_of(
              writes.left, [&](const auto& write) { return Queue(commid, relay, write); });
        }))
      return;
  }
  // A read is asked for only if no earlier write has already done so.
  if (port.protect.readBack < 0 &&
      !AskModbus(commid, port, device, GROUP_PF, kit::kPoll, writes.block))
    return;
  // From here on a late answer to a write doesn't count; AnswerSettings compares the registers
  // instead because of `doubted`.
  ++relay.settingsMark;
  writes.doubted = true;
  port.protect.group = GROUP_PF;
  port.protect.index = writes.block;
}
