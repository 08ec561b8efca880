// Protection settings, which a unit keeps in numbered sections. On the line a number is one word,
// and a run of switches shares words, sixteen to each.
//
// A read goes through every section, unit by unit. A write sends a unit's words in frames that it
// repeats; only when all came back unchanged is it told to keep them.
#include <algorithm>
#include <cmath>
#include <utility>

#include "base/text/format.h"
#include "drivers/protection/a101/port.h"
#include "point/pointimage.h"

namespace a101 {
namespace {

constexpr std::size_t kOldSwitchWords = 3;  // an old unit's first words, whatever the points say
constexpr std::size_t kHead = 4, kTrailer = 2;

// A run of the port's settings.
struct Points {
  int next, end;
};

Points AllOf(const Port& port, const Device& device) {
  const auto [first, count] = device.sFixDBOrientation;
  return {first, first + std::min<int>(count, port.m_psVelox->FixNum)};
}

Points ShareOf(const Port& port, const Device& device, std::size_t unit) {
  const Points all = AllOf(port, device);
  const int share = (all.end - all.next) / static_cast<int>(device.units.size());
  const int first = all.next + share * static_cast<int>(unit);
  return {first, first + share};
}

bool Load(const Port& port, int point, int group, FIX_DEF& setting) {
  setting.fixgroupno = static_cast<BYTE>(group);
  const bool found = GetPntMsg(port.commid, point, &setting, PNT_FIX, PNT_ALL) != 0;
  setting.fixgroupno = static_cast<BYTE>(group);
  return found;
}

// What is to be written: the edit group's value, or where nobody has given one the section's own.
bool LoadEdited(const Port& port, int point, BYTE section, FIX_DEF& setting) {
  FIX_DEF edited;
  if (!Load(port, point, section, setting) ||
      !Load(port, point, port.m_psVelox->FixGroupNum, edited))
    return false;
  if (edited.ChangeFlag == 0) return setting.ChangeFlag != 0;
  setting.fixdatatype = edited.fixdatatype;
  setting.fixdatavalue = edited.fixdatavalue;
  if (edited.fFactor > 0) setting.fFactor = edited.fFactor;
  return true;
}

Words WordsOf(Bytes bytes) {
  Words words;
  for (ByteReader in(bytes); in.left() >= 2;) words.push_back(in.u16be());
  return words;
}

// Without the head of a first frame and the trailer of a last one.
Words SettingWords(Bytes data, bool first, bool last) {
  if (first) data = data.subspan(kHead);
  return WordsOf(data.first(data.size() - std::min(data.size(), last ? kTrailer : 0)));
}

void ShowMisfit(const FIX_DEF& setting, int point, BYTE bit) {
  ConsolePrint(
      "A101ReadFixResponseProcess: fixpntmsg.fixgroupno = %d, fixpointno = %d, "
      "fixpntmsg.fixdatatype = %d, fixpntmsg.fixdatavalue.bStatus = %d, "
      "fixpntmsg.fixdatavalue.fValue = %f is incontient, Please check config\n",
      setting.fixgroupno, point, setting.fixdatatype, bit, double{setting.fixdatavalue.fValue});
}

void Unpack(const Port& port, const Device& device, const Words& words, Points points, int group) {
  const bool old = !device.newGeneration;
  FIX_DEF setting;
  const auto load = [&] {
    return points.next < points.end && Load(port, points.next, group, setting);
  };
  const auto store = [&] {
    SetPntMsg(port.commid, points.next++, &setting, PNT_FIX, PNT_SECOND_VALUE);
  };
  for (std::size_t i = 0; i < words.size() && load(); ++i) {
    const auto number = static_cast<float>(words[i]);
    if (IsStatusSetting(setting.fixdatatype) || (old && i < kOldSwitchWords)) {
      for (int k = 0; k < 16 && load() && (old || IsStatusSetting(setting.fixdatatype)); ++k) {
        const BYTE bit = words[i] >> k & 1;
        if (IsStatusSetting(setting.fixdatatype)) {
          setting.fixdatavalue.bStatus = bit;
        } else {
          setting.fixdatavalue.fValue = bit;
          if (i < kOldSwitchWords) ShowMisfit(setting, points.next, bit);
        }
        store();
      }
    } else if (setting.fixdatatype == 0) {
      setting.fixdatavalue.fValue = old ? number / 100 : number * setting.fFactor;
      store();
    }
  }
}

// What a word counts. In an old unit these are hundredths, whatever its point's factor says.
float StepOf(const Device& device, const FIX_DEF& setting) {
  if (!device.newGeneration) return 0.01F;
  return setting.fFactor > 0 ? setting.fFactor : 1.0F;
}

// Nothing when a setting is unknown, or can't be said in a word.
std::optional<Words> Pack(const Port& port, const Device& device, Points points, BYTE section) {
  const bool old = !device.newGeneration;
  Words words;
  int bit = 0;  // the next one of the last word; 0: a switch begins a new word
  FIX_DEF setting;
  for (int point = points.next; point < points.end; ++point) {
    if (!LoadEdited(port, point, section, setting)) return std::nullopt;
    if (IsStatusSetting(setting.fixdatatype)) {
      if (bit == 0) words.push_back(0);
      if (setting.fixdatavalue.bStatus != 0) words.back() |= static_cast<WORD>(1 << bit);
      bit = (bit + 1) % 16;
      continue;
    }
    if (setting.fixdatatype != 0 || (old && (bit != 0 || words.size() < kOldSwitchWords))) {
      ConsolePrint(
          "MakeA101FixOperationCommand: commid = %d, deviceidx = %d, fixpntno = %d, "
          "fixdatatype[%d] is inconformity\n",
          port.commid + 1, device.index, point + 1, setting.fixdatatype);
      return std::nullopt;
    }
    const float value = setting.fixdatavalue.fValue;
    const int raw = kit::WholeOf<int>(value / StepOf(device, setting));
    if (std::isnan(value) || raw < 0 || raw > 0xFFFF) return std::nullopt;
    words.push_back(static_cast<WORD>(raw));
    bit = 0;
  }
  return words.empty() ? std::nullopt : std::optional(words);
}

// Sections after the first name no unit, unless the device has several.
void ReadSectionOrEnd(Port& port, Device& device, int section) {
  if (section < port.m_psVelox->FixGroupNum) {
    const BYTE unit = section == 0 || device.units.size() > 1 ? device.units[0].address : 0;
    device.bUsingReadFixSectionNo = static_cast<BYTE>(section);
    MakeA101FixOperationCommand(port, device, unit, kReadSettings, device.bUsingReadFixSectionNo);
    return;
  }
  device.bUsingReadFixSectionNo = kNoSection;
  device.introduction = {};
  device.wGroundInfoReqGroupIndex = kNoGroup;
  MakeA101GeneralCommand(port, device, 0, kReadGroundInfo);
}

void SectionRead(const Reply& reply, int group) {
  Device& device = reply.device;
  const Pending pending = PendingOf(reply.port, device);
  // A read of all sections that was under way is not the one that the server waits for.
  const bool wanted = device.bUsingReadFixSectionNo + 1 == std::max(pending.value, 1);
  if (pending.command == kOpReadSettings && wanted)
    Finish(reply.port, device, kOpReadSettings, pending.value == group + 1, group + 1);
  else if (pending.command == 0 && device.bUsingReadFixSectionNo != kNoSection)
    ReadSectionOrEnd(reply.port, device, device.bUsingReadFixSectionNo + 1);
}

bool Checks(const Reply& reply, const Words& words) {
  const Bytes data = reply.data();
  const BYTE check = data[data.size() - kTrailer];
  if (check == CheckOfWords(words)) return true;
  ConsolePrint(
      "A101ReadFixResponseProcess Failed: funcode = 0x%x, bchflag = 0x%02x, A101CalBch = 0x%02x\n",
      reply.code(), check, CheckOfWords(SettingWords(data, true, true)));
  return false;
}

void ReadOld(const Reply& reply) {
  const Words words = SettingWords(reply.data(), true, true);
  if (!Checks(reply, words)) DebugPrint("Dont Check");
  const BYTE group = reply.data()[3];
  Unpack(reply.port, reply.device, words, AllOf(reply.port, reply.device), group);
  SectionRead(reply, group);
}

bool SendFrame(Port& port, Device& device, const Transfer& transfer, Request code) {
  return MakeA101FixOperationCommand(port, device, device.units[transfer.unit].address, code,
                                     transfer.section);
}

void GiveUp(Port& port, Device& device) {
  device.transfer.reset();
  const Pending pending = PendingOf(port, device);
  if (pending.command == kOpSendSettings)
    Finish(port, device, kOpSendSettings, false, pending.value);
}

bool IsEcho(const Reply& reply, const Transfer& transfer) {
  const bool first = reply.number() == 0;
  const int index = reply.device.index;
  if (first && ByteReader(reply.data().subspan(2)).u16be() != transfer.section) {
    ConsolePrint(
        "A101TranslateFixResponseProcess Failed: iDevNo = %d, bDevNum = %d, "
        "pPortParam->m_psDevice[iDevNo].bUsingWriteFixSectionNo = %d, bReadedFixSectionNo\n",
        index, reply.devices(), transfer.section);
    return false;
  }
  const Words& all = transfer.words[transfer.unit];
  const auto sent = std::span(all).first(transfer.to).subspan(transfer.from);
  const Words echo = SettingWords(reply.data(), first, !reply.more());
  const auto [got, wanted] = std::ranges::mismatch(echo, sent);
  if (got != echo.end() && wanted != sent.end())
    ConsolePrint(
        "A101TranslateFixResponseProcess Failed: iDevNo = %d, bDevNum = %d, wRecvValue = %d, "
        "pPortParam->m_psDevice[iDevNo].m_pTransFixDataValue[%d] = %d\n",
        index, reply.devices(), *got, static_cast<int>(&*wanted - all.data()), *wanted);
  return got == echo.end() && wanted == sent.end() && reply.more() == (transfer.to < all.size());
}

void ShowWritten(const Port& port, const Device& device, BYTE section) {
  FIX_DEF setting;
  for (Points points = AllOf(port, device); points.next < points.end; ++points.next) {
    if (!LoadEdited(port, points.next, section, setting)) continue;
    if (setting.fixdatatype == 0) {  // as it was sent
      const float step = StepOf(device, setting);
      const int raw = kit::WholeOf<int>(setting.fixdatavalue.fValue / step);
      setting.fixdatavalue.fValue = static_cast<float>(raw) * step;
    }
    SetPntMsg(port.commid, points.next, &setting, PNT_FIX, PNT_FACTOR);
    SetPntMsg(port.commid, points.next, &setting, PNT_FIX, PNT_SECOND_VALUE);
  }
}

void WriteCompleted(const Reply& reply, const char* gap) {
  reply.device.bUsingWriteFixSectionNo = kNoSection;
  ConsolePrint("%s: completed.%spPortParam->m_psDevice[%d].bUsingWriteFixSectionNo = %d\n",
               reply.handler, gap, reply.device.index, kNoSection);
}

}  // namespace

void A101ReadFixResponseProcess(const Reply& reply) {
  Device& device = reply.device;
  if (!device.newGeneration) return ReadOld(reply);
  const BYTE section = device.bUsingReadFixSectionNo;
  Words& all = device.m_pFixDataValue;
  if (reply.number() == 0) {
    all.clear();
    const WORD sent = ByteReader(reply.data().subspan(2)).u16be();
    if (sent != section)
      ConsolePrint(
          "A101ReadFixResponseProcess Failed: iDevNo = %d, bDevNum = %d, "
          "pPortParam->m_psDevice[iDevNo].bUsingReadFixSectionNo = %d, bReadedFixSectionNo = %d\n",
          device.index, reply.devices(), section, sent);
    // Some name another section than they tell. Only one that is owed is a late answer.
    const auto late = device.owedSections.find(sent);
    const bool isLate = sent != section && late != device.owedSections.end() && late->second > 0;
    int& owed = isLate ? late->second : device.owedSections[section];
    owed = std::max(owed - 1, 0);
    if (isLate) return;
  }
  const Words words = SettingWords(reply.data(), reply.number() == 0, !reply.more());
  if (all.size() + words.size() > kMostSettings) return all.clear();
  all.insert(all.end(), words.begin(), words.end());
  if (reply.more()) {
    MakeA101GeneralCommand(reply.port, device, reply.unitAddress(), kInspect);
    return;
  }
  const Words whole = std::exchange(all, {});
  const auto unit = reply.unit();
  if (!Checks(reply, whole) || !unit) return;
  const BYTE group = reply.port.m_psVelox->FixGroupNum < section ? 0 : section;
  Unpack(reply.port, device, whole, ShareOf(reply.port, device, *unit), group);
  const bool goesOn = reply.askNextUnit([&](BYTE next) {
    MakeA101FixOperationCommand(reply.port, device, next, kReadSettings, group);
  });
  if (!goesOn) SectionRead(reply, group);
}

// All units' words are made first, so that no unit is changed when another one can't be.
bool BeginTransfer(Port& port, Device& device, BYTE section) {
  device.transfer.reset();
  Transfer transfer{section};
  for (std::size_t unit = 0; unit < (device.newGeneration ? device.units.size() : 1); ++unit) {
    const Points points = device.newGeneration ? ShareOf(port, device, unit) : AllOf(port, device);
    auto words = Pack(port, device, points, section);
    if (!words || words->size() > kMostSettings) return false;
    transfer.words.push_back(std::move(*words));
  }
  return SendFrame(port, device, device.transfer.emplace(std::move(transfer)), kSendSettings);
}

bool IsRepeated(const Device& device, Bytes frame) {
  if (!device.transfer || !device.newGeneration) return false;
  const Transfer& transfer = *device.transfer;
  const std::span before(device.units.data(), transfer.unit);
  return std::ranges::count(before, frame[5], &Unit::address) != 0 ||
         (frame[2] == kSendSettings + kReplyOffset && frame[7] < transfer.wFixFrameNo);
}

void A101TranslateFixResponseProcess(const Reply& reply) {
  Device& device = reply.device;
  if (!device.transfer || device.transfer->confirming || IsRepeated(device, reply.frame)) return;
  Transfer& transfer = *device.transfer;
  if (!IsEcho(reply, transfer) || (reply.more() && reply.number() != transfer.wFixFrameNo))
    return GiveUp(reply.port, device);
  ++transfer.wFixFrameNo;
  transfer.confirming = !reply.more();
  if (!SendFrame(reply.port, device, transfer, reply.more() ? kSendSettings : kConfirmSettings))
    GiveUp(reply.port, device);
}

void A101ConfirmFixResponseProcess(const Reply& reply) {
  Device& device = reply.device;
  if (!device.transfer || !device.transfer->confirming || IsRepeated(device, reply.frame)) return;
  Transfer& transfer = *device.transfer;
  const BYTE section = reply.data()[0];
  if (section == transfer.section && ++transfer.unit < transfer.words.size()) {
    transfer.to = transfer.wFixFrameNo = 0;
    transfer.confirming = false;
    if (!SendFrame(reply.port, device, transfer, kSendSettings)) GiveUp(reply.port, device);
  } else {
    if (section == transfer.section) ShowWritten(reply.port, device, section);
    device.transfer.reset();
    const bool wanted = PendingOf(reply.port, device).value == section + 1;
    Finish(reply.port, device, kOpSendSettings, wanted, section + 1);
  }
  if (section + 1 == device.bCurrentFixSectionNo) WriteCompleted(reply, "");
}

void A101FixSectionResponseProcess(const Reply& reply) {
  Port& port = reply.port;
  Device& device = reply.device;
  if (reply.data().size() > 2) {
    DebugPrint(Format("commid = %d, deviceidx = %d, datalen = %zu\n", port.commid + 1, device.index,
                      reply.data().size())
                   .c_str());
    return WriteCompleted(reply, " ");
  }
  const BYTE section = device.bCurrentFixSectionNo = reply.data().back();
  if (reply.askNextUnit([&](BYTE next) {
        MakeA101FixOperationCommand(port, device, next, kReadSection, kNoSection);
      }))
    return;
  // What was asked before the switch leaves isn't its result.
  const bool early = reply.asked.kind == kReadSection && reply.asked.queued < device.awaitedSince;
  const Pending pending = early ? Pending{} : PendingOf(port, device);
  if (pending.command == kOpReadSection || pending.command == kOpSwitchSection)
    Finish(port, device, pending.command,
           pending.command == kOpReadSection || pending.value == section + 1, section + 1);
  else if (port.m_psVelox->ProvWriteOperationMsg.m_iCmdFrom != CMD_FROM_PROV_PORT)
    AnswerOperation(port, kOpSectionTold, true, section + 1);

  if (reply.code() == kReadSection + kReplyOffset) {
    if (device.bUsingReadFixSectionNo == kNoSection) ReadSectionOrEnd(port, device, 0);
  } else if (std::exchange(device.bUsingWriteFixSectionNo, kNoSection) != kNoSection) {
    ConsolePrint(
        "A101FixSectionResponseProcess: complets. pPortParam->m_psDevice[%d]."
        "bUsingWriteFixSectionNo = %d, fixpntmsg.fixgroupno = %d, is incontient",
        device.index, kNoSection, section);
  }
}

}  // namespace a101
