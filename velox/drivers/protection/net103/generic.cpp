// Where generic data go. The group of an answer decides for all of it; most are then walked set by
// set. What has several groups is, and each set goes by its own one. So does all that a relay tells
// by itself.
#include <algorithm>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/messages/protectmsg.h"
#include "drivers/protection/brought103.h"
#include "drivers/protection/net103/port.h"
#include "drivers/protection/net103/settings.h"

namespace net103 {
namespace {

using iec103::DataSet;
using iec103::SetWalk;
using iec103::Value;

constexpr BYTE kSettingGroupEntry = 2;
constexpr BYTE kNoSettingGroup = 0xFF;
constexpr DWORD kSettingGroupReport = 8;
constexpr DWORD kWholeAsdu = 37;

void Net103SendDataToMps(const Reply& reply, BYTE flag) {
  protection::QueuedMessage message(reply.port.toHost, reply.port.commid,
                                    kit::ProtectMessage::kEveryLink, reply.device.bStartProtectAddr,
                                    kWholeAsdu);
  message.body().u32le(static_cast<DWORD>(reply.asdu.size() + 1)).u8(flag);
  message.body().bytes(reply.asdu.bytes());
  message.send();
}

BYTE SettingGroupOf(const Value& value) {
  switch (value.iDataType) {
    case Value::kSigned:
      return static_cast<BYTE>(value.iValue);
    case Value::kFloat:
      return static_cast<BYTE>(SaturatedTo<int>(value.fValue));
    case Value::kUnsigned:
      return static_cast<BYTE>(value.uValue);
    default:
      return kNoSettingGroup;
  }
}

// The hosts hear which setting group is active; a switch that the relay confirms is executed.
void ProcessSettingGroup(const Reply& reply, const DataSet& set) {
  const Asdu& asdu = reply.asdu;
  if (asdu.cot() == iec103::kWriteRefused || set.entry != kSettingGroupEntry) return;
  for (const Value& value : reply.values(set)) {
    const BYTE group = SettingGroupOf(value);
    protection::QueuedMessage report(
        reply.port.toHost, reply.port.commid, kit::ProtectMessage::kEveryLink,
        static_cast<DWORD>(reply.port.iProAddrOffset) + reply.device.bStartProtectAddr,
        kSettingGroupReport);
    report.head.cFixNo = group;
    report.head.cCPUNo = 1;
    report.send();
    report.head.uFuncCode = PROTECT_DONE;
    report.send();
    if (asdu.inf() == iec103::kWritePrepare && group != kNoSettingGroup)
      QueueFor(reply.port, kit::kPoll, reply.device, GroupSwitch(asdu.address(), 0, group));
  }
}

void ProcessAllItemFormOneByOne(const Reply& reply) {
  SetWalk walk = reply.walk();
  DataSet set;
  while (walk.next(set)) ProcessItem(reply, set);
  reply.cut("综合数据处理", walk, set);
}

bool HasSeveralGroups(const Reply& reply) {
  SetWalk walk = reply.walk();
  DataSet set;
  while (walk.next(set))
    if (set.group != reply.asdu.firstGroup()) return true;
  return false;
}

bool ReadsStates(const Reply& reply) {
  const BYTE inf = reply.asdu.inf();
  return inf == iec103::kReadGroup || inf == iec103::kReadEntry || inf == iec103::kReadAllGroups;
}

BYTE TypeOfReply(const Reply& reply) {
  const BYTE group = reply.asdu.firstGroup();
  const BYTE type = FindGroupType(reply.device, group);
  const bool board = type == GROUP_UNKNOWN && reply.port.headed() &&
                     reply.device.sProtectGroup.boardOf(group) >= 0;
  return board ? BYTE{GROUP_SETTINGS_2} : type;
}

void ProcessAllItem(const Reply& reply) {
  const NET103PORTPARAM& port = reply.port;
  if (port.ProtocolVersion == 2 && reply.asdu.cot() == iec103::kInterrogated)
    return ProcessAllItemFormOneByOne(reply);
  if (reply.spontaneous()) {
    TellChangedSettings(reply);
    return ProcessAllItemFormOneByOne(reply);
  }
  const BYTE type = TypeOfReply(reply);
  // Such a reply reads neither a board nor the counters.
  if (type != GROUP_PROTECT_DI &&
      (reply.asdu.inf() == iec103::kReadAllGroups || HasSeveralGroups(reply)))
    return ProcessAllItemFormOneByOne(reply);
  switch (type) {
    case GROUP_SETTINGS:
    case GROUP_SETTINGS_2:
      return Net103FixDataProcess(reply);
    case GROUP_AI:
      return port.si ? SiNet103AiDataProcess(reply) : ProcessAllItemFormOneByOne(reply);
    case GROUP_PI:
      return port.si ? SiNet103PiDataProcess(reply) : Net103PiDataProcess(reply);
    case GROUP_SWITCHES:
    case GROUP_TAPS:
      return;
    case GROUP_PROTECT_DI:
      if (ReadsStates(reply)) Net103PDiDataProcess(reply);
      return;
    case GROUP_CHANNEL_NAMES:
      return Sinet103DistuubDataProcess(reply);
    case GROUP_SOFT_STRAPS:
      return SiNet103MappedDiProcess(reply, reply.device.iPdiInf);
    case GROUP_WIRELESS:
      return SiNet103MappedDiProcess(reply, reply.device.iWldiInf);
    case GROUP_UNKNOWN:
      if (port.headed()) return;
      [[fallthrough]];
    default:
      return ProcessAllItemFormOneByOne(reply);
  }
}

bool IsTaken(const Reply& reply) {
  switch (reply.asdu.inf()) {
    case iec103::kReadHeadings:
    case iec103::kReadGroup:
    case iec103::kReadEntry:
    case iec103::kWritePrepare:
      return true;
    case iec103::kReadAllGroups:
      return reply.port.headed();
    case iec103::kWriteExecute:
      return TypeOfReply(reply) <= GROUP_SYSTEM_2;
    default:
      return false;
  }
}

// The relay's word on something that we have written. False when it is about anything else.
bool UseAnswer(const Reply& reply) {
  const Asdu& asdu = reply.asdu;
  if (asdu.inf() < iec103::kWritePrepare || asdu.inf() > iec103::kWriteAbort) return false;
  // Without a group it is about the command on the line.
  const BYTE type = TypeOfReply(reply);
  const bool settings = asdu.size() <= SetWalk::kFirstSet
                            ? reply.port.asked.purpose == TAG::kSettings
                            : type == GROUP_SETTINGS || type == GROUP_SETTINGS_2;
  if (!settings) return Net103YkYtAck(reply);
  if (protection::AnswersWrite(asdu, asdu.inf())) WriteAnswered(reply);
  return true;
}

bool IsWhole(const Reply& reply) {
  SetWalk walk = reply.walk();
  for (DataSet set; walk.next(set);) {
  }
  return reply.asdu.vsq() == 0x81 && walk.cut() == SetWalk::kWhole &&
         walk.end() <= reply.asdu.size();
}

}  // namespace

bool Reply::cut(const char* who, const SetWalk& walk, const DataSet& last) const {
  if (walk.cut() == SetWalk::kWhole) return false;
  const std::string item =
      walk.cut() == SetWalk::kInData ? ",ItemNum=" + std::to_string(last.length) : "";
  ConsolePrint("调试信息(%s): 端口%d 保护地址%d 数据帧错误,帧长=%d,数据数量=%d%s\n", who,
               port.commid + 1, asdu.address(), static_cast<int>(asdu.size()), walk.sets(),
               item.c_str());
  return true;
}

void ProcessGeneralData(NET103PORTPARAM& port, DEVICEDEF& device, const Asdu& asdu) {
  // A refusal without data sets is about the command on the line.
  const BYTE group = asdu.size() > SetWalk::kFirstSet ? asdu.firstGroup() : port.askedGroup;
  if (asdu.cot() == iec103::kReadRefused && FindGroupType(device, group) == GROUP_CHANNEL_NAMES)
    port.records.readDisurbFlag = true;  // the records keep the usual names
  if (asdu.cot() == iec103::kReadRefused && port.asked.purpose == TAG::kReading &&
      (asdu.size() <= SetWalk::kFirstSet || asdu.firstGroup() == port.hostReading.group))
    return LoseReading(port, port.asked.mark);
  if (asdu.size() == 10 && asdu.cot() == iec103::kReadRefused) return;
  Reply reply{port, device, asdu, {}};
  GetLocalTimeEx(&reply.now);
  if (!port.si && !IsWhole(reply)) DebugPrint("接收数据长度错误!");
  // Without a group, as at the end of an interrogation, it has nowhere to go.
  if (UseAnswer(reply) || asdu.size() <= SetWalk::kFirstSet || !IsTaken(reply)) return;
  const auto storing = protection::Brings(port.commid, device.index, asdu);
  ProcessAllItem(reply);
}

void ProcessItem(const Reply& reply, const DataSet& set) {
  if (set.kod != iec103::kActualValue || set.entry == 0) return;
  const BYTE type = FindGroupType(reply.device, set.group);
  if (type == GROUP_SYSTEM || type == GROUP_SYSTEM_2)
    ProcessSettingGroup(reply, set);
  else if (type == GROUP_FOR_HOST)
    Net103SendDataToMps(reply, 0);
  else if (type != GROUP_PROTECT_DI || ReadsStates(reply))
    WriteItem(reply, set, type);
}

BYTE FindGroupType(const DEVICEDEF& device, BYTE bGroup) {
  const auto at = std::ranges::find(device.GroupDef, bGroup, &NET103GROUPDEF::bGroupNo);
  return at == device.GroupDef.end() ? BYTE{GROUP_UNKNOWN} : at->bTypeGroup;
}

BYTE FindGroupNo(const DEVICEDEF& device, BYTE bGroupType) {
  const auto at = std::ranges::find(device.GroupDef, bGroupType, &NET103GROUPDEF::bTypeGroup);
  return at == device.GroupDef.end() ? BYTE{GROUP_UNKNOWN} : at->bGroupNo;
}

Octets GroupSwitch(BYTE address, BYTE rii, BYTE settingGroup) {
  return iec103::WriteByte(address, iec103::kWriteExecute, rii, 0, kSettingGroupEntry,
                           iec103::kUnsignedInteger, settingGroup);
}

}  // namespace net103
