// The protection host's writes of settings, in the three forms that relays take them. A write
// stands on what the relay has told about its group, and is queued whole or refused.
#include <cmath>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/protection/buban103/master/master.h"

namespace buban103 {
namespace {

constexpr std::size_t kFullWrite = 199;  // bytes, beyond which the next frame begins
constexpr std::size_t kLongestAsdu = 252;
constexpr BYTE kSwitchFormat = 1, kTextFormat = 3;

struct Write {
  DWORD setting;  // from 1
  kit::ProtectValue value;
};
using Writes = std::vector<Write>;

// `numbered`: each value has its setting in front of it; else 0 may stand for `first`. None when
// one can't be read.
Writes ReadWrites(Bytes data, bool numbered, std::size_t most, DWORD first = 0) {
  Writes writes;
  ByteReader in{data};
  for (DWORD setting = 0; in.left() != 0 && writes.size() < most;) {
    setting = writes.empty() || numbered ? in.u32le() : setting + 1;
    if (setting == 0 && !numbered) setting = first;
    Write write{.setting = setting};
    if (!kit::ReadValue(in, write.value) || setting == 0) return {};
    writes.push_back(write);
  }
  return writes;
}

std::optional<Octets> LearntSet(const GROUPDEF& group, const Write& write) {
  const int position = group.info->positionOf(write.setting);
  if (position == 0 || !group.learnt[position - 1].generic()) return std::nullopt;
  return PackOneValueIntoPackage(group.learnt[position - 1], write.value);
}

// Entries count from 0, and all are integers: a switch is 22 for on and 23 for off.
std::optional<Octets> Set7SJ686(const GROUPDEF& group, const Write& write) {
  if (write.setting > 256) return std::nullopt;
  kit::ProtectValue value = write.value;
  if (value.type == kSwitchFormat) value.value = std::trunc(value.value) == 1 ? 22 : 23;
  ConsolePrint("7SJ686 setting %u = %g\n", write.setting, double{value.value});
  return PackOneValueIntoPackage({.u8Group = group.number(),
                                  .u8ItemNo = static_cast<BYTE>(write.setting - 1),
                                  .u8DataType = iec103::kInteger,
                                  .u8DataLen = 4},
                                 value);
}

// Each setting is executed before the next. The group's last one is left to the execution that
// follows the relay's confirmation.
std::vector<Octets> OneByOne(const DEVDEF& device, const GROUPDEF& group,
                             const std::vector<Octets>& sets) {
  std::vector<Octets> asdus;
  for (int j = 0; const Octets& set : sets) {
    const std::vector<Octets> write = PackWrites(device, {set});
    if (write.empty()) return {};
    asdus.push_back(write.front());
    if (++j < group.size())
      asdus.push_back(iec103::GenericWrite(device.m_u8DevAddr, iec103::kWriteExecute, kHostRii));
  }
  return asdus;
}

bool WriteGeneric(Port& port, DEVDEF& device, bool one, Bytes data) {
  GROUPDEF* group = SettingsGroupOf(device);
  if (group == nullptr || !group->m_bInit) return false;
  const bool list = device.ProtocolVersion == Family::k7SJ686;
  const bool alone = one && !list;
  // A 7SJ686 gets its whole list, and hosts needn't say where that begins.
  const Writes writes = ReadWrites(data, one, alone ? 1 : group->learnt.size(), list ? 1 : 0);
  std::vector<Octets> sets;
  for (const Write& write : writes) {
    const auto set = list ? Set7SJ686(*group, write) : LearntSet(*group, write);
    if (!set) return false;
    sets.push_back(*set);
  }
  if (sets.empty()) return false;
  group->m_u32CurPntNo = alone ? group->info->positionOf(writes.front().setting) : 1;
  if (group->info->m_bSingleWriteFix && !alone)
    return QueueTogether(port, device, OneByOne(device, *group, sets));
  const std::vector<Octets> asdus = PackWrites(device, sets);
  device.unconfirmed = static_cast<int>(asdus.size());
  return QueueTogether(port, device, asdus);
}

// 16 bits with a sign, and as few decimals as hold the value, up to three.
bool AppendScaled(Octets& asdu, float value, BYTE type, BYTE shownType) {
  double scaled = value;
  int decimals = 0;
  for (; type != 0 && decimals <= 2 && scaled != 0 && std::abs(scaled) <= 3276.0; ++decimals)
    scaled *= 10;
  int whole = kit::WholeOf<int>(scaled);
  if (whole != static_cast<std::int16_t>(whole)) return false;
  for (; decimals > 0 && whole % 10 == 0; --decimals) whole /= 10;
  AppendWord(asdu, static_cast<DWORD>(whole));
  asdu.push_back(static_cast<BYTE>((shownType & 15) * 16 + decimals));
  return true;
}

bool WriteAsdu61(Port& port, DEVDEF& device, bool one, SettingArea area, Bytes data) {
  if (device.m_saGroupDef.empty() || !device.m_saGroupDef.front().m_bInit) return false;
  GROUPDEF& group = device.m_saGroupDef.front();
  std::vector<Octets> asdus;
  BYTE number = 0;
  for (const Write& write : ReadWrites(data, false, one ? 1 : group.learnt.size())) {
    if (write.setting > std::min<std::size_t>(group.learnt.size(), 255) ||
        group.learnt[write.setting - 1].u8Asdu == 0 || write.value.type == kTextFormat)
      return false;
    number = static_cast<BYTE>(write.setting - 1);
    if (asdus.empty() || asdus.back().size() > kFullWrite)
      asdus.push_back(SettingsAsdu(device, one ? kWriteOne : kWriteAll, area, number));
    const BYTE type = group.learnt[number].u8DataType;
    if (!AppendScaled(asdus.back(), write.value.value, type, one ? 1 : type)) return false;
    if (one) asdus.back()[1] = 2;
  }
  if (!QueueTogether(port, device, asdus)) return false;
  if (!one) group.m_u32CurPntNo = 1;
  device.uNoSetting = one ? number : 255;
  return true;
}

}  // namespace

Held& HeldBy(const Port& port, const DEVDEF& device) {
  return kit::OfPair<Held>(port.commid, device.index);
}

std::vector<Octets> PackWrites(const DEVDEF& device, const std::vector<Octets>& sets) {
  constexpr std::size_t kHead = iec103::SetWalk::kFirstSet;
  std::vector<Octets> asdus;
  for (const Octets& set : sets) {
    if (kHead + set.size() > kLongestAsdu) return {};
    if (asdus.empty() || asdus.back().size() > kHead + kFullWrite ||
        asdus.back().size() + set.size() > kLongestAsdu)
      asdus.push_back(iec103::GenericWrite(device.m_u8DevAddr, iec103::kWritePrepare, kHostRii));
    AppendSet(asdus.back(), set);
  }
  return asdus;
}

// The setting points learn of an executed write by the next read.
bool FinishWrite(Port& port, DEVDEF& device, bool execute) {
  for (GROUPDEF& group : device.m_saGroupDef)
    if (execute && group.info->m_iDataType == GROUP_SETTINGS) group.due = true;
  const BYTE inf = execute ? iec103::kWriteExecute : iec103::kWriteAbort;
  const bool queued = MakeBuban103LinkCommand(
      port, device, iec103::GenericWrite(device.m_u8DevAddr, inf, kHostRii), kit::kPoll);
  Held& held = HeldBy(port, device);
  held.write = queued ? Held::kEnds : Held::kNobodys;
  if (queued && execute) held.executes = TimeEx2();
  return queued;
}

bool ForgetOthersWrites(Port& port, DEVDEF& device) {
  if (IsBeingOperated(port, device)) return false;
  Held& held = HeldBy(port, device);
  if (!held.any() || !FinishWrite(port, device, false)) return true;
  held.controls = {};
  device.chosen.forget();
  return true;
}

bool WriteSettings(Port& port, DEVDEF& device, bool one, SettingArea area, Bytes data) {
  // The late confirmation of the aborted one would execute it.
  if (device.abortedAt && !kit::Passed(TimeEx2(), *device.abortedAt, kit::kLongestWait))
    return false;
  device.abortedAt.reset();
  if (device.model->genericSettings())
    return ForgetOthersWrites(port, device) && WriteGeneric(port, device, one, data);
  if (device.model->uSettingAsdu != kSettings || device.ProtocolVersion == Family::k7SJ686)
    return true;
  return WriteAsdu61(port, device, one, area, data);
}

}  // namespace buban103
