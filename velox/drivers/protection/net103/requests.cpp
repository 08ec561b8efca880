// The protection host's commands. Each is checked whole, queued whole and answered at once; what
// the relay then says goes up by itself.
#include "base/log.h"
#include "drivers/protection/net103/net103.h"
#include "drivers/protection/net103/settings.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace net103 {
namespace {

// The reply to a command that is accepted; nothing: it is refused.
using Verdict = std::optional<DWORD>;
constexpr Verdict kRefused = std::nullopt;
constexpr BYTE kNoGroup = 0xFF;  // without a setting group nothing is switched

bool IsUdp(const Request& request) { return SioParam[request.port.commid].NetType == NET_UDP; }

// Together, or none: forget, switch, the rest. Ahead of a write, be it a switch of the setting
// group, the relay forgets what it may still hold of an earlier one: it would execute that, too.
Verdict QueueAll(const Request& request, const std::vector<Octets>& rest, TAG tag = {},
                 const Octets& groupSwitch = {}) {
  DEVICEDEF& device = request.device;
  const bool writes = !groupSwitch.empty() || tag.purpose == TAG::kSettings;
  const bool forgets = writes && device.write.isHeld();
  const kit::Buffer ofSwitch = device.write.bufferOfSwitch(device.missed != 0);
  const auto put = [&] {
    bool fits = true;
    const auto queue = [&](kit::Buffer buffer, const Octets& asdu, TAG of) {
      fits = fits && Queue(request.port, buffer, request.head, asdu, of);
    };
    if (forgets)
      queue(ofSwitch, EndOfWrite(request.port, device, iec103::kWriteAbort), {TAG::kSettings});
    if (!groupSwitch.empty()) queue(ofSwitch, groupSwitch, {});
    for (const Octets& asdu : rest) queue(kit::kPoll, asdu, tag);
    return fits;
  };
  const auto putAll = [&] { return PutTogether(request.port.commid, kit::kPoll, put); };
  if (!PutTogether(request.port.commid, ofSwitch, putAll)) return kRefused;
  if (forgets) device.write.forgets();
  return PROTECT_TAKEN;
}

bool NamesGroup(const Request& request) { return request.command.head.cFixNo != kNoGroup; }

Octets SwitchOf(const Request& request, BYTE rii) {
  return GroupSwitch(request.device.address(), rii, request.command.head.cFixNo);
}

// Entry 0: all of the board's settings.
Verdict ReadBoard(const Request& request, BYTE entry) {
  NET103PORTPARAM& port = request.port;
  if (!request.hasBoard() || request.device.sProtectGroup.iFixGroupNo[request.board()] < 0 ||
      IsUdp(request))
    return kRefused;
  const bool switches = port.resetsFirst() && NamesGroup(request);
  // Ahead of the switch the relay would forget what somebody is about to execute.
  if (switches && request.device.write.isSelected()) return kRefused;
  const Octets read = iec103::GenericRead(
      request.device.address(), entry != 0 ? iec103::kReadEntry : iec103::kReadGroup, 1,
      request.group(), entry, port.headed() ? iec103::kName : iec103::kActualValue);
  port.nextReading();
  return QueueAll(request, {read}, {TAG::kReading, port.hostReading.number},
                  switches ? SwitchOf(request, 1) : Octets{});
}

Verdict ReadOneSetting(const Request& request) {
  const BYTE entry = Asdu{request.command.data}[4];
  return request.port.si && entry != 0 ? ReadBoard(request, entry) : kRefused;
}

Verdict WriteSettings(const Request& request, bool wholeGroup) {
  // The relay would execute what it has taken of an earlier one, too.
  if (!request.device.write.mayBegin()) return kRefused;
  const std::vector<Octets> writes = SettingWrites(request, wholeGroup);
  if (writes.empty()) return kRefused;
  const bool switches = !request.port.headed() && request.board() == 0 && NamesGroup(request);
  const Verdict verdict =
      QueueAll(request, writes, {TAG::kSettings}, switches ? SwitchOf(request, 0) : Octets{});
  if (verdict) request.device.write.prepare(writes);
  return verdict;
}

// To the host the port's relays are the processors of one.
Verdict ReadProtectionGroup(const Request& request, BYTE group) {
  NET103PORTPARAM& port = request.port;
  const auto read = [&](const DEVICEDEF& device) {
    return iec103::GenericRead(device.address(), iec103::kReadGroup, 1, group);
  };
  if (port.CpuSingleDisp) return QueueAll(request, {read(request.device)});
  const auto put = [&] {
    Octets head = request.head;
    for (const DEVICEDEF& device : port.sDeviceCfg) {
      if (!head.empty()) ByteWriter(&head[kDestinationAt], 2).u16le(device.bStartProtectAddr);
      if (!Queue(port, kit::kPoll, head, read(device))) return false;
    }
    return true;
  };
  return PutTogether(port.commid, kit::kPoll, put) ? Verdict{PROTECT_TAKEN} : kRefused;
}

// Hosts expect this and the reset to be answered as refused, whatever they have done.
Verdict ReadRecords(const Request& request) {
  constexpr BYTE kList = 0x11, kListGroup = 9;
  const Asdu data{request.command.data};
  if (request.port.si) DebugPrint("读取保护波形数据:");
  if (!request.port.si || data[0] == kList) {
    if (IsUdp(request))
      QueueAll(request, {iec103::GenericRead(request.device.address(), iec103::kReadGroup, 0x40,
                                             kListGroup)});
    return kRefused;
  }
  // As "W0105_00012_20240305_101502": port and address come first.
  const std::string_view name{reinterpret_cast<const char*>(data.bytes().data()), data.size()};
  if (const auto record = ReadRecordName(name.substr(name.find('_') + 1)))
    SelectRecord(request.port, request.device, *record);
  return kRefused;
}

Verdict ResetIndications(const Request& request) {
  if (request.port.headed()) QueueAll(request, {{0x14, 0x81, 0x14, 0xFF, 0xFF, 0x13, 0x02, 0x1E}});
  return kRefused;
}

Verdict Serve(const Request& request) {
  const DEVICEDEF& device = request.device;
  switch (request.command.head.uFuncCode) {
    case 1:
      return ReadBoard(request, 0);
    case 9:
      return ReadProtectionGroup(request, device.PAigroupno);
    case 11:
      return ReadProtectionGroup(request, device.PDigroupno);
    case 13:
      return ReadRecords(request);
    case 21:
      return WriteSettings(request, true);
    case 22:
      return WriteSettings(request, false);
    case 23:
      return PROTECT_DONE;
    case 25:
      return NamesGroup(request) ? QueueAll(request, {}, {}, SwitchOf(request, 1)) : kRefused;
    case 28:
      return ResetIndications(request);
    case 29:
      DebugPrint("单个装置对时,1281行");
      return QueueClock(request.port, device.bStartProtectAddr) ? Verdict{PROTECT_TAKEN} : kRefused;
    case 30:
      DebugPrint("保护装置广播对时,1286行");
      return QueueClock(request.port, iec103::kEveryRelay) ? Verdict{PROTECT_DONE} : kRefused;
    case 33:
      return ReadOneSetting(request);
    default:
      return kRefused;
  }
}

}  // namespace
}  // namespace net103

void Net103VeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL) {
  using namespace net103;
  NET103PORTPARAM* port = MasterPortOf(commid);
  if (port == nullptr || rtumsg == nullptr) return;
  const kit::ProtectCommand command(*rtumsg);
  DEVICEDEF* device = command ? port->device(command.head.uAddr) : nullptr;
  if (device == nullptr) return;

  if (command.head.uFuncCode == kGiveUpCommand) return GiveUpCommand(*port, *device, command.link);
  const Request request{*port, *device, command, PacketHead(*port, device->bStartProtectAddr)};
  const bool fits = command.data.size() + sizeof command.head <= sizeof PROTECTMSG::MsgData;
  const Verdict verdict = fits && kit::IsInCharge(commid) ? Serve(request) : kRefused;
  constexpr DWORD kOfSettings[] = {1, 21, 22, 33};
  const bool goesOn = verdict && std::ranges::count(kOfSettings, command.head.uFuncCode) != 0;
  if (goesOn) {
    // What the gateway is reading by itself isn't what the host has asked for.
    port->m_iVeloxCommid = kNoLink;
    port->host = {command.link, command.link, true, command.head};
    HoldProtectPort(commid, command.link);
  } else if (verdict) {
    port->m_iVeloxCommid = command.link;
  } else {
    ConsolePrint("端口%d 保护地址%d的指令%d不可识别!!!\n", commid + 1, device->bStartProtectAddr,
                 static_cast<int>(command.head.uFuncCode));
  }
  MakeInteractionCmd(command.link, commid, verdict.value_or(PROTECT_DONE), &command.head, FALSE);
  if (!goesOn) ReleaseProtectPort(commid, command.link);
}
